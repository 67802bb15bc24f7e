// Flat views out of pictures of a fisheye camera, against the filter v360 of ffmpeg.
#include <cstdlib>

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
#include <libavutil/frame.h>
}

#include "benchmarks/Bench.h"
#include "qzplay/Src/ImageProcessor/FisheyeProc.h"
#include "qzplay/Src/ImageProcessor/VideoAlgorithmProc.h"

namespace {

using namespace qzplay;

// The filter text below repeats this size as 2048x2048, so both have to change together.
constexpr int kSide = 2048;
constexpr int kPictures = 25;

[[noreturn]] void fail(const char* what) {
    std::fprintf(stderr, "%s\n", what);
    std::exit(1);
}

// One flat view of 1280 x 1024, by one thread.
class FilterGraph {
public:
    FilterGraph() {
        graph_ = avfilter_graph_alloc();
        // Has to be set before filters join the graph, since they take their thread limit from it
        // then.
        graph_->nb_threads = 1;
        AVFilterInOut *inputs = nullptr, *outputs = nullptr;
        const char* const text =
            "buffer=video_size=2048x2048:pix_fmt=yuv420p:time_base=1/25[in];"
            "[in]v360=input=fisheye:output=flat:ih_fov=180:iv_fov=180:h_fov=80:v_fov=68:pitch=45:w=1280:h="
            "1024[out];"
            "[out]buffersink";
        // The text links each pad by a label or by its place, with a source and a sink of its own,
        // so no open inputs or outputs are left to connect.
        if (avfilter_graph_parse2(graph_, text, &inputs, &outputs) < 0 ||
            avfilter_graph_config(graph_, nullptr) < 0)
            fail("no filter v360");
        // The ends are found by their shape: a source has no inputs and a sink has no outputs,
        // while v360 has both.
        for (unsigned i = 0; i < graph_->nb_filters; ++i) {
            AVFilterContext* const filter = graph_->filters[i];
            if (filter->nb_inputs == 0) source_ = filter;
            if (filter->nb_outputs == 0) sink_ = filter;
        }
    }
    ~FilterGraph() { avfilter_graph_free(&graph_); }
    // A copy would free the same graph a second time.
    FilterGraph(const FilterGraph&) = delete;
    FilterGraph& operator=(const FilterGraph&) = delete;

    void operator()(AVFrame* picture) {
        AVFrame* made = av_frame_alloc();
        // KEEP_REF leaves the caller its reference. Without it the first call would empty the
        // frame, and the 24 calls after it would have nothing to pass on.
        if (av_buffersrc_add_frame_flags(source_, picture, AV_BUFFERSRC_FLAG_KEEP_REF) < 0 ||
            av_buffersink_get_frame(sink_, made) < 0)
            fail("v360 failed");
        av_frame_free(&made);
    }

private:
    AVFilterGraph* graph_ = nullptr;
    AVFilterContext* source_ = nullptr;
    AVFilterContext* sink_ = nullptr;
};

}  // namespace

int main() {
    AVFrame* frame = av_frame_alloc();
    frame->format = AV_PIX_FMT_YUV420P;
    frame->width = frame->height = kSide;
    if (av_frame_get_buffer(frame, 0) < 0) fail("no memory");
    VideoDecodeOutput picture;
    picture.kind = PictureKind::Memory;
    // The picture only points into the frame's memory, so both sides read the same pixels and the
    // frame must outlive both comparisons. In 4:2:0 the planes measure 2048, 1024 and 1024 a side.
    for (int i = 0; i < 3; ++i) {
        picture.planes[i] = frame->data[i];
        picture.strides[i] = frame->linesize[i];
        picture.widths[i] = picture.heights[i] = i ? kSide / 2 : kSide;
        // Noise fills whole rows, with the padding that the stride may add behind the visible
        // pixels.
        for (int byte = 0; byte < picture.strides[i] * picture.heights[i]; ++byte)
            frame->data[i][byte] = static_cast<std::uint8_t>(std::rand());
    }

    CVideoAlgorithmProc algorithms;
    algorithms.Start(std::make_unique<CFisheyeProc>());
    const auto change = [&](auto call) { algorithms.SetParams<CFisheyeProc>(call); };
    // Each view has the size that v360 makes, 1280 x 1024, but the peer makes only one of them for
    // each picture.
    change([](CFisheyeProc& fisheye) {
        VEXO_FISHEYE_PARAM views{};
        views.mainMountMode = VEXO_MOUNT_CEILING;
        views.mainCalibrateMode = 7;
        views.output = {1280, 1024};
        fisheye.SetFisheyeParams(views);
    });
    FilterGraph peer;
    const auto filter = [&] {
        for (int i = 0; i < kPictures; ++i) peer(frame);
    };
    // The times are for all 25 pictures: 100 ms in the report are 4 ms a picture.
    bench::compare(
        "25 fisheye pictures as four views",
        [&] {
            for (int i = 0; i < kPictures; ++i) algorithms.Process(picture, i);
        },
        "one view by v360", filter);
    bench::compare(
        "25 fisheye pictures while a view is dragged",
        [&] {
            for (int i = 0; i < kPictures; ++i) {
                // The view moves before each picture, so the time covers the change of parameters
                // as well as the picture made after it.
                change([](CFisheyeProc& fisheye) {
                    fisheye.EptzUpdateMap(
                        {.command = VEXO_EPTZ_MOVE, .target = 1, .value = 0, .x = 20, .y = 0});
                });
                algorithms.Process(picture, i);
            }
        },
        "one view by v360", filter);
    av_frame_free(&frame);
}
