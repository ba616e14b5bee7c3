// Analysis results as bit streams, which players and recorders read beside the pictures. Here is
// what all their forms have in common; the forms are in target_list, rules, events and face_blocks,
// each with its writer and its reader. All work on their caller's memory, without logs or locks.
#pragma once

#include <algorithm>

#include "dsp/types.h"
#include "pack/bounded_writer.h"
#include "pack/byte_reader.h"

/** The buffer of one stream. */
struct IVS_PARAM {
    u16 width; // of the picture, below 8192
    u16 height;
    u8 *buffer;
    u32 bufferSize;
    u32 dataLength; // bytes of the stream; a writer that runs out of room tells how many it takes
};
static_assert(sizeof(IVS_PARAM) == 16);

/** What writers and readers answer. */
enum IVS_STATUS : u32 {
    IVS_NOT_TAKEN = 0, // by a reader: too short, or of another version
    IVS_OK = 1,
    IVS_ERR_NULL = 0x80000000,
    IVS_ERR_LENGTH = 0x80000001,       // longer than the buffer
    IVS_ERR_PICTURE_SIZE = 0x80000002, // too large for the stream's fields
    IVS_ERR_COUNT = 0x80000003,
};

/** The word behind the sync word. */
enum IVS_VERSION : u32 {
    IVS_VERSION_NONE = 0, // streams without a sync word
    IVS_VERSION_202 = 0x202,
    IVS_VERSION_401 = 0x401,
    IVS_VERSION_2323 = 0x2323,
    IVS_VERSION_2324 = 0x2324,
    IVS_VERSION_2325 = 0x2325,
    IVS_VERSION_2424 = 0x2424,
};

constexpr u32 IVS_UNTIMED = 0x10000; // read in place of a time from streams that have none

constexpr u32 IVS_POINT_MAX = 10;

struct IVS_POINT_LIST {
    u32 pointNum;
    SAL_VideoPoint points[IVS_POINT_MAX];
};
static_assert(sizeof(IVS_POINT_LIST) == 84);

struct IVS_BIT_WRITER : dsp::BoundedWriter {
    explicit IVS_BIT_WRITER(const IVS_PARAM &param)
        : BoundedWriter(param.buffer, param.bufferSize), width(param.width), height(param.height)
    {
    }

    u16 width;
    u16 height;
};

struct IVS_BIT_READER : dsp::ByteReader {
    u32 version; // IVS_VERSION
    u32 width;   // of the picture, as the stream tells it
    u32 height;
};

extern "C" {
void IVS_SYS_write_linfo(IVS_BIT_WRITER *out, u32 value); // an Exp-Golomb code, 0 to 8190
u32 IVS_SYS_write_stuffing(IVS_BIT_WRITER *out);          // to whole words; 1 when it added bytes
void IVS_POINT_LIST_to_system(IVS_BIT_WRITER *out, const IVS_POINT_LIST *list); // no count
void IVS_RECT_to_system(IVS_BIT_WRITER *out, const NORM_RECT *rect);

void IVS_SYS_init_bitstream(IVS_BIT_READER *in, const u8 *data, u32 length);
u32 IVS_SYS_GetVLCN(IVS_BIT_READER *in, u32 count); // bits; kept for its name
/** The length of the next Exp-Golomb code, whose last bits `info` gets; 0 at the stream's end. */
u32 IVS_SYS_GetVLCSymbol(IVS_BIT_READER *in, u32 *info); // kept for its name
u32 IVS_SYS_read_linfo(IVS_BIT_READER *in);
i32 IVS_SYS_read_linfo_signed(IVS_BIT_READER *in);                       // kept for its name
void IVS_POINT_LIST_sys_parse(IVS_BIT_READER *in, IVS_POINT_LIST *list); // pointNum of them
void IVS_RECT_sys_parse(IVS_BIT_READER *in, NORM_RECT *rect);
}

namespace dsp {

inline bool hasBuffer(const IVS_PARAM *param)
{
    return param && param->buffer;
}

// --- Writing -----------------------------------------------------------------------------------

void writeVersion(IVS_BIT_WRITER &out, u32 version);

/** A number of up to 15 bits, as most fields carry it. */
void writeNumber(IVS_BIT_WRITER &out, u32 value);
void writeNumber(IVS_BIT_WRITER &out, float value);
void writeFraction(IVS_BIT_WRITER &out, float value);

/** Fills the stream up, says so in the byte at `flagsAt`, and answers how it went. */
u32 endStream(IVS_BIT_WRITER &out, IVS_PARAM &param, u32 flagsAt, u32 stuffedFlag = 0x80);

// --- Reading -----------------------------------------------------------------------------------

/** The bytes of a stream that are there. */
inline std::span<const u8> bytesOf(const IVS_PARAM &param)
{
    return {param.buffer, std::min(param.bufferSize, param.dataLength)};
}

/**
 * How every reader starts, with the record that it is to fill: behind a prefix, and behind sync
 * word and version where there are any. Answers IVS_OK, or why there is nothing to read.
 */
u32 startReading(IVS_BIT_READER &in, const void *record, const IVS_PARAM *param,
                 u32 prefixSize = 0);

/** Whether the stream has the old form, with or without its version. */
inline bool isVersion401(const IVS_BIT_READER &in)
{
    return in.version == IVS_VERSION_401 || in.version == IVS_VERSION_NONE;
}

u32 readNumber(IVS_BIT_READER &in);
float readFraction(IVS_BIT_READER &in);

inline u32 statusOf(const IVS_BIT_READER &in)
{
    return in.isWhole() ? IVS_OK : IVS_ERR_LENGTH;
}

/** A count that a stream announces: too high a one makes an empty list. */
inline u32 checkedCount(u32 count, u32 most)
{
    return count > most ? 0 : count;
}

} // namespace dsp
