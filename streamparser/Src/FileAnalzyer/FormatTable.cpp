#include "streamparser/Src/FileAnalzyer/FormatTable.h"

namespace Quzon::StreamParser {

namespace {

// A hostile file can change its format with every frame. Behind so many, a frame counts as like the last one
// of its type; its own bytes tell better when it is read back.
constexpr std::size_t kMostFormats = 200'000;

// The extension is kept of key frames and of those that share it; all others describe themselves when they
// are read back.
bool SharesExtension(const SP_FRAME_INFO& frame) {
    const bool qzav = frame.streamType == StreamType::QZAV || frame.streamType == StreamType::QZAVVariant;
    return qzav && frame.type == FrameType::Video && beginsGroup(frame.subType);
}

}  // namespace

std::uint32_t CFormatTable::Add(const SP_FRAME_INFO& frame) {
    Format format{FormatFields::OfFrame(frame), {}};
    if (SharesExtension(frame)) format.extension = FormatFields::OfExtension(frame.ext);

    std::uint32_t& last = last_[static_cast<std::size_t>(frame.type) % last_.size()];
    if (!formats_.empty() && *formats_[last] == format) return last;
    if (formats_.size() == kMostFormats) {
        const auto known = numbers_.find(format);
        return known == numbers_.end() ? last : last = known->second;
    }
    const auto [at, added] = numbers_.try_emplace(format, static_cast<std::uint32_t>(formats_.size()));
    if (added) formats_.push_back(&at->first);
    return last = at->second;
}

void CFormatTable::Restore(std::uint32_t number, SP_FRAME_INFO& frame) const {
    FormatFields::OfFrame(frame) = formats_[number]->frame;
    FormatFields::OfExtension(frame.ext) = formats_[number]->extension;
}

}  // namespace Quzon::StreamParser
