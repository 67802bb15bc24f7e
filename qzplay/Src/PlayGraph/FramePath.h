#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "qzplay/Src/AudioRender/AudioRender.h"
#include "qzplay/Src/Common/CheckFrame.h"
#include "qzplay/Src/NetSource/INetFrame.h"
#include "qzplay/Src/PlayGraph/AwaitedPictures.h"
#include "qzplay/Src/PlayGraph/CallBackManager.h"
#include "qzplay/Src/PlayGraph/FrameDropping.h"
#include "qzplay/Src/PlayGraph/FrameGap.h"
#include "qzplay/Src/PlayGraph/HookDecryptor.h"
#include "qzplay/Src/PlayGraph/JumpAgreement.h"
#include "qzplay/Src/PlayGraph/PictureCache.h"
#include "qzplay/Src/PlayGraph/PictureChoice.h"
#include "qzplay/Src/PlayGraph/PicturePipeline.h"
#include "qzplay/Src/PlayGraph/PlayState.h"
#include "qzplay/Src/PlayGraph/PossibleSpeed.h"
#include "qzplay/Src/PlayGraph/SoundPath.h"
#include "qzplay/Src/PlayMethod/PlayMethod.h"
#include "qzplay/Src/VideoDecode/VideoDecode.h"
#include "security/SecurityKey.h"

namespace qzplay {

class CFileStreamSource;
class CNetStreamSource;
class CPreRecord;
class CRecorder;

// The way of a port's frames from their source into the play method: past the caller's functions, through
// decryption and the decoder. All of it runs on the thread of the source, which waits in here as long as
// enough pictures are queued. What isn't said to come from there may be called by any thread.
class CFramePath final : public INetFrame, private IVideoDecodeListener {
public:
    struct Stages {
        PlayState& state;
        CJumpAgreement& jumps;
        CCallBackManager& callBacks;
        CPlayMethod& playMethod;
        CAudioRender& audioRender;
        CPictureCache& cache;
        CFrameDropping& dropping;
        CPicturePipeline& pipeline;
        CRecorder& recorder;
        CPreRecord& preRecord;
    };
    explicit CFramePath(const Stages& stages);

    CVideoDecode& Decoder() { return decoder_; }
    SecurityKey& Key() { return key_; }
    // Another one was set, here or at the sources.
    void OnNewKey() { sound_.OnNewKey(); }

    // Begins anew, while no source runs.
    void Restart();
    // Changes with each frame that comes from the source.
    unsigned Dealt() const { return dealt_; }
    // Whether frames have been left out since play got here, for it was fast.
    bool LeavesOut() const { return leavesOut_; }
    // How fast play could be with all pictures; 0 while nobody knows. Where key frames alone are shown others
    // are decoded now and then, to find that out.
    float PossibleSpeed() const { return possibleSpeed_.Get(); }
    // Whether no frame gets to the play method: all go into a file, or to a function that checks them.
    bool ShowsNothing() const override;

    // A pushed real-time stream is recorded whatever play does: the parsing thread writes what goes into a
    // file as it came, and a recording that needs more gets all frames as long as it lasts. Of other streams
    // it gets what play takes.
    bool IsRecording() const;
    // Before such a recording, of frames that have still to come, and once it has begun: it waits for nothing
    // that play has queued.
    void ForgetTorn();
    void MakeWayToRecord();
    // Waits until the recorder has had all that was pushed. In a stream that isn't real-time that is what has
    // left the buffer.
    void AwaitTaken() const;

    // The sources tell how much of a pushed stream is still to come, and what order the pictures of a file
    // have. They are set before anything runs.
    void SetSources(CNetStreamSource* net, const CFileStreamSource* file) {
        netSource_ = net;
        fileSource_ = file;
        sound_.SetFile(file);
    }

    // On the source's thread.
    int DealFrame(int direction, FrameNode& node, int mode) override;
    void OnRawData(const std::uint8_t* data, int length) override;
    void OnFrameCame(const SP_FRAME_INFO& frame) override;
    std::optional<FrameNode> OnGroupEnd() override;
    void OnFlush(int direction, FrameNode& end, int clear) override;
    void Reset() override;
    void FlushDecoders() override;
    void FlushFrame(int direction, int clear) override;
    bool GoOn(int number) override;
    int GetPlayDelay() override { return playMethod_.GetQueuedVideoDuration(); }
    bool ChecksFrames() const override { return callBacks_.HasWaterMark(); }
    void OnSourceLow(int remaining) override { callBacks_.Call(CallBack::SourceBuf, remaining); }

private:
    // After a jump somebody waits for the picture, so that all processors decode, or the port's share of
    // them. Threads cost time and memory: where play just goes on, one is enough again.
    static constexpr int kFramesInHurry = 250;

