// Picture files of what ports show.

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

namespace {

constexpr uintptr_t kNoWindowInTime = static_cast<uintptr_t>(-1);
constexpr int kPort = 1;

using testkit::waitFor;

// One port shows the record, a test takes picture files from it, and shownIn tells by the pixels
// which picture a file holds. So the tests check what is in a file and not just the result of a
// call.
class PictureExports : public testing::Test {
protected:
    static void SetUpTestSuite() { ::setenv("VAULTINE_SOUND", "virtual", 1); }
    void TearDown() override { VEXO_CloseFile(kPort); }

    // A port without a window that pauses at this picture.
    void showPicture(int number) {
        ASSERT_EQ(VEXO_OpenFile(kPort, record.c_str()), 1);
        ASSERT_EQ(VEXO_Play(kPort, kNoWindowInTime), 1);
        // Paused first, or play would move on from the picture that is sought.
        ASSERT_EQ(VEXO_Pause(kPort, 1), 1);
        ASSERT_EQ(VEXO_SetCurrentFrameNum(kPort, number), 1);
        // The search may go on after the call has returned, so the number is polled.
        ASSERT_TRUE(waitFor([=] { return VEXO_GetCurrentFrameNum(kPort) == number; }));
    }
    // Which picture of the record a file shows.
    static int shownIn(const std::filesystem::path& file) {
        // Decoded once and kept for later calls. The pictures of plain.h264 have the same numbers
        // as those of plain.zav, which makes the two comparable.
        static const auto clip = testkit::pixelsOf(testkit::clip("plain.h264"));
        return testkit::pictureIn(file, clip);
    }

    const std::string record = testkit::clip("plain.zav").string();
    const testkit::TempFolder folder;
};

TEST_F(PictureExports, SaveThePictureThatStandsThere) {
    showPicture(60);
    // The first name lies in folders that don't exist yet; the export has to make them.
    const struct {
        int kind;
        const char* name;
    } kinds[] = {{VEXO_PICTURE_BMP, "new/folder/32.bmp"},
                 {VEXO_PICTURE_BMP_24, "24.bmp"},
                 {VEXO_PICTURE_JPEG, "best.jpg"},
                 {VEXO_PICTURE_JPEG_70, "70.jpg"},
                 {VEXO_PICTURE_TIFF, "picture.tiff"}};
    for (const auto& [kind, name] : kinds) {
        EXPECT_EQ(VEXO_CatchPicEx(kPort, (folder / name).c_str(), kind), 1) << name;
        EXPECT_EQ(shownIn(folder / name), 60) << name;
    }
    const auto file = folder / "after.jpg";
    // Each row starts where the one before left the port: 60, 61, 62, 61, 60.
    const struct {
        const char* name;
        int (*step)(int port);
        int number;
    } steps[] = {{"forward", VEXO_OneByOne, 61},
                 {"forward again", VEXO_OneByOne, 62},
                 {"back", VEXO_OneByOneBack, 61},
                 {"back again", VEXO_OneByOneBack, 60}};
    for (const auto& [name, step, number] : steps) {
        ASSERT_EQ(step(kPort), 1) << name;
        // Taken straight after the step, without a wait: a step has to return with its picture in
        // place.
        EXPECT_EQ(VEXO_CatchPicEx(kPort, file.c_str(), VEXO_PICTURE_JPEG), 1);
        EXPECT_EQ(shownIn(file), number) << name;
    }
    ASSERT_EQ(VEXO_Pause(kPort, 0), 1);
    // More than the steps have reached, so it is play that moved on.
    ASSERT_TRUE(waitFor([] { return VEXO_GetCurrentFrameNum(kPort) > 62; }));
    EXPECT_EQ(VEXO_CatchPic(kPort, file.c_str()), 1);
    EXPECT_GE(shownIn(file), 60) << "while it plays";
}

TEST_F(PictureExports, TellWhenTheirPictureWasRecorded) {
    showPicture(0);
    ASSERT_EQ(VEXO_SetPlaySpeed(kPort, 8), 1);
    ASSERT_EQ(VEXO_Pause(kPort, 0), 1);
    const auto file = folder / "picture.jpg";
    // Ends with the last picture, 99. The record starts at second 0 and has 25 pictures a second,
    // so picture 60 has to carry second 60 / 25 = 2. Play goes on between the calls, hence date
    // and picture must come from one and the same call.
    for (int number = 0; number < 99;) {
        // Fresh each round, so that an old date can't pass for a new one.
        VEXO_TIME time{};
        ASSERT_EQ(VEXO_CatchDatedPic(kPort, file.c_str(), VEXO_PICTURE_JPEG, &time), 1);
        number = shownIn(file);
        ASSERT_EQ(time.second, number / 25);
    }
}

TEST_F(PictureExports, GivePicturesInMemory) {
    showPicture(30);
    // 307,200 bytes for the pixels at four bytes each, and 4,096 more for what a file has besides
    // them.
    std::vector<unsigned char> buffer(320 * 240 * 4 + 4096);
    const int room = static_cast<int>(buffer.size());
    int size = 0;
    const struct {
        const char* name;
        std::function<int(int room)> get;
    } files[] = {
        {"32.bmp", [&](int most) { return VEXO_GetPicBMP(kPort, buffer.data(), most, &size); }},
        {"24.bmp", [&](int most) { return VEXO_GetPicBMPEx(kPort, buffer.data(), most, &size, 0, 0, 24); }},
        {"picture.jpg", [&](int most) { return VEXO_GetPicJPEG(kPort, buffer.data(), most, &size, 90); }},
        {"picture.tiff", [&](int most) { return VEXO_GetPicTIFF(kPort, buffer.data(), most, &size); }},
    };
    for (const auto& [name, get] : files) {
        SCOPED_TRACE(name);
        ASSERT_EQ(get(room), 1);
        testkit::writeFile(folder / name, {buffer.data(), static_cast<std::size_t>(size)});
        EXPECT_EQ(shownIn(folder / name), 30);
        // The size just reported is exactly enough, and one byte less is refused. The error is the
        // same for JPEG and TIFF, whatever its name says.
        EXPECT_EQ(get(size), 1);
        EXPECT_EQ(get(size - 1), 0);
        EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_BMP);
    }
    ASSERT_EQ(VEXO_GetPicBMPEx(kPort, buffer.data(), room, &size, 101, 51, 24), 1);
    // A row of 101 pixels has 303 bytes, filled up to 304 because BMP rows end on a multiple of
    // four. With 54 bytes of headers that makes 15,558.
    EXPECT_EQ(size, 54 + 51 * 304);
    EXPECT_EQ(VEXO_GetPicBMPEx(kPort, buffer.data(), room, &size, 321, 0, 24), 0);

