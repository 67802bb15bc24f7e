#include "desktop/vexomodule/BrokenOff.h"

#include <cstdio>
#include <span>

#include "desktop/base/KWDateTime.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/NamingRuleParser.h"
#include "infra/Utils/RecordEnd.h"
#include "qzplay/include/FileReader.h"

namespace VEXO_MODULE {
namespace {

constexpr int kRead = 1;

// How many seconds a record lacks of what is told of it. That may follow another clock than frames: then only
// its length counts.
std::int64_t SecondsMissing(const ClockSpan& told, const ClockSpan& pictures) {
    const bool isSameClock = told.start <= pictures.start && pictures.start <= told.end;
    return std::int64_t{told.end} - (isSameClock ? pictures.start : told.start) -
           (std::int64_t{pictures.end} - pictures.start);
}

}  // namespace

ClockSpan ToldSpan(const std::string& path) {
    constexpr std::uint32_t kDay = 86'400;
    KW_SOFT_BASE::CKWDateTime start, end;
    const int fields = std::sscanf(path.c_str(), "/mnt/%*[^/]/%*[^/]/%4d-%2d-%2d/%*d/%2d.%2d.%2d-%2d.%2d.%2d",
                                   &start.year, &start.month, &start.day, &start.hour, &start.minute,
                                   &start.second, &end.hour, &end.minute, &end.second);
    if (fields >= 6 && start.ToTime() != 0) {
        end.year = start.year;
        end.month = start.month;
        end.day = start.day;
        ClockSpan span{start.ToTime(), fields == 9 ? end.ToTime() : 0};
        if (span.end != 0 && span.end < span.start) span.end += kDay;
        return span;
    }
    const auto name = CNamingRuleParser().Parse(KW_SOFT_BASE::FromUtf8(path.substr(path.rfind('/') + 1)));
    return name ? ClockSpan{name->start.ToTime(), name->end.ToTime()} : ClockSpan();
}

bool IsBrokenOff(const std::string& path, qzplay::IFileImpl& reader, const ClockSpan& pictures,
                 const std::function<bool()>& isStopped) {
    constexpr std::int64_t kLastFrame = 2;  // seconds
    VEXO_FileStat stat{};
    if (pictures.end == 0 || SecondsMissing(ToldSpan(path), pictures) <= kLastFrame ||
        !reader.OpenEx(path.c_str(), kRead, nullptr) || !reader.GetStat(&stat))
        return false;
    const auto read = [&](std::int64_t at, std::span<std::uint8_t> bytes) {
        return !isStopped() && reader.Seek(at, 0) &&
               reader.Read(bytes.data(), static_cast<int>(bytes.size())) == std::ssize(bytes);
    };
    return Quzon::Infra::isRecordCutOff(stat.size, read);
}

}  // namespace VEXO_MODULE
