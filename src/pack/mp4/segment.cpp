/*
 * Ends the segments of a fragmented film and writes their heads: an optional type and index, a
 * moof listing each track's samples, and the mdat box. beginSegmentFrame runs before a video frame
 * is added and may end the open segment through build_dash_index; fill_dash_trun_box then enters
 * the sample and settles the duration of the one before it. build_dash_index fills in the last
 * durations, measures the moof, writes the head, passes it to on_segment and only then empties the
 * fragments, keeping each track's end in nextTime.
 */
#include "pack/mp4/segment.h"

#include <numeric>

#include "pack/mp4/index.h"

namespace dsp {
namespace {

using Sample = Mp4Fragment::Sample;

constexpr u32 defaultBaseIsMoof = 0x00020000;
constexpr u32 trunFields = 0x00000305; // data offset, first flags, durations and sizes

/** The duration of a sample behind which nothing is known. */
u32 usualDuration(const Mp4Track &track)
{
    return track.codec->kind == MP4_VIDEO ? 40 : 1024;
}

u32 durationUntil(const Mp4Track &track, const Sample &sample, u32 time)
{
    const bool isOddRate = track.timescale == 44100; // AAC frames are no whole milliseconds
    // A G.711 byte is one unit, so 320 bytes last 320 units whatever the stamps say. At 44100 a
    // frame counts as 1024 units, since its rounded 23 ms would give only 1014 and the sound would
    // drift.
    return track.codec->isG711 ? sample.size
           : isOddRate         ? usualDuration(track)
                               : track.units(elapsed(sample.time, time));
}

u32 sumOf(const Mp4Track &track, u32 Sample::*field)
{
    const std::vector<Sample> &samples = track.fragment.samples;
    return std::accumulate(samples.begin(), samples.end(), 0U,
                           [=](u32 sum, const Sample &sample) { return sum + sample.*field; });
}

/** When the fragment's first sample is decoded, in the track's units. */
u64 startOf(const Mp4Track &track)
{
    const Mp4Fragment &fragment = track.fragment;
    // Widened before multiplying: at 48 kHz a 32-bit product would overflow after some 89 seconds.
    // A track without samples goes on from the end of its last fragment.
    return fragment.samples.empty() ? fragment.nextTime
                                    : u64{fragment.samples[0].time} * track.timescale / 1000;
}

void build_dash_styp_box(BoxWriter &out)
{
    Box styp(out, "styp");
    out.code("msdh");
    out.word(0);
    out.code("msdh");
    out.code("msix");
    out.code("QJMI");
}

void build_dash_sidx_box(BoxWriter &out, const Mp4Segment &segment, u32 size, u32 duration)
{
    Box sidx(out, "sidx", 0);
    out.word(1);    // track
    out.word(1000); // timescale
    out.word(segment.firstShown);
    out.word(0); // nothing lies between
    out.word(1); // one reference
    out.word(size);
    out.word(duration);
    out.word(0x80000000); // begins with a key frame
}

/** Sound at 48 kHz outgrows the usual 32 bits within a day. */
void writeStartTime(BoxWriter &out, u64 start)
{
    const bool isLong = start >> 32;
    Box tfdt(out, "tfdt", 0, isLong);
    if (isLong)
        out.quad(start);
    else
        out.word(static_cast<u32>(start));
}

/** `dataOffset`: from the box's start to the samples. */
void build_dash_moof_box(BoxWriter &out, const Mp4Segment &segment, std::span<Mp4Track> tracks,
                         u32 dataOffset)
{
    Box moof(out, "moof");
    {
        Box mfhd(out, "mfhd", 0);
        out.word(segment.number);
    }
    for (const Mp4Track &track : tracks) {
        if (track.id == 0)
            continue;
        Box traf(out, "traf");
        {
            Box tfhd(out, "tfhd", defaultBaseIsMoof);
            out.word(track.id);
        }
        writeStartTime(out, startOf(track));
        Box trun(out, "trun", trunFields);
        out.word(static_cast<u32>(track.fragment.samples.size()));
        out.word(dataOffset);
        out.word(0); // flags of the first sample
        for (const Sample &sample : track.fragment.samples) {
            out.word(sample.duration);
            out.word(sample.size);
        }
        // Samples lie track by track, so the next track's begin where this one's end: from offset
        // 208, 5000 bytes of video put the sound at 5208.
        dataOffset += sumOf(track, &Sample::size);
    }
}

} // namespace

void build_dash_mvex_box(BoxWriter &out, std::span<const Mp4Track> tracks)
{
    Box mvex(out, "mvex");
    {
        Box mehd(out, "mehd", 0);
        out.word(0); // the film's duration is open
    }
    for (const Mp4Track &track : tracks) {
        if (track.id == 0)
            continue;
        Box trex(out, "trex", 0);
        out.word(track.id);
        out.word(1); // sample description
        // Only a default: each trun states the duration and size of its samples itself.
        out.word(usualDuration(track));
        out.word(0); // size
        out.word(0); // flags
    }
    for (const Mp4Track &track : tracks) {
        if (track.id == 0)
            continue;
        Box trep(out, "trep", 0);
        out.word(track.id);
    }
}

u32 beginSegmentFrame(Mp4Segment &segment, std::span<Mp4Track> tracks,
                      const MP4MUX_PROC_PARAM &call)
{
    const std::vector<Sample> &pictures = tracks[MP4_VIDEO].fragment.samples;
    if (segment.cutMode == MP4MUX_CUT_ALL_FRAMES ||
        (segment.cutMode == MP4MUX_CUT_KEY_FRAMES && call.key_frame)) {
        if (segment.hasBegun && !pictures.empty())
            if (u32 status = build_dash_index(segment, tracks, *call.segment, &call))
                return status;
        segment.hasBegun = true;
    }
    // Looks at the vector again, which build_dash_index has just emptied if it ended a segment. A
    // negative offset wraps around in u32 and so subtracts: 1000 and 40 give 960.
    if (pictures.empty())
        segment.firstShown =
            call.time_stamp + (call.cts_negative ? -call.cts_offset : call.cts_offset);
    return MP4MUX_OK;
}

void fill_dash_trun_box(Mp4Track &track, const MP4MUX_PROC_PARAM &call, u32 size)
{
    std::vector<Sample> &samples = track.fragment.samples;
    if (!samples.empty())
        samples.back().duration = durationUntil(track, samples.back(), call.time_stamp);
    // The duration stays 0 until the next sample or the segment's end settles it.
    samples.push_back({call.time_stamp, size, 0});
}

u32 build_dash_index(Mp4Segment &segment, std::span<Mp4Track> tracks, MP4MUX_SEGMENT_PARAM &param,
                     const MP4MUX_PROC_PARAM *next)
{
    if (!param.buf || !param.on_segment)
        return MP4MUX_ERR_ARGUMENT;
    param.len = 0;
    u32 dataLength = 0;
    for (Mp4Track &track : tracks) {
        if (track.fragment.samples.empty())
            continue;
        Sample &last = track.fragment.samples.back();
        // The frame behind is a video frame, so its time says nothing about how long the last
        // sound lasts; that takes the usual duration. G.711 needs no next frame, and the 0 passed
        // for its time goes unused.
        const bool isKnown = track.codec->isG711 || (next && track.codec->kind == MP4_VIDEO);
        last.duration = isKnown ? durationUntil(track, last, next ? next->time_stamp : 0)
                                : usualDuration(track);
        dataLength += sumOf(track, &Sample::size);
    }
    if (dataLength == 0)
        return MP4MUX_OK;

    BoxWriter measure;
    build_dash_moof_box(measure, segment, tracks, 0);
    // The offset has a fixed width, so the moof measured with 0 is as long as the final one. It
    // counts from the moof's start, without styp and sidx: 200 bytes of moof and 8 of mdat head
    // give 208.
    const u32 dataOffset = measure.length() + mdatHeadLength(dataLength);
    BoxWriter out(param.buf, param.size);
    if (segment.hasIndex) {
        build_dash_styp_box(out);
        build_dash_sidx_box(out, segment, dataOffset + dataLength,
                            sumOf(tracks[MP4_VIDEO], &Sample::duration));
    }
    build_dash_moof_box(out, segment, tracks, dataOffset);
    build_mdat_box(out, dataLength);
    param.len = out.length();
    if (!out.isWhole())
        return MP4MUX_ERR_SPACE;
    // After an error here or above, the samples and the number are as before, so the segment is
    // still open and can be ended by a later call.
    if (u32 status = param.on_segment(&param, param.user))
        return status;

    param.len = 0;
    for (Mp4Track &track : tracks) {
        // Must come before the clearing, as startOf reads the first sample. At 48 kHz, a start at
        // 1000 ms and three frames of 1024 give 48000 + 3072 = 51072. Tracks without samples keep
        // their value.
        track.fragment.nextTime = startOf(track) + sumOf(track, &Sample::duration);
        track.fragment.samples.clear();
    }
    segment.number++;
    return MP4MUX_OK;
}

} // namespace dsp
