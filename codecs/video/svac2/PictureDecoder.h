#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "codecs/video/svac/Messages.h"
#include "codecs/video/svac2/Frame.h"
#include "codecs/video/svac2/HeaderReader.h"
#include "codecs/video/svac2/Result.h"
#include "platform/processor.h"

namespace codecs::svac2 {

// Makes pictures of headers and slices, and keeps all that goes on from one picture to the next. Called from
// one thread at a time.
class PictureDecoder {
public:
    // Both must live as long as the decoder does. Without a worker the loop filters run on the caller's
    // thread.
    PictureDecoder(const HeaderReader& headers, svac::Messages& messages, bool hasWorker,
                   platform::Processor processor);
    ~PictureDecoder();

    // After each sequence header: pictures that were begun before it are given up.
    void beginSequence();
    // After each picture header, with the coded part of that. Begins a picture, or goes on with the last one
    // of its layer. The mark is that of the packet, and stays with a picture that begins.
    Result beginPicture(std::span<const std::uint8_t> coded, std::int64_t mark);
    // The header couldn't be read: its slices can't be, either.
    void giveUpPicture();

    // One tile. Done once its picture is whole: take it then.
    Result decodeSlice(std::span<const std::uint8_t> data, bool isIdr);
    std::shared_ptr<const Frame> takePicture();

    // Only an intra picture can follow.
    void forget();

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace codecs::svac2
