// Font files that are damaged, behind the sixteen bytes that all of them begin with.

#include <cstddef>
#include <cstdint>
#include <vector>

#include "infra/Utils/ByteReader.h"
#include "qzplay/Src/ImageProcessor/KWCdc.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    constexpr char kMagic[16] = "quzon ucs font";
    std::vector<std::uint8_t> file(kMagic, kMagic + sizeof kMagic);
    file.resize(20);
    file.insert(file.end(), data, data + size);
    Quzon::Infra::putLe(&file[16], static_cast<std::uint32_t>(file.size()));
    if (const auto font = qzplay::CRasterFont::Read(std::move(file)))
        qzplay::CKWCdc(font).DrawText("Az 09?\n\xE4\xB8\x80\xC3\xA9", 500);
    return 0;
}
