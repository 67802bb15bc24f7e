// How frames come into the play method, and how decoding waits for presentation.

#include <new>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/PlayMethod/PlayMethod.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayMethod\\PlayMethod"};

using Kind = PlayFrameEntry::Kind;

constexpr int kMissingAhead = 25;

// The entry gets a list of its own: once its memory is there, nothing can fail any more that takes a picture
// from the caller.
PlayFrameList MakeEntry(Kind kind, int direction, const FrameNode& node) {
    PlayFrameEntry entry;
    entry.kind = kind;
    entry.direction = direction != PlayDirection::Forward;
    entry.node = node;
    forgetInput(entry.node.frame);
    PlayFrameList made;
    made.Append(std::move(entry));
    return made;
}

}  // namespace

int CPlayMethod::AddVideoFrame(int direction, const VideoDecodeOutput* picture, const FrameNode& node,
                               int interval, int marker) {
    if (!IsStarted()) {
        QZ_LOG(kLog, LogLevel::Debug, "m_bStop Is KW_TRUE\n");
        return -1;
    }
    if (marker || (picture && picture->kind == PictureKind::None)) picture = nullptr;
    try {
        PlayFrameList added = MakeEntry(marker ? Kind::End : Kind::Video, direction, node);
        added.front().interval = interval > 0 && !marker ? interval : 0;
        const bool standsAlone = !marker && node.frame.subType == VideoSubType::KeyJpeg;
        if (direction != PlayDirection::Forward && !standsAlone) return AddBackward(added, picture);

        if (picture && IsFirstOfStream()) Clear();
        if (!picture && !marker) WaitForMissingToPass();
        std::lock_guard lock(mutex_);
        if (!Accept(added.front())) return -1;
        if (picture && !Hold(added.front(), *picture)) return -1;
        queue_.Add(added);
        WakeIfWanted();
        return 1;
    } catch (const std::bad_alloc&) {
        QZ_LOG(kLog, LogLevel::Error, "not enough memory.\n");
        return -1;
    }
}

// What a stream queued before its first picture is dropped once.
bool CPlayMethod::IsFirstOfStream() {
    std::lock_guard lock(mutex_);
    if (terms_.stopped || terms_.openMode == OpenMode::File) return false;
    return !std::exchange(seenPicture_, true);
}

void CPlayMethod::RefuseFrames(bool refuse) {
    std::lock_guard lock(mutex_);
    terms_.refuses = refuse;
}

bool CPlayMethod::Accept(PlayFrameEntry& entry) const {
    if (terms_.stopped || terms_.refuses) return false;
    entry.keyFrameOnly = terms_.keyFrameOnly;
    entry.speed = terms_.speed;
    entry.isLive = terms_.IsLive();
    return true;
}

bool CPlayMethod::Hold(PlayFrameEntry& entry, const VideoDecodeOutput& picture) {
    entry.picture = HeldPicture(memory_, picture);
    return entry.picture.get() != nullptr;
}

// A group of pictures comes in the order of decoding and is complete when the next one begins. Only then is
// it known which picture to show first: the last.
int CPlayMethod::AddBackward(PlayFrameList& added, const VideoDecodeOutput* picture) {
    PlayFrameEntry& entry = added.front();
    const bool atEnd = entry.kind == Kind::End;
    if (!picture && !atEnd) WaitForMissingToPass();
    VideoDecodeOutput original = picture ? *picture : VideoDecodeOutput{};
    if (!atEnd && entry.node.frame.skipInReverse) {
        if (picture) listener_->ReleaseVideoBuffer(&original, 0);
        return 1;
    }
    // The group before ends first of all, for a block may have to come from it.
    if (atEnd || beginsGroup(entry.node.frame.subType)) EndGroup();
    const std::size_t size =
        picture && listener_->GetDecoderType() != 3 ? HeldPicture::BlockSize(original) : 0;
    const bool borrowed = size > 0 && memory_.pool.IsBorrowed(original.poolIndex, original.planes[0]);
    if (size > 0) {
        const int block = TakeBlock(size, borrowed);
        if (block < 0) return -1;
        entry.picture = HeldPicture(memory_, original, block, borrowed);
    }
    {
        std::lock_guard lock(mutex_);
        if (!Accept(entry)) return -1;
        if (picture && size == 0 && !Hold(entry, original)) return -1;
        if (borrowed) entry.picture.TakeOver(original.poolIndex);
        if (atEnd)
            queue_.Add(added);
        else
            queue_.reverse.Append(added);
        WakeIfWanted();
    }
    if (size > 0) listener_->ReleaseVideoBuffer(&original, 0);
    return 1;
}

std::optional<FrameNode> CPlayMethod::EndGroup() {
    std::lock_guard lock(mutex_);
    const auto oldest = queue_.EndGroup();
    WakeIfWanted();
    return oldest;
}

