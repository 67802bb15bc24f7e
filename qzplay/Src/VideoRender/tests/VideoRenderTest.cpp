/*
 * Checks how CVideoRender chooses, opens, feeds and clears renderers, with fakes that draw
 * nothing. FakeFactory makes a FakeRender for each known type, and all of them write into the
 * factory's one Stage, so that a test can compare the order of events across several renderers.
 * Whether a type can be opened depends on Stage::works, which a test sets before the first region.
 * The renderers keep a reference to the Stage, so the factory is declared before the CVideoRender
 * that uses it. FakeDecoder stands in where a decoder shows its pictures itself.
 */
#include "qzplay/Src/VideoRender/VideoRender.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "qzplay/Src/Common/LastError.h"

namespace qzplay {
namespace {

using platform::Rect;
using Events = std::vector<std::string>;

// Which renderers can be had, and what happens to them.
struct Stage {
    // Only GDI unless a test says otherwise, which is why most expected events carry type 1.
    std::vector<int> works = {RenderType::GDI};
    Events events;
    // Gives entries such as "open 1 7": what happened, the type, the window. There is no lock
    // here, so calls from several threads must reach the renderers one at a time.
    void note(const std::string& what, int type, platform::WindowHandle window) {
        events.push_back(what + " " + std::to_string(type) + " " + std::to_string(window));
    }
};

class FakeRender final : public IKWVideoRender, public IEffectEnable, public IChangeView {
public:
    FakeRender(Stage& stage, int type) : stage_(stage), type_(type) {}
    int Open() override {
        // Fails for a type that isn't listed, which sends CVideoRender on to another one.
        for (const int type : stage_.works) {
            if (type == type_) return 0;
        }
        return -1;
    }
    int Render(const VideoDecodeOutput&, const Rect* source, const Rect*) override {
        stage_.note("render", type_, window_);
        // A source rectangle becomes an event of its own behind "render"; without one the whole
        // picture is meant and nothing follows.
        if (source)
            stage_.events.push_back(std::to_string(source->left) + "," + std::to_string(source->top) + "," +
                                    std::to_string(source->right) + "," + std::to_string(source->bottom));
        return type_;
    }
    int Close() override { return 0; }
    void CleanScreen(float, float, float, float) override { stage_.note("clean", type_, window_); }
    int AddWindow(platform::WindowHandle window) override {
        window_ = window;
        // Noted here and not in Open, so types that were tried in vain leave no trace in the
        // events.
        stage_.note("open", type_, window);
        return 0;
    }
    int SetVideoRenderCallback(IKWVideoRenderCallback*, std::intptr_t) override { return 1; }
    // Each base class has an address of its own within the object, so the pointer has to be cast
    // to the very interface asked for before it becomes a void*. Other kinds leave *out as it was.
    int GetInterface(int kind, void** out) override {
        if (kind == IEffectEnable::kKind) *out = static_cast<IEffectEnable*>(this);
        if (kind == IChangeView::kKind) *out = static_cast<IChangeView*>(this);
        return 0;
    }
    int VerticalSyncEnable(int value) override { return value; }
    int AntiAliasEnable(int value) override { return value; }
    // The comma stores the value first, then 0 is returned; the functions below do the same.
    int SetStereoPerspectiveFovy(float fovy) override { return view_[0] = fovy, 0; }
    int SetStereoEyeMoveDistance(int axis, float distance) override { return view_[4 + axis] = distance, 0; }
    int SetStereoRotate(float x, float y, float z) override {
        return view_[1] = x, view_[2] = y, view_[3] = z, 0;
    }
    int SetStereoView(float, float) override { return 0; }
    int SetCalibratMode(int) override { return 0; }
    int SetStereoViewMode(int) override { return 0; }
    int GetStereoPerspectiveFovy(float* fovy) override { return *fovy = view_[0], 0; }
    int GetStereoEyeMoveDistance(int axis, float* distance) override {
        return *distance = view_[4 + axis], 0;
    }
    int GetStereoRotate(float* x, float* y, float* z) override {
        return *x = view_[1], *y = view_[2], *z = view_[3], 0;
    }

private:
    Stage& stage_;
    const int type_;
    platform::WindowHandle window_ = 0;
    // Field of view, three rotations, then the eye's distance on three axes: the order in which
    // GetViewParam numbers them from 2049 on.
    float view_[7] = {};
};

class FakeFactory final : public CVideoRenderFactory {
public:
    std::unique_ptr<IKWVideoRender> CreateRender(int type) override {
        // So a type can be missing in two ways: no renderer at all for numbers out of range, or
        // one whose Open fails.
        if (type < RenderType::GDI || type > RenderType::OpenGL) return nullptr;
        return std::make_unique<FakeRender>(stage, type);
    }
    Stage stage;
};

// Has a size but no pixels, which is enough because the fakes never read the planes.
VideoDecodeOutput picture(int kind = PictureKind::Memory) {
    VideoDecodeOutput picture;
    picture.kind = kind;
    picture.widths[0] = picture.heights[0] = 64;
    return picture;
}

TEST(VideoRender, TakesTheFirstTypeThatWorksAndKeepsIt) {
    struct Case {
        const char* name;
        int set;  // 0: automatic
        std::vector<int> works;
        Events opened;
    };
    // In the first case 3 isn't there and 2 is taken although 1 would work, too. In the second, 4
    // fails and 3 comes before 1. Window 8 then gets the same type as window 7.
    for (const Case& c : {
             Case{"Direct3D is missing", 0, {1, 2}, {"open 2 7", "open 2 8"}},
             Case{"OpenGL fails and is not tried again", 4, {1, 3}, {"open 3 7", "open 3 8"}},
             Case{"as set", 1, {1, 2, 3}, {"open 1 7", "open 1 8"}},
             Case{"none", 0, {}, {}},
         }) {
        SCOPED_TRACE(c.name);
        FakeFactory factory;
        factory.stage.works = c.works;
        CVideoRender render(0, factory);
        if (c.set) {
            EXPECT_EQ(render.SetInt32(PropertyId::RenderType, c.set), 1);
        }
        // Automatic choice can't be asked for by number. Both refused values must leave the type
        // set above in force, as the events show.
        EXPECT_EQ(render.SetInt32(PropertyId::RenderType, 0), 0);
        EXPECT_EQ(render.SetInt32(PropertyId::RenderType, 5), 0);
        const int expected = c.works.empty() ? -1 : 0;
        EXPECT_EQ(render.SetDisplayRegion(7, 0, nullptr, nullptr), expected);
        // 63 is the highest region; 64 is refused in a later test.
        EXPECT_EQ(render.SetDisplayRegion(8, 63, nullptr, nullptr), expected);
        EXPECT_EQ(factory.stage.events, c.opened);
        if (c.works.empty()) {
            // The number that vexo.h gives to VEXO_ERROR_REGION.
            EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), 31);
            EXPECT_EQ(render.Render(picture(), 0), -1);
        }
    }
}

