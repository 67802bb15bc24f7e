/*
 * Finds the frames of a plain sound file by going from header to header. Window supplies the
 * bytes, the derived classes read a header and name the codec, and SampleClock turns the samples
 * counted so far into time stamps. As long as frames follow each other, a readable header is
 * enough; at the start, and after a gap or a mismatch, the search goes byte by byte until a frame
 * is confirmed by what stands behind it.
 */
#include "streamparser/Src/FileAnalzyer/Sound/SoundFile.h"

#include <algorithm>
#include <array>
#include <functional>

#include "streamparser/Src/ESParse/AudioFrame.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kPiece = 1024 * 1024;

// A part of the file in memory that moves on with the reader.
class Window {
public:
    Window(IFileManipulate& file, std::int64_t start, std::int64_t end)
        : file_(file), position_(start), end_(std::min(end, file.GetLength())) {}

    // What lies at the reader's place: at least `wanted` bytes, unless the file ends or can't be read there.
    Bytes At(std::size_t wanted) {
        // The view handed out holds until the next call, as Fill moves the bytes within the
        // buffer.
        if (held_ - at_ < wanted) Fill();
        return Bytes(bytes_).subspan(at_, held_ - at_);
    }
    // The length must not exceed what At returned, or held_ - at_ would wrap around.
    void GoOn(std::size_t length) { at_ += length; }
    std::int64_t Position() const { return position_ + static_cast<std::int64_t>(at_); }
    std::int64_t Left() const { return end_ - Position(); }

    // Leaves out what can't be read. False when nothing is left.
    bool SkipHole(const std::function<bool()>& goesOn) {
        // The hole begins behind the bytes held, not at the reader's place. The few that are left
        // before it are dropped.
        const std::int64_t bad = Position() + static_cast<std::int64_t>(held_ - at_);
        const std::int64_t next = FindReadable(file_, bad, end_, goesOn);
        hasHole_ = true;
        at_ = held_ = 0;
        position_ = next;
        return next < end_ && file_.Seek(next, 0);
    }
    bool HasHole() const { return hasHole_; }

private:
    void Fill() {
        // The unread rest moves to the front, and position_ moves with it, so Position() stays the
        // same. The read then goes on from the file's own place, which is why FindFrames and
        // SkipHole seek first.
        std::copy(bytes_.begin() + static_cast<std::ptrdiff_t>(at_),
                  bytes_.begin() + static_cast<std::ptrdiff_t>(held_), bytes_.begin());
        position_ += static_cast<std::int64_t>(at_);
        held_ -= at_;
        at_ = 0;
        const std::int64_t room = std::min<std::int64_t>(static_cast<std::int64_t>(bytes_.size() - held_),
                                                         end_ - position_ - static_cast<std::int64_t>(held_));
        if (room <= 0) return;
        const std::int64_t read =
            file_.Read(std::span(bytes_).subspan(held_, static_cast<std::size_t>(room)));
        if (read <= 0) return;
        held_ += static_cast<std::size_t>(read);
    }

    IFileManipulate& file_;
    std::int64_t position_;
    const std::int64_t end_;
    std::vector<std::uint8_t> bytes_ = std::vector<std::uint8_t>(kPiece);
    std::size_t at_ = 0, held_ = 0;
    bool hasHole_ = false;
};

// Play time that stays exact where the sample rate changes.
class SampleClock {
public:
    std::uint32_t Now() const { return static_cast<std::uint32_t>(before_ + Passed()); }
    // Counting samples instead of adding up rounded times avoids drift: three frames of 1024 at
    // 48000 Hz give 64 ms, where three times 21 would give 63.
    void Add(int samples, int rate) {
        if (rate != rate_) {
            before_ += Passed();
            samples_ = 0;
            rate_ = rate;
        }
        samples_ += samples;
    }

private:
    std::int64_t Passed() const { return rate_ > 0 ? samples_ * 1000 / rate_ : 0; }

    std::int64_t before_ = 0, samples_ = 0;  // ms until the rate changed, samples since
    int rate_ = 0;
};

}  // namespace

std::int64_t CSoundFile::SkipTags(IFileManipulate&) const { return 0; }

bool CSoundFile::IsConfirmed(Bytes data, const Sound& sound, bool isLast) const {
    if (sound.length == 0) return false;
    // Another header has to stand right behind the frame. If there's no room for one, the frame
    // must end exactly where the file does.
    return sound.length + kHeader <= data.size() ? ReadHeader(data.subspan(sound.length)).length > 0
                                                 : isLast && sound.length == data.size();
}

