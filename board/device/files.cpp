// The library's file calls on the device's paths: they reach the files below the board root.
#include <dirent.h>
#include <errno.h>
#include <stdio.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "board/device/nodes.h"
#include "board/device/root.h"

// With 64-bit file offsets these calls would have other names, and pass the board by.
static_assert(sizeof(off_t) == 4);

using board::placeOf;

extern "C" {
// These names fit the linker's wrap option, which sends calls of `stat` to `__wrap_stat`. The
// bodies call the plain names, and those have to reach the C library: redirected as well, they
// would call themselves without end.
int __wrap_stat(const char *path, struct stat *status);
int __wrap_access(const char *path, int mode);
FILE *__wrap_fopen(const char *path, const char *mode);
DIR *__wrap_opendir(const char *path);
int __wrap_unlink(const char *path);
int __wrap_remove(const char *path);
int __wrap_mkdir(const char *path, mode_t mode);
int __wrap_symlink(const char *target, const char *path);
int __wrap_bind(int fd, const sockaddr *address, socklen_t length);
}

// A simulated node has no file below the root, so its status is made up: a character device, with
// the other fields 0.
int __wrap_stat(const char *path, struct stat *status)
{
    if (!board::isNode(path))
        return stat(placeOf(path).c_str(), status);
    *status = {};
    status->st_mode = S_IFCHR | 0600;
    return 0;
}

// A node that is there grants every mode; one that a test took away is looked up as a file.
int __wrap_access(const char *path, int mode)
{
    return board::isNode(path) ? 0 : access(placeOf(path).c_str(), mode);
}

FILE *__wrap_fopen(const char *path, const char *mode)
{
    return fopen(placeOf(path).c_str(), mode);
}

DIR *__wrap_opendir(const char *path)
{
    return opendir(placeOf(path).c_str());
}

int __wrap_unlink(const char *path)
{
    return unlink(placeOf(path).c_str());
}

int __wrap_remove(const char *path)
{
    return remove(placeOf(path).c_str());
}

int __wrap_mkdir(const char *path, mode_t mode)
{
    return mkdir(placeOf(path).c_str(), mode);
}

int __wrap_symlink(const char *target, const char *path)
{
    return symlink(target, placeOf(path).c_str()); // the target stays as the device knows it
}

int __wrap_bind(int fd, const sockaddr *address, socklen_t length)
{
    // Only local sockets have a path to translate; other addresses pass unchanged.
    if (address->sa_family != AF_UNIX)
        return bind(fd, address, length);
    sockaddr_un local = {};
    memcpy(&local, address, std::min<size_t>(length, sizeof(local)));
    std::string path = placeOf(local.sun_path);
    // The board root can make a path too long that fits on the device. `>=` keeps a byte for the
    // closing zero that strcpy writes.
    if (path.size() >= sizeof(local.sun_path)) {
        errno = ENAMETOOLONG;
        return -1;
    }
    strcpy(local.sun_path, path.c_str());
    // The caller's length belonged to the old path, so the whole structure is passed; the zero
    // ends the name.
    return bind(fd, reinterpret_cast<sockaddr *>(&local), sizeof(local));
}
