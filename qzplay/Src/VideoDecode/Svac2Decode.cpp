/*
 * Decodes SVAC2 frames and gives the pictures out in the order in which they are shown. Feed runs
 * a payload through the decoder, File wraps the picture and sorts it into waiting_, Release moves
 * those whose turn has come to ready_, and Take hands out one of them per call. What remains in
 * ready_ is fetched with GetFrameEarly, and GetFrame also empties waiting_ at the end of a stream.
 * scene_ is cleared before each payload and shown to the listener after it, so its data belong to
 * a single frame.
 */
#include "qzplay/Src/VideoDecode/Svac2Decode.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <span>

#include "codecs/video/svac2/Svac2Decoder.h"
#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/VideoDecode/Svac2Scene.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\VideoDecode\\QZSvac2Decode"};

using codecs::svac2::Frame;

constexpr int kAll = std::numeric_limits<int>::max();

// From 4:2:2: two rows of chroma become one.
std::shared_ptr<codecs::Picture> Convert(const Frame& from, codecs::PicturePool& pool) {
    const auto isOdd = [](int side) { return side % 2; };
    const int width = from.format().width, height = from.format().height;
    // Odd sides are rounded up, so 35 by 21 takes a picture of 36 by 22. File still passes on the
    // coded width and height.
    const auto to = pool.take({width + isOdd(width), height + isOdd(height)});
    const codecs::Planes planes = to->frame();
    for (int y = 0; y < height; ++y)
        std::memcpy(planes[0].at(0, y), from.plane(0).at(0, y), static_cast<std::size_t>(width));
    for (std::size_t i = 1; i < planes.size(); ++i) {
        const codecs::Plane& source = from.plane(static_cast<int>(i));
        for (int y = 0; y < planes[i].height; ++y) {
            const std::uint8_t* const first = source.at(0, 2 * y);
            // With an odd height the last row has no partner and is averaged with itself: for 21
            // rows, y = 10 reads row 20 twice.
            const std::uint8_t* const second = source.at(0, std::min(2 * y + 1, height - 1));
            std::uint8_t* const row = planes[i].at(0, y);
            for (int x = 0; x < planes[i].width; ++x)
                row[x] = static_cast<std::uint8_t>((first[x] + second[x] + 1) >> 1);
        }
    }
    return to;
}

}  // namespace

CQZSvac2Decode::CQZSvac2Decode() : scene_(std::make_unique<CSvac2Scene>()) {}
CQZSvac2Decode::~CQZSvac2Decode() { Close(); }

int CQZSvac2Decode::SetInt32(int id, int value) {
    if (id != PropertyId::DecodeThreads) return 0;
    threads_ = value;
    return 1;
}

// The listener comes in the user value and the function is ignored. It is not owned, so it must
// live as long as frames are decoded.
int CQZSvac2Decode::SetCallBack(int id, AnyFunction, std::intptr_t user) {
    if (id != PropertyId::PictureListener) return 0;
    listener_ = reinterpret_cast<IVideoDecodeListener*>(user);
    return 1;
}

int CQZSvac2Decode::Open(const VideoDecodeParams& params) {
    Close();
    // The decoder keeps using the scene reader, so scene_ is declared before decoder_ and is
    // destroyed after it.
    decoder_ = std::make_unique<codecs::Svac2Decoder>(
        scene_.get(), threads_ >= 2, codecs::PictureLimit::around(params.width, params.height));
    return 1;
}

int CQZSvac2Decode::Close() {
    ThrowFrames();
    decoder_.reset();
    return 1;
}

int CQZSvac2Decode::GetInterface(int kind, void** out) {
    if (kind == IDecodeGetFrame::kKind) *out = static_cast<IDecodeGetFrame*>(this);
    if (kind == IThrowFrame::kKind) *out = static_cast<IThrowFrame*>(this);
    return 0;
}

