// The table of device nodes, and the library's calls that reach it.
#include "board/device/nodes.h"

#include <fcntl.h>
#include <stdarg.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <map>
#include <mutex>
#include <set>

#include "board/device/calls.h"
#include "board/device/control.h"
#include "board/device/root.h"

namespace board {
namespace {

// Paths lead to node objects, and opening one ties its descriptor to the node until it is closed.
// The wrapped calls look there first: requests on such a descriptor go to the node, other paths
// and descriptors to the machine's own calls. Calls are noted before they are carried out, so an
// ordered failure keeps them from the node. One mutex guards the tables but is not held while a
// node's own methods run.
struct OpenNode {
    std::string path;
    DeviceNode *node;
};

struct Nodes {
    std::mutex lock;
    std::map<std::string, DeviceNode *> byPath;
    // Affects lookups by path only: descriptors that are already open go on working.
    std::set<std::string> gone; // taken away by a test
    std::map<int, OpenNode> open;
};

// Nodes add themselves while the library is loaded, in any order.
Nodes &nodes()
{
    static Nodes &nodes = *new Nodes;
    return nodes;
}

DeviceNode *findNode(const std::string &path)
{
    std::lock_guard guard(nodes().lock);
    auto found = nodes().byPath.find(path);
    return found == nodes().byPath.end() || nodes().gone.count(path) ? nullptr : found->second;
}

int openNode(const std::string &path, DeviceNode &node)
{
    int fd = -1;
    if (int error = node.open(fd))
        return failWith(error);
    std::lock_guard guard(nodes().lock);
    nodes().open[fd] = {path, &node};
    return fd;
}

// Gives a copy, which stays valid after the lock is released; a null node means that the
// descriptor is not a node's.
OpenNode findOpen(int fd)
{
    std::lock_guard guard(nodes().lock);
    auto found = nodes().open.find(fd);
    return found == nodes().open.end() ? OpenNode{} : found->second;
}

std::optional<i32> noteRequest(const OpenNode &open, u32 code, void *argument)
{
    std::string name = nodeRequest(open.path, code);
    if (open.node->takesValues())
        return noteCall(name.c_str(), u32(argument));
    // The code itself tells the argument's size: 4 bytes for 0x40044901. The copy is made before
    // the node answers, so it shows what the caller passed in.
    size_t size = argument ? _IOC_SIZE(code) : 0;
    return noteCall(name.c_str(), std::span(static_cast<const u8 *>(argument), size));
}

} // namespace

int DeviceNode::open(int &fd)
{
    // An eventfd is a real descriptor, so its number cannot clash with that of an open file, and
    // the real close can free it.
    fd = eventfd(0, EFD_CLOEXEC);
    return fd < 0 ? errno : 0;
}

bool addNode(const std::string &path, DeviceNode &node)
{
    std::lock_guard guard(nodes().lock);
    nodes().byPath[path] = &node;
    return true;
}

// Open descriptors still point to the node, so the object must outlive them.
void removeNode(const std::string &path)
{
    std::lock_guard guard(nodes().lock);
    nodes().byPath.erase(path);
}

bool isNode(const std::string &path)
{
    return findNode(path) != nullptr;
}

void setNodeThere(const std::string &node, bool isThere)
{
    std::lock_guard guard(nodes().lock);
    if (isThere)
        nodes().gone.erase(node);
    else
        nodes().gone.insert(node);
}

// Failures are found by this exact text: capital hex digits without leading zeros, as in "0x5602".
std::string nodeRequest(const std::string &node, u32 request)
{
    char code[16];
    snprintf(code, sizeof(code), " 0x%X", request);
    return node + code;
}

} // namespace board

using namespace board;

extern "C" {
int __wrap_open(const char *path, int flags, ...);
int __wrap_close(int fd);
int __wrap_ioctl(int fd, unsigned long code, ...);
}

int __wrap_open(const char *path, int flags, ...)
{
    va_list arguments;
    va_start(arguments, flags);
    // The mode may be read only if the caller passed one, which O_CREAT tells.
    mode_t mode = flags & O_CREAT ? va_arg(arguments, mode_t) : 0;
    va_end(arguments);

    // Noted under the plain path, so failNext with that path makes the open fail.
    if (isDevicePath(path))
        if (auto refused = noteCall(path))
            return failWith(*refused);
    DeviceNode *node = findNode(path);
    return node ? openNode(path, *node) : open(placeOf(path).c_str(), flags, mode);
}

int __wrap_close(int fd)
{
    if (OpenNode open = findOpen(fd); open.node) {
        // The entry must go before the real close: after it another thread could get the same
        // number, and its new entry would be erased.
        open.node->close(fd);
        std::lock_guard guard(nodes().lock);
        nodes().open.erase(fd);
    }
    return close(fd);
}

int __wrap_ioctl(int fd, unsigned long code, ...)
{
    va_list arguments;
    va_start(arguments, code);
    void *argument = va_arg(arguments, void *);
    va_end(arguments);

    OpenNode open = findOpen(fd);
    if (open.node)
        if (auto refused = noteRequest(open, code, argument))
            return failWith(*refused);
    // Holds for every descriptor, but comes after the note, so on a node the request is recorded
    // and can be made to fail.
    if (code == TIOCCONS)
        return 0; // the machine's console is never redirected
    if (!open.node)
        return ioctl(fd, code, argument);
    int error = open.node->request(fd, code, argument);
    return error ? failWith(error) : 0;
}
