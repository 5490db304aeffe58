#pragma once
// SHA-256, hexadecimal text and random identifiers. Bytes are held in strings; hexadecimal digits are lower case.
// Any thread may call these; none can fail.

#include <cstdint>
#include <string>
#include <string_view>

namespace common {

std::string sha256_digest(std::string_view bytes);  // 32 bytes
std::string sha256_hex(std::string_view bytes);     // 64 digits; a short fingerprint is their beginning

// SipHash-1-3 without a key: tells texts apart, and is no protection against whoever chooses them.
uint64_t siphash(std::string_view bytes);

void append_hex(std::string& text, std::string_view bytes);
bool is_hex(std::string_view text, size_t digits);  // exactly so many
inline bool is_hex32(std::string_view text) { return is_hex(text, 32); }

// Takes as long wherever they differ, so that nobody can guess a secret letter by letter. An empty one is no secret.
bool is_same_secret(std::string_view one, std::string_view other);

std::string random_hex(size_t bytes);                            // two digits a byte
inline std::string random_token_16() { return random_hex(16); }  // for challenges and sessions
std::string random_uuid();                                       // version 4
inline std::string new_uuid_v4() { return "cg1-" + random_uuid(); }
bool is_uuid(std::string_view text);  // of any version, in lower case

}  // namespace common
