/*
 * Sorts each packet by its payload type to the maker of pictures or that of sound, which call back
 * with the frames. Both makers exist only once SetParam has set a codec that they know, so the
 * codec has to be set before the packets come; until then packets are answered with BadArgument.
 * The payload types and other options are read from options_ anew for each packet, so that they
 * may change between packets. A reset forgets packets and unfinished data but keeps options and
 * codecs.
 */
#include "streamparser/Src/StreamAnalzyer/RTP/RTPStream.h"

#include <algorithm>
#include <iterator>

namespace Quzon::StreamParser {

namespace {

struct Option {
    std::string_view name;
    int SP_RTP_PARAM::*value;
};
constexpr Option kOptions[] = {
    {"rtp_payload_type", &SP_RTP_PARAM::payloadType},
    {"rtp_encode_type", &SP_RTP_PARAM::encodeType},
    {"rtp_audio_payload_type", &SP_RTP_PARAM::audioPayloadType},
    {"rtp_audio_encode_type", &SP_RTP_PARAM::audioEncodeType},
    {"rtp_audio_sample", &SP_RTP_PARAM::audioSampleRate},
    {"rtp_audio_channels", &SP_RTP_PARAM::audioChannels},
    {"rtp_channel_count", &SP_RTP_PARAM::channelCount},
    {"rtp_channel_id", &SP_RTP_PARAM::channelId},
    {"rtp_discard_flag", &SP_RTP_PARAM::discardFlag},
    {"rtp_deinter_lace", &SP_RTP_PARAM::deinterlace},
    {"rtp_frame_rate", &SP_RTP_PARAM::frameRate},
};

}  // namespace

bool CRTPStream::GetParam(std::string_view name, std::int64_t& value) const {
    const auto option = std::ranges::find(kOptions, name, &Option::name);
    // A name that isn't in the table leaves the value as the caller set it, and the answer is true
    // all the same.
    if (option != std::end(kOptions)) value = options_.*option->value;
    return true;
}

bool CRTPStream::SetParam(std::string_view name, std::int64_t value) {
    const auto option = std::ranges::find(kOptions, name, &Option::name);
    if (option == std::end(kOptions)) return true;
    const bool isFlag = option->value == &SP_RTP_PARAM::discardFlag;
    const int set = options_.*option->value = isFlag ? value != 0 : static_cast<int>(value);
    // Even the same codec set again makes a new object, and what the old one had gathered is lost.
    // A codec that isn't known leaves none.
    if (option->value == &SP_RTP_PARAM::encodeType)
        pictures_ = CRtpPictures::Knows(set) ? std::make_unique<CRtpPictures>(set) : nullptr;
    if (option->value == &SP_RTP_PARAM::audioEncodeType)
        sound_ = CRtpSound::Knows(set) ? std::make_unique<CRtpSound>(set) : nullptr;
    return true;
}

void CRTPStream::Reset() {
    pictureMemory_.Reset();
    soundMemory_.Reset();
    if (pictures_) pictures_->Reset();
    if (sound_) sound_->Reset();
}

int CRTPStream::ParseData(CLogicData& input, IFrameCallBack& callback) {
    const auto packet = ReadRtpPacket(input.All());
    input.Clear();  // its bytes hold until the next one
    if (!packet) return ParserResult::BadArgument;
    // 0 is a type of sound.
    if (packet->payloadType != 0 && packet->payloadType == options_.payloadType) {
        if (!pictures_) return ParserResult::BadArgument;
        // A repeated packet is answered with Ok but must not get to Add: its old sequence number
        // would look like a gap there and mark the picture as damaged.
        if (!pictureMemory_.Knows(*packet)) pictures_->Add(*packet, options_, callback);
        return ParserResult::Ok;
    }
    if (packet->payloadType != options_.audioPayloadType || !sound_) return ParserResult::BadArgument;
    if (!soundMemory_.Knows(*packet)) sound_->Add(*packet, options_, callback);
    return ParserResult::Ok;
}

}  // namespace Quzon::StreamParser
