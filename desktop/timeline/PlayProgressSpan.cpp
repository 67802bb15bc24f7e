#include "desktop/timeline/PlayProgressSpan.h"

#include <algorithm>

PlayProgressSpan PlayProgressSpan::dayOf(std::int64_t time) {
    const std::int64_t begin = std::max<std::int64_t>(time, 0) / kDay * kDay;
    return {begin, begin + kDay, kDay};
}

PlayProgressSpan PlayProgressSpan::between(std::int64_t start, std::int64_t end) {
    const int length = static_cast<int>(std::max<std::int64_t>(end - start, 1));
    return {start, start + length + 1, length};  // a play stands at the end of its record
}