int CSoundFile::FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) {
    constexpr std::size_t kLongest = 16 * 1024;  // of a frame
    if (start == 0) start = SkipTags(file);
    if (!file.Seek(start, 0)) return ParserResult::ShortRead;
    Window window(file, start, end);
    const std::int64_t whole = window.Left();
    SampleClock clock;
    int number = 0;
    bool inStep = false;
    while (!IsStopped() && window.Left() >= static_cast<std::int64_t>(kHeader)) {
        const Bytes data = window.At(kLongest);
        // More should be left, yet not even a header could be had: the file can't be read here.
        // Behind the hole the reader may land inside a frame, so it has to search again.
        if (data.size() < kHeader) {
            inStep = false;
            if (!window.SkipHole([this] { return !IsStopped(); })) break;
            continue;
        }
        const Sound sound = ReadHeader(data);
        // What is in memory reaches up to the end, so nothing further can complete a frame.
        const bool isLast = static_cast<std::int64_t>(data.size()) == window.Left();
        // Where a frame had to be looked for, sound may look like a header.
        if (!(inStep ? sound.length > 0 : IsConfirmed(data, sound, isLast))) {
            inStep = false;
            window.GoOn(1);
            continue;
        }
        inStep = true;
        if (sound.length > data.size()) {
            if (isLast) break;  // cut short
            // The frame runs into bytes that couldn't be had, so its beginning is given up. If
            // reading fails again, the next round meets the hole and leaves it out.
            window.GoOn(data.size());
            continue;
        }
        SP_FRAME_INFO frame;
        frame.type = FrameType::Audio;
        Describe(frame);
        frame.number = ++number;
        frame.timeStamp = clock.Now();
        frame.sampleRate = sound.sampleRate;
        frame.channels = sound.channels;
        frame.audioBitRate = sound.bitRate;
        frame.bitsPerSample = 16;
        // Points into the window's buffer, so it holds only until the next round.
        frame.frame = frame.payload = data.data();
        frame.frameLength = frame.payloadLength = static_cast<int>(sound.length);
        frame.framePosition = frame.payloadPosition = window.Position();
        // Comes after the stamp was taken, so that a frame bears the time at which it starts; the
        // first has 0.
        clock.Add(sound.samples, sound.sampleRate);
        OnFrame(frame);
        window.GoOn(sound.length);
        SetProgress(whole - window.Left(), whole);
    }
    SetPlayTime(clock.Now());
    // A hole is reported even if frames were found around it.
    if (window.HasHole()) return ParserResult::ShortRead;
    return number > 0 ? ParserResult::Ok : ParserResult::WrongFormat;
}

CSoundFile::Sound CAACFile::ReadHeader(Bytes data) const {
    if (!IsAdtsHeader(data)) return {};
    SP_FRAME_INFO frame;
    ParseAdtsHeader(data, frame);
    // The low two bits hold the number of blocks less one, with 1024 samples in each: a value of 1
    // means 2048 samples.
    const int blocks = (data[6] & 3) + 1;
    return {AdtsFrameLength(data), 1024 * blocks, frame.sampleRate, frame.channels, 0};
}

void CAACFile::Describe(SP_FRAME_INFO& frame) const {
    frame.encodeType = AudioCodec::AAC;
    frame.streamType = StreamType::AAC;
}

CSoundFile::Sound CMP3File::ReadHeader(Bytes data) const {
    // Without a header the length stays 0, which FindFrames takes as no frame here.
    const auto header = ReadMpegAudioHeader(data);
    if (!header) return {};
    return {header->length, header->samples, header->sampleRate, header->channels, header->bitRate};
}

// Tags may follow one another, so it goes on until something else stands there or reading fails.
// FindFrames seeks to the result, as the file's place is behind the last head read.
std::int64_t CMP3File::SkipTags(IFileManipulate& file) const {
    std::int64_t at = 0;
    std::array<std::uint8_t, 10> head;
    while (!IsStopped() && file.Seek(at, 0) && file.Read(head) == static_cast<std::int64_t>(head.size()) &&
           std::equal(head.begin(), head.begin() + 3, "ID3")) {
        std::int64_t length = 0;
        // The length has seven bits in each of four bytes: 0, 0, 2, 1 make 257. With the head of
        // 10 bytes the tag takes 267, and with a foot 277.
        for (std::size_t i = 6; i < head.size(); ++i) length = length << 7 | (head[i] & 0x7F);
        const bool hasFoot = head[5] & 0x10;
        at += static_cast<std::int64_t>(head.size()) * (hasFoot ? 2 : 1) + length;
    }
    return at;
}

void CMP3File::Describe(SP_FRAME_INFO& frame) const {
    frame.encodeType = AudioCodec::MP3;
    frame.streamType = StreamType::MP3;
}

}  // namespace Quzon::StreamParser
