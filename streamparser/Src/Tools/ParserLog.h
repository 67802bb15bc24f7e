#pragma once

#include "infra/Infra3/PrintLog.h"

// The log lines of the demux library.
//   constexpr const char* kSource = ".\\Src\\StreamParser";
//   PARSER_LOG(kSource, LogLevel::Trace, "SP_FlushBuffer handle %d.\n", handle);
#define PARSER_LOG(source, level, ...) \
    QZ_LOG_PLACE((::Quzon::Infra::LogSource{"MEDIAPARSER", source}), level, __VA_ARGS__)
