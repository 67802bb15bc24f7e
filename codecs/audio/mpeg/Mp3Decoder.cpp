/*
 * Finds layer III frames in a stream and passes them on whole. decode moves between three states:
 * stepping over a tag while toSkip_ is not 0, filling the window while frameLength_ is 0, and
 * filling up the frame once measure has told its length. The state outlives the call, so a frame
 * or a tag may be spread over several.
 */
#include "codecs/audio/mpeg/Mp3Decoder.h"

#include <algorithm>
#include <string_view>

namespace codecs {

int Mp3Decoder::decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out) {
    if (!bytes || !out.data) return -2;
    if (count < 1) return -3;
    out.length = 0;
    for (const std::uint8_t *at = bytes, *const end = bytes + count; at != end;) {
        const auto left = static_cast<std::size_t>(end - at);
        if (toSkip_ > 0) {
            const std::size_t skipped = std::min(toSkip_, left);
            toSkip_ -= skipped;
            at += skipped;
            continue;
        }
        const std::size_t wanted = (frameLength_ ? frameLength_ : kWindow) - count_;
        const std::size_t taken = std::min(wanted, left);
        std::copy_n(at, taken, gathered_.begin() + static_cast<std::ptrdiff_t>(count_));
        count_ += taken;
        at += taken;
        if (taken < wanted) break;
        if (frameLength_ == 0) {
            const std::size_t length = measure();
            if (length < kWindow) {
                // Nothing begins here: the window moves on by one byte and wants one more.
                std::copy_n(gathered_.begin() + 1, --count_, gathered_.begin());
            } else if (gathered_[0] == 0xFF) {
                frameLength_ = length;
            } else {
                toSkip_ = length - kWindow;
                count_ = 0;
            }
        }
        if (frameLength_ == 0 || count_ < frameLength_) continue;
        if (const auto header = readMpegHeader(gathered_.data()); header && header->layer == 3)
            frames_.decode(*header, {gathered_.data(), frameLength_}, out);
        count_ = frameLength_ = 0;
    }
    return 0;
}

std::size_t Mp3Decoder::measure() {
    const std::string_view letters(reinterpret_cast<const char*>(gathered_.data()), 3);
    if (letters == "TAG") return 128;
    if (letters == "ID3") {
        constexpr std::uint8_t kHasFooter = 0x10;
        std::size_t size = kWindow + (gathered_[5] & kHasFooter ? kWindow : 0), tag = 0;
        // Seven bits from each byte: 0, 0, 2, 1 make 257, and 267 with the 10 bytes in front.
        for (std::size_t i = 6; i < 10; ++i) tag = tag << 7 | (gathered_[i] & 0x7FU);
        return size + tag;
    }
    auto header = readMpegHeader(gathered_.data());
    if (!header) return 0;
    // This also keeps the length within gathered_: 144 * 320,000 / 32,000 and a byte of padding
    // are 1441.
    header->layer = 3;  // other layers are stepped over in its measure
    return header->frameLength();
}

}  // namespace codecs
