#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qzfs/tests/TestDisk.h"

namespace qzplay {

// A recorder disk with one record, and the path by which the record is opened.
class RecordDisk {
public:
    explicit RecordDisk(const std::vector<std::uint8_t>& record) {
        const auto partition = disk.write();
        Quzon::QZFS::addRecord(*partition, {.start = 1000, .end = 2000}, record);
        partition->Close();
        Quzon::QZFS::ide_init();
        const _FILE_INFO info = Quzon::QZFS::query().at(0);
        path = std::string("/mnt/") + info.devicePath + "/" + info.partitionName +
               "/2024-03-15/001/09.00.00-09.10.00/video/" + std::to_string(info.kibibytes) + "/" +
               std::to_string(info.firstCluster) + ".zav";
    }

    Quzon::QZFS::TestDisk disk;
    std::string path;
};

}  // namespace qzplay
