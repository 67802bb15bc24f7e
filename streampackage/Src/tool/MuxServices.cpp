#include "streampackage/Src/tool/MuxServices.h"

#include <ctime>

#include "infra/Records/FrameRecord.h"
#include "infra/Utils/PackedTime.h"

namespace Quzon::StreamPackage {

std::int64_t CurrentClock() { return Infra::toSeconds(Infra::localNow()); }

_QZTIME PackClock(std::int64_t wallClock) {
    const auto time = Infra::toTime(wallClock);
    return time ? Infra::packTime(*time) : 0;
}

std::int64_t CurrentTime() { return std::time(nullptr); }

std::int64_t ToSystemTime(std::int64_t wallClock) {
    return Infra::toSystemSeconds(Infra::toTime(wallClock).value_or(SP_TIME{}));
}

int WaveFormatTag(int encodeType) {
    switch (encodeType) {
        case AudioCodec::PCM8:
        case AudioCodec::PCM16Other:
            return 1;
        case AudioCodec::MsAdpcm:
            return 2;
        case AudioCodec::G711a:
            return 6;
        case AudioCodec::G711u:
        case AudioCodec::G711uOther:
            return 7;
        case AudioCodec::G723_1:
        case 23:  // G.723, which nothing decodes
            return 0x14;
        case 11:
            return 0x40;
        case AudioCodec::G729:
            return 0x44;
        case AudioCodec::MP2:
            return 0x50;
        case AudioCodec::MP3:
            return 0x55;
        case AudioCodec::AAC:
            return 0xFF;
        case AudioCodec::AMR:
            return 0x4201;
        default:
            return 0;
    }
}

}  // namespace Quzon::StreamPackage
