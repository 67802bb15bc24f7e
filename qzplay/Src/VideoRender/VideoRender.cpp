/*
 * Spreads each picture of a port over its regions, and makes a region's renderer when a window is
 * bound or, failing that, when the first picture comes. Pictures that only the decoder can reach
 * go to the decoder instead. Type, effects and clean colour are common to all regions, while
 * window, callback and rectangles belong to a slot. Public methods take the lock and some call
 * each other while they hold it, so the mutex must let the same thread in again; the private
 * helpers that make renderers and draw expect it to be held.
 */
#include "qzplay/Src/VideoRender/VideoRender.h"

#include <chrono>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Common/MessageDispatcher.h"
#include "qzplay/include/vexo.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\VideoRender\\VideoRender"};

// A rectangle as renderers get it, null for none. Odd coordinates are raised for good: chroma is shared by
// two pixels.
const platform::Rect* checked(platform::Rect& rect) {
    // An unset rectangle is all zeros in the slot, so a right or bottom edge of 0 means none,
    // whatever the other edges are.
    if (rect.right == 0 || rect.bottom == 0) return nullptr;
    // 101 becomes 102 and -3 becomes -2, while even values stay. The slot itself is changed, so
    // the next picture finds even values.
    for (int* coordinate : {&rect.left, &rect.top, &rect.right, &rect.bottom}) *coordinate += *coordinate & 1;
    return &rect;
}

}  // namespace

// The factory is held by reference and has to outlive this object.
CVideoRender::CVideoRender(int port, CVideoRenderFactory& factory) : port_(port), factory_(factory) {}

CVideoRender::~CVideoRender() { Close(); }

// Makes the renderer of one region, of the type that is set.
bool CVideoRender::createRender(int region) {
    QZ_LOG(kLog, LogLevel::Debug, "CreateRender type is %d\n", type_);
    Slot& slot = slots_[static_cast<std::size_t>(region)];
    slot.renderer = factory_.CreateRender(type_);
    if (!slot.renderer) {
        QZ_LOG(kLog, LogLevel::Debug, "CreateRender CVideoRenderFactory failed.\n");
        return false;
    }
    // A renderer stays in the slot only if it has opened and taken the window; otherwise it is
    // closed and dropped, so that the next type can be tried.
    const bool opened = slot.renderer->Open() >= 0;
    if (!opened || slot.renderer->AddWindow(slot.window) < 0) {
        QZ_LOG(kLog, LogLevel::Error, "CreateRender %s failed.\n", opened ? "AddWindow" : "Open");
        slot.renderer->Close();
        slot.renderer.reset();
        return false;
    }
    // The renderer calls this object and not the caller's callback; the region number travels as
    // the user value, by which Draw finds the slot again.
    slot.renderer->SetVideoRenderCallback(slot.callback ? this : nullptr, slot.callback ? region : 0);
    // Effects may have been set before this renderer existed, so the kept values are handed over
    // now.
    if (auto* effects = offered<IEffectEnable>(slot.renderer.get())) {
        effects->VerticalSyncEnable(verticalSync_);
        effects->AntiAliasEnable(antiAlias_);
    }
    return true;
}

// The type that works stays, so that later regions begin with it.
bool CVideoRender::createAnyRender(int region) {
    if (type_ != RenderType::Automatic) {
        if (createRender(region)) return true;
    }
    // Goes from Direct3D (3) through DirectDraw (2) to GDI (1); OpenGL (4) is tried only if it was
    // set. If none works, type_ ends as None, and Render then returns -1 for pictures that need a
    // renderer.
    for (type_ = RenderType::Direct3D; type_ > RenderType::None; --type_) {
        if (createRender(region)) return true;
    }
    return false;
}

int CVideoRender::SetDisplayRegion(platform::WindowHandle window, int region, const platform::Rect* source,
                                   const platform::Rect* destination) {
    if (!isRegion(region)) return -1;
    const CKWAutoMutexLock lock(mutex_);
    Slot& slot = slots_[static_cast<std::size_t>(region)];
    // Another window needs another renderer. DelWindow empties the whole slot, so the region's
    // draw callback is gone too and has to be set again.
    if (slot.window && slot.window != window) DelWindow(region);
    slot.window = window;
    // With a null window no renderer is made, and the call still succeeds.
    if (!slot.renderer && window && !createAnyRender(region)) {
        CKWLastErrorInfo::SetErrorCode(VEXO_ERROR_REGION);
        return -1;
    }
    slot.source = source ? *source : platform::Rect{};
    slot.destination = destination ? *destination : platform::Rect{};
    return 0;
}

void CVideoRender::SetWindow(platform::WindowHandle window, int region) {
    if (!isRegion(region)) return;
    const CKWAutoMutexLock lock(mutex_);
    slots_[static_cast<std::size_t>(region)].window = window;
}

