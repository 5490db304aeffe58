#pragma once
// A record is a plain struct with defaults and one list of its members. Reading and writing JSON follow from that list.
//
//     struct Hotkey {
//         std::string key;
//         std::vector<std::string> modifiers;
//         std::optional<std::string> note;
//
//         static constexpr auto members() {
//             return common::members("Hotkey", common::required("key", &Hotkey::key),
//                                    common::member("modifiers", &Hotkey::modifiers),
//                                    common::omitted("note", &Hotkey::note));
//         }
//     };
//
// decode<Hotkey>(json) is strict: a repeated member, a wrong type or null where no value may be missing refuses the
// whole value, with the sentence that the page shows. Unknown members are skipped, and an array gives the members by
// position. decode_leniently<Hotkey>(json) never fails: what does not fit keeps its default.
// encode(hotkey) keeps the declared order; an optional member without a value is null, or left out when `omitted`.

#include <array>
#include <concepts>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <vector>

#include "common/json.hpp"
#include "common/result.hpp"

namespace common {

enum class Presence { defaulted, required, omitted };

template <class Record, class Value>
struct MemberOf {
    std::string_view name;
    Value Record::*pointer;
    Presence presence;
};

template <class Record, class Value>
constexpr auto member(std::string_view name, Value Record::*pointer) {
    return MemberOf<Record, Value>{name, pointer, Presence::defaulted};
}
template <class Record, class Value>
constexpr auto required(std::string_view name, Value Record::*pointer) {
    return MemberOf<Record, Value>{name, pointer, Presence::required};
}
template <class Record, class Value>
constexpr auto omitted(std::string_view name, std::optional<Value> Record::*pointer) {
    return MemberOf<Record, std::optional<Value>>{name, pointer, Presence::omitted};
}

template <class... Members>
struct MemberList {
    std::string_view record;  // the name that error texts use
    std::tuple<Members...> list;
};
template <class... Members>
constexpr auto members(std::string_view record, Members... list) {
    return MemberList<Members...>{record, {list...}};
}

template <class T>
concept IsRecord = requires {
    T::members();
};

// "invalid type: integer `3`, expected a string"
Failure wrong_type(const Json& found, std::string_view expected);
Failure wrong_value(const Json& found, std::string_view expected);
Failure missing_member(std::string_view name);
Failure repeated_member(std::string_view name);
Failure wrong_length(size_t length, std::string_view expected);

template <class T>
struct Codec;

template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;

template <class T>
Result<T> decode(const Json& json) {
    return Codec<T>::decode(json);
}
template <class T>
T decode_leniently(const Json& json, T otherwise = {}) {
    if constexpr (requires { Codec<T>::decode_leniently(json, std::move(otherwise)); })
        return Codec<T>::decode_leniently(json, std::move(otherwise));
    else
        return Codec<T>::decode(json).value_or(std::move(otherwise));
}
template <class T>
Json encode(const T& value) {
    return Codec<T>::encode(value);
}

template <>
struct Codec<Json> {
    static Result<Json> decode(const Json& json) { return json; }
    static Json encode(const Json& value) { return value; }
};

template <>
struct Codec<bool> {
    static Result<bool> decode(const Json& json) {
        if (const auto value = json.as_bool()) return *value;
        return wrong_type(json, "a boolean");
    }
    static Json encode(bool value) { return value; }
};

template <std::integral T>
struct Codec<T> {
    static Result<T> decode(const Json& json) {
        const std::string expected = (std::is_signed_v<T> ? "i" : "u") + std::to_string(sizeof(T) * 8);
        if (const auto value = json.as_integer())
            return std::in_range<T>(*value) ? Result<T>(static_cast<T>(*value)) : wrong_value(json, expected);
        if (const auto value = json.as_unsigned())
            return std::in_range<T>(*value) ? Result<T>(static_cast<T>(*value)) : wrong_value(json, expected);
        return wrong_type(json, expected);
    }
    static Json encode(T value) { return value; }
};

template <>
struct Codec<double> {
    static Result<double> decode(const Json& json) {
        if (const auto value = json.as_number()) return *value;
        return wrong_type(json, "f64");
    }
    static Json encode(double value) { return value; }
};

template <>
struct Codec<std::string> {
    static Result<std::string> decode(const Json& json) {
        if (const std::string* value = json.as_text()) return *value;
        return wrong_type(json, "a string");
    }
    static Json encode(const std::string& value) { return value; }
};

template <class T>
struct Codec<std::optional<T>> {
    static Result<std::optional<T>> decode(const Json& json) {
        if (json.is_null()) return std::optional<T>();
        TRY(T value, common::decode<T>(json));
        return std::optional<T>(std::move(value));
    }
    static Json encode(const std::optional<T>& value) { return value ? common::encode(*value) : Json(); }
};

template <class T>
struct Codec<std::vector<T>> {
    static Result<std::vector<T>> decode(const Json& json) {
        const Json::Array* array = json.as_array();
        if (!array) return wrong_type(json, "a sequence");
        std::vector<T> result;
        result.reserve(array->size());
        for (const Json& item : *array) {
            TRY(T value, common::decode<T>(item));
            result.push_back(std::move(value));
        }
        return result;
    }
    static std::vector<T> decode_leniently(const Json& json, std::vector<T> otherwise) {
        const Json::Array* array = json.as_array();
        if (!array) return otherwise;
        std::vector<T> result;  // without the items that do not fit
        for (const Json& item : *array)
            if (auto value = common::decode<T>(item)) result.push_back(*std::move(value));
        return result;
    }
    static Json encode(const std::vector<T>& values) {
        Json::Array array;
        array.reserve(values.size());
        for (const T& value : values) array.push_back(common::encode(value));
        return array;
    }
};

template <class T>
struct Codec<std::map<std::string, T>> {
    static Result<std::map<std::string, T>> decode(const Json& json) {
        const Json::Object* object = json.as_object();
        if (!object) return wrong_type(json, "a map");
        std::map<std::string, T> result;
        for (const Json::Member& member : object->members()) {
            TRY(T value, common::decode<T>(member.value));
            result.insert_or_assign(member.name, std::move(value));
        }
        return result;
    }
    static Json encode(const std::map<std::string, T>& values) {
        Json::Object object;
        for (const auto& [name, value] : values) object.append(name, common::encode(value));
        return object;
    }
};

template <IsRecord T>
struct Codec<T> {
    static Result<T> decode(const Json& json) {
        constexpr auto members = T::members();
        constexpr size_t count = std::tuple_size_v<decltype(members.list)>;
        const std::string name = "struct " + std::string(members.record);
        const Json::Object* object = json.as_object();
        const Json::Array* array = json.as_array();
        if (!object && !array) return wrong_type(json, name);
        const std::string with_count =
            name + " with " + std::to_string(count) + (count == 1 ? " element" : " elements");
        if (array && array->size() > count) return wrong_length(array->size(), with_count);

        T result;
        Result<> outcome;
        size_t position = 0;
        const auto read = [&]<class Value>(const MemberOf<T, Value>& member) -> Result<> {
            const size_t index = position++;
            const Json* found = object ? object->find(member.name) : index < array->size() ? &(*array)[index] : nullptr;
            if (!found) {
                if (member.presence != Presence::required) return {};
                return object ? missing_member(member.name) : wrong_length(array->size(), with_count);
            }
            if (object && object->repeats(member.name)) return repeated_member(member.name);
            TRY(result.*member.pointer, common::decode<Value>(*found));
            return {};
        };
        std::apply([&](const auto&... member) { (void)((outcome = read(member), bool(outcome)) && ...); },
                   members.list);
        if (!outcome) return std::move(outcome).failure();
        return result;
    }

    static T decode_leniently(const Json& json, T result) {
        const auto read = [&]<class Value>(const MemberOf<T, Value>& member) {
            const Json* found = json.as_object() ? json.as_object()->find(member.name) : nullptr;
            if (found)
                result.*member.pointer = common::decode_leniently<Value>(*found, std::move(result.*member.pointer));
        };
        std::apply([&](const auto&... member) { (read(member), ...); }, T::members().list);
        return result;
    }

    static Json encode(const T& record) {
        Json::Object object(Json::Object::Order::declared);
        const auto write = [&]<class Value>(const MemberOf<T, Value>& member) {
            Json value = common::encode(record.*member.pointer);
            if (member.presence != Presence::omitted || !value.is_null())
                object.append(std::string(member.name), std::move(value));
        };
        std::apply([&](const auto&... member) { (write(member), ...); }, T::members().list);
        return object;
    }
};

}  // namespace common
