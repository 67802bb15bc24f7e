/*
 * Finds the dates at both ends of a recording by feeding pieces of the file to a stream parser and
 * looking at the pictures that come out. One TimeReader serves one file: Read asks for the first
 * date, then for the last, and both searches go through ReadPictures with a test of their own. The
 * order matters, since the search at the end uses the stream type that the parser learnt at the
 * beginning. Both share the parser handle, the open file and the cached date. `stopped` is looked
 * at before each window and each piece, so a stop waits for the piece in hand.
 */
#include "qzplay/Src/FileSource/FileTime.h"

#include <algorithm>
#include <functional>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Common/LocalDateTime.h"
#include "qzplay/Src/FileSource/FileAccessor.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"

namespace qzplay {

using namespace Quzon::Infra;

namespace {

constexpr LogSource kLog{"VEXOSDK", "Src\\FileSource\\FileParser"};
// The first picture of a recording, mostly.
constexpr std::int64_t kBegin = 256 * 1024;
// The last picture is in the first of these windows. Where only a key frame brings the date, a larger one has
// it, too, unless nothing moved for long; nobody waits for more than that.
constexpr std::int64_t kEnds[] = {96 * 1024, 1024 * 1024, 16 * 1024 * 1024};
constexpr std::int64_t kFarthest = kEnds[2];

class TimeReader {
public:
    TimeReader(const char* path, const CKeyRing& keys, const std::atomic<bool>& stopped)
        : stopped_(stopped), handle_(SP_CreateStreamParser(0)) {
        // The parser needs the keys before its first data, because ReadPictures takes frames out
        // right after each piece.
        keys.GiveTo({handle_, false});
        VEXO_FileStat stat{};
        if (file_.Open(path, 1) && file_.GetStat(&stat)) size_ = stat.size;
        QZ_LOG(kLog, LogLevel::Debug, "nFileSize:%llu\n", static_cast<unsigned long long>(size_));
    }
    TimeReader(const TimeReader&) = delete;
    TimeReader& operator=(const TimeReader&) = delete;
    ~TimeReader() { SP_Destroy(handle_); }

    FileTime Read() {
        FileTime time;
        time.start = DateOfFirst(time.isFirstSeen);
        time.streamType = Type();
        // A first picture without a date ends the search here; the windows at the end are then not
        // read at all.
        if (time.start == 0 && time.isFirstSeen) return time;
        // A window is read when those before it gave no date, and the first one that covers the
        // file is the last. A file of 500 KB is searched in its last 96 KB, then as a whole; the
        // 16 MB window isn't reached.
        for (const std::int64_t window : kEnds) {
            if (time.end == 0 && !stopped_) time.end = DateOfLast(std::max<std::int64_t>(size_ - window, 0));
            if (window >= size_) break;
        }
        QZ_LOG(kLog, LogLevel::Debug, "File time %f %f\n", static_cast<double>(time.start),
               static_cast<double>(time.end));
        return time;
    }

private:
    // Reads the file from a place on, in such pieces, and hands over its whole pictures until one is enough.
    // False when it couldn't be read so far.
    bool ReadPictures(std::int64_t from, std::int64_t most, std::int64_t piece,
                      const std::function<bool(const SP_FRAME_INFO&)>& isEnough) {
        piece_.resize(static_cast<std::size_t>(piece));
        if (!file_.Seek(from, 0)) return false;
        SP_FRAME_INFO frame;
        most = std::min(most, size_ - from);
        for (std::int64_t done = 0; done < most && !stopped_;) {
            const int count = file_.Read(piece_.data(), static_cast<int>(std::min(piece, most - done)));
            if (count <= 0) return false;
            done += count;
            const int result = SP_InputData(handle_, piece_.data(), count);
            // Without an analyser for the stream, or with plain sound, no picture will come.
            // DateOfFirst then reports the beginning as seen, so that Read gives up at once.
            isDateless_ = result == ParserResult::NoStreamAnalyser || Type() == StreamType::WAV;
            if (isDateless_) return true;
            while (SP_GetOneFrame(handle_, &frame) == ParserResult::Ok) {
                // A picture that couldn't be decrypted counts, too: its date is used, not its
                // content.
                const bool isWhole =
                    frame.status == FrameStatus::Ok || frame.status == FrameStatus::DecryptionFailed;
                if (frame.type == FrameType::Video && isWhole && isEnough(frame)) return true;
            }
        }
        return true;
    }

    int Type() const {
        unsigned type = 0;
        SP_GetStreamType(handle_, &type);
        return static_cast<int>(type);
    }

    std::uint32_t DateOfFirst(bool& isSeen) {
        std::uint32_t found = 0;
        // Pictures in front of the first key frame are passed over. The first key frame ends the
        // reading, with a date or without.
        const bool isRead = ReadPictures(0, kFarthest, kBegin, [&](const SP_FRAME_INFO& frame) {
            isSeen = isKeyFrame(frame);
            if (isSeen) found = dates_.Read(frame.time);
            return isSeen;
        });
        isSeen = isSeen || isDateless_ || (isRead && size_ <= kFarthest);  // there is none to wait for
        return found;
    }

    // Recorders date each frame, others only key frames.
    std::uint32_t DateOfLast(std::int64_t from) {
        std::uint32_t found = 0;
        // In streams other than these two a date counts from the first key frame behind `from`. A
        // window without one gives 0, and Read goes on to a larger window.
        bool hasKey = Type() == StreamType::QZAV || Type() == StreamType::QZAVVariant;
        // The reading jumps to another place, and what is left of the earlier piece must not be
        // joined to the new bytes.
        SP_ClearBuffer(handle_);
        const bool isWhole = ReadPictures(from, size_ - from, kBegin, [&](const SP_FRAME_INFO& frame) {
            hasKey = hasKey || isKeyFrame(frame);
            if (const std::uint32_t date = hasKey ? dates_.Read(frame.time) : 0) found = date;
            // No picture is enough here: each later date replaces the one before, up to the end of
            // the file.
            return false;
        });
        // After a failed read the newest date found may not be the last one in the file, so it is
        // dropped.
        return isWhole ? found : 0;
    }

    const std::atomic<bool>& stopped_;
    const int handle_;
    std::vector<std::uint8_t> piece_;
    CFileAccessor file_;
    std::int64_t size_ = 0;
    bool isDateless_ = false;
    CDateReader dates_;
};

}  // namespace

std::uint32_t CDateReader::Read(const SP_TIME& time) {
    if (time.year == 0 || time.month < 1 || time.month > 12 || time.day < 1 || time.day > 31) return 0;
    // Comparing seconds first ends the test early, as they change soonest. At 25 pictures a
    // second, 24 of them take the stored answer instead of a new conversion.
    const auto same = [&](auto... field) { return ((time.*field == last_.*field) && ...); };
    if (!same(&SP_TIME::second, &SP_TIME::minute, &SP_TIME::hour, &SP_TIME::day, &SP_TIME::month,
              &SP_TIME::year)) {
        last_ = time;
        seconds_ = SecondsOf(time);
    }
    return seconds_;
}

FileTime LookForFileTime(const char* path, const CKeyRing& keys, const std::atomic<bool>& stopped) {
    return TimeReader(path, keys, stopped).Read();
}

}  // namespace qzplay
