/*
 * Collects samples in compact tables as they come and turns these into the nested boxes of a
 * "trak" at the end. AddSample notes position, length, key number, the step in decoding time and
 * the shift from decoding to display; Write derives durations, edits and sample tables from them
 * and leaves the track unchanged. Boxes close in reverse order of declaration, so inner blocks
 * separate neighbours, while a Box outside them encloses what follows.
 */
#include "streampackage/Src/mp4packet/Mp4Track.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>

#include "streampackage/Src/mp4packet/Mp4Times.h"

namespace Quzon::StreamPackage {

namespace {

constexpr std::uint32_t kOne = 0x10000;

}  // namespace

void CMp4Track::AddTo(std::vector<Run>& runs, std::int64_t value) {
    // Negative shifts keep their bit pattern. The values 40, 40, 40, 80 become the runs {3, 40}
    // and {1, 80}.
    const auto stored = static_cast<std::uint32_t>(value);
    if (runs.empty() || runs.back().value != stored) runs.push_back({0, stored});
    ++runs.back().count;
}

void CMp4Track::AddSample(std::int64_t position, std::uint32_t length, const SampleTime& time, bool isKey) {
    if (positions_.empty()) {
        start_ = time.decoding;
        // Pictures are counted from the beginning of the film. Sound is delayed up to its first
        // heard sample, which PutDelay turns into an edit.
        delay_ = format_.isVideo ? 0 : time.display + unheard_;
    } else {
        // A sample's duration is known when the next one comes, so the last is missing here and
        // PutSamples adds it. A decoding time that goes back gives 0 instead of wrapping.
        AddTo(durations_, std::clamp<std::int64_t>(time.decoding - last_.decoding, 0, UINT32_MAX));
    }
    positions_.push_back(position);
    lengths_.push_back(length);
    if (isKey) keys_.push_back(static_cast<std::uint32_t>(positions_.size()));
    // Pictures decoded at -40, 0 and 40 and shown at 0, 120 and 40 get the shifts 0, 80 and -40.
    AddTo(shifts_, time.display - (delay_ - unheard_) - (time.decoding - start_));
    if (format_.isVideo) shownUpTo_ = std::max(shownUpTo_, time.display + time.duration);
    last_ = time;
}

std::int64_t CMp4Track::Units(std::int64_t microseconds) const {
    // Rounded from the whole time and not from steps, so errors don't add up.
    return std::llround(static_cast<double>(microseconds) * format_.timeScale / 1e6);
}

std::int64_t CMp4Track::Duration() const { return Milliseconds(delay_ + Length() - unheard_); }

void CMp4Track::Write(BeWriter& out, std::int64_t created, bool isWide) const {
    const Box track(out, "trak");
    PutHeader(out, created);
    PutDelay(out);
    PutMedia(out, created, isWide);
}

void CMp4Track::PutHeader(BeWriter& out, std::int64_t created) const {
    constexpr std::uint32_t kPlayed = 15;
    const Mp4Times times{created, Duration()};
    const Box header(out, "tkhd", times.Version(), kPlayed);
    times.Put(out, {format_.id, 0});
    out.Zeros(12);  // neither layers nor groups of tracks
    out.Put16(format_.isVideo ? 0 : 0x100);
    out.Put16(0);
    // Where its right and its lower edge point to.
    constexpr std::array<std::array<std::uint32_t, 4>, 4> kTurns{
        {{kOne, 0, 0, kOne}, {0, kOne, 0 - kOne, 0}, {0 - kOne, 0, 0, 0 - kOne}, {0, 0 - kOne, kOne, 0}}};
    // The mask keeps the index in the table: -1 becomes 3, and 5 becomes 1.
    const auto& [a, b, c, d] = kTurns[static_cast<std::size_t>(format_.rotation & 3)];
    out.Put({a, b, 0u, c, d, 0u, 0u, 0u, 0x40000000u});
    out.Put({format_.width, format_.height});
}

// An edit that shows nothing, and one with all that is heard or shown.
void CMp4Track::PutDelay(BeWriter& out) const {
    const auto delay = static_cast<std::uint32_t>(Milliseconds(delay_));
    if (delay == 0 && unheard_ == 0) return;
    const Box edits(out, "edts");
    const Box list(out, "elst", 0);
    out.Put32(delay > 0 ? 2 : 1);
    // UINT32_MAX is -1 here, the mark of an edit without media. Edits have their length in ms but
    // their start in track units: an unheard_ of 1024 makes the second one skip the first 1024
    // units.
    if (delay > 0) out.Put({delay, UINT32_MAX, kOne});
    out.Put({static_cast<std::uint32_t>(Milliseconds(Length() - unheard_)),
             static_cast<std::uint32_t>(unheard_), kOne});
}

void CMp4Track::PutMedia(BeWriter& out, std::int64_t created, bool isWide) const {
    const Box media(out, "mdia");
    {
        // "und" in groups of five bits: 21 << 10 | 14 << 5 | 4.
        constexpr std::uint32_t kNoLanguage = 0x55C4;
        // In track units and with the unheard sample, unlike the ms in "tkhd".
        const Mp4Times times{created, Length()};
        const Box header(out, "mdhd", times.Version());
        times.Put(out, {format_.timeScale});
        out.Put16(kNoLanguage);
        out.Put16(0);
    }
    {
        const Box handler(out, "hdlr", 0);
        out.Put32(0);
        out.Name(format_.isVideo ? "vide" : "soun");
        out.Zeros(12);
        for (const char letter : std::string_view(format_.isVideo ? "VideoHandler" : "SoundHandler"))
            out.Put8(static_cast<std::uint8_t>(letter));
        out.Put8(0);
    }
    const Box information(out, "minf");
    {
        const Box header(out, format_.isVideo ? "vmhd" : "smhd", 0, format_.isVideo ? 1 : 0);
        out.Zeros(format_.isVideo ? 8 : 4);
    }
    {
        const Box data(out, "dinf");
        const Box references(out, "dref", 0);
        out.Put32(1);
        // Flag 1 says that the samples are in this same file, so no address follows.
        const Box thisFile(out, "url ", 0, 1);
    }
    PutSamples(out, isWide);
}

void CMp4Track::PutRuns(BeWriter& out, const std::vector<Run>& runs) {
    out.Put32(static_cast<std::uint32_t>(runs.size()));
    for (const Run& run : runs) out.Put({run.count, run.value});
}

void CMp4Track::PutSamples(BeWriter& out, bool isWide) const {
    const auto count = static_cast<std::uint32_t>(positions_.size());
    const Box samples(out, "stbl");
    {
        const Box formats(out, "stsd", 0);
        out.Put32(1);
        out.Add(entry_);
    }
    {
        const Box durations(out, "stts", 0);
        std::vector<Run> all = durations_;
        AddTo(all, LastDuration());
        PutRuns(out, all);
    }
    // Without shifts the box can be left out. Reading shifts_[0] is why the track mustn't be
    // empty.
    if (shifts_.size() > 1 || shifts_[0].value != 0) {
        const Box shifts(out, "ctts", 1);  // signed, so that the first picture is shown at once
        PutRuns(out, shifts_);
    }
    // Without this box every sample counts as a key, which suits sound.
    if (format_.isVideo) {
        const Box keys(out, "stss", 0);
        out.Put32(static_cast<std::uint32_t>(keys_.size()));
        for (const std::uint32_t number : keys_) out.Put32(number);
    }
    {
        const Box chunks(out, "stsc", 0);
        // From chunk 1 on there is one sample in a chunk, described by entry 1 of "stsd". The
        // positions below are therefore those of the samples.
        out.Put({1u, 1u, 1u, 1u});
    }
    {
        const Box lengths(out, "stsz", 0);
        // 0 says that the lengths differ and are listed one by one.
        out.Put({0u, count});
        for (const std::uint32_t length : lengths_) out.Put32(length);
    }
    const Box positions(out, isWide ? "co64" : "stco", 0);
    out.Put32(count);
    for (const std::int64_t position : positions_) {
        if (isWide)
            out.Put({static_cast<std::uint64_t>(position)});
        else
            out.Put32(static_cast<std::uint32_t>(position));
    }
}

}  // namespace Quzon::StreamPackage
