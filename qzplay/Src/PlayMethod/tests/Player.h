#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>
#include <map>
#include <mutex>
#include <vector>

#include "qzplay/Src/PlayMethod/PlayMethod.h"

// A port without a file, a screen or real time: numbered pictures go in, and what is shown when comes out.

namespace qzplay {

constexpr std::int64_t kMs = 1'000;
constexpr int kInterval = 40'000;
constexpr int kWidth = 64, kHeight = 48;

// Time stands still until the test lets it run; each tick comes exactly when it is wanted.
class TestClock : public IPlayClock {
public:
    std::int64_t Now() override { return now_; }
    int Register(IPlayTimer* object) override {
        object_ = object;
        video_ = audio_ = now_;
        return 0;
    }
    int Unregister(int) override {
        object_ = nullptr;
        return 1;
    }
    void WakeVideo(int) override { video_ = now_; }
    void WakeAudio(int) override { audio_ = now_; }

    // Work that takes its time.
    void spend(std::int64_t time) { now_ += time; }
    // `between` is called before each tick and may add frames.
    void run(
        std::int64_t time, const std::function<void()>& between = [] {}) {
        const std::int64_t end = now_ + time;
        for (int atOnce = 0; atOnce < 1000;) {
            between();
            const std::int64_t next = std::min(video_, audio_);
            if (!object_ || next > end) {
                now_ = std::max(now_, end);
                return;
            }
            atOnce = next > now_ ? 0 : atOnce + 1;
            now_ = std::max(now_, next);
            std::int64_t& due = next == video_ ? video_ : audio_;
            due = kNoTick;
            const std::int64_t wanted = &due == &video_ ? object_->OnVideoTick() : object_->OnAudioTick();
            due = std::min(due, wanted);
        }
        ADD_FAILURE() << "ticks without end";
    }

private:
    std::int64_t now_ = 5'000'000;
    std::int64_t video_ = kNoTick, audio_ = kNoTick;
    IPlayTimer* object_ = nullptr;
};

// The number of a picture is written into it, so that one whose memory was given away too early shows.
inline int readNumber(const VideoDecodeOutput& picture) {
    int number = 0;
    std::memcpy(&number, picture.planes[2] + (picture.heights[2] - 1) * picture.strides[2], sizeof number);
    return number;
}

class Screen : public IPlayMethod {
public:
    struct Event {
        std::int64_t time;
        int number;
        bool operator==(const Event&) const = default;
    };

    explicit Screen(IPlayClock& clock) : clock_(clock) {}

    void OnPlayVideo(VideoDecodeOutput* picture, SP_FRAME_INFO* frame, int thrown) override {
        std::unique_lock lock(mutex);
        EXPECT_EQ(readNumber(*picture), frame->number);
        if (frame->subType == VideoSubType::Key) --groupsWaiting;
        if (thrown) {
            ++this->thrown;
            return;
        }
        shown.push_back({clock_.Now(), frame->number});
        const auto drawNow = draw;
        lock.unlock();
        if (drawNow) drawNow();
    }
    void OnRefreshVideo(VideoDecodeOutput* picture, SP_FRAME_INFO* frame) override {
        std::lock_guard lock(mutex);
        EXPECT_EQ(readNumber(*picture), frame->number);
        refreshed.push_back({clock_.Now(), frame->number});
    }
    void OnPlayAudio(AudioDecodeOutput* sound, SP_FRAME_INFO* frame, int silent) override {
        if (silent) return;
        {
            std::lock_guard lock(mutex);
            soundEnd = std::max(soundEnd, clock_.Now()) +
                       static_cast<std::int64_t>(static_cast<float>(SoundTime(*sound)) / sound->tempo);
            heard.push_back({clock_.Now(), frame->number});
            tempo = sound->tempo;
        }
        if (const auto hearNow = std::exchange(hear, nullptr)) hearNow();
    }
    void OnPlayEnd() override {
        std::lock_guard lock(mutex);
        ended.push_back(clock_.Now());
    }
    int GetAudioRenderDelay(AudioDecodeOutput*) override {
        std::lock_guard lock(mutex);
        return hasSound ? static_cast<int>(std::max<std::int64_t>(soundEnd - clock_.Now(), 0) / kMs) : -1;
    }
    void ReleaseVideoBuffer(VideoDecodeOutput* picture, int) override {
        if (const auto letGoNow = std::exchange(letGo, nullptr)) letGoNow();
        std::lock_guard lock(mutex);
        EXPECT_EQ(lent.erase(picture->bufferHandle), 1u) << "given back twice";
    }
    int ThrowDeepAdaption(SP_FRAME_INFO*, int* thrown) override {
        *thrown = 0;
        return showLate;
    }
    int GetDecoderType() override { return decoderType; }
    int GetVideoKind() override { return videoKind; }

    std::vector<int> numbers() const {
        std::vector<int> result;
        for (const Event& event : shown) result.push_back(event.number);
        return result;
    }

