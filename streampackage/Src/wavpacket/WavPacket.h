#pragma once

#include <cstdint>

#include "streampackage/Src/Package.h"

namespace Quzon::StreamPackage {

// Writes sound into a RIFF WAVE file. Its header comes first without a format, again with that of the first
// frame, and at last with the sizes.
class CWavPacket : public CPackage {
public:
    using CPackage::CPackage;

    int WriteHeader(const SGHeaderInfo* header) override;
    int InputData(const SGFrameInfo& frame) override;
    int Finish() override;

    bool IsFrameSupported(const SGFrameInfo& frame) const override;

protected:
    std::span<const int> VideoTypes() const override { return {}; }
    std::span<const int> AudioTypes() const override;

private:
    void DeliverHeader();

    std::int64_t length_ = 0;  // of the file so far
    SGFrameInfo format_;       // without an encode type until the first frame came
};

}  // namespace Quzon::StreamPackage
