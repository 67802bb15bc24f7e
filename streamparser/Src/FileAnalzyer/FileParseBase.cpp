/*
 * Sends a file through the stream analyser in pieces, indexes the frames that come out, and reads
 * them back by their entry. ParseFile and ParseSlice go through Parse to FindFrames; the analyser
 * answers with OnFrame, which notes headers and passes the frame to AddFrame for counting, the
 * index and the listener. GetFrameByIndex goes the other way on another thread: ReadFrame fetches
 * the bytes, RestoreFrame makes the payload, and the headers are completed last. Parse must have
 * opened the reader before a frame can be read.
 */
#include "streamparser/Src/FileAnalzyer/FileParseBase.h"

#include <algorithm>
#include <new>
#include <utility>

#include "streamparser/Src/Tools/ParserLog.h"

namespace Quzon::StreamParser {

namespace {
// Small enough to stay in the processor's cache on its way through the analyser.
constexpr std::int64_t kPiece = 256 * 1024;

// What the index of a long record leaves to the rest of the program, and after how many bytes of the file it
// looks whether that is still there.
constexpr std::size_t kReserve = 256 * 1024 * 1024;
constexpr std::int64_t kStretch = 16 * 1024 * 1024;

// As nobody writes to it, this takes no memory. A new expression might be left out by the compiler.
bool hasReserve() {
    void* const reserve = ::operator new(kReserve, std::nothrow);
    ::operator delete(reserve);
    return reserve != nullptr;
}

constexpr const char* kSource = ".\\Src\\FileAnalzyer\\FileParseBase";
}  // namespace

int CFileParseBase::ParseFile(const std::shared_ptr<IFileManipulate>& file, IIndexCallBack* listener) {
    if (!file) return ParserResult::BadArgument;
    statistics_.fileSize = file->IsOpen() ? static_cast<std::uint32_t>(file->GetLength()) : 0;
    const int result = Parse(file, listener, 0, INT64_MAX);
    // Count adds up milliseconds, and the statistics carry seconds: 250 pictures at 25 a second
    // make 10000, then 10.
    statistics_.playTime /= 1000;
    statistics_.hasHoles = statistics_.hasHoles || result == ParserResult::ShortRead || hasTooMany_;
    if (listener_) listener_->OnIndexFinished(statistics_);
    // Set after the listener has its statistics, so whoever sees 100 here knows that they were
    // delivered.
    progress_ = 100;
    return result;
}

int CFileParseBase::ParseSlice(const std::shared_ptr<IFileManipulate>& file, IIndexCallBack* listener,
                               std::int64_t start, std::int64_t length) {
    if (!file) return ParserResult::BadArgument;
    // Compares before it adds, as start plus a very large length would overflow. Such a length
    // means to the end of the file.
    const int result = Parse(file, listener, start, length < INT64_MAX - start ? start + length : INT64_MAX);
    progress_ = 100;
    return result;
}

int CFileParseBase::Parse(const std::shared_ptr<IFileManipulate>& file, IIndexCallBack* listener,
                          std::int64_t start, std::int64_t end) {
    listener_ = listener;
    // A file object of its own for the reading thread, whose seeks would otherwise move the place
    // from which the indexing thread reads on.
    reader_ = OpenFileManipulate(file->GetFileName(), FileMode::Read);
    if (!file->IsOpen() || !file->Seek(start, 0)) return ParserResult::NotOpen;
    try {
        // When memory runs out, the entries made so far stay usable. ShortRead makes ParseFile
        // report holes.
        return FindFrames(*file, start, end);
    } catch (const std::bad_alloc&) {
        PARSER_LOG(kSource, Infra::LogLevel::Error, "not enough memory for the rest of the index\n");
        return ParserResult::ShortRead;
    }
}

int CFileParseBase::FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) {
    int result = ParserResult::Ok;
    std::int64_t lost = 0;
    std::int64_t at = start, known = 0, checked = start;
    input_.Skip(start);  // its offsets are places in the file
    // A recorder may still be writing: at what was the end there can be more by now.
    while (!stop_ && (at < known || at < (known = std::min(end, file.GetLength())))) {
        if (at - checked >= kStretch) {
            checked = at;
            // Takes the same way out as a real failure: Parse catches it, and the remainder is not
            // flushed.
            if (!hasReserve()) throw std::bad_alloc();
        }
        // Handed over here, between two pieces, so that only the indexing thread touches the
        // analyser.
        GiveKeys();
        const std::int64_t read = Feed(file, std::min(known - at, kPiece));
        if (read > 0) {
            result = analyser_->ParseData(input_, *this);
            at += read;
        } else {
            // A disk that cannot be read at one place goes on behind it.
            const std::int64_t skipped = FindReadable(file, at, known, [this] { return !stop_; }) - at;
            // The input must move on by as much as the file does, or the positions of all later
            // frames would be wrong.
            PassHole(skipped);
            lost += skipped;
            at += skipped;
            if (!file.Seek(at, 0)) break;
        }
        SetProgress(at - start, known - start);
    }
    input_.SetEnded(true);
    analyser_->FlushRemainder(input_, *this);
    if (lost == 0) return result;
    PARSER_LOG(kSource, Infra::LogLevel::Warn, "%lld bytes of the file could not be read.\n",
               static_cast<long long>(lost));
    return ParserResult::ShortRead;
}

