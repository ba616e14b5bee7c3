// The directory in which the device's files lie on this machine.
#pragma once

#include <string>

namespace board {

/** The directory itself, made with the first use. */
const std::string &rootPath();

/** Where a path that the library uses lies: below the root for paths of the device, else itself. */
std::string placeOf(const char *path);

/** The same for every path of the device within a shell command. */
std::string placePathsOf(const std::string &command);

/** Whether a path belongs to the device. */
bool isDevicePath(const std::string &path);

/** Fills a new root with the device's directories, files and reports; what is there stays. */
void fillRoot(const std::string &root);

} // namespace board
