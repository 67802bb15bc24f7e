#pragma once

namespace qzplay {

inline constexpr const char* kModuleVersion = "3.42.2.44596";
inline constexpr int kSdkVersion = 34244596;  // its first, second and fourth number, written in a row

}  // namespace qzplay
