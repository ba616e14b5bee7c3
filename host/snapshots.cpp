// The library gives the host's own bytes back in front of each picture. Here they say where the
// picture is to go, so that nothing else needs to be remembered.
#include "snapshots.h"

#include <cstdio>
#include <utility>

#include "boards.h"

void takeSnapshot(const DSP_INIT_PARA &para, u32 chan, const std::string &folder)
{
    JPEG_SNAP_PARAM param = {};
    param.width = takesSmallSnapshots(para) ? 768 : 1280;
    param.height = takesSmallSnapshots(para) ? 432 : 720;
    if (hasHighPictures(para))
        std::swap(param.width, param.height);
    param.quality = 80;
    param.infoLength = sizeof(param.info);
    if (!folder.empty())
        snprintf(reinterpret_cast<char *>(param.info), sizeof(param.info), "%s/snapshot%u.jpg",
                 folder.c_str(), chan);
    if (SendCmdToDsp(HOST_CMD_JPEG_START, chan, 0, &param) != 0)
        fprintf(stderr, "camera %u gives no snapshot\n", chan);
}

void keepSnapshot(u32 chan, const JPEG_PIC_INFO &picture)
{
    auto *path = reinterpret_cast<const char *>(picture.data);
    u32 size = picture.size - JPEG_INFO_MAX;
    if (FILE *file = *path ? fopen(path, "wb") : nullptr) {
        fwrite(picture.data + JPEG_INFO_MAX, 1, size, file);
        fclose(file);
    }
    fprintf(stderr, "camera %u: snapshot of %u bytes%s%s\n", chan, size, *path ? ", in " : "",
            path);
}
