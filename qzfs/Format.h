#pragma once

#include <string>
#include <vector>

#include "qzfs/FileOperator.h"
#include "qzfs/Layout.h"

namespace Quzon::QZFS {

// Makes the superblock that an empty partition has. False when it is too small for its own tables: it needs
// 2.1 GiB.
bool LayOut(const PartitionDescriptor& partition, Sector& superblock);
bool CanFormat(const PartitionDescriptor& partition);

// Makes a recorder disk of a device. Everything on it is lost. The partition table comes last: a disk whose
// format was cut short is no recorder disk.
bool WriteFormat(const std::string& device, const std::vector<PartitionDescriptor>& partitions);

// Writes a superblock and its copy with a new checksum. False unless both were written.
bool WriteSuperblock(IFileOperator& device, Sector& superblock);
// Writes the list of named areas and its copy.
bool WriteAreaTable(IFileOperator& device, std::uint64_t at, Sector& table);

}  // namespace Quzon::QZFS
