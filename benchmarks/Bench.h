#pragma once

#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

// Benchmarks compare with a peer in the same run. Both sides take turns, so that load on the machine hits
// both, and one line tells the result: name, ours, peer, ratio.
namespace bench {

template <typename Work>
double seconds(Work&& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Of the threads of this process (RUSAGE_SELF) or of the programs that it has run (RUSAGE_CHILDREN), in
// seconds.
template <typename Work>
double processorTime(int who, Work&& work) {
    const auto used = [who] {
        rusage usage{};
        ::getrusage(who, &usage);
        const auto seconds = [](const timeval& time) {
            return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
        };
        return seconds(usage.ru_utime) + seconds(usage.ru_stime);
    };
    const double before = used();
    work();
    return used() - before;
}

inline double median(std::vector<double> values) {
    std::nth_element(values.begin(), values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2),
                     values.end());
    return values[values.size() / 2];
}

inline void report(const char* name, const char* unit, double ours, const char* peerName, double peer) {
    std::printf("%-44s ours %10.3f %-6s %s %10.3f %-6s ratio %.2f\n", name, ours, unit, peerName, peer, unit,
                peer > 0 ? ours / peer : 0.0);
    std::fflush(stdout);
}

// Times both in turn and reports the medians, in milliseconds.
template <typename Ours, typename Peer>
void compare(const char* name, Ours&& ours, const char* peerName, Peer&& peer, int rounds = 7) {
    std::vector<double> a, b;
    for (int i = 0; i < rounds; ++i) {
        a.push_back(seconds(ours) * 1e3);
        b.push_back(seconds(peer) * 1e3);
    }
    report(name, "ms", median(a), peerName, median(b));
}

// A peer that is a program of its own. Its output is thrown away; a failure ends the benchmark.
inline void run(const std::string& command) {
    if (std::system((command + " >/dev/null 2>&1").c_str()) != 0) {
        std::fprintf(stderr, "failed: %s\n", command.c_str());
        std::exit(1);
    }
}

}  // namespace bench
