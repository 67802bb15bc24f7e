#include "desktop/vexomodule/AviFiles.h"

#include <chrono>
#include <filesystem>
#include <ranges>
#include <thread>

namespace VEXO_MODULE {
namespace {

constexpr int kFileStream = 1;  // waits for no clock
constexpr int kBufferSize = 4 << 20;
constexpr std::chrono::milliseconds kPause(2);  // a small part of what the buffer lasts

std::string NumberedPath(const std::filesystem::path& path, std::size_t number) {
    if (number == 1) return path;
    const std::string name = path.stem().string() + '_' + std::to_string(number) + path.extension().string();
    return path.parent_path() / name;
}

}  // namespace

bool CAviFiles::Create(const std::string& path, std::int64_t bytes) {
    path_ = path;
    const std::string first = BeginFile(bytes);
    if (first.empty()) return false;
    converter_->SetAVIConvertListener(this);
    return converter_->SetStreamOpenMode(kFileStream) && converter_->OpenStream(kBufferSize) &&
           converter_->StartAVIConvert(first) && converter_->Play();
}

std::string CAviFiles::OnNextFile() { return BeginFile(0); }

// Where the converter finds it; empty when there is none.
std::string CAviFiles::BeginFile(std::int64_t bytes) {
    const std::lock_guard lock(mutex_);
    if (isDiscarded_) return {};
    CUnfinishedFile& file = files_.emplace_back();
    return file.Create(NumberedPath(path_, files_.size()), bytes) ? file.PathForWriting() : std::string();
}

CUnfinishedFile& CAviFiles::Growing() {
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
        taken = converter_->InputData(bytes.data(), static_cast<int>(bytes.size()));
        return taken != 0;
    };
    return WaitUntil(isAnswered) && taken > 0 && Growing().KeepUp();
}

DOWNLOAD_RESULT CAviFiles::Finish() {
    if (!converter_->EndStream() || !WaitUntil([this] { return converter_->HasEnded(); }))
        return DOWNLOAD_NOT_WRITTEN;
    const AVI_RESULT result = converter_->StopAVIConvert();
    converter_ = nullptr;
    if (result == AVI_NO_PICTURE) return DOWNLOAD_SKIPPED;
    if (result == AVI_NOT_WRITTEN) return DOWNLOAD_NOT_WRITTEN;
    // The one that was asked for comes last: when it is there, all are.
    for (CUnfinishedFile& file : files_ | std::views::reverse)
        if (file.Finish() != DOWNLOAD_DONE) return DOWNLOAD_NOT_WRITTEN;
    return result == AVI_WRITTEN ? DOWNLOAD_DONE : DOWNLOAD_INCOMPLETE;
}

void CAviFiles::GiveUp() {
    converter_ = nullptr;
    for (CUnfinishedFile& file : files_) file.GiveUp();
}

void CAviFiles::Discard() {
    isDiscarded_ = true;
    const std::lock_guard lock(mutex_);
    for (CUnfinishedFile& file : files_) file.Discard();
}

}  // namespace VEXO_MODULE
