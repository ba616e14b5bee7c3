// The device's log service: it appends every record to /var/log4j below the board root, where
// tests read it, also after the process has ended.
#include "soc/log_service.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <fstream>

#include "board/device/control.h"

namespace board {
namespace {

constexpr const char *logPath = "/var/log4j";

/** Every other thread waits for the first one's file: it must not be cancelled on the way. */
int openLog()
{
    int cancelState;
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancelState);
    int fd = open(machinePath(logPath).c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    pthread_setcancelstate(cancelState, nullptr);
    return fd;
}

} // namespace

std::vector<std::string> logLines()
{
    std::ifstream file(machinePath(logPath));
    std::vector<std::string> lines;
    for (std::string line; std::getline(file, line);)
        lines.push_back(line);
    return lines;
}

} // namespace board

i32 log4j_msg_write_with_type(i32, i32 type, const char *, const char *format, ...)
{
    // Called in signal handlers and with locks held: one write, and no lock of its own.
    static const int fd = board::openLog();
    char line[4096];
    size_t length = snprintf(line, sizeof(line), "%d ", type);
    va_list arguments;
    va_start(arguments, format);
    length += vsnprintf(line + length, sizeof(line) - length, format, arguments);
    va_end(arguments);
    length = std::min(length, sizeof(line) - 1);
    if (line[length - 1] != '\n')
        line[length++] = '\n';
    return write(fd, line, length) == ssize_t(length) ? 0 : -1;
}

i32 log4j_get_version(char *version, u32 versionSize, char *build, u32 buildSize)
{
    snprintf(version, versionSize, "1.0");
    snprintf(build, buildSize, "board");
    return 0;
}
