/*
 * Turns a stream into one or more AVI files through a converter. Create begins the first file and
 * starts the converter, Write feeds it, and OnNextFile hands it a further file when it asks for
 * one. Finish drains the converter and gives the files their final names, while GiveUp and Discard
 * end the work otherwise. Setting isDiscarded_ ends the waiting in Write and Finish, and mutex_
 * guards the list of files while the converter may still add to it.
 */
#include "desktop/vexomodule/AviFiles.h"

#include <chrono>
#include <cstdio>
#include <thread>
#include <vector>

#include "desktop/base/NamingRuleParser.h"

namespace VEXO_MODULE {
namespace {

constexpr int kFileStream = 1;  // waits for no clock
constexpr int kBufferSize = 4 << 20;
constexpr std::chrono::milliseconds kPause(2);  // a small part of what the buffer lasts

}  // namespace

bool CAviFiles::Create(const std::string& path, std::int64_t bytes) {
    path_ = path;
    const std::string first = BeginFile(path, bytes);
    if (first.empty()) return false;
    converter_->SetAVIConvertListener(this);
    return converter_->SetStreamOpenMode(kFileStream) && converter_->OpenStream(kBufferSize) &&
           converter_->StartAVIConvert(first) && converter_->Play();
}

std::string CAviFiles::OnNextFile(std::uint32_t start) {
    return BeginFile(CNamingRuleParser().WithStart(path_, start), 0);
}

// Where the converter finds it; empty when there is none.
std::string CAviFiles::BeginFile(const std::string& path, std::int64_t bytes) {
    const std::lock_guard lock(mutex_);
    if (isDiscarded_) return {};
    CUnfinishedFile& file = files_.emplace_back();
    return file.Create(path, bytes) ? file.PathForWriting() : std::string();
}

CUnfinishedFile& CAviFiles::Growing() {
    // The list must not be empty here, so Create has to come first.
    const std::lock_guard lock(mutex_);
    return files_.back();
}

bool CAviFiles::WaitUntil(const std::function<bool()>& isSo) const {
    while (!isDiscarded_ && !isSo()) std::this_thread::sleep_for(kPause);
    return !isDiscarded_;
}

bool CAviFiles::Write(std::span<const std::uint8_t> bytes) {
    int taken = 0;
    const auto isAnswered = [&] {
        // 0 asks for another try after the pause; a negative answer ends the wait and makes Write
        // fail.
        taken = converter_->InputData(bytes.data(), static_cast<int>(bytes.size()));
        return taken != 0;
    };
    return WaitUntil(isAnswered) && taken > 0 && Growing().KeepUp();
}

DOWNLOAD_RESULT CAviFiles::Finish(bool mayReplace) {
    if (!converter_->EndStream() || !WaitUntil([this] { return converter_->HasEnded(); }))
        return DOWNLOAD_NOT_WRITTEN;
    const AVI_RESULT result = converter_->StopAVIConvert();
    // The result is read before the converter goes, and files_ is walked without the lock only
    // after that.
    converter_ = nullptr;
    if (result == AVI_NO_PICTURE) return DOWNLOAD_SKIPPED;
    if (result == AVI_NOT_WRITTEN) return DOWNLOAD_NOT_WRITTEN;
    std::vector<FileToFinish> files;
    for (CUnfinishedFile& file : files_) files.push_back(file.ToFinish());
    const std::string asked = path_, dated = CNamingRuleParser().WithStart(asked, start_);
    files.front().path = dated;
    // Only a whole result may take an older file's place; an incomplete one leaves it where it is.
    const bool isWhole = result == AVI_WRITTEN, replaces = mayReplace && isWhole;
    path_ = FinishFiles(files, replaces && dated == asked, platform::UnfinishedFile::Wait::forDisk);
    if (path_.empty()) return DOWNLOAD_NOT_WRITTEN;
    if (replaces && dated != asked) std::remove(asked.c_str());  // the older file, which was given up
    return isWhole ? DOWNLOAD_DONE : DOWNLOAD_INCOMPLETE;
}

void CAviFiles::GiveUp() {
    converter_ = nullptr;
    for (CUnfinishedFile& file : files_) file.GiveUp();
}

void CAviFiles::Discard() {
    // Set before the lock is taken, so BeginFile either sees it and adds nothing, or has added its
    // file before the loop below walks the list.
    isDiscarded_ = true;
    const std::lock_guard lock(mutex_);
    for (CUnfinishedFile& file : files_) file.Discard();
}

}  // namespace VEXO_MODULE
