#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>

#include "infra/Records/FrameNode.h"
#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/ESParse/PictureDelay.h"

namespace qzplay {

// Some files tell only when a picture is decoded. Where B pictures change the order, each is shown when the
// decoder has had a few more: gives the entries of an index that time.
class CDisplayTimes {
public:
    using Next = std::function<void(const FrameNode& entry)>;

    // `entry` has the time of decoding, and its record still leads to the bytes. Passes on those whose time
    // of display is known, in the order in which they came.
    void Add(const FrameNode& entry, const Next& next);
    // No more come.
    void End(const Next& next);

    // Until the first picture has come, and in streams whose order only the pictures tell.
    bool NeedsBytes() const { return ahead_ < 0 || parser_; }
    // When the first picture is shown, in ms after it was decoded; nothing as long as each is shown at once.
    std::optional<int> Delay() const { return delay_; }

private:
    struct Waiting {
        FrameNode entry;
        std::optional<Quzon::StreamParser::DisplayPlace> place;  // until it has its time
    };
    void Begin();
    void Count(int time);
    void GiveTime(int time);
    void PassOn(const Next& next);

    std::unique_ptr<Quzon::StreamParser::CESParser> parser_;
    Quzon::StreamParser::CPictureDelay order_;
    int ahead_ = -1;  // so many pictures are decoded before the first one is shown; below 0: nobody knows yet
    int missing_ = 0;  // of these
    std::optional<int> delay_;
    int last_ = 0, interval_ = 0;
    std::deque<Waiting> waiting_;
};

}  // namespace qzplay
