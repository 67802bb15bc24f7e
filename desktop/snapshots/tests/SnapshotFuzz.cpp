// Indexes of snapshot containers under damage. The first byte tells which page can't be read.

#include <cstdlib>

#include "desktop/snapshots/SnapshotList.h"
#include "desktop/snapshots/tests/MemoryContainer.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) return 0;
    const std::vector<std::uint8_t> bytes(data + 1, data + size);
    MemoryContainer container(&bytes, data[0] - 1);
    SnapshotList list{.containers = {_FILE_INFO{}}};
    ReadSnapshotIndex(container, 0, list, {});
    if (list.pictures.size() > size / 12) std::abort();
    list.NumberPictures();
    for (std::size_t i = 0; i < std::min<std::size_t>(list.pictures.size(), 10); ++i)
        if (list.GetFileName(i).empty() || list.GetPicturePath(i).empty()) std::abort();
    return 0;
}
