/*
 * Checks how the rows of a record list tell that a recorder's clock was set back, and how shown
 * times become real ones again. The tests describe their records as Noted; makeRows writes these
 * as disk entries, has CDiskRecordList build the rows and brings them back into the order of the
 * records. The setBack of the rows is then compared with what is expected, or RecorderClock
 * answers questions about them. Small disks are written by hand; Recorder makes up thousands more
 * from real time that the test knows.
 */
#include "desktop/records/ClockChanges.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <numeric>
#include <random>
#include <set>
#include <string>

#include "desktop/records/CameraRecords.h"
#include "desktop/records/DiskRecordList.h"
#include "infra/Records/DiskRecord.h"
#include "infra/Utils/PackedTime.h"

namespace {

constexpr std::uint32_t kMinute = 60, kHour = 3600, kDay = 86'400;
// Whole-number division cuts the time of day off: 1'700'000'000 / 86'400 is 19'675, and times
// 86'400 that is 1'699'920'000, a midnight in UTC. Files that change at full hours are reckoned
// from it.
constexpr std::uint32_t kMidnight = 1'700'000'000 / kDay * kDay;
constexpr std::uint32_t kWithoutBattery = 946'684'800;  // 2000-01-01

constexpr std::uint32_t at(std::uint32_t hour, std::uint32_t minute = 0) {
    return kMidnight + (hour * 60 + minute) * 60;
}

struct Noted {
    int channel, type;
    std::uint32_t start, end;
    std::uint32_t partition = 0, cluster = 0;
};

// The rows of these records, by their places in this list.
std::vector<RecordRow> makeRows(const std::vector<Noted>& records) {
    ::setenv("QT_LOGGING_RULES", "*.info=false", 1);  // thousands of lines
    std::vector<_FILE_INFO> files;
    for (const Noted& record : records) {
        _FILE_INFO& file = files.emplace_back();
        file.channel = static_cast<std::uint8_t>(record.channel);
        file.type = record.type;
        file.startTime = Quzon::Infra::packTime(*Quzon::Infra::toTime(record.start));
        file.endTime = Quzon::Infra::packTime(*Quzon::Infra::toTime(record.end));
        // The size serves as a label that BuildRows carries into the row: the index of the record.
        // The entry is already appended, so the first one gets 1 - 1 = 0.
        file.kibibytes = static_cast<std::uint32_t>(files.size() - 1);
        file.firstCluster = record.cluster;
        std::snprintf(file.partitionName, sizeof file.partitionName, "disk-%u", record.partition);
    }
    CDiskRecordList list;
    list.SetDiskRecords(files);
    std::vector<RecordRow> rows = list.BuildRows();
    // BuildRows orders by time and channel. Without this sort by the label, findChanges would give
    // its values to the wrong records.
    std::ranges::sort(rows, {}, &RecordRow::kibibytes);
    return rows;
}

// By how many seconds the clock had been set back before each of them.
std::vector<std::uint32_t> findChanges(const std::vector<Noted>& records) {
    std::vector<std::uint32_t> changes;
    for (const RecordRow& row : makeRows(records)) changes.push_back(row.setBack);
    return changes;
}

TEST(ClockChanges, AreToldByTwoRecordsOfOneTypeAtTheSameTime) {
    struct Case {
        const char* name;
        std::vector<Noted> records;  // as they lie on the disk
        const char* want;
    };
    // In the first case channel 0 notes 02:00 to 03:00 at places 1 and 5, counted from zero. The
    // clock went back between them, so all from place 5 on get an hour, the event of 02:30 behind
    // that of 02:50 included. An end noted by the new time makes that first file read 02:00 to
    // 02:00. The last two cases must stay at zero: motion overlaps motion by ten minutes, and the
    // late piece from 01:10 to 01:30 just fills a gap of its camera.
    for (const Case& c : {
             Case{"by an hour, with events in both and a camera that began late",
                  {{0, 0, at(1), at(2)},
                   {0, 0, at(2), at(3)},
                   {1, 2, at(2, 10), at(2, 12)},
                   {2, 0, at(2, 40), at(3)},
                   {1, 2, at(2, 50), at(2, 51)},
                   {0, 0, at(2), at(3)},
                   {2, 0, at(2), at(3)},
                   {1, 2, at(2, 30), at(2, 33)},
                   {0, 0, at(3), at(4)},
                   {1, 2, at(3, 5), at(3, 6)}},
                  "0000011111"},
             Case{"in the night in which the files of all cameras change at full hours",
                  {{0, 0, at(1), at(2)},
                   {1, 0, at(1), at(2)},
                   {0, 0, at(2), at(3)},
                   {1, 0, at(2), at(3)},
                   {0, 0, at(2), at(3)},
                   {1, 0, at(2), at(3)},
                   {0, 0, at(3), at(4)},
                   {1, 0, at(3), at(4)}},
                  "00001111"},
             Case{"the same, with ends by the new time",
                  {{0, 0, at(1), at(2)}, {0, 0, at(2), at(2)}, {0, 0, at(2), at(3)}, {0, 0, at(3), at(4)}},
                  "0011"},
             Case{"in files of a minute",
                  {{0, 0, at(2, 0), at(2, 1)},
                   {0, 0, at(2, 1), at(2, 2)},
                   {0, 0, at(2, 2), at(2, 3)},
                   {0, 0, at(2, 0), at(2, 1)},
                   {0, 0, at(2, 1), at(2, 2)},
                   {0, 0, at(2, 2), at(2, 3)}},
                  "000111"},
             Case{"motion beside continuous records",
                  {{0, 0, at(1), at(2)},
                   {0, 2, at(1, 20), at(2)},
                   {0, 0, at(2), at(3)},
                   {0, 2, at(1, 50), at(2, 40)}},
                  "0000"},
             Case{"late footage behind newer records",
                  {{0, 0, at(1), at(2)},
                   {1, 0, at(1), at(1, 10)},
                   {1, 0, at(1, 30), at(2)},
                   {0, 0, at(2), at(3)},
                   {1, 0, at(1, 10), at(1, 30)}},
                  "00000"},
         }) {
        SCOPED_TRACE(c.name);
        std::vector<Noted> records = c.records;
        // The place on the disk tells the first 02:00 from the second; the times alone could not.
        for (std::uint32_t i = 0; i < records.size(); ++i) records[i].cluster = i;
        std::string changes;
        for (const std::uint32_t seconds : findChanges(records)) changes += std::to_string(seconds / kHour);
        EXPECT_EQ(changes, c.want);
    }
}

// Real time goes on from three o'clock, at which the clock was set back by an hour. A user asks for what it
// showed: only of the hour that came twice there are two moments.
TEST(ClockChanges, AreFollowedByRealTime) {
    struct Case {
        const char* name;
        std::vector<Noted> records;
        std::vector<int> atHalfPastTwo;
    };
    const Noted later{0, 0, at(9 * 24), at(9 * 24 + 1)};
    // In the last case the file at place 1 began at 02:40 and ran across the change until 03:40 of
    // real time, which the clock showed as 02:40 again. The second half past two, 03:30 in real
    // time, therefore lies in it, the first in place 0.
    for (const Case& c :
         {Case{
              "files that end with the change",
              {{0, 0, at(1), at(2)}, {0, 0, at(2), at(3)}, {0, 0, at(2), at(3)}, {0, 0, at(3), at(4)}, later},
              {1, 2}},
          Case{
              "that note their end by the new time",
              {{0, 0, at(1), at(2)}, {0, 0, at(2), at(2)}, {0, 0, at(2), at(3)}, {0, 0, at(3), at(4)}, later},
              {1, 2}},
          Case{"that go on",
               {{0, 0, at(1, 50), at(2, 40)},
                {0, 0, at(2, 40), at(2, 40)},
                {0, 0, at(2, 40), at(3, 30)},
                {0, 0, at(3, 30), at(4)},
                later},
               {0, 1}}}) {
        SCOPED_TRACE(c.name);
        std::vector<Noted> records = c.records;
        for (std::uint32_t i = 0; i < records.size(); ++i) records[i].cluster = i;
        const std::vector<RecordRow> rows = makeRows(records);
        const RecorderClock clock(rows);
        using Moments = std::vector<std::uint32_t>;
        EXPECT_EQ(clock.Find(at(1, 55)), Moments{at(1, 55)});
        // The second argument is a real moment, and the nearer candidate comes first: 02:50 is
        // five minutes from 02:45, 03:50 is 65. From 03:45 it is the other way round.
        EXPECT_EQ(clock.Find(at(2, 50), at(2, 45)), (Moments{at(2, 50), at(3, 50)}));
        EXPECT_EQ(clock.Find(at(2, 50), at(3, 45)), (Moments{at(3, 50), at(2, 50)}));
        EXPECT_EQ(clock.Find(at(3, 10)), Moments{at(4, 10)});
        EXPECT_EQ(clock.GetShown(at(2, 50)), at(2, 50));
        EXPECT_EQ(clock.GetShown(at(3, 50)), at(2, 50));

        const auto find = [&](std::uint32_t time) {
            return GetRecordsAtTime(rows, KW_SOFT_BASE::CKWDateTime::FromTime(time));
        };
        EXPECT_EQ(find(at(2, 30)), c.atHalfPastTwo);
        EXPECT_EQ(find(at(9 * 24, 30)), std::vector{static_cast<int>(rows.size()) - 1});
    }
}

// ---- Made-up recorders ----

// Four cameras over some hours of real time, and what the disk says of them.
class Recorder {
public:
    struct Recorded {
        int channel, type;
        std::uint32_t from, to;  // seconds of real time
        std::uint32_t written;   // when: footage can be fetched later
    };

