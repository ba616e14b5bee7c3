// Commands for streams that the host sends (group 0x8003). `chan` of SendCmdToDsp is the decode
// channel. The host writes a stream into the channel's ring, DSP_INIT_PARA::decShareBuf, and sets
// decChnCnt to 1 before HOST_CMD_DSP_INIT.
//
// boards.md tells which streams a board plays, and where only their sound. There a host can show a
// film as a row of JPEGs, each with HOST_CMD_DEC_JPEG and HOST_CMD_DISP_SET_NOSIGNAL. Where the
// panel has no windows, it draws them into the framebuffer.
#pragma once

#include <cstddef>

#include "dsp/types.h"

enum VDEC_HOST_CMD : u32 {
    HOST_CMD_DEC_START = 0x80030001, // VDEC_DEC_PRM; empties the ring: write behind it
    HOST_CMD_DEC_STOP = 0x80030002,
    HOST_CMD_DEC_TRANS_PACK = 0x80030006,   // TRANS_PACK_PRM, from RTP to a program stream
    HOST_CMD_DEC_ATTRI = 0x80030007,        // DEC_ATTRI_PRM
    HOST_CMD_DEC_JPEG = 0x80030008,         // DEC_JPEG_PRM
    HOST_CMD_DEC_TRANS_TO_ENC = 0x80030009, // TRANS_PACK_PRM, from a program stream to RTP
    HOST_CMD_DEC_STREAM_TYPE = 0x8003000C,  // one word, a DEC_STREAM_TYPE
};

/**
 * Each RTP packet needs 4 bytes in front, those of NET_POOL_INFO or of RTSP ("$", channel, length).
 * Plain packets show nothing.
 *
 * No event tells the end of a film: rIdx has reached wIdx, or the last 254 bytes before it. The
 * next film may follow in the ring at once, unless this one breaks off: then HOST_CMD_DEC_START has
 * to come first. The last picture stays, also after HOST_CMD_DEC_STOP.
 */
enum VDEC_DEC_MODE : u32 {
    VDEC_DEC_MODE_REAL_TIME = 1, // RTP, whatever muxType says
    VDEC_DEC_MODE_FILE = 2,      // program streams and MP4 where the board plays them, else RTP
};

/**
 * What a stream has to be like, with the options by which ffmpeg makes it so. For each film a log
 * line tells what is missing.
 * - Pictures are H.264 or H.265 in 8 bits and 4:2:0, key pictures of H.264 with slices of type 7:
 *   -c:v libx264 -pix_fmt yuv420p
 * - They are no larger than 1920 x 1088:
 *   -vf scale=1920:1080:force_original_aspect_ratio=decrease:force_divisible_by=2
 * - None has more than 1 MiB when it is coded: -maxrate 8M -bufsize 8M
 * - Sound is G.711 or AAC of 8,000 to 48,000 Hz, whose first channel is heard:
 *   -c:v copy -c:a aac -ac 1 -ar 48000
 * - MP4 films have their index first, `moov` before `mdat`: -movflags +faststart
 * - The index has up to 2 MiB, which is enough for 40 minutes, and so has each fragment. Longer
 *   films: -c copy -movflags delay_moov+default_base_moof -frag_duration 1000000
 * - Program streams have the device's own descriptors in their map, as the device records them.
 * - H.264 over RTP has payload type 96 and parameter sets: -bsf:v h264_mp4toannexb
 * - AAC over RTP counts as 8,000 Hz, mono, unless descriptors of the sender tell otherwise.
 *
 * Of several languages in an MP4 film the first one is heard, and subtitles are not shown. A film
 * without pictures is heard with DEC_STREAM_SOUND_ONLY.
 *
 * With B pictures the decoder gives each picture only with a later one, and keeps the last two:
 * slides do without them (ffmpeg: -bf 0).
 */
struct VDEC_DEC_PRM {
    u32 uiDecMode; // VDEC_DEC_MODE
    u32 muxType;   // STREAM_PACK_FLAG
};
static_assert(sizeof(VDEC_DEC_PRM) == 8);

/** What of a stream is played; any other value: all of it. */
enum DEC_STREAM_TYPE : u32 {
    DEC_STREAM_NO_SOUND = 0,
    DEC_STREAM_SOUND_ONLY = 1, // of files: their pictures are not shown
};

/**
 * The re-packed stream comes in DSP_INIT_PARA::ipcShareBuf, and waits while the host has not read.
 * Only when the same stream is being played, packets are left out in the end. From RTP it needs the
 * packets of type 112 that the device sends before each key frame.
 */
struct TRANS_PACK_PRM {
    u32 enable;  // 0 ends it
    u32 srcType; // 0 RTP, 1 program stream
    u32 reserved8[17];
    u32 dstType; // STREAM_PACK_FLAG
};
static_assert(sizeof(TRANS_PACK_PRM) == 80);
static_assert(offsetof(TRANS_PACK_PRM, dstType) == 76);

/** Asks for the kind and size of a picture in memory. */
struct DEC_ATTRI_PRM {
    u32 picType; // result: 1 JPEG, 2 BMP, 3 PNG; 0 not recognised, with a size of 32 x 32
    u32 width;   // result
    u32 height;  // result
    u8 *data;
    u32 dataLen;
};
static_assert(sizeof(DEC_ATTRI_PRM) == 20);

/**
 * Decodes a JPEG; other data is left alone, and so are the results. A BMP needs a reader of its
 * own: rows of 24 bits are not padded to four bytes, and rows of 32 bits run from top to bottom,
 * although the height is positive.
 */
struct DEC_JPEG_PRM {
    u32 reserved0;
    u32 outType; // 1: BMP with 24 bits; 8, 9: with 32 bits, 9 half as wide and high; else NV12
    u8 *data;
    u32 dataLen;
    u8 *nv12; // always needed, with room for the picture
    u32 reserved20[3];
    u8 *bmp;    // with room for the BMP
    u32 width;  // result: the JPEG's, also of a BMP that is half as wide
    u32 height; // result
    u32 outLen; // result
};
static_assert(sizeof(DEC_JPEG_PRM) == 48);
static_assert(offsetof(DEC_JPEG_PRM, bmp) == 32);

/** Payload of STREAM_ELEMENT_DEC_CAP_INFO, which no command asks for yet. */
struct DEC_CAP_INFO {
    u32 width;
    u32 height;
};
static_assert(sizeof(DEC_CAP_INFO) == 8);
