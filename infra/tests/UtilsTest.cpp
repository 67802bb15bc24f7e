#include <gtest/gtest.h>
#include <stdlib.h>
#include <time.h>

#include <algorithm>
#include <cstdio>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "infra/Records/QzavFrame.h"
#include "infra/Records/RecordHeader.h"
#include "infra/Utils/BadPlace.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/Checksum.h"
#include "infra/Utils/PackedTime.h"
#include "infra/Utils/Path.h"
#include "infra/Utils/RecordEnd.h"

using namespace Quzon::Infra;

namespace {

std::span<const std::uint8_t> bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

}  // namespace

TEST(Checksum, GivesThePublishedCheckValues) {
    const auto digits = bytes("123456789");
    EXPECT_EQ(crc32(digits), 0xCBF43926);
    EXPECT_EQ(crc32(digits.subspan(4), crc32(digits.first(4))), 0xCBF43926);
    EXPECT_EQ(crc32({}, 7), 7u);
    EXPECT_EQ(crc32Mpeg2(digits), 0x0376E6E7);
    EXPECT_EQ(crc16Arc(digits), 0xBB3D);
    EXPECT_EQ(md5Hex(bytes("abc")), "900150983cd24fb0d6963f7d28e17f72");
}

TEST(Checksum, WordsEndWithZeros) {
    const std::vector<std::uint8_t> data = {1, 2, 3, 4, 5};
    EXPECT_EQ(sumWords32(data), 0x04030206u);
    EXPECT_EQ(xorWords32(data), 0x04030204u);
    EXPECT_EQ(sumWords32({}), 0u);
}

TEST(Checksum, EightBytesAtOnceGiveTheSameAsOneByOne) {
    std::mt19937 random(1);
    std::vector<std::uint8_t> data(600);
    for (auto& byte : data) byte = static_cast<std::uint8_t>(random());
    for (const std::size_t size : {0u, 7u, 8u, 33u, 508u}) {
        const auto part = std::span(data).subspan(size % 5, size);
        std::uint32_t plain = 0xFFFFFFFF;
        for (const auto& byte : part) plain = crc32Mpeg2({&byte, 1}, plain);
        EXPECT_EQ(crc32Mpeg2(part), plain) << size;
    }
}

TEST(PackedTime, PacksEveryFieldAndOrdersLikeTime) {
    const SP_TIME late{2063, 12, 31, 23, 59, 59};
    EXPECT_EQ(packTime({2024, 3, 15, 9, 7, 5}), 24u << 26 | 3 << 22 | 15 << 17 | 9 << 12 | 7 << 6 | 5);
    const SP_TIME back = unpackTime(packTime(late));
    EXPECT_EQ(std::tie(back.year, back.month, back.day), std::tie(late.year, late.month, late.day));
    EXPECT_EQ(std::tie(back.hour, back.minute, back.second), std::tie(late.hour, late.minute, late.second));
    EXPECT_LT(packTime({2024, 3, 31, 23, 59, 59}), packTime({2024, 4, 1, 0, 0, 0}));
}

std::string textOf(const SP_TIME& time) {
    char text[32];
    std::snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d", time.year, time.month, time.day,
                  time.hour, time.minute, time.second);
    return text;
}

TEST(PackedTime, ReadsOnlyTimesThatExist) {
    for (const char* text : {"2024-02-29 23:59:59", "2024-02-29T23:59:59"}) {
        const auto time = readTime(text);
        ASSERT_TRUE(time) << text;
        EXPECT_EQ(packTime(*time), packTime({2024, 2, 29, 23, 59, 59})) << text;
    }
    for (const char* text : {"", "noon", "2023-02-29 00:00:00", "2024-13-01 00:00:00", "2024-01-00 00:00:00",
                             "2024-01-01 24:00:00", "2024-01-01 -1:00:00", "2024-01-01 00:00",
                             "2024-01-01 00:00:00 ", "2024-01-01x00:00:00"})
        EXPECT_FALSE(readTime(text)) << text;
}