int CVideoRender::DelWindow(int region) {
    if (!isRegion(region)) return 0;
    const CKWAutoMutexLock lock(mutex_);
    Slot& slot = slots_[static_cast<std::size_t>(region)];
    if (slot.renderer) {
        QZ_LOG(kLog, LogLevel::Debug, "Check Clean Screen. %d\n", cleans_);
        // The colour was kept from the last CleanScreen of any region that had a renderer, and
        // applies to whichever region is removed. It must be shown before Close, while the
        // renderer is still open.
        if (cleans_)
            slot.renderer->CleanScreen(cleanColour_[0], cleanColour_[1], cleanColour_[2], cleanColour_[3]);
        slot.renderer->Close();
    }
    slot = {};
    return 0;
}

int CVideoRender::Close() {
    // The lock is taken for each region by itself, so other calls can come in between.
    for (int region = 0; region < kRegions; ++region) DelWindow(region);
    return 0;
}

int CVideoRender::Render(const VideoDecodeOutput& picture, int selector) {
    const CKWAutoMutexLock lock(mutex_);
    if (picture.kind == PictureKind::HardwareSurface || picture.kind == PictureKind::PresentedByDecoder) {
        if (!decoder_) return -1;
        // Only the source rectangle of region 0 counts for the decoder. The corners are copied
        // after checked(), since that makes them even in place.
        const platform::Rect* source = checked(slots_[0].source);
        const int corners[] = {slots_[0].source.left, slots_[0].source.top, slots_[0].source.right,
                               slots_[0].source.bottom};
        const int* part = source ? corners : nullptr;
        return selector == kSecondRegion ? decoder_->PresentSecondRegion(picture, part)
                                         : decoder_->Present(picture, part);
    }
    if (type_ == RenderType::None || picture.widths[0] <= 0 || picture.heights[0] <= 0) return -1;
    return showMultiWindow(picture, selector);
}

int CVideoRender::showMultiWindow(const VideoDecodeOutput& picture, int selector) {
    using namespace std::chrono;
    // The time covers all regions together, including the making of renderers and the draw
    // callbacks.
    const auto start = steady_clock::now();
    int result = 0;
    if (selector == kSecondRegion) {
        // 0 also when the second region has no renderer.
        result = renderSlot(kSecondRegion, picture, true).value_or(0);
    } else {
        for (int region = 0; region < kRegions; ++region) {
            if (region == kSecondRegion && secondRegion_) continue;
            // A region without a renderer leaves the result alone, so it is that of the last
            // region drawn: 8 from region 0 and then 0 from region 3 give 0.
            result = renderSlot(region, picture, false).value_or(result);
        }
    }
    const auto elapsed = duration_cast<microseconds>(steady_clock::now() - start).count();
    // Reported in microseconds but logged in whole milliseconds: 12345 is logged as 12.
    MessageDispatcher::GetInstance().Report(port_, StatisticKind::RenderTime, static_cast<int>(elapsed));
    QZ_LOG(kLog, LogLevel::Debug, "[VexoSDK statistic] ShowMultiWindow port: %d, time: %d\n", port_,
           static_cast<int>(elapsed / 1000));
    return result;
}

// Nothing for a region without a renderer.
std::optional<int> CVideoRender::renderSlot(int region, const VideoDecodeOutput& picture, bool everything) {
    Slot& slot = slots_[static_cast<std::size_t>(region)];
    // The window may have been given by SetWindow, which makes no renderer. A failure shows in the
    // next line, where the slot is still empty.
    if (!slot.renderer && slot.window) createAnyRender(region);
    if (!slot.renderer) return std::nullopt;
    // The second view ignores the rectangles of the slot and fills the window.
    if (everything) return slot.renderer->Render(picture, nullptr, nullptr);
    return slot.renderer->Render(picture, checked(slot.source), checked(slot.destination));
}

void CVideoRender::SetSecondRegion(bool shown) {
    const CKWAutoMutexLock lock(mutex_);
    secondRegion_ = shown;
}

int CVideoRender::EnableVerticalSync(int region, int value) {
    if (!isRegion(region)) return 0;
    const CKWAutoMutexLock lock(mutex_);
    // Kept once for all regions: a renderer made later for another region begins with this value
    // too.
    verticalSync_ = value;
    auto* effects = offered<IEffectEnable>(slots_[static_cast<std::size_t>(region)].renderer.get());
    return effects ? effects->VerticalSyncEnable(value) : 0;
}

int CVideoRender::VerticalSyncEnable(int value) {
    const CKWAutoMutexLock lock(mutex_);
    // Each call takes the lock again on the same thread. Regions without a renderer are passed
    // over.
    for (int region = 0; region < kRegions; ++region) EnableVerticalSync(region, value);
    return 1;
}

int CVideoRender::AntiAliasEnable(int value) {
    const CKWAutoMutexLock lock(mutex_);
    antiAlias_ = value;
    for (const Slot& slot : slots_) {
        if (auto* effects = offered<IEffectEnable>(slot.renderer.get())) effects->AntiAliasEnable(value);
    }
    return 1;
}

