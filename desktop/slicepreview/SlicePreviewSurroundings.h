#pragma once

#include <cstdint>
#include <vector>

#include "desktop/base/RenderVideoInfo.h"
#include "desktop/records/ChosenRecord.h"

// What the slice preview sees of the program around it. The playback page implements it, and so do the
// preview's tests. Windows are the ids of the video window, times are seconds since 1970. All calls come on
// the GUI thread.
class ISlicePreviewSurroundings {
public:
    virtual ~ISlicePreviewSurroundings() = default;

    // Those of the layout, in its order.
    virtual std::vector<int> GetWindows() const { return {}; }
    // Whether a slice is shown there. Pictures may come before.
    virtual void SetWindowVideo(int /*window*/, bool /*on*/) {}
    virtual void ShowPicture(int /*window*/, const RENDER_VIDEOINFO& /*picture*/,
                             const RENDER_VIDEOINFO& /*overview*/) {}

    // The time of the chosen record, with marks at both ends that the user moves (SetSliceBound).
    virtual void ShowSliceRange(std::uint32_t /*start*/, std::uint32_t /*end*/) {}
    virtual void HideSliceRange() {}

    // The chosen record is marked, or no longer.
    virtual void SetRecordHighlight(const ChosenRecord& /*record*/, bool /*on*/) {}
    virtual void SetPlayPauseState(bool /*playing*/) {}
    // The answer to SnapPicture: 0 when there is no file.
    virtual void OnPictureSaved(int /*result*/) {}
    // The last player is closed, after a stop: other records may play in the windows.
    virtual void OnSlicePreviewClosed() {}

    // As in desktop/common/Notice.h.
    virtual void ShowNotification(const wchar_t* /*text*/, int /*milliseconds*/) {}
    virtual void ShowNotificationModal(const wchar_t* /*text*/, int /*milliseconds*/) {}
};
