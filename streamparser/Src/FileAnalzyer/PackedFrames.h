#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace Quzon::StreamParser {

// A list of millions of frames in some four bytes each. Most of what a frame tells follows from the one
// before it and from the last one of its type: only what doesn't is kept.
//
// Reading one unpacks up to 64. One thread at a time uses it.
class CPackedFrames {
public:
    struct Frame {
        std::uint8_t type = 0;  // a FrameType
        std::uint8_t status = 0;
        std::int16_t subType = 0;
        std::uint32_t format = 0;
        std::int64_t position = 0;
        std::int32_t length = 0, headerLength = 0, payloadLength = 0;
        std::int32_t number = 0;
        std::uint32_t timeStamp = 0;
        std::uint64_t time = 0;
        std::uint32_t encryptionOffset = 0, encryptionLength = 0;
        bool operator==(const Frame&) const = default;
    };

    std::size_t Count() const { return count_; }
    void Add(const Frame& frame);
    // Of an entry that there is.
    Frame Read(std::size_t entry) const;
    // Hands over the entries from one on, in their order, until `visit` says false.
    template <typename Visitor>
    void Visit(std::size_t first, Visitor visit) const {
        for (std::size_t block = first / kBlock; block * kBlock < count_; ++block) {
            Unpacker unpacker(block < full_.size() ? full_[block].get() : last_.data());
            const std::size_t end = std::min(count_, (block + 1) * kBlock);
            for (std::size_t entry = block * kBlock; entry < end; ++entry) {
                const Frame& frame = unpacker.Next();
                if (entry >= first && !visit(entry, frame)) return;
            }
        }
    }

private:
    static constexpr std::size_t kBlock = 64;

    // What the next frame of a block is expected to tell.
    class Expected {
    public:
        // Everything but the type, as numbers that are mostly as expected. The first ones differ more often.
        using Values = std::array<std::uint64_t, 11>;
        Values For(std::uint8_t type) const;
        static Values Of(const Frame& frame);
        static Frame ToFrame(std::uint8_t type, const Values& values);
        void Learn(std::uint8_t type, const Values& values);

    private:
        struct {
            Values values{};
            Values steps{};  // of those that count
        } last_[4];          // by type
        std::uint64_t end_ = 0;
    };
    class Unpacker {
    public:
        explicit Unpacker(const std::uint8_t* at) : at_(at) {}
        Frame Next();

    private:
        const std::uint8_t* at_;
        Expected expected_;
    };

    std::vector<std::unique_ptr<std::uint8_t[]>> full_;  // blocks
    std::vector<std::uint8_t> last_;                     // the block that grows
    Expected expected_;                                  // there
    std::size_t count_ = 0;
};

}  // namespace Quzon::StreamParser
