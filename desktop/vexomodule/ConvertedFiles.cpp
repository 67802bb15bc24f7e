/*
 * Feeds a record's bytes to a converter and keeps a list of the files that this writes. Create
 * makes the first file and starts the converter, which asks for further ones through OnNextFile;
 * Write hands in bytes and completes files that are done with. Finish ends the stream, lets the
 * converter go and has the files named. The list is shared with the callbacks and with Discard,
 * hence the mutex.
 */
#include "desktop/vexomodule/ConvertedFiles.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <iterator>
#include <thread>
#include <vector>

#include "desktop/base/ExportFormats.h"
#include "desktop/base/NamingRuleParser.h"

namespace VEXO_MODULE {
namespace {

constexpr int kFileStream = 1;  // waits for no clock
constexpr int kBufferSize = 4 << 20;
constexpr std::size_t kMostListed = 20;         // besides the first one
constexpr std::chrono::milliseconds kPause(2);  // a small part of what the buffer lasts

}  // namespace

bool CConvertedFiles::Create(const std::string& path, std::int64_t bytes) {
    path_ = path;
    // The first part must be in the list before the converter starts, as OnFirstFile writes to the
    // front one.
    const std::string first = BeginFile(bytes, 0);
    if (first.empty()) return false;
    converter_->SetAVIConvertListener(this);
    return converter_->SetStreamOpenMode(kFileStream) && converter_->OpenStream(kBufferSize) &&
           StartConvert(first) && converter_->Play();
}

int CConvertedFiles::StartConvert(const std::string& path) {
    return recordType_ == VEXO_RECORD_AVI ? converter_->StartAVIConvert(path)
                                          : converter_->StartDataRecord(path, recordType_);
}

void CConvertedFiles::OnFirstFile(std::uint32_t start) {
    const std::lock_guard lock(mutex_);
    parts_.front().start = start;
}

std::string CConvertedFiles::OnNextFile(std::uint32_t end, std::uint32_t start) {
    {
        // Locked for this step alone: BeginFile takes the same mutex, which is not recursive.
        const std::lock_guard lock(mutex_);
        parts_.back().end = end;
    }
    return BeginFile(0, start);
}

// Where the converter finds it; empty when there is none.
std::string CConvertedFiles::BeginFile(std::int64_t bytes, std::uint32_t start) {
    const std::lock_guard lock(mutex_);
    if (isDiscarded_) return {};
    // The part stays in the list even when its file can't be made, so that WhyNotWritten can ask
    // it for the reason.
    Part& part = parts_.emplace_back();
    part.start = start;
    return part.file.Create(path_, bytes) ? part.file.PathForWriting() : std::string();
}

CUnfinishedFile& CConvertedFiles::Growing() {
    const std::lock_guard lock(mutex_);
    return parts_.back().file;
}

// The converter may be about to close the last but one.
void CConvertedFiles::CompleteOlder() {
    for (;; ++complete_) {
        CUnfinishedFile* file = nullptr;
        {
            const std::lock_guard lock(mutex_);
            // With three parts the first is completed and the last two are left alone. The list
            // keeps its elements in place while others are added, so Complete can run without the
            // lock.
            if (complete_ + 2 >= std::ssize(parts_)) return;
            file = &std::next(parts_.begin(), complete_)->file;
        }
        file->Complete();
    }
}

bool CConvertedFiles::WaitUntil(const std::function<bool()>& isSo) const {
    while (!isDiscarded_ && !isSo()) std::this_thread::sleep_for(kPause);
    return !isDiscarded_;
}

bool CConvertedFiles::Write(std::span<const std::uint8_t> bytes) {
    int taken = 0;
    const auto isAnswered = [&] {
        // 0 means that the converter took nothing yet, and the same bytes are offered again after
        // a pause. A negative answer ends the wait, but makes Write fail.
        taken = converter_->InputData(bytes.data(), static_cast<int>(bytes.size()));
        return taken != 0;
    };
    CompleteOlder();
    return WaitUntil(isAnswered) && taken > 0 && Growing().KeepUp();
}

DOWNLOAD_RESULT CConvertedFiles::WhyNotWritten() {
    // The flag comes first: after an early Discard the list may be empty, and Growing needs a last
    // part.
    return isDiscarded_ ? DOWNLOAD_NOT_WRITTEN : Growing().WhyNotWritten();
}

DOWNLOAD_RESULT CConvertedFiles::Finish(bool mayReplace) {
    if (!converter_->EndStream() || !WaitUntil([this] { return converter_->HasEnded(); }))
        return DOWNLOAD_NOT_WRITTEN;
    const AVI_RESULT result = converter_->StopAVIConvert();
    converter_ = nullptr;
    if (result == AVI_NO_PICTURE) return DOWNLOAD_ONLY_ZAV;
    if (result == AVI_NOT_WRITTEN) return WhyNotWritten();
    std::vector<FileToFinish> files;
    for (Part& part : parts_) {
        files.push_back(part.file.ToFinish());
        files.back().path = CNamingRuleParser().WithTimes(path_, part.start, part.end);
    }
    const std::string asked = path_, dated = files.front().path;
    const bool isWhole = result == AVI_WRITTEN, replaces = mayReplace && isWhole;
    // Replacing is allowed here only if the dated name is the one that was asked for. Otherwise
    // the older file under the asked name is removed below, once the new files are finished.
    path_ = FinishFiles(files, replaces && dated == asked, platform::UnfinishedFile::Wait::forDisk);
    if (path_.empty()) return WhyNotFinished(files);
    if (replaces && dated != asked) std::remove(asked.c_str());  // the older file, which was given up
    // Of 23 files the path tells the first, then 20 names, then "…" for the remaining two.
    for (const FileToFinish& other : std::span(files).subspan(1, std::min(files.size() - 1, kMostListed)))
        path_ += ", " + std::filesystem::path(other.file->place()).filename().string();
    if (files.size() - 1 > kMostListed) path_ += ", …";
    return isWhole ? DOWNLOAD_DONE : DOWNLOAD_INCOMPLETE;
}

void CConvertedFiles::GiveUp() {
    converter_ = nullptr;
    for (Part& part : parts_) part.file.GiveUp();
}

void CConvertedFiles::Discard() {
    // Set before the lock is taken: it ends the waits, and a BeginFile that gets the lock later
    // adds no part that this loop would miss.
    isDiscarded_ = true;
    const std::lock_guard lock(mutex_);
    for (Part& part : parts_) part.file.Discard();
}

}  // namespace VEXO_MODULE
