#include "common/record.hpp"

#include <charconv>

namespace common {
namespace {

std::string describe(const Json& json) {
    if (const auto value = json.as_bool()) return *value ? "boolean `true`" : "boolean `false`";
    if (json.as_fraction()) return "floating point `" + write_json(Json(*json.as_number())) + "`";
    if (json.as_integer() || json.as_unsigned()) return "integer `" + write_json(json) + "`";
    if (json.as_text()) return "string " + write_json(json);
    if (json.as_array()) return "sequence";
    if (json.as_object()) return "map";
    return "null";
}

}  // namespace

Failure wrong_type(const Json& found, std::string_view expected) {
    return fail("invalid type: " + describe(found) + ", expected " + std::string(expected));
}

Failure wrong_value(const Json& found, std::string_view expected) {
    return fail("invalid value: " + describe(found) + ", expected " + std::string(expected));
}

Failure missing_member(std::string_view name) { return fail("missing field `" + std::string(name) + "`"); }

Failure repeated_member(std::string_view name) { return fail("duplicate field `" + std::string(name) + "`"); }

Failure wrong_length(size_t length, std::string_view expected) {
    return fail("invalid length " + std::to_string(length) + ", expected " + std::string(expected));
}

}  // namespace common
