/*
 * Asks first whether the record is shorter than told, and only then opens it and has its end
 * examined; a record that can't be opened or measured counts as not broken off.
 */
#include "desktop/vexomodule/BrokenOff.h"

#include <span>

#include "desktop/vexomodule/ToldSpan.h"
#include "infra/Utils/RecordEnd.h"
#include "qzplay/include/FileReader.h"

namespace VEXO_MODULE {

bool IsBrokenOff(const std::string& path, qzplay::IFileImpl& reader, const ClockSpan& pictures,
                 const std::function<bool()>& isStopped) {
    constexpr int kRead = 1;
    VEXO_FileStat stat{};
    if (!IsShorterThanTold(path, pictures) || !reader.OpenEx(path.c_str(), kRead, nullptr) ||
        !reader.GetStat(&stat))
        return false;
    // A stop looks like a failed read here, so no more bytes are fetched after it.
    const auto read = [&](std::int64_t at, std::span<std::uint8_t> bytes) {
        return !isStopped() && reader.Seek(at, 0) &&
               reader.Read(bytes.data(), static_cast<int>(bytes.size())) == std::ssize(bytes);
    };
    return Quzon::Infra::isRecordCutOff(stat.size, read);
}

}  // namespace VEXO_MODULE
