#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "desktop/records/RecordRow.h"

// Notes in the rows of a recorder disk by how much the recorder's clock had been set back before each record:
// an hour comes twice then, and records of both have the same times.
//
// A recorder writes one record of a camera and type at a time. So its clock was set back only where a camera
// has two records of one type at the same time. They lie on the disk in the order in which they began, which
// tells where: between these two, at the first one that began before one in front of it. From there on all of
// that time passes again. Where any of this is doubtful the clock was not set back: footage that was fetched
// late lies behind newer records, too.
//
// The rows come by their starts. Those of a folder tell nothing, and stay as they are.
void FindClockChanges(std::vector<RecordRow>& rows);

// What the clock of a recorder showed. Real time goes on where it was set back: that is all in which they
// differ.
class RecorderClock {
public:
    // Of rows in which that is noted.
    explicit RecorderClock(std::span<const RecordRow> rows = {});

    std::uint32_t GetShown(std::uint32_t real) const;
    // When it showed this time: one moment, or two within an hour that came twice. Then the one in the hour
    // of `near` comes first.
    std::vector<std::uint32_t> Find(std::uint32_t shown, std::uint32_t near = 0) const;

private:
    struct Change {
        std::uint32_t time = 0, setBack = 0;  // real, and by how much in all from then on
    };
    std::vector<Change> changes_;
};
