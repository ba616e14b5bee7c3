// What every consumer of camera pictures holds: an out channel of a camera's frame distribution,
// with a size, rotation, crop and pace of its own.
//
//     DUP_ASK_PRM ask = {SYSTEM_MOD_ID_MD, DUP_OPS_FLAG_QUE, DUP_CHN_EXTENDED_PATH};
//     DUP_CHAN_HANDLE *handle = nullptr;
//     if (DUP_askCreateChan(0, &handle, &ask) != 0)
//         return -1;
//     DUP_OUT_ATTR attr = {.width = 640, .height = 480};
//     DUP_CMD_PRM set = {DUP_CMD_SET_OUTCHN, &attr};
//     DUP_askChanSetParam(handle, &set); // starts the channel
//     while ((result = DUP_askChanGetFrame(handle, &frame)) >= 0) {
//         if (result == DUP_NOTHING_YET)
//             continue;
//         ...
//         DUP_askChanPutFrame(handle, &frame);
//     }
//
// A picture is its borrower's until it is put back. Deleting the channel does not return it, and
// takes away the handle that this needs.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"
#include "system/task_id.h"

/** How a consumer receives pictures: one of these. */
enum DUP_OPS_FLAG : u32 {
    DUP_OPS_FLAG_QUE = 1,    // borrows them
    DUP_OPS_FLAG_COPY = 2,   // has them copied into a frame of its own
    DUP_OPS_FLAG_BOUND = 3,  // binds its channel to another unit, and stops it by unbinding
    DUP_OPS_FLAG_BYPASS = 4, // as DUP_OPS_FLAG_COPY, straight from the capture unit
};

/** No picture has come within the 100 ms that a channel waits: the caller may try again at once. */
constexpr i32 DUP_NOTHING_YET = 1;

/** The kind of out channel that a consumer wants. Any other value: the first free one from 1. */
enum DUP_PATH_TYPE : u32 {
    DUP_CHN_PHYSICAL_PATH = 1, // the first free one from 1
    DUP_CHN_EXTENDED_PATH = 2, // the first free one from 5
    DUP_CHN_3DNR_PATH = 3,     // 0, which all extended ones follow; when taken, the next free one
    DUP_CHN_MD_PATH = 4,       // 3, which nobody else gets
};

// Of each record, fields that a caller does not name are 0.

struct DUP_ASK_PRM {
    u32 modId = 0; // SYSTEM_MOD_ID, never 0
    u32 createFlags = 0;
    u32 pathType = 0;
    u32 reserved = 0;
};

enum DUP_CMD : u32 {
    DUP_CMD_SET_OUTCHN_RES = 0x700101,    // DUP_OUT_RES; also ends a rotation
    DUP_CMD_SET_OUTCHN_ROTATE = 0x700102, // u32, quarter turns clockwise
    DUP_CMD_SET_PHYINCHN_CROP = 0x700104, // DUP_CROP_ATTR of the camera's picture, for all
    DUP_CMD_SET_OUTCHN_CROP = 0x700105,   // DUP_CROP_ATTR
    DUP_CMD_SET_OUTCHN = 0x700106,        // DUP_OUT_ATTR
    DUP_CMD_SET_OUTCHN_DEPTH = 0x700107,  // u32
    DUP_CMD_SET_OUTCHN_START = 0x700108,  // no data
    DUP_CMD_SET_OUTCHN_STOP = 0x700109,   // no data
    DUP_CMD_SET_OUTEXCHN_CROP = 0x70010b, // DUP_CROP_ATTR; the output becomes 1920 x 1080
};

struct DUP_CMD_PRM {
    u32 cmd = 0; // DUP_CMD
    const void *pData = nullptr;
};

struct DUP_OUT_RES {
    u32 width = 0;
    u32 height = 0;
};

