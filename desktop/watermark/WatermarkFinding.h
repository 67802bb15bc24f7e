#pragma once

#include <vector>

#include "desktop/vexomodule/VexoSdkWrapper.h"

// What isn't as the recorder wrote it, or can't be checked, in one second of a record. Pictures and sound
// without check values that follow each other are one finding, of the second in which they begin.
struct WatermarkFinding {
    VEXO_MODULE::WATERMARK_RESULT result;
    _QZTIME time;
    int count = 1;
};

// Counts it to the one before that says the same of the same second. A second's findings come together: only
// the last ones are looked at.
inline void AddFinding(std::vector<WatermarkFinding>& findings, const WatermarkFinding& added) {
    constexpr int kNear = 8;
    for (auto at = findings.rbegin(); at != findings.rend() && at - findings.rbegin() < kNear; ++at) {
        if (at->result != added.result || at->time != added.time) continue;
        at->count += added.count;
        return;
    }
    findings.push_back(added);
}
