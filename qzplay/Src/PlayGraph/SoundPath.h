#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "qzplay/Src/AudioDecode/AudioDecode.h"
#include "qzplay/Src/PlayGraph/WaitingSound.h"

namespace qzplay {

class CCallBackManager;
class CFileStreamSource;
class CJumpAgreement;
class CPlayMethod;
struct PlayState;

// The way of sound from its decoder into the play method. In between it waits for the pictures that came
// before it and are still in theirs; frames are counted as that one gets them.
//
// All of it is for the source's thread, but for OnNewKey.
class CSoundPath {
public:
    // Results of Decode below 0, as CAudioDecode has them.
    static constexpr int kNoCodec = -1, kNoSound = -2;

    CSoundPath(PlayState& state, const CJumpAgreement& jumps, CCallBackManager& callBacks,
               CPlayMethod& playMethod)
        : state_(state), jumps_(jumps), callBacks_(callBacks), playMethod_(playMethod) {}

    void SetFile(const CFileStreamSource* file) { fileSource_ = file; }
    void BeginStream();
    // Play gets elsewhere, and the video decoder was emptied: no picture up to that of this frame is to be
    // expected.
    void BeginJump(std::int64_t frame);
    // Forgets the sound that waits.
    void Clear() { waiting_.Clear(); }
    void CloseDecoder() { decoder_.Close(); }

    // Encrypted sound is silent until a picture has proved the key.
    void OnNewKey() { keyFits_ = false; }
    void OnKeyFits() { keyFits_ = true; }

    void OnVideoFrame() { isAlone_ = false; }
    // No frame of a picture has come in this stream so far.
    bool IsAlone() const { return isAlone_; }

    // Each frame of sound, heard or not.
    void OnFrame(const SP_FRAME_INFO& frame);
    // Whether one has come since the jump.
    bool HasCome() const { return stamp_.has_value(); }
    // Whether sound stands beside this picture in the file, and has done so for a second. To be asked for
    // each picture: stamps can't tell more than half a minute.
    bool StandsBeside(const SP_FRAME_INFO& picture);

    int Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& sound);
    // Plays it once no picture up to that of this frame is to be expected any more. False when sound has
    // waited for too long: pictures are missing.
    bool Play(const FrameNode& node, const AudioDecodeOutput& sound, std::int64_t after);
    // That is so now.
    void Release(std::int64_t frame);
    // The picture of this frame has come out, and is about to be shown.
    void OnPicture(const SP_FRAME_INFO& picture, std::int64_t frame);

private:
    void Queue(const FrameNode& node, const AudioDecodeOutput& sound);

    PlayState& state_;
    const CJumpAgreement& jumps_;
    CCallBackManager& callBacks_;
    CPlayMethod& playMethod_;
    const CFileStreamSource* fileSource_ = nullptr;

    CAudioDecode decoder_;
    CWaitingSound waiting_;
    std::atomic<bool> keyFits_ = false;
    bool isAlone_ = true;

    // Of the last sound since play got here, and of the first one behind a gap in it that is less than a
    // second ago.
    std::optional<std::uint32_t> stamp_, began_;
    std::uint32_t pictureStamp_ = 0;  // of the last picture that came out
};

}  // namespace qzplay
