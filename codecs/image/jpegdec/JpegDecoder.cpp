/*
 * Walks through the markers of a JPEG picture, hands the header segments to JpegHeaders and each
 * scan to the decoder that fits its coding process. A call goes from the public functions through
 * the static decode() to JpegDecoder::decode(), which resets the state of the picture, lets walk()
 * do the work and then fills in the results. The methods share the position at_, which
 * findMarker(), takeSegment() and decodeScan() each leave behind what they have consumed.
 * Sequential pictures are decoded scan by scan, while libjpeg and libavcodec take the whole
 * picture when its first scan turns up.
 */
#include "codecs/image/jpegdec/JpegDecoder.h"

#include <algorithm>
#include <new>
#include <span>

#include "codecs/image/jpegdec/Headers.h"
#include "codecs/image/jpegdec/LibjpegScan.h"
#include "codecs/image/jpegdec/LosslessPicture.h"
#include "codecs/image/jpegdec/OutputPlanes.h"
#include "codecs/image/jpegdec/SequentialScan.h"

namespace codecs {
namespace {

namespace Marker {
// The order of the values matters: RST0 to EOI is tested as one range, and so is SOF0 to SOF15,
// with the markers in it that start no frame taken out.
enum : int {
    SOF0 = 0xC0,
    DHT = 0xC4,
    JPG = 0xC8,
    DAC = 0xCC,
    SOF15 = 0xCF,
    RST0 = 0xD0,
    SOI = 0xD8,
    EOI = 0xD9,
    SOS = 0xDA,
    DQT = 0xDB,
    DRI = 0xDD,
    APP14 = 0xEE,
    SOF55 = 0xF7,
    COM = 0xFE,
};
}

// JPG counts as a frame here, so that refuseProcess() gets to see it. DHT and DAC lie within the
// range but carry tables.
bool isFrame(int marker) {
    return (marker >= Marker::SOF0 && marker <= Marker::SOF15 && marker != Marker::DHT &&
            marker != Marker::DAC) ||
           marker == Marker::SOF55;
}

// The coding processes that are refused, by the last four bits of their markers.
int refuseProcess(int process) {
    static constexpr const char* kNames[16] = {nullptr,
                                               nullptr,
                                               nullptr,
                                               nullptr,
                                               nullptr,
                                               "SOF5: differential sequential, huffman",
                                               "SOF6: differential progressive, huffman",
                                               "SOF7: differential lossless, huffman",
                                               nullptr,
                                               nullptr,
                                               nullptr,
                                               "SOF11: lossless, arithmetic",
                                               nullptr,
                                               "SOF13: differential sequential, arithmetic",
                                               "SOF14: differential progressive, arithmetic",
                                               "SOF15: differential lossless, arithmetic"};
    // The table has no name for this value, and without a name it would pass as decodable.
    if (process == (Marker::JPG & 15)) {
        return kDecoderConsole.error(JpegDecError::Reserved,
                                     "mjpeg: unsupported coding type (Reserved for JPEG extensions)\n");
    }
    const char* const name = kNames[process];
    if (!name) return 0;
    return kDecoderConsole.error(-process, "mjpeg: unsupported coding type (SOF%d)\n%s\n", process, name);
}

}  // namespace

// Declared in the header and held by callers through a pointer, so it can't stand in the unnamed
// namespace. One instance decodes picture after picture; headers_ and planes_ live on between
// them, and decode() resets the rest.
class JpegDecoder {
public:
    JpegDecoder(int maxWidth, int maxHeight) : headers_(maxWidth, maxHeight) {}

    int decode(const JpegDecInput& input, JpegDecPicture& picture, bool headersOnly);

private:
    int walk(const JpegDecInput& input, const JpegDecPicture& picture, bool headersOnly);
    int findMarker();
    std::span<const std::uint8_t> takeSegment();
    int readSegment(int marker, std::span<const std::uint8_t> segment);
    int decodeScan(const JpegDecInput& input, const JpegDecPicture& picture);

