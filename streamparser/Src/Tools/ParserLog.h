#pragma once

#include "infra/Infra3/PrintLog.h"

// The log lines of the demux library repeat their source and line in the text.
//   constexpr const char* kSource = ".\\Src\\StreamParser";
//   PARSER_LOG(kSource, LogLevel::Trace, "SP_FlushBuffer handle %d.\n", handle);
#define PARSER_LOG(source, level, format, ...)                                                       \
    (::Quzon::Infra::LogEnabled(level)                                                               \
         ? ::Quzon::Infra::PrintLogLine(level, "MEDIAPARSER", source, __func__, __LINE__, "Unknown", \
                                        "[%s:%d] tid:%d, " format, source, __LINE__,                 \
                                        static_cast<int>(::gettid()) __VA_OPT__(, ) __VA_ARGS__)     \
         : 0)
