// Films on the SoC's decoder unit and the processing unit behind it, which scales their pictures.
// Used by the decoder driver.
//
// Creation, start, stop and frames of a channel come one after the other (vdec_drv.h). Pictures are
// pulled from one thread, and may be put back from any.
#pragma once

#include <span>

#include "dsp/types.h"
#include "platform/frame.h"

struct VDEC_HAL_CTRL;

constexpr u32 VDEC_HAL_MAX_CHN = 4;
// Pictures that a channel can have out: a window keeps one, four wait, and one is coming. Where two
// windows show the channel, three wait.
constexpr u32 VDEC_HAL_FRAME_CNT = 6;

struct VDEC_HAL_PRM {
    u32 reserved;
    u32 maxWidth;
    u32 maxHeight;
    u32 decType; // VIDEO_ENC_TYPE
    u32 chan;
};

/** Where pictures go without the driver. */
struct VDEC_BIND_PRM {
    u32 modId; // SYSTEM_MOD_ID
    u32 reserved;
    u32 inPort; // of the other unit
    u32 width;
    u32 height;
};

extern "C" {
/** The VDEC_KIND that decodes a VIDEO_ENC_TYPE, or 0. */
u32 Vdec_halGetDecoderAbility(u32 decType);

VDEC_HAL_CTRL *Vdec_halCreateChn(const VDEC_HAL_PRM *prm);
i32 Vdec_halDeleteChn(VDEC_HAL_CTRL *hal);
/** What comes before the next key frame is passed over. */
i32 Vdec_halStartChn(VDEC_HAL_CTRL *hal);
/** Drops the pictures that wait in the unit; those that are out stay valid. */
i32 Vdec_halStopChn(VDEC_HAL_CTRL *hal);

/** Decodes one frame: width, height, virAddr[0], bufLen. 0 also when it waits for a key frame. */
i32 Vdec_halProc(VDEC_HAL_CTRL *hal, const SAL_FRAME_BUF *in);

/** Attaches one of the channel's frame records to a descriptor, for good. */
i32 Vdec_halGetFrameBuf(VDEC_HAL_CTRL *hal, SAL_FRAME_BUF *desc);
/** Waits up to 100 ms for a picture: 0, and refCnt is 1 as long as it is out. */
i32 Vdec_halGetVdecFrame(VDEC_HAL_CTRL *hal, SAL_FRAME_BUF *desc);
i32 Vdec_halPutVdecFrame(VDEC_HAL_CTRL *hal, SAL_FRAME_BUF *desc);
i32 Vdec_halClearVdecFrame(VDEC_HAL_CTRL *hal);

/** Also starts the output: before this there are no pictures. */
i32 Vdec_halSetOutChnAttr(VDEC_HAL_CTRL *hal, u32 width, u32 height);
i32 Vdec_halIsBindDest(VDEC_HAL_CTRL *hal, const VDEC_BIND_PRM *dest, u32 mode); // 1, else unbind
}

namespace dsp {

/** Why no film can begin with this key picture; null when one can. `body` has no parameter sets. */
const char *findPictureFault(const SAL_FRAME_BUF &key, std::span<const u8> body);

} // namespace dsp