int CVideoRender::SetDrawCallback(IKWVideoRenderCallback* callback, int region) {
    if (!isRegion(region)) return 0;
    const CKWAutoMutexLock lock(mutex_);
    Slot& slot = slots_[static_cast<std::size_t>(region)];
    // Kept in the slot even without a renderer; createRender then passes it on.
    slot.callback = callback;
    IKWVideoRenderCallback* self = callback ? this : nullptr;
    if (slot.renderer) slot.renderer->SetVideoRenderCallback(self, callback ? region : 0);
    if (decoder_) decoder_->SetDrawCallback(self, callback ? region : 0);
    return 0;
}

int CVideoRender::Draw(platform::WindowHandle window, platform::Surface* context, std::intptr_t region) {
    // Checked at full width before the cast; narrowed to int first, a value such as 4294967296
    // could pass for region 0.
    if (region < 0 || region >= kRegions) return 0;
    // When a renderer calls this from within Render, the thread already holds the lock and takes
    // it a second time.
    const CKWAutoMutexLock lock(mutex_);
    IKWVideoRenderCallback* callback = slots_[static_cast<std::size_t>(region)].callback;
    return callback ? callback->Draw(window, context, region) : 0;
}

void CVideoRender::CleanScreen(float red, float green, float blue, float alpha, int region) {
    if (!isRegion(region)) return;
    const CKWAutoMutexLock lock(mutex_);
    IKWVideoRender* renderer = slots_[static_cast<std::size_t>(region)].renderer.get();
    // Without a renderer the colour is not kept either, so a later DelWindow does not use it.
    if (!renderer) return;
    cleans_ = true;
    cleanColour_ = {red, green, blue, alpha};
    renderer->CleanScreen(red, green, blue, alpha);
}

// Runs the call under the lock on the region's view, if its renderer offers one. The 1 says
// nothing about whether it ran; a caller that needs a result has to carry it out through its
// captures.
template <typename Call>
int CVideoRender::changeView(int region, Call call) {
    if (!isRegion(region)) return 1;
    const CKWAutoMutexLock lock(mutex_);
    if (auto* view = offered<IChangeView>(slots_[static_cast<std::size_t>(region)].renderer.get()))
        call(*view);
    return 1;
}

int CVideoRender::SetStereoPerspectiveFovy(int region, float fovy) {
    return changeView(region, [&](IChangeView& view) { view.SetStereoPerspectiveFovy(fovy); });
}
int CVideoRender::SetStereoEyeMoveDistance(int region, int axis, float distance) {
    return changeView(region, [&](IChangeView& view) { view.SetStereoEyeMoveDistance(axis, distance); });
}
int CVideoRender::SetStereoRotate(int region, float x, float y, float z) {
    return changeView(region, [&](IChangeView& view) { view.SetStereoRotate(x, y, z); });
}
int CVideoRender::SetStereoView(int region, float x, float y) {
    return changeView(region, [&](IChangeView& view) { view.SetStereoView(x, y); });
}
int CVideoRender::SetStereoViewMode(int region, int mode) {
    return changeView(region, [&](IChangeView& view) { view.SetStereoViewMode(mode); });
}
int CVideoRender::SetCalibratMode(int mode) {
    for (int region = 0; region < kRegions; ++region)
        changeView(region, [&](IChangeView& view) { view.SetCalibratMode(mode); });
    return 1;
}
int CVideoRender::SetFishRenderParam(const void* parameters) {
    // 0 if no region has a view, otherwise the answer of the last region that has one.
    int result = 0;
    for (int region = 0; region < kRegions; ++region)
        changeView(region, [&](IChangeView& view) { result = view.SetFishRenderParam(parameters); });
    return result;
}

int CVideoRender::GetViewParam(int region, int id, double* value) {
    enum { Fovy = 2049, FirstAngle = 2050, LastAngle = 2052, FirstAxis = 2053, LastAxis = 2055 };
    if (id < Fovy || id > LastAxis) return 0;
    return changeView(region, [&](IChangeView& view) {
        // Zeros, so that a view which fills nothing in gives 0.
        float found[3] = {};
        if (id == Fovy) {
            view.GetStereoPerspectiveFovy(&found[0]);
        } else if (id <= LastAngle) {
            view.GetStereoRotate(&found[0], &found[1], &found[2]);
            // All three angles are fetched and the wanted one moved to the front: id 2051 takes
            // found[2051 - 2050], the second.
            found[0] = found[id - FirstAngle];
        } else {
            // Ids 2053 to 2055 become the axes 0 to 2.
            view.GetStereoEyeMoveDistance(id - FirstAxis, &found[0]);
        }
        *value = found[0];
    });
}

int CVideoRender::SetInt32(int id, int value) {
    // Takes only 1 to 4, so Automatic can't be set again from here. Renderers that exist stay as
    // they are; the type counts for those made later, and createAnyRender replaces it if it fails.
    if (id != PropertyId::RenderType || value < RenderType::GDI || value > RenderType::OpenGL) return 0;
    const CKWAutoMutexLock lock(mutex_);
    type_ = value;
    return 1;
}

}  // namespace qzplay
