#pragma once
// An engine whose vault is a folder of files, and a session with a cloud.

#include "../engine/engine_fixture.hpp"
#include "../engine/recording_control.hpp"
#include "cloud.hpp"
#include "cloud/session.hpp"

namespace cloud {

class CloudTest : public engine::EngineTest {
protected:
    CloudTest() {
        // Asked where the engine's things lie, it has the test's answer.
        write_program(layout.engine_dir() / "runtime/python/bin/python3",
                      "[ \"$1\" != -c ] && exec sh \"$@\"; cat " + (folder / "where").native());
        write(layout.engine_dir() / "kestrel/skills/secret-vault/secret-vault.py", R"sh(
            cd ")sh" + vault.native() + R"sh(" || exit
            [ -e out-of-order ] && exit 1
            case $1 in
                get) [ -e "unreadable-$2" ] && exit 1; cat "$2" 2>/dev/null || { echo "$2 not found in Keychain" >&2; exit 1; } ;;
                set) [ ! -e "broken-$2" ] && cat > "$2" ;;
                delete) rm -f "$2" ;;
            esac)sh");
        std::filesystem::create_directory(vault);
    }
    ~CloudTest() override { end_tasks(); }

    // The entry of a name for a base, and what lies there.
    std::filesystem::path entry(std::string_view name, const std::string& base) const {
        return vault / cloud_credential_key(name, base);
    }
    void sign_in(const std::string& token = "cloud-token", const std::string& user_id = "u1") {
        write(entry("WYF_CLOUD_TOKEN", base), token);
        write(entry("WYF_CLOUD_USER_ID", base), user_id);
    }
    // "token user", or why there is none.
    std::string signed_in() {
        const auto identity = session.read_cloud_identity({});
        return identity ? identity->token.reveal() + " " + identity->user_id : identity.error().text;
    }

    const std::filesystem::path vault = folder / "vault";
    ::Cloud server;
    const std::string& base = addresses.cloud_base = server.address();
    RecordingControl control;
    Session session{engine, control};
};

}  // namespace cloud