    std::mutex mutex;
    std::function<void()> draw;
    std::function<void()> hear;   // once, the next sound
    std::function<void()> letGo;  // once, of the next picture
    std::atomic<bool> showLate{false};
    int decoderType = 1;
    int videoKind = VideoCodec::H264;
    std::vector<Event> shown, refreshed, heard;
    std::vector<std::int64_t> ended;
    int thrown = 0;
    int groupsWaiting = 0;
    bool hasSound = true;               // somebody listens
    std::int64_t soundEnd = 0;          // when the output has played all it has
    float tempo = 1;                    // of the last piece
    std::map<std::intptr_t, int> lent;  // pictures that the play method has

private:
    IPlayClock& clock_;
};

// Decodes pictures that stand in groups of `group`, in the order in which a file source delivers them.
class Decoder {
public:
    Decoder(CPlayMethod& method, Screen& screen, int group = 10)
        : method_(method), screen_(screen), group_(group) {}

    FrameNode node(int number) const {
        FrameNode node;
        node.number = node.frame.number = number;
        node.time = timeOf(number);
        node.frame.timeStamp = static_cast<std::uint16_t>(node.time);
        node.frame.type = FrameType::Video;
        node.frame.streamType = streamType;
        node.frame.subType = number % group_ == 0 ? VideoSubType::Key : VideoSubType::Predicted;
        node.frame.frameLength = 1000;
        return node;
    }
    // The result of AddVideoFrame; 0 when there is no memory for the picture.
    int add(int direction, int number) {
        method_.SetFrameSize(kWidth, kHeight);
        RefFrame* const memory = method_.GetRefFrame(nullptr, 1);
        if (!memory) return 0;
        VideoDecodeOutput picture;
        for (int i = 0; i < 3; ++i) {
            picture.planes[i] = memory->planes[i];
            picture.strides[i] = memory->widths[i];
            picture.widths[i] = i == 0 ? kWidth : kWidth / 2;
            picture.heights[i] = i == 0 ? kHeight : kHeight / 2;
        }
        if (ownMemory) {
            constexpr int kLuma = kWidth * kHeight;
            auto* const own = new std::uint8_t[kLuma * 3 / 2];
            for (int i = 0; i < 3; ++i) {
                picture.planes[i] = own + (i == 0 ? 0 : kLuma + (i - 1) * kLuma / 4);
                picture.strides[i] = picture.widths[i];
            }
            memory->borrowed = BorrowedPicture(
                own, [](void* picture) { delete[] static_cast<std::uint8_t*>(picture); }, own, own + kLuma);
        }
        std::memcpy(picture.planes[2] + (picture.heights[2] - 1) * picture.strides[2], &number,
                    sizeof number);
        picture.kind = PictureKind::Memory;
        picture.poolIndex = memory->index;
        {
            std::lock_guard lock(screen_.mutex);
            picture.bufferHandle = ++handles_;
            screen_.lent[handles_] = number;
            if (number % group_ == 0) ++screen_.groupsWaiting;
        }
        const int added = method_.AddVideoFrame(direction, &picture, node(number), interval, 0);
        if (added < 0) screen_.ReleaseVideoBuffer(&picture, 0);
        return added;
    }
    void end(int direction) { method_.AddVideoFrame(direction, nullptr, {}, 0, 1); }

    // Plays from `first` on, or back from it.
    void start(int direction, int first) {
        direction_ = direction;
        next_ = direction == 0 ? first : first / group_ * group_;
        last_ = first;
    }
    // Decodes one picture; false at the end of the file.
    bool step(int frames = 1 << 30) {
        if (next_ < 0 || next_ >= frames) return false;
        add(direction_, next_);
        if (direction_ == 0 || next_ < last_) {
            ++next_;
        } else {
            const int key = next_ / group_ * group_;
            last_ = key - 1;
            next_ = key - group_;
        }
        return true;
    }

    std::function<int(int)> timeOf = [](int number) { return number * 40; };  // as its stamp tells it, in ms
    bool ownMemory = false;
    int interval = kInterval;
    int streamType = StreamType::Unknown;

private:
    CPlayMethod& method_;
    Screen& screen_;
    const int group_;
    std::intptr_t handles_ = 0;
    int direction_ = 0;
    int next_ = 0;
    int last_ = 0;
};

// All of it on a clock of its own, with a decoder that is as far ahead as it may be.
struct Player {
    explicit Player(int openMode = 2, BlockBudget& budget = BlockBudget::OfMachine(), int port = 0,
                    int group = 10)
        : method(port, &screen, clock, budget), decoder(method, screen, group), most_(openMode == 0 ? 3 : 6) {
        method.SetOpenMode(openMode);
        method.SetDisplayBufferCount(12);
        EXPECT_EQ(method.Start(), 1);
    }
    ~Player() {
        method.Stop();
        EXPECT_TRUE(screen.lent.empty()) << screen.lent.size() << " pictures never came back";
    }

    void play(std::int64_t time, int frames = 1 << 30) {
        clock.run(time, [&] {
            while (hasRoom() && decoder.step(frames)) {
            }
        });
    }
    bool hasRoom() {
        return method.GetDirection() == 0 ? method.GetQueuedVideoCount() < most_ : screen.groupsWaiting <= 2;
    }

    TestClock clock;
    Screen screen{clock};
    CPlayMethod method;
    Decoder decoder;

private:
    const int most_;  // pictures that wait
};

}  // namespace qzplay
