/*
 * Checks how FindRecordHours tells apart the hours that come twice when a recorder's clock is set
 * back. Short lists written by hand give the wanted stretches of their records, first with places
 * on a disk, then without. Recorder makes up longer ones from a seed and keeps the real times
 * beside those of its clock, so that the answers can be measured against the truth. The last tests
 * bound the result for huge lists and sort out which files of a folder hold the same record.
 */
#include "desktop/records/RecordHours.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <string>

#include "desktop/records/CameraRecords.h"

namespace {

constexpr std::uint32_t kMidnight = 1'700'000'000 / 86'400 * 86'400;
constexpr std::uint32_t at(std::uint32_t hour, std::uint32_t minute = 0, std::uint32_t second = 0) {
    return kMidnight + (hour * 60 + minute) * 60 + second;
}

// On a disk, in this order.
std::vector<TimedRecord> onDisk(std::vector<TimedRecord> records) {
    for (std::size_t i = 0; i < records.size(); ++i) {
        records[i].partition = 0;
        records[i].cluster = static_cast<std::uint32_t>(10 + i);
    }
    return records;
}

// "0 0 0-1 1": the stretches in which the records began and ended.
std::string tell(const std::vector<TimedRecord>& records) {
    const RecordHours hours = FindRecordHours(records);
    std::vector<std::string> texts(records.size());
    // A record can have several spans, which are joined by a plus: a clip that fits both of two
    // hours gives "0+1".
    for (const auto& [from, to, record] : hours.spans) {
        texts[record] += (texts[record].empty() ? "" : "+") + std::to_string(from.stretch);
        if (to.stretch != from.stretch) texts[record] += '-' + std::to_string(to.stretch);
    }
    std::string all;
    for (const std::string& text : texts) all += (all.empty() ? "" : " ") + text;
    return all + (hours.isGuess ? " ?" : "");
}

// Here the order of the clusters has to tell the first hour from 2 to 3 from the second. In the
// first case the clip from 2:30 lies behind a continuous record of the second hour, so it belongs
// to stretch 1, though its time fits both. The disk that was full steps back from 7 to 2 o'clock,
// but no time comes twice on it, so it has to stay one stretch.
TEST(RecordHours, AreToldByTheOrderOnTheDisk) {
    struct Case {
        const char* name;
        std::vector<TimedRecord> records;
        const char* want;
    };
    for (const Case& c : {
             Case{"by an hour, with clips in both and a camera that began late",
                  {{0, at(1), at(2)},
                   {0, at(2), at(3)},
                   {1, at(2, 10), at(2, 12)},
                   {2, at(2, 40), at(3)},
                   {1, at(2, 50), at(2, 51)},
                   {0, at(2), at(3)},
                   {2, at(2), at(3)},
                   {1, at(2, 30), at(2, 33)},
                   {0, at(3), at(4)},
                   {1, at(3, 5), at(3, 6)}},
                  "0 0 0 0 0 1 1 1 1 1"},
             Case{"by ten minutes",
                  {{0, at(2), at(2, 30)},
                   {1, at(2, 5), at(2, 30)},
                   {2, at(2, 24), at(2, 25)},
                   {0, at(2, 20), at(3)},
                   {1, at(2, 20), at(3)},
                   {2, at(2, 22), at(2, 26)},
                   {0, at(3), at(4)}},
                  "0 0 0 1 1 1 1"},
             Case{"beside cameras whose record went on",
                  {{1, at(1), at(5)},
                   {0, at(2), at(3)},
                   {2, at(2, 45), at(2, 30)},
                   {0, at(2), at(3)},
                   {2, at(2, 30), at(3, 30)},
                   {0, at(3), at(4)},
                   {1, at(5), at(6)}},
                  "0-1 0 0-1 1 1 1 1"},
             Case{"twice",
                  {{0, at(2), at(3)}, {0, at(2), at(3)}, {0, at(2), at(3)}, {0, at(3), at(4)}},
                  "0 1 2 2"},
             Case{"behind a damaged record whose end is wrong: it may have gone on until the change",
                  {{0, at(1), at(1) + 900'000'000}, {0, at(2), at(3)}, {0, at(2), at(3)}, {0, at(3), at(4)}},
                  "0-1 0 1 1"},
             Case{"an event beside a continuous record, and one over the change of two",
                  {{0, at(1), at(2)},
                   {0, at(1, 20), at(1, 22)},
                   {0, at(1, 56), at(2, 3)},
                   {0, at(2), at(3)},
                   {1, at(2, 1), at(2, 2)}},
                  "0 0 0 0 0"},
             Case{"the disk was full, and is written from its front again",
                  {{0, at(5), at(6)},
                   {1, at(5), at(6)},
                   {0, at(6), at(7)},
                   {0, at(2), at(3)},
                   {1, at(2), at(3)},
                   {0, at(3), at(4)},
                   {0, at(4), at(5)}},
                  "0 0 0 0 0 0 0"},
             Case{"one camera after another",
                  {{0, at(1), at(2)},
                   {0, at(2), at(3)},
                   {0, at(3), at(4)},
                   {1, at(1), at(2)},
                   {1, at(2), at(3)}},
                  "0 0 0 0 0"},
         }) {
        SCOPED_TRACE(c.name);
        std::vector<TimedRecord> records = onDisk(c.records);
        // The record from 2:45 to 2:30 is handed over with its end unknown. The one that lasts
        // 900,000,000 seconds still passes for known, which is the point of its case.
        for (TimedRecord& each : records) each.isEndKnown = each.end > each.start;
        EXPECT_EQ(tell(records), c.want);
    }
}

// These records get no place from onDisk, so their times have to do. Two continuous records of one
// camera at the same time mean a second hour. The clip from 2:10 fits both and is wanted in 0 and
// in 1. A guess is marked only where there is more than one stretch.
TEST(RecordHours, AreGuessedInAFolder) {
    struct Case {
        const char* name;
        std::vector<TimedRecord> records;
        const char* want;
    };
    for (const Case& c : {
             Case{"an ordinary day with events",
                  {{0, at(1), at(2)}, {0, at(1, 20), at(1, 22)}, {0, at(1, 56), at(2, 3)}, {0, at(2), at(3)}},
                  "0 0 0 0"},
             Case{"one hour twice",
                  {{0, at(2), at(3)}, {0, at(2), at(3)}, {1, at(2, 10), at(2, 12)}, {0, at(3), at(4)}},
                  "0 1 0+1 1 ?"},
             Case{"short records of two recorders",
                  {{0, at(2), at(2, 0, 20)}, {0, at(2), at(2, 0, 20)}},
                  "0 1 ?"},
         }) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(tell(c.records), c.want);
    }
}

