// ISO/IEC 14496-12, with the sample entries of 14496-14 and 14496-15.
#include "pack/mp4/index.h"

#include <algorithm>
#include <cstring>

#include "pack/mp4/segment.h"

namespace dsp {
namespace {

// Writes the file type, the movie index and the head of the media data of an MP4 file from the
// tables kept for each track. build_moov_box goes down the tree: the movie header, then for each
// written track its header, edits, media headers and sample tables. Nesting follows scopes, since
// a Box fills in its length when it is destroyed. isWritten, durationOf and delayOf are asked in
// several places and have to give the same answer in each, or headers, edits and tables would
// contradict each other. Nothing here changes a track, so a movie can be written twice, first just
// to measure it.
constexpr u32 movieTimescale = 1000;
// 1.0 in 16.16 fixed point.
constexpr u32 normalRate = 0x00010000;
// 1.0 in 8.8 fixed point, followed by two reserved bytes.
constexpr u32 fullVolume = 0x01000000;

/** What differs between the kinds of tracks; the index is the Mp4TrackKind. */
struct KindBoxes {
    const char (&handler)[5];
    const char (&dataReference)[5];
    bool isOptional; // left out as long as it does not last
};
constexpr KindBoxes kindBoxes[] = {{"vide", "url ", false},
                                   {"soun", "url ", true},
                                   {"hint", "alis", true},
                                   {"text", "alis", true}};

// --- Times -------------------------------------------------------------------------------------

u64 toMovieTime(u64 units, const Mp4Track &track)
{
    // Multiplies in 64 bits and rounds down: 180045 units at 90000 give 2000. Zero units return
    // before the division.
    return units == 0 ? 0 : units * movieTimescale / track.timescale;
}

bool hasLastDuration(const Mp4Track &track, const Mp4Movie &movie)
{
    // The times are distances between samples, one fewer than there are samples, so the last
    // sample borrows the newest distance once the movie is complete. G.711 is counted in bytes and
    // needs no such addition.
    return movie.isComplete && !track.codec->isG711 && !track.samples.times.empty();
}

u32 durationOf(const Mp4Track &track, const Mp4Movie &movie)
{
    const Mp4Samples &samples = track.samples;
    // Three samples that lie 3600 apart last 7200, and 10800 in a complete movie.
    return samples.duration + (hasLastDuration(track, movie) ? samples.times.back().value : 0);
}

bool isWritten(const Mp4Track &track, const Mp4Movie &movie)
{
    // The id is asked first, because a track that was not set up has no codec to look at. A
    // fragmented movie lists its tracks without regard to their duration, so optional ones are
    // written there, too.
    return track.id != 0 && (movie.isFragmented || !kindBoxes[track.codec->kind].isOptional ||
                             durationOf(track, movie) > 0);
}

/** How long after the beginning of picture or sound the track sets in, in movie time. */
u32 delayOf(const Mp4Track &track, const Mp4Movie &movie)
{
    u32 delay = 0;
    // The tracks are ordered by kind, so this takes those in front of MP4_PRIVATE. A track without
    // samples has no first time; it neither delays others nor is delayed.
    for (const Mp4Track &other : movie.tracks.first(MP4_PRIVATE))
        if (isWritten(other, movie) && other.samples.count() && track.samples.count())
            delay = std::max(delay, elapsed(other.samples.firstTime, track.samples.firstTime));
    return delay;
}

// --- Sample entries ----------------------------------------------------------------------------

void writeSet(BoxWriter &out, const std::vector<u8> &set)
{
    out.half(static_cast<u32>(set.size()));
    out.copy(set);
}

void writeAvcConfig(BoxWriter &out, const Mp4Track &track)
{
    Box avcC(out, "avcC");
    out.byte(1);
    // The first byte is the unit's own header, so the three fields begin at the second. A shorter
    // set leaves them 0.
    if (track.sps.size() >= 4)
        out.copy({track.sps.data() + 1, 3}); // profile, compatibility, level
    else
        out.zeros(3);
    out.byte(3); // lengths have four bytes
    out.byte(!track.sps.empty());
    writeSet(out, track.sps);
    out.byte(!track.pps.empty());
    writeSet(out, track.pps);
}

void writeHevcConfig(BoxWriter &out, const Mp4Track &track)
{
    // Main profile, level 3.1, 8 bits, 4:2:0; lengths have four bytes, and there are three arrays.
    constexpr u8 fixedFields[] = {1,    1,    0,    0,    0,    0x60, 0x90, 0, 0, 0,    0, 0,
                                  0x5D, 0xF0, 0x00, 0xFC, 0xFD, 0xF8, 0xF8, 0, 0, 0x0F, 3};
    Box hvcC(out, "hvcC");
    out.copy(fixedFields);
    u32 type = 0xA0; // complete, unit type 32
    // The order matters: type runs through 32, 33 and 34, the unit types of these three sets.
    for (const std::vector<u8> *set : {&track.vps, &track.sps, &track.pps}) {
        out.byte(type++);
        out.half(!set->empty());
        writeSet(out, *set);
    }
}

/** The MPEG-4 description of a codec. */
void writeEsds(BoxWriter &out, const Mp4Track &track)
{
    const Mp4Codec &codec = *track.codec;
    const u32 configLength = static_cast<u32>(track.config.size());
    // Each byte has seven bits of a length; the first bit says that another byte follows. The
    // outermost descriptor is 23 bytes longer than the configuration.
    constexpr u32 shortConfig = 127 - 23;
    // With a configuration of 104 bytes the outermost length is 3 + 2 + 119 + 2 + 1 = 127, which
    // still fits seven bits. Audio takes the long form at any size.
    const bool hasLongLengths = codec.kind == MP4_AUDIO || configLength > shortConfig;
    const u32 headLength = hasLongLengths ? 5 : 2;
    auto descriptor = [&](u32 tag, u32 length) {
        out.byte(tag);
        // In the long form a length of 300 becomes 80 80 82 2C in hexadecimal: two empty groups,
        // then 2 and 44.
        if (hasLongLengths)
            for (u32 shift : {21, 14, 7})
                out.byte(0x80 | (length >> shift & 0x7F));
        out.byte(length & 0x7F);
    };
    // Unlike a box, a descriptor does not get its length filled in afterwards, so the inner one is
    // reckoned first: 13 bytes of fixed fields, then the configuration with its own head.
    const u32 decoderLength = 13 + headLength + configLength;

    Box esds(out, "esds", 0);
    descriptor(3, 3 + headLength + decoderLength + headLength + 1); // elementary stream
    out.half(0);
    out.byte(0x1F); // priority
    descriptor(4, decoderLength);
    out.byte(codec.objectType);
    out.byte(codec.streamType);
    out.zeros(3);
    out.word(0x00800000); // highest bit rate
    out.word(0);
    descriptor(5, configLength);
    out.copy(track.config);
    descriptor(6, 1); // synchronisation
    out.byte(2);
}

void writeVisualEntry(BoxWriter &out, const Mp4Track &track)
{
    constexpr u32 nameLength = 32;
    const char *name = track.codec->compressorName;
    Box entry(out, track.codec->sampleEntry);
    // Six reserved bytes; the index of the data reference is the second half of the next word.
    out.word(0);
    out.word(1); // data reference
    out.zeros(16);
    out.half(track.width);
    out.half(track.height);
    out.word(0x00480000); // 72 dpi
    out.word(0x00480000);
    out.word(0);
    out.half(1); // frame in a sample
    // The name's field has 32 bytes including this length, so a name may have 31 characters at
    // most.
    out.byte(strlen(name));
    out.copy({reinterpret_cast<const u8 *>(name), strlen(name)});
    out.zeros(nameLength - 1 - strlen(name));
    out.half(24); // bits of a pixel
    out.half(0xFFFF);
    // H.264 and H.265 have configuration records of their own. Other codecs need an objectType for
    // their description; without one the entry ends here.
    if (track.codec->video == &h264Codec)
        writeAvcConfig(out, track);
    else if (track.codec->video == &h265Codec)
        writeHevcConfig(out, track);
    else if (track.codec->objectType)
        writeEsds(out, track);
}

void writeAudioEntry(BoxWriter &out, const Mp4Track &track)
{
    Box entry(out, track.codec->sampleEntry);
    out.word(0);
    out.word(1); // data reference
    out.zeros(8);
    out.half(track.channels);
    out.half(16); // bits
    out.word(0);
    // 16.16 fixed point: 8000 becomes 0x1F400000. A rate above 65535 does not fit.
    out.word(track.timescale << 16);
    if (track.codec->objectType)
        writeEsds(out, track);
}

// --- The sample tables -------------------------------------------------------------------------

void writeTimes(BoxWriter &out, const Mp4Track &track, const Mp4Movie &movie)
{
    const Mp4Samples &samples = track.samples;
    Box stts(out, "stts", 0);
    // Each byte of G.711 is a sample that lasts one unit, so three frames of 160 bytes make one
    // entry: 480 samples of length 1.
    if (track.codec->isG711) {
        out.word(samples.count() > 0);
        if (samples.count() > 0) {
            out.word(samples.bytes());
            out.word(1);
        }
        return;
    }
    out.word(samples.times.size());
    for (const Mp4Samples::Run &run : samples.times) {
        const bool isLast = &run == &samples.times.back();
        // The last sample joins the newest run: two distances of 3600 become three samples of
        // 3600.
        out.word(run.count + (isLast && hasLastDuration(track, movie)));
        out.word(run.value);
    }
}

void writeSampleTable(BoxWriter &out, const Mp4Track &track, const Mp4Movie &movie)
{
    const Mp4Samples &samples = track.samples;
    // Without samples there is no sizes[0] to read, so an empty G.711 track takes the general way.
    const bool isG711 = track.codec->isG711 && samples.count() > 0;
    Box stbl(out, "stbl");
    writeTimes(out, track, movie);
    {
        Box stsc(out, "stsc", 0);
        // One entry serves all chunks, because each frame is a chunk of its own. It holds one
        // sample, or for G.711 as many as the frame has bytes, which is why those frames must all
        // have one size. A fragmented movie has no entry here.
        out.word(!movie.isFragmented);
        if (!movie.isFragmented) {
            out.word(1);
            out.word(isG711 ? samples.sizes[0] : 1);
            out.word(1);
        }
    }
    {
        Box stsd(out, "stsd", 0);
        out.word(1);
        // Private and text tracks take the visual entry, too.
        if (track.codec->kind == MP4_AUDIO)
            writeAudioEntry(out, track);
        else
            writeVisualEntry(out, track);
    }
    {
        Box stsz(out, "stsz", 0);
        // A common size stands in the head, and a list follows only when sizes differ. An empty
        // track counts as listed, which keeps sizes[0] from being read.
        const bool isListed = samples.isUneven || samples.count() == 0;
        out.word(isG711 ? 1 : isListed ? 0 : samples.sizes[0]);
        out.word(isG711 ? samples.bytes() : samples.count());
        if (isListed)
            for (u32 size : samples.sizes)
                out.word(size);
    }
    {
        Box co64(out, "co64", 0);
        out.word(samples.count());
        // Offsets are relative until dataStart is added here. There is one for each frame,
        // matching the chunks that stsc describes.
        for (u64 offset : samples.offsets)
            out.quad(movie.dataStart + offset);
    }
    if (track.codec->kind == MP4_VIDEO) {
        Box stss(out, "stss", 0);
        out.word(samples.keys.size());
        for (u32 number : samples.keys)
            out.word(number);
    }
    if (!samples.showings.empty()) {
        // Version 0 takes the values as unsigned, so a single negative one makes the whole table
        // version 1.
        const bool hasNegative = std::ranges::any_of(
            samples.showings, [](const Mp4Samples::Run &run) { return run.value < 0; });
        Box ctts(out, "ctts", 0, hasNegative);
        out.word(samples.showings.size());
        for (const Mp4Samples::Run &run : samples.showings) {
            out.word(run.count);
            out.word(run.value);
        }
    }
}

// --- A track -----------------------------------------------------------------------------------

void writeMatrix(BoxWriter &out)
{
    // The identity matrix. Its last value is 1.0 in 2.30 fixed point, the other ones are 16.16.
    for (u32 value : {0x00010000, 0, 0, 0, 0x00010000, 0, 0, 0, 0x40000000})
        out.word(value);
}

void writeTrackHeader(BoxWriter &out, const Mp4Track &track, const Mp4Movie &movie)
{
    const u32 duration = durationOf(track, movie);
    // The duration is cut to whole seconds before it becomes movie time: 225000 units at 90000
    // give 2 and add 2000 to the header's duration.
    const u32 seconds = duration ? duration / track.timescale : 0;
    Box tkhd(out, "tkhd", 7); // enabled, in film and preview
    out.word(0);              // created
    out.word(0);              // changed
    out.word(track.id);
    out.word(0);
    out.word(delayOf(track, movie) + seconds * movieTimescale);
    out.zeros(12);
    out.word(track.codec->kind == MP4_AUDIO ? fullVolume : 0);
    writeMatrix(out);
    out.word(track.width << 16);
    out.word(track.height << 16);
}

/** Lets a track that begins later wait, so that sound and picture stay together. */
void writeEdits(BoxWriter &out, const Mp4Track &track, const Mp4Movie &movie)
{
    const u32 delay = delayOf(track, movie);
    if (delay == 0)
        return;
    // For G.711 the bytes are the units of time, as in writeTimes.
    const u32 length = track.codec->isG711 ? track.samples.bytes() : durationOf(track, movie);
    Box edts(out, "edts");
    Box elst(out, "elst", 0);
    // The first entry is an empty stretch as long as the delay; the second plays the media from
    // its beginning.
    out.word(2);
    out.word(delay);
    out.word(-1); // nothing is played
    out.word(normalRate);
    out.word(static_cast<u32>(toMovieTime(length, track)) + 1); // cuts nothing off
    out.word(0);
    out.word(normalRate);
}

void writeMediaHeaders(BoxWriter &out, const Mp4Track &track, const Mp4Movie &movie)
{
    {
        // The braces close mdhd before hdlr begins; otherwise hdlr would lie inside it. The
        // duration here is in the track's own units, unlike that in tkhd.
        Box mdhd(out, "mdhd", 0);
        out.word(0); // created
        out.word(0); // changed
        out.word(track.timescale);
        out.word(durationOf(track, movie));
        out.word(0); // language
    }
    Box hdlr(out, "hdlr", 0);
    out.word(0);
    out.code(kindBoxes[track.codec->kind].handler);
    out.zeros(24);
}

void writeMediaInformation(BoxWriter &out, const Mp4Track &track, const Mp4Movie &movie)
{
    Box minf(out, "minf");
    // Private and text tracks go without a header of this sort.
    if (track.codec->kind == MP4_VIDEO) {
        Box vmhd(out, "vmhd", 1);
        out.zeros(8);
    } else if (track.codec->kind == MP4_AUDIO) {
        Box smhd(out, "smhd", 0);
        out.zeros(4);
    }
    {
        Box dinf(out, "dinf");
        Box dref(out, "dref", 0);
        out.word(1);
        Box reference(out, kindBoxes[track.codec->kind].dataReference, 1); // in this file
    }
    writeSampleTable(out, track, movie);
}

void writeTrack(BoxWriter &out, const Mp4Track &track, const Mp4Movie &movie)
{
    Box trak(out, "trak");
    writeTrackHeader(out, track, movie);
    writeEdits(out, track, movie);
    // Opened only after track header and edits, since all that is written from here to the end of
    // the function lies inside it.
    Box mdia(out, "mdia");
    writeMediaHeaders(out, track, movie);
    writeMediaInformation(out, track, movie);
}

// --- The movie ---------------------------------------------------------------------------------

void writeMovieHeader(BoxWriter &out, const Mp4Movie &movie)
{
    u32 duration = 0;
    u32 lastId = 0;
    for (const Mp4Track &track : movie.tracks) {
        if (!isWritten(track, movie))
            continue;
        // Ids rise along the tracks, so the last one written is the largest and lastId + 1 is free
        // for a new track.
        lastId = track.id;
        // Private and text tracks do not lengthen the film.
        if (track.codec->kind < MP4_PRIVATE)
            duration = std::max<u32>(duration, delayOf(track, movie) +
                                                   toMovieTime(durationOf(track, movie), track));
    }
    Box mvhd(out, "mvhd", 0);
    out.word(0); // created
    out.word(0); // changed
    out.word(movieTimescale);
    out.word(duration);
    out.word(normalRate);
    out.word(fullVolume);
    out.zeros(8);
    writeMatrix(out);
    out.zeros(24);
    out.word(lastId + 1);
}

} // namespace

void build_ftyp_box(BoxWriter &out)
{
    // These are 28 bytes in all, which the muxer reckons with as ftypLength.
    Box ftyp(out, "ftyp");
    out.code("mp42");
    out.word(0);
    out.code("mp42");
    out.code("isom");
    out.code("QJMI");
}

void build_moov_box(BoxWriter &out, const Mp4Movie &movie)
{
    Box moov(out, "moov");
    writeMovieHeader(out, movie);
    for (const Mp4Track &track : movie.tracks)
        if (isWritten(track, movie))
            writeTrack(out, track, movie);
    // An mvex box in the index tells players to expect fragments.
    if (movie.isFragmented)
        build_dash_mvex_box(out, movie.tracks);
}

u32 mdatHeadLength(u64 dataLength)
{
    // The 32-bit length includes the head, so up to 0xFFFFFFF7 bytes of data take the short form.
    return dataLength + 8 <= 0xFFFFFFFF ? 8 : 16;
}

void build_mdat_box(BoxWriter &out, u64 dataLength)
{
    const u32 headLength = mdatHeadLength(dataLength);
    // A length of 1 says that the real one follows the name in 64 bits.
    out.word(headLength == 8 ? dataLength + 8 : 1);
    out.code("mdat");
    if (headLength == 16)
        out.quad(dataLength + 16);
}

} // namespace dsp
