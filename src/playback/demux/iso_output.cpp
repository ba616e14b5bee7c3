// Makes frames of the samples of an MP4 film: start codes in place of lengths, and the codec's
// configuration in front.
#include <algorithm>

#include "pack/adts.h"
#include "pack/byte_writer.h"
#include "pack/video_codec.h"
#include "playback/demux/iso_context.h"

namespace dsp {
namespace {

// As long as the start code 00 00 00 01, which is why one can replace the other without moving any
// data.
constexpr u32 unitLengthSize = 4;
// The length and the first byte of the unit, from which its type is taken. A loop that stops below
// this size can read both without a further check.
constexpr u32 unitHeadSize = unitLengthSize + 1;

/** What the NAL unit types of a codec mean. */
struct UnitTypes {
    NalFormat nal;
    // Both ends of the range belong to it: 7 and 8 are SPS and PPS in H.264, 32 to 34 are VPS, SPS
    // and PPS in H.265.
    u32 firstSet; // of the parameter sets
    u32 lastSet;
    u32 delimiter;

    bool isSet(u32 type) const { return type >= firstSet && type <= lastSet; }
};
constexpr UnitTypes h264Units = {h264Codec.nal, 7, 8, 9};
constexpr UnitTypes h265Units = {h265Codec.nal, 32, 34, 35};

// Whatever isn't H.265 gets the H.264 table. Both callers are reached only for these two codecs,
// through the switches in read_one_frame and restore_frame_data.
const UnitTypes &unitTypes(u32 codec)
{
    return codec == ISO_VIDEO_H265 ? h265Units : h264Units;
}

// Works in place on a whole sample in ctx.frame. The units are first checked and closed up, while
// their lengths are still there to walk by. Then the lengths become start codes, and the
// configuration goes in front last.
u32 restoreVideo(ISODEMUX_CTX &ctx, const ISODEMUX_TRACK &track, u32 sample, u32 size)
{
    ISODEMUX_OUTPUT &output = ctx.film.output;
    const UnitTypes &types = unitTypes(output.output_type);
    u8 *start = nullptr;
    u8 *end = nullptr;
    u32 firstSlice = ~0U;
    for (u8 *unit = ctx.frame; size >= unitHeadSize;) {
        const u32 length = ByteReader({unit, unitLengthSize}).word();
        // At least unitHeadSize bytes are left here, so the subtraction can't wrap, while adding
        // to a huge length could.
        if (length > size - unitLengthSize)
            return ISODEMUX_ERR_FORMAT;
        const u32 whole = unitLengthSize + length;
        const u32 type = types.nal.type(unit[unitLengthSize]);
        // Empty units go, and so do parameter sets if the track has a configuration, which would
        // otherwise come twice in a key frame.
        if (length != 0 && !(track.configLength != 0 && types.isSet(type))) {
            if (!start)
                start = end = unit;
            // Nothing moves until a unit has been dropped behind the first kept one. If only
            // leading units go, start simply lies further back. The ranges can overlap, hence
            // memmove.
            if (end != unit)
                memmove(end, unit, whole);
            end += whole;
            if (firstSlice == ~0U && types.nal.isSlice(type))
                firstSlice = type;
        }
        unit += whole;
        size -= whole;
    }
    output.dataLen = static_cast<u32>(end - start);
    // A sample of nothing but dropped units is no error. It gives an empty output, which
    // get_stream_frame doesn't count as a frame.
    if (output.dataLen == 0)
        return ISODEMUX_OK;
    output.data = start;
    modify_nalu_len_to_start_code(start, output.dataLen);

    // The table of key samples decides if there is one, otherwise the type of the first slice met
    // above.
    const bool isKey =
        track.stss.count != 0 ? is_iframe(track, sample) : types.nal.isKeySlice(firstSlice);
    if (isKey) {
        // The bytes directly before the first kept unit are overwritten. As that unit can lie at
        // the very start of ctx.frame, the buffer needs room for configLength bytes in front of
        // it.
        output.data -= track.configLength;
        output.dataLen += track.configLength;
        memcpy(output.data, track.config, track.configLength);
    }
    return ISODEMUX_OK;
}

// --- Files ---------------------------------------------------------------------------------------

u32 copy_param(ISODEMUX_CTX &ctx, const void *data, u32 size)
{
    ISODEMUX_OUTPUT &output = ctx.film.output;
    // Compares with the room left rather than with a sum, which could wrap. dataLen stays within
    // frameCapacity because it grows only after such a check.
    if (size > ctx.frameCapacity - output.dataLen)
        return ISODEMUX_ERR_BUF_OVER;
    memcpy(output.data + output.dataLen, data, size);
    output.dataLen += size;
    return ISODEMUX_OK;
}

u32 readBytes(ISODEMUX_CTX &ctx, u32 size)
{
    ISODEMUX_OUTPUT &output = ctx.film.output;
    if (size > ctx.frameCapacity - output.dataLen)
        return ISODEMUX_ERR_BUF_OVER;
    const u32 status = iso_fread(output.data + output.dataLen, 1, size, ctx.file);
    // After a failed read dataLen stays as it was, so bytes that did arrive don't count as output.
    output.dataLen += status == ISODEMUX_OK ? size : 0;
    return status;
}

struct UnitHead {
    u32 length;
    u8 header;

