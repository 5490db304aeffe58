#include "app/updates/signature.hpp"

#include "common/bug.hpp"
#include "common/text.hpp"

namespace app {
namespace {

constexpr size_t id_size = 8;
constexpr std::string_view comment_mark = "trusted comment: ";

const unsigned char* bytes_of(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }

// Empty when it is none.
std::string decode_base64(std::string_view text) {
    std::string bytes(text.size(), '\0');
    size_t size = 0;
    const bool is_good = sodium_base642bin(reinterpret_cast<unsigned char*>(bytes.data()), bytes.size(), text.data(),
                                           text.size(), "\r\n", &size, nullptr, sodium_base64_VARIANT_ORIGINAL) == 0;
    bytes.resize(is_good ? size : 0);
    return bytes;
}

bool is_signed(std::string_view bytes, std::string_view signature, std::string_view key) {
    return crypto_sign_verify_detached(bytes_of(signature), bytes_of(bytes), bytes.size(), bytes_of(key)) == 0;
}

}  // namespace

SignatureCheck::SignatureCheck() {
    if (sodium_init() < 0) common::bug("the system gives no random bytes");
    crypto_generichash_init(&state_, nullptr, 0, crypto_generichash_BYTES_MAX);
}

void SignatureCheck::add(std::string_view piece) { crypto_generichash_update(&state_, bytes_of(piece), piece.size()); }

common::Result<std::string> SignatureCheck::finish(std::string_view signature, std::string_view public_key) {
    std::string hash(crypto_generichash_BYTES_MAX, '\0');
    crypto_generichash_final(&state_, reinterpret_cast<unsigned char*>(hash.data()), hash.size());

    // Below a line for the reader: two letters for the method, the key's number and the key or signature. A signature
    // has a second comment, and then one over itself and that.
    const std::string key_file = decode_base64(public_key);
    const std::string signature_file = decode_base64(signature);
    const auto key_lines = common::lines(key_file);
    const auto lines = common::lines(signature_file);
    const std::string key = key_lines.size() < 2 ? "" : decode_base64(key_lines[1]);
    if (!key.starts_with("Ed") || key.size() != 2 + id_size + crypto_sign_PUBLICKEYBYTES)
        return common::fail("the public key for updates cannot be read");
    const std::string own = lines.size() < 4 ? "" : decode_base64(lines[1]);
    const std::string whole = lines.size() < 4 ? "" : decode_base64(lines[3]);
    if (!own.starts_with("ED") || own.size() != 2 + id_size + crypto_sign_BYTES || whole.size() != crypto_sign_BYTES ||
        !lines[2].starts_with(comment_mark))
        return common::fail("the signature cannot be read");

    const std::string_view key_bytes = std::string_view(key).substr(2 + id_size);
    const std::string_view signature_bytes = std::string_view(own).substr(2 + id_size);
    const std::string_view comment = lines[2].substr(comment_mark.size());
    if (own.substr(2, id_size) != key.substr(2, id_size)) return common::fail("it was signed with another key");
    if (!is_signed(hash, signature_bytes, key_bytes) ||
        !is_signed(std::string(signature_bytes) + std::string(comment), whole, key_bytes))
        return common::fail("its signature does not belong to it");
    return std::string(comment);
}

}  // namespace app
