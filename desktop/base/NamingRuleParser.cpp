/*
 * Takes the names of records apart from left to right: source, stream, start and end. The scanner
 * holds what is still unread, and each step consumes its part or makes the whole name fail. Parse
 * and ParseByGroups share this path and differ in the letters that they allow in a device's name
 * and in how they treat an end that isn't later than the start. WithTimes uses the position of the
 * times to replace them within a path.
 */
#include "desktop/base/NamingRuleParser.h"

#include <algorithm>

#include "desktop/base/ExportFormats.h"
#include "desktop/base/KWStreamConvert.h"

using KW_SOFT_BASE::CKWDateTime;

namespace {

// 16777215, small enough that takeNumber can append one more digit without overflowing an int.
constexpr int kLastChannel = (1 << 24) - 1;
constexpr int kLastExtraStream = 127;

constexpr bool isDigit(wchar_t c) { return c >= L'0' && c <= L'9'; }

// Letters of any script count.
constexpr bool isLetterOrDigit(wchar_t c) {
    return isDigit(c) || (c >= L'a' && c <= L'z') || (c >= L'A' && c <= L'Z') || c >= 0x80;
}

constexpr bool isInDeviceName(wchar_t c) {
    return isLetterOrDigit(c) ||
           std::wstring_view(L"!#$%&'()*+,-./:;=@[]^`{}~").find(c) != std::wstring_view::npos;
}

constexpr wchar_t toSmall(wchar_t c) {
    return c >= L'A' && c <= L'Z' ? static_cast<wchar_t>(c - L'A' + L'a') : c;
}

// Takes a text apart from its beginning. Each step tells whether it found what it wants.
class Scanner {
public:
    // Keeps a view only, so the text must outlive the scanner.
    explicit Scanner(std::wstring_view text) : rest_(text) {}

    bool atDigit() const { return !rest_.empty() && isDigit(rest_.front()); }
    bool atEnd() const { return rest_.empty(); }
    std::size_t left() const { return rest_.size(); }

    // Consumes nothing when the text doesn't match, so callers can try one alternative after
    // another.
    bool take(std::wstring_view text) {
        if (!rest_.starts_with(text)) return false;
        rest_.remove_prefix(text.size());
        return true;
    }

    template <class Accepts>
    std::wstring_view takeWhile(Accepts accepts) {
        const auto end = std::ranges::find_if_not(rest_, accepts);
        const std::wstring_view taken = rest_.substr(0, static_cast<std::size_t>(end - rest_.begin()));
        rest_.remove_prefix(taken.size());
        return taken;
    }

    // A number from 1 to `last` that doesn't begin with 0.
    bool takeNumber(int last, int& value) {
        if (!atDigit() || rest_.front() == L'0') return false;
        value = 0;
        for (; atDigit(); rest_.remove_prefix(1)) {
            value = value * 10 + (rest_.front() - L'0');
            // Checked after each digit, so a long row of digits ends here before the value can
            // overflow. The digits read so far stay consumed.
            if (value > last) return false;
        }
        return true;
    }

    // The same with two digits at most, the first of which may be 0.
    bool takePadded(int last, int& value) { return takeNumber(take(L"0") ? 9 : last, value); }

    // Takes exactly `count` digits, zeros in front included: "09" with a count of 2 gives 9.
    bool takeDigits(int count, int first, int last, int& value) {
        value = 0;
        for (; count > 0; --count, rest_.remove_prefix(1)) {
            if (!atDigit()) return false;
            value = value * 10 + (rest_.front() - L'0');
        }
        return value >= first && value <= last;
    }

