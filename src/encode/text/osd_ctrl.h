// The channels of text as the sources of this folder share them. One lock guards all of it, the
// regions of osd_hal and the fields of date and time.
#pragma once

#include <atomic>
#include <mutex>

#include "encode/osd_drv.h"
#include "encode/osd_font.h"
#include "platform/worker.h"

struct OSD_CHAR_INFO {
    u32 code;  // 0 in a field of date and time that has not been filled yet
    u32 gridX; // on the host's grid
    const u8 *glyph;
    u32 unitWidth; // pixels of the glyph
    u32 x;         // in the picture, as all that follows
    u32 width;
    u32 height;
    u32 colour;     // ARGB4444
    bool isChanged; // since the encoder got its picture
};

struct OSD_LINE_INFO {
    u32 charCount;
    u32 gridY;
    u32 fontSize; // 0 to 2
    OSD_CHAR_INFO chars[OSD_CHAR_MAX];
    u16 *bitmap; // ARGB4444, lines without gaps

    // The layout for pictures of one size.
    u32 pictureWidth;
    u32 pictureHeight;
    u32 shownCount; // characters that fit
    u32 x;
    u32 y;
    u32 width;
    u32 height;
    OSD_SCALER<u16> drawFunc;
};

struct OSD_CHN_INFO {
    u32 isReady; // it has its lines
    OSD_LINE_INFO lines[OSD_LINE_MAX];
};

struct OSD_CTRL {
    std::atomic<u32> isInited; // on boards that have text
    std::atomic<u32> startedMask;

    std::mutex lock;        // of all below
    OSD_CHN_INFO *channels; // NULL until the host's first command
    OSD_FONTS fonts;
    DATE_TIME time; // that the fields show
    dsp::Worker thread;
};

extern OSD_CTRL osdCtrl;
