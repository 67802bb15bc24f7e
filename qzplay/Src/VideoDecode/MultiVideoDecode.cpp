#include "qzplay/Src/VideoDecode/MultiVideoDecode.h"

#include <utility>

namespace qzplay {
namespace {

constexpr std::size_t kMostWaiting = 4;

}  // namespace

CMultiVideoDecode::CMultiVideoDecode(IMultiVideoDecode& listener)
    : listener_(listener), thread_([this](std::stop_token stop) { Run(std::move(stop)); }) {}

// The join comes first because decoder_ and decoding_ are used without a lock. Closing may still
// report pictures through closing_, so the jobs left in decoding_ are given back only after it.
CMultiVideoDecode::~CMultiVideoDecode() {
    thread_.request_stop();
    thread_.join();
    decoder_.Close();
    for (const auto& job : waiting_) {
        if (job->picture) *job->picture->state = RefState::Free;
    }
    for (const auto& [index, job] : decoding_) *job->picture->state = RefState::Free;
}

int CMultiVideoDecode::Decode(int reverse, const FrameNode& node, RefFrame* picture, int decoderType,
                              int record) {
    if (!picture || !node.frame.payload || node.frame.payloadLength <= 0) return -1;
    auto job = std::make_unique<Job>();
    job->reverse = reverse;
    job->record = record;
    job->decoderType = decoderType;
    job->payload.assign(node.frame.payload, node.frame.payload + node.frame.payloadLength);
    job->node = node;
    forgetInput(job->node.frame);
    job->picture = picture;
    job->standIn.index = picture->index;
    job->standIn.state = &job->standInState;
    *picture->state = RefState::HeldByDecoder;
    Put(std::move(job));
    return 1;
}

void CMultiVideoDecode::Put(std::unique_ptr<Job> job) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return waiting_.size() < kMostWaiting; });
    waiting_.push_back(std::move(job));
    changed_.notify_all();
}

void CMultiVideoDecode::Flush() {
    Put(std::make_unique<Job>());
    std::unique_lock lock(mutex_);
    // waiting_ is empty as soon as the last job is taken, so busy_ has to tell when that job is
    // finished too.
    changed_.wait(lock, [this] { return waiting_.empty() && !busy_; });
}

void CMultiVideoDecode::Run(std::stop_token stop) {
    std::unique_lock lock(mutex_);
    // On a stop the wait still returns true if jobs are queued; the second test leaves those to
    // the destructor.
    while (changed_.wait(lock, stop, [this] { return !waiting_.empty(); }) && !stop.stop_requested()) {
        auto job = std::move(waiting_.front());
        waiting_.pop_front();
        busy_ = true;
        changed_.notify_all();
        lock.unlock();
        if (job->picture) {
            DecodeJob(std::move(job));
        } else {
            Drain();
        }
        GiveBackUnused();
        lock.lock();
        busy_ = false;
        changed_.notify_all();
    }
}

void CMultiVideoDecode::DecodeJob(std::unique_ptr<Job> next) {
    Job& job = *next;
    // The job lives on the heap, so the reference above stays valid when its owner moves into the
    // map.
    decoding_[job.picture->index] = std::move(next);
    decoder_.SetInt32(PropertyId::DecoderType, job.decoderType);
    VideoDecodeInput input;
    input.reference = &job.standIn;
    input.payload = job.payload.data();
    input.payloadLength = static_cast<int>(job.payload.size());
    input.notH265 = job.node.frame.encodeType != VideoCodec::H265;
    VideoDecodeOutput picture;
    if (decoder_.DecodeBegin(job.node.frame, input) < 1) {
        job.standInState = RefState::Free;
    } else {
        // An error without a picture does not end the loop, as pictures may follow it; only
        // results above 0 are reported.
        for (int next = decoder_.Decode(job.node.frame, input, picture); next > 0 || picture.error != 0;
             next = decoder_.GetFrameBeside(picture))
            if (next > 0) Report(picture);
    }
}

void CMultiVideoDecode::Drain() {
    VideoDecodeOutput picture;
    while (decoder_.GetFrame(picture) > 0) Report(picture);
}

void CMultiVideoDecode::Report(VideoDecodeOutput& picture) {
    // Taking the job out of the map keeps GiveBackUnused from freeing the same pool frame again,
    // when the listener may already have a new use for it.
    const auto found = decoding_.extract(picture.poolIndex);
    if (found.empty()) return;
    Job& job = *found.mapped();
    job.picture->borrowed = std::move(job.standIn.borrowed);
    listener_.OnMultiVideoDecodeFinished(job.reverse, job.node, picture, job.record);
    *job.picture->state = RefState::Free;
}

// Pool frames that the decoder let go without a picture.
void CMultiVideoDecode::GiveBackUnused() {
    std::erase_if(decoding_, [](const auto& entry) {
        const Job& job = *entry.second;
        if (job.standInState != RefState::Free) return false;
        *job.picture->state = RefState::Free;
        return true;
    });
}

}  // namespace qzplay