    // Takes five bytes from the file, which then stands on the second byte of the unit. Callers
    // therefore read or skip length - 1 bytes. Here left must be at least unitHeadSize, or the
    // subtraction below wraps.
    u32 read(FILE *file, u32 left)
    {
        u8 bytes[unitHeadSize];
        if (iso_fread(bytes, 1, sizeof(bytes), file) != ISODEMUX_OK)
            return ISODEMUX_ERR_FILE;
        length = ByteReader(bytes).word();
        header = bytes[unitLengthSize];
        return length == 0 || length > left - unitLengthSize ? ISODEMUX_ERR_FORMAT : ISODEMUX_OK;
    }
};

/** Whether the first slice of a sample is that of a key picture. */
bool startsWithKeySlice(FILE *file, const UnitTypes &types, u64 offset, u32 size)
{
    UnitHead unit;
    // Seeks anew for each unit and leaves the file somewhere inside the sample, so read_video has
    // to seek back afterwards. A read error, a bad length or a sample without slices all count as
    // no key picture.
    while (size >= unitHeadSize && iso_fseek(file, offset, SEEK_SET) == ISODEMUX_OK &&
           unit.read(file, size) == ISODEMUX_OK) {
        const u32 type = types.nal.type(unit.header);
        if (types.nal.isSlice(type))
            return types.nal.isKeySlice(type);
        offset += unitLengthSize + unit.length;
        size -= unitLengthSize + unit.length;
    }
    return false;
}

/** A delimiter stays in front of the configuration. */
u32 read_video(ISODEMUX_CTX &ctx, const ISODEMUX_TRACK &track, u32 sample, u64 offset, u32 size)
{
    // Copies unit by unit from the file, so that start codes and configuration are in place at
    // once and nothing has to move later. Unlike restoreVideo, it keeps parameter sets that lie in
    // the sample.
    const UnitTypes &types = unitTypes(ctx.film.output.output_type);
    const bool isKey = track.stss.count != 0 ? is_iframe(track, sample)
                                             : startsWithKeySlice(ctx.file, types, offset, size);
    u32 configLength = isKey ? track.configLength : 0;
    u32 status = iso_fseek(ctx.file, offset, SEEK_SET);
    for (bool isFirst = true; size >= unitHeadSize && status == ISODEMUX_OK; isFirst = false) {
        UnitHead unit;
        status = unit.read(ctx.file, size);
        if (status != ISODEMUX_OK)
            return status;
        const bool isDelimiter = types.nal.type(unit.header) == types.delimiter;
        if (!isDelimiter) {
            status = copy_param(ctx, track.config, configLength);
            // Cleared after the first unit that isn't a delimiter, so the configuration is written
            // once and later calls of copy_param add nothing.
            configLength = 0;
        }
        // A delimiter is only of use as the first unit of a picture. Later ones are passed over,
        // less the header byte that has been read already.
        if (isDelimiter && !isFirst) {
            status = fseek(ctx.file, static_cast<long>(unit.length - 1), SEEK_CUR) == 0
                         ? ISODEMUX_OK
                         : ISODEMUX_ERR_FILE;
        } else if (status == ISODEMUX_OK) {
            // Five bytes replace the five that were read. A unit of length 100 gives these and 99
            // more, 104 in all, as many as it takes in the file.
            const u8 head[] = {0, 0, 0, 1, unit.header};
            status = copy_param(ctx, head, sizeof(head));
            if (status == ISODEMUX_OK)
                status = readBytes(ctx, unit.length - 1);
        }
        size -= unitLengthSize + unit.length;
    }
    return status;
}

u32 read_one_frame(ISODEMUX_CTX &ctx, u32 index, u32 sample, u64 offset, u32 size)
{
    const ISODEMUX_TRACK &track = ctx.film.tracks[index];
    ISODEMUX_OUTPUT &output = ctx.film.output;
    u32 configLength = 0;
    switch (output.output_type) {
    case ISO_VIDEO_H264:
    case ISO_VIDEO_H265:
        return read_video(ctx, track, sample, offset, size);
    case ISO_VIDEO_MPG4:
        configLength = is_iframe(track, sample) ? track.configLength : 0;
        break;
    case ISO_AUDIO_AAC:
        configLength = track.configLength;
        break;
    case ISO_TEXT: // behind its length
        offset += 2;
        // A sample shorter than its length field becomes empty instead of wrapping to a huge size.
        size -= std::min(size, 2U);
        break;
    }
    u32 status = iso_fseek(ctx.file, offset, SEEK_SET);
    if (status == ISODEMUX_OK)
        status = copy_param(ctx, track.config, configLength);
    if (status == ISODEMUX_OK)
        status = readBytes(ctx, size);
    // Some samples bring an ADTS header of their own. This shows only once the sample has been
    // read behind the configuration, which is then cut off by moving the start of the output.
    if (output.output_type == ISO_AUDIO_AAC && status == ISODEMUX_OK &&
        adtsHeaderLength({output.data + configLength, size}) != 0) {
        output.data += configLength;
        output.dataLen -= configLength;
    }
    if (output.output_type == ISO_PRIVT)
        output.privateLen = ByteReader({output.data, output.dataLen}).half();
    return status;
}

/** The earliest sample; video only when a frame goes on, or after a locate. */
i32 get_need_num_and_time(ISODEMUX_CTX &ctx, bool isVideoOnly)
{
    // Asks each stream for the time of its next sample and returns the kind with the smallest, or
    // -1 if no stream has one left. At equal times the lower kind wins, so video comes first.
    ISODEMUX_FILM &film = ctx.film;
    i32 best = -1;
    for (u32 kind = isoVideo; kind < (isVideoOnly ? isoAudio : isoKindCount); kind++) {
        ISODEMUX_STREAM &stream = film.streams[kind];
        if (stream.track < 0 || film.tracks[stream.track].handler == 0 ||
            get_timestamp_by_num(ctx, stream.next, stream.track, &stream.timeMs,
                                 &film.isZeroDuration) != ISODEMUX_OK)
            continue;
        if (best < 0 || stream.timeMs < film.streams[best].timeMs)
            best = static_cast<i32>(kind);
    }
    return best;
}

} // namespace

// Overwrites each length with the number 1, which is the start code. Run it once per buffer: a
// second pass would take the start codes for lengths of 1. If a length is too large, the units
// before it have been changed already.
u32 modify_nalu_len_to_start_code(u8 *units, u32 length)
{
    if (!units)
        return ISODEMUX_ERR_PARAM;
    if (length < unitHeadSize)
        return ISODEMUX_ERR_NALU;
    while (length >= unitHeadSize) {
        const u32 unit = ByteReader({units, unitLengthSize}).word();
        if (unit > length - unitLengthSize)
            return ISODEMUX_ERR_NALU;
        if (unit == 0)
            break;
        ByteWriter(units).word(1);
        units += unitLengthSize + unit;
        length -= unitLengthSize + unit;
    }
    return ISODEMUX_OK;
}

// The counterpart of read_one_frame for a sample that has been gathered whole in ctx.frame. It
// adjusts the start and length of the output instead of copying the sample, and writes a
// configuration into the room before ctx.frame.
u32 restore_frame_data(ISODEMUX_CTX &ctx, u32 index, u32 sample, u32 size)
{
    const ISODEMUX_TRACK &track = ctx.film.tracks[index];
    ISODEMUX_OUTPUT &output = ctx.film.output;
    output.data = ctx.frame;
    output.dataLen = size;
    switch (output.output_type) {
    case ISO_VIDEO_H264:
    case ISO_VIDEO_H265:
        return restoreVideo(ctx, track, sample, size);
    case ISO_AUDIO_AAC:
        if (adtsHeaderLength({output.data, size}) != 0)
            return ISODEMUX_OK;
        output.data -= track.configLength;
        output.dataLen += track.configLength;
        memcpy(output.data, track.config, track.configLength);
        return ISODEMUX_OK;
    case ISO_AUDIO_G711A:
    case ISO_AUDIO_G711U:
    case ISO_AUDIO_MP3:
        return ISODEMUX_OK;
    case ISO_TEXT: // behind its length
        output.data += 2;
        output.dataLen -= std::min(size, 2U);
        return ISODEMUX_OK;
    case ISO_PRIVT:
        output.privateLen = ByteReader({output.data, size}).half();
        return ISODEMUX_OK;
    // Codecs without a case, ISO_VIDEO_MPG4 among them, give no data at all.
    default:
        output.dataLen = 0;
        return ISODEMUX_ERR_UNSUPPORT;
    }
}

u32 get_frame_from_file(ISODEMUX_CTX &ctx, const ISODEMUX_PROCESS_PARAM &param)
{
    ISODEMUX_FILM &film = ctx.film;
    // Where the streams stood before locating or reading anything, to return to if the buffer
    // turns out too small.
    ISODEMUX_STREAM before[isoKindCount];
    std::ranges::copy(film.streams, before);
    film.output.data = ctx.frame;
    film.output.dataLen = 0;
    const bool isLocated = param.locateMode != ISODEMUX_LOCATE_NONE;
    u32 status = isLocated ? locate(ctx, param) : u32{ISODEMUX_OK};

    // Pictures without duration belong to the one behind them.
    bool isContinued = false;
    while (status == ISODEMUX_OK) {
        film.isZeroDuration = 0;
        // After a locate only video is asked, so the first frame is the picture looked for and not
        // some earlier sound.
        const i32 kind = get_need_num_and_time(ctx, isLocated || isContinued);
        if (kind < 0)
            return isContinued ? ISODEMUX_OK : ISODEMUX_END;
        ISODEMUX_STREAM &stream = film.streams[kind];
        // Counted on before reading, so a sample that can't be read is passed over and not tried
        // again by the next call.
        const u32 sample = stream.next++;
        // A frame made of several pictures keeps the time of its first.
        if (!isContinued)
            film.output.time_stamp = stream.timeMs;

        u64 offset = 0;
        u32 size = 0;
        status = get_frame_info(ctx, sample, stream.track, &offset, &size);
        if (status == ISODEMUX_OK)
            status = get_sample_description(ctx, static_cast<u32>(stream.track), size);
        if (status == ISODEMUX_OK)
            status = read_one_frame(ctx, static_cast<u32>(stream.track), sample, offset, size);
        // The flag tells of the next picture even if another kind was chosen, so the kind has to
        // be checked as well.
        isContinued = kind == isoVideo && film.isZeroDuration;
        if (!isContinued)
            break;
    }
    // The same frame comes again, for a larger buffer.
    if (status == ISODEMUX_ERR_BUF_OVER)
        std::ranges::copy(before, film.streams);
    return status;
}

} // namespace dsp