// ---- Made-up recorders ----

// Cameras that record all the time, now and then, from some time on, or with records of events beside the
// others, and a clock that may be set back meanwhile. Files end then, or go on.
class Recorder {
public:
    // What the list says of a record, beside what really happened: from and to are seconds since
    // the recorder began, untouched by the change of its clock.
    struct Recorded {
        TimedRecord record;
        std::uint32_t from, to;  // the real time
        bool isOfOneHour;
    };

    // The same seed gives the same recorder, so a failure can be repeated. It runs for 4 to 23
    // hours with 1 to 8 cameras. The clock goes back by 10, 30 or 60 minutes at a full hour, at
    // least one hour after the beginning and one before the end.
    Recorder(unsigned seed, bool isSetBack) : random_(seed) {
        length_ = 3600 * (4 + Below(20));
        if (isSetBack) {
            setBack_ = 3600 * (1 + Below(length_ / 3600 - 1));
            constexpr std::uint32_t kBy[] = {600, 1800, 3600};
            by_ = kBy[Below(3)];
        }
        endsFiles_ = Below(4) != 0;
        notesOldTime_ = Below(2) != 0;
        for (int camera = static_cast<int>(Below(8)); camera >= 0; --camera) Record(camera);
        std::ranges::stable_sort(records_, {}, &Recorded::from);
        for (std::size_t i = 0; i < records_.size(); ++i)
            records_[i].record.cluster = static_cast<std::uint32_t>(i);
    }

    const std::vector<Recorded>& GetRecords() const { return records_; }
    std::uint32_t Below(std::uint32_t count) { return static_cast<std::uint32_t>(random_() % count); }

private:
    // Set back by 3600 at 7200, the clock reads 1:59:59 at 7199 and 1:00:00 at 7200. setBack_ is
    // at least an hour and by_ at most one, so the result can't fall below kMidnight.
    std::uint32_t Clock(std::uint32_t time) const { return kMidnight + time - (time >= setBack_ ? by_ : 0); }

