#include "qzplay/Src/MediaTool/AVIRecorder.h"

#include <algorithm>
#include <cmath>

namespace qzplay {

IDataRecorder::Result CAVIRecorder::WritePicture(const SGFrameInfo& picture) {
    SGFrameInfo empty = picture;
    empty.payload = nullptr;
    empty.payloadLength = 0;
    for (int left = MissingBefore(picture); left > 0; --left, ++pictures_)
        if (Put(empty) == Lost) return Lost;
    ++pictures_;
    return Put(picture);
}

int CAVIRecorder::MissingBefore(const SGFrameInfo& picture) {
    constexpr double kLongest = 60'000;  // before a picture: stamps can be damaged
    const double due = static_cast<double>(clock_.NextPicture(picture).decoding) / 1000;
    if (pictures_ == 0) {
        const auto [rate, per] = clock_.Rate();
        interval_ = std::clamp(1000 * static_cast<double>(per) / static_cast<double>(rate), 1.0, 60'000.0);
        begin_ = due;
    }
    const double place = pictures_ * interval_;
    const double late = due - begin_ - place;
    // A little more than half of one: that can come from a clock that isn't true. Without sound nobody
    // notices more.
    const double least = hasSound_ ? 0.15 : 0.45;
    const auto missing =
        static_cast<int>(std::lround(std::max(std::min(late, kLongest) / interval_ - least, 0.0)));
    // Players show pictures as much later than they stand there as they are decoded earlier.
    behind_ = place + missing * interval_ - due;
    return missing;
}

IDataRecorder::Result CAVIRecorder::WriteSamples(const SGFrameInfo& samples) {
    hasSound_ = true;
    SGFrameInfo piece = samples;
    const auto all = sound_.Add(samples, DueOf(samples), behind_);
    const auto most = static_cast<std::size_t>(samples.sampleRate * blockOf(samples));  // a second
    for (auto rest = all; !rest.empty(); rest = rest.subspan(static_cast<std::size_t>(piece.payloadLength))) {
        piece.payload = rest.data();
        piece.payloadLength = static_cast<int>(std::min(rest.size(), most));
        if (Put(piece) == Lost) return Lost;
    }
    return Written;
}

}  // namespace qzplay
