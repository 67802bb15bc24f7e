#pragma once

#include <atomic>
#include <cstdint>

#include "qzplay/Src/PlayGraph/Presentation.h"
#include "qzplay/Src/PlayGraph/Seeks.h"

namespace qzplay {

class CFramePath;

// A stream that the caller pushes into a port, and how far it may be behind. Results are those of the
// exported functions.
class CStreamInput {
public:
    struct Stages {
        PlayState& state;
        CSeeks& seeks;
        CFramePath& frames;
        CPlayMethod& playMethod;
        CAudioRender& audioRender;
        const CPresentation& presentation;
        CStreamPace& pace;
        CNetStreamSource& source;
    };
    explicit CStreamInput(const Stages& stages);

    int SetOpenMode(int mode);
    int GetOpenMode() const;
    int InputData(const void* data, int length);

    // In ms.
    int SetPlayMethod(int start, int slow, int fast, int failed);
    int AdjustFluency(int level);

    int ResetBuffer(int type);
    int GetBufferValue(int type) const;
    // Drops all that was pushed, wherever it has got to.
    int Drop();

private:
    int SetPace(const CStreamPace::Times& times);

    PlayState& state_;
    CSeeks& seeks_;
    CFramePath& frames_;
    CPlayMethod& playMethod_;
    CAudioRender& audioRender_;
    const CPresentation& presentation_;
    CStreamPace& pace_;
    CNetStreamSource& source_;
    std::atomic<std::int64_t> lastInput_ = 0;
};

}  // namespace qzplay
