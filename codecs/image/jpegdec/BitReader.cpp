#include "codecs/image/jpegdec/BitReader.h"

namespace codecs {

void BitReader::fillByBytes() {
    while (count_ <= 56) {
        std::uint64_t byte = 0;
        const std::uint8_t* next = at_;
        if (next != end_ && *next == 0xFF) {
            while (next != end_ && *next == 0xFF) ++next;  // any number of them may stand before a marker
            byte = 0xFF;
            if (next == end_ || *next != 0) next = end_;
        } else if (next != end_) {
            byte = *next;
        }
        if (next == end_) {  // a marker, or no more data
            padding_ += 64 - count_;
            count_ = 64;
            return;
        }
        at_ = next + 1;
        bits_ |= byte << (56 - count_);
        count_ += 8;
    }
}

// The marker at which the data go on; -1 when there is none.
int BitReader::findMarker() {
    for (; end_ - at_ >= 2; ++at_)
        if (at_[0] == 0xFF && at_[1] != 0 && at_[1] != 0xFF) return at_[1];
    at_ = end_;
    return -1;
}

void BitReader::restart(int number) {
    constexpr int kFirstFrame = 0xC0, kRestart = 0xD0;
    padding_ = isBeyondEnd() ? 1 : 0;  // where data were missing, none come without a marker
    bits_ = 0;
    count_ = 0;
    for (int marker = findMarker(); marker >= 0; marker = findMarker()) {
        const bool isRestart = (marker & ~7) == kRestart;
        const int ahead = (marker - number) & 7;
        // One of the next two: the data of this interval are lost. Other markers end the scan.
        if (marker >= kFirstFrame && (!isRestart || ahead == 1 || ahead == 2)) return;
        at_ += 2;
        // One of the last two, or none at all: the right one may still come.
        if (marker < kFirstFrame || ahead >= 6) continue;
        padding_ = 0;
        return;
    }
}

}  // namespace codecs