    VEXO_YUV_FRAME frame;
    ASSERT_EQ(VEXO_GetLastYUVFrame(kPort, &frame), 1);
    EXPECT_EQ(frame.time.second, 1);
    // Half of 320: I420 has its colours at half the width.
    EXPECT_EQ(frame.strides[1], 160);
    const auto planes = folder / "planes.bmp";
    // One pointer and one length for three planes: they have to lie in one run, 76,800 + 19,200 +
    // 19,200 = 115,200 bytes.
    ASSERT_EQ(
        VEXO_ConvertToBmpFile(frame.planes[0], 320 * 240 * 3 / 2, 320, 240, VEXO_DATA_I420, planes.c_str()),
        1);
    EXPECT_EQ(shownIn(planes), 30);
}

TEST_F(PictureExports, TakeThePictureOfATime) {
    std::vector<unsigned char> buffer(320 * 240 * 4 + 4096);
    VEXO_TIME_PICTURE request{};
    request.kind = VEXO_PICTURE_JPEG;
    request.buffer = buffer.data();
    request.size = static_cast<int>(buffer.size());
    const auto file = folder / "picture.jpg";
    // The record begins at 9:00:00, so second 2 is picture 2 * 25 = 50. A time of zeros takes the
    // first picture.
    const struct {
        VEXO_TIME time;
        int number;
    } cases[] = {{{}, 0}, {{2024, 3, 15, 9, 0, 2, 0}, 50}, {{2024, 3, 15, 9, 0, 3, 0}, 75}};
    for (const auto& [time, number] : cases) {
        request.time = time;
        ASSERT_EQ(VEXO_GetTimePicture(record.c_str(), &request, 0, 0), 1) << number;
        testkit::writeFile(file, {buffer.data(), static_cast<std::size_t>(request.written)});
        EXPECT_EQ(shownIn(file), number);
    }
    // The second before the first picture and the one after the last: 100 pictures end within
    // 9:00:03.
    for (const VEXO_TIME& beyond : {VEXO_TIME{2024, 3, 15, 8, 59, 59, 0}, {2024, 3, 15, 9, 0, 4, 0}}) {
        request.time = beyond;
        EXPECT_EQ(VEXO_GetTimePicture(record.c_str(), &request, 0, 0), 0) << beyond.second;
        EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_RECORD_OPEN);
    }
    // Zeros again, so that a refusal below is due to the file and not to the time.
    request.time = {};
    const std::filesystem::path clips = std::filesystem::path(record).parent_path();
    for (const char* const without : {"missing.zav", "pcm_s16le.wav", "encrypted.zav", "record.key"}) {
        EXPECT_EQ(VEXO_GetTimePicture((clips / without).c_str(), &request, 0, 0), 0) << without;
        EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_RECORD_OPEN);
    }
    int port = 0;
    EXPECT_EQ(VEXO_GetFreePort(&port), 1);
    EXPECT_EQ(port, 101) << "no port was needed";
    // TearDown closes kPort alone.
    VEXO_CloseFile(port);
}

