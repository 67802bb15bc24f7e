// Jumps into records whose index is still growing: they lead to the same pictures as later, at once, and so
// do steps and play from there, while the index catches up and behind that.

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <climits>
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
#include "testkit/RecordFrames.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using namespace Quzon;
using Infra::getLe, Infra::putLe;
using Bytes = std::vector<std::uint8_t>;
using Numbers = std::vector<int>;

// A record of a clip that begins anew whenever it ends, as one recording of four minutes.
struct LongRecord {
    // `second` counts in the recording as it was made. Shift() changes the header alone and leaves
    // this as it is, so several calls in a row go by the same seconds.
    struct Frame {
        Bytes bytes;
        int second;   // of the recording
        int picture;  // in the clip; -1 for all else
    };
    std::vector<Frame> frames;

    explicit LongRecord(const Bytes& clip) {
        constexpr int kSeconds = 240, kRate = 25;
        int pictures = 0, ofClip = 0;
        // The clip is taken whole each time, so it needs at least one picture or this never ends.
        // In a clip of 100 pictures the third copy begins with `pictures` at 200: its dates grow
        // by 8 seconds, its stamps by 8000, its picture numbers by 200.
        while (pictures < kSeconds * kRate) {
            ofClip = 0;
            const int second = pictures / kRate;
            for (const auto part : testkit::framesOf(clip)) {
                const bool isPicture = testkit::isPicture(part);
                frames.push_back({{part.begin(), part.end()}, second, -1});
                Frame& frame = frames.back();
                Move(frame, second, second * 1000, isPicture ? pictures : 0);
                // A picture adds its own whole seconds to those of its copy: picture 60 of the
                // copy that begins at second 8 gets 8 + 60 / 25 = 10. Other frames keep the second
                // in which the copy began.
                frame.second += isPicture ? ofClip / kRate : 0;
                if (isPicture) frame.picture = ofClip++;
            }
            pictures += ofClip;
        }
    }
    static void Move(Frame& frame, int seconds, int stamp, int number = 0) {
        std::uint8_t* const header = frame.bytes.data();
        const auto time =
            Infra::toSeconds(Infra::unpackTime(getLe<std::uint32_t>(header + Qzav::At::DateTime))) + seconds;
        // Adds in the width of the value that is handed over and wraps around there: 600'000 as a
        // 16-bit stamp adds 600'000 - 9 * 65'536 = 10'176.
        const auto add = [header](std::size_t at, auto value) {
            putLe(header + at, static_cast<decltype(value)>(getLe<decltype(value)>(header + at) + value));
        };
        putLe(header + Qzav::At::DateTime, std::uint32_t{Infra::packTime(*Infra::toTime(time))});
        add(Qzav::At::TimeStamp, static_cast<std::uint16_t>(stamp));
        add(Qzav::At::Number, static_cast<std::uint32_t>(number));
        testkit::sign(frame.bytes);
    }

    // What is recorded from one second on gets another date, time stamp and number, as if the recorder had
    // paused, its clock had been set, or it had been started anew.
    LongRecord& Shift(int from, int seconds, int stamp, int number = 0) {
        // Two calls can enclose a stretch: Shift(100, 7200, 0) and then Shift(110, -7200, 0) leave
        // seconds 100 to 109 two hours ahead and all behind them as it was.
        for (Frame& frame : frames)
            if (frame.second >= from) Move(frame, seconds, stamp, number);
        return *this;
    }
    template <typename IsLost>
    LongRecord& Lose(IsLost isLost) {
        std::erase_if(frames, isLost);
        return *this;
    }
    // From this second on much more is recorded than before.
    LongRecord& Fill(int from);
    // With a key that a frame in front of the others brings; with `often` another one each four seconds.
    LongRecord& Protect(bool often);

    Bytes bytes() const {
        Bytes all;
        for (const Frame& frame : frames) all.insert(all.end(), frame.bytes.begin(), frame.bytes.end());
        return all;
    }
};

