// What the RTP packer and the program-stream muxer have in common: stream and frame types, results,
// and the way in which they live in their caller's memory.
#pragma once

#include <new>

#include "dsp/types.h"

/** Stream types, numbered as in a program stream map. */
enum PackStreamType : u32 {
    PACK_STREAM_MPEG2 = 0x02,
    PACK_STREAM_MPEG1_AUDIO = 0x03,
    PACK_STREAM_MPEG2_AUDIO = 0x04,
    PACK_STREAM_AAC = 0x0F,
    PACK_STREAM_MPEG4 = 0x10,
    PACK_STREAM_H264 = 0x1B,
    PACK_STREAM_H265 = 0x24,
    PACK_STREAM_H264_PRIVATE = 0x80,
    PACK_STREAM_G711A = 0x90,
    PACK_STREAM_G711U = 0x91,
    PACK_STREAM_G722 = 0x92,
    PACK_STREAM_G726 = 0x96,
    PACK_STREAM_MJPEG = 0xB1,
    PACK_STREAM_PRIVATE = 0xBD,
};

/** Frame types of the packers' call records; 0 to 3 are video. */
enum PackFrameType : u32 {
    PACK_FRAME_OTHER = 1,
    PACK_FRAME_KEY = 3,
    PACK_FRAME_AUDIO = 4,
    PACK_FRAME_PRIVATE = 5,
};

/** What a stream description contains. */
enum PackStreamFlags : u32 { PACK_HAS_VIDEO = 1, PACK_HAS_AUDIO = 2, PACK_HAS_PRIVATE = 4 };

enum PackStatus : u32 {
    PACK_OK = 1,
    PACK_NOTHING = 0,
    PACK_ERR_NULL = 0x80000000,
    PACK_ERR_SPACE = 0x80000001,
    PACK_ERR_STREAM = 0x80000003,
    PACK_ERR_UNSUPPORTED = 0x80000004, // of the muxer: private data of a broken length
};

constexpr u32 PACK_STREAM_MAX = 16;

namespace dsp {

template <typename Param>
u32 tellMemSize(Param *param, u32 size)
{
    if (!param)
        return PACK_ERR_NULL;
    param->mem_size = size;
    return PACK_OK;
}

/** Starts a packer in the memory that its creation record names; the handle is its address. */
template <typename Packer, typename Param>
u32 startPacker(Param *param, void **handle)
{
    if (!param || !param->mem || !handle)
        return PACK_ERR_NULL;
    Packer *packer = new (param->mem) Packer();
    *handle = packer;
    return packer->reset(param->stStream);
}

template <typename Packer, typename Record>
u32 callPacker(u32 (Packer::*function)(Record &), void *handle, Record *record)
{
    return handle && record ? (static_cast<Packer *>(handle)->*function)(*record) : PACK_ERR_NULL;
}

} // namespace dsp
