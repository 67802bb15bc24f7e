#pragma once

#include <array>
#include <memory>
#include <optional>

#include "infra/Records/Property.h"
#include "qzplay/Src/KW_Platform/KWMutex.h"
#include "qzplay/Src/VideoDecode/IVideoDecode.h"
#include "qzplay/Src/VideoRender/IKWVideoRender.h"
#include "qzplay/Src/VideoRender/VideoRenderFactory.h"

namespace qzplay {

// Shows the pictures of one port in up to 64 regions, each a window of the caller with a renderer of its own.
//
// Render comes on the port's play-timer thread, all else from the caller's threads; one lock lets one in at a
// time. Draw callbacks run under it: one that calls back into its own port can wait for ever for a thread
// that holds the port and wants this lock.
class CVideoRender final : public IKWVideoRenderCallback, public Property {
public:
    static constexpr int kRegions = 64;
    static constexpr int kSecondRegion = 16;  // shows the second view of a fisheye picture while there is one

    explicit CVideoRender(int port, CVideoRenderFactory& factory = CVideoRenderFactory::standard());
    ~CVideoRender() override;
    CVideoRender(const CVideoRender&) = delete;
    CVideoRender& operator=(const CVideoRender&) = delete;

    // Who shows the pictures that only the decoder can reach. Set before the first picture.
    void SetDecodeRender(IDecodeRender* decoder) { decoder_ = decoder; }

    // Binds a region to a window; null rectangles mean the whole picture and the whole window. -1 with error
    // 31 when no renderer can draw there.
    int SetDisplayRegion(platform::WindowHandle window, int region, const platform::Rect* source,
                         const platform::Rect* destination);
    // The window alone: its renderer is made for the first picture.
    void SetWindow(platform::WindowHandle window, int region);
    int DelWindow(int region);
    int Close();

    // Shows a picture in every region. With the selector kSecondRegion it is the second view, for that region
    // alone; without it that region is left out while SetSecondRegion says that there is one.
    int Render(const VideoDecodeOutput& picture, int selector);
    void SetSecondRegion(bool shown);

    // Kept for renderers made later.
    int EnableVerticalSync(int region, int value);
    int VerticalSyncEnable(int value);
    int AntiAliasEnable(int value);

    int SetDrawCallback(IKWVideoRenderCallback* callback, int region);
    // The colour that a region is left in.
    void CleanScreen(float red, float green, float blue, float alpha, int region);

    // 1, also where there is no view to change.
    int SetStereoPerspectiveFovy(int region, float fovy);
    int SetStereoEyeMoveDistance(int region, int axis, float distance);
    int SetStereoRotate(int region, float x, float y, float z);
    int SetStereoView(int region, float x, float y);
    int SetStereoViewMode(int region, int mode);
    int SetCalibratMode(int mode);
    int SetFishRenderParam(const void* parameters);
    // 0 for an id that names no value of the view. The value stays as it is where there is no view.
    int GetViewParam(int region, int id, double* value);

    int SetInt32(int id, int value) override;
    // Values of the view in region 0.
    int GetDouble(int id, double* value) override { return GetViewParam(0, id, value); }

    // A region's renderer has drawn: passes on to the callback of the region, which is the user value.
    int Draw(platform::WindowHandle window, platform::Surface* context, std::intptr_t region) override;

private:
    struct Slot {
        std::unique_ptr<IKWVideoRender> renderer;
        IKWVideoRenderCallback* callback = nullptr;
        platform::WindowHandle window = 0;
        platform::Rect source;
        platform::Rect destination;
    };

    static bool isRegion(int region) { return region >= 0 && region < kRegions; }
    bool createRender(int region);
    bool createAnyRender(int region);
    int showMultiWindow(const VideoDecodeOutput& picture, int selector);
    std::optional<int> renderSlot(int region, const VideoDecodeOutput& picture, bool everything);
    template <typename Call>
    int changeView(int region, Call call);

    const int port_;
    CVideoRenderFactory& factory_;
    IDecodeRender* decoder_ = nullptr;

    CKWMutex mutex_;  // guards all below
    int type_ = RenderType::Automatic;
    std::array<Slot, kRegions> slots_;
    int verticalSync_ = 0;
    int antiAlias_ = 0;
    bool secondRegion_ = false;
    bool cleans_ = false;
    std::array<float, 4> cleanColour_{};
};

}  // namespace qzplay