TEST_F(PictureExports, FollowLinksAndReplaceNoDevice) {
    showPicture(60);
    const auto link = folder / "link.jpg", null = folder / "null";
    std::filesystem::create_symlink("target.jpg", link);  // which isn't there yet
    std::filesystem::create_symlink("/dev/null", null);
    // The first round makes the target, the second has to replace a file that is there.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(VEXO_CatchPicEx(kPort, link.c_str(), VEXO_PICTURE_JPEG), 1);
        EXPECT_EQ(shownIn(folder / "target.jpg"), 60);
    }
    // Renaming a finished file onto the link would have put a plain file in its place.
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    EXPECT_EQ(VEXO_CatchPic(kPort, null.c_str()), 1);
    EXPECT_TRUE(std::filesystem::is_symlink(null));
}

TEST_F(PictureExports, LeaveNoHalfFile) {
    showPicture(0);
    const auto old = folder / "old.bmp";
    testkit::writeFile(old, std::vector<std::uint8_t>(10));
    // By default the signal would end the process at the limit; ignored, it leaves the write to
    // fail with an error.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit all{};
    ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &all), 0);
    // A 32-bit picture needs more than 307,200 bytes, so 100,000 stop it midway. The hard limit
    // stays as it was, or the soft one couldn't be raised again.
    const rlimit full{100'000, all.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &full), 0);
    // Result and error are kept until the limit is lifted, as it holds for whatever else the
    // process writes, too.
    const int result = VEXO_CatchPicEx(kPort, old.c_str(), VEXO_PICTURE_BMP);
    const int error = VEXO_GetLastErrorEx();
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &all), 0);
    EXPECT_EQ(result, 0);
    EXPECT_EQ(error, VEXO_ERROR_WRITE);
    EXPECT_EQ(testkit::readFile(old).size(), 10u);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1)
        << "nothing beside it";
}

TEST_F(PictureExports, TellWhyThereIsNoFile) {
    showPicture(0);
    const std::vector<unsigned char> yuv(16 * 16 * 3 / 2);
    // The second path treats file.bmp as a folder. The first case has to write that file before,
    // else the missing folder might just be made.
    const std::string file = folder / "file.bmp", below = folder / "file.bmp/below.bmp";
    const int size = static_cast<int>(yuv.size());
    const auto convert = [&](int bytes, int width, int type) {
        return VEXO_ConvertToBmpFileEx(yuv.data(), bytes, width, 16, type, file.c_str(), 1);
    };
    const struct {
        const char* name;
        std::function<int()> call;
        int error;  // 0: it works
    } cases[] = {
        {"picture", [&] { return convert(size, 16, VEXO_DATA_I420); }, 0},
        {"stretched", [&] { return VEXO_CatchResizePic(kPort, file.c_str(), 33, 17, VEXO_PICTURE_JPEG); }, 0},
        {"below a file", [&] { return VEXO_CatchPic(kPort, below.c_str()); }, VEXO_ERROR_WRITE},
        {"no folder", [] { return VEXO_CatchPic(kPort, "file.bmp"); }, VEXO_ERROR_FOLDER},
        {"no name", [] { return VEXO_CatchPic(kPort, nullptr); }, VEXO_ERROR_FOLDER},
        {"short buffer", [&] { return convert(size - 1, 16, VEXO_DATA_I420); }, VEXO_ERROR_ARGUMENT},
        {"sound", [&] { return convert(size, 16, VEXO_DATA_PCM16); }, VEXO_ERROR_ARGUMENT},
        {"no width", [&] { return convert(size, 0, VEXO_DATA_I420); }, VEXO_ERROR_ARGUMENT},
        {"no buffer", [] { return VEXO_GetPicBMP(kPort, nullptr, 0, nullptr); }, VEXO_ERROR_ARGUMENT},
        {"no pixels",
         [&] { return VEXO_ConvertToJpegFile(nullptr, 16, 16, VEXO_DATA_I420, 50, file.c_str()); },
         VEXO_ERROR_ARGUMENT},
    };
    for (const auto& [name, call, error] : cases) {
        std::thread([&, name = name] {  // success leaves the error of the thread as it was
            EXPECT_EQ(call(), error == 0) << name;
            EXPECT_EQ(VEXO_GetLastErrorEx(), error) << name;
        })
            .join();
    }
}

}  // namespace
