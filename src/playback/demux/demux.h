// The demultiplexing dispatcher, through which the readers of a decode ring turn its bytes into
// frames, or into another container.
//
//     DEM_CHN_PRM wanted = {DEM_READER_DECODE, chan, DEM_RTP | DEM_PS, DEM_OUT_VIDEO};
//     Dem_GetChan(&wanted, &buf.handle);
//     Dem_SetOrgBuf(&buf); // the ring, which is read in place
//     Dem_Create(&buf);
//     while (Dem_Process(&in, &out) == 0) // one frame at most
//         if (out.newFrm)
//             Dem_OutData(&buf.handle, &frame); // valid until the next Dem_Process
//
// Each call holds its channel's lock. None sends an event or waits for data.
#pragma once

#include "dsp/types.h"

enum DEM_CMD : u32 {
    DEM_GetChan,   // DEM_CHN_PRM -> handle word
    DEM_SetOrgBuf, // DEM_BUF_PRM
    DEM_Create,    // DEM_BUF_PRM, which takes the address and size of the channel's memory
    DEM_Process,   // DEM_PROC_PRM -> DEM_PROC_OUT
    DEM_OutData,   // handle word -> DEM_BUF
    DEM_Reset,     // handle word
    DEM_Destory,   // handle word
};

enum DemError : i32 {
    DEM_ERR_NULL_PTR = 0x4D555901,
    DEM_ERR_CHAN = 0x4D555904,
    DEM_ERR_NEED_DATA = 0x4D555906,
    DEM_ERR_LIB_NULL = 0x4D555907,
    DEM_ERR_LIB_PARAM = 0x4D555908,
    DEM_ERR_DATA = 0x4D555909,
    DEM_ERR_CMD = 0x4D55590A,
    DEM_ERR_STREAM = 0x4D55590B, // a payload type that the RTP demultiplexer does not know
};

constexpr u32 DEM_UNREAD_MIN = 255; // with fewer bytes in its ring a host takes a stream for over

/** What a channel can do, and for DEM_Process what it shall do. */
enum DEM_ABILITY : u32 {
    DEM_RTP = 1,
    DEM_PS = 2,
    DEM_MP4 = 4,
    DEM_PS_TO_RTP = 8,
    DEM_RTP_TO_PS = 16,
};

/** The two readers of a ring. */
enum DEM_READER : u32 { DEM_READER_DECODE, DEM_READER_REPACK };

enum DEM_OUTPUT : u32 { DEM_OUT_AUDIO = 1, DEM_OUT_VIDEO = 2 };

struct DEM_CHN_PRM {
    u32 chnType; // DEM_READER
    u32 chnNum;  // also the decryption channel
    u32 demuxAbility;
    u32 outputs; // DEM_OUTPUT
};
static_assert(sizeof(DEM_CHN_PRM) == 16);

struct DEM_BUF_PRM {
    u32 handle;
    u8 *addr;
    u32 length;
};
static_assert(sizeof(DEM_BUF_PRM) == 12);

struct DEM_PROC_PRM {
    u32 handle;
    u32 demType;  // one DEM_ABILITY
    u32 writeIdx; // of the host
    u32 isPrinted;
};
static_assert(sizeof(DEM_PROC_PRM) == 16);

struct DEM_PROC_OUT {
    u32 readIdx; // where the channel now reads in the ring
    u32 newFrm;
    u32 bufType; // DEM_BUF_TYPE
};
static_assert(sizeof(DEM_PROC_OUT) == 12);

enum DEM_BUF_TYPE : u32 {
    DEM_BUF_NONE = 0xF0,
    DEM_BUF_AUDIO = 0xF1,
    DEM_BUF_VIDEO = 0xF2,
    DEM_BUF_PRIVATE = 0xF3,
    DEM_BUF_REPACKED = 0xF4,
};

enum DEM_FRAME_TYPE : u32 {
    DEM_FRAME_OTHER = 1,
    DEM_FRAME_KEY = 3, // with its parameter sets
    DEM_FRAME_AUDIO = 4,
    DEM_FRAME_PRIVATE = 5,
    DEM_FRAME_MJPEG = 6,
};

/** A frame in the channel's memory, or the AAC frames of one packet, each with its ADTS header. */
struct DEM_BUF {
    u32 bufType;   // DEM_BUF_TYPE
    u32 frameType; // DEM_FRAME_TYPE
    u32 encType;   // video: PackStreamType; audio: code for Audio_drvTBDataExchange
    u32 timeMs;
    u8 *addr;
    u32 bufLen;
    u32 dataLen;
    u32 encrypted; // in the stream; here it is clear
    u32 width;
    u32 height;
    u32 vpsLen; // of key frames, with start codes
    u32 spsLen;
    u32 ppsLen;
    u32 bodyLen; // behind the parameter sets
    u8 *vpsAddr;
    u8 *spsAddr;
    u8 *ppsAddr;
    u8 *bodyAddr;
    u32 hdrReady;      // 1 once there have been parameter sets, or a JPEG picture
    u32 isTimeGuessed; // 1: sound of which nobody has told what its time stamps count
    u32 isHidden;      // 1: a picture from before the film, which later ones need
    u32 film;          // of MP4: each has another number
};
static_assert(sizeof(DEM_BUF) == 88);

extern "C" {
i32 Dem_GetChan(const DEM_CHN_PRM *prm, u32 *handle);
i32 Dem_SetOrgBuf(const DEM_BUF_PRM *prm);
i32 Dem_Create(DEM_BUF_PRM *prm);
i32 Dem_Process(const DEM_PROC_PRM *prm, DEM_PROC_OUT *out);
i32 Dem_OutData(const u32 *handle, DEM_BUF *buf);
i32 Dem_Reset(const u32 *handle);
i32 Dem_Destory(const u32 *handle);

i32 DemuxControl(u32 cmd, void *inBuf, void *outBuf); // the same, for others
}
