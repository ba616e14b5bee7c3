// The fields of date and time: which characters of a channel they are, and what these show.
#pragma once

#include "encode/text/osd_ctrl.h"

constexpr u32 OSD_TAG_CNT = OSD_TAG_AM_PM - OSD_TAG_YEAR + 1;

struct OSD_TAG_PARAM {
    u32 charCount;
    u32 charWidth;
    u32 chanMask;                      // bit n: channel n shows the field
    OSD_CHAR_INFO *chars[OSD_CHN_MAX]; // its first character there
};

/** By code, from OSD_TAG_YEAR on. */
extern OSD_TAG_PARAM osdTagParam[OSD_TAG_CNT];

extern "C" {
/** Lets the fields of a channel show the present time. */
void RefreshCharFont(u32 chan);

// The same for the time in osdCtrl.
void RefreshYear(u32 chan);
void RefreshMonth(u32 chan);
void RefreshWeek(u32 chan);
void RefreshDay(u32 chan);
void RefreshHour(u32 chan);
void RefreshAMPM(u32 chan);
void RefreshMinute(u32 chan);
void RefreshSecond(u32 chan);

void UpdateTagChar(const OSD_TAG_PARAM *tag, const u32 *codes, u32 chan);
}