    void Record(int camera) {
        enum { always, clips, late, events };
        const std::uint32_t kind = Below(4);
        if (kind != clips) {
            const std::uint32_t file = Below(2) ? 3600 : 900 + Below(3000);
            const bool isByClock = Below(2);  // files change at the full hour
            for (std::uint32_t time = kind == late ? Below(length_) : 0, end; time < length_; time = end) {
                // A file by the clock lasts until the clock reaches the next multiple of its
                // length. If the clock has just gone from 7200 back to 6600, an hourly file begun
                // then ends after 600 seconds. The remainder is less than file, so end is always
                // past time and the loop ends.
                end = std::min(length_, time + file - (isByClock ? (Clock(time) - kMidnight) % file : 0));
                if (endsFiles_ && time < setBack_) end = std::min(end, setBack_);
                Put(camera, time, end);
            }
        }
        if (kind == always || kind == late) return;
        for (std::uint32_t time = Below(1800); time < length_; time += 60 + Below(3600)) {
            const std::uint32_t end = std::min(length_, time + 5 + Below(300));
            if (endsFiles_ && time < setBack_ && setBack_ < end) Put(camera, time, setBack_), time = setBack_;
            Put(camera, time, end);
            time = end;
        }
    }
    void Put(int camera, std::uint32_t from, std::uint32_t to) {
        // A file cut at the change ends either with the last second of the old clock or with the
        // new time. From 3600 to 7200, with the clock set back by 3600 at 7200, that is 1:59:59 or
        // 1:00:00. The latter isn't after the start, so the end counts as unknown.
        TimedRecord record{camera, Clock(from), Clock(notesOldTime_ ? to - 1 : to), true, 0};
        record.isEndKnown = record.end > record.start;
        if (!record.isEndKnown) record.end = record.start + 3600;  // as lists guess it
        records_.push_back({record, from, to, from >= setBack_ || to <= setBack_});
    }

    std::mt19937 random_;
    std::uint32_t length_ = 0, setBack_ = UINT32_MAX, by_ = 0;
    bool endsFiles_ = true, notesOldTime_ = true;
    std::vector<Recorded> records_;
};

std::vector<TimedRecord> listOf(const Recorder& recorder) {
    std::vector<TimedRecord> records;
    for (const auto& each : recorder.GetRecords()) records.push_back(each.record);
    return records;
}

