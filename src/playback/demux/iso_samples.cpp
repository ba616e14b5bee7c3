// Finds samples of an MP4 film: where they lie, when they are shown, and which of them belong to a
// place in the film. Look-ups go on from the one before.
#include <algorithm>
#include <limits>

#include "playback/demux/iso_context.h"

namespace dsp {
namespace {

/** G.711 tracks can call each byte a sample. Then a chunk counts as one. */
bool hasByteSamples(const ISODEMUX_TRACK &track)
{
    // For such a track the sample numbers in this code are chunk numbers, in the cursors and in
    // stream.next too.
    return track.handler == codecTag("soun") && track.sampleSize == 1;
}

struct Chunk {
    u32 index;
    // Counted as hasByteSamples says, so for byte samples it equals the chunk's number, while
    // samples holds the bytes in the chunk.
    u32 firstSample;
    u32 samples;
    u64 samplesBefore; // also where each byte is one
};

/** One run of `stsc`. */
struct ChunkRun {
    u32 firstChunk; // from 0
    u32 chunks;
    u32 samples; // in each chunk
    u32 units;   // the same, as samples are counted here

    // A run reaches up to the first chunk of the next one, and the last run has no end. Entries
    // that start at chunks 1 and 4 give a first run with firstChunk 0, end 3 and 3 chunks. A first
    // chunk of 0 wraps to the largest number and is refused, as are runs out of order. Runs
    // without samples are refused too, so callers can divide by units.
    bool read(const ISODEMUX_TRACK &track, u32 index)
    {
        const ISODEMUX_TABLE &table = track.stsc;
        ByteReader in = table.entry(index, 12);
        firstChunk = in.word() - 1;
        samples = in.word();
        units = hasByteSamples(track) ? 1 : samples;
        const u32 end = index + 1 < table.count ? table.entry(index + 1, 12).word() - 1
                                                : std::numeric_limits<u32>::max();
        chunks = end - firstChunk;
        return samples != 0 && firstChunk < end;
    }
};

u32 get_chunk_info(ISODEMUX_TRACK &track, u32 sample, Chunk &chunk)
{
    // Holds the run reached last: its entry, the first sample in it, and in time the number of
    // real samples before it. Asking in rising order thus passes each run once, and only a step
    // back before the run starts over.
    ISODEMUX_CURSOR &cursor = track.chunkCursor;
    if (sample < cursor.first)
        cursor = {};
    for (; cursor.entry < track.stsc.count; cursor.entry++) {
        ChunkRun run;
        if (!run.read(track, cursor.entry))
            return ISODEMUX_ERR_FORMAT;
        // With 3 chunks of 10 samples and then chunks of 4, sample 34 gives 3 in the first run,
        // which is too many. In the second run (34 - 30) / 4 is 1, so it lies in chunk 3 + 1 = 4,
        // whose first sample is 34.
        const u32 index = (sample - cursor.first) / run.units;
        if (index < run.chunks) {
            chunk = {run.firstChunk + index, cursor.first + index * run.units, run.samples,
                     cursor.time + u64{index} * run.samples};
            return ISODEMUX_OK;
        }
        cursor.first += run.chunks * run.units;
        cursor.time += u64{run.chunks} * run.samples;
    }
    return ISODEMUX_ERR_FORMAT; // and so for all samples behind it, without another search
}

u32 get_chunk_offset(const ISODEMUX_TRACK &track, u32 chunk, u64 &offset)
{
    // For tracks of byte samples this is the only limit, so it also tells get_frame_info that the
    // track has ended.
    if (chunk >= track.chunks.count)
        return ISODEMUX_END;
    ByteReader in = track.chunks.entry(chunk, track.hasLargeOffsets ? 8 : 4);
    offset = in.word();
    // Large offsets have eight bytes with the high word first.
    if (track.hasLargeOffsets)
        offset = offset << 32 | in.word();
    return ISODEMUX_OK;
}

// Doesn't check the number. get_frame_info has compared it with sampleCount before.
u32 get_sample_size(const ISODEMUX_TRACK &track, u32 sample)
{
    return track.sampleSize != 0 ? track.sampleSize : track.sizes.entry(sample, 4).word();
}

/** Moves to the run of {count, value} that holds a sample. */
bool findRun(const ISODEMUX_TABLE &table, ISODEMUX_CURSOR &cursor, u32 sample, u32 &value)
{
    // The cursor keeps the sum of the counts in first and of count times value in time, both for
    // the runs before entry. On failure it rests behind the last run with the totals, which
    // listedTime makes use of.
    if (sample < cursor.first)
        cursor = {};
    for (; cursor.entry < table.count; cursor.entry++) {
        ByteReader in = table.entry(cursor.entry, 8);
        const u32 count = in.word();
        value = in.word();
        if (sample - cursor.first < count)
            return true;
        cursor.first += count;
        cursor.time += u64{count} * value;
    }
    return false; // and so for all samples behind it, without another search
}

/** The end of a chunk's equal share of the track. */
u32 byteSampleTime(ISODEMUX_TRACK &track, u32 chunk, u32 &time)
{
    const u32 chunks = track.chunks.count;
    if (chunk >= chunks)
        return ISODEMUX_ERR_PARAM;
    const ISODEMUX_CURSOR &cursor = track.timeCursor;
    u32 delta = 0;
    if (!findRun(track.stts, track.timeCursor, chunk, delta))
        return ISODEMUX_ERR_PARAM;
    // The time up to the end of the run that holds this number, which is the whole track if the
    // table has a single run.
    const u64 total = cursor.time + u64{track.stts.entry(cursor.entry, 8).word()} * delta;
    // Counts back from the end, so that the last chunk ends exactly at the total and the remainder
    // of the division falls to the first. With 80000 ticks in 10 chunks, chunk 0 gives 80000 -
    // 8000 * 9 = 8000 ticks, or 1000 ms at the 8000 samples a second of G.711.
    time = static_cast<u32>((total - total / chunks * (chunks - chunk - 1)) * 1000 / 8000);
    return ISODEMUX_OK;
}

// --- Places in the film --------------------------------------------------------------------------

u32 proc_location_by_num(ISODEMUX_CTX &ctx, u32 sample)
{
    ISODEMUX_FILM &film = ctx.film;
    ISODEMUX_STREAM &video = film.streams[isoVideo];
    video.next = sample;
    const i32 audio = film.streams[isoAudio].track;
    if (sample == 0 && audio >= 0 && film.output.audioCodec == ISO_AUDIO_AAC)
        readSoundEntry(ctx, film.tracks[audio]);
    return get_timestamp_by_num(ctx, sample, video.track, &video.timeMs, nullptr);
}

/** Of two key frames at the same distance the earlier one. */
u32 location_nearest_key_frame(ISODEMUX_CTX &ctx, u32 target)
{
    ISODEMUX_STREAM &video = ctx.film.streams[isoVideo];
    if (video.track < 0)
        return ISODEMUX_ERR_PARAM;
    const ISODEMUX_TABLE &keys = ctx.film.tracks[video.track].stss;
    if (keys.count == 0)
        return ISODEMUX_ERR_FORMAT;
    // Until a key frame has been passed, the start of the film stands in for the one before.
    u32 before = 0;
    u32 timeBefore = 0;
    for (u32 i = 0; i < keys.count; i++) {
        const u32 sample = keys.entry(i, 4).word() - 1;
        u32 time = 0;
        const u32 status = get_timestamp_by_num(ctx, sample, video.track, &time, nullptr);
        if (status != ISODEMUX_OK)
            return status;
        if (time >= target) {
            // With key frames at 2000 and 4000 ms, a target of 3000 goes to 2000, as both are 1000
            // away, and 3100 goes to 4000. timeBefore is below the target or 0, so neither
            // difference can wrap.
            const bool isEarlier = target - timeBefore <= time - target;
            video.next = isEarlier ? before : sample;
            video.timeMs = isEarlier && i != 0 ? timeBefore : time;
            return ISODEMUX_OK;
        }
        before = sample;
        timeBefore = time;
    }
    // All key frames lie before the target, so the last one is taken.
    video.next = before;
    video.timeMs = timeBefore;
    return ISODEMUX_OK;
}

/** The first sample that starts after a time. */
u32 get_num_by_time(const ISODEMUX_TRACK &track, u32 timeMs, u32 &sample)
{
    const u64 target = u64{timeMs} * track.timescale / 1000;
    if (hasByteSamples(track)) {
        ByteReader in = track.stts.count ? track.stts.entry(0, 8) : ByteReader();
        const u64 count = in.word();
        const u64 length = count * in.word();
        if (track.timescale == 0 || length == 0 || track.chunks.count == 0)
            return ISODEMUX_ERR_PARAM;
        // The chunks share the time equally: 3000 ms at a timescale of 8000 are 24000 ticks, which
        // in 80000 ticks and 10 chunks gives chunk 3. A target at or past the end gives the number
        // behind the last chunk.
        sample = static_cast<u32>(std::min<u64>(target, length) * track.chunks.count / length);
        return ISODEMUX_OK;
    }
    u64 time = 0;
    u32 first = 0;
    for (u32 i = 0; i < track.stts.count; i++) {
        ByteReader in = track.stts.entry(i, 8);
        const u32 count = in.word();
        const u32 delta = in.word();
        // time doesn't exceed target here, so a run with a delta of 0 can't pass this test, and
        // the division below is never by zero.
        if (time + u64{count} * delta > target) {
            // With a delta of 1024 and a target of 5000 ticks, 4 whole samples fit. The result is
            // 5, which starts at 5120.
            sample = first + static_cast<u32>((target - time) / delta) + 1;
            return ISODEMUX_OK;
        }
        time += u64{count} * delta;
        first += count;
    }
    // The number behind the last sample, with which the track counts as ended, even though locate
    // ignores the status.
    sample = track.sampleCount;
    return ISODEMUX_ERR_PARAM;
}

u32 firstSampleOfChunk(const ISODEMUX_TRACK &track, u32 chunk, u32 &sample)
{
    if (track.stsc.count == 0)
        return ISODEMUX_ERR_NALU;
    sample = 0;
    for (u32 i = 0; i < track.stsc.count; i++) {
        ChunkRun run;
        if (!run.read(track, i))
            return ISODEMUX_ERR_FORMAT;
        // A chunk before the run wraps to a number too large for the test, so one comparison
        // covers both ends.
        if (chunk - run.firstChunk < run.chunks) {
            sample += (chunk - run.firstChunk) * run.units;
            return ISODEMUX_OK;
        }
        sample += run.chunks * run.units;
    }
    return ISODEMUX_ERR_FORMAT;
}

/** The first sample that ends behind a place in the film. */
u32 get_next_track_frame_num(ISODEMUX_CTX &ctx, i32 index, u64 target, u32 &next)
{
    const ISODEMUX_TRACK &track = ctx.film.tracks[index];
    u32 chunk = 0;
    for (u64 offset = 0;; chunk++) {
        // If no chunk starts behind the target, the table runs out and next stays untouched.
        if (get_chunk_offset(track, chunk, offset) != ISODEMUX_OK)
            return ISODEMUX_ERR_LOCATE;
        if (offset > target)
            break;
    }
    u32 sample = 0;
    // The target can lie inside the chunk before the one found, so the search for the sample
    // starts there and may go on into later chunks.
    u32 status = firstSampleOfChunk(track, chunk == 0 ? 0 : chunk - 1, sample);
    for (;; sample++) {
        u64 offset = 0;
        u32 size = 0;
        if (status == ISODEMUX_OK)
            status = get_frame_info(ctx, sample, index, &offset, &size);
        if (status != ISODEMUX_OK)
            return status;
        if (offset + size > target)
            break;
    }
    next = sample;
    return ISODEMUX_OK;
}

} // namespace

u32 get_frame_info(ISODEMUX_CTX &ctx, u32 sample, i32 index, u64 *offset, u32 *size)
{
    if (index < 0)
        return ISODEMUX_ERR_PARAM;
    ISODEMUX_TRACK &track = ctx.film.tracks[index];
    if (track.handler == 0)
        return ISODEMUX_ERR_UNSUPPORT;
    // For byte samples sampleCount counts bytes and not chunks, so it can't serve as the limit
    // here.
    if (!hasByteSamples(track) && sample >= track.sampleCount)
        return ISODEMUX_END;
    // Choosing the next sample asks for the same one of each track again and again, so the last
    // answer is kept.
    if (track.hasLast && track.lastSample == sample) {
        *offset = track.lastOffset;
        *size = track.lastSize;
        return ISODEMUX_OK;
    }

    Chunk chunk;
    u32 status = get_chunk_info(track, sample, chunk);
    if (status == ISODEMUX_OK)
        status = get_chunk_offset(track, chunk.index, *offset);
    if (status != ISODEMUX_OK)
        return status;
    if (hasByteSamples(track)) {
        *size = chunk.samples;
    } else {
        // The offset is that of the chunk plus the sizes of the samples before this one in it.
        // With a chunk at 1000 and sizes 100, 200 and 300, the third sample lies at 1300. If the
        // last answer lies in the same chunk and before this sample, the sum goes on from there,
        // which spares adding up the whole chunk for each sample.
        u32 from = chunk.firstSample;
        if (track.hasLast && track.lastSample >= from && track.lastSample < sample) {
            from = track.lastSample;
            *offset = track.lastOffset;
        }
        if (track.sampleSize != 0)
            *offset += u64{sample - from} * track.sampleSize;
        else
            for (; from < sample; from++)
                *offset += get_sample_size(track, from);
        *size = get_sample_size(track, sample);
    }
    // Set only after success, so a failed look-up leaves the last good answer in place.
    track.hasLast = 1;
    track.lastSample = sample;
    track.lastOffset = *offset;
    track.lastSize = *size;
    return ISODEMUX_OK;
}

u32 get_timestamp_by_num(ISODEMUX_CTX &ctx, u32 sample, i32 index, u32 *time, u32 *isZeroDuration)
{
    if (index < 0)
        return ISODEMUX_ERR_PARAM;
    ISODEMUX_TRACK &track = ctx.film.tracks[index];
    if (track.timescale == 0)
        return ISODEMUX_ERR_PARAM;
    if (track.stts.count == 0)
        return ISODEMUX_ERR_FORMAT;
    if (hasByteSamples(track))
        return byteSampleTime(track, sample, *time);
    u32 delta = 0;
    if (sample >= track.sampleCount || !findRun(track.stts, track.timeCursor, sample, delta))
        return ISODEMUX_ERR_PARAM;
    // The decoding time in ticks: that of the run's start plus the samples since then.
    i64 ticks =
        static_cast<i64>(track.timeCursor.time + u64{sample - track.timeCursor.first} * delta);
    if (kindOf(track.handler) == isoVideo) {
        u32 offset = 0;
        if (track.ctts.count != 0 && !findRun(track.ctts, track.compositionCursor, sample, offset))
            return ISODEMUX_ERR_PARAM;
        // The offset is stored unsigned but can be negative, so it is taken as signed, and a time
        // before 0 becomes 0. Sample 3 with a delta of 512 and an offset of 1024 gives 2560 ticks,
        // which is 200 ms at a timescale of 12800.
        ticks = std::max<i64>(ticks + static_cast<i32>(offset), 0);
        // A side effect of asking for the time of a picture: isHidden belongs to the last one
        // asked about.
        ctx.film.output.isHidden = isOverBeforeFilm(track, static_cast<u64>(ticks), delta);
        if (isZeroDuration)
            *isZeroDuration = delta == 0;
    }
    *time = static_cast<u32>(static_cast<u64>(ticks) * 1000 / track.timescale);
    return ISODEMUX_OK;
}

u32 decodeTimeOf(ISODEMUX_TRACK &track, u32 sample)
{
    u64 time = 0;
    u32 delta = 0;
    Chunk chunk;
    // Unlike get_timestamp_by_num, this leaves out the composition offset and adds the start of
    // the track. A sample that isn't in the tables gets the start alone.
    if (hasByteSamples(track))
        time = get_chunk_info(track, sample, chunk) == ISODEMUX_OK ? chunk.samplesBefore : 0;
    else if (findRun(track.stts, track.timeCursor, sample, delta))
        time = track.timeCursor.time + u64{sample - track.timeCursor.first} * delta;
    return static_cast<u32>(track.startMs + toMs(time, track.timescale));
}

bool isOverBeforeFilm(const ISODEMUX_TRACK &track, u64 time, u32 duration)
{
    // A slide can reach into the film. Others end where the next one begins, more or less.
    const u32 inaccuracy = track.timescale / 10;
    // Wraps if the picture begins inside the film, hence the signed test below. At a timescale of
    // 1000 with begin at 500, a picture at 300 leads by 200. With a duration of 250 it is still
    // hidden, as 250 is less than 200 + 100, while a slide of 5000 is shown.
    const u64 lead = track.begin - time;
    return static_cast<i64>(lead) > 0 && duration < lead + inaccuracy;
}

u64 listedTime(ISODEMUX_TRACK &track)
{
    u32 delta = 0;
    // Asks for the highest number so that the cursor runs through the whole table and is left with
    // the total. Later look-ups of smaller numbers start over by themselves.
    return findRun(track.stts, track.timeCursor, ~0U, delta) ? 0 : track.timeCursor.time;
}

bool is_iframe(const ISODEMUX_TRACK &track, u32 sample)
{
    // A binary search for the first entry not below the sample, so the table has to be in rising
    // order. Its numbers count from 1, hence sample + 1. An empty table gives false, which is why
    // H.264 and H.265 callers look at the count first.
    u32 low = 0;
    for (u32 high = track.stss.count; low < high;) {
        const u32 middle = low + (high - low) / 2;
        if (track.stss.entry(middle, 4).word() < sample + 1)
            low = middle + 1;
        else
            high = middle;
    }
    return low < track.stss.count && track.stss.entry(low, 4).word() == sample + 1;
}

u32 locate(ISODEMUX_CTX &ctx, const ISODEMUX_PROCESS_PARAM &param)
{
    ISODEMUX_FILM &film = ctx.film;
    ISODEMUX_STREAM &video = film.streams[isoVideo];
    u32 status = param.locateMode == ISODEMUX_LOCATE_BY_NUM
                     ? proc_location_by_num(ctx, param.locateNum)
                     : location_nearest_key_frame(ctx, param.locateTime);
    u64 offset = 0;
    u32 size = 0;
    // From a stream the other tracks are placed by where the picture lies and not by its time, as
    // reading goes on from that offset.
    if (status == ISODEMUX_OK && ctx.mode == ISODEMUX_INPUT_NET)
        status = get_frame_info(ctx, video.next, video.track, &offset, &size);
    if (status != ISODEMUX_OK)
        return status;
    for (u32 kind = isoAudio; kind < isoKindCount; kind++) {
        ISODEMUX_STREAM &stream = film.streams[kind];
        if (stream.track < 0)
            continue;
        // A track that has nothing there stays where it is.
        if (ctx.mode == ISODEMUX_INPUT_FILE)
            get_num_by_time(film.tracks[stream.track], video.timeMs, stream.next);
        else
            get_next_track_frame_num(ctx, stream.track, offset, stream.next);
    }
    return ISODEMUX_OK;
}

} // namespace dsp
