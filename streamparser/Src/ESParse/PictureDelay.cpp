/*
 * Estimates how many pictures must be held back for reordering. The first picture goes through
 * Begin, which asks the payload and then the codec data; if neither tells, Add compares the
 * display places of the first pictures. The count only grows, up to kMost.
 */
#include "streamparser/Src/ESParse/PictureDelay.h"

#include <algorithm>

namespace Quzon::StreamParser {

namespace {

constexpr int kEnough = 12;  // pictures: more than stand between two others, with most encoders
constexpr int kMost = 16;    // codecs allow no more

}  // namespace

void CPictureDelay::Begin(const SP_FRAME_INFO& first) {
    const Bytes codecData(first.codecData, static_cast<std::size_t>(std::max(first.codecDataLength, 0)));
    auto format = FindVideoFormat(first.encodeType, payloadOf(first));
    if (!format) format = FindVideoFormat(first.encodeType, codecData);
    if (format) Raise(format->reordered);
    parser_ = CreateESParser(first.encodeType);
    // Without a parser there are no places to learn from, so the count stands at once.
    isCertain_ = !parser_ || (format && format->reordered >= 0);
    if (parser_) parser_->GetDisplayPlace(codecData);  // for its headers
}

void CPictureDelay::Add(const SP_FRAME_INFO& picture) {
    if (pictures_++ == 0) Begin(picture);
    if (isCertain_) return;
    if (picture.subType == VideoSubType::Bidirectional) Raise(1);
    if (const auto place = parser_ ? parser_->GetDisplayPlace(payloadOf(picture)) : std::nullopt) {
        const auto isLater = [&](const DisplayPlace& other) { return place->IsBefore(other); };
        // Counts those that came earlier but are shown later: after places 0, 4, 2, a 1 finds two.
        Raise(static_cast<int>(std::ranges::count_if(places_, isLater)));
        places_.push_back(*place);
    }
    isCertain_ = pictures_ >= kEnough;
}

void CPictureDelay::Raise(int count) { count_ = std::clamp(count, count_, kMost); }

}  // namespace Quzon::StreamParser
