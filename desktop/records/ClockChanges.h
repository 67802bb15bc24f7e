#pragma once

#include <vector>

#include "desktop/records/RecordRow.h"

// Notes in the rows of a recorder disk how often the recorder's clock had been set back before each record:
// an hour comes twice then, and records of both have the same times.
//
// A recorder writes one record of a camera and type at a time. So its clock was set back only where a camera
// has two records of one type at the same time. They lie on the disk in the order in which they began, which
// tells where: between these two, at the first one that began before one in front of it. From there on all of
// that time passes again. Where any of this is doubtful the clock was not set back: footage that was fetched
// late lies behind newer records, too.
//
// The rows come by their starts. Those of a folder tell nothing, and stay as they are.
void CountClockChanges(std::vector<RecordRow>& rows);
