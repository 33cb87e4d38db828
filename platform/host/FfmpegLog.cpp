#include "zelcore/Trace.h"

extern "C" {
#include <libavutil/log.h>
}

#include <algorithm>

namespace {

constexpr const char* kCategory = "ffmpeg";

/// Its errors show from level 2 on, its warnings from 3, and so on.
void TraceLogLine(void* context, int level, const char* format, va_list arguments) {
    constexpr int kLevelStep = AV_LOG_WARNING - AV_LOG_ERROR;
    const int traceLevel = std::max(level / kLevelStep, 1);
    if (!zelcore::debug::TraceEnabled(kCategory, traceLevel)) return;
    char line[1024];
    int hasPrefix = 1;
    av_log_format_line(context, level, format, arguments, line, sizeof(line), &hasPrefix);
    zelcore::debug::Trace(kCategory, traceLevel, line);
}

/// For the whole process, because some decoders write their lines without saying whose they are.
[[gnu::constructor]] void SendLogToTrace() { av_log_set_callback(TraceLogLine); }

} // namespace
