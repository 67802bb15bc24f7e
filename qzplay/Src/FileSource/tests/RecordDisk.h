#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qzfs/tests/TestDisk.h"

namespace qzplay {

inline std::string pathOf(const _FILE_INFO& info) {
    return std::string("/mnt/") + info.devicePath + "/" + info.partitionName +
           "/2024-03-15/001/09.00.00-09.10.00/video/" + std::to_string(info.kibibytes) + "/" +
           std::to_string(info.firstCluster) + ".zav";
}

// A recorder disk with one record or several, and the paths by which they are opened. The shared library
// counts disks by itself: it has to be asked for its own.
class RecordDisk {
public:
    using Bytes = std::vector<std::uint8_t>;

    explicit RecordDisk(const Bytes& record) : RecordDisk(std::vector<Bytes>(1, record)) {}
    explicit RecordDisk(const std::vector<Bytes>& records) {
        const auto partition = disk.write();
        std::uint32_t start = 1000;
        for (const Bytes& record : records)
            Quzon::QZFS::addRecord(*partition, {.start = start++, .end = 2000}, record);
        partition->Close();
        Quzon::QZFS::ide_init();
        for (const _FILE_INFO& info : Quzon::QZFS::query()) paths.push_back(pathOf(info));
        path = paths.at(0);
    }

    Quzon::QZFS::TestDisk disk;
    std::vector<std::string> paths;  // in the order given
    std::string path;                // of the first one
};

}  // namespace qzplay
