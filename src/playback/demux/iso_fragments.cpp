// Reads MP4 films whose samples come in fragments, each with an index of its own (`moof`). The data
// of a whole fragment is gathered behind its index, since tracks lie in it one after the other.
#include <algorithm>
#include <utility>

#include "playback/demux/iso_context.h"

namespace dsp {
namespace {

constexpr u32 boxHeader = 8;

enum RunFlags : u32 {
    runHasOffset = 1,
    runHasFirstFlags = 4,
    runHasDuration = 0x100,
    runHasSize = 0x200,
    runHasFlags = 0x400,
    runHasComposition = 0x800,
};

enum HeaderFlags : u32 {
    headerHasOffset = 1,
    headerHasDescription = 2,
    headerHasDuration = 8,
    headerHasSize = 0x10,
};

struct Sample {
    u32 duration;
    u32 size;
    i32 composition; // how much later than it is decoded it is shown
};

Sample takeSample(ISODEMUX_TRACK &track)
{
    auto &run = track.run;
    Sample sample = {run.defaultDuration, run.defaultSize, 0};
    if (run.flags & runHasDuration)
        sample.duration = run.entries.word();
    if (run.flags & runHasSize)
        sample.size = run.entries.word();
    if (run.flags & runHasFlags)
        run.entries.skip(4);
    if (run.flags & runHasComposition)
        sample.composition = static_cast<i32>(run.entries.word());
    run.remaining--;
    return sample;
}

ISODEMUX_TRACK &current(ISODEMUX_CTX &ctx)
{
    return ctx.film.tracks[ctx.film.fragment.track];
}

/** The time of a track's next sample, in units of the track. */
void setElapsed(ISODEMUX_STREAM &stream, const ISODEMUX_TRACK &track, u64 elapsed)
{
    stream.elapsed = elapsed;
    stream.timeMs = static_cast<u32>(toMs(elapsed, track.timescale));
}

/** Enters a run of samples. */
u32 read_trun_box(ISODEMUX_CTX &ctx, IsoBox box)
{
    auto &run = current(ctx).run;
    ByteReader in(box.payload());
    run.flags = in.word() & 0xFFFFFF;
    run.remaining = in.word();
    if (!(run.flags & runHasSize) && run.defaultSize == 0)
        run.remaining = 0; // nothing to hand out
    if (run.flags & runHasOffset)
        in.skip(4);
    if (run.flags & runHasFirstFlags)
        in.skip(4);
    u32 entrySize = 0;
    for (u32 flag : {runHasDuration, runHasSize, runHasFlags, runHasComposition})
        entrySize += run.flags & flag ? 4 : 0;
    run.entries = in;
    run.later = box.region.subspan(box.size);
    const u64 size = run.flags & runHasSize ? 0 : u64{run.remaining} * run.defaultSize;
    if (in.isWhole() && u64{run.remaining} * entrySize <= in.rest().size() && size <= isoBufferSize)
        return ISODEMUX_OK;
    run.remaining = 0;
    return ISODEMUX_ERR_FORMAT;
}

/** Adds up the data of a run. */
u32 countRun(ISODEMUX_CTX &ctx, IsoBox box)
{
    const u32 status = read_trun_box(ctx, box);
    ISODEMUX_TRACK &track = current(ctx);
    u64 &total = ctx.film.fragment.total;
    if (track.run.flags & runHasSize)
        while (track.run.remaining != 0)
            total += takeSample(track).size;
    else
        total += u64{track.run.remaining} * track.run.defaultSize;
    return status;
}

u32 read_tfhd_box(ISODEMUX_CTX &ctx, IsoBox box)
{
    ISODEMUX_FILM &film = ctx.film;
    ByteReader in(box.payload());
    const u32 flags = in.word();
    const u32 index = findTrack(film, in.word());
    if (!in.isWhole() || index == isoTrackMax)
        return ISODEMUX_ERR_FORMAT;
    film.fragment.track = index;
    auto &run = film.tracks[index].run;
    run = {};
    run.dataStart = film.fragment.total;
    if (flags & headerHasOffset)
        in.skip(8);
    if (flags & headerHasDescription)
        in.skip(4);
    run.defaultDuration = flags & headerHasDuration ? in.word() : film.defaults[index].duration;
    run.defaultSize = flags & headerHasSize ? in.word() : film.defaults[index].size;
    return ISODEMUX_OK;
}

/**
 * When the first sample of the fragment is decoded: durations alone can lead astray. Live streams
 * count from 1970: for them the film's clock begins with their first fragment, or a little before,
 * since its other track can be earlier.
 */
u32 read_tfdt_box(ISODEMUX_CTX &ctx, IsoBox box)
{
    constexpr i64 dayMs = 24 * 60 * 60 * 1000;
    constexpr i64 marginMs = 1000;
    ISODEMUX_FILM &film = ctx.film;
    const ISODEMUX_TRACK &track = current(ctx);
    ByteReader in(box.payload());
    const bool isLong = in.byte() == 1;
    in.skip(3);
    u64 start = in.word();
    if (isLong)
        start = start << 32 | in.word();
    if (!in.isWhole() || track.handler == 0 || track.timescale == 0)
        return ISODEMUX_OK;
    setElapsed(film.streams[kindOf(track.handler)], track, start);
    const i64 startMs = static_cast<i64>(track.startMs + toMs(start, track.timescale));
    if (!std::exchange(film.hasClock, 1) && startMs > dayMs)
        film.clockStart = static_cast<u64>(startMs - marginMs);
    return ISODEMUX_OK;
}

u32 read_traf_box(ISODEMUX_CTX &ctx, IsoBox box)
{
    static constexpr IsoBoxReader readers[] = {{codecTag("tfhd"), read_tfhd_box},
                                               {codecTag("tfdt"), read_tfdt_box},
                                               {codecTag("trun"), countRun}};
    const u32 status = walkBoxes(ctx, box.payload(), readers);
    auto &run = current(ctx).run;
    run.remaining = 0;
    run.later = box.payload();
    return status;
}

u32 read_moof_box(ISODEMUX_CTX &ctx)
{
    static constexpr IsoBoxReader readers[] = {{codecTag("traf"), read_traf_box}};
    return walkBoxes(ctx, {ctx.index + boxHeader, ctx.film.fragment.indexSize - boxHeader},
                     readers);
}

void after_parse_frag(ISODEMUX_FILM &film)
{
    film.fragment = {};
    film.copied = 0;
    for (ISODEMUX_TRACK &track : film.tracks)
        track.run = {};
}

/** Finds a fragment, reads its index and enters its data. */
u32 parse_frag_index(ISODEMUX_CTX &ctx)
{
    auto &fragment = ctx.film.fragment;
    if (!fragment.isFound) {
        const u32 status = find_key_box(ctx, codecTag("moof"));
        if (status != ISODEMUX_OK)
            return status;
        fragment.isFound = 1;
        fragment.indexSize = ctx.film.boxSize;
    }
    if (!fragment.isCopied) {
        u32 status = get_index_data(ctx);
        if (status == ISODEMUX_OK)
            status = read_moof_box(ctx);
        if (status == ISODEMUX_OK && fragment.total > isoBufferSize - fragment.indexSize) {
            tellTooLarge(ctx.film, "a fragment", fragment.total);
            status = ISODEMUX_ERR_UNSUPPORT;
        }
        if (status != ISODEMUX_OK)
            return status;
        fragment.isCopied = 1;
    }
    u64 length = 0;
    const u32 status = enterMedia(ctx, length);
    if (status != ISODEMUX_OK)
        return status;
    fragment.isParsed = 1;
    return fragment.total > length ? ISODEMUX_ERR_FORMAT : ISODEMUX_OK;
}

/** The next run of a track that has samples. */
bool hasSamples(ISODEMUX_CTX &ctx)
{
    static constexpr IsoBoxReader readers[] = {
        {codecTag("trun"), [](ISODEMUX_CTX &ctx, IsoBox box) {
             const u32 status = read_trun_box(ctx, box);
             return status == ISODEMUX_OK && current(ctx).run.remaining == 0 ? u32{ISODEMUX_OK}
                                                                             : u32{ISODEMUX_END};
         }}};
    auto &run = current(ctx).run;
    if (run.remaining == 0)
        walkBoxes(ctx, std::exchange(run.later, {}), readers);
    return run.remaining != 0;
}

/** Sound comes when the pictures are ahead of it. */
u32 get_next_track_num(const ISODEMUX_FILM &film)
{
    const ISODEMUX_STREAM &video = film.streams[isoVideo];
    const ISODEMUX_STREAM &audio = film.streams[isoAudio];
    const bool isAudio = audio.track >= 0 && (video.track < 0 || video.timeMs > audio.timeMs);
    return static_cast<u32>(std::max(isAudio ? audio.track : video.track, 0));
}

/** Copies a sample to the frame buffer and makes it a frame. */
u32 get_frame_data(ISODEMUX_CTX &ctx, u32 track, u64 start, u32 size)
{
    const auto &fragment = ctx.film.fragment;
    if (start + size > fragment.total)
        return ISODEMUX_ERR_FORMAT;
    u32 status = checkFrameSize(ctx.film, size);
    if (status == ISODEMUX_OK)
        status = get_sample_description(ctx, track, size);
    if (status != ISODEMUX_OK)
        return status;
    memcpy(ctx.frame, ctx.index + fragment.indexSize + start, size);
    return restore_frame_data(ctx, track, 0, size);
}

/**
 * The next frame. Samples that make none are left out, and the end of the fragment tells why. After
 * many in a row the caller has its turn, without a frame.
 */
u32 get_frame_param(ISODEMUX_CTX &ctx)
{
    constexpr u32 mostLeftOut = 100;
    ISODEMUX_FILM &film = ctx.film;
    u32 leftOut = 0;
    for (u32 finished = 0; finished < isoTrackMax;) {
        const u32 index = film.fragment.track;
        ISODEMUX_TRACK &track = film.tracks[index];
        if (track.handler == 0 || track.timescale == 0 || !hasSamples(ctx)) {
            finished++;
            film.fragment.track = (index + 1) % isoTrackMax;
            continue;
        }
        finished = 0;
        const Sample sample = takeSample(track);
        const u64 start = track.run.dataStart;
        track.run.dataStart += sample.size;
        ISODEMUX_STREAM &stream = film.streams[kindOf(track.handler)];
        film.output.time_stamp = stream.timeMs;
        film.output.decodeTime = static_cast<u32>(track.startMs + stream.timeMs - film.clockStart);
        film.output.isHidden = isOverBeforeFilm(
            track, stream.elapsed + static_cast<u64>(i64{sample.composition}), sample.duration);
        setElapsed(stream, track, stream.elapsed + sample.duration);
        film.fragment.track = get_next_track_num(film);

        const u32 status = get_frame_data(ctx, index, start, sample.size);
        if (status != ISODEMUX_OK) {
            film.fragment.failure = status;
            film.output.dataLen = 0;
        } else if (film.output.dataLen != 0) {
            film.fragment.failure = ISODEMUX_OK;
            return ISODEMUX_OK;
        }
        if (++leftOut == mostLeftOut)
            return ISODEMUX_OK;
    }
    return film.fragment.failure != ISODEMUX_OK ? film.fragment.failure : u32{ISODEMUX_FRAG_END};
}

/** Begins with the next fragment; one that cannot be read is passed over. */
u32 findFragment(ISODEMUX_CTX &ctx)
{
    const u32 status = parse_frag_index(ctx);
    if (status != ISODEMUX_OK && status != ISODEMUX_NEED_DATA && status != isoFilmBegins)
        after_parse_frag(ctx.film);
    return status;
}

} // namespace

void beginFragments(ISODEMUX_FILM &film)
{
    film.isPlain = 0;
    for (ISODEMUX_TRACK &track : film.tracks) {
        if (track.handler != 0 && track.timescale != 0)
            setElapsed(film.streams[kindOf(track.handler)], track, listedTime(track));
        track.stss = {}; // the memory of the index is that of the fragments, too
    }
}

u32 get_one_frame(ISODEMUX_CTX &ctx)
{
    auto &fragment = ctx.film.fragment;
    u32 status = fragment.isParsed ? u32{ISODEMUX_OK} : findFragment(ctx);
    if (status == ISODEMUX_OK)
        status = gather(ctx, ctx.index + fragment.indexSize, fragment.gathered,
                        static_cast<u32>(fragment.total));
    if (status != ISODEMUX_OK)
        return status;
    const u32 ended = get_frame_param(ctx);
    if (ended == ISODEMUX_OK)
        return ended;
    // The next fragment is begun at once, so that a caller sees that its bytes are being read.
    after_parse_frag(ctx.film);
    status = findFragment(ctx);
    return status == ISODEMUX_ERR_FORMAT ? status : ended;
}

} // namespace dsp
