#pragma once

#include <cstdint>
#include <memory>

#include "codecs/video/svac/BitReader.h"
#include "codecs/video/svac/Frame.h"
#include "codecs/video/svac/Headers.h"
#include "codecs/video/svac/Messages.h"
#include "codecs/video/svac/Result.h"
#include "platform/processor.h"

namespace codecs::svac {

// Makes pictures of the slices of one layer, keeps those that others are predicted from, and puts them in
// display order. Who reads the stream has one for each layer and calls from one thread at a time; frames that
// were given out may be read and let go on any thread.
class LayerDecoder {
public:
    struct Slice {
        const SequenceHeader& sequence;
        const PictureParameters& parameters;
        const SliceHeader& header;
        BitReader data;         // behind the slice header
        std::int64_t mark = 0;  // of its packet; kept in the frame of a picture that begins with this slice
        const LayerDecoder* smaller = nullptr;  // of a slice of the larger layer
    };

    // The messages must live as long as the decoder does.
    LayerDecoder(platform::Processor processor, Messages& messages);
    ~LayerDecoder();

    // Begins a picture where the slice belongs to another one than the last, and decodes its macroblocks.
    // Done once the picture is whole: ask takeOutput() then. After a failure the picture is given up.
    Result decode(const Slice& slice);

    // The picture that comes next in display order, each once. Null: it is still to come.
    std::shared_ptr<const Frame> takeOutput();
    // The picture that was kept back since no other one followed, or null. Call forget() then.
    std::shared_ptr<const Frame> takeLast();
    // References and display order begin anew; only an I picture can follow.
    void forget();

    // Of the picture in work, or the last one: B if one of its slices is, else P if one is.
    PictureType type() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace codecs::svac
