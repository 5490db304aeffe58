#pragma once
// How long a test waits for what should come. That only ends what hangs: a slow or busy computer needs far longer than
// another.

#include <chrono>
#include <functional>
#include <thread>

constexpr std::chrono::minutes patience{2};

// What real processes do takes real time.
inline bool becomes_true(const std::function<bool()>& condition) {
    const auto start = std::chrono::steady_clock::now();
    while (!condition()) {
        if (std::chrono::steady_clock::now() - start > patience) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
}
