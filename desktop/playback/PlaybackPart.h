#pragma once

#include <memory>

class CCommonPlayLogic;
class IPlaybackBar;
class IPlaybackRecords;
class IPlaybackSurroundings;
class IPlaybackTimeLine;
class IPlaybackWindows;

// What the playback controller and each of its parts work with: the play logic and the surroundings.
class CPlaybackPart {
protected:
    CPlaybackPart(std::weak_ptr<IPlaybackSurroundings> surroundings,
                  std::shared_ptr<CCommonPlayLogic> playLogic);
    ~CPlaybackPart() = default;

    IPlaybackRecords& Records() const;
    IPlaybackWindows& Windows() const;
    IPlaybackTimeLine& TimeLine() const;
    IPlaybackBar& PlayBar() const;
    IPlaybackSurroundings& Around() const;   // for the rest
    void Refuse(const wchar_t* text) const;  // from a click it returns when the user has read it

    const std::shared_ptr<CCommonPlayLogic> playLogic_;

private:
    const std::weak_ptr<IPlaybackSurroundings> surroundings_;
};
