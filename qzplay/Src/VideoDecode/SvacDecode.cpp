/*
 * Turns SVAC packets into pictures, each tied to the pool frame its packet came with. Decode notes
 * that pool frame in held_ under a rising mark and feeds the packet. File finds the entry again by
 * the mark of a picture that comes out, and moves it to ready_. Take hands out one picture per
 * call from there, so GetFrame or GetFrameEarly must be called for what is left. Open has to come
 * before Decode, and a pool frame without a picture goes back through GiveUp. The class takes no
 * lock of its own.
 */
#include "qzplay/Src/VideoDecode/SvacDecode.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "codecs/video/svac/SvacDecoder.h"
#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/VideoDecode/SvacScene.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\VideoDecode\\QZSvacDecode"};

using codecs::svac::Chroma;
using codecs::svac::Frame;
using codecs::svac::Result;

// Only whole macroblocks are coded. The record of the frame tells what belongs to the picture, of the smaller
// layer or of the larger one.
int Visible(int coded, int told, int layer) {
    // A coded height of 1088 with 1080 told exceeds it by 8, less than 16, so 1080 is shown. For
    // the larger layer, 2176 fits only at scale 2: the excess over 2160 is 16, less than 32. Where
    // nothing fits, or nothing is told, the coded size stays.
    for (int scale = 1; scale <= layer + 1; ++scale) {
        const int excess = coded - scale * told;
        if (told > 0 && excess >= 0 && excess < 16 * scale) return scale * told;
    }
    return coded;
}

// Bare streams and some recorders tell whole macroblocks, too. Of usual sizes it is known what they stand
// for.
int Displayed(int width, int height) {
    constexpr int kSizes[][3] = {{1920, 1088, 1080}, {1280, 736, 720}, {960, 544, 540}, {640, 368, 360}};
    // Width and height must both match. A height that Visible has already cut to 1080 is not in
    // the middle column and passes unchanged.
    for (const auto& [usualWidth, coded, shown] : kSizes)
        if (width == usualWidth && height == coded) return shown;
    return height;
}

// 8 bits and 4:2:0, whatever it was.
std::shared_ptr<codecs::Picture> Convert(const Frame& from, codecs::PicturePool& pool) {
    const auto to = pool.take({from.format().width, from.format().height});
    const codecs::Planes planes = to->frame();
    const bool isDeep = from.format().bitDepth > 8;
    const auto sampleAt = [isDeep](const std::uint8_t* row, int x) {
        if (!isDeep) return int{row[x]};
        // Rounds ten bits to eight: 512 becomes 128. The largest, 1023, would become 256 and wrap
        // to 0 in a byte, hence the limit.
        return std::min((reinterpret_cast<const std::uint16_t*>(row)[x] + 2) >> 2, 255);
    };
    for (std::size_t i = 0; i < planes.size(); ++i) {
        const codecs::Plane& plane = planes[i];
        for (int y = 0; y < plane.height; ++y) {
            std::uint8_t* const row = plane.at(0, y);
            if (i > 0 && from.format().chroma == Chroma::None) {
                // 128 is the neutral chroma value, so a picture without chroma stays grey.
                std::memset(row, 128, static_cast<std::size_t>(plane.width));
                continue;
            }
            const codecs::Plane& source = from.plane(static_cast<int>(i));
            // One source row for each row of luma and of 4:2:0 chroma, two for 4:2:2 chroma, where
            // row 3 is the mean of rows 6 and 7. With one row, first and second are the same and
            // the mean leaves the sample as it was.
            const int rows = source.height / plane.height;
            const std::uint8_t* const first = source.data + source.stride * y * rows;
            const std::uint8_t* const second = first + source.stride * (rows - 1);
            for (int x = 0; x < plane.width; ++x)
                row[x] = static_cast<std::uint8_t>((sampleAt(first, x) + sampleAt(second, x) + 1) >> 1);
        }
    }
    return to;
}

}  // namespace

CQZSvacDecode::CQZSvacDecode() : scene_(std::make_unique<CSvacScene>()) {}
CQZSvacDecode::~CQZSvacDecode() { Close(); }

int CQZSvacDecode::SetData(int id, const void* data, int length) {
    if (id != PropertyId::StreamKey) return 0;
    const auto* const key = static_cast<const std::uint8_t*>(data);
    // A null pointer or a negative length empties the key. It is kept here because OpenDecoder
    // gives it to each new decoder.
    key_.assign(key, key + (key ? std::max(length, 0) : 0));
    if (decoder_) decoder_->setKey(key_);
    return 1;
}