void CFileParseBase::SetProgress(std::int64_t done, std::int64_t whole) {
    // One less than was done, so that a finished file gives 99: 1000 of 1000 bytes make 99.9, cut
    // to 99. The callers of Parse set 100 themselves.
    progress_ = static_cast<int>(static_cast<double>(done - 1) * 100.0 / static_cast<double>(whole));
}

// Appends the next bytes of the file to the input; 0 when there are none to be had.
std::int64_t CFileParseBase::Feed(IFileManipulate& file, std::int64_t length) {
    const std::int64_t read = file.Read(RoomFor(static_cast<std::size_t>(length)));
    if (read > 0) input_.Commit(static_cast<std::size_t>(read));
    return read;
}

std::span<std::uint8_t> CFileParseBase::RoomFor(std::size_t length) {
    auto room = input_.Prepare(length);
    // No room means that the input is full of bytes the analyser has not used up. Both are emptied
    // together, as its state belongs to those bytes.
    if (room.empty()) {
        // The analyser waits for something that will not come.
        input_.Clear();
        analyser_->Reset();
        room = input_.Prepare(length);
    }
    return room.first(std::min(length, room.size()));
}

// An image of the disk has zeros there. Behind more than a frame can have, no frame goes on.
void CFileParseBase::PassHole(std::int64_t length) {
    // An analyser that knows holes gets zeros for the largest frame and one piece more at most;
    // what is longer is skipped below. Others get no zeros, and the whole hole is skipped.
    std::int64_t zeros = KnowsHoles() ? std::min(length, std::int64_t{kLargestFrame} + kPiece) : 0;
    length -= zeros;
    for (; zeros > 0 && !stop_; zeros -= std::min(zeros, kPiece)) {
        const auto room = RoomFor(static_cast<std::size_t>(std::min(zeros, kPiece)));
        std::ranges::fill(room, std::uint8_t{0});
        input_.Commit(room.size());
        analyser_->ParseData(input_, *this);
    }
    if (length == 0) return;
    input_.Skip(length);
    // Without zeros the analyser can't tell that bytes are missing, and would join what lies
    // before the hole to what lies behind it.
    if (!KnowsHoles()) analyser_->Reset();
}

void CFileParseBase::GiveKeys() {
    CKeyList keys;
    {
        const std::lock_guard lock(newKeys_.mutex);
        // Only the swap is done under the lock, so SetDecryptKey doesn't wait while the analyser
        // takes the keys.
        std::swap(keys, newKeys_.list);
    }
    keys.GiveTo(*analyser_);
}

int CFileParseBase::SetDecryptKey(int type, const void* key, int length) {
    if (!CKeyList::IsKey(type, key, length)) return ParserResult::BadArgument;
    const std::lock_guard lock(newKeys_.mutex);
    newKeys_.list.Add(type, key, length);
    return ParserResult::Ok;
}

int CFileParseBase::OnFrame(SP_FRAME_INFO& frame) {
    statistics_.hasHoles = statistics_.hasHoles || frame.hasHole;
    // Comes before the check for a lead-in: such a frame gets no entry, but its headers may serve
    // later ones.
    headers_.Read(frame);
    return frame.isLeadIn ? int{ParserResult::Ok} : AddFrame(frame);
}

