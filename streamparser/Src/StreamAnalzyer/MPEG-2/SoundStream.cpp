/*
 * Collects the payload of a PES packet and cuts it into sound for the callback once it is whole,
 * the next one begins or the stream ends. AAC and MPEG audio are followed from header to header,
 * and what goes out is a run of whole frames; other codecs go out as the packet brought them.
 * EndPacket does the cutting and lets payload_ and trail_ go forward together, so that the offsets
 * of both stay in step.
 */
#include "streamparser/Src/StreamAnalzyer/MPEG-2/SoundStream.h"

#include <algorithm>
#include <utility>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/ESParse/AudioFrame.h"

namespace Quzon::StreamParser {

namespace {

// A frame of sound that tells its own length.
struct SoundFrame {
    int encodeType = 0;
    std::size_t length = 0;
    double seconds = 0;
};

std::optional<SoundFrame> ReadFrame(Bytes data) {
    constexpr int kLayer3 = 1;
    if (IsAdtsHeader(data)) {
        // The index of the sample rate is in four bits: 0x50 gives 4, which is 44'100 Hz, and 1024
        // samples then last about 23 ms.
        const int rate = AacSampleRate(data[2] >> 2 & 15);
        return SoundFrame{AudioCodec::AAC, AdtsFrameLength(data), 1024.0 / rate};
    }
    const auto header = ReadMpegAudioHeader(data);
    // A length of 0 would keep the callers' loops from moving on.
    if (!header || header->length == 0) return std::nullopt;
    return SoundFrame{(data[1] >> 1 & 3) == kLayer3 ? AudioCodec::MP3 : AudioCodec::MP2, header->length,
                      static_cast<double>(header->samples) / header->sampleRate};
}

// Where each frame leads to the next one, that is no chance.
int FindCodec(Bytes data) {
    for (std::size_t at = 0; at + kAdtsHeaderSize <= data.size(); ++at) {
        const auto frame = ReadFrame(data.subspan(at));
        if (!frame || at + frame->length > data.size()) continue;
        const Bytes rest = data.subspan(at + frame->length);
        const auto next = ReadFrame(rest);
        // A frame with too little behind it for another header counts if it stands at the very
        // start. Elsewhere a second one of the same codec must follow directly.
        if (rest.size() < kAdtsHeaderSize ? at == 0 : next && next->encodeType == frame->encodeType)
            return frame->encodeType;
    }
    return 0;
}

bool HasFrames(int encodeType) {
    return encodeType == AudioCodec::AAC || encodeType == AudioCodec::MP2 || encodeType == AudioCodec::MP3;
}

int UsualRate(int encodeType) {
    constexpr int kTelephone[] = {AudioCodec::G729, AudioCodec::G711a, AudioCodec::G711uOther,
                                  AudioCodec::G723_1};
    return std::ranges::count(kTelephone, encodeType) > 0 ? 8000 : 16000;
}

}  // namespace

void CSoundStream::SetCodec(int encodeType) {
    if (encodeType == encodeType_) return;
    // Before the change, so that what was collected goes out under its old codec. From 0 nothing
    // ends, and the open packet gets the codec now named.
    if (encodeType_ != 0) End();
    encodeType_ = encodeType;
}

void CSoundStream::Add(const StreamPacket& packet) {
    if (packet.begins) {
        // Ends a packet that didn't tell its length or lost its end. What is left in payload_
        // afterwards is a frame not yet whole, which carried_ counts.
        EndPacket();
        isOpen_ = true;
        carried_ = payload_.Size();
        missing_ = packet.pesLength;
    }
    if (!isOpen_ || !Append(packet)) return;
    // Worked out before the subtraction: of 300 bytes told, 184 leave 116 missing, and the next
    // 116 make it whole. With 0 told it stays open until another begins.
    const bool isWhole = missing_ > 0 && missing_ <= packet.payload.size();
    missing_ -= std::min(missing_, packet.payload.size());
    if (isWhole) EndPacket();
}

void CSoundStream::EndPacket() {
    if (!std::exchange(isOpen_, false)) return;
    const Bytes data = payload_.All();
    // The codec found is kept for later packets. While none is found, the payload is dropped
    // below.
    if (encodeType_ == 0) encodeType_ = FindCodec(data);
    std::size_t at = 0;
    if (HasFrames(encodeType_)) {
        // Damage between two frames ends a run of them.
        std::size_t run = 0;
        double seconds = 0;
        while (data.size() - at >= kAdtsHeaderSize) {
            // The run has passed the carried bytes: with 100 carried and a first frame of 400,
            // that frame goes out alone, and a new run starts at 400 with the time of this packet.
            if (run < carried_ && at >= carried_) {
                HandOut(run, at - run, seconds);
                run = at;
                seconds = 0;
            }
            const auto frame = ReadFrame(data.subspan(at));
            if (frame && IsSameKind(frame->encodeType)) {
                // Not whole yet: it stays in payload_ and is carried into the next packet.
                if (frame->length > data.size() - at) break;
                at += frame->length;
                seconds += frame->seconds;
                continue;
            }
            // No frame here. The run before it goes out, and the search moves on by one byte.
            HandOut(run, at - run, seconds);
            run = ++at;
            seconds = 0;
        }
        HandOut(run, at - run, seconds);
    } else {
        if (encodeType_ != 0) HandOut(0, data.size(), 0);
        at = data.size();
    }
    payload_.Consume(at);
    trail_.ForgetBefore(payload_.Offset(0));
}

// Maps name all MPEG audio alike.
bool CSoundStream::IsSameKind(int encodeType) const {
    return (encodeType == AudioCodec::AAC) == (encodeType_ == AudioCodec::AAC);
}

void CSoundStream::HandOut(std::size_t at, std::size_t length, double seconds) {
    // Lets EndPacket hand out its runs without asking whether there is something in them.
    if (length == 0) return;
    SP_FRAME_INFO frame;
    frame.type = FrameType::Audio;
    frame.encodeType = encodeType_;
    frame.channels = 1;
    frame.bitsPerSample = 16;
    frame.sampleRate = UsualRate(encodeType_);
    // Sets the payload pointer that the next line reads, so it must come first.
    Describe(frame, payload_.Offset(at), payload_.Offset(at + length));
    const Bytes sound(frame.payload, length);
    if (encodeType_ == AudioCodec::AAC) {
        ParseAdtsHeader(sound, frame);
    } else if (const auto header = HasFrames(encodeType_) ? ReadMpegAudioHeader(sound) : std::nullopt) {
        // The map may say MP2 where the sound is MP3; the header has the last word.
        frame.encodeType = ReadFrame(sound)->encodeType;
        frame.sampleRate = header->sampleRate;
        frame.channels = header->channels;
        frame.audioBitRate = header->bitRate;
    }
    // Sound without frames of its own comes with 0 seconds, and its length in bytes then gives the
    // duration.
    SetInterval(seconds > 0 ? seconds : AudioFrameDurationMs(frame) / 1000);
    callback_.OnFrame(frame);
}

void CSoundStream::End() {
    EndPacket();
    // Drops a frame that was begun and not finished. The codec stays known.
    Reset();
}

void CSoundStream::Reset() {
    CElementaryStream::Reset();
    carried_ = missing_ = 0;
    isOpen_ = false;
}

}  // namespace Quzon::StreamParser
