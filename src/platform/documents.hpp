#pragma once
// JSON documents, each of them one object. Members that we do not know survive a change:
//
//     constexpr DocumentForm form{.layout = DocumentForm::Layout::pretty, .line_feed = true};
//     CHECK(edit_document(path, form, [&](common::Json::Object& members) { members.set("model", model); }));
//
// A document that is there but cannot be read is a failure, never an empty one. Any thread may call. Whoever only looks
// at a document of somebody else's uses read_json().

#include <filesystem>
#include <functional>
#include <type_traits>

#include "common/json.hpp"
#include "common/result.hpp"
#include "platform/files.hpp"

namespace platform {

// What a document looks like on the disk. The order of its members is that of the object: see common::Json::Object.
struct DocumentForm {
    enum class Layout { compact, pretty } layout = Layout::compact;
    bool line_feed = false;  // at the end
    // A new one may take a damaged one's place, which is set aside as "<name>.damaged" if others' members are in it.
    enum class Damaged { fails, begins_anew, is_set_aside } damaged = Damaged::fails;
    enum class Empty { stays, is_removed } empty = Empty::stays;  // when an edit has taken the last member away
    Links links = Links::followed;
};

// An object, an empty one when there is no file.
common::Result<common::Json> read_document(const std::filesystem::path& path);

common::Result<> write_document(const std::filesystem::path& path, const common::Json& value, const DocumentForm& form);

// Changes the members, and writes the document only when they are others now. The change may be called again, when
// another program has written the document meanwhile. What it fails with is passed on, and nothing is written.
using Change = std::function<common::Result<>(common::Json::Object& members)>;
common::Result<> edit_document(const std::filesystem::path& path, const DocumentForm& form, const Change& change);

// The same with a change that cannot fail.
template <class F>
concept SureChange = std::is_void_v<std::invoke_result_t<F, common::Json::Object&>>;
template <SureChange F>
common::Result<> edit_document(const std::filesystem::path& path, const DocumentForm& form, F change) {
    return edit_document(path, form, Change([&](common::Json::Object& members) -> common::Result<> {
                             change(members);
                             return {};
                         }));
}

}  // namespace platform
