#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

// A player builds an index of each record that it opens. Kept in the folder "Index" beside the program, it
// spares the next player that work. A file there begins with the record's size and times, so that an index
// whose record has changed is not used. Records on recorder disks never change, as long as it is the same
// disk.
//
// Any thread may call; several programs may share the folder, and it may vanish at any time.

std::wstring GetIndexFolder();  // with a '/' at its end
std::wstring BuildIndexFilePath(const std::wstring& recordPath);

// True when there is an index that fits the record as it is now. Its data comes along when asked for.
bool LoadIndexFile(const std::wstring& recordPath, std::vector<std::uint8_t>* data = nullptr);
// Replaces the index of this record. One that can't be written is left out without a word.
void SaveIndexFile(const void* data, std::size_t length, const std::wstring& recordPath);
// Removes what was not read for a week.
void PurgeOldIndexFiles();
// Removes those of records on recorder disks. For whoever searches a disk: another one may have come in its
// place, with records that have the same paths.
void RemoveDiskIndexFiles();
void RemoveIndexFolder();
