#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>
#include <utility>

#include "infra/Records/BurstTime.h"
#include "infra/Records/FrameRecord.h"
#include "infra/Utils/PackedTime.h"

// How much time lies between two frames, by what their records tell.

// Time stamps count milliseconds in 16 bits.
constexpr int StampDifference(std::uint32_t stamp, std::uint32_t from) {
    return static_cast<std::int16_t>(static_cast<std::uint16_t>(stamp - from));
}

// How many milliseconds two neighbouring pictures of a container can lie apart. Beyond that another recording
// begins: packets are often joined to one stream, each with a clock of its own. 0 for the streams of
// recorders, which number and date their pictures.
constexpr int longestHoleIn(int streamType) {
    switch (streamType) {
        case StreamType::MP4:
        case StreamType::ASF:
        case StreamType::FLV:
        case StreamType::AVI:
            return 3'600'000;
        case StreamType::PS:
        case StreamType::TS:
        case StreamType::RTP:
        case StreamType::QZPS:
        case StreamType::HikPS:
            return 10'000;
        default:
            return 0;
    }
}

// Films tell times of their own, and no recorder's stream does: that numbers and dates its pictures.
constexpr bool isFilm(int streamType) { return longestHoleIn(streamType) > 0; }

// Pictures as they leave an encoder, without a container. Time stamps come from who reads them.
constexpr bool isBareVideo(int streamType) {
    return streamType == StreamType::H264 || streamType == StreamType::H265 ||
           streamType == StreamType::MPEG2 || streamType == StreamType::MPEG4;
}

// Whether the time stamps of pictures tell when they are shown, as those of films do. In a recorder's streams
// they tell when each came: where B pictures are among them, that is another order.
//
// AVI, ASF and bare streams tell by themselves when a picture is decoded. Who reads such a file counts the
// times anew, as pictures are shown, before anyone asks this. The stamps of a pushed AVI film stay as they
// were.
constexpr bool isStampedAsShown(int streamType) { return isBareVideo(streamType) || isFilm(streamType); }

// How much later the stamp of one frame is than that of another, in ms.
constexpr int StampDifference(const SP_FRAME_INFO& frame, const SP_FRAME_INFO& from) {
    const bool isWide = isFilm(frame.streamType) || std::max(frame.timeStamp, from.timeStamp) > UINT16_MAX;
    return isWide ? static_cast<std::int32_t>(frame.timeStamp - from.timeStamp)
                  : StampDifference(frame.timeStamp, from.timeStamp);
}

// In the calendar, whatever daylight saving does. Nothing where one of them has no date.
constexpr std::optional<std::int64_t> secondsBetween(const SP_TIME& from, const SP_TIME& to) {
    const auto isDate = [](const SP_TIME& time) {
        return time.year > 0 && time.month >= 1 && time.month <= 12 && time.day >= 1 && time.day <= 31;
    };
    if (!isDate(from) || !isDate(to)) return std::nullopt;
    return Quzon::Infra::toSeconds(to) - Quzon::Infra::toSeconds(from);
}

// How long after `last` this picture is shown, in ms. Time stamps tell it, and dates where 16 bits are too
// few. The rate counts only where stamps are missing, stand still or jump; then pictures that are missing by
// their numbers have had their time, too, as far as the dates agree.
//
// Less than 0 for a B picture that comes behind `last` and is shown before it. Sound can be asked about, too.
inline double shownAfter(const SP_FRAME_INFO& last, const SP_FRAME_INFO& picture) {
    const double interval = 1000 / frameRateOf(picture);
    const bool isB = picture.subType == VideoSubType::Bidirectional && picture.type == FrameType::Video;
    const double passed = StampDifference(picture, last);
    if (const int hole = longestHoleIn(picture.streamType))
        return (passed > 0 && passed <= hole) || (isB && passed < 0 && passed >= -hole) ? passed : interval;

    constexpr double kTurn = 65'536, kSecond = 1000;
    constexpr double kUndoubted = 2 * kSecond;  // dates are whole seconds, and some stand still for a group
    const auto dated = secondsBetween(last.time, picture.time);
    const double byDate = static_cast<double>(dated.value_or(0)) * kSecond;
    const double turns = std::round((byDate - passed) / kTurn);
    if (passed != 0 && turns > 0 && std::abs(passed + turns * kTurn - byDate) <= kUndoubted)
        return passed + turns * kTurn;
    if (passed > 0 && passed <= std::max({kUndoubted, 3 * interval, byDate + kSecond})) return passed;
    if (passed < 0 && isB && passed >= -kUndoubted) return passed;
    // Stamps that begin anew each second come with a date that is exact.
    const bool isExact = last.time.millisecond != 0 || picture.time.millisecond != 0;
    const double exact = byDate + picture.time.millisecond - last.time.millisecond;
    if (dated && isExact && exact > 0) return exact;
    const double counted = interval * std::max(static_cast<double>(picture.number) - last.number, 1.0);
    return dated ? std::max(std::min(counted, byDate + kSecond), interval) : counted;
}

inline double CBurstTime::Stand(double interval, bool isContainer) {
    constexpr double kLongest = 10'000;
    stands_ += interval;
    if (stands_ > kLongest) {
        ahead_ = 0;
        return interval;
    }
    ++pictures_;
    if (hasMoved_ && isContainer && burst_ == Burst::together) return 0;
    if (hasMoved_ && isContainer)
        interval = std::min(interval, pace_);  // the rate may have been measured wrongly
    ahead_ += interval;                        // before the first stamp that moves there may be none at all
    return interval;
}

inline double CBurstTime::After(const SP_FRAME_INFO& last, const SP_FRAME_INFO& picture, double after) {
    // Program streams don't stamp each picture. What was guessed for the others can lie behind the next
    // stamp.
    constexpr int kGuessed = 1000;
    const bool isContainer = isFilm(picture.streamType);
    const int passed = StampDifference(picture, last);
    if (passed == 0) return Stand(after, isContainer);
    if (passed > 0 && after == passed) pace_ = after / (1 + std::exchange(pictures_, 0));
    stands_ = 0;
    if (isContainer && passed < 0 && after > 0 && passed >= -kGuessed) {
        ahead_ -= passed;
        return 0;
    }
    if (passed < 0 || after != passed) return after;  // a B picture, or the stamps jump
    hasMoved_ = true;
    const double known = std::min(ahead_, after);
    ahead_ -= known;
    return after - known;
}
