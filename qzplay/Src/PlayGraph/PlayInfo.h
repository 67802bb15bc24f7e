#pragma once

#include <cstdint>

#include "qzplay/Src/PlayGraph/PlayPosition.h"

namespace qzplay {

// What callers may ask about the play of a port, at any moment and on any thread.
class CPlayInfo {
public:
    CPlayInfo(const PlayState& state, const CPlayMethod& playMethod, const CPlayPosition& position,
              const CFileStreamSource& fileSource)
        : state_(state), playMethod_(playMethod), position_(position), fileSource_(fileSource) {}

    // As VEXO_QueryInfo.
    int QueryInfo(int type, void* buffer, int size, int* returned) const;
    int GetCurrentFrameRate() const { return state_.frameRate; }
    float GetCurrentFrameRateEx() const { return static_cast<float>(state_.exactRate.load()); }
    int GetRealFrameBitRate(double* bitRate) const;
    int GetPictureSize(int* width, int* height) const;

    struct TimeInfo {
        std::uint32_t current = 0;  // seconds since 1970, local
        std::uint32_t first = 0;    // of a file; 0 and 1 when they are unknown
        std::uint32_t last = 1;
        bool isPaused = false;
        bool isPlaying = false;
        bool isAtEnd = false;  // in the direction of play
        int openMode = 0;
    };
    // 1, or -1 when the current time isn't one of the file's.
    int GetTimeInfo(TimeInfo* info) const;

private:
    const PlayState& state_;
    const CPlayMethod& playMethod_;
    const CPlayPosition& position_;
    const CFileStreamSource& fileSource_;
};

}  // namespace qzplay
