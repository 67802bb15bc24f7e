/*
 * Compares two helpers with the usual library functions: a CRC over disk sectors with zlib's, and
 * a first-in, first-out memory pool with malloc. Each pair runs through one shared loop that takes
 * the operation as a parameter, so only that operation differs.
 */
#include <zlib.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <span>
#include <vector>

#include "benchmarks/Bench.h"
#include "infra/Memory/FifoMemPool.h"
#include "infra/Utils/Checksum.h"

namespace {

// A write to a volatile can't be optimised away, which keeps the checksum loops alive though
// nobody reads the result.
volatile std::uint32_t sink;

// Every sector of a recorder disk's tables is checked when it is read.
void sectors() {
    constexpr std::size_t kSector = 512, kChecked = 508;
    const std::vector<std::uint8_t> disk(64 << 20, 0x5A);
    const auto each = [&](auto sum) {
        std::uint32_t all = 0;
        // 64 MiB make 131,072 sectors, and the first 508 bytes of each are summed. The two CRCs
        // give different values, so only their times compare.
        for (std::size_t at = 0; at < disk.size(); at += kSector) all ^= sum(disk.data() + at);
        sink = all;
    };
    bench::compare(
        "checksum of 64 MiB of sectors",
        [&] { each([](const std::uint8_t* at) {
                  return Quzon::Infra::crc32Mpeg2({at, kChecked});
              }); },
        "zlib CRC-32",
        [&] {
            each([](const std::uint8_t* at) { return static_cast<std::uint32_t>(::crc32(0, at, kChecked)); });
        });
}

// Decoded sound waits in a queue: taken by one end, given back at the other.
template <typename Take, typename Give>
void queue(Take take, Give give) {
    std::deque<std::uint8_t*> waiting;
    for (int i = 0; i < 200'000; ++i) {
        // Lengths go round from 640 to 2560 bytes in steps of 320: i = 8 gives 640 + 1 * 320 =
        // 960.
        const std::size_t length = 640 + static_cast<std::size_t>(i % 7) * 320;
        waiting.push_back(take(length));
        std::memset(waiting.back(), i, length);
        // From the 25th piece on, each new one sends the oldest back, so pieces return in the
        // order they were taken. The last 24 follow after the loop.
        if (waiting.size() < 25) continue;
        give(waiting.front());
        waiting.pop_front();
    }
    for (std::uint8_t* address : waiting) give(address);
}

void pool() {
    bench::compare(
        "200,000 pieces of sound through a queue",
        [] {
            // The pool is made inside the timed work, so setting it up counts too.
            qzplay::CFIFOMemPool pool(65536);
            queue([&](std::size_t length) { return pool.Alloc(length); },
                  [&](const std::uint8_t* address) { pool.Free(address); });
        },
        "malloc",
        [] {
            queue([](std::size_t length) { return static_cast<std::uint8_t*>(std::malloc(length)); },
                  [](std::uint8_t* address) { std::free(address); });
        });
}

}  // namespace

int main() {
    sectors();
    pool();
}