// The listener comes as the integer, and the function is ignored. It is not owned and stays set
// through Close and Open.
int CQZSvacDecode::SetCallBack(int id, AnyFunction, std::intptr_t user) {
    if (id != PropertyId::PictureListener) return 0;
    listener_ = reinterpret_cast<IVideoDecodeListener*>(user);
    return 1;
}

int CQZSvacDecode::Open(const VideoDecodeParams& params) {
    Close();
    params_ = params;
    OpenDecoder();
    return 1;
}

void CQZSvacDecode::OpenDecoder() {
    // Decoding begins anew, so File and Decode treat the next pictures between two others as
    // lacking references. sent_ runs on, which keeps marks unique across decoders.
    references_ = 0;
    // The decoder gets a plain pointer to the scene. scene_ is declared before decoder_ and is
    // therefore destroyed after it.
    decoder_ = std::make_unique<codecs::SvacDecoder>(
        scene_.get(), codecs::PictureLimit::around(params_.width, params_.height));
    decoder_->setKey(key_);
}

int CQZSvacDecode::Close() {
    // Returns the pool frames still waiting for a picture, then drops pictures that nobody
    // fetched. With nothing open this does no harm, so Open and the destructor can call it freely.
    GiveUp(0);
    for (LentPicture& picture : ready_) picture.Drop();
    ready_.clear();
    decoder_.reset();
    return 1;
}

int CQZSvacDecode::GetInterface(int kind, void** out) {
    // The casts matter: each base has its own address within the object, and the caller reads the
    // pointer as the interface it asked for. The result is 0 either way, and out is left alone for
    // an unknown kind.
    if (kind == IDecodeGetFrame::kKind) *out = static_cast<IDecodeGetFrame*>(this);
    if (kind == IThrowFrame::kKind) *out = static_cast<IThrowFrame*>(this);
    return 0;
}

int CQZSvacDecode::Decode(const SP_FRAME_INFO& frame, const VideoDecodeInput& input,
                          VideoDecodeOutput& output) {
    output = {};
    if (!decoder_ || !input.reference) return DecodeError::Failed;
    // An empty packet is no failure. It leaves before the pool frame is marked as held.
    if (!input.payload || input.payloadLength <= 0) return 0;
    constexpr std::size_t kLongestDelay = 8;
    // What the previous packet told must not be reported again with this one.
    scene_->Clear();
    *input.reference->state = RefState::HeldByDecoder;
    held_.push_back({++sent_, input.reference});
    const std::span packet(input.payload, static_cast<std::size_t>(input.payloadLength));
    // The layer is settled before feeding, as File passes over pictures of the other one.
    if (isKeyFrame(frame)) ChooseLayer(packet);
    const bool isWhole = layer_ == 0 || HasLargerPicture(packet);
    int result = Feed(packet);
    if (result == static_cast<int>(Result::BadSequence)) {
        // The old decoder's waiting pictures are fetched before it is replaced. The same packet
        // then goes to the new one, once.
        CollectLast();
        OpenDecoder();
        result = Feed(packet);
    }
    if (result >= 0 && !isWhole) result = static_cast<int>(Result::Invalid);
    // File may have taken the entry already, if a picture came out before the failure. Only an
    // entry that still carries the newest mark is freed here.
    if (result < 0 && !held_.empty() && held_.back().mark == sent_) {
        *held_.back().frame->state = RefState::Free;
        held_.pop_back();
    }
    GiveUp(kLongestDelay);
    // The listener gets a pointer into scene_, whose counts and kinds the next Decode clears.
    if (listener_ && scene_->data().kinds != 0)
        listener_->OnDecoderInfo(VEXO_DECODER_SCENE, static_cast<int>(scene_->data().kinds), &scene_->data());

    const bool isBetween =
        frame.subType == VideoSubType::Bidirectional || decoder_->lastType() == codecs::svac::PictureType::B;
    if (result >= 0 && !isBetween) ++references_;
    // Behind a key frame where decoding begins, some lack what they need.
    if (result >= 0 || (isBetween && references_ < 2)) return Take(output);
    QZ_LOG(kLog, LogLevel::Warn, "frame %d is damaged, nRet:%d\n", frame.number, result);
    // All that is predicted from it would be wrong. Nothing is from the pictures between two others.
    if (!isBetween) return DecodeError::Failed;
    // A failed picture between two others spoils no other, so a waiting one is still handed out,
    // marked as damaged. Take fills the output, so the error is set after it. Without a picture,
    // the index names the pool frame of the failed packet.
    const int hasPicture = Take(output);
    output.error = DecodeError::Damaged;
    if (!hasPicture) output.poolIndex = input.reference->index;
    return hasPicture;
}

