#include "app/operations/operations.hpp"

namespace app {
namespace {

// What a page writes: a text, or a list of numbers that are its bytes.
struct Bytes {
    std::string text;
};

}  // namespace
}  // namespace app

template <>
struct common::Codec<app::Bytes> {
    static Result<app::Bytes> decode(const Json& json) {
        if (const std::string* text = json.as_text()) return app::Bytes{*text};
        TRY(const auto numbers, common::decode<std::vector<uint8_t>>(json));
        return app::Bytes{std::string(numbers.begin(), numbers.end())};
    }
};

namespace app {

void add_file_operations(commands::Table& table, UserFiles& files) {
    using shell::Caller;
    // A page's writes land in the order in which it asked for them.
    const auto own = table.apart("files of pages");

    own.add("plugin:fs|write_file", {"path", "contents"},
            [&files](const std::string& path, const Bytes& contents) { return files.write_file(path, contents.text); });
    own.add("plugin:fs|open", {"path", "options"},
            [&files](const Caller& caller, const std::string& path, const OpenOptions& options) {
                return files.open(caller.window, path, options);
            });
    own.add("plugin:fs|write", {"rid", "data"}, [&files](const Caller& caller, uint64_t file, const Bytes& data) {
        return files.write(caller.window, file, data.text);
    });
    own.add("plugin:resources|close", {"rid"},
            [&files](const Caller& caller, uint64_t file) { return files.close(caller.window, file); });
}

}  // namespace app
