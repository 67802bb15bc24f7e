#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "infra/Records/Picture.h"

// Coded frames cut from elementary streams, and a small stand-in for the picture pool: what a decoder needs
// around it in tests and benchmarks.
namespace qzplay::test {

struct CodedFrame {
    std::vector<std::uint8_t> bytes;
    SP_FRAME_INFO info;    // info.payload leads into `bytes`
    int displayOrder = 0;  // grows from picture to picture as they are shown, from key frame to key frame
};

// The frames of a file in coding order, numbered from 0.
std::vector<CodedFrame> readClip(const std::string& path, int encodeType, int width, int height);

// Hands out any frame that the decoder has given back; waits for nothing.
class TestPool final : public IGetRefFrame {
public:
    TestPool();
    int SetFrameSize(int width, int height) override { return width > 0 && height > 0 ? 1 : -1; }
    RefFrame* GetRefFrame(const void* inUse, int allocate) override;
    void ReleaseAllRefs() override;

    int held() const;  // by the decoder

private:
    static constexpr int kFrames = 85;
    RefFrame frames_[kFrames];
    std::atomic<int> states_[kFrames] = {};
};

}  // namespace qzplay::test
