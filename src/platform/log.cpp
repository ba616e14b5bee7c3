// Console logging, and the pair of lines that every event becomes. Called from every thread.
#include "platform/log.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/text.h"

LOG_SOURCE("DSP", "sal_log");

std::atomic<u32> glogLevel = 2;

namespace {

constexpr const char *colours[] = {
    "\033[m",     "\033[0;31m", "\033[0;32m", "\033[0;33m", "\033[0;34m",
    "\033[0;35m", "\033[0;36m", "\033[1;30m", "\033[1;33m", "\033[1;37m",
};
constexpr u32 resetColour = 0;

struct LevelLook {
    const char *word;
    u32 colour;
};
constexpr LevelLook levelLooks[] = {{"ERROR", 1}, {"WARN", 8}, {"INFO", 2}, {"DBG", 6}};

constexpr size_t ttyNameLength = 20;

std::atomic<u32> glogRedirect = 0;
char glogTtyName[ttyNameLength + 1];

// A failed redirection is reported on the line's own console, else it would report itself forever.
thread_local bool isReportingRedirect;

/**
 * Keeps the lines of other threads whole, and the terminal as it is. The thread cannot be cancelled
 * meanwhile: the C library's output functions would end it without giving the lock back.
 */
class ConsoleLock {
public:
    ConsoleLock()
    {
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancelState_);
        flockfile(stdout);
    }
    ~ConsoleLock()
    {
        funlockfile(stdout);
        pthread_setcancelstate(cancelState_, nullptr);
    }
    ConsoleLock(const ConsoleLock &) = delete;
    ConsoleLock &operator=(const ConsoleLock &) = delete;

private:
    int cancelState_;
};

void writeLine(u32 colour, const char *format, va_list arguments)
{
    va_list ownArguments;
    va_copy(ownArguments, arguments);
    SAL_logSetColor(resetColour);
    if (u32 now = SysHal_drvGettime())
        printf("[%u.%u] ", now / 1000, now % 1000);
    SAL_logSetColor(colour);
    vprintf(format, ownArguments);
    va_end(ownArguments);
}

/** Sends the system console's output to an open terminal, which is closed again. */
void moveConsole(int terminal)
{
    if (ioctl(terminal, TIOCCONS) != 0) {
        isReportingRedirect = true;
        LOG_ERROR("ioctl error");
        isReportingRedirect = false;
    }
    close(terminal);
}

/** Writes a further copy of the line while the console is moved to the chosen terminal. */
void writeRedirectedLine(u32 colour, const char *format, va_list arguments)
{
    int terminal = open(glogTtyName, O_WRONLY);
    if (terminal < 0) {
        glogRedirect = 0;
        glogTtyName[0] = '\0';
    } else {
        moveConsole(terminal);
    }
    writeLine(colour, format, arguments);
    if (terminal >= 0) {
        fflush(stdout); // before the console comes back
        moveConsole(open("/dev/console", O_WRONLY));
    }
}

} // namespace

i32 SAL_logPrint(u32 level, u32 colour, const char *format, ...)
{
    if (level > glogLevel.load(std::memory_order_relaxed))
        return 0;
    ConsoleLock lock;
    va_list arguments;
    va_start(arguments, format);
    if (glogRedirect && !isReportingRedirect)
        writeRedirectedLine(colour, format, arguments);
    writeLine(colour, format, arguments);
    SAL_logSetColor(resetColour);
    va_end(arguments);
    return 0;
}

void SAL_logSetColor(u32 colour)
{
    if (colour < std::size(colours))
        fputs(colours[colour], stdout);
}

i32 SAL_logLevel(u32 level)
{
    glogLevel = level;
    LOG_WARN("Set debug level %d success!", level);
    return 0;
}

i32 SAL_logRedirect(const char *name)
{
    size_t length = name ? strlen(name) : SIZE_MAX;
    if (length > ttyNameLength) {
        LOG_ERROR("ttyname too long! ERROR!");
        return -1;
    }
    ConsoleLock lock;
    if (length == 1) {
        glogRedirect = 0;
    } else {
        dsp::copyText(glogTtyName, name);
        glogRedirect = 1;
    }
    LOG_WARN("Set glogRedirect %d! tty:%s", glogRedirect.load(), glogTtyName);
    return 0;
}

i32 SAL_logResetdirect()
{
    glogRedirect = 0;
    return 0;
}

void dsp::writeLog(const LogSource &source, u32 level, const char *function, int line,
                   const char *format, ...)
{
    // A caller can name errno in its next line.
    Cleanup restore([error = errno] { errno = error; });
    char text[2048];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);

    const LevelLook &look = levelLooks[level];
    SAL_logPrint(level, look.colour, "[%s] %s|%s|%s|%d: %s\n", source.tag, look.word, source.file,
                 function, line, text);
    if (Log4j_recordLevel(level) == 0)
        forwardLog(function, line, text);
}
