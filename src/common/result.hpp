#pragma once
// Errors are values: an operation that can fail returns a Result, and its caller passes the failure up or deals with
// it.
//
//     Result<std::string> greeting(const std::filesystem::path& file) {
//         TRY(std::string name, read_text(file));
//         if (name.empty()) return fail("the file is empty");
//         return "Hello " + name;
//     }

#include <concepts>
#include <expected>
#include <string>
#include <type_traits>
#include <utility>

namespace common {

// For callers that must tell failures apart; nobody searches the text.
enum class ErrorKind {
    other,
    not_found,
    already_exists,
    permission_denied,
    address_in_use,
    address_not_available,
    host_unknown,  // no computer has that name
    refused,       // nobody listens there
    certificate,   // the other side could not prove who it is
    connection,    // the other side could not be reached for another reason, or broke off
    timed_out,     // a time limit of ours or of the system passed
    stopped,       // whoever asked no longer wants the answer
    locked,        // until the user unlocks it
    signed_out,    // until the user signs in again
    object,        // the text is a JSON object whose members a page reads
};

// The text is a sentence for the person who reads it.
struct Error {
    std::string text;
    ErrorKind kind = ErrorKind::other;
};

// Only fail() makes one, so that a text is never taken for an error by accident.
class [[nodiscard]] Failure {
public:
    Error error;

private:
    explicit Failure(Error error) : error(std::move(error)) {}
    friend Failure fail(Error error);
};

[[nodiscard]] inline Failure fail(Error error) { return Failure(std::move(error)); }
[[nodiscard]] inline Failure fail(std::string text, ErrorKind kind = ErrorKind::other) {
    return fail(Error{std::move(text), kind});
}

template <class T = void>
class [[nodiscard]] Result {
public:
    using Value = T;

    template <class U = T>
    requires(std::convertible_to<U&&, T> && !std::same_as<std::remove_cvref_t<U>, Result> &&
             !std::same_as<std::remove_cvref_t<U>, Failure>) Result(U&& value)
        : state_(std::in_place, std::forward<U>(value)) {}
    Result(Failure failure) : state_(std::unexpect, std::move(failure.error)) {}

    explicit operator bool() const { return state_.has_value(); }
    T& operator*() & { return *state_; }
    const T& operator*() const& { return *state_; }
    T&& operator*() && { return *std::move(state_); }
    T* operator->() { return &*state_; }
    const T* operator->() const { return &*state_; }
    T value_or(T other) && { return state_ ? *std::move(state_) : std::move(other); }

    const Error& error() const { return state_.error(); }
    Failure failure() && { return fail(std::move(state_).error()); }

private:
    std::expected<T, Error> state_;
};

template <>
class [[nodiscard]] Result<void> {
public:
    using Value = void;

    Result() = default;
    Result(Failure failure) : state_(std::unexpect, std::move(failure.error)) {}

    explicit operator bool() const { return state_.has_value(); }
    const Error& error() const { return state_.error(); }
    Failure failure() && { return fail(std::move(state_).error()); }

private:
    std::expected<void, Error> state_;
};

template <class T>
inline constexpr bool is_result = false;
template <class T>
inline constexpr bool is_result<Result<T>> = true;

}  // namespace common

#define QUILL_JOIN_(a, b) a##b
#define QUILL_JOIN(a, b) QUILL_JOIN_(a, b)
#define QUILL_TRY_(name, declaration, ...)       \
    auto name = (__VA_ARGS__);                   \
    if (!name) return std::move(name).failure(); \
    declaration = *std::move(name)

// TRY(auto text, read(path)); declares `text`, or returns the failure. A statement, never part of an expression.
#define TRY(declaration, ...) QUILL_TRY_(QUILL_JOIN(outcome_, __COUNTER__), declaration, __VA_ARGS__)
// CHECK(write(path, text)); goes on after success, or returns the failure.
#define CHECK(...)                                                                          \
    do {                                                                                    \
        if (auto outcome_ = (__VA_ARGS__); !outcome_) return std::move(outcome_).failure(); \
    } while (false)
