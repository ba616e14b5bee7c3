// Console logging, and the pair of lines that every event becomes. Called from every thread.
#include "platform/log.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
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
constinit thread_local bool dsp::isReporting = false;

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

// --- Lines that repeat themselves ----------------------------------------------------------------

// A broken stream can have several errors in every few bytes, and a serial console takes 10 ms for
// a line. So each error may come this often at once, and then five times a second. Other lines may
// come as often as pictures do: what the debug shell switches on for each of them stays whole.
constexpr u64 linesAtOnce = 20;
constexpr u64 errorPauseMs = 1000 / 5;
constexpr u64 otherPauseMs = 1000 / 30;

/** How much of that a line has used up. Every thread asks, and none may wait for another. */
struct LineUse {
    std::atomic<u32> line; // 0: free
    std::atomic<u32> leftOut;
    std::atomic<u64> paidUntil; // milliseconds
};
LineUse lineUses[2048]; // a device writes some hundred different lines

/** A number for a line: its place in the code, and its text, which some take from a table. */
u32 numberOf(const dsp::LogSource &source, int line, const char *format)
{
    u32 number = 0;
    for (u32 part : {reinterpret_cast<u32>(&source), u32(line), reinterpret_cast<u32>(format)})
        number = (number ^ part) * 0x9E3779B1;
    return std::max(number, 1U);
}

/** Null when too many others are where it belongs: then it is not limited. */
LineUse *findLineUse(u32 line)
{
    constexpr u32 tries = 32;
    const u32 first = line >> 16; // the upper bits depend on all parts
    for (u32 i = first; i < first + tries; i++) {
        LineUse &use = lineUses[i % std::size(lineUses)];
        u32 owner = 0;
        if (use.line.compare_exchange_strong(owner, line) || owner == line)
            return &use;
    }
    return nullptr;
}

/** Whether the line may be written now. */
bool takeTurn(LineUse &use, u32 level)
{
    const u64 pauseMs = level == LOG_LEVEL_ERROR ? errorPauseMs : otherPauseMs;
    const u64 now = SAL_getTimeOfJiffies();
    u64 paid = use.paidUntil;
    u64 next;
    do {
        next = std::max(paid, now) + pauseMs;
        if (next > now + linesAtOnce * pauseMs) {
            use.leftOut++;
            return false;
        }
    } while (!use.paidUntil.compare_exchange_weak(paid, next));
    return true;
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
    LineUse *use = isReporting ? nullptr : findLineUse(numberOf(source, line, format));
    if (use && !takeTurn(*use, level))
        return;
    char text[2048];
    va_list arguments;
    va_start(arguments, format);
    const u32 length = vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    if (const u32 leftOut = use ? use->leftOut.exchange(0) : 0) {
        constexpr u32 noteSize = 48;
        snprintf(text + std::min(length, u32(sizeof(text)) - noteSize), noteSize,
                 " (%u more like it were left out)", leftOut);
    }

    const LevelLook &look = levelLooks[level];
    SAL_logPrint(level, look.colour, "[%s] %s|%s|%s|%d: %s\n", source.tag, look.word, source.file,
                 function, line, text);
    if (Log4j_recordLevel(level) == 0)
        forwardLog(function, line, text);
}
