#include "platform/sound.h"

#include <cstdarg>
#include <cstdio>

#include "platform/file.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

void dsp::dumpAudio(const AUDIO_DUMP &dump, const void *data, u32 length, const char *name, ...)
{
    if (!dump.enable)
        return;
    char path[128];
    int folderLength = snprintf(path, sizeof(path), "%s", dataFolder);
    va_list values;
    va_start(values, name);
    vsnprintf(path + folderLength, sizeof(path) - folderLength, name, values);
    va_end(values);

    if (dump.count == 0)
        LOG_INFO("saving data to %s.......", path);
    if (SAL_dumpDataToFile(data, length, path) != 0)
        LOG_WARN("Dump Audio Data Fail!!!");
}
