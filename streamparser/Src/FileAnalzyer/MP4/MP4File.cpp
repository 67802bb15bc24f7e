/*
 * Indexes an MP4 file from its "moov" box and turns its samples into what a decoder takes.
 * FindFrames reads the box, makes one walk for each track and merges the walks by time, handing
 * every frame that is there to OnFrame, with its bytes as long as the listener wants them. On
 * reading back, RestoreFrame converts the sample and, for a key frame without all headers, first
 * learns those of the key frames before it. codecData_ and unitLengthSize_ are filled before the
 * first frame is handed on, because both threads use them through Restore.
 */
#include "streamparser/Src/FileAnalzyer/MP4/MP4File.h"

#include <algorithm>
#include <optional>
#include <string_view>

#include "infra/Utils/PackedTime.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/H265ESParser.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "streamparser/Src/ESParse/StreamHeaders.h"
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Box.h"
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Movie.h"
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Walk.h"
#include "streamparser/Src/Tools/ParseTools.h"
#include "streamparser/Src/Tools/ParserLog.h"

namespace Quzon::StreamParser {

namespace {

// Four bytes of length, four of name, and eight more when the length is a long one.
constexpr std::size_t kLongestHead = 16;

struct BoxHead {
    std::int64_t length;
    bool isMovie, isFragment;
};
// Nothing where no box can begin; `left`: of the file.
std::optional<BoxHead> ReadBoxHead(Bytes data, std::uint64_t left) {
    constexpr std::uint64_t kShortHead = 8, kLargestMovie = 256 << 20;  // the tables of a week take less
    Infra::ByteReader reader(data);
    std::uint64_t length = reader.be<std::uint32_t>();
    const Bytes name = reader.take(4);
    // A length of 1 says that the real one follows the name in 64 bits.
    if (length == 1) length = reader.be<std::uint64_t>();
    if (length == 0) length = left;  // the last one
    const bool isMovie = std::ranges::equal(name, std::string_view("moov"));
    // The lower limit makes sure that whoever goes from box to box moves on; the upper one keeps
    // the box inside the file. A "moov" box is also held to 256 MiB, because it is read into
    // memory as a whole.
    if (!reader.ok() || length < kShortHead || length > (isMovie ? std::min(left, kLargestMovie) : left))
        return std::nullopt;
    return BoxHead{static_cast<std::int64_t>(length), isMovie,
                   std::ranges::equal(name, std::string_view("moof"))};
}

// The dates of frames one behind the other, on a clock that nobody sets meanwhile: one a second is new.
class Clock {
public:
    explicit Clock(std::uint64_t created) : time_(created != 0 ? Mp4TimeToDateTime(created) : SP_TIME{}) {}
    const SP_TIME& At(std::uint64_t milliseconds) {
        const std::uint64_t second = milliseconds / 1000;
        // The date is worked out anew only when the second changes: 1000 and 1999 both give start_
        // + 1, and 2000 gives start_ + 2. A date that cannot be converted turns into the year 0,
        // and the clock stays there.
        if (time_.year != 0 && second != second_)
            time_ = Infra::toTime(start_ + static_cast<std::int64_t>(second_ = second)).value_or(SP_TIME{});
        return time_;
    }

private:
    // Has to stand before start_, which is computed from it while the members are initialised in
    // this order.
    SP_TIME time_;  // the year 0: nobody knows
    const std::int64_t start_ = Infra::toSeconds(time_);
    std::uint64_t second_ = 0;
};

// Where the picture begins in a sample with lengths, or in the start of one; its size when it isn't there.
std::size_t FindPicture(int encodeType, Bytes start, std::size_t lengthSize) {
    for (std::size_t at = 0; at + lengthSize < start.size();) {
        // The byte behind the length tells the kind of unit. In H.264 its low five bits count:
        // 0x65 & 0x1F is 5, an IDR slice.
        const std::uint8_t header = start[at + lengthSize];
        const int type = isH264(encodeType) ? header & 0x1F : H265Unit::TypeOf(header);
        if (isH264(encodeType) ? type == H264Unit::Slice || type == H264Unit::IdrSlice
                               : H265Unit::IsSlice(type))
            return at;
        std::size_t length = 0;
        // Big-endian. With lengths of four bytes, a unit of 20 bytes at 0 puts the next one at 24;
        // a step past the end finishes the loop, and no picture is found.
        for (const std::uint8_t byte : start.subspan(at, lengthSize)) length = length << 8 | byte;
        at += lengthSize + length;
    }
    return start.size();
}

// The walk that comes to the next frame; where several do, the first one.
std::vector<CMp4Walk>::iterator FindNext(std::vector<CMp4Walk>& walks) {
    // A walk that has ended counts as the latest possible time, so it is picked only when all have
    // ended, which the check below tells apart. Of equal times min_element takes the first, which
    // keeps the order of the tracks.
    const auto next = std::ranges::min_element(
        walks, {}, [](const CMp4Walk& walk) { return walk.HasFrame() ? walk.Time() : UINT64_MAX; });
    return next != walks.end() && next->HasFrame() ? next : walks.end();
}

}  // namespace

// Goes from box to box. Where a size makes no sense, the name is looked for.
std::vector<std::uint8_t> CMP4File::ReadMovieBox(IFileManipulate& file) {
    constexpr std::int64_t kPiece = 4096;  // small boxes come many at a time
    const auto end = static_cast<std::uint64_t>(file.GetLength());
    std::vector<std::uint8_t> piece;
    std::uint64_t pieceAt = 0;
    std::vector<std::uint8_t> movie;
    for (std::uint64_t at = 0; at < end && !IsStopped();) {
        // A new piece is read when the longest head might not lie whole in the old one. It then
        // begins exactly at `at`.
        if (at + kLongestHead > pieceAt + piece.size()) {
            piece = ReadAt(file, static_cast<std::int64_t>(at), kPiece);
            pieceAt = at;
        }
        const auto box = ReadBoxHead(Bytes(piece).subspan(static_cast<std::size_t>(at - pieceAt)), end - at);
        // Before the movie is found, a broken head leads to the search by name, one byte further
        // on; afterwards what was read is good enough.
        if (!box) return movie.empty() ? SearchMovieBox(file, at + 1) : movie;
        if (movie.empty() && box->isMovie) {
            movie = ReadAt(file, static_cast<std::int64_t>(at), box->length);
            // Without "mvex" no fragments are announced and the walk can end. With it, the walk
            // goes on to the first "moof" box, only to learn whether there are any.
            if (FindBox(FindBox(movie, "moov"), "mvex").empty()) break;  // all that is played stands in it
        } else if (!movie.empty() && box->isFragment) {
            hasFragments_ = true;
            break;
        }
        at += static_cast<std::uint64_t>(box->length);
    }
    return movie;
}

std::vector<std::uint8_t> CMP4File::SearchMovieBox(IFileManipulate& file, std::uint64_t from) {
    constexpr std::uint64_t kPiece = 1 << 20;
    const auto end = static_cast<std::uint64_t>(file.GetLength());
    for (std::uint64_t at = from; at < end && !IsStopped(); at += kPiece) {
        // Pieces overlap by the length of a head, so that a box whose head lies across the border
        // is still seen whole in one of them.
        const auto piece = ReadAt(file, static_cast<std::int64_t>(at), kPiece + kLongestHead);
        Bytes rest = piece;
        while (const auto found = FindBoxType(rest, "moov")) {
            rest = rest.subspan(*found);
            // What is left of the piece tells the place: 1000 bytes read at 5000 with 300 left
            // give 5700.
            const std::uint64_t begin = at + piece.size() - rest.size();
            const auto box = ReadBoxHead(rest, end - begin);
            // The first box in it has always the same name.
            if (box && box->isMovie &&
                FindBoxType(rest.first(std::min(rest.size(), kLongestHead)), "mvhd") == 8)
                return ReadAt(file, static_cast<std::int64_t>(begin), box->length);
            // One byte on, or the same name would be found again without end.
            rest = rest.subspan(1);
        }
    }
    return {};
}

// Takes the whole file whatever range is given, since the tables describe all of it.
int CMP4File::FindFrames(IFileManipulate& file, std::int64_t /*start*/, std::int64_t /*end*/) {
    const std::vector<std::uint8_t> box = ReadMovieBox(file);
    const Mp4Movie movie = ReadMp4Movie(FindBox(box, "moov"));
    if (movie.tracks.empty()) {
        PARSER_LOG(".\\Src\\FileAnalzyer\\MP4\\MP4File", Infra::LogLevel::Warn, "No Moov Found \n");
        return ParserResult::WrongFormat;
    }
    std::vector<CMp4Walk> walks;
    std::uint64_t count = 0, done = 0, last = 0;
    for (const Mp4Track& track : movie.tracks) {
        // Every track gets an entry, even an empty one: Restore looks it up with at(), which
        // throws when the key is missing.
        codecData_[{track.type, track.channelIndex}] = track.codecData;
        if (track.type == FrameType::Video) unitLengthSize_ = track.unitLengthSize;
        count += walks.emplace_back(track, file).Count();
    }

    Clock clock(movie.created);
    bool wantsBytes = true;
    for (auto next = FindNext(walks); next != walks.end() && !IsStopped(); next = FindNext(walks)) {
        // Time, presence and record belong to the current frame and have to be taken before GoOn
        // moves the walk. HasFrame and Time below then speak of the one after it.
        last = next->Time();
        SetProgress(static_cast<std::int64_t>(++done), static_cast<std::int64_t>(count));
        const bool isThere = next->IsThere();
        SP_FRAME_INFO frame = next->Frame();
        next->GoOn();
        // Where sound begins too early, only the last piece before the first picture is kept.
        const bool beginsEarly = movie.tracks[static_cast<std::size_t>(next - walks.begin())].delay < 0;
        // With pieces of sound at 0, 0, 0 and 21 the first two are dropped, because the next one
        // is still at 0; the third is kept.
        if (!isThere || (beginsEarly && next->HasFrame() && next->Time() == 0)) continue;
        frame.time = clock.At(last);
        // The first negative answer sets this to false for good, and from then on no sample is
        // read for the index.
        wantsBytes = (wantsBytes ? OnFrameWithBytes(frame, file) : OnFrame(frame)) >= 0 && wantsBytes;
    }
    SetCreationTime(static_cast<std::uint32_t>(movie.created));
    // Whoever asks for seconds learns that there is something.
    const std::uint64_t duration = movie.duration > 0 ? movie.duration : last;
    // In milliseconds: 400 is told as 1000, and the upper limit keeps the cast from wrapping
    // around.
    if (done > 0)
        SetPlayTime(static_cast<std::uint32_t>(std::clamp<std::uint64_t>(duration, 1000, UINT32_MAX)));
    // ShortRead tells that frames are missing from the index, namely those in the fragments.
    return hasFragments_ ? ParserResult::ShortRead : ParserResult::Ok;
}

int CMP4File::OnFrameWithBytes(SP_FRAME_INFO& frame, IFileManipulate& file) {
    // Both buffers live until OnFrame has returned; the pointers put into the frame hold no longer
    // than that.
    std::vector<std::uint8_t> sample = ReadAt(file, frame.framePosition, frame.frameLength), whole;
    const Bytes payload = Restore(sample, frame, whole);
    frame.frame = sample.data();
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    return OnFrame(frame);
}

Bytes CMP4File::Restore(std::span<std::uint8_t> sample, const SP_FRAME_INFO& frame,
                        std::vector<std::uint8_t>& whole) const {
    const std::vector<std::uint8_t>& headers = codecData_.at({frame.type, frame.channelIndex});
    // An empty `whole` means at the end that the sample itself is the result, so what an earlier
    // frame left in it has to go first.
    whole.clear();
    if (frame.type == FrameType::Audio) {
        // Sound that already brings an ADTS header is passed on as it is; otherwise one is made
        // from the codec data of its track.
        if (frame.encodeType == AudioCodec::AAC && !IsAdtsHeader(sample))
            whole = WithAdtsHeader(headers, sample);
    } else if (IsInMp4Units(frame.encodeType) && unitLengthSize_ == 4) {
        // A length of four bytes leaves room for a start code, so the sample is changed where it
        // lies. Other sizes need the copy in the next branch, which can grow.
        AvccToAnnexB(sample);
    } else if (IsInMp4Units(frame.encodeType)) {
        whole.assign(sample.begin(), sample.end());
        PutStartCodes(whole, unitLengthSize_);
    } else if (frame.encodeType == VideoCodec::MPEG4 && isKeyFrame(frame)) {
        if (const auto mark = FindPackedMark(sample)) sample[*mark] = 0;  // CMp4Walk has taken them apart
    }
    return whole.empty() ? Bytes(sample) : Bytes(whole);
}

int CMP4File::RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes, SP_FRAME_INFO& frame) {
    // The payload may lie in whole_, which is why that is a member: it has to outlast this call.
    const Bytes payload = Restore(bytes, frame, whole_);
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    if (!isKeyFrame(frame)) return ParserResult::Ok;
    CStreamHeaders own;
    own.ReadPayload(frame);
    // A key frame that brings all kinds of headers needs nothing from before, and the search
    // through earlier ones is skipped. NotYet asks the caller to come again, when learning goes on
    // from learned_.
    return own.HasAllKinds() || LearnHeadersBefore(index.entry) ? ParserResult::Ok : ParserResult::NotYet;
}