// Of the records whose times are also those of another hour, hardly any is taken for one of that.
TEST(RecordHours, AreThoseOfMadeUpRecorders) {
    // These count records, not pairs. One is confusable if its clock times overlap those of
    // another camera's record while the real times don't, and wrong if its span and the truth
    // disagree about any record beside it.
    int confusable = 0, wrong = 0;
    for (unsigned seed = 0; seed < 1000; ++seed) {
        const Recorder recorder(seed, true);
        const auto& truth = recorder.GetRecords();
        const RecordHours hours = FindRecordHours(listOf(recorder));
        // As many spans as records: on a disk none should be put into two hours, as a clip in a
        // folder may be.
        ASSERT_EQ(hours.spans.size(), truth.size());
        for (const auto& a : hours.spans) {
            const auto& one = truth[a.record];
            bool isConfusable = false, isWrong = false;
            for (const auto& b : hours.spans) {
                const auto& other = truth[b.record];
                const bool isSideBySide = std::max(one.record.start, other.record.start) <
                                          std::min(one.record.end, other.record.end);
                if (one.record.camera == other.record.camera || !isSideBySide || !one.isOfOneHour ||
                    !other.isOfOneHour)
                    continue;
                const bool isTrue = std::max(one.from, other.from) < std::min(one.to, other.to);
                const bool isTold = std::max(a.from, b.from) < std::min(a.to, b.to);
                isConfusable |= !isTrue;
                isWrong |= isTrue != isTold;
            }
            confusable += isConfusable;
            wrong += isWrong;
        }
    }
    // The first bound makes sure that the seeds offer enough to confuse. The second allows less
    // than one in a hundred: of 20,000 confusable records, at most 199 may be wrong.
    EXPECT_GT(confusable, 10'000);
    EXPECT_LT(wrong * 100, confusable);
}

// Whatever the order on the disk: only that of a recorder tells anything.
TEST(RecordHours, AreOneOnOrdinaryDisks) {
    int repeated = 0;
    constexpr int kLists = 300;
    for (unsigned seed = 0; seed < kLists; ++seed) {
        Recorder recorder(seed, false);
        std::vector<TimedRecord> records = listOf(recorder);
        const auto count = static_cast<std::uint32_t>(records.size());
        const std::uint32_t front = recorder.Below(count);
        // Changes only the clusters and leaves the records where they are in the list, so that i
        // means the same record in each order tried.
        const auto isRepeated = [&](auto place) {
            std::vector<std::size_t> order(count);
            std::iota(order.begin(), order.end(), std::size_t{0});
            std::ranges::stable_sort(order, {}, place);
            for (std::uint32_t i = 0; i < count; ++i) records[order[i]].cluster = i;
            return FindRecordHours(records).stretches.size() > 1;
        };
        // Drawn before any sorting, because the sort may ask for the place of a record more than
        // once and needs the same answer each time.
        std::vector<std::uint32_t> chance(count);
        for (std::uint32_t& each : chance) each = recorder.Below(count);
        // The first order that shows a second stretch ends the search, so a list counts once at
        // most. With 5 records and front 2, the second order puts the last two first, as on a disk
        // written from its front again.
        const bool isAny =
            isRepeated([](std::size_t i) { return i; }) ||                     // as it was recorded
            isRepeated([&](std::size_t i) { return (i + front) % count; }) ||  // the disk was full
            isRepeated([&](std::size_t i) { return count - i; }) ||            // backward
            isRepeated([&](std::size_t i) { return records[i].camera; }) ||    // camera after camera
            isRepeated([&](std::size_t i) { return chance[i]; });
        repeated += isAny;
    }
    // Where a recorder is switched off, the end of an event can look like a second hour.
    EXPECT_LE(repeated * 100, kLists);
}

// Of a size at which anything that grew with its square would take minutes.
TEST(RecordHours, AreFoundInAnyList) {
    constexpr std::uint32_t kCount = 100'000;
    struct Case {
        const char* name;
        std::uint32_t step, length;  // of the starts, and of each record
        int cameras;
    };
    for (const Case& c :
         {Case{"all in one second", 0, 0, 1}, Case{"of one second", 0, 1, 1},
          Case{"all at the same time", 0, 4000, 1}, Case{"each over many others", 1, 80'000, 1},
          Case{"of many cameras", 1, 80'000, 5000}})
        for (const int partition : {-1, 0}) {
            SCOPED_TRACE(c.name + std::to_string(partition));
            std::vector<TimedRecord> records;
            for (std::uint32_t i = 0; i < kCount; ++i)
                records.push_back({static_cast<int>(i) % c.cameras, at(1) + i * c.step,
                                   at(1) + i * c.step + c.length, true, partition, i});
            // Two records of one more camera at the same time, so that each list has an hour that
            // seems to come twice.
            for (std::uint32_t i = 0; i < 2; ++i)
                records.push_back({-1, at(1), at(2), true, partition, kCount + i});
            const RecordHours hours = FindRecordHours(records);
            // A record can be told in several stretches, so there may be more spans than records,
            // but not a number that grows with the pairs of them.
            EXPECT_LE(hours.stretches.size(), 100u);
            EXPECT_LE(hours.spans.size(), 20u * kCount);
        }
}

// ---- Files of a folder ----

TEST(RecordHours, CountFilesOfOneRecordOnce) {
    struct File {
        int channel;
        std::uint32_t hour;
        VEXO_OBJECT_TYPE kind;
        std::uint64_t bytes;
    };
    std::vector<RecordRow> rows;
    for (const File& file : {File{1, 2, VEXO_OBJECT_AVI, 80}, File{1, 2, VEXO_OBJECT_ZAV, 100},
                             File{1, 2, VEXO_OBJECT_ZAV, 100}, File{1, 2, VEXO_OBJECT_ZAV, 200},
                             File{1, 2, VEXO_OBJECT_AVI, 180}, File{1, 2, VEXO_OBJECT_AVI, 180},
                             File{2, 2, VEXO_OBJECT_ZAV, 100}, File{1, 3, VEXO_OBJECT_ZAV, 100},
                             File{1, 4, VEXO_OBJECT_AVI, 80}, File{1, 4, VEXO_OBJECT_AVI, 90}}) {
        RecordRow& row = rows.emplace_back();
        row.channel = file.channel;
        // An AVI file starts a second later than the ZAV file of the same record, so their starts
        // can't be compared for equality.
        const std::uint32_t firstPicture =
            file.kind == VEXO_OBJECT_AVI ? 1 : 0;  // by which AVI files are named
        row.start = KW_SOFT_BASE::CKWDateTime::FromTime(at(file.hour) + firstPicture);
        row.end = KW_SOFT_BASE::CKWDateTime::FromTime(at(file.hour + 1));
        row.fileKind = file.kind;
        row.bytes = file.bytes;
    }
    // Row 1 stands for its copy in row 2 and for the smaller AVI file in row 0. Row 3 has other
    // bytes, so it is another record of that hour, with rows 4 and 5 as its AVI files. Rows 8 and
    // 9 have no ZAV file and differ in size, so each stays its own. At 2:30 only originals are
    // wanted.
    EXPECT_EQ(FindOriginals(rows), (std::vector{1, 1, 1, 3, 3, 3, 6, 7, 8, 9}));
    EXPECT_EQ(GetRecordsAtTime(rows, KW_SOFT_BASE::CKWDateTime::FromTime(at(2, 30))), (std::vector{1, 3, 6}));
}

}  // namespace
