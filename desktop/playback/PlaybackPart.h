#pragma once

#include <memory>

class CCommonPlayLogic;
class IPlaybackSurroundings;

// What the playback controller and each of its parts work with: the play logic and the surroundings.
class CPlaybackPart {
protected:
    CPlaybackPart(std::weak_ptr<IPlaybackSurroundings> surroundings,
                  std::shared_ptr<CCommonPlayLogic> playLogic);
    ~CPlaybackPart() = default;

    IPlaybackSurroundings& Around() const;
    void Refuse(const wchar_t* text) const;  // from a click it returns when the user has read it

    const std::shared_ptr<CCommonPlayLogic> playLogic_;

private:
    const std::weak_ptr<IPlaybackSurroundings> surroundings_;
};
