#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>
#include <utility>

#include "qzplay/Src/FileSource/IKWDataCallback.h"

namespace qzplay {

// The order in which play reads frames: forward from a key frame, backward by groups of pictures, as
// IKWDataCallback tells. It knows only of what kind each frame is. Who holds the frames themselves finds the
// place to go to, and locks.
//
// A place is a frame's number in the order in which they were added. It stays the same when frames before it
// are forgotten.
class CReadingOrder {
public:
    using Place = std::size_t;
    static constexpr Place kNone = SIZE_MAX;

    // Adds a frame by its FrameType, and for pictures the VideoSubType. Adds nothing when it throws.
    void Add(int type, int subType);
    // In backward play nothing follows then until the next seek.
    void Clear();

    Place Begin() const { return begin_; }
    Place End() const { return begin_ + kinds_.size(); }
    // Each begins a group.
    const std::deque<Place>& Keys() const { return keys_; }
    // Which one that is for this place; kNone before the first of them.
    std::size_t GroupOf(Place place) const;
    Place GroupEnd(std::size_t group) const { return group + 1 < keys_.size() ? keys_[group + 1] : End(); }
    bool IsPicture(Place place) const { return KindOf(place) != Kind::Other; }
    // The place behind the last picture that is shown before the one at this place: some of them can follow
    // it.
    Place EndOfShownBefore(Place place) const;

    int Direction() const { return direction_; }
    bool HasNext() const;
    // The next frame to read, with its FrameMode. Nothing when there is none, or none yet.
    std::optional<Place> Next(int& mode);
    // What Next would give in forward play; End() when that is still to come.
    Place Reached() const { return next_; }

    // Goes to a picture. Forward: decoding begins at the key frame before it and takes the shortest way from
    // there. Backward: its group is read up to it, then the groups before, each with the pictures that are
    // shown before the next key frame although they follow it. False when its key frame isn't there.
    bool Seek(int direction, Place place);
    // Behind the picture that a forward seek leads to, reads on from this place.
    void GoOnBehind(Place place) { behind_ = place; }
    // Reads forward from this place on, frame by frame.
    void ReadFrom(Place place);
    // The same, as if play had come there by itself: a range that a seek to come will play stays as it is.
    void GoOnFrom(Place place);
    // Whether a forward seek to this picture would find it in the group that is being read forward. GoOnTo
    // then reads on from here, as Seek would from the key frame.
    bool IsInGroup(Place place) const;
    void GoOnTo(Place place);

    // Whether backward play has come to the end of a group, or of a part of one, since it was asked last.
    bool HasReadGroup() { return std::exchange(hasReadGroup_, false); }
    // There was no room for what is shown before this picture of the group: it comes again, in parts for
    // which there is.
    void ReadAgainBefore(Place place);
    // The same for a place that holds many pictures: it comes again itself.
    void ReadAgain(Place place) { ReadBefore(place + 1, KeyOf(place)); }

    // Forward play ends before this place, until EndRange, ReadFrom or a seek that leads behind it. Holds
    // from the next seek on.
    void SetRangeEnd(Place end) { rangeEnd_ = end; }
    void EndRange();
    bool IsInRange() const { return direction_ == PlayDirection::Forward && end_ != kNone; }

    // Forward play forgets the oldest group, as far as it has been read. Returns how many frames that are.
    std::size_t ForgetGroup();

private:
    enum class Kind : std::uint8_t { Other, Key, Predicted, PredictedFromKey, Bidirectional };

    Kind KindOf(Place place) const { return kinds_[place - begin_]; }
    bool IsBidirectional(Place place) const { return KindOf(place) == Kind::Bidirectional; }
    bool IsLeading(Place place) const;
    Place KeyOf(Place place) const;
    int ModeOf(Place place) const;
    void KeepRangeAt(Place place);
    void ReadBefore(Place place, Place key);
    void ReadGroup(Place key);

    std::deque<Kind> kinds_;
    std::deque<Place> keys_;
    Place begin_ = 0;

    int direction_ = PlayDirection::Forward;
    Place next_ = 0;
    Place end_ = kNone;     // of the range; backward: of what is read of the group
    Place target_ = kNone;  // of a seek, until it is reached
    Place jumpTo_ = kNone;  // from the key frame before it
    Place behind_ = kNone;  // from the target
    Place rangeEnd_ = kNone;

    // Backward play reads a group in several parts, the last one first, where memory is too small for all of
    // it or the later parts decode without the earlier ones.
    Place key_ = 0;        // begins the group
    Place from_ = 0;       // begins the part
    Place shown_ = kNone;  // the part behind it began here
    std::size_t mostPictures_ = kNone;
    bool hasReadGroup_ = false;
};

}  // namespace qzplay