// A recorder may keep the smaller pictures alone, whatever the stream announces.
void CQZSvacDecode::ChooseLayer(std::span<const std::uint8_t> keyFrame) {
    const int layer = codecs::SvacDecoder::hasLargerPicture(keyFrame) ? 1 : 0;
    // Must run while layer_ is still the smaller one, or File would pass over the smaller pictures
    // that wait.
    if (layer > layer_) CollectLast();  // what the larger ones refer to is older than that
    layer_ = layer;
}

// False where it was lost. Streams may bring fewer of them than smaller ones.
bool CQZSvacDecode::HasLargerPicture(std::span<const std::uint8_t> packet) {
    constexpr int kEach = 3;
    if (codecs::SvacDecoder::hasLargerPicture(packet)) {
        largerInRow_ = std::min(largerInRow_ + 1, kEach);
        return true;
    }
    // Three packets in a row with a larger picture bring the count to 3, and from then on a packet
    // without one returns false. A gap after two sets it back to 0 and returns true. Once at 3 the
    // count no longer falls.
    if (largerInRow_ < kEach) largerInRow_ = 0;
    return largerInRow_ < kEach;
}

int CQZSvacDecode::Feed(std::span<const std::uint8_t> packet) {
    while (!packet.empty()) {
        const int result = decoder_->decode(packet, sent_);
        // Asked for before the result is looked at, so a picture that came out is filed even if
        // this step failed.
        File(decoder_->takePicture());
        if (result <= 0) return result;
        // A positive result is the number of bytes used up. The rest of the packet is decoded in
        // the next round.
        packet = packet.subspan(static_cast<std::size_t>(result));
    }
    return 0;
}

// Gives the picture to the pool frame of its own coded frame.
void CQZSvacDecode::File(const std::shared_ptr<const Frame>& picture) {
    if (!picture || picture->layer != layer_) return;
    // Pictures can come out in another order than their packets went in, so the mark decides and
    // not the position. GiveUp may have removed the entry meanwhile.
    const auto own = std::ranges::find(held_, picture->mark, &Held::mark);
    if (own == held_.end()) return;
    // Behind a key frame where decoding begins, it was made for other references.
    if (references_ < 2 && picture->mark == sent_ && decoder_->lastType() == codecs::svac::PictureType::B) {
        *own->frame->state = RefState::Free;
        held_.erase(own);
        return;
    }
    const auto& format = picture->format();
    const int width = Visible(format.width, params_.width, picture->layer);
    const int height = Displayed(width, Visible(format.height, params_.height, picture->layer));
    if (format.bitDepth == 8 && format.chroma == Chroma::Yuv420) {
        const codecs::Planes planes{picture->plane(0), picture->plane(1), picture->plane(2)};
        // The shared pointer goes along with the planes, which point into the decoder's own frame.
        ready_.emplace_back(*own->frame, std::const_pointer_cast<Frame>(picture), planes, width, height);
    } else {
        const auto converted = Convert(*picture, converted_);
        ready_.emplace_back(*own->frame, converted, converted->frame(), width, height);
    }
    // Erased last, since the lines above still use own.
    held_.erase(own);
}

// The pictures that wait for others behind them.
void CQZSvacDecode::TakeLast() {
    while (const auto picture = decoder_->takeLast()) File(picture);
}

void CQZSvacDecode::CollectLast() {
    // Fetched first, because the decoder is then told to forget.
    TakeLast();
    Forget();
}

void CQZSvacDecode::Forget() {
    if (decoder_) decoder_->forget();
    references_ = 0;
}

int CQZSvacDecode::Take(VideoDecodeOutput& output) {
    if (ready_.empty()) return 0;
    LentPicture picture = std::move(ready_.front());
    ready_.pop_front();
    return picture.HandOut(output);
}

int CQZSvacDecode::GetFrame(VideoDecodeOutput& output) {
    output = {};
    if (ready_.empty() && decoder_) {
        // Ends the sequence: the references are gone afterwards, and pool frames without a picture
        // are freed.
        CollectLast();
        GiveUp(0);
    }
    return Take(output);
}

int CQZSvacDecode::GetFrameEarly(VideoDecodeOutput& output) {
    output = {};
    // Unlike GetFrame this keeps the references and the held entries, so decoding can go on behind
    // it.
    if (ready_.empty() && decoder_) TakeLast();
    return Take(output);
}

// Discards what waits, but unlike Close leaves the decoder open for the next frame.
void CQZSvacDecode::ThrowFrames() {
    Forget();
    GiveUp(0);
    for (LentPicture& picture : ready_) picture.Drop();
    ready_.clear();
}

// Frees the pool frames of all but the newest coded frames: no picture will come for the others.
void CQZSvacDecode::GiveUp(std::size_t keep) {
    for (; held_.size() > keep; held_.pop_front()) *held_.front().frame->state = RefState::Free;
}

}  // namespace qzplay
