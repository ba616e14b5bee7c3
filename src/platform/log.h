// The log: every notable event becomes a coloured line on the console and a record of the device's
// log service. Used by every module.
//
//     LOG_SOURCE("DSP", "hal_mem");                // once, at the top of a source file
//     LOG_ERROR("alloc failed, size:%d", size);    // no head, no final line feed
//
// A line names the function in which it stands: a helper logs in its own name, and a lambda, which
// has none, not at all.
#pragma once

#include <atomic>

#include "dsp/types.h"
#include "platform/log4j.h"

enum LogLevel : u32 { LOG_LEVEL_ERROR, LOG_LEVEL_WARN, LOG_LEVEL_INFO, LOG_LEVEL_DEBUG };

/** Colour of help texts and status tables (LOG_TABLE). */
constexpr u32 LOG_TABLE_COLOUR = 5;

extern "C" {
/** The console shows lines up to this level. */
extern std::atomic<u32> glogLevel;

i32 SAL_logPrint(u32 level, u32 colour, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
void SAL_logSetColor(u32 colour);
i32 SAL_logLevel(u32 level);
i32 SAL_logRedirect(const char *name);
i32 SAL_logResetdirect();
}

namespace dsp {

struct LogSource {
    const char *tag;
    const char *file;
};

/** Whether the console or the log service takes lines of this level. */
inline bool isLogged(u32 level)
{
    return level <= glogLevel.load(std::memory_order_relaxed) ||
           level <= recordLevel.load(std::memory_order_relaxed);
}

/** The thread writes what a debug command asks for: none of its lines is left out. */
extern constinit thread_local bool isReporting;

/**
 * Writes one line to those of the two that take it. One that repeats itself too often is left out,
 * and the next one tells how many there were.
 */
void writeLog(const LogSource &source, u32 level, const char *function, int line,
              const char *format, ...) __attribute__((format(printf, 5, 6)));

} // namespace dsp

#define LOG_SOURCE(tag, file)                                                                      \
    [[maybe_unused]] static constexpr dsp::LogSource logSource = {tag, file}

#define LOG_AT(level, ...)                                                                         \
    do {                                                                                           \
        if (dsp::isLogged(level))                                                                  \
            dsp::writeLog(logSource, level, __func__, __LINE__, __VA_ARGS__);                      \
    } while (false)

#define LOG_ERROR(...) LOG_AT(LOG_LEVEL_ERROR, __VA_ARGS__)
#define LOG_WARN(...) LOG_AT(LOG_LEVEL_WARN, __VA_ARGS__)
#define LOG_INFO(...) LOG_AT(LOG_LEVEL_INFO, __VA_ARGS__)
#define LOG_DEBUG(...) LOG_AT(LOG_LEVEL_DEBUG, __VA_ARGS__)

/** A piece of a help text or status table: no head, and line feeds where the text has them. */
#define LOG_TABLE(...) SAL_logPrint(LOG_LEVEL_ERROR, LOG_TABLE_COLOUR, __VA_ARGS__)