    bool takeTime(CKWDateTime& time) {
        // The zero of recorders is in the year 2000.
        for (const wchar_t* const unknown : {L"00000000000000", L"20000000000000"})
            if (take(unknown)) return !atDigit();
        // The last check refuses a fifteenth digit. The times of unknown value above leave `time`
        // untouched, which is all 0 in a new RecordName.
        return takeDigits(4, 1000, 2999, time.year) && takeDigits(2, 1, 12, time.month) &&
               takeDigits(2, 1, 31, time.day) && takeDigits(2, 0, 23, time.hour) &&
               takeDigits(2, 0, 59, time.minute) && takeDigits(2, 0, 59, time.second) && !atDigit();
    }

private:
    std::wstring_view rest_;
};

// "device_ch2_", or "Cut2_" of what this program cut out of a record.
bool takeSource(Scanner& scanner, RecordName& name, bool (*isInName)(wchar_t)) {
    // Tried on a copy, so a device whose name merely begins with "Cut" is read from its beginning
    // again. "Cut2x_ch5_" first puts 2 into the channel, and the steps below overwrite it with 5.
    // "Cut0_" leaves the channel at 0.
    Scanner cut = scanner;
    if (cut.take(L"Cut") && (cut.take(L"0") || cut.takeNumber(kLastChannel, name.channel)) &&
        cut.take(L"_")) {
        scanner = cut;
        return true;
    }
    // Neither set of letters contains the underscore, so the name ends at the first one, and "_ch"
    // must follow there.
    name.device = scanner.takeWhile(isInName);
    return !name.device.empty() && scanner.take(L"_ch") && scanner.takeNumber(kLastChannel, name.channel) &&
           scanner.take(L"_");
}

// Also tells where the times stand.
std::optional<RecordName> scan(std::wstring_view fileName, bool (*isInName)(wchar_t),
                               std::size_t* times = nullptr) {
    RecordName name;
    Scanner scanner(fileName);
    if (!takeSource(scanner, name, isInName)) return std::nullopt;
    if (scanner.take(L"extra")) {
        if (!scanner.takeNumber(kLastExtraStream, name.extraStream) || !scanner.take(L"_"))
            return std::nullopt;
    } else {
        scanner.take(L"main_");
    }
    // Counted from the start of the file name: 11 for "device_ch2_2023…".
    if (times) *times = fileName.size() - scanner.left();
    if (!scanner.takeTime(name.start) || !scanner.take(L"_") || !scanner.takeTime(name.end))
        return std::nullopt;
    // What follows the end time, such as the extension, isn't looked at.
    return name;
}

}  // namespace

std::vector<std::wstring> CNamingRuleParser::OfExports() {
    std::vector<std::wstring> endings;
    for (const auto& format : VEXO_MODULE::kExportFormats) endings.push_back(format.ending);
    return endings;
}

CNamingRuleParser::CNamingRuleParser(std::vector<std::wstring> extensions)
    : extensions_(std::move(extensions)) {}

bool CNamingRuleParser::IsAcceptedExtension(std::wstring_view extension) const {
    return std::ranges::any_of(extensions_, [extension](const std::wstring& accepted) {
        // Only the asked extension is made small, so the accepted ones must be small already:
        // ".ZAV" matches ".zav".
        return std::ranges::equal(extension, accepted, {}, toSmall);
    });
}

std::optional<RecordName> CNamingRuleParser::Parse(std::wstring_view fileName) const {
    auto name = scan(fileName, isInDeviceName);
    // As the recorder's clock showed them: it may stand in another time zone than this computer.
    if (name && name->start >= name->end) name->end = {};
    return name;
}

std::optional<RecordName> CNamingRuleParser::ParseByGroups(std::wstring_view fileName) const {
    return scan(fileName, isLetterOrDigit);
}

std::string CNamingRuleParser::WithTimes(const std::string& path, std::uint32_t start,
                                         std::uint32_t end) const {
    constexpr std::size_t kDigits = 14;
    std::wstring name = KW_SOFT_BASE::FromUtf8(path);
    // Without a slash rfind gives npos, and adding 1 wraps it to 0: the whole path is then the
    // file name.
    const std::size_t folder = name.rfind(L'/') + 1;
    std::size_t times = 0;
    const auto told = scan(std::wstring_view(name).substr(folder), isInDeviceName, &times);
    if (!told || (start == 0 && end == 0)) return path;
    if (start == 0) start = told->start.ToTime();
    if (end == 0) end = told->end.ToTime();
    // A start of 100 with an end of 100 gives 101; with an end of 90 the end becomes 0, unknown.
    if (end != 0 && start >= end) end = start == end ? end + 1 : 0;
    // Time 0 must not go through FromTime, which would take it for a moment; an empty date stands
    // for unknown.
    const auto digits = [](std::uint32_t time) {
        return (time ? CKWDateTime::FromTime(time) : CKWDateTime{}).ToDigits();
    };
    // Replaces 29 characters, two times of 14 digits and the underscore between them, which scan
    // has found there. `times` counts within the file name, hence the folder's length is added.
    name.replace(folder + times, 2 * kDigits + 1, digits(start) + L'_' + digits(end));
    return KW_SOFT_BASE::ToUtf8(name);
}

std::optional<CKWDateTime> CNamingRuleParser::ParseDate(std::wstring_view text) const {
    CKWDateTime date;
    Scanner scanner(text);
    // Month and day may have a zero in front: "2023-01-31" and "2023-1-31" give the same date,
    // while "2023-00-31" and anything after the day are refused.
    const bool isDate = scanner.takeDigits(4, 1000, 2999, date.year) && scanner.take(L"-") &&
                        scanner.takePadded(12, date.month) && scanner.take(L"-") &&
                        scanner.takePadded(31, date.day) && scanner.atEnd();
    return isDate ? std::optional(date) : std::nullopt;
}