TEST(VideoRender, RectanglesAreEvenOrAbsent) {
    FakeFactory factory;
    CVideoRender render(0, factory);
    // Each edge goes up to the next even number: 1, 3, 101, 77 arrive as 2, 4, 102, 78.
    const Rect odd{1, 3, 101, 77};
    // Its bottom lies above its top, so it counts as no rectangle and the whole picture is
    // rendered.
    const Rect absent{1, 1, 101, 0};
    render.SetDisplayRegion(7, 0, &odd, nullptr);
    render.Render(picture(), 0);
    render.SetDisplayRegion(7, 0, &absent, nullptr);
    render.Render(picture(), 0);
    // Window 7 is opened once: setting the same window again changes the rectangle and keeps the
    // renderer.
    EXPECT_EQ(factory.stage.events, (Events{"open 1 7", "render 1 7", "2,4,102,78", "render 1 7"}));
}

TEST(VideoRender, SecondRegionIsDrawnByItsSelectorAlone) {
    FakeFactory factory;
    CVideoRender render(0, factory);
    render.SetDisplayRegion(7, 0, nullptr, nullptr);
    render.SetWindow(8, CVideoRender::kSecondRegion);  // its renderer comes with the first picture
    render.Render(picture(), 0);
    render.SetSecondRegion(true);
    render.Render(picture(), 0);
    render.Render(picture(), CVideoRender::kSecondRegion);
    // The first picture goes to both windows and opens the renderer of 8. Once the second region
    // is switched on, selector 0 reaches 7 alone, and 8 waits for its own selector.
    EXPECT_EQ(factory.stage.events,
              (Events{"open 1 7", "render 1 7", "open 1 8", "render 1 8", "render 1 7", "render 1 8"}));
}

