// Exported functions for where a port shows its pictures, and how they look there.

#include <algorithm>

#include "qzplay/Src/Exports/GraphCall.h"

using namespace qzplay;

namespace {

constexpr unsigned kMostColour = 128;

// No renderer has a zoom of its own: a region shows a part of the picture.
int doNothing(CPlayGraph&) { return 1; }
double noZoom(CPlayGraph&) { return 0; }

}  // namespace

int VEXO_RefreshPlay(int port) { return Call(port).enter().forward(of(&CPlayDisplay::RefreshPlay)); }
int VEXO_RefreshPlayEx(int port, int region) {
    return Call(port).enter(".port:%d, region:%d", port, region).forward(of(&CPlayDisplay::RefreshPlay));
}

int VEXO_SetDisplayRegion(int port, int region, const VEXO_RECT* source, uintptr_t window, int enable) {
    return Call(port)
        .enter(".port:%d, region:%d, wnd:%#lx, enable:%d", port, region, window, enable)
        .forward(of(&CPlayDisplay::SetDisplayRegion), region, source, nullptr, window, enable);
}

int VEXO_SetDisplayRegionEx(int port, int region, const VEXO_RECT* source, const VEXO_RECT* destination,
                            uintptr_t window, int enable) {
    return Call(port)
        .enter(".port:%d, region:%d, wnd:%#lx, enable:%d", port, region, window, enable)
        .forward(of(&CPlayDisplay::SetDisplayRegion), region, source, destination, window, enable);
}

int VEXO_GetDoubleRegion(int port, int first, int second, void* region) {
    return Call(port).enter(".port:%d, %d, %d", port, first, second).forward([=](CPlayGraph& graph) {
        return region ? notAvailable(graph) : 0;
    });
}

int VEXO_CleanScreen(int port, float red, float green, float blue, float alpha, int region) {
    return Call(port).enter(".port:%d, region:%d", port, region).ask([=](CPlayGraph& graph) {
        graph.Get<CVideoRender>().CleanScreen(red, green, blue, alpha, region);
        return 1;
    });
}

int VEXO_SetColor(int port, int region, unsigned brightness, unsigned contrast, unsigned saturation,
                  unsigned hue) {
    return Call(port)
        .enter(".port:%d, region:%d, brightness:%u, contrast:%u, saturation:%u, hue:%u", port, region,
               brightness, contrast, saturation, hue)
        .check(std::max({brightness, contrast, saturation, hue}) <= kMostColour)
        .forward(of(&CPlayDisplay::SetColor), static_cast<int>(brightness), static_cast<int>(contrast),
                 static_cast<int>(saturation), static_cast<int>(hue));
}

int VEXO_GetColor(int port, int /*region*/, int* brightness, int* contrast, int* saturation, int* hue) {
    return Call(port).forward(of(&CPlayDisplay::GetColor), brightness, contrast, saturation, hue);
}

int VEXO_SetRotateAngle(int port, int angle) {
    return Call(port)
        .enter(".port:%d, angle:%d", port, angle)
        .forward(of(&CPlayDisplay::SetRotateAngle), angle);
}

int VEXO_SetPicQuality(int port, int high) {
    return Call(port)
        .enter(".port:%d, quality:%d", port, high)
        .forward(of(&CPlayDisplay::SetPicQuality), high);
}

int VEXO_GetPictureQuality(int port, int* high) {
    return Call(port).forward(of(&CPlayDisplay::GetPictureQuality), high);
}

int VEXO_ResolutionScale(int port, int width, int height) {
    return Call(port)
        .enter(".port:%d, width:%d, height:%d", port, width, height)
        .forward(of(&CPlayDisplay::ResolutionScale), width, height);
}

int VEXO_VerticalSyncEnable(int port, int enable) {
    return Call(port)
        .enter(".port:%d, enable:%d", port, enable)
        .forward(of(&CVideoRender::VerticalSyncEnable), enable);
}

int VEXO_AntiAliasEnable(int port, int enable) {
    return Call(port)
        .enter(".port:%d, enable:%d", port, enable)
        .forward(of(&CVideoRender::AntiAliasEnable), enable);
}

int VEXO_ViewResolutionChanged(int port, int width, int height, int region) {
    return Call(port)
        .enter(".port:%d, width:%d, height:%d, region:%d", port, width, height, region)
        .forward(doNothing);
}

int VEXO_Scale(int port, float /*scale*/, int /*region*/) { return Call(port).ask(doNothing); }
int VEXO_Translate(int port, float /*x*/, float /*y*/, int /*region*/) { return Call(port).ask(doNothing); }
int VEXO_SetIdentity(int port, int /*region*/) { return Call(port).ask(doNothing); }
double VEXO_GetScale(int port, int /*region*/) { return Call(port).ask(noZoom); }
double VEXO_GetTranslateX(int port, int /*region*/) { return Call(port).ask(noZoom); }
double VEXO_GetTranslateY(int port, int /*region*/) { return Call(port).ask(noZoom); }
int VEXO_SetViewProportion(int port, float /*proportion*/, int /*region*/) {
    return static_cast<int>(Call(port).ask(noZoom));
}

int VEXO_SetDisplayScale(int port, float scale, int region) {
    return Call(port)
        .enter(".port:%d, scale:%f, region:%d", port, static_cast<double>(scale), region)
        .forward(notAvailable);
}

int VEXO_OutsideRender(int port, int x, int y, int width, int height, unsigned region) {
    return Call(port)
        .enter(".port:%d, x:%d, y:%d, width:%d, height:%d, region:%u", port, x, y, width, height, region)
        .forward(notAvailable);
}

// ---- The view of a fisheye picture in space ----

int VEXO_SetStereoPerspectiveFovy(int port, int region, float fovy) {
    return Call(port).ask(of(&CVideoRender::SetStereoPerspectiveFovy), region, fovy);
}

int VEXO_SetStereoEyeMoveDistance(int port, int region, int axis, float distance) {
    return Call(port).ask(of(&CVideoRender::SetStereoEyeMoveDistance), region, axis, distance);
}

int VEXO_SetStereoRotate(int port, int region, float x, float y, float z) {
    return Call(port).ask(of(&CVideoRender::SetStereoRotate), region, x, y, z);
}

int VEXO_SetStereoView(int port, int region, float x, float y) {
    return Call(port).ask(of(&CVideoRender::SetStereoView), region, x, y);
}

int VEXO_SetStereoViewMode(int port, int region, int mode) {
    return Call(port).ask(of(&CVideoRender::SetStereoViewMode), region, mode);
}

int VEXO_SetCalibratMode(int port, int mode) {
    return Call(port).ask(of(&CVideoRender::SetCalibratMode), mode);
}
