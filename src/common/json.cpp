#include "common/json.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <nlohmann/json.hpp>

#include "common/text.hpp"

namespace common {

Json::Object::Object(Order order) : order_(order) {}
Json::Object::Object(std::initializer_list<Member> members) : members_(members) {}
Json::Object::Object(const Object&) = default;
Json::Object::Object(Object&&) noexcept = default;
Json::Object& Json::Object::operator=(const Object&) = default;
Json::Object& Json::Object::operator=(Object&&) noexcept = default;
Json::Object::~Object() = default;

const Json* Json::Object::find(std::string_view name) const {
    const auto found = std::ranges::find(members_.rbegin(), members_.rend(), name, &Member::name);
    return found == members_.rend() ? nullptr : &found->value;
}

Json* Json::Object::find(std::string_view name) { return const_cast<Json*>(std::as_const(*this).find(name)); }

bool Json::Object::repeats(std::string_view name) const {
    return std::ranges::count(members_, name, &Member::name) > 1;
}

void Json::Object::set(std::string_view name, Json value) {
    const auto first = std::ranges::find(members_, name, &Member::name);
    if (first == members_.end()) {
        append(std::string(name), std::move(value));
        return;
    }
    first->value = std::move(value);
    members_.erase(std::remove_if(first + 1, members_.end(), [&](const Member& member) { return member.name == name; }),
                   members_.end());
}

bool Json::Object::remove(std::string_view name) {
    return std::erase_if(members_, [&](const Member& member) { return member.name == name; }) > 0;
}

void Json::Object::append(std::string name, Json value) { members_.push_back({std::move(name), std::move(value)}); }

bool Json::Object::empty() const { return members_.empty(); }

bool Json::Object::operator==(const Object& other) const {
    return members_.size() == other.members_.size() && std::ranges::is_permutation(members_, other.members_);
}

std::optional<bool> Json::as_bool() const {
    const bool* value = std::get_if<bool>(&value_);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<int64_t> Json::as_integer() const {
    const int64_t* value = std::get_if<int64_t>(&value_);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<uint64_t> Json::as_unsigned() const {
    if (const uint64_t* value = std::get_if<uint64_t>(&value_)) return *value;
    const auto value = as_integer();
    return value && *value >= 0 ? std::optional(static_cast<uint64_t>(*value)) : std::nullopt;
}

std::optional<double> Json::as_number() const {
    if (const Fraction* value = std::get_if<Fraction>(&value_)) return value->value;
    if (const auto value = as_integer()) return static_cast<double>(*value);
    if (const auto value = as_unsigned()) return static_cast<double>(*value);
    return std::nullopt;
}

const Json& Json::operator[](std::string_view name) const {
    static const Json null;
    const Object* object = as_object();
    const Json* value = object ? object->find(name) : nullptr;
    return value ? *value : null;
}

namespace {

constexpr size_t deepest_level = 128;

// Fills a Json from the library's events.
class Reader : public nlohmann::json_sax<nlohmann::json> {
public:
    Json result;
    std::string problem;

    bool null() override { return put(nullptr); }
    bool boolean(bool value) override { return put(value); }
    bool number_integer(int64_t value) override { return put(value); }
    bool number_unsigned(uint64_t value) override { return put(value); }
    bool number_float(double value, const std::string& text) override { return put(Json::Fraction{value, text}); }
    bool string(std::string& value) override { return put(std::move(value)); }
    bool binary(nlohmann::json::binary_t&) override { return false; }
    bool start_object(size_t) override { return open(Json::Object()); }
    bool key(std::string& name) override {
        open_.back().name = std::move(name);
        return true;
    }
    bool end_object() override { return close(); }
    bool start_array(size_t) override { return open(Json::Array()); }
    bool end_array() override { return close(); }
    bool parse_error(size_t position, const std::string&, const nlohmann::detail::exception&) override {
        problem = "invalid JSON at byte " + std::to_string(position);
        return false;
    }

private:
    struct Open {
        Json value;
        std::string name;  // of the member that comes next
    };

    bool open(Json value) {
        if (open_.size() == deepest_level) {
            problem = "JSON nested too deeply";
            return false;
        }
        open_.push_back({std::move(value), {}});
        return true;
    }
    bool close() {
        Json value = std::move(open_.back().value);
        open_.pop_back();
        return put(std::move(value));
    }
    bool put(Json value) {
        if (open_.empty())
            result = std::move(value);
        else if (Json::Array* array = open_.back().value.as_array())
            array->push_back(std::move(value));
        else
            open_.back().value.as_object()->append(std::move(open_.back().name), std::move(value));
        return true;
    }

    std::vector<Open> open_;
};

void write_text(std::string_view text, std::string& out) {
    static constexpr char digits[] = "0123456789abcdef";
    out += '"';
    for (const char c : text) {
        switch (c) {
            case '"': out += "\\\""; break;
            case '\\': out += "\\\\"; break;
            case '\n': out += "\\n"; break;
            case '\r': out += "\\r"; break;
            case '\t': out += "\\t"; break;
            case '\b': out += "\\b"; break;
            case '\f': out += "\\f"; break;
            default:
                if (static_cast<unsigned char>(c) < 0x20) {
                    out += "\\u00";
                    out += digits[c >> 4];
                    out += digits[c & 15];
                } else {
                    out += c;
                }
        }
    }
    out += '"';
}

void write_fraction(const Json::Fraction& fraction, std::string& out) {
    if (!std::isfinite(fraction.value)) {
        out += "null";
    } else if (!fraction.text.empty()) {
        out += fraction.text;
    } else {
        char buffer[32];
        const std::string_view text(buffer, std::to_chars(buffer, std::end(buffer), fraction.value).ptr);
        out += text;
        if (text.find_first_of(".e") == std::string_view::npos) out += ".0";
    }
}

class Writer {
public:
    Writer(std::string& out, bool pretty) : out_(out), pretty_(pretty) {}

    void write(const Json& value, size_t level = 0) {
        if (const auto boolean = value.as_bool()) {
            out_ += *boolean ? "true" : "false";
        } else if (const Json::Fraction* fraction = value.as_fraction()) {
            write_fraction(*fraction, out_);
        } else if (const auto integer = value.as_integer()) {
            out_ += std::to_string(*integer);
        } else if (const auto large = value.as_unsigned()) {
            out_ += std::to_string(*large);
        } else if (const std::string* text = value.as_text()) {
            write_text(is_utf8(*text) ? *text : to_utf8(*text), out_);
        } else if (const Json::Array* array = value.as_array()) {
            write_list('[', ']', array->size(), level, [&](size_t i) { write((*array)[i], level + 1); });
        } else if (const Json::Object* object = value.as_object()) {
            const auto members = in_order(*object);
            write_list('{', '}', members.size(), level, [&](size_t i) {
                write_text(to_utf8(members[i]->name), out_);
                out_ += pretty_ ? ": " : ":";
                write(members[i]->value, level + 1);
            });
        } else {
            out_ += "null";
        }
    }

private:
    static std::vector<const Json::Member*> in_order(const Json::Object& object) {
        std::vector<const Json::Member*> members;
        members.reserve(object.members().size());
        for (const Json::Member& member : object.members()) members.push_back(&member);
        if (object.order() == Json::Object::Order::declared) return members;
        std::ranges::stable_sort(members, {}, &Json::Member::name);
        // Of repeated members the last holds.
        const auto kept = std::unique(members.rbegin(), members.rend(),
                                      [](auto* one, auto* other) { return one->name == other->name; });
        members.erase(members.begin(), kept.base());
        return members;
    }

    template <class WriteItem>
    void write_list(char open, char close, size_t size, size_t level, WriteItem write_item) {
        out_ += open;
        for (size_t i = 0; i < size; ++i) {
            if (i > 0) out_ += ',';
            if (pretty_) new_line(level + 1);
            write_item(i);
        }
        if (pretty_ && size > 0) new_line(level);
        out_ += close;
    }

    void new_line(size_t level) {
        out_ += '\n';
        out_.append(2 * level, ' ');
    }

    std::string& out_;
    bool pretty_;
};

// What an escape such as "\u00e9" at this place stands for; 0 where there is none.
unsigned escaped_unit(std::string_view text, size_t place) {
    unsigned unit = 0;
    const std::string_view escape = text.substr(std::min(place, text.size()), 6);
    if (escape.starts_with("\\u")) std::from_chars(escape.begin() + 2, escape.end(), unit, 16);
    return unit;
}

// JSON.stringify() writes the half of a character that was cut in two, such as "\ud83d". The library would refuse the
// whole text for it.
std::string replace_half_characters(std::string text) {
    const auto is_first_half = [](unsigned unit) { return unit >= 0xD800 && unit < 0xDC00; };
    const auto is_second_half = [](unsigned unit) { return unit >= 0xDC00 && unit < 0xE000; };
    for (size_t place = text.find('\\'); place != std::string::npos; place = text.find('\\', place)) {
        const unsigned unit = escaped_unit(text, place);
        if (is_first_half(unit) && is_second_half(escaped_unit(text, place + 6))) {
            place += 12;
        } else {
            if (is_first_half(unit) || is_second_half(unit)) text.replace(place, 6, "\\ufffd");
            place += 2;
        }
    }
    return text;
}

}  // namespace

Result<Json> parse_json(std::string_view text) {
    // The library would take it for the end, and what follows for nothing.
    if (const size_t zero = text.find('\0'); zero != std::string_view::npos)
        return fail("invalid JSON at byte " + std::to_string(zero + 1));
    Reader reader;
    if (!nlohmann::json::sax_parse(replace_half_characters(std::string(text)), &reader)) return fail(reader.problem);
    return std::move(reader.result);
}

std::string write_json(const Json& value) {
    std::string out;
    Writer(out, false).write(value);
    return out;
}

std::string write_json_pretty(const Json& value) {
    std::string out;
    Writer(out, true).write(value);
    return out;
}

std::optional<std::string> text_in(const Json& value) {
    const std::string_view text = value.as_text() ? trim(*value.as_text()) : std::string_view();
    return text.empty() ? std::nullopt : std::optional<std::string>(text);
}

Json sorted(Json value) {
    if (Json::Array* array = value.as_array()) {
        for (Json& item : *array) item = sorted(std::move(item));
    } else if (const Json::Object* object = value.as_object()) {
        Json::Object result;
        for (const Json::Member& member : object->members()) result.append(member.name, sorted(member.value));
        return result;
    }
    return value;
}

}  // namespace common
