#pragma once

#include <cstdint>
#include <stop_token>
#include <string>
#include <vector>

#include "infra/Records/DiskRecord.h"
#include "infra/Records/SnapshotContainer.h"

namespace qzplay {
class IFileImpl;
}

// The pictures that a recorder took, as the indexes of its containers tell them. Plain values: once they are
// all there, every thread may look, and nobody has to read the disk for it.
struct SnapshotList {
    struct Picture {
        std::uint32_t container;  // its place below
        Quzon::Infra::SnapshotEntry entry;
        std::uint32_t number = 0;  // among those of the same camera and second
    };

    std::vector<_FILE_INFO> containers;
    std::vector<Picture> pictures;
    // Some container can't be read to its end, or is of another kind: there may be more pictures.
    bool isIncomplete = false;
    // More than any recorder takes. Containers of a disk that was made up can share their pictures.
    static constexpr std::size_t kMostPictures = 5'000'000;
    bool IsFull() const { return pictures.size() >= kMostPictures; }

    // The path by which the container is opened.
    std::string GetContainerPath(std::size_t container) const;
    // The path that the user sees: as if each picture were a record of its own.
    std::wstring GetPicturePath(std::size_t picture) const;
    // "ExternDisk_ch1_20240315090000.jpg", and "…[1].jpg" for the next one of that second. No two pictures
    // have the same.
    std::wstring GetFileName(std::size_t picture) const;
    // To be called once all pictures are there.
    void NumberPictures();
};

// Adds the pictures of a container, which is open.
void ReadSnapshotIndex(qzplay::IFileImpl& file, std::uint32_t container, SnapshotList& list,
                       const std::stop_token& stop);