int CQZSvac2Decode::Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input,
                           VideoDecodeOutput& output) {
    output = {};
    if (!decoder_ || !input.reference) return DecodeError::Failed;
    if (!input.payload || input.payloadLength <= 0) return 0;
    scene_->Clear();
    *input.reference->state = RefState::HeldByDecoder;
    Picture picture;
    const int result = Feed(input, picture);
    if (picture) {
        File(*input.reference, picture);
    } else {
        *input.reference->state = RefState::Free;
    }
    // Told for the frame just fed, even if it is damaged; the picture that Take returns below may
    // be an older one.
    if (listener_ && scene_->data().kinds != 0)
        listener_->OnDecoderInfo(VEXO_DECODER_SCENE2, static_cast<int>(scene_->data().kinds),
                                 &scene_->data());

    // Taken before the result is looked at, so a damaged frame does not hold up a picture that is
    // ready. It then comes with the error set, and Failed is returned only if there is none.
    const int hasPicture = Take(output);
    if (result >= 0) return hasPicture;
    QZ_LOG(kLog, LogLevel::Warn, "frame %d is damaged, nRet:%d\n", frame.number, result);
    output.error = DecodeError::Damaged;
    return hasPicture ? hasPicture : DecodeError::Failed;
}

// Of several layers of one picture the largest counts.
int CQZSvac2Decode::Feed(const VideoDecodeInput& input, Picture& picture) {
    std::span rest(input.payload, static_cast<std::size_t>(input.payloadLength));
    // One number serves all layers of a payload. A positive result is the count of bytes used: of
    // 1000 bytes, a result of 400 leaves 600 for the next round. The picture is fetched before the
    // result is tested, so one that comes with the last call is not missed.
    ++sent_;
    while (!rest.empty()) {
        const int result = decoder_->decode(rest, sent_);
        const Picture next = decoder_->takePicture();
        if (next && (!picture || next->format().width >= picture->format().width)) picture = next;
        if (result <= 0) return result;
        rest = rest.subspan(static_cast<std::size_t>(result));
    }
    return 0;
}

void CQZSvac2Decode::File(RefFrame& frame, const Picture& picture) {
    // No picture is kept back by more others than can be referred to.
    constexpr std::size_t kMostWaiting = 8;
    const bool isReordered = decoder_->sequence()->isReordered;
    // An intra picture begins a new count.
    Release(kMostWaiting, picture->isIntra || !isReordered ? kAll : picture->order);
    if (!picture->isSound) {
        *frame.state = RefState::Free;
        return;
    }
    const int width = picture->format().width, height = picture->format().height;
    Waiting waiting{picture->order, {}};
    if (picture->format().isYuv422) {
        const auto converted = Convert(*picture, converted_);
        waiting.picture = LentPicture(frame, converted, converted->frame(), width, height);
    } else {
        const codecs::Planes planes{picture->plane(0), picture->plane(1), picture->plane(2)};
        waiting.picture = LentPicture(frame, std::const_pointer_cast<Frame>(picture), planes, width, height);
    }
    // Of equal orders, the one that was decoded first stays in front.
    const auto place = std::ranges::upper_bound(waiting_, waiting.order, {}, &Waiting::order);
    waiting_.insert(place, std::move(waiting));
    if (!isReordered) Release(0, kAll);
}

// Shows those that come before a place in the order, and the first ones of too many.
void CQZSvac2Decode::Release(std::size_t keep, int order) {
    // waiting_ is sorted, so the search can stop at the first picture that has to stay. A keep of
    // 0 releases everything, whatever the order.
    auto end = waiting_.begin();
    while (end != waiting_.end() &&
           (end->order < order || static_cast<std::size_t>(waiting_.end() - end) > keep))
        ready_.push_back(std::move(end++->picture));
    waiting_.erase(waiting_.begin(), end);
}

int CQZSvac2Decode::Take(VideoDecodeOutput& output) {
    if (ready_.empty()) return 0;
    LentPicture picture = std::move(ready_.front());
    ready_.pop_front();
    return picture.HandOut(output);
}

// To be called until it returns 0: the first call moves all waiting pictures to ready_, and each
// call hands out one.
int CQZSvac2Decode::GetFrame(VideoDecodeOutput& output) {
    output = {};
    Release(0, kAll);
    if (decoder_) decoder_->forget();
    return Take(output);
}

int CQZSvac2Decode::GetFrameEarly(VideoDecodeOutput& output) {
    output = {};
    return Take(output);
}

void CQZSvac2Decode::ThrowFrames() {
    if (decoder_) decoder_->forget();
    // Gathers the waiting pictures in ready_, so that one loop drops both kinds.
    Release(0, kAll);
    for (LentPicture& picture : ready_) picture.Drop();
    ready_.clear();
}

}  // namespace qzplay
