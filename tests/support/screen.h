// Display 0's framebuffer as other programs see it, behind /dev/fb0.
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>

#include "board/display/framebuffer.h"
#include "display/output/disp_hal.h"
#include "platform/media_memory.h"

extern "C" int __wrap_open(const char *path, int flags, ...);
extern "C" int __wrap_close(int fd);

class Screen {
public:
    /** Gives the display a framebuffer of so many bytes, as it has one once the panel runs. */
    explicit Screen(u32 size)
    {
        void *memory = nullptr;
        EXPECT_EQ(HAL_memAlloc("DispFbInit", &phyAddr_, &memory, size, 0), 0);
        EXPECT_TRUE(board::registerFramebuffer(phyAddr_, size));
        g_stDispHalDev[0].fbPhyAddr = phyAddr_;
        int fd = __wrap_open("/dev/fb0", O_RDONLY);
        memory = mmap(nullptr, size, PROT_READ, MAP_SHARED, fd, 0);
        EXPECT_NE(memory, MAP_FAILED);
        __wrap_close(fd);
        pixels = static_cast<const volatile u32 *>(memory);
    }

    u32 phyAddr() const { return phyAddr_; }

    const volatile u32 *pixels; // without gaps between lines

private:
    u32 phyAddr_ = 0;
};
