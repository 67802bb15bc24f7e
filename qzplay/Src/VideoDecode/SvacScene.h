#pragma once

#include "codecs/video/svac/SvacDecoder.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// Reads what a camera tells beside its SVAC pictures: the time, number plates, and more. None of it belongs
// into a log.
class CSvacScene final : public codecs::SvacDecoder::SceneReader {
public:
    void clear() {
        data_.kinds = data_.blockMask = 0;
        data_.plateCount = data_.cardCount = data_.addressCount = 0;
    }
    const SvacExtData& data() const { return data_; }

    void readScene(codecs::svac::BitReader& reader) override;

private:
    using Reader = codecs::svac::BitReader;
    void readTime(Reader& reader);
    void readPlate(Reader& reader);
    void readCard(Reader& reader);
    void readBlock(Reader& reader);
    void readPerimeter(Reader& reader);
    void readAddresses(Reader& reader);

    SvacExtData data_{};
};

}  // namespace qzplay