// Goes on where the last call ended. With learned_ 0, entry 500 and a key frame at 120, learned_
// becomes 121 and the next search begins there; when none is left, it becomes 500. An entry before
// learned_ is answered at once, and learned_ never goes back.
bool CMP4File::LearnHeadersBefore(std::int64_t entry) {
    constexpr int kAtOnce = 50;
    for (int i = 0; i < kAtOnce; ++i) {
        const std::int64_t key = FindKeyFrame(learned_, entry);
        // Moved on before the frame is read, so that one that cannot be read isn't tried again on
        // every call.
        learned_ = std::max(learned_, std::min(key + 1, entry));
        if (key >= entry) return true;
        LearnHeadersOf(key);
    }
    return false;
}

// They stand before the picture, so that the start of the frame is mostly enough.
void CMP4File::LearnHeadersOf(std::int64_t key) {
    constexpr int kStart = 4096;
    SP_INDEX_INFO index;
    SP_FRAME_INFO frame;
    if (ReadFrame(key, start_, index, frame, kStart) != ParserResult::Ok) return;
    const bool hasUnits = IsInMp4Units(frame.encodeType);
    // Without units there is no telling where the picture begins, so the size stands for "not
    // found" and a longer frame is read whole.
    const std::size_t picture =
        hasUnits ? FindPicture(frame.encodeType, start_, unitLengthSize_) : start_.size();
    // Everything from the picture on is cut off. When it isn't within the first 4096 bytes, the
    // headers may go on behind them, and the frame is read again in full.
    if (picture < start_.size())
        start_.resize(picture);
    else if (frame.frameLength > kStart && ReadFrame(key, start_, index, frame) != ParserResult::Ok)
        return;
    if (start_.empty()) return;  // the picture alone
    // Only now, because FindPicture needs the lengths that this replaces.
    if (hasUnits) PutStartCodes(start_, unitLengthSize_);
    frame.payload = start_.data();
    frame.payloadLength = static_cast<int>(start_.size());
    LearnHeaders(frame);
}

// Nobody could play the samples as they stand in the file.
int CMP4File::GetFrameByIndex(std::int64_t entry, SP_INDEX_INFO& index, SP_FRAME_INFO& frame) {
    const int result = CFileParseBase::GetFrameByIndex(entry, index, frame);
    // Frame and payload become the same bytes, so frameLength is no longer the length in the file.
    frame.frame = frame.payload;
    frame.frameLength = frame.payloadLength;
    return result;
}

}  // namespace Quzon::StreamParser
