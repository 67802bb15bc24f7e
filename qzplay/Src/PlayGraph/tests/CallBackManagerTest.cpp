/*
 * Checks which of the caller's functions CCallBackManager calls, in what order and with what
 * values. The tests set plain functions, feed the manager pictures, sound, private data or events,
 * and compare the texts that the functions left in Heard. Windows and an overlay are played by
 * small classes, so that posted messages and drawing can be seen too. Two tests bring in a second
 * thread: one for the end of a file, one for functions replaced while they are called.
 */
#include "qzplay/Src/PlayGraph/CallBackManager.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "platform/event.h"
#include "platform/surface.h"
#include "qzplay/Src/PortManager/PortManager.h"

namespace {

using namespace qzplay;

// What the caller's functions were told, one text a call.
class Heard {
public:
    // The first exchange yields the empty gap and leaves a blank for the later ones, so parts are
    // parted by blanks with none in front.
    template <class... Parts>
    static void note(const Parts&... parts) {
        std::ostringstream text;
        const char* gap = "";
        ((text << std::exchange(gap, " ") << parts), ...);
        calls_.push_back(text.str());
    }
    // Empties the list as it hands it out, so the next comparison sees only calls made since.
    static std::vector<std::string> take() { return std::exchange(calls_, {}); }

private:
    // Static because the functions given to the manager are plain pointers and can capture
    // nothing. There is no lock, so only functions called on the test's own thread may note here.
    static inline std::vector<std::string> calls_;
};
using Calls = std::vector<std::string>;

std::string text(const unsigned char* data, int length) {
    return {reinterpret_cast<const char*>(data), static_cast<std::size_t>(length)};
}

// type_identity_t keeps the second argument out of the deduction: Function comes from the id
// alone, and a lambda without captures then converts to that pointer type. A lambda with the wrong
// parameters does not compile, although SetCallBack itself takes any function.
template <class Function>
void set(CCallBackManager& manager, CallBackId<Function> id, std::type_identity_t<Function> function,
         intptr_t user = 7) {
    EXPECT_EQ(manager.SetCallBack(id.number, reinterpret_cast<AnyFunction>(function), user), 1);
}

// 4 x 2 pixels in rows with a border.
struct Picture {
    // Rows are 8 bytes apart, but only 4 of them are picture in y and 2 in u and v. Packed without
    // the border, this reads abcdefghijkl, 12 bytes. The planes point into the strings of this
    // very object, so it has to be used in place and not copied.
    std::string y = "abcd....efgh....", u = "ij......", v = "kl......";
    VideoDecodeOutput output;
    Picture() {
        std::string* const planes[] = {&y, &u, &v};
        for (int i = 0; i < 3; ++i) {
            output.planes[i] = reinterpret_cast<std::uint8_t*>(planes[i]->data());
            output.strides[i] = 8;
            output.widths[i] = i ? 2 : 4;
            output.heights[i] = i ? 1 : 2;
        }
        output.kind = PictureKind::Memory;
    }
};

SP_FRAME_INFO keyFrame(int number) {
    SP_FRAME_INFO frame;
    frame.type = FrameType::Video;
    frame.number = number;
    frame.timeStamp = 40;
    frame.frameRate = 25;
    frame.width = 4;
    frame.height = 2;
    return frame;
}

void setPictureCalls(CCallBackManager& manager) {
    set(manager, CallBack::MultiFrameDec,
        [](int port, int decoder, const unsigned char* data, int size, const VEXO_FRAME_INFO* info,
           intptr_t user, int) { Heard::note("multi", port, decoder, text(data, size), info->type, user); });
    set(manager, CallBack::Decode,
        [](int, const VEXO_DECODE_INFO* info, const VEXO_DECODE_FRAME* frame, intptr_t) {
            Heard::note("decode", info->isSound, info->widths[0], info->strides[0], info->pcmLength,
                        frame->number);
        });
    set(manager, CallBack::Dec,
        [](int, const unsigned char* data, int size, const VEXO_FRAME_INFO* info, intptr_t user, int frame) {
            Heard::note("dec", text(data, size), info->width, info->height, info->timeStamp, info->type,
                        info->frameRate, user, frame);
        });
}

TEST(CallBackManager, DecodedPicturesAndSoundArriveInOrder) {
    CCallBackManager manager(5);
    setPictureCalls(manager);
    Picture picture;
    std::uint8_t samples[] = {'s', 'n', 'd', '!'};
    AudioDecodeOutput sound;
    sound.pcm = samples;
    sound.length = 4;
    sound.sampleRate = 8000;
    sound.bits = 16;
    sound.channels = 1;
    SP_FRAME_INFO audio;
    audio.type = FrameType::Audio;
    audio.number = 10;

    // The Decode function sees the planes as they lie, with width 4 and stride 8, while the other
    // two get packed bytes. The closing 7 9 of dec are the user value from set() and the frame
    // number.
    const Calls video{"multi 5 1 abcdefghijkl 3 7", "decode 0 4 8 0 9", "dec abcdefghijkl 4 2 40 3 25 7 9"};
    // For sound the picture fields of dec carry other things: width is the channels (1), height
    // the bits (16) and the frame rate the sample rate (8000).
    const Calls heard{"decode 1 0 0 4 10", "dec snd! 1 16 0 101 8000 7 10"};
    const struct {
        int stream;
        Calls video, sound;
    } cases[] = {{3, video, heard}, {1, video, {}}, {2, {}, heard}};
    // Stream 1 lets only pictures through, 2 only sound and 3 both. The choice holds for all three
    // functions alike.
    for (const auto& expected : cases) {
        EXPECT_EQ(manager.SetInt32(PropertyId::DecodeCallbackStream, expected.stream), 1);
        manager.OnVideoDecoded(picture.output, keyFrame(9), 1);
        EXPECT_EQ(Heard::take(), expected.video) << expected.stream;
        manager.OnAudioDecoded(sound, audio);
        EXPECT_EQ(Heard::take(), expected.sound) << expected.stream;
    }
    // A picture without bytes is described, not copied.
    manager.SetInt32(PropertyId::DecodeCallbackStream, 3);
    for (auto& plane : picture.output.planes) plane = nullptr;
    manager.OnVideoDecoded(picture.output, keyFrame(9));
    EXPECT_EQ(Heard::take(), Calls{"decode 0 4 8 0 9"});
}

TEST(CallBackManager, CallersReplaceSoundWithinItsRoom) {
    CCallBackManager manager(5);
    std::uint8_t samples[] = {1, 2, 3, 4};
    std::uint8_t room[3] = {};
    AudioDecodeOutput sound;
    sound.pcm = samples;
    sound.length = sizeof samples;
    sound.sampleRate = 8000;
    AudioDecodeOutput target;
    target.pcm = room;
    target.capacity = sizeof room;
    EXPECT_FALSE(manager.OnAudioProcess(sound, target));
    set(manager, CallBack::DecodeDataProcess, [](int, const VEXO_SOUND* from, VEXO_SOUND* to, intptr_t) {
        // Fills the room from the back of the sound: 4, 3, 2. It then claims 4 bytes, and the
        // manager must cut that to the 3 there are. The sample rate is left alone here, so the
        // 8000 expected below has to come from the source.
        for (int i = 0; i < to->capacity; ++i) to->data[i] = from->data[from->length - 1 - i];
        to->length = from->length;  // more than there is room for
    });
    EXPECT_TRUE(manager.OnAudioProcess(sound, target));
    EXPECT_EQ(target.pcm, room);
    EXPECT_EQ(target.length, 3);
    EXPECT_EQ(room[0], 4);
    EXPECT_EQ(target.sampleRate, 8000);
}

// The functions are set in the reverse of the order in which they are expected, so the order of
// setting cannot make this pass.
TEST(CallBackManager, ShownPicturesArriveInOrder) {
    CCallBackManager manager(5);
    set(manager, CallBack::DoubleVisibleDec,
        [](int, const unsigned char* picture, int size, int, int, const unsigned char* second, int secondSize,
           int, int, intptr_t) { Heard::note("double", text(picture, size), text(second, secondSize)); });
    set(manager, CallBack::Display,
        [](int, const unsigned char* picture, int size, int width, int height, int time, int type, intptr_t) {
            Heard::note("display", text(picture, size), width, height, time, type);
        });
    set(manager, CallBack::VisibleDec,
        [](int, const unsigned char*, int, const VEXO_FRAME_INFO*, intptr_t, int frame) {
            Heard::note("visible", frame);
        });
    set(manager, CallBack::VisibleDecode,
        [](int, const VEXO_DECODE_INFO*, const VEXO_DECODE_FRAME* frame, intptr_t) {
            Heard::note("record", frame->delay);
        });
    Picture picture;
    Picture second;
    // As long as the old text, 16 characters, so it goes into the buffer to which output.planes[0]
    // already points.
    second.y = "ABCD    EFGH    ";
    Calls expected{"record 900", "visible 3", "display abcdefghijkl 4 2 40 3"};
    manager.OnVideoShown(picture.output, nullptr, keyFrame(3), 900);
    EXPECT_EQ(Heard::take(), expected);
    // Only with a second picture is the double function called, after the others. Its chroma was
    // left as it was, hence ijkl at the end of both texts.
    manager.OnVideoShown(picture.output, &second.output, keyFrame(3), 900);
    expected.emplace_back("double abcdefghijkl ABCDEFGHijkl");
    EXPECT_EQ(Heard::take(), expected);
}

// Notes into the same list as the caller's functions, so that the order between overlay and
// functions can be compared.
class OverlayNotes : public IOverlay {
public:
    void Input(const void*, int kind, int length, int frame) override {
        Heard::note("overlay", kind, length, frame);
    }
    void Draw(platform::WindowHandle, platform::Surface&) override { Heard::note("overlay draws"); }
};

TEST(CallBackManager, PrivateDataGoToThoseWhoKnowThem) {
    OverlayNotes overlay;
    CCallBackManager manager(5, &overlay);
    set(manager, CallBack::Data,
        [](int, const unsigned char*, int length, intptr_t) { Heard::note("data", length); });
    set(manager, CallBack::GPS,
        [](const unsigned char*, int length, intptr_t) { Heard::note("gps", length); });
    set(manager, CallBack::IVS,
        [](const unsigned char*, int kind, int, int frame, intptr_t detail, intptr_t) {
            // For these two kinds detail is the address of a structure, for the others a plain
            // number. int{} has the values printed as numbers even if their type is a character
            // type.
            if (kind == VEXO_IVS_TRIPLE) {
                const auto* triple = reinterpret_cast<const VEXO_IVS_TRIPLE_DATA*>(detail);
                return Heard::note("triple", int{triple->values[0]}, int{triple->values[2]});
            }
            if (kind == VEXO_IVS_FIELDS)
                return Heard::note("fields", reinterpret_cast<const VEXO_IVS_FIELDS_DATA*>(detail)->fifth);
            Heard::note("ivs", kind, detail, frame);
        });
    // The private frames below are given no number of their own. The 77 in their calls is that of
    // the last video frame, so this has to come first.
    manager.OnVideoFrame(keyFrame(77));

    // The length is given because the text holds zeros and would otherwise end at the first.
    const std::string analysis("\x0D\0\0\0rest.", 9);
    // The order counts: for 7 the overlay comes before the IVS function, for 12 and 28 after it.
    // Type 24 goes by its length, as 9 bytes reach the overlay and the first 8 of the same bytes
    // do not. An empty payload reaches nobody, not even the Data function.
    const struct {
        int subType;
        std::string payload;
        Calls calls;
    } cases[] = {
        {7, "abc", {"data 3", "overlay 6 3 77", "ivs 6 6 77"}},
        {9, "abc", {"data 3"}},
        {10, "abc", {"data 3", "gps 3", "ivs 13 13 77"}},
        {11, "\xA1", {"data 1", "overlay 6 1 77", "ivs 6 6 77", "ivs 10 10 77"}},
        {12, "abc", {"data 3", "ivs 9 9 77", "overlay 9 3 77"}},
        {21, "abc", {"data 3", "triple 1 3"}},
        {22, "abc", {"data 3", "fields 70000"}},
        {24, analysis, {"data 9", "overlay 6 9 77", "ivs 6 6 77"}},
        {24, analysis.substr(0, 8), {"data 8", "ivs 16 16 77"}},
        {26, "abc", {"data 3", "ivs 18 18 77"}},
        {28, "abc", {"data 3", "ivs 21 21 77", "overlay 21 3 77"}},
        {28, "", {}},
    };
    for (const auto& [subType, payload, calls] : cases) {
        SP_FRAME_INFO frame;
        frame.type = FrameType::Data;
        frame.subType = subType;
        frame.prefix21 = {1, 2, 3};
        // More than 16 bits can hold, so a field narrowed on the way would show.
        frame.prefix22.fifth = 70000;
        frame.payload = reinterpret_cast<const std::uint8_t*>(payload.data());
        frame.payloadLength = static_cast<int>(payload.size());
        manager.OnPrivateData(frame);
        EXPECT_EQ(Heard::take(), calls) << subType << ' ' << payload.size();
    }
}

TEST(CallBackManager, FramesCanBeTakenOut) {
    CCallBackManager manager(5);
    SP_FRAME_INFO frame = keyFrame(1);
    EXPECT_FALSE(manager.OnDemux(frame));
    set(manager, CallBack::Demux,
        [](int, const unsigned char*, int, VEXO_DEMUX_INFO* info, const VEXO_DEMUX_INFO_EX*, intptr_t user) {
            // The user value is 7, so frame 1 stays and frame 7 is taken out. The answer of
            // OnDemux is what the function left in drop.
            info->drop = info->number == user;
        });
    EXPECT_FALSE(manager.OnDemux(frame));
    frame.number = 7;
    EXPECT_TRUE(manager.OnDemux(frame));

    // Put together from packets, whose length it has.
    const std::uint8_t payload[4] = {};
    frame.payload = payload;
    frame.payloadLength = 4;
    // Differs from the 4 bytes of payload on purpose. The next function asks for the drop only if
    // both structures name the same start and the same length, so the return value tells whether
    // they agree.
    frame.frameLength = 188;
    set(manager, CallBack::Demux,
        [](int, const unsigned char* data, int length, VEXO_DEMUX_INFO* info, const VEXO_DEMUX_INFO_EX* more,
           intptr_t) { info->drop = more->frame == data && more->frameLength == length; });
    EXPECT_TRUE(manager.OnDemux(frame));

    EXPECT_FALSE(manager.OnWaterMark(frame));
    set(manager, CallBack::WaterMark, [](const unsigned char*, int result, int, int, int type, intptr_t) {
        Heard::note("mark", result, type);
    });
    frame.watermarkKind = 13;
    EXPECT_TRUE(manager.OnWaterMark(frame));
    frame.type = FrameType::Data;
    frame.subType = 5;
    frame.watermarkKind = 3;
    EXPECT_TRUE(manager.OnWaterMark(frame));
    EXPECT_EQ(Heard::take(), (Calls{"mark -1 7", "mark 1 3"}));
    set(manager, CallBack::WaterMarkEx,
        [](int, const unsigned char*, VEXO_PACKED_TIME, int, int, int, int, intptr_t) {
            Heard::note("mark ex");
        });
    // With both functions set, only the extended one is called.
    EXPECT_TRUE(manager.OnWaterMark(frame));
    EXPECT_EQ(Heard::take(), Calls{"mark ex"});
}

class Window : public platform::Window {
public:
    bool alive() const override { return true; }
    bool post(unsigned message, std::uintptr_t first, std::intptr_t second) override {
        // Both message parameters carry the port, 5.
        EXPECT_EQ(first, 5U);
        EXPECT_EQ(second, 5);
        last = message;
        return true;
    }
    std::atomic<unsigned> last = 0;
};

TEST(CallBackManager, TellsOfANewPictureSizeOnce) {
    const auto window = std::make_shared<Window>();
    platform::registerWindow(0x5005, window);
    CCallBackManager manager(5);
    manager.SetEncChangeMsg(0x5005, 1025);
    set(manager, CallBack::EncTypeChangeEx,
        [](int, intptr_t, int width, int height) { Heard::note("size", width, height); });
    set(manager, CallBack::EncTypeChange, [](int, intptr_t) { Heard::note("change"); });
    SP_FRAME_INFO frame = keyFrame(1);
    // The second call brings the same 4 x 2 and stays silent. The plain function is told before
    // the one with the size.
    manager.OnBeforeShow(frame);
    manager.OnBeforeShow(frame);
    EXPECT_EQ(Heard::take(), (Calls{"change", "size 4 2"}));
    EXPECT_EQ(window->last, 1025U);
    // A predicted frame with another width is not reported.
    frame.subType = VideoSubType::Predicted;
    frame.width = 8;
    manager.OnBeforeShow(frame);
    EXPECT_EQ(Heard::take(), Calls{});
    // The next key frame is 4 x 2 again, the size already told. Only forgetting it makes it news.
    manager.ForgetPictureSize();
    manager.OnBeforeShow(keyFrame(2));
    EXPECT_EQ(Heard::take().size(), 2U);
    platform::unregisterWindow(0x5005);
}

TEST(CallBackManager, FileEndIsToldOnAThreadOfItsOwn) {
    // Declared before the manager and so destroyed after it, since the function on the other
    // thread writes here through the user value.
    struct Told {
        std::thread::id thread;
        platform::Event event;
    } told;
    const auto window = std::make_shared<Window>();
    platform::registerWindow(0x5006, window);
    CPortMgr& ports = CPortMgr::GetInstance();
    CCallBackManager manager(5);
    manager.SetFileEndMsg(0x5006, 1026);
    set(
        manager, CallBack::FileEnd,
        [](int port, intptr_t user) {
            auto& mine = *reinterpret_cast<Told*>(user);
            mine.thread = std::this_thread::get_id();
            // The thread id is stored and the port stopped before the event is set, so the test
            // reads both only once they are done.
            CPortMgr::GetInstance().SetPortState(port, PortState::Stopped);
            mine.event.set();
        },
        reinterpret_cast<intptr_t>(&told));
    ports.SetPortState(5, PortState::Playing);
    manager.OnFileEnd();
    told.event.wait();
    // Read as soon as the function has set the event, so the message has to be posted before the
    // function is called.
    EXPECT_EQ(window->last, 1026U);
    EXPECT_NE(told.thread, std::this_thread::get_id());

    manager.OnFileEnd();  // stopped meanwhile
    EXPECT_FALSE(told.event.wait(20));
    // The port manager is shared by the whole process. Port 5 is given back as free, under its
    // mutex, so that its state does not reach other tests.
    const CKWAutoMutexLock idle(ports.GetMutex(5));
    ports.SetPortState(5, PortState::Free);
    platform::unregisterWindow(0x5006);
}

TEST(CallBackManager, CallersDrawOverPictures) {
    OverlayNotes overlay;
    CCallBackManager manager(5, &overlay);
    set(manager, CallBack::Draw, [](int, const VEXO_CANVAS* canvas, intptr_t) {
        // First byte of the last row. The test finds it one pitch into the surface, so the canvas
        // has to be the memory of the surface and not a copy.
        canvas->pixels[canvas->stride * (canvas->height - 1)] = 99;
        Heard::note("draw");
    });
    set(manager, CallBack::DrawEx,
        [](int, int region, const VEXO_CANVAS*, intptr_t) { Heard::note("draw ex", region); });
    manager.SetDrawRegion(0, true);
    manager.SetDrawRegion(63, true);
    const auto surface = platform::Surface::create(platform::PixelFormat::BGRA, 4, 2);
    // Region 0 calls all three, region 1 was not switched on and gets the overlay alone, and
    // region 63 gets the overlay and DrawEx but not Draw.
    manager.Draw(0, surface.get(), 0);
    EXPECT_EQ(surface->pixels().planes[0][surface->pitch()], 99);
    manager.Draw(0, surface.get(), 1);
    manager.Draw(0, surface.get(), 63);
    EXPECT_EQ(Heard::take(),
              (Calls{"overlay draws", "draw", "draw ex 0", "overlay draws", "overlay draws", "draw ex 63"}));
}

TEST(CallBackManager, FunctionsChangeWhileTheyAreCalled) {
    CCallBackManager manager(5);
    // Each function accepts only user values of its own parity. If a call took the new function
    // with the old user value, say odd with 2, the check would fail.
    const VEXO_PercentCallBack even = [](int, int, intptr_t user) { EXPECT_EQ(user % 2, 0); };
    const VEXO_PercentCallBack odd = [](int, int, intptr_t user) { EXPECT_EQ(user % 2, 1); };
    std::atomic<bool> done = false;
    std::thread calling([&] {
        while (!done) manager.Call(CallBack::Percent, 50);
    });
    for (int i = 0; i < 20'000; ++i) set(manager, CallBack::Percent, i % 2 ? odd : even, i);
    done = true;
    calling.join();
}

TEST(CallBackManager, RefusesWhatItDoesNotKnow) {
    CCallBackManager manager(5);
    // A null function is accepted for each id from 8321 to 8357, while the neighbours on both
    // sides are refused.
    for (int id = 8321; id <= 8357; ++id) EXPECT_EQ(manager.SetCallBack(id, nullptr, 0), 1);
    EXPECT_EQ(manager.SetCallBack(8320, nullptr, 0), 0);
    EXPECT_EQ(manager.SetCallBack(8358, nullptr, 0), 0);
    EXPECT_EQ(manager.SetInt32(8359, 0), 0);
    EXPECT_EQ(manager.SetInt32(8359, 4), 0);
    EXPECT_EQ(manager.SetInt32(8357, 1), 0);
}

}  // namespace
