/*
 * Walks a growing input from tag to tag and turns each picture or sound tag that can be decoded
 * into one frame record for the callback. Script and header tags yield no frame: they leave a
 * rate, parameter sets or a sound configuration behind, which later tags are completed with. So
 * tags must be read in stream order. Payloads lie in the input where the tag's bytes can be used
 * as they are, otherwise in buffers_ until the next ParseData.
 */
#include "streamparser/Src/StreamAnalzyer/FLV/FlvStream.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <string_view>
#include <utility>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ESParse/StreamHeaders.h"
#include "streamparser/Src/Tools/ParserLog.h"

namespace Quzon::StreamParser {

namespace {

constexpr const char* kSource = ".\\Src\\StreamAnalzyer\\FLV\\FlvStream";

// Writers round the rates that television has.
VideoFormat FormatOfRate(double rate) {
    // Whole rates are tried first, since below 5 both forms can fit. 29.97 is 0.03 away from 30/1,
    // but 30 * 1000 / 1001 = 29.97003 fits and gives 30000/1001. A rate such as 12.5 fits neither
    // and becomes 12500/1000.
    constexpr double kRounded = 0.005, kHighest = 1000;
    // Written as a negation so that NaN is refused along with zero, negative and huge rates.
    if (!(rate > 0 && rate <= kHighest)) return {};
    for (const std::uint64_t per : {1000, 1001}) {
        const double whole = std::round(rate * static_cast<double>(per) / 1000);
        // Without whole > 0 a rate of 0.002 would count as a rounded 0.
        if (whole > 0 && std::abs(whole * 1000 / static_cast<double>(per) - rate) < kRounded)
            return {.rate = static_cast<std::uint64_t>(whole) * 1000, .per = per};
    }
    return {.rate = static_cast<std::uint64_t>(std::llround(rate * 1000)), .per = 1000};
}

// A damaged picture or sound still goes out, with its raw tag data as payload. The status is set
// even for a script, because ParseData takes its step from it.
void SetDamaged(const FlvTag& tag, Bytes data, SP_FRAME_INFO& frame) {
    frame.status = FrameStatus::Damaged;
    if (tag.type == FlvTagType::Script) return;
    frame.type = tag.type == FlvTagType::Picture ? FrameType::Video : FrameType::Audio;
    frame.payload = data.data();
    frame.payloadLength = static_cast<int>(data.size());
}

// The record only borrows the vector's bytes: when the header is replaced, it has to be put again.
void PutHeader(const std::vector<std::uint8_t>& header, SP_FRAME_INFO& frame) {
    frame.codecData = header.data();
    frame.codecDataLength = static_cast<int>(header.size());
}

}  // namespace

int CFlvStream::ParseData(CLogicData& input, IFrameCallBack& callback) {
    // The payloads of the last call were promised until now, so this must not happen any later.
    buffers_.Clear();
    std::size_t at = 0;
    // ReadFlvTag needs a whole head. The difference cannot wrap, as no step goes beyond the end of
    // the input.
    while (input.Size() - at > FlvTag::kHead) {
        const Bytes rest = input.All().subspan(at);
        const auto tag = ReadFlvTag(rest);
        const std::size_t end = tag ? FlvTag::kHead + tag->length : 0;
        // A plausible tag that is not all there waits for more input. Once the input has ended, it
        // is taken if its data is complete, otherwise the search goes on one byte further.
        if (tag && rest.size() < end + FlvTag::kEnd && !input.Ended()) break;
        if (!tag || rest.size() < end) {
            ++at;
            continue;
        }
        SP_FRAME_INFO frame;
        frame.streamType = StreamType::FLV;
        frame.timeStamp = tag->time;
        frame.frame = rest.data();
        frame.frameLength = static_cast<int>(std::min(end + FlvTag::kEnd, rest.size()));
        const Bytes data = rest.subspan(FlvTag::kHead, tag->length);
        // The last one may be cut off behind its data.
        if (rest.size() >= end + FlvTag::kEnd && Infra::getBe<std::uint32_t>(&rest[end]) != end)
            SetDamaged(*tag, data, frame);
        else
            ReadTag(*tag, data, frame);
        // Scripts, headers and undecodable bodies leave the payload empty and end here.
        if (frame.payloadLength > 0) {
            // Needs the payload pointer set, as the payload's position is worked out from it.
            input.SetFramePos(frame, at);
            callback.OnFrame(frame);
        }
        // Where the length is wrong, other tags may lie within.
        at += frame.status == FrameStatus::Damaged ? 1 : static_cast<std::size_t>(frame.frameLength);
    }
    // An unfinished tag stays in the input and is read again from its head at the next call.
    input.Consume(input.Ended() ? input.Size() : at);
    return ParserResult::Ok;
}

void CFlvStream::ReadTag(const FlvTag& tag, Bytes data, SP_FRAME_INFO& frame) {
    if (tag.type == FlvTagType::Script) ReadScript(data);
    if (tag.type == FlvTagType::Picture) ReadPicture(tag, data, frame);
    if (tag.type == FlvTagType::Sound) ReadSound(data, frame);
}

void CFlvStream::ReadScript(Bytes data) {
    // The name's length in two bytes, the name, then the type. The literal is split because \x09
    // would take the f as a further hex digit, and the 12 is needed as it contains zero bytes.
    constexpr std::string_view kName(
        "\0\x09"
        "framerate\0",
        12);  // and the type of a number
    const auto found = std::search(data.begin(), data.end(), kName.begin(), kName.end(),
                                   [](std::uint8_t a, char b) { return a == static_cast<std::uint8_t>(b); });
    Infra::ByteReader reader(data.subspan(static_cast<std::size_t>(found - data.begin())));
    reader.skip(kName.size());
    const double rate = std::bit_cast<double>(reader.be<std::uint64_t>());
    // A script without the name, or cut off behind it, leaves the earlier rate as it was.
    if (reader.ok()) script_ = FormatOfRate(rate);
}

void CFlvStream::ReadPicture(const FlvTag& tag, Bytes data, SP_FRAME_INFO& frame) {
    const FlvBody body = ReadFlvPicture(data);
    // Commands, unknown codecs and packets without a frame stop here, before they could pass for a
    // change of codec.
    if (body.data.empty()) return;
    // Parser, parameter sets and format belong to one codec and would mislead the next one.
    if (std::exchange(encodeType_, body.encodeType) != body.encodeType) {
        parser_ = CreateESParser(body.encodeType);
        pictureHeader_.clear();
        format_ = {};
    }
    if (body.isHeader) {
        pictureHeader_ = FlvHeader(body);
        SP_FRAME_INFO ignored;
        // The parser sees the parameter sets before the pictures that refer to them; what it fills
        // in describes no frame.
        if (parser_) parser_->ParseFrameInfo(pictureHeader_, ignored);
        return;
    }
    frame.type = FrameType::Video;
    frame.timeStamp = TimeOfDisplay(tag, body.composition);
    FillPayload(body, pictureHeader_, frame);
    // A body that proved damaged must not reach the pace, as it is not handed out.
    if (frame.payloadLength == 0) return;
    if (body.isKey && body.hasUnits) HoldHeaders(frame);
    Describe(body, frame);
    // Comes after Describe, which on key frames tells the pace its rate.
    pace_.Fill(frame, true);
}

// Pictures bring new ones, too, and those hold as well.
void CFlvStream::HoldHeaders(SP_FRAME_INFO& key) {
    CStreamHeaders own;
    own.Read(encodeType_, payloadOf(key));
    std::vector<std::uint8_t> all = own.All();
    // An incomplete set does not replace the held one, since later key frames may get that put in
    // front of them.
    if (!own.HasAllKinds() || all == pictureHeader_) return;
    pictureHeader_ = std::move(all);
    // FillPayload pointed the record at the bytes just replaced.
    PutHeader(pictureHeader_, key);
}

std::uint32_t CFlvStream::TimeOfDisplay(const FlvTag& tag, int composition) {
    constexpr int kLatest = 900'000;
    const bool isWrong = composition < 0 || composition > kLatest;
    if (isWrong && !std::exchange(isTimeWrong_, true))
        PARSER_LOG(
            kSource, Infra::LogLevel::Warn, "%s",
            composition < 0 ? "Negative cts, previous timestamps might be wrong.\n" : "Invalid timestamp\n");
    // A negative offset is still applied: unsigned addition wraps, so 1000 and -40 give 960. One
    // beyond 15 minutes is ignored. The warning comes once per analyser, whichever of the two is
    // met first.
    return composition > kLatest ? tag.time : tag.time + static_cast<std::uint32_t>(composition);
}

// Which pictures decode without others the container knows best.
void CFlvStream::Describe(const FlvBody& body, SP_FRAME_INFO& frame) {
    const Bytes picture = payloadOf(frame);
    // Set before parsing, so that the parser can overrule it.
    frame.interlace = ScanMode::Progressive;
    if (parser_) parser_->ParseFrameInfo(picture, frame);
    if (body.isKey)
        frame.subType = VideoSubType::Key;
    else if (frame.subType != VideoSubType::Bidirectional)
        frame.subType = VideoSubType::Predicted;
    frame.encodeType = body.encodeType;
    if (body.isKey) {
        // A key frame whose format cannot be read keeps that of the key frame before.
        if (const auto format = FindVideoFormat(body.encodeType, picture)) format_ = *format;
        // The rate in the pictures themselves goes before the one in the script.
        pace_.SetTold(format_.FrameRate() > 0 ? format_ : script_);
    }
    if (format_.width > 0) FillFormat(format_, frame);
}

void CFlvStream::ReadSound(Bytes data, SP_FRAME_INFO& frame) {
    constexpr int kRates[] = {5512, 11025, 22050, 44100};
    const FlvBody body = ReadFlvSound(data);
    if (body.data.empty()) return;
    if (body.isHeader) {
        soundHeader_ = FlvHeader(body);
        return;
    }
    frame.type = FrameType::Audio;
    frame.encodeType = body.encodeType;
    // The low four bits hold rate, sample size and channels: 0xAF gives index 3, so 44100 Hz, 16
    // bits and two channels.
    frame.sampleRate = kRates[data[0] >> 2 & 3];
    frame.bitsPerSample = data[0] & 2 ? 16 : 8;
    frame.channels = data[0] & 1 ? 2 : 1;
    // Counts tracks of sound, not the channels within one.
    frame.channelCount = 1;
    FillPayload(body, soundHeader_, frame);
    // The tag's two rate bits cannot express 8000 Hz, so its values are replaced.
    if (body.encodeType == AudioCodec::G711a || body.encodeType == AudioCodec::G711uOther) {
        frame.sampleRate = 8000;
        frame.bitsPerSample = 16;
        frame.channels = 1;
    }
    // Must follow FillPayload, which puts the ADTS header there when a configuration is known.
    if (body.encodeType == AudioCodec::AAC) ParseAdtsHeader(payloadOf(frame), frame);
    frame.number = ++sounds_;
}

void CFlvStream::FillPayload(const FlvBody& body, const std::vector<std::uint8_t>& header,
                             SP_FRAME_INFO& frame) {
    std::vector<std::uint8_t> own;
    Bytes payload = FlvPayload(body, header, own);
    // Moving the vector keeps its bytes where they are but makes them outlast this call; an empty
    // one means that the payload lies in the input.
    if (!own.empty()) payload = buffers_.Push(std::move(own));
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    PutHeader(header, frame);
}

}  // namespace Quzon::StreamParser
