#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "desktop/vexomodule/FileSystemModule.h"

class CKWComboBox;

// A disk's name: its place in the list, and what the system calls it: "Disk 1, /dev/sdb". Places change when
// a disk comes or goes, and two disks can be equal otherwise.
std::wstring NameDisk(std::size_t number, const std::wstring& device);

// Offers these disks for choice, in place of others.
void ListDisks(CKWComboBox& box, const std::vector<VEXO_MODULE::EXTERN_DISK>& disks);
