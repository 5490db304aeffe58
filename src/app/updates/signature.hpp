#pragma once
// Checks that a file is as its maker has signed it with minisign. The bytes are hashed while they arrive:
//
//     SignatureCheck check;
//     check.add(piece);  …
//     TRY(const std::string comment, check.finish(signature, public_key));

#include <sodium.h>

#include <string>
#include <string_view>

#include "common/result.hpp"

namespace app {

class SignatureCheck {
public:
    SignatureCheck();
    void add(std::string_view piece);

    // Takes minisign's two files, in base64 each. Gives the comment that was signed along with the bytes.
    common::Result<std::string> finish(std::string_view signature, std::string_view public_key);

private:
    crypto_generichash_state state_;
};

}  // namespace app
