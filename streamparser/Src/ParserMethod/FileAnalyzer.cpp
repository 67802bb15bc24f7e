/*
 * Takes a file from its opening through indexing to the reading back of single frames. Open keeps
 * the file, and keys and headers wait here until Start has found the format and made its analyser.
 * Start then runs ParseFile on a thread of its own, whose reports come back through OnIndexFrame
 * and OnIndexFinished and go on to the caller's callbacks. `closed_` is looked at between the
 * steps, so that Close can end the search for a format as well as the indexing.
 */
#include "streamparser/Src/ParserMethod/FileAnalyzer.h"

#include <algorithm>
#include <vector>

#include "streamparser/Src/ParserMethod/Formats.h"
#include "streamparser/Src/Tools/FileManipulate.h"

namespace Quzon::StreamParser {

namespace {
// So much of a file shows its format, and so much of a damaged one behind what can't be read.
constexpr std::int64_t kHead = 1024 * 1024;
constexpr std::int64_t kDamagedHead = 16 * kHead;
}  // namespace

bool CFileAnalyzer::Open(int type, const char* path) {
    if (!path) return false;
    type_ = type;
    file_ = OpenFileManipulate(path, FileMode::Read);
    return file_->IsOpen();
}

IFileAnalzyer* CFileAnalyzer::Analyser() {
    const std::lock_guard lock(mutex_);
    return analyser_.get();
}

int CFileAnalyzer::SetKey(int type, const void* key, int length) {
    if (!CKeyList::IsKey(type, key, length)) return ParserResult::BadArgument;
    {
        // Start hands `keys_` over under this same lock, so a key either waits in the list or
        // finds the analyser; none falls between. Once the analyser is there, `reading_` keeps a
        // new key from arriving in the middle of GetFrame.
        const std::lock_guard lock(mutex_);
        if (!analyser_) {
            keys_.Add(type, key, length);
            return ParserResult::Ok;
        }
    }
    const std::lock_guard lock(reading_);
    return analyser_->SetDecryptKey(type, key, length);
}

int CFileAnalyzer::SetHeaders(int encodeType, Bytes headers) {
    const std::lock_guard lock(mutex_);
    encodeType_ = encodeType;
    headers_.assign(headers.begin(), headers.end());
    return ParserResult::Ok;
}

const Format* CFileAnalyzer::ChooseFormat() {
    if (type_ != StreamType::Unknown) return FindFormat(type_);
    std::vector<std::uint8_t> head(kHead);
    const std::int64_t end = file_->GetLength();
    const Format* bare = nullptr;  // what the pictures within a container look like, too
    // `looked` counts only what was really read, so unreadable stretches don't use up the 16 MiB
    // that are searched at most.
    for (std::int64_t at = 0, looked = 0; at < end && looked < kDamagedHead && !closed_;) {
        const std::int64_t read = file_->Seek(at, 0) ? file_->Read(head) : 0;
        if (read <= 0) {
            at = FindReadable(*file_, at, end, [this] { return !closed_; });
            continue;
        }
        const Bytes piece = Bytes(head).first(static_cast<std::size_t>(read));
        // A first read that fills the buffer or takes in the whole file shows an undamaged
        // beginning: a file of 300 KB passes because `read` equals `end`. Its answer is final,
        // apart from the search further on.
        const bool isSound = at == 0 && (piece.size() == head.size() || read == end);
        if (isSound) {
            const Format* format = DetectFormat(piece, true);
            return format ? format : FindFormatLater(end);
        }
        if (const Format* format = DetectFormat(piece, false)) return format;
        // A bare stream that is only accepted because the data ends here is kept as a last resort,
        // as a later piece may still show the container around it.
        if (!bare) bare = DetectFormat(piece, true);
        at += read;
        looked += read;
    }
    return bare ? bare : FindFormatLater(end);
}

// The beginning of a recording may have been overwritten, up to nearly all of it.
const Format* CFileAnalyzer::FindFormatLater(std::int64_t end) {
    const Format* format = nullptr;
    // Few reads cover the whole length. In a file of 100 MiB this looks at 1, 2, 4 and so on to 64
    // MiB; the second loop then looks at 25, 12.5, 6.25 MiB and so on before the end, down to
    // about 0.78.
    for (std::int64_t at = kHead; !format && at < end && !closed_; at *= 2)
        format = DetectFormat(ReadAt(*file_, at, kHead), false);
    for (std::int64_t rest = end / 4; !format && rest > kHead / 2 && !closed_; rest /= 2)
        format = DetectFormat(ReadAt(*file_, end - rest, kHead), false);
    lacksBeginning_ = format != nullptr;
    return format;
}

int CFileAnalyzer::Start(SP_FRAME_CALLBACK onFrame, SP_INDEX_CALLBACK onIndexed, void* user) {
    const std::lock_guard lock(mutex_);
    if (closed_ || thread_.started()) return ParserResult::ThreadFailed;
    if (!analyser_) {
        const Format* format = ChooseFormat();
        // ChooseFormat also gives up when the file is closed, and its null doesn't mean an unknown
        // format then.
        if (closed_) return ParserResult::ThreadFailed;
        if (!format || !format->file) return ParserResult::NoFileAnalyser;
        analyser_ = format->file();
        keys_.GiveTo(*analyser_);
        analyser_->SetHeaders(encodeType_, headers_);
    }
    onFrame_ = onFrame;
    onIndexed_ = onIndexed;
    user_ = user;
    return thread_.start([self = shared_from_this()] { self->Run(); }) ? ParserResult::Ok
                                                                       : ParserResult::ThreadFailed;
}

void CFileAnalyzer::Run() {
    analyser_->ParseFile(file_, this);
    // This alone tells the play library that the index is complete.
    if (onFrame_ && !closed_) onFrame_(nullptr, nullptr, 100, user_);
}

int CFileAnalyzer::OnIndexFrame(const SP_INDEX_INFO& index, SP_FRAME_INFO& frame) {
    if (closed_) return -1;
    // 100 is kept for the last call in Run, so an analyser that already reports 100 is passed on
    // as 99.
    return onFrame_ ? onFrame_(&frame, &index, std::min(analyser_->GetProgress(), 99), user_) : 0;
}

void CFileAnalyzer::OnIndexFinished(const SP_FILE_STATISTICS& statistics) {
    SP_FILE_STATISTICS told = statistics;
    // A format found only further on means that the beginning can't be read, which counts as a
    // hole even if the analyser met none.
    told.hasHoles = told.hasHoles || lacksBeginning_;
    if (onIndexed_ && !closed_) onIndexed_(&told, user_);
}

int CFileAnalyzer::GetFrame(int index, SP_FRAME_INFO& frame) {
    // Analyser lets go of `mutex_` before `reading_` is taken, so a slow read doesn't hold up
    // those who need only the former.
    IFileAnalzyer* analyser = Analyser();
    if (!analyser) return ParserResult::BadArgument;
    const std::lock_guard lock(reading_);
    SP_INDEX_INFO info;
    return analyser->GetFrameByIndex(index, info, frame);
}

void CFileAnalyzer::Close() {
    // The flag comes first: a Start that is still choosing a format sees it and lets go of
    // `mutex_`, for which Analyser waits. A Start that is past its check has made the analyser by
    // then, so Stop reaches it.
    closed_ = true;
    if (IFileAnalzyer* analyser = Analyser()) analyser->Stop();
    // A callback may call Close on the indexing thread, which would wait for itself forever in
    // join.
    if (thread_.id() != platform::threadId()) thread_.join();
}

}  // namespace Quzon::StreamParser
