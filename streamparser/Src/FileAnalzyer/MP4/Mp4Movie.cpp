/*
 * Turns the boxes inside "moov" into tracks ready for playing. ReadMp4Movie goes through the
 * boxes, lets ReadTrack gather what one "trak" tells, and keeps one track of pictures and a
 * limited number with sound. Once the pictures stand in front, PlaceSound shifts the sound against
 * them. The sample tables aren't copied: tracks refer to the bytes passed in, which have to
 * outlive them.
 */
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Movie.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/FileAnalzyer/MP4/Mp4Box.h"
#include "streamparser/Src/StreamAnalzyer/FrameHelper.h"

namespace Quzon::StreamParser {

namespace {

using Infra::ByteReader;

// Times have 64 bits in version 1 of a box.
std::uint64_t ReadTime(ByteReader& reader, int version) {
    return version == 1 ? reader.be<std::uint64_t>() : reader.be<std::uint32_t>();
}
int ReadVersion(ByteReader& reader) {
    const int version = reader.u8();
    reader.skip(3);
    return version;
}

// "mvhd" and "mdhd" begin alike.
struct MediaHeader {
    std::uint64_t created = 0;
    std::uint32_t timeScale = 0;
    std::uint64_t duration = 0;

    explicit MediaHeader(Bytes box) {
        ByteReader reader(box);
        const int version = ReadVersion(reader);
        created = ReadTime(reader, version);
        // The time of the last change is read just to get past it, since its width depends on the
        // version.
        ReadTime(reader, version);
        timeScale = reader.be<std::uint32_t>();
        duration = ReadTime(reader, version);
    }
};

int ReadRotation(Bytes header) {
    ByteReader reader(header);
    const int version = ReadVersion(reader);
    // Two times, the track's number, a reserved field and the duration: 5 * 4 = 20 bytes, or 8 + 8
    // + 4 + 4 + 8 = 32 in version 1.
    reader.skip(version == 1 ? 32 : 20);
    reader.skip(16);
    const auto next = [&reader] { return static_cast<std::int32_t>(reader.be<std::uint32_t>()); };
    const int a = next(), b = next();
    reader.skip(4);
    const int c = next(), d = next();
    // Signs alone decide, so the scale of the matrix doesn't matter: a = d = 0 with b above and c
    // below 0 is one quarter turn, the reverse is three. Mirrored pictures and slanted angles give
    // 0.
    if (a == 0 && d == 0) return b > 0 && c < 0 ? 1 : b < 0 && c > 0 ? 3 : 0;
    return a < 0 && d < 0 && b == 0 && c == 0 ? 2 : 0;
}

struct Start {
    std::uint64_t delay = 0;  // in units of the movie: edits that show nothing
    std::uint64_t from = 0;   // in those of the track: what the first one that does begins with
};
// Adds up the empty edits at the front and stops at the first that shows something; later edits
// have no effect. Empty ones of 300 and 200, then one from 1024, give a delay of 500 and a start
// at 1024.
Start ReadStart(Bytes edits) {
    ByteReader reader(FindBox(edits, "elst"));
    const int version = ReadVersion(reader);
    Start start;
    for (std::uint32_t count = reader.be<std::uint32_t>(); count > 0 && reader.ok(); --count) {
        const std::uint64_t length = ReadTime(reader, version), from = ReadTime(reader, version);
        reader.skip(4);
        if (!reader.ok()) break;
        // All ones, in the width of the version, mark an empty edit.
        if (from != (version == 1 ? UINT64_MAX : UINT32_MAX)) {
            start.from = from;
            break;
        }
        start.delay += length;
    }
    return start;
}

int TypeOf(Bytes handler) {
    if (handler.size() < 12) return FrameType::None;
    const std::string_view name(reinterpret_cast<const char*>(&handler[8]), 4);
    return name == "vide" ? FrameType::Video : name == "soun" ? FrameType::Audio : FrameType::None;
}

// Where a file keeps each sample of the sound by itself, they are handed out together.
void JoinSamples(Mp4Track& track) {
    constexpr std::uint32_t kMostBytes = 4096;
    ByteReader lengths(FindBox(track.tables, "stsz"));
    lengths.skip(4);
    const std::uint32_t length = lengths.be<std::uint32_t>();
    const bool isSingle = length > 0 && CMp4Runs(FindBox(track.tables, "stts")).Value() == 1;
    // Samples without a common length and a duration of 1 stay frames of their own, even if the
    // entry told of blocks. Single samples of 2 bytes become {2, 1}, and 4096 / 2 = 2048 of them
    // go together.
    if (!isSingle || track.block.bytes == 0) track.block = {isSingle ? length : 0, 1};
    if (isSingle && track.block.samples == 1)
        track.block.together = std::max(kMostBytes / track.block.bytes, 1u);
}

constexpr std::size_t kMostOthers = 1000;  // real files have one or two formats

Mp4Track ReadTrack(Bytes box, std::uint32_t movieScale) {
    Mp4Track track;
    const Bytes media = FindBox(box, "mdia");
    // Has to be known before the entries are read, as ReadMp4SampleEntry chooses by it.
    track.type = TypeOf(FindBox(media, "hdlr"));
    track.timeScale = MediaHeader(FindBox(media, "mdhd")).timeScale;
    track.rotation = ReadRotation(FindBox(box, "tkhd"));
    const Start start = ReadStart(FindBox(box, "edts"));
    // The cap keeps the product within 64 bits. A delay of 1800 at 600 units a second gives 3000
    // ms.
    if (movieScale > 0)
        track.delay =
            static_cast<std::int64_t>(std::min<std::uint64_t>(start.delay, UINT32_MAX)) * 1000 / movieScale;
    track.from = start.from;
    track.tables = FindBox(FindBox(media, "minf"), "stbl");

    Bytes entries = FindBox(track.tables, "stsd");
    // Version, flags and count take 8 bytes. The count isn't consulted: entries are taken for as
    // long as boxes can be read.
    entries = entries.subspan(std::min<std::size_t>(entries.size(), 8));
    Mp4Box entry;
    if (TakeBox(entries, entry)) ReadMp4SampleEntry(entry.name, entry.content, track);
    while (track.type == FrameType::Video && track.others.size() < kMostOthers && TakeBox(entries, entry)) {
        Mp4Track other;
        other.type = track.type;
        ReadMp4SampleEntry(entry.name, entry.content, other);
        track.others.push_back(std::move(other));
    }
    if (track.type == FrameType::Audio) JoinSamples(track);
    return track;
}

// Pictures are shown from the first one in the file on, whether or not an edit list begins with it: a cut
// leaves the group in which it lies. Sound keeps its place beside them.
void PlaceSound(std::vector<Mp4Track>& tracks) {
    constexpr double kUnheard = 40;  // ms: encoders are late by less
    if (tracks.empty() || tracks[0].type != FrameType::Video) return;
    const auto milliseconds = [](const Mp4Track& track, double units) {
        return track.timeScale > 0 ? units * 1000 / track.timeScale : 0;
    };
    const CMp4Samples pictures(tracks[0].tables, tracks[0].block, INT64_MAX);
    // What the edit list would cut from the pictures but is shown all the same. With 15000 units
    // cut at 30000 a second that is 500 ms, so sound that begins at 0 comes 500 ms later. Sound
    // that is cut more than the pictures gets a negative shift.
    const double hidden = milliseconds(
        tracks[0], static_cast<double>(tracks[0].from) - static_cast<double>(pictures.FirstDisplay()));
    for (Mp4Track& track : tracks) {
        const double later = hidden - milliseconds(track, static_cast<double>(track.from));
        if (track.type == FrameType::Audio && std::abs(later) >= kUnheard)
            track.delay += std::llround(std::clamp(later, -1e9, 1e9));
    }
}

}  // namespace

std::uint64_t Mp4Track::Milliseconds(std::uint64_t units) const {
    constexpr std::uint64_t kMost = INT64_MAX / 2;  // damaged tables tell any time
    // Whole seconds and the remainder are converted apart, so that large times don't overflow when
    // multiplied: 225000 units at 90000 a second give 2000 + 500 ms. Half the range leaves room to
    // add the delay, and a sum below 0 becomes 0.
    const std::uint64_t passed =
        timeScale > 0 ? units / timeScale * 1000 + units % timeScale * 1000 / timeScale : 0;
    return static_cast<std::uint64_t>(
        std::max<std::int64_t>(delay + static_cast<std::int64_t>(std::min(passed, kMost)), 0));
}

Mp4Movie ReadMp4Movie(Bytes boxes) {
    Mp4Movie movie;
    // Looked up ahead of the loop, because the tracks need its time scale wherever it stands among
    // them.
    const MediaHeader header(FindBox(boxes, "mvhd"));
    movie.created = header.created;
    if (header.timeScale > 0) movie.duration = header.duration * 1000 / header.timeScale;
    std::uint16_t sounds = 0, pictures = 0;
    for (Mp4Box box; TakeBox(boxes, box);) {
        if (box.name != "trak") continue;
        Mp4Track track = ReadTrack(box.content, header.timeScale);
        const bool isSound = track.type == FrameType::Audio;
        if (track.type == FrameType::None || (isSound ? sounds == kMostSoundTracks : pictures == 1)) continue;
        if (isSound) track.channelIndex = sounds;
        ++(isSound ? sounds : pictures);
        movie.tracks.push_back(std::move(track));
    }
    // The number of sound tracks is known only now that the loop is done.
    for (Mp4Track& track : movie.tracks) track.channelCount = track.type == FrameType::Audio ? sounds : 0;
    // Being stable, the sort leaves sound tracks in the order of their channelIndex. PlaceSound
    // relies on the pictures being at index 0.
    std::ranges::stable_sort(movie.tracks, {}, &Mp4Track::type);
    PlaceSound(movie.tracks);
    return movie;
}

}  // namespace Quzon::StreamParser