    // The seed fixes all draws, so a failing seed can be run again. The length is 12 to 23 hours,
    // a file lasts an hour or 600 to 3599 seconds. setBack, setBackBy and endsFiles must be set
    // before anything is recorded, notesOldTime before GetNoted.
    explicit Recorder(unsigned seed) : random_(seed) {
        length = kHour * (12 + Below(12));
        file_ = Below(2) ? kHour : 600 + Below(3000);
        isByClock_ = Below(2);
    }

    std::uint32_t Below(std::uint32_t count) { return static_cast<std::uint32_t>(random_() % count); }

    void Record(int channel, std::uint32_t from = 0) {
        for (std::uint32_t time = from, end; time < length; time = end) {
            // With files cut by the clock, one of 600 seconds that starts at 700 loses 700 % 600 =
            // 100 and ends at 1200. The remainder stays below file_, so end lies behind time and
            // the loop advances.
            end = std::min(length, time + file_ - (isByClock_ ? (Clock(time) - kMidnight) % file_ : 0));
            if (endsFiles && time < setBack) end = std::min(end, setBack);
            records.push_back({channel, 0, time, end, time});
        }
    }
    void RecordEvents(int channel, int type, std::uint32_t longest, bool isSplit = false) {
        for (std::uint32_t time = Below(1800), end; time < length; time = end + 60 + Below(kHour)) {
            end = std::min(length, time + 5 + Below(longest));
            if (isSplit) end = std::min(end, (time / file_ + 1) * file_);
            if (endsFiles && time < setBack) end = std::min(end, setBack);
            records.push_back({channel, type, time, end, time});
        }
    }
    // For half an hour, each with the seconds before it, which the last one holds, too.
    void RecordShortEvents(int channel) {
        // Each event begins 5 to 9 seconds after the one before and lasts 30, so several run at
        // once. With a change, the last one ends at least 72 seconds before it; setBack must be
        // above 1900 for that.
        for (std::uint32_t time = Below(setBack == UINT32_MAX ? length / 2 : setBack - 1900),
                           last = time + 1800;
             time < last; time += 5 + Below(5))
            records.push_back({channel, 2, time, time + 30, time});
    }
    // A camera was out of reach. What it kept meanwhile was fetched later, with some seconds around.
    void Fetch(int channel, std::uint32_t from, std::uint32_t to, std::uint32_t when) {
        // Only files of type 0 of this camera that overlap the span are cut. With 1000 to 2000
        // fetched, a file from 0 to 3600 leaves 0 to 1000 and 2000 to 3600, the latter written
        // from 2000 on. Pieces of a minute or less are dropped.
        std::vector<Recorded> kept;
        for (const Recorded& each : records) {
            if (each.channel != channel || each.type != 0 || each.to <= from || each.from >= to) {
                kept.push_back(each);
                continue;
            }
            if (each.from + kMinute < from) kept.push_back({channel, 0, each.from, from, each.written});
            if (each.to > to + kMinute) kept.push_back({channel, 0, to, each.to, to});
        }
        records = std::move(kept);
        const std::uint32_t around = Below(20);
        // The fetched piece overlaps its neighbours by up to 19 seconds. The inner min keeps the
        // unsigned subtraction from wrapping below zero.
        records.push_back({channel, 0, from - std::min(from, around), std::min(to + around, length), when});
    }

