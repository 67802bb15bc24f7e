#pragma once

#include <memory>
#include <optional>

#include "qzplay/Src/MediaTool/IDataRecorder.h"
#include "streampackage/Src/StreamPackageAPI.h"

namespace qzplay {

class CRecordFile;

// Records through the muxers. Of a stream with two sound tracks it takes the one that comes first.
class CPackageRecorder : public IDataRecorder {
public:
    // `container` is one of SGContainer.
    CPackageRecorder(int container, CRecordFile& file) : container_(container), file_(file) {}

    bool Begin() override;
    bool End() override;
    Result Write(const SP_FRAME_INFO& frame, const AudioDecodeOutput* sound) override;

protected:
    virtual Result WritePicture(const SP_FRAME_INFO& frame);
    virtual Result WriteSound(const SP_FRAME_INFO& frame, const AudioDecodeOutput* sound);
    // Without what the decoders made of it.
    static SGFrameInfo Describe(const SP_FRAME_INFO& frame);
    Result Put(const SGFrameInfo& frame);

private:
    struct Destroy {
        void operator()(SGHandle handle) const { SG_DestroyHandle(handle); }
    };

    bool IsOtherTrack(const SP_FRAME_INFO& frame);

    const int container_;
    CRecordFile& file_;
    std::unique_ptr<Quzon::StreamPackage::CPackage, Destroy> muxer_;
    bool hasKey_ = false;
    std::optional<int> track_;
};

}  // namespace qzplay