    JpegHeaders headers_;
    OutputPlanes planes_;
    std::span<const std::uint8_t> data_;  // from the start of the picture on
    // Offset in data_ of the next byte to look at, not in the caller's buffer, which may hold
    // other bytes before the picture.
    std::size_t at_ = 0;
    // Also tells decodeScan() whether the planes have been opened yet.
    bool hasScan_ = false;
    bool isComplete_ = false;  // by a decoder that took all scans at once
};

int JpegDecoder::decode(const JpegDecInput& input, JpegDecPicture& picture, bool headersOnly) {
    // The input is const, so a copy takes the corrected mode. An unknown mode is no reason to
    // fail.
    JpegDecInput valid = input;
    if (input.idctMode < JpegIdct::JPEG_IDCT_QZ_DEFAULT || input.idctMode > JpegIdct::Float) {
        kDecoderConsole.warn("invalid idct mode:%d.now set JPEG_IDCT_QZ_DEFAULT!\n", input.idctMode);
        valid.idctMode = JpegIdct::JPEG_IDCT_QZ_DEFAULT;
    }
    headers_.beginPicture();
    hasScan_ = isComplete_ = false;
    at_ = 0;
    // Cleared before anything can fail, so that a caller who sees an error doesn't find the size
    // of the last picture.
    picture.width = picture.height = 0;
    const int result = walk(valid, picture, headersOnly);
    if (result < 0) return result;

    const FrameHeader& frame = headers_.frame();
    if (!headersOnly) {
        // A sequential picture may end before each component had its scan. The planes of those
        // left out are made grey here, as nothing has been written to them.
        for (int i = 0; frame.isSequential() && i < frame.count; ++i)
            if (!headers_.isCoded(i)) planes_.makeGrey(i);
        planes_.finish();
    }
    // Holds for headersOnly too: walk() has chosen the pitches by then, though it opened no
    // planes.
    std::ranges::copy(planes_.pitches(), picture.strides);
    picture.width = frame.width;
    picture.height = frame.height;
    picture.bits = frame.precision;
    picture.type = frame.type;
    picture.process = frame.process;
    return result;
}

// Gives the bytes from SOI to where the walk stopped, or a negative code. The loop ends at EOI, at
// the first failure or when no marker is left.
int JpegDecoder::walk(const JpegDecInput& input, const JpegDecPicture& picture, bool headersOnly) {
    static constexpr std::uint8_t kStart[] = {0xFF, Marker::SOI};
    // A negative length counts as empty data, which then fails for want of an SOI.
    const std::span<const std::uint8_t> data(input.data, static_cast<std::size_t>(std::max(input.length, 0)));
    const auto start = std::search(data.begin(), data.end(), std::begin(kStart), std::end(kStart));
    if (start == data.end())
        return kDecoderConsole.error(JpegDecError::NoPicture, "No SOI start code in stream, stream error.\n");
    data_ = data.subspan(static_cast<std::size_t>(start - data.begin()));
    at_ = sizeof kStart;

    int result = 0;
    for (int marker = findMarker(); marker >= 0 && result >= 0; marker = findMarker()) {
        // An EOI before any frame doesn't end the picture; the next line passes over it.
        if (marker == Marker::EOI && headers_.hasFrame()) break;
        // They have no length field. Reading one would take the bytes that follow for a length and
        // jump over real data.
        if (marker >= Marker::RST0 && marker <= Marker::EOI) continue;  // these stand alone
        // An SOS without a frame before it can't be decoded. It goes to readSegment() as an
        // ordinary segment and is ignored there.
        const bool isScan = marker == Marker::SOS && headers_.hasFrame();
        if (isScan && headersOnly) {
            planes_.choose(headers_.frame(), input, picture);
            return static_cast<int>(at_);
        }
        // SOF55 is left out because its last four bits are 7, and it would be refused as SOF7.
        if (isFrame(marker) && marker != Marker::SOF55) {
            if (const int refused = refuseProcess(marker & 15); refused < 0) return refused;
        }
        const std::span<const std::uint8_t> segment = takeSegment();
        // The picture is finished, but the walk goes on over the remaining segments so that the
        // returned length reaches to the EOI. Their contents no longer matter.
        if (isComplete_) continue;
        result = isScan ? headers_.readScan(segment) : readSegment(marker, segment);
        if (isScan && result >= 0) result = decodeScan(input, picture);
        // Set after decodeScan(), which opens the planes as long as this is false.
        hasScan_ = hasScan_ || isScan;
    }
    if (!headers_.hasFrame())
        return kDecoderConsole.error(JpegDecError::NoPicture, "SOF missing in stream, stream error.\n");
    // Running out of data without an EOI is no error once there was a scan.
    if (!hasScan_)
        return kDecoderConsole.error(JpegDecError::NoPicture, "SOS missing in stream, stream error.\n");
    return result < 0 ? result : static_cast<int>(at_);
}

// Goes behind the next marker; -1 when there is none.
int JpegDecoder::findMarker() {
    for (; at_ + 1 < data_.size(); ++at_) {
        // Values below SOF0 include the 0 that is stuffed behind an FF in coded data. Of fill
        // bytes the last FF counts: in FF FF DA the first one is passed over, and the second gives
        // DA.
        if (data_[at_] != 0xFF || data_[at_ + 1] < Marker::SOF0 || data_[at_ + 1] == 0xFF) continue;
        at_ += 2;
        return data_[at_ - 1];
    }
    return -1;
}

// The contents of the segment behind a marker, less when the data end before it does.
std::span<const std::uint8_t> JpegDecoder::takeSegment() {
    const std::span<const std::uint8_t> rest = data_.subspan(at_);
    constexpr std::size_t kLength = 2;
    // Not even a length is left. The position stays, and findMarker() will end the walk, as it
    // needs two bytes.
    if (rest.size() < kLength) return {};
    // The length includes its own two bytes: a value of 4 moves on by 4 and returns 2. The lower
    // limit turns 0 and 1 into an empty segment, the upper one keeps a segment that was cut off
    // within the data.
    const std::size_t length =
        std::clamp<std::size_t>(Quzon::Infra::getBe<std::uint16_t>(rest.data()), kLength, rest.size());
    at_ += length;
    return rest.subspan(kLength, length - kLength);
}

int JpegDecoder::readSegment(int marker, std::span<const std::uint8_t> segment) {
    if (isFrame(marker))
        return headers_.readFrame(marker == Marker::SOF55 ? int{JpegProcess::JpegLs} : marker & 15, segment);
    switch (marker) {
        case Marker::DHT:
            return headers_.readHuffman(segment);
        case Marker::DQT:
            return headers_.readQuantisation(segment);
        case Marker::DRI:
            headers_.readRestartInterval(segment);
            return 0;
        case Marker::APP14:
            headers_.readAdobe(segment);
            return 0;
        case Marker::COM:
            headers_.readComment(segment);
            return 0;
        // Other segments are skipped without an error, DAC among them: libjpeg reads the picture
        // from its start and finds it there itself.
        default:
            return 0;
    }
}

int JpegDecoder::decodeScan(const JpegDecInput& input, const JpegDecPicture& picture) {
    const FrameHeader& frame = headers_.frame();
    // The planes are opened once, at the first scan, and later scans add to them.
    if (!hasScan_) {
        planes_.choose(frame, input, picture);
        if (const int result = planes_.open(picture); result < 0) return result;
    }
    // These decoders parse the headers themselves, so they get data_ from the SOI on instead of
    // from at_. The flag is set first and keeps walk() from decoding later scans again.
    if (!frame.isSequential()) {
        isComplete_ = true;
        return frame.isLossless() ? decodeLossless(frame, data_, planes_)
                                  : decodeWithLibjpeg(frame, input.idctMode, data_, planes_);
    }
    // Made anew for each scan, since a DQT between two scans may have changed the quantisation.
    std::array<InverseDct, 4> dct;
    for (int i = 0; i < frame.count; ++i)
        dct[static_cast<std::size_t>(i)] = InverseDct(input.idctMode, headers_.quantisation(i));
    const ScanTables tables{headers_.huffman(HuffmanClass::Dc), headers_.huffman(HuffmanClass::Ac), dct,
                            headers_.restartInterval()};
    const int taken = decodeSequentialScan(frame, headers_.scan(), tables, data_.subspan(at_), planes_);
    // Moves behind the coded data, so that the search for the next marker starts there. A negative
    // result leaves the position and ends the walk.
    if (taken > 0) at_ += static_cast<std::size_t>(taken);
    return taken;
}

int QZJPEG_DEC_GetVersion() { return 0x2020000; }
const char* QZJPEG_DEC_GetRevision() { return "220783"; }

// Returns null for sizes that aren't positive or when memory runs out. The caller owns the
// instance and gives it back with QZJPEG_DEC_Close().
JpegDecoder* QZJPEG_DEC_Open(const JpegDecOpenParams* params) {
    if (!params || params->maxWidth <= 0 || params->maxHeight <= 0) {
        kDecoderConsole.error(0, "input maxwidth or maxheight is error. nWidth:%d,nHeight:%d.\n",
                              params ? params->maxWidth : 0, params ? params->maxHeight : 0);
        return nullptr;
    }
    auto* const decoder = new (std::nothrow) JpegDecoder(params->maxWidth, params->maxHeight);
    if (!decoder) kDecoderConsole.error(0, "not enough memory\n");
    return decoder;
}

// Checks the pointers for both public functions and turns a failed allocation into an error code,
// so that std::bad_alloc doesn't reach the caller.
static int decode(JpegDecoder* decoder, const JpegDecInput* input, JpegDecPicture* picture,
                  bool headersOnly) {
    if (!decoder || !picture) return JpegDecError::NoRoom;
    if (!input || !input->data) return JpegDecError::NoPicture;
    try {
        return decoder->decode(*input, *picture, headersOnly);
    } catch (const std::bad_alloc&) {
        return kDecoderConsole.error(JpegDecError::NoRoom, "not enough memory\n");
    }
}

int QZJPEG_DEC_Decode(JpegDecoder* decoder, const JpegDecInput* input, JpegDecPicture* picture) {
    return decode(decoder, input, picture, false);
}

int QZJPEG_DEC_ReadHeader(JpegDecoder* decoder, const JpegDecInput* input, JpegDecPicture* picture) {
    return decode(decoder, input, picture, true);
}

// Null is allowed, as delete does nothing then.
void QZJPEG_DEC_Close(JpegDecoder* decoder) { delete decoder; }

}  // namespace codecs