int CFileParseBase::AddFrame(SP_FRAME_INFO& frame) {
    // With a limit of 10 the entries 0 to 9 fit, and the next frame ends the run: stop_ leaves the
    // loop in FindFrames, and hasTooMany_ has ParseFile report holes.
    if (indexed_ >= mostFrames_) {
        hasTooMany_ = stop_ = true;
        return ParserResult::BufferFull;
    }
    SP_INDEX_INFO index{frame.payloadPosition, frame.framePosition, 0};
    Count(frame);
    if (const int refused = index_.AddFrame(index, frame)) return refused;
    indexed_ = index.entry + 1;
    if (!listener_) return ParserResult::Ok;
    // Only after the index was given the record, which thus still had the method; the listener is
    // told of none, as its bytes are decrypted.
    if (frame.encryption.decrypted) frame.encryption.method = 0;
    return listener_->OnIndexFrame(index, frame);
}

void CFileParseBase::Count(const SP_FRAME_INFO& frame) {
    // Counts damaged frames too, unlike the numbers below.
    statistics_.largestFrame =
        std::max(statistics_.largestFrame, static_cast<std::uint32_t>(frame.frameLength));
    if (frame.status != FrameStatus::Ok) return;
    ++statistics_.frames;
    if (frame.type == FrameType::Audio) ++statistics_.audioFrames;
    if (frame.type != FrameType::Video) return;
    ++statistics_.videoFrames;
    if (frame.subType == VideoSubType::Key) {
        ++statistics_.keyFrames;
        frameRate_ = frame.frameRate;
    }
    // The rate of the last key frame holds until the next one: at 25 each picture adds 40 ms.
    // Pictures before the first key frame add nothing.
    if (frameRate_ > 0) statistics_.playTime += static_cast<std::uint32_t>(1000 / frameRate_);
}

int CFileParseBase::ReadFrame(std::int64_t entry, std::vector<std::uint8_t>& bytes, SP_INDEX_INFO& index,
                              SP_FRAME_INFO& frame, int most) {
    if (const int result = index_.GetFrameByIndex(entry, index, frame)) return result;
    // Cleared until the bytes are read, so that a failure on the way there doesn't look to
    // GetFrameByIndex like a frame with some bytes in hand.
    const bool hadHole = std::exchange(frame.hasHole, false);
    if (frame.frameLength <= 0) return ParserResult::BadArgument;
    if (!reader_->IsOpen()) return ParserResult::NoReader;
    const int length = std::min(frame.frameLength, most);
    // What a damaged file claims needs no room.
    constexpr int kMuch = 1024 * 1024;
    // Stands before the resize, so that a false length costs no memory. The length is subtracted
    // from the file's instead of added to the offset, which could overflow.
    if (length > kMuch && index.frameOffset > reader_->GetLength() - length) return ParserResult::OutOfRange;
    bytes.resize(static_cast<std::size_t>(length));
    const std::int64_t read = reader_->Seek(index.frameOffset, 0) ? reader_->Read(bytes) : 0;
    if (read <= 0) return ParserResult::OutOfRange;
    frame.hasHole = hadHole || read < length;
    // The buffer is used again for each frame, and would otherwise show bytes of an earlier one
    // here.
    std::fill(bytes.begin() + read, bytes.end(), std::uint8_t{0});
    // Clamped so that the payload pointer stays in the buffer wherever the index says it begins.
    // With 1000 bytes and a payload 24 behind the frame's start, no more than 976 are left for it.
    const int header =
        static_cast<int>(std::clamp<std::int64_t>(index.payloadOffset - index.frameOffset, 0, length));
    frame.frame = bytes.data();
    frame.payload = bytes.data() + header;
    frame.payloadLength = std::min(frame.payloadLength, length - header);
    return read < length ? ParserResult::OutOfRange : ParserResult::Ok;
}

int CFileParseBase::GetFrameByIndex(std::int64_t entry, SP_INDEX_INFO& index, SP_FRAME_INFO& frame) {
    int result = ReadFrame(entry, frameBytes_, index, frame);
    // Kept aside because RestoreFrame may change the record. After a failed read it also tells
    // whether there are bytes worth restoring; the caller then gets those along with the error.
    const bool hasHole = frame.hasHole;
    if (result == ParserResult::Ok)
        result = RestoreFrame(index, frameBytes_, frame);
    else if (hasHole)
        RestoreFrame(index, frameBytes_, frame);
    frame.hasHole = hasHole;
    // A frame that was read or restored with an error goes out without its headers completed.
    if (result == ParserResult::Ok) headers_.Complete(frame);
    return result;
}

}  // namespace Quzon::StreamParser
