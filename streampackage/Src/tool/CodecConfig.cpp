#include "streampackage/Src/tool/CodecConfig.h"

#include <algorithm>

#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamPackage {

using StreamParser::Bytes;

Bytes Mpeg4Headers(Bytes frame) {
    using namespace StreamParser;
    constexpr std::size_t kStartCode = 3;
    bool hasLayer = false;
    for (Bytes rest = frame; NextUnit(rest);) {
        const int code = rest[0];
        if (code == Mpeg4Code::Picture)
            return hasLayer ? frame.first(frame.size() - rest.size() - kStartCode) : Bytes();
        hasLayer = hasLayer || (code >= Mpeg4Code::FirstLayer && code <= Mpeg4Code::LastLayer);
    }
    return {};
}

std::vector<Bytes> FittingSets(std::vector<Bytes> sets, std::size_t most) {
    std::erase_if(sets, [](Bytes set) { return set.size() > UINT16_MAX; });
    sets.resize(std::min(sets.size(), most));
    return sets;
}

void PutParameterSet(BeWriter& out, Bytes set) {
    out.Put16(static_cast<std::uint32_t>(set.size()));
    out.Add(set);
}

void PutAvcConfig(BeWriter& out, const StreamParser::ParameterSets& found) {
    constexpr std::uint32_t kLengthSize = 4;
    const auto sps = FittingSets(found.sps, 31), pps = FittingSets(found.pps, UINT8_MAX);
    out.Put8(1);
    constexpr std::uint8_t kMain[] = {77, 64, 30};
    out.Add(!sps.empty() && sps[0].size() > 3 ? sps[0].subspan(1, 3) : Bytes(kMain));
    out.Put8(0xFC | (kLengthSize - 1));
    out.Put8(0xE0 | static_cast<std::uint32_t>(sps.size()));
    for (const Bytes set : sps) PutParameterSet(out, set);
    out.Put8(static_cast<std::uint32_t>(pps.size()));
    for (const Bytes set : pps) PutParameterSet(out, set);
}

}  // namespace Quzon::StreamPackage
