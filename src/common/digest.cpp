#include "common/digest.hpp"

#include <sodium.h>

#include <bit>
#include <utility>

#include "common/bug.hpp"

namespace common {
namespace {

const unsigned char* bytes_of(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }

std::string random_bytes(size_t count) {
    if (sodium_init() < 0) bug("the system gives no random bytes");
    std::string bytes(count, '\0');
    randombytes_buf(bytes.data(), bytes.size());
    return bytes;
}

}  // namespace

std::string sha256_digest(std::string_view bytes) {
    std::string digest(crypto_hash_sha256_BYTES, '\0');
    crypto_hash_sha256(reinterpret_cast<unsigned char*>(digest.data()), bytes_of(bytes), bytes.size());
    return digest;
}

std::string sha256_hex(std::string_view bytes) {
    std::string text;
    append_hex(text, sha256_digest(bytes));
    return text;
}

uint64_t siphash(std::string_view bytes) {
    uint64_t a = 0x736f6d6570736575, b = 0x646f72616e646f6d, c = 0x6c7967656e657261, d = 0x7465646279746573;
    const auto mix = [&] {
        a += b, b = std::rotl(b, 13) ^ a, a = std::rotl(a, 32);
        c += d, d = std::rotl(d, 16) ^ c;
        a += d, d = std::rotl(d, 21) ^ a;
        c += b, b = std::rotl(b, 17) ^ c, c = std::rotl(c, 32);
    };
    const auto take = [&](uint64_t word) { d ^= word, mix(), a ^= word; };
    uint64_t word = 0;
    for (size_t i = 0; i < bytes.size(); ++i) {
        word |= uint64_t{static_cast<unsigned char>(bytes[i])} << (i % 8 * 8);
        if (i % 8 == 7) take(std::exchange(word, 0));
    }
    take(word | uint64_t{bytes.size()} << 56);
    c ^= 0xff;
    for (int round = 0; round < 3; ++round) mix();
    return a ^ b ^ c ^ d;
}

void append_hex(std::string& text, std::string_view bytes) {
    const size_t start = text.size();
    text.resize(start + 2 * bytes.size());
    sodium_bin2hex(text.data() + start, 2 * bytes.size() + 1, bytes_of(bytes), bytes.size());
}

bool is_hex(std::string_view text, size_t digits) {
    return text.size() == digits && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

bool is_same_secret(std::string_view one, std::string_view other) {
    return !one.empty() && one.size() == other.size() && sodium_memcmp(one.data(), other.data(), one.size()) == 0;
}

std::string random_hex(size_t bytes) {
    std::string text;
    append_hex(text, random_bytes(bytes));
    return text;
}

std::string random_uuid() {
    std::string bytes = random_bytes(16);
    bytes[6] = static_cast<char>((bytes[6] & 0x0F) | 0x40);  // version 4
    bytes[8] = static_cast<char>((bytes[8] & 0x3F) | 0x80);  // the variant that RFC 4122 describes
    std::string text;
    append_hex(text, bytes);
    for (const size_t place : {8, 13, 18, 23}) text.insert(place, 1, '-');
    return text;
}

bool is_uuid(std::string_view text) {
    if (text.size() != 36) return false;
    std::string digits(text);
    for (const size_t place : {23, 18, 13, 8}) {
        if (digits[place] != '-') return false;
        digits.erase(place, 1);
    }
    return is_hex32(digits);
}

}  // namespace common
