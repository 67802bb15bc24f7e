/*
 * Splits a transport stream into packets and turns those of the chosen programme into frames. Add
 * sends a packet by its PID either to its track or to the tables, and a programme map read there
 * can change the tracks through Follow and ChooseTracks. The streams of the tracks call back into
 * OnFrame while they are fed or ended. OnFrame reads program_, current_ and callback_, so these
 * must be set before a track gets anything.
 */
#include "streamparser/Src/StreamAnalzyer/MPEG-2/TSStream.h"

#include <algorithm>
#include <utility>

#include "infra/Records/ParserRecord.h"
#include "streamparser/Src/StreamAnalzyer/FrameHelper.h"
#include "streamparser/Src/Tools/ParserLog.h"

namespace Quzon::StreamParser {

namespace {

constexpr const char* kSource = ".\\Src\\StreamAnalzyer\\MPEG-2\\TSStream";

struct Kind {
    int type = FrameType::None;
    int codec = 0;
};

Kind KindOf(int streamType) {
    switch (streamType) {
        case 0x02:
            return {FrameType::Video, VideoCodec::MPEG2};
        case 0x10:
            return {FrameType::Video, VideoCodec::MPEG4};
        case 0x1B:
        case 0x20:
            return {FrameType::Video, VideoCodec::H264High};
        case 0x21:
            return {FrameType::Video, VideoCodec::JPEG2000};
        case 0x24:
            return {FrameType::Video, VideoCodec::H265};
        case 0x03:
        case 0x04:
            return {FrameType::Audio, AudioCodec::MP2};
        case 0x0F:
            return {FrameType::Audio, AudioCodec::AAC};
        case 0x90:
            return {FrameType::Audio, AudioCodec::G711a};
        case 0x91:
            return {FrameType::Audio, AudioCodec::G711uOther};
        case 0x92:
            return {FrameType::Audio, AudioCodec::G722_1};
        default:
            return {};
    }
}

}  // namespace

int CTSStream::ParseData(CLogicData& input, IFrameCallBack& callback) {
    callback_ = &callback;
    // Tables can travel with the payload, so the size told to the tracks has room for 64 * 188 =
    // 12032 bytes more than the input.
    inputSize_ = input.Size() + CTSTables::kMost;
    left_.clear();
    buffers_.Clear();
    for (StreamTrack& track : tracks_) track.stream->BeginInput(inputSize_);
    std::size_t at = 0;
    const PacketInput data(input);
    for (TSPacket packet; NextTSPacket(data, at, packet);) Add(packet);
    // What lies behind the last whole packet stays in the input for the next call.
    input.Consume(at);
    return ParserResult::Ok;
}

int CTSStream::FlushRemainder(CLogicData& input, IFrameCallBack& callback) {
    const int result = ParseData(input, callback);
    for (StreamTrack& track : tracks_) End(track);
    return result;
}

// The programme and its tracks stay, so play goes on without new tables, but pictures wait for a
// key frame again.
void CTSStream::Reset() {
    for (StreamTrack& track : tracks_) track.stream->Reset();
    hasKey_ = false;
    tables_.Clear();
}

void CTSStream::BeginAs(const CTSStream& ahead) {
    tables_ = ahead.tables_;
    // Clear moves the copied packets from kept_ to newest_: key frames can still get them, but no
    // packet of this input takes them along.
    tables_.Clear();
    program_ = ahead.program_;
    if (program_) ChooseTracks();
}

void CTSStream::Add(const TSPacket& packet) {
    if (packet.payload.empty()) return;
    const auto track = std::ranges::find(tracks_, packet.pid, &StreamTrack::id);
    if (track != tracks_.end()) return AddPayload(*track, packet);
    if (!tables_.Add(packet)) return;
    if (const auto program = ReadTSProgram(SectionOf(packet))) Follow(*program);
}

void CTSStream::AddPayload(StreamTrack& track, const TSPacket& packet) {
    PesHeader header;
    StreamPacket part;
    if (!ReadPayload(packet, header, part)) return;
    // ChooseTracks puts the pictures in front, so the tables go with them, or with the first sound
    // where there are none.
    const bool takesTables = packet.begins && &track == tracks_.data();
    if (takesTables) tables_.GoWith(part);
    current_ = &track;
    track.stream->Add(part);
    // Not sooner: `part` may lead into the kept packets, and frames that Add finishes still get
    // the earlier tables from Newest.
    if (takesTables) tables_.Clear();
}

// The first programme with pictures stays as long as it is listed: behind it another recording can follow.
// One with sound alone stays only until there are pictures.
void CTSStream::Follow(const TSProgram& program) {
    const auto has = [](const TSProgram& of, int type) {
        return std::ranges::any_of(of.streams,
                                   [=](auto& stream) { return KindOf(stream.type).type == type; });
    };
    const bool isSame = program_ && program_->number == program.number;
    if (!isSame) {
        const bool isListed = program_ && tables_.Lists(program_->number);
        if (isListed && (has(*program_, FrameType::Video) || !has(program, FrameType::Video))) return;
        if (!has(program, FrameType::Video) && !has(program, FrameType::Audio)) return;
    }
    // Maps come again and again. One with the same PIDs and types just brings program_ up to date
    // and leaves the tracks alone.
    const bool isNew = !isSame || program_->streams != program.streams;
    program_ = program;
    if (isNew) ChooseTracks();
}

void CTSStream::ChooseTracks() {
    std::vector<StreamTrack> chosen;
    int sounds = 0;
    for (const auto& [pid, type] : program_->streams) {
        const Kind kind = KindOf(type);
        if (kind.type == FrameType::None)
            PARSER_LOG(kSource, Infra::LogLevel::Warn, "Ts StreamType %d is invailed\n", type);
        const bool isVideo = kind.type == FrameType::Video;
        // One video stream is chosen, the first. As it goes to the front of the list, a look there
        // is enough.
        const bool isChosen = isVideo ? chosen.empty() || !chosen.front().isVideo
                                      : kind.type == FrameType::Audio && sounds < kMostSoundTracks;
        if (!isChosen) continue;
        StreamTrack track = TakeTrack(pid, isVideo);
        // A video stream whose codec changes ends within SetCodec, and its last frame reaches
        // OnFrame, so current_ is set first.
        current_ = &track;
        track.stream->SetCodec(kind.codec);
        if (!isVideo) track.channel = sounds++;
        chosen.insert(isVideo ? chosen.begin() : chosen.end(), std::move(track));
    }
    // TakeTrack has removed the tracks that go on, so those still here have no place in the new
    // choice.
    for (StreamTrack& track : tracks_) End(track);
    std::ranges::move(tracks_, std::back_inserter(left_));
    tracks_ = std::move(chosen);
}

// The one that plays already, or a new one.
StreamTrack CTSStream::TakeTrack(int pid, bool isVideo) {
    const auto known = std::ranges::find(tracks_, pid, &StreamTrack::id);
    if (known != tracks_.end() && known->isVideo == isVideo) {
        StreamTrack track = std::move(*known);
        tracks_.erase(known);
        return track;
    }
    StreamTrack track = CreateTrack(pid, isVideo, *this, bytes_);
    // ParseData told the size just to the tracks that were there when it began.
    track.stream->BeginInput(inputSize_);
    track.stream->SetUsualRate(usualRate_);
    return track;
}

void CTSStream::End(StreamTrack& track) {
    current_ = &track;
    track.stream->End();
}

int CTSStream::OnFrame(SP_FRAME_INFO& frame) {
    const bool isPicture = frame.type == FrameType::Video;
    hasKey_ = hasKey_ || isKeyFrame(frame);
    // Pictures before the first key frame are dropped, while sound passes.
    if (isPicture && !hasKey_) return ParserResult::Ok;
    frame.streamType = StreamType::TS;
    frame.time = program_->time.value_or(SP_TIME{});
    frame.programNumber = program_->number;
    frame.programCount = static_cast<int>(tables_.ProgramCount());
    frame.streamCount = 1;
    if (isKeyFrame(frame)) TellTables(buffers_, tables_.Newest(), frame);
    if (!isPicture) {
        frame.number = ++sounds_;
        TellChannel(tracks_, *current_, frame);
        frame.streamCount = frame.channelCount;
    }
    return callback_->OnFrame(frame);
}

}  // namespace Quzon::StreamParser
