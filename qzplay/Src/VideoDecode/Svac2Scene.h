#pragma once

#include <memory>

#include "codecs/video/svac2/Svac2Decoder.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// Reads what a camera tells beside its SVAC2 pictures: the time, its place, what it has recognised, texts.
// None of it belongs into a log.
class CSvac2Scene final : public codecs::Svac2Decoder::SceneReader {
public:
    void Clear() {
        if (data_->kinds != 0) *data_ = {};
    }
    const Svac2ExtensionRecord& data() const { return *data_; }

    void readScene(codecs::svac::BitReader& reader) override;

private:
    const std::unique_ptr<Svac2ExtensionRecord> data_ = std::make_unique<Svac2ExtensionRecord>();
};

}  // namespace qzplay
