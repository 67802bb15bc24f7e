/*
 * Looks up one value in an INI file by reading it line by line from the start until section and
 * key match, so nothing is cached and the first match wins.
 */
#include "platform/ini.h"

#include <strings.h>

#include <fstream>
#include <string_view>

namespace platform {
namespace {

constexpr std::size_t kLongestValue = 63;

std::string_view trim(std::string_view text) {
    constexpr std::string_view blanks = " \t\r";
    const auto first = text.find_first_not_of(blanks);
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

std::string_view unquote(std::string_view text) {
    // A lone quote has a size of 1 and stays.
    const bool quoted =
        text.size() >= 2 && text.front() == text.back() && (text.front() == '"' || text.front() == '\'');
    return quoted ? text.substr(1, text.size() - 2) : text;
}

bool sameName(std::string_view a, std::string_view b) {
    return a.size() == b.size() && ::strncasecmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace

std::string iniText(const std::string& path, const std::string& section, const std::string& key) {
    constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
    std::ifstream file(path);
    bool inSection = false;
    for (std::string text; std::getline(file, text);) {
        std::string_view line = text;
        if (line.starts_with(byteOrderMark)) line.remove_prefix(byteOrderMark.size());
        line = trim(line);
        if (line.starts_with('[')) {
            // "[ Disk ]" gives "Disk". Without a closing bracket find yields npos, and the rest of
            // the line is the name.
            inSection = sameName(trim(line.substr(1, line.find(']') - 1)), section);
            continue;
        }
        const auto equals = line.find('=');
        if (!inSection || equals == line.npos || !sameName(trim(line.substr(0, equals)), key)) continue;
        // Quotes go before the cut, so they don't count towards the 63 characters. An empty value
        // looks the same to the caller as a missing key or file.
        return std::string(unquote(trim(line.substr(equals + 1))).substr(0, kLongestValue));
    }
    return {};
}

}  // namespace platform
