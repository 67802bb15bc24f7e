#pragma once

#include <cstdint>
#include <functional>

namespace Quzon::Infra {

// Where a file can be read again behind a place that its disk couldn't read, or `end`. `canRead` tries to
// read the byte at a position; it answers true to give up.
//
// Each try can cost a dying disk seconds, so that no place, however large, takes 100 that fail. As close as
// 32 MiB behind its beginning, no readable stretch of a MiB is missed; farther on the tries lie ever farther
// apart. Disks lose whole pages: `bad` is where the first one begins.
std::int64_t findReadable(std::int64_t bad, std::int64_t end,
                          const std::function<bool(std::int64_t)>& canRead, std::int64_t part = 4096);

}  // namespace Quzon::Infra
