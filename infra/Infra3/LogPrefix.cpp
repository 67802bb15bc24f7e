#include "infra/Infra3/LogPrefix.h"

#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "infra/Infra3/PrintLog.h"

namespace Quzon::Infra {
namespace {

constexpr std::array kLevelNames{"", "fatal ", "error ", "warn ", "info ", "trace ", "debug "};

const char* levelName(int level) {
    return level >= 0 && level < static_cast<int>(kLevelNames.size()) ? kLevelNames[level] : "";
}

const char* baseName(const char* path) {
    const char* name = path;
    for (const char* at = path; *at; ++at)
        if (*at == '\\' || *at == '/') name = at + 1;
    return name;
}

class Text {
public:
    Text(char* out, std::size_t room) : out_(out), room_(room) {}
    __attribute__((format(printf, 2, 3))) void add(const char* format, ...) {
        std::va_list values;
        va_start(values, format);
        const int count = std::vsnprintf(out_ + size_, room_ - size_, format, values);
        va_end(values);
        if (count > 0) size_ = std::min(size_ + static_cast<std::size_t>(count), room_ - 1);
    }
    std::size_t size() const { return size_; }

private:
    char* out_;
    std::size_t room_;
    std::size_t size_ = 0;
};

}  // namespace

std::size_t writeLogPrefix(char* out, std::size_t room, unsigned printOptions, const LogOrigin& origin,
                           const SP_TIME& now) {
    const auto has = [printOptions](unsigned option) { return (printOptions & option) != 0; };
    const bool labels = has(PrintOption::Structured);
    Text text(out, room);

    text.add("%s", labels ? "|T: " : "[");
    if (has(PrintOption::Date)) text.add("%04d-%02d-%02dT", now.year, now.month, now.day);
    if (has(PrintOption::NoTime)) {
        text.add(" ");
    } else {
        text.add("%02d:%02d:%02d", now.hour, now.minute, now.second);
        if (has(PrintOption::Milliseconds)) text.add(".%03d", now.millisecond);
        text.add(" ");
    }
    if (!has(PrintOption::NoLevel)) text.add(labels ? "L:%s|" : "%s", levelName(origin.level));
    if (!has(PrintOption::NoModule)) text.add(labels ? "[%s] " : "%s", origin.module);

    const std::string_view version = origin.version;
    if (has(PrintOption::NoVersion)) {
        if (!labels && !has(PrintOption::NoModule)) text.add(" ");
    } else if (labels) {
        text.add("[ver:%s] ", origin.version);
    } else if (version.empty() || version == "Unknown") {
        text.add(" ");
    } else {
        text.add(":%s ", origin.version);
    }

    if (!has(PrintOption::NoThread)) text.add(labels ? "tid:%d " : "%d ", static_cast<int>(::gettid()));
    if (!has(PrintOption::NoFile)) text.add(labels ? "F:%s|" : "%s:", baseName(origin.file));
    if (!has(PrintOption::NoLine)) text.add(labels ? "l:%d|" : "%d", origin.line);
    if (has(PrintOption::Function)) text.add(labels ? "f:%s|" : " %s", origin.function);
    text.add(labels ? "m:]" : "]");
    return text.size();
}

}  // namespace Quzon::Infra
