/*
 * Cuts a piece into parts and drops or repeats one stretch in a part once enough bytes are due.
 * The bytes due gather in surplus_, which outlives a call, so what one part can't settle falls to
 * the next. The stretch ends where the sound resembles the beginning of the part, and a short fade
 * hides the join.
 */
#include "qzplay/Src/AudioRender/PcmTempo.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "infra/Utils/ByteReader.h"

namespace qzplay {
namespace {

constexpr std::size_t kPart = 50;   // ms that are changed once
constexpr std::size_t kFade = 5;    // ms in which one sound goes over into the other
constexpr std::size_t kSearch = 5;  // ms around the wanted length: half a wave of the deepest voice
constexpr std::size_t kLeast = 3;   // shorter stretches would all be alike

int sampleAt(std::span<const std::uint8_t> data, std::size_t at) {
    return static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(&data[at]));
}

}  // namespace

void CPcmTempo::SetFormat(int sampleRate, int channels) {
    frame_ = 2 * static_cast<std::size_t>(std::max(channels, 1));
    millisecond_ = static_cast<std::size_t>(std::max(sampleRate / 1000, 1)) * frame_;
    surplus_ = 0;
}

std::span<const std::uint8_t> CPcmTempo::Play(std::span<const std::uint8_t> data, double tempo) {
    // Without a change of tempo nothing is owed any more. This also keeps 0 away from the division
    // in playPart.
    if (tempo == 1 || tempo <= 0) {
        surplus_ = 0;
        return data;
    }
    out_.clear();
    while (!data.empty()) {
        // The last part isn't shorter than half of the others.
        const std::size_t most = kPart * millisecond_;
        // Of 120 ms, the first part takes 50 and the last one the remaining 70. SetFormat must
        // have run, as it makes most greater than 0.
        const std::size_t length = data.size() < most * 3 / 2 ? data.size() : most;
        playPart(data.first(length), tempo);
        data = data.subspan(length);
    }
    return out_;
}

void CPcmTempo::playPart(Samples part, double tempo) {
    // At tempo 2, a part of 800 bytes adds 400 to be left out; at 0.5 it adds -800, to be heard
    // twice.
    surplus_ += static_cast<double>(part.size()) * (1 - 1 / tempo);
    const std::size_t fade = std::min(kFade * millisecond_, part.size() / 4 / frame_ * frame_);
    const std::size_t room = (part.size() - fade) / frame_ * frame_;
    // The limit of room keeps the stretch and the fade behind it within the part.
    const std::size_t wanted = std::min(static_cast<std::size_t>(std::abs(surplus_)) / frame_ * frame_, room);
    const std::size_t search = kSearch * millisecond_;
    const std::size_t least = std::max(wanted - std::min(wanted, search), kLeast * millisecond_);
    const std::size_t most = std::min(wanted + search, room);
    // Too little is due yet, or the part is too short: it passes unchanged, and surplus_ keeps the
    // debt.
    if (wanted < search || least > most) return append(part);

    const std::size_t length = findLike(part, least, most, fade);
    if (surplus_ > 0) {
        appendFade(part.first(fade), part.subspan(length, fade));
        append(part.subspan(length + fade));
        surplus_ -= static_cast<double>(length);
    } else {
        append(part.first(length));
        appendFade(part.subspan(length, fade), part.first(fade));
        append(part.subspan(fade));
        surplus_ += static_cast<double>(length);
    }
}

// How far behind the beginning the sound is most like there.
std::size_t CPcmTempo::findLike(Samples part, std::size_t least, std::size_t most, std::size_t fade) const {
    std::size_t best = least;
    auto leastDifference = std::numeric_limits<std::int64_t>::max();
    // Steps of whole frames keep each channel compared with itself.
    for (std::size_t at = least; at <= most; at += frame_) {
        std::int64_t difference = 0;
        for (std::size_t i = 0; i < fade; i += 2)
            difference += std::abs(sampleAt(part, i) - sampleAt(part, at + i));
        if (difference >= leastDifference) continue;
        leastDifference = difference;
        best = at;
    }
    return best;
}

void CPcmTempo::appendFade(Samples from, Samples to) {
    std::size_t end = out_.size();
    // This may move out_, so from and to must not point into it. Both have the same length.
    out_.resize(end + from.size());
    const auto steps = static_cast<int>(from.size() / frame_);
    for (std::size_t at = 0; at < from.size(); at += 2, end += 2) {
        const auto step = static_cast<int>(at / frame_);
        // The first frame is wholly from; to gains a share with each further one, and the caller
        // appends what follows it.
        const int sample = (sampleAt(from, at) * (steps - step) + sampleAt(to, at) * step) / steps;
        Quzon::Infra::putLe(&out_[end], static_cast<std::uint16_t>(sample));
    }
}

}  // namespace qzplay