    // The second setBack itself shows the new time: with an hour taken off at 10'800, 10'799 reads
    // 02:59:59 and 10'800 reads 02:00:00. setBack must not be less than setBackBy, or times fall
    // before kMidnight.
    std::uint32_t Clock(std::uint32_t time) const {
        return kMidnight + time - (time >= setBack ? setBackBy : 0);
    }
    std::vector<Noted> GetNoted() {
        // Sorts the member itself, so that afterwards records[i] is the truth about noted[i]. A
        // test that compares the two has to call this first.
        std::ranges::stable_sort(records, {}, &Recorded::written);
        std::vector<Noted> noted;
        for (const Recorded& each : records) {
            // For a file that ends at a change at 03:00, to - 1 still reads 02:59:59 by the old
            // time, while to reads 02:00:00 by the new one.
            noted.push_back(
                {each.channel, each.type, Clock(each.from), Clock(notesOldTime ? each.to - 1 : each.to)});
            noted.back().cluster = static_cast<std::uint32_t>(noted.size() - 1);
        }
        return noted;
    }

    std::vector<Recorded> records;
    std::uint32_t length = 0;
    // At UINT32_MAX no change happens: no recorded time reaches it, and as a limit for an end it
    // alters nothing.
    std::uint32_t setBack = UINT32_MAX, setBackBy = 0;
    bool endsFiles = false, notesOldTime = false;

private:
    std::mt19937 random_;
    std::uint32_t file_ = 0;
    bool isByClock_ = false;  // files change at the full hour
};

constexpr int kCameras = 4;

void recordAll(Recorder& recorder) {
    for (int camera = 0; camera < kCameras; ++camera) recorder.Record(camera);
}
void recordEvents(Recorder& recorder, int type, std::uint32_t longest, bool isSplit = false) {
    for (int camera = 0; camera < kCameras; ++camera) recorder.RecordEvents(camera, type, longest, isSplit);
}
void fetch(Recorder& recorder, std::uint32_t times, std::uint32_t longest, bool ofAll) {
    // One span lies in each equal part, begins in its first half and ends a minute before the next
    // part at the latest, so spans do not overlap. A part of 7200 seconds has begins up to 3599
    // and ends up to 7140.
    const std::uint32_t part = recorder.length / times;
    for (std::uint32_t i = 0; i < times; ++i) {
        const std::uint32_t from = i * part + recorder.Below(part / 2),
                            to = std::min(from + 300 + recorder.Below(longest), (i + 1) * part - 60),
                            when = to + recorder.Below(2 * kHour);
        const int one = static_cast<int>(recorder.Below(kCameras));
        for (int camera = 0; camera < kCameras; ++camera)
            if (ofAll || camera == one) recorder.Fetch(camera, from, to, when);
    }
}

// Whatever else a disk holds, and however it came there.
TEST(ClockChanges, AreBelievedOnNoDiskWithoutAny) {
    struct Kind {
        const char* name;
        std::function<void(Recorder&)> record;
    };
    // None of these sets setBack, so any row above zero is a false alarm.
    const std::vector<Kind> kinds{
        {"continuous files", recordAll},
        {"events alone", [](Recorder& r) { recordEvents(r, 2, 600); }},
        {"short events", [](Recorder& r) { recordAll(r), recordEvents(r, 2, 110); }},
        {"events that overlap",
         [](Recorder& r) {
             recordAll(r);
             for (int camera = 0; camera < kCameras; ++camera) r.RecordShortEvents(camera);
         }},
        {"events, split at full hours", [](Recorder& r) { recordAll(r), recordEvents(r, 2, 600, true); }},
        {"events longer than files", [](Recorder& r) { recordAll(r), recordEvents(r, 2, 3 * kHour); }},
        {"alarms and motion",
         [](Recorder& r) { recordAll(r), recordEvents(r, 1, 900), recordEvents(r, 2, 900); }},
        {"footage fetched once", [](Recorder& r) { recordAll(r), fetch(r, 1, kHour, false); }},
        {"footage fetched often", [](Recorder& r) { recordAll(r), fetch(r, 6, kHour, false); }},
        {"footage of all cameras", [](Recorder& r) { recordAll(r), fetch(r, 2, 2 * kHour, true); }},
        {"footage of a whole day", [](Recorder& r) { recordAll(r), fetch(r, 1, kDay, true); }},
        {"footage beside events",
         [](Recorder& r) { recordAll(r), recordEvents(r, 2, 900), fetch(r, 3, kHour, true); }},
        {"records since noon, camera after camera",
         [](Recorder& r) {
             recordAll(r);
             // Channel 0 is moved by one day, channel 1 by two, and so on. As a recording is
             // shorter than a day, the later half of each camera forms a block of its own behind
             // all earlier files.
             for (Recorder::Recorded& each : r.records)
                 if (each.from >= r.length / 2)
                     each.written += static_cast<std::uint32_t>(each.channel + 1) * kDay;
         }},
    };
    struct Order {
        const char* name;
        std::function<void(Recorder&, std::vector<Noted>&)> change;
    };
    const std::vector<Order> orders{
        {"as it was recorded", [](Recorder&, std::vector<Noted>&) {}},
        {"on a full disk that began anew at its front",
         [](Recorder& r, std::vector<Noted>& records) {
             // Turns the clusters in a ring: of 100 records with front 30, record 0 moves to 30
             // and record 70 to 0, so the newest lie before the oldest.
             const auto count = static_cast<std::uint32_t>(records.size()), front = r.Below(count);
             for (Noted& each : records) each.cluster = (each.cluster + front) % count;
         }},
        {"in several partitions",
         [](Recorder&, std::vector<Noted>& records) {
             for (Noted& each : records)
                 each.partition = each.cluster * 3 / static_cast<std::uint32_t>(records.size());
         }},
        {"camera after camera",
         [](Recorder&, std::vector<Noted>& records) {
             for (Noted& each : records) each.cluster += static_cast<std::uint32_t>(each.channel) * 100'000;
         }},
        {"in any order",
         [](Recorder& r, std::vector<Noted>& records) {
             for (Noted& each : records) each.cluster = r.Below(100'000);
         }},
        {"with a clock that is corrected each night",
         [](Recorder&, std::vector<Noted>& records) {
             // Ten seconds come off for each full six hours since midnight, 30 at 23:00. Such
             // small steps must not count as a change.
             for (Noted& each : records)
                 for (std::uint32_t* const time : {&each.start, &each.end})
                     *time -= (*time - kMidnight) / (6 * kHour) * 10;
         }},
        {"with power cuts, and without a battery",
         [](Recorder& r, std::vector<Noted>& records) {
             const std::uint32_t part = static_cast<std::uint32_t>(records.size()) / 3,
                                 minutes = 5 + r.Below(20);
             // In each third of the disk, the first four clusters become files of cameras 0 to 3
             // that begin at one and the same moment of 2000. One camera thus has the same times
             // again and again, and still no change may be found. Small disks are left alone,
             // which also avoids a remainder by zero.
             for (Noted& each : records)
                 if (part > 3 * kCameras && each.cluster % part < kCameras)
                     each = {static_cast<int>(each.cluster % part), 0, kWithoutBattery,
                             kWithoutBattery + minutes * 60,        0, each.cluster};
         }},
    };
    for (const Kind& kind : kinds)
        for (const Order& order : orders)
            for (unsigned seed = 0; seed < 50; ++seed) {
                Recorder recorder(seed);
                kind.record(recorder);
                std::vector<Noted> records = recorder.GetNoted();
                order.change(recorder, records);
                EXPECT_EQ(std::ranges::max(findChanges(records)), 0u)
                    << kind.name << ' ' << order.name << ' ' << seed;
            }
}

// Of the records whose times are also those of another hour, hardly any is taken for one of that.
TEST(ClockChanges, TellTheHoursOfMadeUpRecorders) {
    int sideBySide = 0, wrong = 0;
    for (unsigned seed = 0; seed < 500; ++seed) {
        Recorder recorder(seed);
        // At least one hour lies before the change and two behind it: of 12 hours, it comes after
        // 1 to 10.
        recorder.setBack = kHour * (1 + recorder.Below(recorder.length / kHour - 2));
        recorder.setBackBy = kHour;
        recorder.endsFiles = recorder.Below(4) != 0;
        recorder.notesOldTime = recorder.Below(2) != 0;
        for (int camera = static_cast<int>(recorder.Below(8)); camera >= 0; --camera) {
            const std::uint32_t kind = recorder.Below(4);
            if (kind != 0) recorder.Record(camera, kind == 1 ? recorder.Below(recorder.length) : 0);
            if (kind == 0 || kind == 2) recorder.RecordEvents(camera, 2, 300);
            if (kind == 3 && seed % 10 == 0) recorder.RecordShortEvents(camera);
        }
        const std::vector<Noted> noted = recorder.GetNoted();
        const std::vector<std::uint32_t> changes = findChanges(noted);
        const auto& truth = recorder.records;
        // A record that runs across the change belongs to both sides, so it is left out of the
        // comparison.
        const auto isOfOneHour = [&](std::size_t i) {
            return truth[i].from >= recorder.setBack || truth[i].to <= recorder.setBack;
        };
        for (std::size_t i = 0; i < noted.size(); ++i) {
            bool isOther = false, isWrong = false;
            for (std::size_t k = 0; k < noted.size(); ++k) {
                if (truth[i].channel == truth[k].channel || !isOfOneHour(i) || !isOfOneHour(k) ||
                    std::max(noted[i].start, noted[k].start) >= std::min(noted[i].end, noted[k].end))
                    continue;
                // On one side of the change all times are shifted alike. Records that overlap on
                // the clock but not in real time therefore come from different sides: with a
                // change at 03:00, real 02:10 to 02:20 and 03:10 to 03:20 both read 02:10 to
                // 02:20.
                const bool isTogether =
                    std::max(truth[i].from, truth[k].from) < std::min(truth[i].to, truth[k].to);
                isOther |= !isTogether;
                // Together has to mean the same setBack, apart a different one. A record counts
                // once, however many partners it has.
                isWrong |= isTogether != (changes[i] == changes[k]);
            }
            sideBySide += isOther;
            wrong += isWrong;
        }
    }
    // The floor makes sure that the share below is taken from enough records: of 3001, at most 30
    // may be wrong.
    EXPECT_GT(sideBySide, 3000);
    EXPECT_LE(wrong * 100, sideBySide);
}

// Of a size at which anything that grew with its square would take minutes.
TEST(ClockChanges, AreFoundInAnyList) {
    constexpr std::uint32_t kCount = 100'000;
    struct Case {
        const char* name;
        std::uint32_t step, length;  // of the starts, and of each record
        std::uint32_t back;          // by which some begin earlier
    };
    for (const Case& c :
         {Case{"all in one second", 0, 0, 0}, Case{"all at the same time", 0, 4000, 0},
          Case{"each over many others", 1, 80'000, 100}, Case{"one a day", kDay + 1, 4000, 100}}) {
        SCOPED_TRACE(c.name);
        std::vector<Noted> records;
        for (std::uint32_t i = 0; i < kCount; ++i) {
            // Starts repeat after 4000 records, so 25 share each. In the last two cases each
            // eleventh begins 100 seconds early: record 0 at 00:58:20, but record 4000, with the
            // same base, at 01:00:00.
            const std::uint32_t start = at(1) + i % 4000 * c.step - (i % 11 == 0 ? c.back : 0);
            records.push_back({0, 0, start, start + c.length, 0, i});
        }
        // Rules out absurd values, such as an unsigned difference that wrapped below zero.
        EXPECT_LE(std::ranges::max(findChanges(records)), 100 * kDay);
    }
}

}  // namespace
