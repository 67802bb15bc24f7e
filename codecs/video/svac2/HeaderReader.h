#pragma once

#include <array>
#include <optional>

#include "codecs/video/PictureLimit.h"
#include "codecs/video/svac/BitReader.h"
#include "codecs/video/svac/Messages.h"
#include "codecs/video/svac2/Headers.h"
#include "codecs/video/svac2/Result.h"

namespace codecs::svac2 {

// Which earlier pictures one is predicted from, and which ones nobody needs after it. By picture order count.
struct ReferenceList {
    int count = 0;
    std::array<int, 5> orders{};
    std::array<bool, 5> isLast{};  // not needed after this picture
    int removals = 0;
    std::array<int, 7> removed{};
};

// Reads the headers of a stream, and keeps what later ones refer to.
class HeaderReader {
public:
    HeaderReader(svac::Messages& messages, const PictureLimit& limit) : messages_(messages), limit_(limit) {}

    // Headers may leave out the zeros at their end.
    Result readSequence(svac::BitReader reader);
    // Null before the first one.
    const SequenceHeader* sequence() const { return sequence_ ? &*sequence_ : nullptr; }

    // All of a picture header before its arithmetic coded part, which the reader stands at afterwards.
    Result readPicture(svac::BitReader& reader);
    const PictureHeader& picture() const { return picture_; }
    const ReferenceList& references() const { return references_; }

private:
    // References by distance in order; later pictures can name them by the number of this record.
    struct Configuration {
        std::array<int, 5> distances{};
    };

    void readOrder(svac::BitReader& reader);
    Result readReferences(svac::BitReader& reader);
    void readDeblocking(svac::BitReader& reader);
    Result readAlf(svac::BitReader& reader);
    void readQuantiser(svac::BitReader& reader);
    void readSegmentation(svac::BitReader& reader);
    Result readTiles(svac::BitReader& reader);

    svac::Messages& messages_;
    const PictureLimit limit_;
    std::optional<SequenceHeader> sequence_;
    PictureHeader picture_;
    ReferenceList references_;
    std::array<Configuration, 64> configurations_{};
    int lowOrder_ = 0;  // the order count as it was coded, and what stands above that
    int highOrder_ = 0;
};

}  // namespace codecs::svac2
