#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <vector>

inline double median(std::vector<double> times) {
    std::ranges::sort(times);
    return times[times.size() / 2];
}

// In milliseconds, the median of some rounds; the work may want to know which.
template <class Work>
double time_of(int rounds, const Work& work) {
    std::vector<double> times;
    for (int round = 0; round < rounds; ++round) {
        const auto start = std::chrono::steady_clock::now();
        if constexpr (std::invocable<Work, int>)
            work(round);
        else
            work();
        times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    return median(std::move(times));
}