struct DUP_OUT_ATTR {
    u32 width = 0;
    u32 height = 0;
    u32 fpsDst = 0; // so many of every fpsSrc pictures; 0: the pace stays
    u32 fpsSrc = 0;
    u32 dir = 0;    // quarter turns clockwise; width and height are those after the turn
    u32 format = 0; // SAL_FORMAT_GREY: luma only; else NV12
    u32 align = 0;  // of the lines, in pixels; 0: the unit's own
};

struct DUP_CROP_ATTR {
    u32 mode = 0; // 0: no crop
    u32 x = 0;
    u32 y = 0;
    u32 width = 0;
    u32 height = 0;
    u32 start = 0; // 0: the channel stays stopped afterwards
};

/** Binds an out channel to the input of another unit, which then takes its pictures by itself. */
struct DUP_BIND_PRM {
    u32 modId = 0; // SYSTEM_MOD_ID
    u32 reserved4[2] = {};
    u32 chnIdx = 0; // id of the other unit's port
    u32 reserved16 = 0;
    u32 bindType = 0; // DUP_BIND_TYPE
};
static_assert(sizeof(DUP_BIND_PRM) == 24);

enum DUP_BIND_TYPE : u32 { DUP_BIND_INPUT, DUP_BIND_OUTPUT };

struct DUP_CHAN_HANDLE;
struct DUP_MOD_PRM;

/** The operations of a channel; consumers call them here or through DUP_askChan*. */
struct BLIT_OPS {
    i32 (*GetBlit)(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame);
    i32 (*PutBlit)(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame);
    i32 (*CopyBlit)(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame);
    i32 (*BindBlit)(DUP_CHAN_HANDLE *handle, const DUP_BIND_PRM *prm, u32 bind); // 1, else unbind
    i32 (*SetBlitPrm)(DUP_CHAN_HANDLE *handle, const DUP_CMD_PRM *prm);
    i32 (*GetBlitPrm)(DUP_CHAN_HANDLE *handle, void *prm, u32 arg);
    i32 (*BypassBlit)(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame);
};

/** Threads may share it, and delete it when none uses it any more. */
struct DUP_CHAN_HANDLE : BLIT_OPS {
    u32 outChn;             // 0 to 9
    DUP_MOD_PRM *pstModPrm; // the object that it belongs to
    u32 createFlags;
};

extern "C" {
/** `idx` is the capture channel. The new channel stands until it is configured or bound. */
i32 DUP_askCreateChan(u32 idx, DUP_CHAN_HANDLE **pDupChanHandle, const DUP_ASK_PRM *pstDupAskPrm);
i32 DUP_askDeleteChan(DUP_CHAN_HANDLE *handle); // when that fails, the handle stays valid

/**
 * A picture taken at most 300 ms before the call: 0, -1 or DUP_NOTHING_YET. Whoever holds a lock
 * that commands need lets go of it before the next try: a camera can have died. At most five
 * pictures can be out at once.
 */
i32 DUP_askChanGetFrame(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *pFrameBuf);
/** -1 also when the unit refuses the picture: the channel tries again before its next one. */
i32 DUP_askChanPutFrame(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *pFrameBuf);
/** The same, scaled into the caller's own frame with its SoC record. */
i32 DUP_askChanCopyFrame(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *pstSal_buff);

i32 DUP_askChanSetParam(DUP_CHAN_HANDLE *handle, const DUP_CMD_PRM *pstDupPrm);
i32 DUP_askChanGetParam(DUP_CHAN_HANDLE *handle, void *pPrm, u32 arg); // kept for its name

/** The processing unit's path behind a channel, to which another unit can be bound. */
i32 Dup_drvGetVprocPath(const DUP_CHAN_HANDLE *handle, u32 *path);
}

namespace dsp {

/**
 * DUP_askDeleteChan for those who can't keep the handle for another try. When the unit refuses, the
 * channel is free all the same: it runs on unseen until its next owner sets it anew.
 */
void dropChannel(DUP_CHAN_HANDLE *handle);

/** DUP_askChanGetFrame or -CopyFrame for those who ask only once: also from a slow camera. */
i32 askForOne(decltype(DUP_askChanGetFrame) *ask, DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame);

} // namespace dsp
