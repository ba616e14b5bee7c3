/*
 * Sets up a film's tracks from the stream description and collects the tables from which an index
 * can be made. describeTrack picks the codec and the timescale, and keepParameterSet stores the
 * parameter sets of video. Each sample then passes through fill_iso_base_mp4_index, which enters
 * its size first, because the other tables take the sample's number from the count of sizes. For
 * G.711, missingFrames compares the bytes entered so far with the clock, and fillPause enters that
 * many silent frames.
 */
#include "pack/mp4/track.h"

#include <algorithm>
#include <iterator>

#include "pack/adts.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "mp4mux");

namespace dsp {
namespace {

// Tracks point into this table, which lasts as long as the program. An entry is found by kind and
// number together, so a video number asked for as sound finds nothing.
constexpr Mp4Codec codecs[] = {
    {.number = PACK_STREAM_H264,
     .kind = MP4_VIDEO,
     .sampleEntry = "avc1",
     .compressorName = "AVC Coding",
     .video = &h264Codec},
    {.number = PACK_STREAM_H265,
     .kind = MP4_VIDEO,
     .sampleEntry = "hvc1",
     .compressorName = "HEVC Coding",
     .video = &h265Codec},
    {.number = PACK_STREAM_MPEG4,
     .kind = MP4_VIDEO,
     .sampleEntry = "mp4v",
     .compressorName = "MPEG4Coding",
     .objectType = 0x20,
     .streamType = 0x11},
    {.number = PACK_STREAM_AAC,
     .kind = MP4_AUDIO,
     .sampleEntry = "mp4a",
     .objectType = 0x40,
     .streamType = 0x15},
    {.number = PACK_STREAM_MPEG1_AUDIO,
     .kind = MP4_AUDIO,
     .sampleEntry = "mp4a",
     .objectType = 0x69,
     .streamType = 0x15},
    {.number = PACK_STREAM_MPEG2_AUDIO,
     .kind = MP4_AUDIO,
     .sampleEntry = "mp4a",
     .objectType = 0x69,
     .streamType = 0x15},
    {.number = PACK_STREAM_G711A,
     .kind = MP4_AUDIO,
     .sampleEntry = "alaw",
     .isG711 = true,
     .silence = 0xD5},
    {.number = PACK_STREAM_G711U,
     .kind = MP4_AUDIO,
     .sampleEntry = "ulaw",
     .isG711 = true,
     .silence = 0xFF},
};
// Whatever their number.
constexpr Mp4Codec privateCodec = {.number = 0, .kind = MP4_PRIVATE, .sampleEntry = "rtp "};
constexpr Mp4Codec textCodec = {.number = 0, .kind = MP4_TEXT, .sampleEntry = "text"};

const Mp4Codec *findCodec(Mp4TrackKind kind, u32 number)
{
    if (kind == MP4_PRIVATE)
        return &privateCodec;
    if (kind == MP4_TEXT)
        return &textCodec;
    const Mp4Codec *codec = std::ranges::find_if(
        codecs, [&](const Mp4Codec &each) { return each.kind == kind && each.number == number; });
    return codec == std::end(codecs) ? nullptr : codec;
}

/** What a decoder of sound needs to know. */
std::vector<u8> audioConfig(u32 codec, u32 sampleRate, u32 channels)
{
    const u32 index = sampleRateIndex(sampleRate);
    auto bytes = [](auto... values) { return std::vector<u8>{static_cast<u8>(values)...}; };
    switch (codec) {
    case PACK_STREAM_AAC:
        // Five bits of object type, four of rate index and four of channels, so the index is split
        // between the bytes. Index 3 (48 kHz) with 2 channels gives 0x11 0x90.
        return bytes(0x10 | index >> 1, (index & 1) << 7 | (channels << 3 & 0x78));
    case PACK_STREAM_MPEG1_AUDIO:
        // The object type is above 30 and takes the long form, five ones and six more bits, which
        // makes three bytes. Index 3 with 2 channels gives 0xF8 0x06 0x40; for MPEG-2 the middle
        // byte is 0x26.
        return bytes(0xF8, index << 1, channels << 5);
    case PACK_STREAM_MPEG2_AUDIO:
        return bytes(0xF8, 0x20 | index << 1, channels << 5);
    default:
        return {};
    }
}

// --- The sample tables -------------------------------------------------------------------------

void addToRuns(std::vector<Mp4Samples::Run> &runs, i32 value, u32 count = 1)
{
    // Durations of 40, 40 and 33 become the runs {2, 40} and {1, 33}.
    if (runs.empty() || runs.back().value != value)
        runs.push_back({count, value});
    else
        runs.back().count += count;
}

void fill_stsz_box(Mp4Samples &samples, u32 size)
{
    samples.sizes.push_back(size);
    // A common size of 0 in stsz means that a table of sizes follows, so empty samples count as
    // uneven even when all are empty. Once set, the flag stays.
    samples.isUneven |= size == 0 || size != samples.sizes[0];
}

/** How long the sample before this one lasts is known only now. */
void fill_stts_box(Mp4Track &track, const MP4MUX_PROC_PARAM &call)
{
    constexpr u32 usualFrameMs = 40;
    Mp4Samples &samples = track.samples;
    if (samples.count() == 1) {
        samples.firstTime = samples.lastTime = call.time_stamp;
        return;
    }
    const bool isG711 = track.codec->isG711;
    // 0 also for a stamp that goes back; lastTime then stays at the latest time seen.
    const u32 passed = elapsed(samples.lastTime, call.time_stamp);
    u32 duration = 0;
    if (passed && track.timescale == 44100 && !isG711)
        duration = aacFrameSamples; // which are no whole milliseconds
    else if (passed)
        duration = track.units(passed);
    else if (track.codec->kind != MP4_PRIVATE)
        duration = !samples.times.empty() ? samples.times.back().value
                                          : track.units(isG711 ? usualFrameMs : call.duration);
    addToRuns(samples.times, duration);
    samples.duration += duration;
    samples.lastTime += passed;
}

void fill_stco_box(Mp4Samples &samples, u64 offset)
{
    samples.offsets.push_back(offset);
}

void fill_stss_box(Mp4Samples &samples, const MP4MUX_PROC_PARAM &call)
{
    if (call.key_frame)
        samples.keys.push_back(samples.count());
}

/** Begins with the first frame that is not shown when it is decoded. */
void fill_ctts_box(Mp4Track &track, const MP4MUX_PROC_PARAM &call)
{
    Mp4Samples &samples = track.samples;
    const i32 offset = track.units(call.cts_offset);
    if (samples.showings.empty() && offset == 0)
        return;
    // Samples before the first offset get a run of zeros, so that the runs cover all samples. If
    // the fifth is the first with an offset, of 80 ms, the runs are {4, 0} and {1, 80}.
    if (samples.showings.empty() && samples.count() > 1)
        addToRuns(samples.showings, 0, samples.count() - 1);
    addToRuns(samples.showings, call.cts_negative ? -offset : offset);
}

// --- Parameter sets ----------------------------------------------------------------------------

struct SetKind {
    const char *name;
    std::vector<u8> Mp4Track::*set;
    u8 UnitHeaders::*header;
    // The largest size in bytes that is accepted.
    u32 room;
};

constexpr SetKind setKinds[] = {
    {"vps", &Mp4Track::vps, &UnitHeaders::vps, 510},
    {"sps", &Mp4Track::sps, &UnitHeaders::sps, 254},
    {"pps", &Mp4Track::pps, &UnitHeaders::pps, 127},
};

} // namespace

bool isMp4Sound(u32 codec)
{
    return findCodec(MP4_AUDIO, codec) != nullptr;
}

u32 describeTrack(Mp4Track &track, Mp4TrackKind kind, const MP4MUX_STREAM_INFO &stream)
{
    // In the order of Mp4TrackKind, which indexes it.
    const u32 numbers[] = {stream.videoCodec, stream.audioCodec, stream.privateCodec,
                           stream.textCodec};
    if (numbers[kind] == 0)
        return MP4MUX_ERR_ARGUMENT;
    const Mp4Codec *codec = findCodec(kind, numbers[kind]);
    if (!codec)
        return MP4MUX_ERR_UNSUPPORTED;
    // Everything but the id starts afresh, including sample tables, fragment and parameter sets.
    // The errors above return before this and leave the track as it was.
    track = {.id = track.id, .codec = codec, .timescale = 1000};
    if (kind == MP4_VIDEO) {
        track.width = stream.width;
        track.height = stream.height;
    } else if (kind == MP4_AUDIO) {
        // One unit is then one sample of sound, on which the byte counting for G.711 relies.
        track.timescale = stream.sampleRate;
        track.channels = stream.extraAudioChannels + 1;
        track.config = audioConfig(codec->number, stream.sampleRate, track.channels);
    }
    return MP4MUX_OK;
}

u32 keepParameterSet(Mp4Track &track, std::span<const u8> unit, bool &isParameterSet)
{
    // Needs a codec with NAL units, as others have no video description, and a unit of at least
    // one byte.
    const VideoCodec &codec = *track.codec->video;
    isParameterSet = false;
    for (const SetKind &kind : setKinds) {
        const u8 header = codec.headers.*kind.header;
        // A header of 0 marks a set that the codec does not have. Types are compared, not whole
        // bytes, because the header's other bits may differ.
        if (header == 0 || codec.nal.type(unit[0]) != codec.nal.type(header))
            continue;
        if (unit.size() > kind.room) {
            LOG_ERROR("fill %s failed,len[%d]", kind.name, unit.size());
            return MP4MUX_ERR_INTERNAL;
        }
        (track.*kind.set).assign(unit.begin(), unit.end());
        isParameterSet = true;
    }
    return MP4MUX_OK;
}

u32 missingFrames(const Mp4Track &track, u32 timeStamp)
{
    constexpr u32 shortestPauseMs = 100; // less comes from unsteady clocks
    const Mp4Samples &samples = track.samples;
    // Covers a first frame of size 0 too, so the division below never meets a zero.
    if (!track.codec->isG711 || samples.bytes() == 0)
        return 0;
    // Bytes are units here, so this is how far the sound lags behind the clock. At 8000 Hz, ten
    // frames of 320 bytes make 3200; a stamp 1000 ms after the first stands for 8000, which leaves
    // 4800, more than the 800 allowed, and gives 15 frames.
    const u32 pause = elapsed(samples.bytes(), track.units(elapsed(samples.firstTime, timeStamp)));
    const u32 frame = samples.sizes[0];
    return pause <= track.units(shortestPauseMs) ? 0 : (pause + frame / 2) / frame;
}

void fillPause(Mp4Samples &samples, u32 frames, u64 offset)
{
    // Needs an earlier sample to take the size from, which any answer of missingFrames but 0
    // ensures. All the silent frames share one offset, so their bytes need to be in the film only
    // once.
    samples.sizes.insert(samples.sizes.end(), frames, samples.sizes[0]);
    samples.offsets.insert(samples.offsets.end(), frames, offset);
}

void fill_iso_base_mp4_index(Mp4Track &track, const MP4MUX_PROC_PARAM &call, u32 size, u64 offset)
{
    // Must come first: the steps below expect count() to include this sample, and key frames are
    // numbered by it from 1.
    fill_stsz_box(track.samples, size);
    fill_stts_box(track, call);
    fill_stco_box(track.samples, offset);
    if (track.codec->kind == MP4_VIDEO) {
        fill_stss_box(track.samples, call);
        fill_ctts_box(track, call);
    }
}

} // namespace dsp
