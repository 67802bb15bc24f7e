#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

// A player builds an index of each record that it opens. Kept in the folder "Index" beside the program, it
// spares the next player that work. A file there begins with the record's size and times, so that an index
// whose record has changed is not used. Records on recorder disks never change, but only as long as a program
// runs do their paths lead to the same disk: no other program uses these.
//
// Any thread may call; several programs may share the folder, and it may vanish at any time.

std::wstring GetIndexFolder();  // with a '/' at its end
std::wstring BuildIndexFilePath(const std::wstring& recordPath);

// True when there is an index that fits the record as it is now. Its data comes along when asked for.
bool LoadIndexFile(const std::wstring& recordPath, std::vector<std::uint8_t>* data = nullptr);
// Replaces the index of this record, which can take a while. Left out without a word is one that doesn't tell
// all of the record, that would take a tenth of the free room or more, or that can't be written.
void SaveIndexFile(const void* data, std::size_t length, const std::wstring& recordPath);
// The program ends: what is being saved is given up, and nothing more is saved.
void StopSavingIndexFiles();
// Removes what was not read for a week.
void PurgeOldIndexFiles();
// Removes those of records on recorder disks. For whoever searches a disk: what earlier programs and searches
// have left is of no use any more.
void RemoveDiskIndexFiles();
void RemoveIndexFolder();
