#include "streamparser/Src/ESParse/BitReader.h"

namespace Quzon::StreamParser {

void CBitReader::Fill() {
    for (; held_ <= 56; held_ += 8) {
        if (kind_ == Kind::Unit) {
            if (zeros_ >= 2 && !rest_.empty() && rest_[0] == 3) {
                rest_ = rest_.subspan(1);
                zeros_ = 0;
            }
            // Two zeros and a byte below 2 cannot stand inside a unit: here it ends.
            if (rest_.size() >= 3 && rest_[0] == 0 && rest_[1] == 0 && rest_[2] < 2) rest_ = {};
        }
        std::uint8_t byte = 0xFF;
        if (rest_.empty()) {
            padding_ += 8;
        } else {
            byte = rest_[0];
            rest_ = rest_.subspan(1);
            zeros_ = byte == 0 ? zeros_ + 1 : 0;
        }
        window_ |= std::uint64_t{byte} << (56 - held_);
    }
}

}  // namespace Quzon::StreamParser