    using Slot = CAwaitedPictures::Slot;
    // A frame that came while a jump was awaited. If the jump leads further on, or nowhere, the frame is
    // still needed.
    struct HeldFrame {
        FrameNode node;
        int mode;
        bool isTried;
        std::vector<std::uint8_t> payload, codecData;
    };
    // Backward play reads a group of pictures forward, and tells its positions from the last one on.
    struct HeldPosition {
        PictureId before;  // the picture that was decoded last
        SP_FRAME_INFO frame;
        std::vector<std::uint8_t> payload;
    };

    void OnDecoderClosing(int failed) override;
    void OnLatePicture(const VideoDecodeOutput& picture) override;
    void OnDecoderInfo(int type, int value, const void* data) override;

    void Record(const SP_FRAME_INFO& frame);
    void SetConverting(bool converts);
    void OpenGap();
    void HeedHole(const FrameNode& node);
    CFrameGap::Use UseOf(SP_FRAME_INFO& frame, bool isCopied = false);
    int Convert(int direction, FrameNode& node, int mode);
    int PlayFrame(int direction, FrameNode& node, int mode);
    void TellData(int direction, const FrameNode& node, int mode);
    void TellPositions(const std::optional<FrameNode>& oldest);
    bool Decrypt(SP_FRAME_INFO& frame);
    int DecodeVideo(int direction, FrameNode& node, int mode);
    void NoteFrame(const SP_FRAME_INFO& frame);
    void OnKeyFrame(const SP_FRAME_INFO& frame);
    bool IsSkipped(const SP_FRAME_INFO& frame);
    bool GivesWayToSound(const FrameNode& node);
    int WantedThreads(const SP_FRAME_INFO& frame) const;
    int DecodeFrame(int direction, const FrameNode& node, int mode, bool isTried = false);
    void HurryFirstPicture();
    bool TakeEarly();
    void OnPicture(const VideoDecodeOutput& output);
    void Remember(const DecodedPicture& picture, int direction);
    int IntervalOf(const Slot& slot);
    bool HasLeftGroup(int direction, int mode);
    void Queue(int direction, const DecodedPicture& picture);
    void QueueNothing(int direction, const FrameNode& node, int mode);
    void QueueLost(int direction, Slot& lost);
    int DecodeAudio(int direction, FrameNode& node, int mode);

    // FramePathJumps.cpp
    void BeginJump();
    void StartAfterJump();
    void Rest();
    void Hold(const FrameNode& node, int mode, bool isTried);
    void DecodeHeld();
    bool QueueAgain(int number);

    PlayState& state_;
    CJumpAgreement& jumps_;
    CCallBackManager& callBacks_;
    CPlayMethod& playMethod_;
    CAudioRender& audioRender_;
    CPictureCache& cache_;
    CFrameDropping& dropping_;
    CPicturePipeline& pipeline_;
    CRecorder& recorder_;
    CPreRecord& preRecord_;
    CNetStreamSource* netSource_ = nullptr;
    const CFileStreamSource* fileSource_ = nullptr;

    CVideoDecode decoder_;
    SecurityKey key_;
    HookDecryptor hooks_;

    std::atomic<unsigned> dealt_ = 0;
    std::atomic<bool> leavesOut_ = false;

    // Only the source's thread uses what follows.
    CSoundPath sound_;
    std::vector<HeldPosition> positions_;
    bool isConverting_ = false;  // frames go into a file instead
    bool lacksFrames_ = false;   // before the next one

    // Which frames are decoded, and how fast.
    int direction_ = PlayDirection::Forward;
    CFrameGap gap_;
    bool isWhole_ = false;  // the decoder has had every frame of the group so far
    CPossibleSpeed possibleSpeed_;
    int framesSinceJump_ = 0;
    int threads_ = 0;  // of the decoder

    // The last frame that came, and the last one that went into the decoder.
    std::uint32_t lastStamp_ = 0;
    int lastDecoded_ = -1;   // number in the stream
    int lastNumber_ = -1;    // the same frame's in the file
    PictureId lastPicture_;  // the same frame
    int lastKey_ = -1;       // that of its key frame

    // Which pictures come out, which of them are shown, and for how long.
    CAwaitedPictures awaited_;
    CPictureChoice choice_;
    CCheckFrame check_;
    PictureId newest_;  // the last picture that came out

    // What a jump leaves to be done, see FramePathJumps.cpp.
    std::deque<HeldFrame> held_;
    std::optional<PictureId> onScreen_;  // the picture with which play goes on, where that is shown already
    bool queuedAgain_ = false;
};

}  // namespace qzplay