TEST(VideoRender, AnotherWindowTakesANewRenderer) {
    FakeFactory factory;
    CVideoRender render(0, factory);
    render.SetDisplayRegion(7, 0, nullptr, nullptr);
    render.SetDisplayRegion(8, 0, nullptr, nullptr);
    render.CleanScreen(0, 0, 0, 1, 0);
    render.SetDisplayRegion(9, 0, nullptr, nullptr);
    render.Close();
    // Window 7 is left without a "clean" because no colour had been given yet. After CleanScreen,
    // window 8 is filled once more when 9 takes its place, and 9 when all is closed.
    EXPECT_EQ(factory.stage.events,
              (Events{"open 1 7", "open 1 8", "clean 1 8", "clean 1 8", "open 1 9", "clean 1 9"}));
    EXPECT_EQ(render.SetDisplayRegion(9, 64, nullptr, nullptr), -1);
}

class FakeDecoder final : public IDecodeRender {
public:
    // The results tell which way a picture took: 1 is the whole picture, 2 the second region, and
    // with a part its right edge comes back.
    int Present(const VideoDecodeOutput&, const int* part) override { return part ? part[2] : 1; }
    int PresentSecondRegion(const VideoDecodeOutput&, const int*) override { return 2; }
    int SetDisplayWindow(std::uintptr_t) override { return 0; }
    int SetDrawCallback(IKWVideoRenderCallback* callback, int region) override {
        drawn = callback ? region : -1;
        return 0;
    }
    int drawn = -1;
};

TEST(VideoRender, DecoderShowsItsOwnPictures) {
    FakeFactory factory;
    FakeDecoder decoder;
    CVideoRender render(0, factory);
    VideoDecodeOutput unsized;
    unsized.kind = PictureKind::HardwareSurface;
    // Without a decoder nobody can show such a picture.
    EXPECT_EQ(render.Render(unsized, 0), -1);
    render.SetDecodeRender(&decoder);
    EXPECT_EQ(render.Render(unsized, 0), 1);
    EXPECT_EQ(render.Render(unsized, CVideoRender::kSecondRegion), 2);
    const Rect part{0, 0, 99, 50};
    render.SetDisplayRegion(7, 0, &part, nullptr);
    // The right edge of 99 was rounded up to 100 before the decoder got it, as for renderers.
    EXPECT_EQ(render.Render(picture(PictureKind::PresentedByDecoder), 0), 100);
    // Any callback that isn't null will do here, since the fake only remembers the region.
    render.SetDrawCallback(&render, 3);
    EXPECT_EQ(decoder.drawn, 3);
    render.SetDrawCallback(nullptr, 3);
    EXPECT_EQ(decoder.drawn, -1);
}

TEST(VideoRender, ViewValuesAreReadBack) {
    FakeFactory factory;
    CVideoRender render(0, factory);
    double value = -1;
    // Succeeds without a view, but leaves the value alone.
    EXPECT_EQ(render.GetViewParam(0, 2049, &value), 1);
    EXPECT_EQ(value, -1);  // no view yet
    render.SetDisplayRegion(7, 0, nullptr, nullptr);
    // Stores 1 to 7 in the order of the numbers, so 2049 + i must read back as 1 + i. The numbers
    // on either side, 2048 and 2056, are refused.
    render.SetStereoPerspectiveFovy(0, 1);
    render.SetStereoRotate(0, 2, 3, 4);
    for (int axis = 0; axis < 3; ++axis)
        render.SetStereoEyeMoveDistance(0, axis, static_cast<float>(5 + axis));
    for (int i = 0; i < 7; ++i) {
        EXPECT_EQ(render.GetViewParam(0, 2049 + i, &value), 1);
        EXPECT_EQ(value, 1 + i);
    }
    EXPECT_EQ(render.GetViewParam(0, 2048, &value), 0);
    EXPECT_EQ(render.GetViewParam(0, 2056, &value), 0);
}

// Has no expectations of its own: it fails by a crash or by never ending, or when a tool that
// watches threads reports a race.
TEST(VideoRender, RegionsComeAndGoWhilePicturesAreShown) {
    FakeFactory factory;
    CVideoRender render(0, factory);
    std::atomic<bool> done = false;
    std::thread timer([&] {
        while (!done) render.Render(picture(), 0);
    });
    for (int i = 0; i < 300; ++i) {
        render.SetDisplayRegion(static_cast<platform::WindowHandle>(1 + i % 5), i % 64, nullptr, nullptr);
        render.SetStereoRotate(i % 64, 1, 2, 3);
        render.VerticalSyncEnable(i % 2);
        // Ends the region that was set 32 rounds ago: region 0 comes in round 0, goes in round 32
        // and returns in round 64. So there are up to 32 at a time while the other thread renders.
        render.DelWindow((i + 32) % 64);
    }
    // Has to come before join, or the other thread would never leave its loop.
    done = true;
    timer.join();
}

}  // namespace
}  // namespace qzplay
