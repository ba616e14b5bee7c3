// /dev/fb0, once the display unit has been told where its memory lies.
#include "board/display/framebuffer.h"

#include <errno.h>
#include <fcntl.h>
#include <linux/fb.h>

#include <atomic>

#include "board/device/nodes.h"
#include "board/memory/arena.h"

namespace board {
namespace {

class FramebufferNode : public DeviceNode {
public:
    std::atomic<int> file = -1;
    std::atomic<u32> size = 0;

    /** A duplicate of the memory file: mapping and closing then work by themselves. */
    int open(int &fd) override
    {
        fd = fcntl(file, F_DUPFD_CLOEXEC, 0);
        return fd < 0 ? errno : 0;
    }

    int request(int, u32 code, void *argument) override
    {
        if (code != FBIOGET_FSCREENINFO)
            return ENOTTY;
        fb_fix_screeninfo info = {};
        info.smem_len = size;
        *static_cast<fb_fix_screeninfo *>(argument) = info;
        return 0;
    }
};

} // namespace

bool registerFramebuffer(u32 phyAddr, u32 size)
{
    static FramebufferNode &node = *new FramebufferNode;
    int file = shareMemory(phyAddr, size);
    if (file < 0)
        return false;
    node.file = file; // mappings of an earlier file go on with their own descriptors
    node.size = size;
    return addNode("/dev/fb0", node);
}

} // namespace board
