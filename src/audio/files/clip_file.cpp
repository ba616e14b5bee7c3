#include "audio/files/clip_file.h"

#include <cstdio>

#include "platform/cleanup.h"

i32 dsp::readClip(const char *path, void *buffer, u32 size)
{
    FILE *file = fopen(path, "rb");
    if (!file)
        return -1;
    Cleanup closeFile([&] { fclose(file); });
    return fread(buffer, 1, size, file);
}
