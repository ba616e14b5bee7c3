// The board root: named by BOARD_ROOT, else a fresh directory that goes with the process.
#include "board/device/root.h"

#include <errno.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "board/device/control.h"

namespace board {
namespace {

// Paths of sockets below the root must fit into 107 characters.
constexpr size_t longestRoot = 80;

constexpr const char *devicePrefixes[] = {
    "/dev/",      "/proc/hdal/",   "/proc/nvt_drv_sys/", "/proc/sensor/",
    "/home/app/", "/home/config/", "/home/zor/",         "/mnt/",
    "/usr/bin/",  "/var/",
};

struct Root {
    std::string path;
    pid_t maker = 0; // the process that removes it at its end
};

const Root &root();

void removeRoot()
{
    std::error_code ignored; // other threads may still write
    if (getpid() == root().maker)
        std::filesystem::remove_all(root().path, ignored);
}

/** Killed processes leave their roots behind. */
void removeLeftRoots()
{
    std::error_code ignored; // others may do the same
    for (const auto &entry : std::filesystem::directory_iterator("/tmp", ignored)) {
        pid_t maker = 0;
        if (sscanf(entry.path().filename().c_str(), "board-%d-", &maker) == 1 && maker > 0 &&
            kill(maker, 0) != 0 && errno == ESRCH)
            std::filesystem::remove_all(entry.path(), ignored);
    }
}

Root makeRoot()
{
    Root made;
    if (const char *wished = getenv("BOARD_ROOT")) {
        std::filesystem::create_directories(wished);
        made.path = std::filesystem::canonical(wished);
    } else {
        removeLeftRoots();
        made.path = "/tmp/board-" + std::to_string(getpid()) + "-XXXXXX";
        if (!mkdtemp(made.path.data())) {
            perror("board: no root directory");
            abort();
        }
        made.maker = getpid();
        atexit(removeRoot);
    }
    if (made.path.size() > longestRoot) {
        fprintf(stderr, "board: the path of BOARD_ROOT is longer than %zu characters\n",
                longestRoot);
        abort();
    }
    fillRoot(made.path);
    return made;
}

const Root &root()
{
    static const Root &made = *new Root(makeRoot());
    return made;
}

} // namespace

const std::string &rootPath()
{
    return root().path;
}

bool isDevicePath(const std::string &path)
{
    return std::ranges::any_of(devicePrefixes,
                               [&](const char *prefix) { return path.starts_with(prefix); });
}

std::string placeOf(const char *path)
{
    // A root may itself lie in a folder that looks like one of the device.
    if (!isDevicePath(path) || std::string(path).starts_with(rootPath() + "/"))
        return path;
    return rootPath() + path;
}

std::string placePathsOf(const std::string &command)
{
    std::string result;
    for (size_t i = 0; i < command.size(); i++) {
        bool isStart = command[i] == '/' && (i == 0 || strchr(" \t\"'=<>", command[i - 1]));
        if (isStart && isDevicePath(command.substr(i)))
            result += rootPath();
        result += command[i];
    }
    return result;
}

std::string machinePath(const std::string &devicePath)
{
    return placeOf(devicePath.c_str());
}

} // namespace board
