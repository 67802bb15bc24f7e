/*
 * Answers the questions about a new frame rate or picture size with an empty optional, and lets
 * written data and finished files pass without any effect.
 */
#pragma once

#include <optional>
#include <string>

#include "qzplay/Src/MediaTool/IDataRecorder.h"

namespace qzplay {

// For recordings that nobody listens to.
class NoEvents final : public IRecordEventListener {
    std::optional<std::string> OnFrameRateChange() override { return {}; }
    std::optional<std::string> OnPictureSizeChange() override { return {}; }
    void OnDataWritten(const std::uint8_t*, int, std::int64_t) override {}
    void OnFileDone(const std::string&, std::int64_t) override {}
};

}  // namespace qzplay
