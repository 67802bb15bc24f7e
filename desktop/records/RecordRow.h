#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <tuple>

#include "desktop/base/KWDateTime.h"
#include "desktop/playmanager/PlayObjectListener.h"
#include "desktop/records/RecordType.h"

enum class StreamKind { Main = 1, Extra = 2 };

// A record as the browser lists it, on a recorder disk or in a local folder. Rows are plain values: a hundred
// thousand of them are copied in a few milliseconds.
struct RecordRow {
    int channel = -1;  // from 1; -1: nobody knows
    // Whose channel that is, as names of files tell it: a folder may hold records of several recorders. Empty
    // on recorder disks, and where nobody knows.
    std::wstring recorder;
    ENUM_RECORDTYPES_EX type = RECORDTYPE_NORMAL;
    StreamKind streamKind = StreamKind::Main;
    VEXO_OBJECT_TYPE fileKind = VEXO_OBJECT_ZAV;
    // Records that began together have one colour in the list, and in step the user goes from group to group.
    // From 0 in the order of the rows, so the rows of a group are neighbours.
    int group = -1;
    // Seconds by which the recorder's clock had been set back before this record began, and then until its
    // noted end, where its disk tells: see FindClockChanges.
    std::uint32_t setBack = 0, setBackMeanwhile = 0;
    KW_SOFT_BASE::CKWDateTime start;
    KW_SOFT_BASE::CKWDateTime end;
    // False: nobody noted that time, and the one above only says where the record could begin or end at most.
    bool isStartKnown = true;
    bool isEndKnown = true;
    std::uint64_t kibibytes = 0;
    std::uint64_t bytes = 0;  // of a local file

    bool IsOnRecorderDisk() const { return diskType >= 0; }
    // Recorders number their cameras alike. The streams of one count as two: each has records of its own.
    using Camera = std::tuple<std::wstring_view, int, StreamKind>;
    Camera GetCamera() const { return {recorder, channel, streamKind}; }
    bool IsOfCamera(const RecordRow& other) const { return GetCamera() == other.GetCamera(); }

    // Seconds that go on where the clock was set back: see RecorderClock.
    std::uint32_t GetRealStart() const { return start.ToTime() + setBack; }
    std::uint32_t GetRealEnd() const { return end.ToTime() + setBack + setBackMeanwhile; }

    // All 0 where there is none.
    KW_SOFT_BASE::CKWDateTime GetNotedStart() const {
        return isStartKnown ? start : KW_SOFT_BASE::CKWDateTime{};
    }
    KW_SOFT_BASE::CKWDateTime GetNotedEnd() const { return isEndKnown ? end : KW_SOFT_BASE::CKWDateTime{}; }

    // The path by which the record is played and copied. It is made anew each time: only the rows that are
    // seen need it.
    std::wstring GetPath() const;

    // What the path is made of. Many records share the folder of their partition.
    std::shared_ptr<const std::wstring> location;  // of a local file its whole path
    int diskType = -1;                             // as the recorder wrote it; -1: a local file
    std::uint32_t firstCluster = 0;
};

// Whether nobody knows when it was recorded, given the time with which it plays. Such a file begins with the
// day on which it is played: of its times only those in the file mean something.
bool IsUndated(const RecordRow& record, std::uint32_t start);
// With what names of files begin that are made of one of its moments: "20240315090000", or the name of a file
// that is undated.
std::wstring NameMoment(const RecordRow& record, std::uint32_t start, std::uint32_t time);

// A row's columns as the user reads them; empty when nobody knows.
std::wstring DescribeChannel(int channel);
std::wstring DescribeTime(const KW_SOFT_BASE::CKWDateTime& time);
