#pragma once

#include <cstdint>
#include <deque>
#include <list>
#include <memory>
#include <vector>

#include "streampackage/Src/StreamPackageAPI.h"

namespace qzplay {

class CRecordFile;

// Puts the frames of a recording through a muxer into its file, in an order that plays well. Sound and
// pictures come late out of their encoders and decoders: those that came beside them wait.
//
// Program and transport streams tell in tables what they hold. Players go by the first one: it waits, for ten
// seconds of the recording at most, until there are pictures and sound.
//
// All that return bool: false when something couldn't be written, this frame or one that had waited.
class CFrameMuxer {
public:
    // `container`: of SGContainer.
    CFrameMuxer(int container, CRecordFile& file) : container_(container), file_(file) {}

    bool Begin();
    bool End();

    // Whether the format can hold it as it is.
    bool Takes(const SP_FRAME_INFO& frame) const;
    bool Put(const SGFrameInfo& frame);
    // From the first call on all others wait for encoded sound.
    void AwaitEncodedSound() { awaitsSound_ = true; }
    bool PutEncodedSound(const SGFrameInfo& frame);

private:
    struct Destroy {
        void operator()(SGHandle handle) const { SG_DestroyHandle(handle); }
    };
    struct Held {
        SGFrameInfo frame;
        std::vector<std::uint8_t> bytes;  // all that it leads to
    };

    static Held Keep(const SGFrameInfo& frame);
    int Passed(const SGFrameInfo& from, const SGFrameInfo& to) const;
    template <typename IsDue>
    bool PackHeld(IsDue isDue);
    bool Pack(const SGFrameInfo& frame);
    bool NamesSound() const;
    bool CanOpen() const;
    bool Open();
    bool PutSilence(const SGFrameInfo& picture, const SGFrameInfo& sound);
    bool Input(const SGFrameInfo& frame);

    const int container_;
    CRecordFile& file_;
    std::unique_ptr<Quzon::StreamPackage::CPackage, Destroy> muxer_;
    bool awaitsSound_ = false;
    std::deque<Held> held_;  // behind the sound before them
    bool isOpen_ = false;    // the muxer gets frames
    std::list<Held> early_;  // until then
    bool hasPicture_ = false, hasSound_ = false;
    std::size_t earlyBytes_ = 0;
};

}  // namespace qzplay
