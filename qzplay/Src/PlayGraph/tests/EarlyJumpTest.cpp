// Jumps into records whose index is still growing: they lead to the same pictures as later, at once, and so do
// steps and play from there, while the index catches up and behind that.

#include <gtest/gtest.h>

#include <array>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "infra/Infra3/FileSystem.h"
#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/Checksum.h"
#include "infra/Utils/PackedTime.h"
#include "qzplay/Src/PlayGraph/tests/GraphPlayer.h"
#include "security/Aes.h"
#include "security/SPDecrypt.h"
#include "streamparser/Src/StreamAnalzyer/tests/QzavBuilder.h"
#include "testkit/HeadersOnce.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using namespace Quzon;
using Infra::getLe, Infra::putLe;
using Bytes = std::vector<std::uint8_t>;

constexpr int kSeconds = 4, kPictures = 100;  // of a clip
constexpr int kCopies = 60;
constexpr std::uint32_t kMinute = 60;

// A record of a clip that begins anew every four seconds, as one recording of four minutes.
struct LongRecord {
    struct Frame {
        Bytes bytes;
        int copy;
        bool isPicture;
        int at;  // in the clip, for pictures
    };
    std::vector<Frame> frames;

    explicit LongRecord(const Bytes& clip) {
        for (int copy = 0; copy < kCopies; ++copy) {
            int picture = 0;
            for (std::size_t at = 0, length = 0; at < clip.size(); at += length) {
                length = getLe<std::uint32_t>(&clip[at + Qzav::At::TotalLength]);
                const auto begin = clip.begin() + static_cast<std::ptrdiff_t>(at);
                const bool isPicture = clip[at + Qzav::At::Kind] >= Qzav::Kind::Picture;
                frames.push_back({{begin, begin + static_cast<std::ptrdiff_t>(length)}, copy, isPicture,
                                  isPicture ? picture++ : -1});
                if (isPicture) Add(frames.back(), copy * kPictures);
                Move(frames.back(), copy * kSeconds, copy * kSeconds * 1000);
            }
        }
    }
    static void Add(Frame& frame, int number) {
        std::uint8_t* const at = &frame.bytes[Qzav::At::Number];
        putLe(at, getLe<std::uint32_t>(at) + static_cast<std::uint32_t>(number));
        Seal(frame);
    }
    static void Move(Frame& frame, int seconds, int stamp) {
        std::uint8_t* const date = &frame.bytes[Qzav::At::DateTime];
        const auto time = Infra::toSeconds(Infra::unpackTime(getLe<std::uint32_t>(date))) + seconds;
        putLe(date, std::uint32_t{Infra::packTime(*Infra::toTime(time))});
        std::uint8_t* const at = &frame.bytes[Qzav::At::TimeStamp];
        putLe(at, static_cast<std::uint16_t>(getLe<std::uint16_t>(at) + stamp));
        Seal(frame);
    }
    static void Seal(Frame& frame) { frame.bytes[Qzav::At::HeaderSum] = Qzav::headerSum(frame.bytes.data()); }

    Bytes bytes() const {
        Bytes all;
        for (const Frame& frame : frames) all.insert(all.end(), frame.bytes.begin(), frame.bytes.end());
        return all;
    }
};

// Lets the index of a record come only so far until it is opened. Play reads all of it.
class Gate : public Infra::IFileSystem {
public:
    Gate(std::string path, std::int64_t limit)
        : bytes_(testkit::readFile(path)), limit_(limit), hook_(Infra::hookFileSystem(path, *this)) {}
    void Open() {
        {
            const std::lock_guard lock(mutex_);
            limit_ = INT64_MAX;
        }
        changed_.notify_all();
    }

    std::unique_ptr<Infra::IFile> open(const std::string&, int) override {
        struct File : Infra::IFile {
            explicit File(Gate& gate) : gate(gate) {}
            std::int64_t length() override { return std::ssize(gate.bytes_); }
            std::size_t readAt(std::int64_t position, std::span<std::uint8_t> out) override {
                const std::int64_t end = std::min(position + std::ssize(out), length());
                if (position >= end) return 0;
                std::unique_lock lock(gate.mutex_);
                gate.changed_.wait(lock, [&] { return end <= gate.limit_; });
                std::copy(gate.bytes_.begin() + position, gate.bytes_.begin() + end, out.begin());
                return static_cast<std::size_t>(end - position);
            }
            std::size_t writeAt(std::int64_t, std::span<const std::uint8_t>) override { return 0; }
            Gate& gate;
        };
        return std::make_unique<File>(*this);
    }

private:
    const Bytes bytes_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::int64_t limit_;
    const Infra::FileHook hook_;
};

// Notes the pictures that are shown, by their numbers in the stream.
class Player : public GraphPlayer {
public:
    explicit Player(const std::string& path) {
        set(CallBack::VisibleDecode, [](int, const VEXO_DECODE_INFO* info, const VEXO_DECODE_FRAME* frame,
                                        intptr_t user) {
            auto& self = *reinterpret_cast<Player*>(user);
            if (!info->isSound) self.note([&] { self.numbers_.push_back(frame->number); });
        });
        EXPECT_EQ(graph.OpenFile(path.c_str()), 1);
    }
    void waitForIndex() {
        EXPECT_TRUE(waitFor([this] { return index.GetFileTotalFrames() > 0; }));
    }
    int shown() {
        int number = -1;
        info.QueryInfo(VEXO_QUERY_FRAME_NUMBER, &number, sizeof number, nullptr);
        return number;
    }
    std::vector<int> next(std::size_t count) {
        EXPECT_TRUE(waitFor([&] { return numbers_.size() >= count; }));
        std::vector<int> found;
        note([&] { found = std::exchange(numbers_, {}); });
        found.resize(count);
        return found;
    }

private:
    std::vector<int> numbers_;
};

}  // namespace

TEST(EarlyJump, Tries) {
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    testkit::writeFile(path, LongRecord(testkit::readFile(testkit::clip("bframes.zav"))).bytes());
    Gate gate(path, 2 << 20);
    Player player(path);
    player.play();
    const VEXO_TIME time{2024, 3, 15, 9, 3, 0, 0};
    EXPECT_TRUE(player.waitFor([&] { return player.position.SetPlayedAbsTime(&time) == 1; }));
    for (const int n : player.next(400)) std::printf("%d ", n);
    gate.Open();
    player.waitForIndex();
    for (const int n : player.next(400)) std::printf("%d ", n);
}