// Every date that frames can carry, forth and back. Each is a second after the one before, whatever the time
// zone.
TEST(PackedTime, CountsTheSecondsOfARecordersClock) {
    static_assert(toSeconds({1970, 1, 1}) == 0 && toTime(1711852205)->hour == 2);
    std::int64_t next = 946'684'800;
    for (int year = 2000; year < 2064; ++year)
        for (int month = 1; month <= 12; ++month)
            for (int day = 1; day <= 31; ++day) {
                if (!readTime(textOf({year, month, day}))) continue;
                for (int hour = 0; hour < 24; ++hour, next += 3600) {
                    const SP_TIME time{year, month, day, hour};
                    ASSERT_EQ(toSeconds(time), next) << textOf(time);
                    ASSERT_EQ(packTime(*toTime(next + 3599)), packTime({year, month, day, hour, 59, 59}));
                }
            }
    EXPECT_EQ(textOf(*toTime(-1)), "1969-12-31 23:59:59");
    EXPECT_EQ(toSeconds({2023, 2, 30, 24}), toSeconds({2023, 3, 3}));
    EXPECT_EQ(toSeconds({2023, 14, 0}), toSeconds({2024, 1, 31}));
    EXPECT_FALSE(toTime(INT64_MAX));
    EXPECT_FALSE(toTime(INT64_MIN));
}

TEST(PackedTime, TheSystemKnowsDaylightSaving) {
    ::setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    ::tzset();
    EXPECT_EQ(toSystemSeconds({2024, 1, 15, 12, 0, 0}), 1705316400);
    EXPECT_EQ(toSystemSeconds({2024, 7, 15, 12, 0, 0}), 1721037600);
    for (const int month : {1, 7}) {
        toSystemSeconds({2024, month, 1, 12, 0, 0});
        EXPECT_EQ(toSystemSeconds({2024, 10, 27, 2, 30, 0}), 1729992600)
            << "the same whatever was asked before";
        EXPECT_EQ(toSystemSeconds({2024, 3, 31, 2, 30, 0}), 1711848600) << "an hour that is missing";
    }
    EXPECT_EQ(toSystemSeconds({1970, 1, 1, 0, 59, 59}), -1);
    EXPECT_EQ(fromSystemSeconds(1721037600)->hour, 12);
    EXPECT_FALSE(fromSystemSeconds(INT64_MAX));
}

TEST(Path, NoLoginReachesALog) {
    for (const auto& [path, want] : {
             std::pair{"/home/a@b/x.zav", "/home/a@b/x.zav"},
             std::pair{"efs://me:p@ss:w@host:80/x", "efs://***@host:80/x"},
             std::pair{"open efs://me:pass@host:80/x", "open efs://***@host:80/x"},
             std::pair{"a@efs://me:passhost:80/x", "a@efs://***"},
             std::pair{"efs://@", "efs://***@"},
             std::pair{"EFS://me:pass@host:80/x", "EFS://***@host:80/x"},
             std::pair{"efs:\\me:pass@host:80/x", "efs:\\***@host:80/x"},
             std::pair{"C:\\x.zav", "C:\\x.zav"},
         })
        EXPECT_EQ(pathForLog(path), want);
}

TEST(Path, OnlyRecorderDisksHoldRecords) {
    for (const char* path : {"/mnt/PhysicalDrive0/part1/x", "/mnt/PhysicalDrive12/"})
        EXPECT_TRUE(isDiskRecord(path)) << path;
    for (const char* path : {"", "/mnt/usb/x.zav", "/mnt/PhysicalDrive/x", "/mnt/PhysicalDrive1",
                             "/mnt/PhysicalDrive1x/y", "/mnt/physicaldrive1/x", "x/mnt/PhysicalDrive1/x"})
        EXPECT_FALSE(isDiskRecord(path)) << path;
}

namespace {

using Record = std::vector<std::uint8_t>;

Record frameOf(std::size_t length) {
    namespace Qzav = Quzon::Qzav;
    Record frame(length, 7);
    std::ranges::copy(Qzav::kHeaderMagic, frame.begin());
    putLe(&frame[Qzav::At::TotalLength], static_cast<std::uint32_t>(length));
    frame[Qzav::At::HeaderSum] = Qzav::headerSum(frame.data());
    std::ranges::copy(Qzav::kTrailerMagic, frame.end() - Qzav::kTrailerSize);
    putLe(&frame[length - 4], static_cast<std::uint32_t>(length));
    return frame;
}

RecordEnd endOf(const Record& record) {
    const ReadRecord read = [&](std::int64_t at, std::span<std::uint8_t> bytes) {
        if (at < 0 || at + std::ssize(bytes) > std::ssize(record)) return false;
        std::copy_n(record.begin() + at, bytes.size(), bytes.begin());
        return true;
    };
    const RecordEnd end = findRecordEnd(std::ssize(record), read);
    EXPECT_EQ(isRecordCutOff(std::ssize(record), read), end.isCutOff);
    return end;
}

}  // namespace