int CPlayMethod::TakeBlock(std::size_t bytes, bool borrowed) {
    int block = -1;
    unsigned generation = 0;
    {
        std::lock_guard lock(mutex_);
        generation = queue_.generation;
    }
    memory_.pool.WaitUntil([&] {
        // This is asked first: what is shown meanwhile gives its block back.
        const bool comesFree = HasBlocksToShow();
        block = borrowed ? memory_.blocks.AllocToKeep(bytes) : memory_.blocks.Alloc(bytes);
        return block > 0 || !MakeRoom(generation, comesFree);
    });
    return block;
}

bool CPlayMethod::HasBlocksToShow() const {
    std::lock_guard lock(mutex_);
    return queue_.HasBlocksToShow();
}

// Called when there is no block for the next picture. Presentation gives one back as long as it has any. When
// the group that is being collected holds them all, its oldest picture gives way, for blocks come free only
// once it is complete. False when there is nothing to wait for.
bool CPlayMethod::MakeRoom(unsigned generation, bool comesFree) {
    PlayFrameList oldest;
    std::lock_guard lock(mutex_);
    if (terms_.stopped || generation != queue_.generation || terms_.direction == PlayDirection::Forward)
        return false;
    if (comesFree) return true;
    oldest = queue_.GiveWay();
    return !oldest.empty();
}

int CPlayMethod::AddAudioFrame(int direction, const FrameNode& node, const AudioDecodeOutput* sound,
                               int marker) {
    if (direction != PlayDirection::Forward) return -1;
    try {
        PlayFrameList added = MakeEntry(marker ? Kind::End : Kind::Audio, direction, node);
        if (sound && !marker) {
            AudioDecodeOutput piece = *sound;
            piece.channelIndex = node.frame.channelIndex;
            piece.trackValue = node.frame.bytes96[1];
            added.front().sound = HeldSound(memory_.samples, piece);
            if (!added.front().sound.get().pcm) return -1;
        }
        WaitForSoundToPlay();
        std::lock_guard lock(mutex_);
        if (!Accept(added.front())) return -1;
        if (!marker) sound_.OnArrival(added.front().node.frame, queue_.NewestPicture());
        // In a record of sound alone nothing else would tell of a seek before play goes on.
        if (terms_.paused && !screen_.last && !marker && queue_.main.empty() && queue_.streamSound.empty()) {
            progress_.Reach(added.front().node);
        }
        (terms_.syncType == SyncType::Sound ? queue_.streamSound : queue_.main).Append(added);
        if (terms_.syncType == SyncType::Sound) {
            clock_.WakeAudio(timerId_);
        } else {
            WakeIfWanted();
        }
        return 1;
    } catch (const std::bad_alloc&) {
        return -1;
    }
}

// Pictures come no faster than the pool gives memory for them. Sound alone has no such brake, and the queue
// would take a whole file.
void CPlayMethod::WaitForSoundToPlay() {
    WaitToAdd([this] {
        const PlayFrameList& queue = terms_.syncType == SyncType::Sound ? queue_.streamSound : queue_.main;
        return queue.total().videos > 0 || queue.total().soundTime <= kSoundAhead;
    });
}

// Pictures that can't be decoded have no such brake either. And a key that is given now shall help soon.
void CPlayMethod::WaitForMissingToPass() {
    WaitToAdd([this] { return queue_.main.total().missing <= kMissingAhead; });
}

template <typename MayGoOn>
void CPlayMethod::WaitToAdd(MayGoOn mayGoOn) {
    std::unique_lock lock(mutex_);
    const auto isOver = [&, generation = queue_.generation] {
        return terms_.stopped || terms_.refuses || generation != queue_.generation || terms_.IsLive() ||
               mayGoOn();
    };
    if (isOver()) return;
    lock.unlock();
    memory_.pool.WaitUntil([&] {
        std::lock_guard again(mutex_);
        return isOver();
    });
}

RefFrame* CPlayMethod::GetRefFrame(const void* inUse, int allocate) {
    if (!memory_.pool.HasFrameSize()) {
        QZ_LOG(kLog, LogLevel::Error, "GetRefFrame fail, width or height is zero.\n");
        return nullptr;
    }
    RefFrame* frame = nullptr;
    memory_.pool.WaitUntil([&] {
        {
            std::lock_guard lock(mutex_);
            if (terms_.stopped) return true;
            if (terms_.direction != PlayDirection::Forward && queue_.IsFarAhead()) return false;
        }
        frame = memory_.pool.GetRefFrame(inUse, allocate);
        return frame != nullptr;
    });
    return frame;
}

void CPlayMethod::WakeIfWanted() {
    const bool isWanted = pace_.AwaitsFrame() || sound_.Heard().leads ||
                          (queue_.main.total().videos == 0 && sound_.HasSoundOfPicture());
    if (isWanted && HasSomethingToPlay()) clock_.WakeVideo(timerId_);
}

}  // namespace qzplay
