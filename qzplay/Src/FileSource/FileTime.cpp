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
constexpr std::int64_t kPiece = 64 * 1024;
// Groups of pictures of a quiet scene can be long, but nobody waits for more than this.
constexpr std::int64_t kFarthest = 16 * 1024 * 1024;
constexpr std::int64_t kFirstHole = 4096;

class TimeReader {
public:
    TimeReader(const char* path, const CKeyRing& keys, const std::atomic<bool>& stopped)
        : stopped_(stopped), handle_(SP_CreateStreamParser(0)), piece_(kPiece) {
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
        time.start = DateOfFirst();
        unsigned type = 0;
        SP_GetStreamType(handle_, &type);
        time.streamType = static_cast<int>(type);
        if (time.start == 0) return time;
        // Each step looks at twice as much, so that all steps together read no more than twice the last one.
        for (std::int64_t window = kPiece; time.end == 0 && !stopped_; window *= 2) {
            time.end = DateOfLast(std::max<std::int64_t>(size_ - window, 0));
            if (window >= std::min(size_, kFarthest)) break;
        }
        QZ_LOG(kLog, LogLevel::Debug, "File time %f %f\n", static_cast<double>(time.start),
               static_cast<double>(time.end));
        return time;
    }

private:
    // Feeds the file from where it stands and hands over its whole pictures, until one is enough. False when
    // it couldn't be read so far.
    bool ReadPictures(std::int64_t most, const std::function<bool(const SP_FRAME_INFO&)>& isEnough) {
        SP_FRAME_INFO frame;
        for (std::int64_t done = 0; done < most && !stopped_;) {
            const int count = file_.Read(piece_.data(), static_cast<int>(piece_.size()));
            if (count <= 0) return false;
            done += count;
            position_ += count;
            const int result = SP_InputData(handle_, piece_.data(), count);
            if (result == ParserResult::NoStreamAnalyser || IsSound()) return true;  // no pictures, no dates
            while (SP_GetOneFrame(handle_, &frame) == ParserResult::Ok) {
                const bool isWhole =
                    frame.status == FrameStatus::Ok || frame.status == FrameStatus::DecryptionFailed;
                if (frame.type == FrameType::Video && isWhole && isEnough(frame)) return true;
            }
        }
        return true;
    }

    bool IsSound() const {
        unsigned type = 0;
        SP_GetStreamType(handle_, &type);
        return type == StreamType::WAV;
    }

    std::uint32_t DateOfFirst() {
        std::uint32_t found = 0;
        const auto isFirst = [&](const SP_FRAME_INFO& frame) {
            if (!isKeyFrame(frame)) return false;
            found = dates_.Read(frame.time);
            return true;
        };
        // A disk that can't be read at one place goes on behind it.
        for (std::int64_t hole = kFirstHole; !ReadPictures(kFarthest, isFirst); hole *= 2) {
            position_ += hole;
            if (position_ >= std::min(size_, kFarthest) || !file_.Seek(position_, 0)) break;
            SP_ClearBuffer(handle_);
        }
        return found;
    }

    std::uint32_t DateOfLast(std::int64_t from) {
        std::uint32_t found = 0;
        bool hasKey = false;
        SP_ClearBuffer(handle_);
        file_.Seek(from, 0);
        const bool isWhole = ReadPictures(size_ - from, [&](const SP_FRAME_INFO& frame) {
            hasKey = hasKey || isKeyFrame(frame);
            if (const std::uint32_t date = hasKey ? dates_.Read(frame.time) : 0) found = date;
            return false;
        });
        return isWhole ? found : 0;
    }

    const std::atomic<bool>& stopped_;
    const int handle_;
    std::vector<std::uint8_t> piece_;
    CFileAccessor file_;
    std::int64_t size_ = 0;
    std::int64_t position_ = 0;  // as far as the first date is looked for
    CDateReader dates_;
};

}  // namespace

std::uint32_t CDateReader::Read(const SP_TIME& time) {
    if (time.year == 0 || time.month < 1 || time.month > 12 || time.day < 1 || time.day > 31) return 0;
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
