#include "qzplay/Src/MediaTool/SteadyStamps.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <numeric>

#include "infra/Records/FrameTime.h"

namespace qzplay {

namespace {

constexpr double kNoticed = 20;  // ms: nobody sees or hears less
constexpr double kJitter = 150;  // stamps of frames that come without a stall
constexpr double kCalm = 1000;   // so long nothing makes up for a stall any more
constexpr double kLongest = 30'000;
constexpr std::size_t kMostWaiting = 4000;

// The pace that the last pictures kept; nothing where some are missing among them, or came too late. Frames
// come late and never early: the first ones of each part tell it.
std::optional<double> EvenPace(const std::deque<double>& steps, double told, int grain) {
    constexpr double kShortest = 700, kMost = 8000;  // ms; what is longer can have holes everywhere
    constexpr double kUneven = 30, kOther = 40;
    struct Earliest {
        double place = 0, time = 0, late = HUGE_VAL;
    };
    std::array<Earliest, 4> parts;
    const auto count = std::min(std::ssize(steps), static_cast<std::ptrdiff_t>(kMost / told));
    if (count < std::ssize(parts) || static_cast<double>(count) * told < kShortest) return std::nullopt;
    double time = 0;
    for (std::ptrdiff_t i = 0; i < count; ++i) {
        time += steps[static_cast<std::size_t>(std::ssize(steps) - count + i)];
        const auto place = static_cast<double>(i);
        Earliest& part = parts[static_cast<std::size_t>(i * std::ssize(parts) / count)];
        if (time - place * told < part.late) part = {place, time, time - place * told};
    }
    const Earliest &first = parts.front(), &last = parts.back();
    const double pace = (last.time - first.time) / (last.place - first.place);
    const bool isEven = std::ranges::all_of(parts, [&](const Earliest& part) {
        return std::abs(part.time - first.time - (part.place - first.place) * pace) <= kUneven;
    });
    if (!isEven || pace <= 0) return std::nullopt;
    return std::abs(pace - told) * static_cast<double>(count) > kOther + grain ? pace : told;
}

// Calls visit(how much later it comes than it is due) for each.
template <typename Frames, typename Visit>
void ForLate(const Frames& waiting, double due, Visit visit) {
    for (const auto& frame : waiting) {
        visit(frame, frame.time - due);
        due += frame.duration;
    }
}

}  // namespace

void CSteadyStamps::Add(const SP_FRAME_INFO& frame, double duration) {
    constexpr std::size_t kSteps = 256;
    const bool isPicture = frame.type == FrameType::Video;
    Track& track = isPicture ? pictures_ : sound_;
    if (!firstStamp_) firstStamp_ = frame.timeStamp;
    const double time = static_cast<std::int32_t>(frame.timeStamp - *firstStamp_);
    if (!track.time) track.firstStamp = frame.timeStamp;
    if (track.time && isPicture) track.steps.push_back(time - *track.time);
    if (track.steps.size() > kSteps) track.steps.pop_front();
    const double step = std::min(std::abs(time - time_), kLongest);
    grain_ = std::gcd(grain_, static_cast<int>(step));
    flow_ += std::min(step, std::max<double>(grain_, kJitter));
    track.time = time_ = time;
    isJudged_ = false;

    if (isPicture && isStampedAsShown(frame.streamType)) {
        track.made.push_back(time);
        return;
    }
    track.waiting.push_back({time, std::max(duration, 0.0), flow_});
    if (isPicture) {
        const double pace = PaceOf(duration);
        for (Waiting& picture : track.waiting) picture.duration = pace;
    }
    Settle(pictures_);
    Settle(sound_);
}

// How long each picture lasts. Recorders tell a rate, mostly a whole one, and cameras keep another: a little
// higher or lower, and half of it in the dark.
double CSteadyStamps::PaceOf(double told) {
    constexpr std::ptrdiff_t kEnough = 4;
    constexpr double kAlike = 1.25, kDark = 1.5;
    const std::deque<double>& steps = pictures_.steps;
    if (std::ssize(steps) < kEnough) return told;
    std::array<double, 64> newest;
    const auto count = std::min(std::ssize(steps), std::ssize(newest));
    const auto end = std::copy(steps.end() - count, steps.end(), newest.begin());
    const double mean = std::accumulate(newest.begin(), end, 0.0) / static_cast<double>(count);
    const auto middle = newest.begin() + count / 2;
    std::nth_element(newest.begin(), middle, end);
    const double usual = *middle;
    if (usual > kDark * told && mean * kAlike > usual) return mean < kAlike * usual ? mean : usual;
    if (const auto pace = EvenPace(steps, told, grain_))
        slower_ = *pace / told;
    else if (usual > kAlike * slower_ * told)
        slower_ = 1;
    return slower_ * told;
}

void CSteadyStamps::Judge() {
    isJudged_ = true;
    Settle(pictures_);
    Settle(sound_);
}

void CSteadyStamps::Settle(Track& track) {
    while (!track.waiting.empty()) {
        double lowest = HUGE_VAL;
        ForLate(track.waiting, track.counted,
                [&](const Waiting&, double late) { lowest = std::min(lowest, late); });
        // Of all that have the same stamp the last one tells, up to one frame. At the end that may be
        // missing.
        const double duration = track.waiting.front().duration;
        const double coarse = grain_ <= duration ? 0 : isJudged_ ? grain_ : duration;
        const bool isLate = !track.level || lowest > *track.level + track.jitter + kNoticed + coarse;
        if (isLate && !FindLevel(track, lowest)) return;

        const Waiting frame = track.waiting.front();
        // No picture is made later than it comes: the rate has risen.
        if (&track == &pictures_) track.level = std::min(*track.level, frame.time + coarse - track.counted);
        const double made = track.counted + *track.level + track.jitter;
        track.made.push_back(made);
        track.latest = std::max(track.latest, frame.time);
        track.waiting.pop_front();
        track.counted += frame.duration;
        // The clock of the track is faster than it says.
        *track.level -= static_cast<double>(track.early.Next(std::llround(track.latest * 1000),
                                                             std::llround((made - frame.time) * 1000))) /
                        1000;
    }
}

// False as long as more can come that makes up for the stall.
bool CSteadyStamps::FindLevel(Track& track, double lowest) const {
    const bool isCoarse = grain_ > track.waiting.front().duration;
    double since = HUGE_VAL, all = 0, sum = 0;
    int count = 0;
    ForLate(track.waiting, track.counted, [&](const Waiting& frame, double late) {
        if (late <= lowest + kNoticed) since = std::min(since, frame.flow);
        all += frame.duration;
        if (late > lowest + kJitter) return;
        sum += late - lowest;
        ++count;
    });
    const bool isCalm = flow_ - since >= kCalm + (isCoarse ? grain_ : 0);
    const bool isLong = all > kLongest || track.waiting.size() > kMostWaiting;
    if (!isCalm && !isLong && !isJudged_) return false;
    // Stamps that stand still tell nothing.
    const Waiting& first = track.waiting.front();
    const double late = first.time - track.counted;
    if (isLong && first.time == track.waiting.back().time) lowest = late;
    if (isCoarse) {
        lowest -= first.duration / 2;
        // The hole is behind this one.
        if (track.level && late <= *track.level + grain_ - first.duration / 2) return true;
    } else if (!track.level) {
        track.jitter = sum / count;
    }
    track.level = lowest;
    return true;
}

std::optional<CSteadyStamps::Steady> CSteadyStamps::Next() {
    const auto isReady = [this](const Track& track, const Track& other) {
        if (track.made.empty()) return false;
        if (!other.made.empty()) return track.made.front() <= other.made.front();
        return other.waiting.empty() || isJudged_;
    };
    const bool mayBegin = start_ || isJudged_ || mayBeginWithSound_;
    const bool isPicture =
        start_ || mayBeginWithSound_ ? isReady(pictures_, sound_) : !pictures_.made.empty();
    if (!isPicture && (!mayBegin || !isReady(sound_, pictures_))) return std::nullopt;
    Track& track = isPicture ? pictures_ : sound_;
    const double time = track.made.front();
    track.made.pop_front();
    if (!start_) {
        start_ = time;
        startStamp_ = track.firstStamp;
    }
    const double passed = isPicture || mayBeginWithSound_ ? time - *start_ : std::max(time - *start_, 0.0);
    return Steady{isPicture ? FrameType::Video : FrameType::Audio,
                  startStamp_ + static_cast<std::uint32_t>(std::llround(passed))};
}

}  // namespace qzplay