LongRecord& LongRecord::Fill(int from) {
    std::vector<Frame> all;
    for (Frame& frame : frames) {
        // Once a second, at pictures 0, 25, 50 and so on of a copy. Frames without a picture have
        // -1, and -1 % 25 is -1, so they get no filling.
        const bool isFilled = frame.second >= from && frame.picture % 25 == 0;
        const auto date = getLe<std::uint32_t>(&frame.bytes[Qzav::At::DateTime]);
        const int second = frame.second;
        all.push_back(std::move(frame));
        // From second 120 to 240 this makes 12 MB more, so the share of bytes before a moment no
        // longer tells its share of the time.
        if (isFilled)
            all.push_back(
                {QzavBuilder{.kind = Qzav::Kind::Data, .payload = Bytes(100'000), .time = date}.bytes(),
                 second, -1});
    }
    frames = std::move(all);
    return *this;
}

// Walks through the frames once. Where a key is due, a data frame with it goes in front of the
// picture; each picture is then locked with the latest key and names it by `id` and `check`. Other
// frames pass unchanged.
LongRecord& LongRecord::Protect(bool often) {
    std::vector<Frame> all;
    Bytes id, key, check, vector(16, 9);
    for (Frame& frame : frames) {
        const std::size_t extension = frame.bytes[Qzav::At::ExtensionLength];
        // `all` is empty at the very first frame alone, so without `often` the record has to begin
        // with a picture, or there would be no key for those that follow.
        if (frame.picture == 0 && (all.empty() || often)) {
            // The second makes each key differ: at second 8 the id is sixteen times 9 and the key
            // thirty-two times 108. The key's byte may wrap, but no two become alike within four
            // minutes.
            id.assign(16, static_cast<std::uint8_t>(frame.second + 1));
            key.assign(32, static_cast<std::uint8_t>(frame.second + 100));
            Bytes keys{3, 50, 0, 0, 1}, proof{1, ':'};
            const auto append = [](Bytes& to, const Bytes& more) {
                to.insert(to.end(), more.begin(), more.end());
            };
            append(keys, id);
            append(keys, key);
            append(proof, id);
            proof.push_back(':');
            append(proof, key);
            // The check binds id and key together: a digest is derived from both, in the order of
            // `proof`, and its CRC-16 fills the two bytes.
            std::array<std::uint8_t, 32> digest{};
            StreamParser::CSPDecrypt::DeriveKey(proof.data(), static_cast<int>(proof.size()), digest.data(),
                                                32);
            check.assign(2, 0);
            putLe(check.data(), Infra::crc16Arc(digest));
            const auto date = getLe<std::uint32_t>(&frame.bytes[Qzav::At::DateTime]);
            all.push_back(
                {QzavBuilder{.kind = Qzav::Kind::Data, .subKind = 22, .payload = keys, .time = date}.bytes(),
                 frame.second, -1});
        }
        if (frame.picture >= 0) {
            const auto payload =
                frame.bytes.begin() + static_cast<std::ptrdiff_t>(Qzav::kHeaderSize + extension);
            // The frame is built anew, since its extension grows. Number, date and stamp come from
            // the old header, so an earlier Shift() is kept.
            QzavBuilder locked{.kind = frame.bytes[Qzav::At::Kind],
                               .subKind = frame.bytes[Qzav::At::SubKind],
                               .number = getLe<std::uint32_t>(&frame.bytes[Qzav::At::Number]),
                               .extension = {frame.bytes.begin() + Qzav::kHeaderSize, payload},
                               .payload = {payload, frame.bytes.end() - Qzav::kTrailerSize},
                               .time = getLe<std::uint32_t>(&frame.bytes[Qzav::At::DateTime]),
                               .timeStamp = getLe<std::uint16_t>(&frame.bytes[Qzav::At::TimeStamp])};
            // At most the first 100 bytes are locked, in place, and the rest stays readable. So
            // `length` also fits the single byte that it gets below.
            const std::size_t length = std::min<std::size_t>(locked.payload.size(), 100);
            Security::Aes256Ofb(key.data(), vector.data(), locked.payload.data(), locked.payload.data(),
                                length);
            // The new entry is 9 + 16 + 2 + 16 = 43 bytes long, the 43 in its second byte. It goes
            // behind the extension that the frame already had.
            for (const Bytes& part :
                 {Bytes{0xB5, 43, 1, 0, 0, 0, static_cast<std::uint8_t>(length), 0, 0}, id, check, vector})
                locked.extension.insert(locked.extension.end(), part.begin(), part.end());
            frame.bytes = locked.bytes();
        }
        all.push_back(std::move(frame));
    }
    frames = std::move(all);
    return *this;
}

// Lets the index of a record come only so far until it is opened. Play reads all of it.
class Gate : public Infra::IFileSystem {
public:
    // The file is read before its path is hooked, so this read doesn't come back to the gate.
    // `hook_` is the last member and thus destroyed first, while all that a File uses still
    // exists.
    Gate(std::string path, std::int64_t limit)
        : bytes_(testkit::readFile(path)), limit_(limit), hook_(Infra::hookFileSystem(path, *this)) {}
    void Open() {
        {
            // Without the mutex a reader could check the old limit, miss the notification and
            // sleep on. A second call changes nothing.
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
                // A read waits if any part of it lies beyond the limit, and never returns a
                // shorter piece for that. With 2 MiB = 2'097'152, 90'000 bytes from 2'000'000 come
                // at once, while 100'000 from there wait for Open().
                gate.changed_.wait(lock, [&] { return end <= gate.limit_; });
                std::copy(gate.bytes_.begin() + position, gate.bytes_.begin() + end, out.begin());
                return static_cast<std::size_t>(end - position);
            }
            std::size_t writeAt(std::int64_t, std::span<const std::uint8_t>) override { return 0; }
            // The gate has to outlive its files, which is why the tests declare it before the
            // player.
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
        set(CallBack::VisibleDecode,
            [](int, const VEXO_DECODE_INFO* info, const VEXO_DECODE_FRAME* frame, intptr_t user) {
                // The callback is a plain function and can't capture, so the player comes in
                // through `user`.
                auto& self = *reinterpret_cast<Player*>(user);
                if (!info->isSound) self.note([&] { self.numbers_.push_back(frame->number); });
            });
        EXPECT_EQ(graph.OpenFile(path.c_str()), 1);
    }
    // The base would stop too late: `numbers_` is destroyed before GraphPlayer is, and a picture
    // shown in between would be noted into a list that is gone.
    ~Player() { graph.Stop(); }  // nothing is noted any more
    void waitForIndex() {
        EXPECT_TRUE(waitFor([this] { return index.GetFileTotalFrames() > 0; }));
    }
    int shown() {
        int number = -1;
        info.QueryInfo(VEXO_QUERY_FRAME_NUMBER, &number, sizeof number, nullptr);
        return number;
    }
    // Takes all that was noted but hands out the first `count` alone, so next(0) just forgets what
    // was shown until now. If the wait runs out, zeros fill the result up to its length.
    Numbers next(std::size_t count) {
        EXPECT_TRUE(waitFor([&] { return numbers_.size() >= count; }));
        Numbers found;
        note([&] { found = std::exchange(numbers_, {}); });
        found.resize(count);
        return found;
    }

private:
    Numbers numbers_;
};

using Jump = std::function<int(CPlayPosition&)>;

// When the index is allowed to catch up.
enum class CatchUp { First, WhileItIsAwaited, BehindTheJump, BehindSteps, BehindAll };

// Jumps while paused, goes some steps, and plays from there. All that is shown, by its numbers in the stream,
// and where that is in the end.
Numbers watch(const std::string& path, const Jump& jump, CatchUp when) {
    Gate gate(path, 2 << 20);
    Player player(path);
    // Opens the gate at the one place that `when` names. BehindAll is named at none of them: there
    // the gate stays closed until play is over.
    const auto allow = [&](CatchUp now) {
        if (now != when) return;
        gate.Open();
        player.waitForIndex();
    };
    allow(CatchUp::First);
    player.play();
    player.next(1);
    player.pause();
    player.next(0);
    EXPECT_EQ(jump(player.position), 1);
    allow(CatchUp::WhileItIsAwaited);
    Numbers seen = player.next(1);
    allow(CatchUp::BehindTheJump);
    // A step that fails is noted as -1, so it has to fail alike in each run.
    const auto step = [&](int (CPlayPosition::*go)(), int times) {
        for (int i = 0; i < times; ++i) seen.push_back((player.position.*go)() ? player.shown() : -1);
    };
    // 3 forward and 6 back end 3 pictures before the jump's, 30 more back at 33, and 2 forward at
    // 31, if no step fails. The 120 pictures of play then run across the place of the jump.
    step(&CPlayPosition::OneByOne, 3);
    step(&CPlayPosition::OneByOneBack, 6);
    allow(CatchUp::BehindSteps);
    step(&CPlayPosition::OneByOneBack, 30);
    step(&CPlayPosition::OneByOne, 2);
    player.next(0);
    player.position.Pause(0);
    const Numbers played = player.next(120);
    seen.insert(seen.end(), played.begin(), played.end());
    player.pause();
    gate.Open();
    player.waitForIndex();
    // Play may have gone beyond the 120 pictures taken. One step back and one forward have to
    // return to where it stopped; both are then removed, since that place depends on timing.
    const int reached = player.shown();
    step(&CPlayPosition::OneByOneBack, 1);
    step(&CPlayPosition::OneByOne, 1);
    EXPECT_EQ(seen.back(), reached);
    seen.pop_back();  // play got anywhere
    seen.pop_back();
    // With the index complete in each run, picture, number and time have to be the same no matter
    // when it caught up.
    EXPECT_EQ(player.position.SetCurrentFrameNum(4000), 1);
    EXPECT_TRUE(player.waitFor([&] { return !player.position.IsSeeking(); }));
    seen.insert(seen.end(),
                {player.shown(), player.position.GetCurrentFrameNum(), player.position.GetPlayedTimeEx()});
    return seen;
}

}  // namespace

TEST(EarlyJump, LeadsToThePicturesOfTheWholeIndex) {
    const auto record = [](const char* clip) { return LongRecord(testkit::readFile(testkit::clip(clip))); };
    // Drops pictures 21 to 24 of 25 in two of five seconds. 181 % 5 is 1, so the jumps to 3:01
    // land in such a second.
    const auto isGroupsEnd = [](const LongRecord::Frame& frame) {
        return frame.second % 5 < 2 && frame.picture % 25 > 20;
    };
    const auto to = [](int minute, int second) {
        return [=](CPlayPosition& position) {
            const VEXO_TIME time{2024, 3, 15, 9, minute, second, 0};
            return position.SetPlayedAbsTime(&time);
        };
    };
    const Jump byTime = [](CPlayPosition& position) { return position.SetPlayedTimeEx(181'234); };
    // Behind a pause of 600 seconds at second 120, 9:12:30 is second 150 of the recording, and
    // 9:05:00 has no picture. With the clock set back by 60 seconds, 9:01 to 9:02 comes twice, and
    // 9:02:30 only at second 210.
    const struct {
        const char* name;
        Bytes bytes;
        Jump jump;
        bool waits = false;  // only the index leads there
    } cases[] = {
        {"predicted pictures", record("plain.zav").bytes(), to(3, 1)},
        {"B pictures", record("bframes.zav").bytes(), to(3, 2)},
        {"B pictures, by time", record("bframes.zav").bytes(), byTime},
        {"open groups", record("opengroups4.zav").bytes(), to(2, 50)},
        {"long groups", record("longgroup.zav").bytes(), to(3, 9)},
        {"missing pictures", record("plain.zav").Lose(isGroupsEnd).bytes(), to(3, 1)},
        {"missing pictures, by time", record("plain.zav").Lose(isGroupsEnd).bytes(), byTime},
        {"behind a pause", record("plain.zav").Shift(120, 600, 600'000).bytes(), to(12, 30)},
        {"in a pause", record("plain.zav").Shift(120, 600, 600'000).bytes(), to(5, 0)},
        {"a quiet first half", record("plain.zav").Fill(120).bytes(), to(1, 40)},
        {"headers once", testkit::withHeadersOnce(record("plain.zav").bytes()), to(3, 0)},
        {"a key at the beginning", record("plain.zav").Protect(false).bytes(), to(3, 0)},
        {"many keys", record("plain.zav").Protect(true).bytes(), to(3, 3)},
        {"a clock that was set back", record("plain.zav").Shift(120, -60, 0).bytes(), to(2, 30), true},
        {"a clock that was wrong for a while",
         record("plain.zav").Shift(100, 7200, 0).Shift(110, -7200, 0).bytes(), to(3, 30)},
        {"numbers that leap as far as they can",
         record("plain.zav").Shift(0, 0, 0, 1'000'000).Shift(120, 0, 0, INT_MAX - 1'000'000).bytes(),
         to(3, 1)},
        {"stamps that began anew, by time", record("plain.zav").Shift(120, 0, 12'345).bytes(), byTime, true},
    };
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        testkit::writeFile(path, c.bytes);
        const Numbers whole = watch(path, c.jump, CatchUp::First);
        const auto expectTheSame = [&](CatchUp when) {
            SCOPED_TRACE(static_cast<int>(when));
            EXPECT_EQ(watch(path, c.jump, when), whole);
        };
        if (c.waits) {
            // Here no picture comes before the index does. If the gate opened only behind the
            // jump's picture, the wait for that one would run out.
            expectTheSame(CatchUp::WhileItIsAwaited);
            continue;
        }
        for (const CatchUp when : {CatchUp::BehindTheJump, CatchUp::BehindSteps, CatchUp::BehindAll})
            expectTheSame(when);
    }
}

// With a picture every ten seconds: the last one counts until the next is due, but not while the recording
// paused.
TEST(EarlyJump, LeadsToThePictureThatASlowCameraHadThen) {
    constexpr int kPause = 120, kPaused = 600;  // s
    // Keeps one picture at seconds 0, 10, 20 and so on. Frames without a picture go as well, as -1
    // % 25 isn't 0; so Fill() has to come after Lose(), or its frames would be lost again.
    const auto isBetween = [](const LongRecord::Frame& frame) {
        return frame.picture % 25 != 0 || frame.second % 10 != 0;
    };
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    // About 24 pictures remain, with 100'000 bytes behind each: some 2.4 MB, more than the 1 MiB
    // that the gate lets through below.
    testkit::writeFile(path, LongRecord(testkit::readFile(testkit::clip("plain.zav")))
                                 .Lose(isBetween)
                                 .Fill(0)
                                 .Shift(kPause, kPaused, kPaused * 1000)
                                 .bytes());
    struct Case {
        // Clock seconds since nine, with the pause counted. 805 lies between pictures at 800 and
        // 810 and leads to either, depending on SeekToShown(). 400 lies in the pause from 120 to
        // 720, where both ways lead to 720.
        int to, next, shown;  // seconds of the recording
        bool hasPicture = true;
    };
    for (const Case& c : {Case{800, 800, 800}, {805, 810, 800}, {809, 810, 800}, {400, 720, 720, false}}) {
        for (const bool isIndexed : {false, true}) {
            for (const int on : {0, 1}) {
                SCOPED_TRACE(std::to_string(c.to) + (isIndexed ? " by the index" : " before it") +
                             (on ? ", as it was then" : ""));
                Gate gate(path, isIndexed ? INT64_MAX : 1 << 20);
                Player player(path);
                if (isIndexed) player.waitForIndex();
                EXPECT_EQ(player.position.SeekToShown(on), 1);
                const VEXO_TIME time{2024, 3, 15, 9, c.to / 60, c.to % 60, 0};
                EXPECT_EQ(player.position.SetPlayedAbsTime(&time), 1);
                player.play();
                // Shift() left the numbers alone, so number / 25 is a second without the pause,
                // which is added back: 5000 / 25 = 200, and 200 + 600 = 800.
                const int second = player.next(1).front() / 25;
                EXPECT_EQ(second < kPause ? second : second + kPaused, on ? c.shown : c.next);
                gate.Open();
                player.waitForIndex();
                EXPECT_EQ(player.graph.Get<CFileStreamSource>().HasPictureAt(SecondsOf(time)), c.hasPicture);
            }
        }
    }
}

// Back from key frames alone, play goes on behind the one that is shown, and doesn't wait for the index.
TEST(EarlyJump, IsWherePlayGoesOnBehindKeyFramesAlone) {
    const testkit::TempFolder folder;
    const std::string path = folder / "record.zav";
    testkit::writeFile(path, LongRecord(testkit::readFile(testkit::clip("plain.zav"))).bytes());
    Gate gate(path, 2 << 20);
    std::atomic<int> last = 3100;  // time stands still there
    Player player(path);
    // The clock stands still once the picture shown has reached `last`, so play halts near any
    // number set there. `last` is declared before the player, whose clock refers to it.
    player.clock.waitAlwaysFor([&] { return player.shown() < last; });
    const auto playTo = [&](int number) {
        last = number;
        EXPECT_TRUE(player.waitFor([&] { return player.shown() >= number; }));
        player.clock.waitForTick();
    };
    player.play();
    const VEXO_TIME time{2024, 3, 15, 9, 2, 0, 0};
    EXPECT_EQ(player.position.SetPlayedAbsTime(&time), 1);
    playTo(3100);
    player.graph.SetDecodeMode(DecodeMode::KeyFrames);
    playTo(3500);
    // Among key frames alone play may stop beyond 3500, so the number is asked for.
    const int shown = player.shown();
    player.next(0);
    player.graph.SetDecodeMode(DecodeMode::Everything);
    playTo(shown + 4);
    // The key frame that was shown comes once more, followed by each picture behind it, all before
    // the gate opens.
    EXPECT_EQ(player.next(5), (Numbers{shown, shown + 1, shown + 2, shown + 3, shown + 4}));
    last = INT_MAX;
    gate.Open();
}
