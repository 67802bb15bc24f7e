#pragma once

#include "codecs/video/svac/SvacDecoder.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// Reads what a camera tells beside its SVAC pictures: the time, number plates, and more. None of it belongs
// into a log.
class CSvacScene final : public codecs::SvacDecoder::SceneReader {
public:
    void Clear() {
        data_.kinds = data_.blockMask = 0;
        data_.plateCount = data_.cardCount = data_.addressCount = 0;
    }
    const SvacExtData& data() const { return data_; }

    void readScene(codecs::svac::BitReader& reader) override;

private:
    using Reader = codecs::svac::BitReader;
    void ReadTime(Reader& reader);
    void ReadPlate(Reader& reader);
    void ReadCard(Reader& reader);
    void ReadBlock(Reader& reader);
    void ReadPerimeter(Reader& reader);
    void ReadAddresses(Reader& reader);

    SvacExtData data_{};
};

}  // namespace qzplay
