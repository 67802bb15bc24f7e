#pragma once

#include <memory>

#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"

namespace Quzon::StreamParser {

// Records of early recorders: MPEG-4 with sound frames between the pictures, or H.264. Only the stream tells
// which; until then its type is Unknown.
class CQZOldStream : public IStreamAnalzyer {
public:
    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    void Reset() override;
    int GetStreamType() const override {
        return analyser_ ? analyser_->GetStreamType() : StreamType::Unknown;
    }

private:
    std::unique_ptr<IStreamAnalzyer> analyser_;
};

}  // namespace Quzon::StreamParser
