// Lines of text, with date and time, as stamps in encoded pictures. A thread draws them anew for
// the streams, each snapshot asks for its own. Called by the host's commands (osd_tsk) and the
// snapshot devices.
#pragma once

#include "dsp/osd.h"
#include "platform/frame.h"

/** What a host's channel number counts. */
enum OSD_MODE : u32 {
    OSD_MODE_STREAM = 1,  // streams of the visible camera
    OSD_MODE_JPEG = 2,    // snapshot devices 0 and 1
    OSD_MODE_FR_JPEG = 3, // the snapshot device of recognised faces
};

/** Channels of all modes: 0 to 2 the streams, 3 to 5 snapshot devices 0 to 2. */
constexpr u32 OSD_CHN_MAX = 6;
constexpr u32 OSD_FIRST_SNAPSHOT = 3;

extern "C" {
/** Finds the channel behind a host's number. The first call makes all of them. */
i32 Osd_drvCheckChan(u32 chan, u32 mode, u32 *osdChan);
i32 Osd_drvParamSet(u32 osdChan, u32 mode, const OSD_CHN_PARAM *param);
i32 Osd_drvStart(u32 osdChan);
i32 Osd_drvStop(u32 osdChan);
i32 Osd_drvUpdateFontLib(const FONT_LIB_INFO_ST_V2 *info);

/**
 * Stamps a snapshot device's text for the picture that it codes next, under the device's lock. The
 * frame is only read. -1 when the device has no text: the picture is good all the same.
 */
i32 JpegOsdRefresh(u32 dev, const SAL_FRAME_BUF *frame);
}

namespace dsp {

/** Takes the text of a snapshot device's last picture off the next one. */
void hideSnapshotText(u32 dev);

} // namespace dsp