TEST(RecordEnd, IsWhereTheLastFrameWasCutOff) {
    const Record first = frameOf(300'000), last = frameOf(700);
    for (const std::size_t zeros : {0, 1, 24, 200'000}) {
        for (std::size_t cut = 1; cut <= last.size(); ++cut) {
            SCOPED_TRACE(std::to_string(cut) + " bytes, " + std::to_string(zeros) + " zeros behind");
            Record record = first;
            record.insert(record.end(), last.begin(), last.begin() + static_cast<std::ptrdiff_t>(cut));
            const auto data =
                std::find_if(record.rbegin(), record.rend(), [](std::uint8_t byte) { return byte != 0; });
            const std::ptrdiff_t end = record.rend() - data;
            record.resize(record.size() + zeros);
            // The length at the end of the frame has two bytes that are 0 anyway. One more was changed.
            const std::size_t missing = last.size() - cut;
            const bool isCutOff = missing > zeros || missing > 3;
            const RecordEnd found = endOf(record);
            EXPECT_EQ(found.isCutOff, isCutOff);
            EXPECT_EQ(found.position, isCutOff ? end : std::ssize(record));
            // The file goes on behind the frame, or behind as much of its header as one can read.
            const std::size_t needed =
                cut < Quzon::Qzav::kHeaderSize ? Quzon::Qzav::kHeaderSize - cut : missing;
            EXPECT_EQ(found.isZeroed, isCutOff && zeros >= needed);
        }
    }
}

TEST(RecordEnd, LiesBehindABeginningThatMayHaveAHeader) {
    const auto beginOf = [](std::uint32_t told, std::int64_t size, std::size_t readable) {
        Record record(static_cast<std::size_t>(size), 7);
        const RecordHeader header(told, {RecordHeader::Index, RecordHeader::kSize, 84});
        std::copy_n(header.Bytes().begin(), std::min<std::size_t>(record.size(), RecordHeader::kSize),
                    record.begin());
        return findRecordBegin(size, [&](std::int64_t at, std::span<std::uint8_t> bytes) {
            if (at + bytes.size() > readable) return false;
            std::copy_n(record.begin() + at, bytes.size(), bytes.begin());
            return true;
        });
    };
    EXPECT_EQ(beginOf(160, 5000, 5000), 160);
    EXPECT_EQ(beginOf(5000, 5000, 5000), 0) << "there is nothing";
    EXPECT_EQ(beginOf(0xFFFFFFFF, 5000, 5000), 0);
    EXPECT_EQ(beginOf(160, 5000, 0), 0) << "unreadable";
    EXPECT_EQ(beginOf(1, 20, 20), 0);
}

TEST(RecordEnd, IsThatOfTheFileWhereNothingWasCutOff) {
    Record avi(50'000, 7), other(50'000, 7);
    for (const std::size_t at : {0, 20'000}) {  // two in a row
        std::ranges::copy(std::string_view("RIFF"), avi.begin() + static_cast<std::ptrdiff_t>(at));
        putLe(&avi[at + 4], static_cast<std::uint32_t>(at == 0 ? 20'000 - 8 : 30'000 - 8));
    }
    Record padded = avi;
    padded.resize(padded.size() - 2048);
    padded.resize(avi.size());
    for (const Record& record : {avi, padded, other, Record(5000), Record(3), Record()}) {
        EXPECT_FALSE(endOf(record).isCutOff);
        EXPECT_EQ(endOf(record).position, std::ssize(record));
    }
    for (const std::size_t zeros : {0, 20'000}) {
        Record record(avi.begin(), avi.begin() + 30'000);
        record.resize(record.size() + zeros);
        EXPECT_TRUE(endOf(record).isCutOff);
        EXPECT_EQ(endOf(record).position, 30'000);
    }
    for (const std::size_t at : {0, 20'000}) {  // nobody came to note its length
        Record growing = avi;
        putLe(&growing[at + 4], std::uint32_t{0});
        EXPECT_TRUE(endOf(growing).isCutOff);
        EXPECT_EQ(endOf(growing).position, std::ssize(growing));
    }
    const RecordEnd unread = findRecordEnd(5000, [](std::int64_t, std::span<std::uint8_t>) { return false; });
    EXPECT_FALSE(unread.isCutOff);
    EXPECT_EQ(unread.position, 5000);
}

TEST(RecordEnd, IsJudgedWithFewReads) {
    constexpr std::int64_t kSize = std::int64_t{1} << 40;
    const auto riff = [](std::uint32_t length) {
        Record part(12);
        std::ranges::copy(std::string_view("RIFF"), part.begin());
        putLe(&part[4], length);
        return part;
    };
    const Record whole = frameOf(3'000'000), cut(whole.begin(), whole.end() - 1'000'000);
    Record quiet = frameOf(3'000'000);  // zeros in its middle
    std::fill(quiet.begin() + 1000, quiet.end() - 1000, std::uint8_t{0});
    const struct {
        const char* name;
        std::vector<Record> begin;  // zeros follow
        bool isCutOff;
        Record everywhere{};
    } cases[] = {{"a frame", {whole, cut}, true},
                 {"none", {whole, whole}, false},
                 {"a frame behind one with zeros", {quiet, quiet, quiet, cut}, true},
                 {"none behind one with zeros", {quiet, quiet, quiet}, false},
                 {"an AVI file", {riff(1'000'000'000), whole}, true},
                 {"empty parts", {}, false, riff(4)}};
    for (const auto& [name, begin, isCutOff, everywhere] : cases) {
        SCOPED_TRACE(name);
        Record record;
        for (const Record& part : begin) record.insert(record.end(), part.begin(), part.end());
        int reads = 0;
        const auto read = [&, &everywhere = everywhere](std::int64_t at, std::span<std::uint8_t> bytes) {
            ++reads;
            for (std::uint8_t& byte : bytes) {
                const auto place = static_cast<std::size_t>(at++);
                byte = place < record.size() ? record[place]
                       : everywhere.empty()  ? std::uint8_t{0}
                                             : everywhere[place % everywhere.size()];
            }
            return true;
        };
        EXPECT_EQ(isRecordCutOff(kSize, read), isCutOff);
        EXPECT_LT(reads, 1100);
    }
}

TEST(BadPlace, IsLeftBehindWithFewTries) {
    constexpr std::int64_t k = 1024, m = k * k, g = k * m;
    struct Case {
        const char* name;
        std::int64_t bad, length;              // the place
        std::int64_t end;                      // of the file
        std::int64_t again = 0, readable = 0;  // a stretch within the place, from its beginning
        int mostFailed = 100;
    };
    for (const Case& c :
         {Case{"a page", 12 * k, 4 * k, g, 0, 0, 0}, Case{"three pages", 0, 12 * k, g, 0, 0, 3},
          Case{"700 KiB", 4 * k, 700 * k, g, 0, 0, 14}, Case{"9 MiB", 0, 9 * m, g, 0, 0, 24},
          Case{"17 MiB", 64 * k, 17 * m, g, 0, 0, 32},
          Case{"33 MiB, a MiB within", 0, 33 * m, g, 31 * m + 4 * k, m},
          Case{"a disk", 4 * k, 20000 * g - 4 * k, 20000 * g}, Case{"all but the last page", 0, g - 4 * k, g},
          Case{"an end within a page", 0, 5 * k, 5 * k, 0, 0, 1},
          Case{"the last bytes", 8 * k, 100, 8 * k + 100, 0, 0, 0}}) {
        SCOPED_TRACE(c.name);
        int failed = 0;
        const auto isReadable = [&](std::int64_t at) {
            const std::int64_t within = at - c.bad;
            return within >= c.length || (within >= c.again && within < c.again + c.readable);
        };
        const std::int64_t found = findReadable(c.bad, c.end, [&](std::int64_t at) {
            EXPECT_LT(at, c.end);
            failed += !isReadable(at);
            return isReadable(at);
        });
        const std::int64_t wanted = c.bad + (c.readable > 0 ? c.again : c.length);
        EXPECT_GE(found, std::min(wanted, c.end));
        EXPECT_LT(found, wanted + 4 * k);
        EXPECT_LE(failed, c.mostFailed);
    }
}
