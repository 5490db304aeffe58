#pragma once
// A JSON value that forgets nothing: repeated members are seen, integers and fractions stay apart, and a fraction keeps
// the digits it was written with.
//
// Reading leniently, a wrong type counts as absent:
//     if (auto until = document["until"].as_number()) ...

#include <compare>
#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "common/result.hpp"

namespace common {

class Json {
public:
    struct Member;
    using Array = std::vector<Json>;

    struct Fraction {
        double value;
        std::string text;  // as read; empty when it is ours
        bool operator==(const Fraction& other) const { return value == other.value; }
    };

    // Members stand in the order in which they came. Written, those of a free-form object are sorted by their bytes and
    // those of a record keep their order.
    class Object {
    public:
        enum class Order { sorted, declared };

        explicit Object(Order order = Order::sorted);
        Object(std::initializer_list<Member> members);
        Object(const Object&);
        Object(Object&&) noexcept;
        Object& operator=(const Object&);
        Object& operator=(Object&&) noexcept;
        ~Object();

        const Json* find(std::string_view name) const;  // of repeated members the last
        Json* find(std::string_view name);
        bool repeats(std::string_view name) const;
        void set(std::string_view name, Json value);  // replaces every member of that name
        bool remove(std::string_view name);
        void append(std::string name, Json value);  // without looking for the name

        const std::vector<Member>& members() const { return members_; }
        bool empty() const;
        Order order() const { return order_; }
        bool operator==(const Object&) const;  // the same members, in any order

    private:
        std::vector<Member> members_;
        Order order_ = Order::sorted;
    };

    Json() = default;
    Json(std::nullptr_t) {}
    Json(std::same_as<bool> auto value) : value_(value) {}
    Json(std::signed_integral auto value) : value_(static_cast<int64_t>(value)) {}
    Json(std::unsigned_integral auto value) requires(!std::same_as<decltype(value), bool>) {
        if (static_cast<uint64_t>(value) <= INT64_MAX)
            value_ = static_cast<int64_t>(value);
        else
            value_ = static_cast<uint64_t>(value);
    }
    Json(double value) : value_(Fraction{value, {}}) {}
    Json(Fraction value) : value_(std::move(value)) {}
    Json(std::string value) : value_(std::move(value)) {}
    Json(std::string_view value) : value_(std::string(value)) {}
    Json(const char* value) : value_(std::string(value)) {}
    Json(Array value) : value_(std::move(value)) {}
    Json(Object value) : value_(std::move(value)) {}

    bool is_null() const { return std::holds_alternative<std::monostate>(value_); }
    std::optional<bool> as_bool() const;
    std::optional<int64_t> as_integer() const;    // no fractions: 1.0 is none
    std::optional<uint64_t> as_unsigned() const;  // nor negative ones
    std::optional<double> as_number() const;      // any number
    const Fraction* as_fraction() const { return std::get_if<Fraction>(&value_); }
    const std::string* as_text() const { return std::get_if<std::string>(&value_); }
    const Array* as_array() const { return std::get_if<Array>(&value_); }
    const Object* as_object() const { return std::get_if<Object>(&value_); }
    Array* as_array() { return std::get_if<Array>(&value_); }
    Object* as_object() { return std::get_if<Object>(&value_); }

    std::string text_or(std::string_view other) const { return as_text() ? *as_text() : std::string(other); }

    // The member of that name; null when there is none or this is no object.
    const Json& operator[](std::string_view name) const;

    bool operator==(const Json&) const = default;

private:
    std::variant<std::monostate, bool, int64_t, uint64_t, Fraction, std::string, Array, Object> value_;
};

struct Json::Member {
    std::string name;
    Json value;
    bool operator==(const Member&) const = default;
};

// The whole text must be one value of at most 128 levels.
Result<Json> parse_json(std::string_view text);

// Compact, or indented by two blanks; no final line feed. Bad UTF-8 becomes U+FFFD, a number that is not finite null.
std::string write_json(const Json& value);
std::string write_json_pretty(const Json& value);

// A text without the blanks around it; none when nothing is left.
std::optional<std::string> text_in(const Json& value);

// The same value with the members of every object sorted, those of records too.
Json sorted(Json value);

}  // namespace common
