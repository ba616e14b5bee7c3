// Reads the index of an MP4 film: its boxes, tables and codec configurations. Tables are checked
// here and then used where they stand.
#include <algorithm>
#include <cctype>
#include <limits>

#include "pack/adts.h"
#include "pack/byte_writer.h"
#include "platform/log.h"
#include "playback/demux/iso_context.h"

// Turns the bytes of a `moov` box into track records and film-wide facts in the context. readIndex
// walks them twice, first for tracks, then for the defaults of fragments; nested readers fill the
// record behind the counted ones, and readTrak counts it. chooseTracks then leaves one playable
// track of a kind by clearing the handlers of the others, and summarize fills the output from
// those left. Parameter sets and sound headers wait for the first sample of a track, when
// get_sample_description has them read. The stdio wrappers turn failures into status codes, and
// findIndex uses them to locate the index in a file.
LOG_SOURCE("DSP", "demux");

namespace dsp {
namespace {

constexpr u32 boxHeader = 8;
// The order is that of IsoKind: kindOf turns a place in this list into a kind, and the two field
// lists in summarize are indexed by the same number. A new handler needs its place in all of them.
constexpr u32 handlers[isoKindCount] = {codecTag("vide"), codecTag("soun"), codecTag("text"),
                                        codecTag("hint")};

// The record being filled, one behind the counted tracks. Only readers below readTrak may use it,
// since readTrak has checked that there is room for it.
ISODEMUX_TRACK &current(ISODEMUX_CTX &ctx)
{
    return ctx.film.tracks[ctx.film.trackCount];
}

// --- Tables --------------------------------------------------------------------------------------

/** Entries behind their count. */
u32 takeEntries(ByteReader in, u32 count, u32 entrySize, ISODEMUX_TABLE &table)
{
    const std::span<const u8> entries = in.rest();
    if (!in.isWhole())
        return ISODEMUX_ERR_PARAM;
    // Multiplied in 64 bits: a count of 0x20000000 with entries of 8 bytes would wrap to 0 in 32
    // bits and pass.
    if (u64{count} * entrySize > entries.size())
        return ISODEMUX_ERR_FORMAT;
    // The table points into the index, so that memory must stay unchanged while the table is in
    // use.
    table = {count, entries.data(), static_cast<u32>(entries.size())};
    return ISODEMUX_OK;
}

// Serves the tables that differ only in their field and entry size. Version and flags are skipped,
// then come the count and the entries. The size must match the box: 8 for the pairs of `stts`, 12
// for the three words of `stsc`.
template <ISODEMUX_TABLE ISODEMUX_TRACK::*table, u32 entrySize>
u32 readTable(ISODEMUX_CTX &ctx, IsoBox box)
{
    ByteReader in(box.payload());
    in.skip(4);
    const u32 count = in.word();
    return takeEntries(in, count, entrySize, current(ctx).*table);
}

u32 readCtts(ISODEMUX_CTX &ctx, IsoBox box)
{
    // Kept for the whole film: one track with such a table is enough.
    ctx.film.hasComposition = 1;
    return readTable<&ISODEMUX_TRACK::ctts, 8>(ctx, box);
}

u32 readCo64(ISODEMUX_CTX &ctx, IsoBox box)
{
    // `stco` and `co64` fill the same field, so this flag is what tells entries of 8 bytes from
    // those of 4.
    current(ctx).hasLargeOffsets = 1;
    return readTable<&ISODEMUX_TRACK::chunks, 8>(ctx, box);
}

u32 readStsz(ISODEMUX_CTX &ctx, IsoBox box)
{
    ISODEMUX_TRACK &track = current(ctx);
    ByteReader in(box.payload());
    in.skip(4);
    track.sampleSize = in.word();
    track.sampleCount = in.word();
    // The count decides, not the presence of the box: the index of a fragmented film can have an
    // `stsz` that lists nothing.
    if (track.sampleCount != 0)
        ctx.film.isPlain = 1;
    // A size other than 0 holds for all samples of the track, and then no list follows.
    return track.sampleSize != 0 ? ISODEMUX_OK : takeEntries(in, track.sampleCount, 4, track.sizes);
}

/** What the output calls a track with such sample entries. */
struct EntryCodec {
    u32 type;
    u32 codec;
};
constexpr EntryCodec entryCodecs[] = {
    {codecTag("avc1"), ISO_VIDEO_H264},  {codecTag("hvc1"), ISO_VIDEO_H265},
    {codecTag("hev1"), ISO_VIDEO_H265},  {codecTag("mp4v"), ISO_VIDEO_MPG4},
    {codecTag("mp4a"), ISO_AUDIO_AAC},   {codecTag("alaw"), ISO_AUDIO_G711A},
    {codecTag("ulaw"), ISO_AUDIO_G711U}, {codecTag("text"), ISO_TEXT},
    {codecTag("rtp "), ISO_PRIVT},
};

const EntryCodec *findCodec(std::span<const u8> entry)
{
    // An entry begins with its own size, so its type is the second word.
    ByteReader in(entry);
    in.skip(4);
    const auto *found = std::ranges::find(entryCodecs, in.word(), &EntryCodec::type);
    return found == std::end(entryCodecs) ? nullptr : found;
}

u32 readStsd(ISODEMUX_CTX &ctx, IsoBox box)
{
    ByteReader in(box.payload());
    in.skip(4);
    // The record has room for one sample entry, so a track that switches between several is
    // refused.
    if (in.word() > 1)
        return ISODEMUX_ERR_UNSUPPORT;
    const std::span<const u8> entries = in.rest();
    const u32 size = in.word();
    if (size > isoEntryMax || size > entries.size() || size < boxHeader)
        return ISODEMUX_ERR_PARAM;

    ISODEMUX_TRACK &track = current(ctx);
    // Copied, unlike the tables: the entry is read again at the first sample, when fragments can
    // already have taken over the memory of the index.
    std::ranges::copy(entries.first(size), track.entry);
    track.entryLength = size;
    // Checked after copying, so that chooseTracks can still name the unknown entry for the log.
    return findCodec(entries) ? ISODEMUX_OK : ISODEMUX_ERR_UNSUPPORT;
}

// --- Boxes ---------------------------------------------------------------------------------------

u32 readStbl(ISODEMUX_CTX &ctx, IsoBox box)
{
    static constexpr IsoBoxReader readers[] = {
        {codecTag("stsd"), readStsd}, {codecTag("stts"), readTable<&ISODEMUX_TRACK::stts, 8>},
        {codecTag("ctts"), readCtts}, {codecTag("stsc"), readTable<&ISODEMUX_TRACK::stsc, 12>},
        {codecTag("stsz"), readStsz}, {codecTag("stco"), readTable<&ISODEMUX_TRACK::chunks, 4>},
        {codecTag("co64"), readCo64}, {codecTag("stss"), readTable<&ISODEMUX_TRACK::stss, 4>},
    };
    // With this starting status the first box must be one of those listed; strangers behind it are
    // passed over.
    return walkBoxes(ctx, box.payload(), readers, ISODEMUX_ERR_FORMAT);
}

u32 readMinf(ISODEMUX_CTX &ctx, IsoBox box)
{
    static constexpr IsoBoxReader readers[] = {{codecTag("stbl"), readStbl}};
    return walkBoxes(ctx, box.payload(), readers);
}

/** The headers of films and tracks begin alike, with two dates. Answers what stands behind them. */
u32 readBehindDates(ByteReader &in, bool isLong)
{
    // The version byte is already taken. Three bytes of flags and two dates remain: 3 + 2 * 4 =
    // 11, or 3 + 2 * 8 = 19 with long dates.
    in.skip(isLong ? 19 : 11);
    return in.word();
}

u32 readMvhd(ISODEMUX_CTX &ctx, IsoBox box)
{
    ByteReader in(box.payload());
    const bool isLong = in.byte() == 1;
    ctx.film.timescale = readBehindDates(in, isLong);
    return ISODEMUX_OK;
}

u32 readTkhd(ISODEMUX_CTX &ctx, IsoBox box)
{
    ByteReader in(box.payload());
    const bool isLong = in.byte() == 1;
    current(ctx).number = readBehindDates(in, isLong);
    return ISODEMUX_OK;
}

u32 readMdhd(ISODEMUX_CTX &ctx, IsoBox box)
{
    ByteReader in(box.region);
    const bool isLong = in.byte() == 1;
    ISODEMUX_TRACK &track = current(ctx);
    track.timescale = readBehindDates(in, isLong);
    track.duration = in.word();
    // Version 1 has a duration of 64 bits, high word first.
    if (isLong)
        track.duration = track.duration << 32 | in.word();
    return in.isWhole() ? ISODEMUX_OK : ISODEMUX_ERR_PARAM;
}

u32 readHdlr(ISODEMUX_CTX &ctx, IsoBox box)
{
    ByteReader in(box.region);
    in.skip(8);
    const u32 handler = in.word();
    if (!in.isWhole())
        return ISODEMUX_ERR_PARAM;
    ISODEMUX_TRACK &track = current(ctx);
    // A second handler within one track is refused, as is one that kindOf doesn't know. So a
    // handler other than 0 always has a kind, and later code indexes the streams with it
    // unchecked.
    if (track.handler != 0 || kindOf(handler) == isoKindCount)
        return ISODEMUX_ERR_UNSUPPORT;
    track.handler = handler;
    return ISODEMUX_OK;
}

u32 readMdia(ISODEMUX_CTX &ctx, IsoBox box)
{
    static constexpr IsoBoxReader readers[] = {
        {codecTag("mdhd"), readMdhd}, {codecTag("hdlr"), readHdlr}, {codecTag("minf"), readMinf}};
    return walkBoxes(ctx, box.payload(), readers, ISODEMUX_ERR_FORMAT);
}

/** Empty edits at the front let the track wait. The first other one tells where it begins. */
u32 readElst(ISODEMUX_CTX &ctx, IsoBox box)
{
    ByteReader in(box.payload());
    const bool isLong = in.byte() == 1;
    // An empty edit has all bits set in its media time, in the width that the version gives.
    const u64 nowhere = isLong ? ~u64{0} : ~u32{0};
    const auto number = [&] {
        const u64 first = in.word();
        return isLong ? first << 32 | in.word() : first;
    };
    in.skip(3);
    u64 wait = 0;
    u64 begin = nowhere;
    // Stops at the first edit with a media time. A count larger than the box ends when the reader
    // runs out.
    for (u32 left = in.word(); left != 0 && begin == nowhere && in.isWhole(); left--) {
        const u64 length = number();
        begin = number();
        wait += begin == nowhere ? length : 0;
        in.skip(4); // speed
    }
    ISODEMUX_TRACK &track = current(ctx);
    // Edit lengths count in the film's timescale, so `mvhd` has to come before the tracks. The
    // media time counts in the track's own, which may not be known yet; readTrak deals with it.
    track.startMs = toMs(wait, ctx.film.timescale);
    track.begin = begin == nowhere ? 0 : begin;
    return ISODEMUX_OK;
}

u32 readEdts(ISODEMUX_CTX &ctx, IsoBox box)
{
    static constexpr IsoBoxReader readers[] = {{codecTag("elst"), readElst}};
    // The result is dropped, since a track can be played without its edits.
    walkBoxes(ctx, box.payload(), readers);
    return ISODEMUX_OK;
}

/** One that can't be read has a record, too: fragments bring its data. */
u32 readTrak(ISODEMUX_CTX &ctx, IsoBox box)
{
    static constexpr IsoBoxReader readers[] = {
        {codecTag("tkhd"), readTkhd}, {codecTag("edts"), readEdts}, {codecTag("mdia"), readMdia}};
    ISODEMUX_FILM &film = ctx.film;
    if (film.trackCount == isoTrackMax)
        return ISODEMUX_END; // those before it play
    ISODEMUX_TRACK &track = current(ctx);
    // Stands in until `tkhd` brings the real number, by which fragments refer to the track.
    track.number = film.trackCount + 1;
    // A failure stays in isRead and doesn't end the walk, so one bad track leaves the others
    // playable.
    track.isRead = walkBoxes(ctx, box.payload(), readers) == ISODEMUX_OK && findCodec(track.entry);
    // Done after the walk, when `mdhd` has given the timescale. A wait of 2000 ms and a beginning
    // at 90000 with timescale 90000 give 2000 - 1000 = 1000 ms.
    track.startMs -= toMs(track.begin, track.timescale);
    film.trackCount++;
    return ISODEMUX_OK;
}

u32 readTrex(ISODEMUX_CTX &ctx, IsoBox box)
{
    ByteReader in(box.payload());
    in.skip(4);
    const u32 track = findTrack(ctx.film, in.word());
    in.skip(4);
    // Defaults for a track without a record are passed over; findTrack answers isoTrackMax for it.
    if (track < isoTrackMax) {
        ctx.film.defaults[track].duration = in.word();
        ctx.film.defaults[track].size = in.word();
    }
    return ISODEMUX_OK;
}

u32 readMvex(ISODEMUX_CTX &ctx, IsoBox box)
{
    static constexpr IsoBoxReader readers[] = {{codecTag("trex"), readTrex}};
    // Set before the walk, whose result is dropped: the box alone says that fragments may follow.
    ctx.film.hasFragments = 1;
    walkBoxes(ctx, box.payload(), readers);
    return ISODEMUX_OK;
}

u32 summarize(ISODEMUX_CTX &ctx)
{
    static constexpr u32 ISODEMUX_OUTPUT::*codecs[isoKindCount] = {
        &ISODEMUX_OUTPUT::videoCodec, &ISODEMUX_OUTPUT::audioCodec, &ISODEMUX_OUTPUT::textType,
        &ISODEMUX_OUTPUT::privateType};
    static constexpr u32 ISODEMUX_OUTPUT::*durations[isoKindCount] = {
        &ISODEMUX_OUTPUT::videoDuration, &ISODEMUX_OUTPUT::audioDuration,
        &ISODEMUX_OUTPUT::textDuration, &ISODEMUX_OUTPUT::privateDuration};
    ISODEMUX_FILM &film = ctx.film;
    for (const ISODEMUX_TRACK &track : std::span(film.tracks, film.trackCount)) {
        if (track.handler == 0)
            continue;
        const bool isVideo = track.handler == handlers[isoVideo];
        const bool hasLength = track.timescale != 0 && track.duration != 0;
        // A film played from its tables must tell how long its pictures last. With fragments the
        // index may leave that at 0.
        if (isVideo && !hasLength && film.isPlain && !film.hasFragments)
            return ISODEMUX_ERR_PARAM;
        const double seconds =
            hasLength ? static_cast<double>(track.duration) / track.timescale : 0;
        // Only tracks that chooseTracks kept still have a handler. They were read in full, so
        // their entry has a known codec and the pointer isn't null.
        film.output.*codecs[kindOf(track.handler)] = findCodec(track.entry)->codec;
        // Capped before the cast, because converting a double that doesn't fit in u32 is
        // undefined.
        film.output.*durations[kindOf(track.handler)] =
            static_cast<u32>(std::min<double>(seconds * 1000, std::numeric_limits<u32>::max()));
        // For example, 250 samples in 900000 units of 1/90000 s last 10 s, which makes 25 frames a
        // second.
        if (isVideo && hasLength)
            film.output.videoFrameRate = static_cast<float>(track.sampleCount / seconds);
    }
    return ISODEMUX_OK;
}

// --- Codec configurations ------------------------------------------------------------------------

/** The payload of a box within a sample entry, found by its name alone; empty without one. */
std::span<const u8> findConfig(const ISODEMUX_TRACK &track, const char (&name)[5])
{
    const std::span<const u8> entry(track.entry, track.entryLength);
    // Begins at 4 because the size stands before the name. With the name at 90 and a size of 40,
    // the box begins at 86 and its payload is the 32 bytes from 94 on.
    for (u32 at = 4; at + boxHeader < entry.size(); at++) {
        if (memcmp(&entry[at], name, 4) != 0)
            continue;
        const u32 size = ByteReader(entry.subspan(at - 4)).word();
        if (size < boxHeader || size > entry.size() - (at - 4))
            return {};
        return entry.subspan(at + 4, size - boxHeader);
    }
    return {};
}

/** Collects parameter sets with their start codes, all or none. */
class ConfigWriter {
public:
    explicit ConfigWriter(ISODEMUX_TRACK &track) : track_(track) {}

    bool addUnit(ByteReader &in)
    {
        const u32 length = in.half();
        const std::span<const u8> unit = in.take(length);
        // Counts the start code of 4 bytes as well. Nothing is written when the unit is cut short
        // or would overflow the track's buffer.
        if (!in.isWhole() || length_ + 4 + length > isoConfigMax)
            return false;
        ByteWriter out(track_.config + length_);
        out.word(1);
        out.copy(unit.data(), length);
        length_ += 4 + length;
        return true;
    }
    // Until this call the track's configLength is untouched, so sets written before a failure
    // don't count.
    void finish() { track_.configLength = length_; }

private:
    ISODEMUX_TRACK &track_;
    u32 length_ = 0;
};

/** One parameter set of each kind; a film with more brings them in its frames. */
void readAvcC(ISODEMUX_TRACK &track)
{
    ByteReader in(findConfig(track, "avcC"));
    // Passes version, profile, compatibility, level and the size of unit lengths. The low five
    // bits behind them count the sequence parameter sets.
    in.skip(5);
    if ((in.byte() & 0x1F) != 1)
        return;
    ConfigWriter config(track);
    if (!config.addUnit(in))
        return;
    in.skip(1); // how many picture parameter sets
    if (config.addUnit(in))
        config.finish();
}

void readHvcC(ISODEMUX_TRACK &track)
{
    ByteReader in(findConfig(track, "hvcC"));
    // 22 bytes of general settings and the number of arrays.
    in.skip(23);
    ConfigWriter config(track);
    // The types of video, sequence and picture parameter sets. The arrays must come in this order;
    // one with a count of 0 is accepted and adds nothing.
    for (u32 type : {32, 33, 34}) {
        const bool isExpected = (in.byte() & 0x3F) == type;
        const u32 count = in.half();
        if (!isExpected || count > 1 || (count == 1 && !config.addUnit(in)))
            return;
    }
    config.finish();
}

/**
 * The decoder's own bytes in an `esds`, empty without any. Its descriptors are found by their tags
 * alone. `codec` changes when it names one.
 */
std::span<const u8> readEsds(const ISODEMUX_TRACK &track, u32 &codec)
{
    const std::span<const u8> esds = findConfig(track, "esds");
    // Goes on byte by byte even after a tag 4, since the descriptor with tag 5 lies inside it.
    for (u32 at = 0; at < esds.size(); at++) {
        const u8 tag = esds[at];
        if (tag != 4 && tag != 5)
            continue;
        u32 next = at + 1;
        // Lengths can be padded with 0x80 bytes in front; the byte behind them is the length
        // itself.
        while (next < esds.size() && esds[next] == 0x80)
            next++;
        // The length and one byte behind it must exist, because the type is read below without
        // another check.
        if (next + 1 >= esds.size())
            break;
        const u32 length = esds[next++];
        if (tag == 4) {
            const u8 type = esds[next];
            if (type == 0x40 || (type >= 0x66 && type <= 0x68))
                codec = ISO_AUDIO_AAC;
            if (type == 0x69 || type == 0x6B) {
                codec = ISO_AUDIO_MP3;
                return {};
            }
        } else if (next + length == esds.size() ||
                   (next + length < esds.size() && esds[next + length] == 6)) {
            // A 5 can also be an ordinary byte, so it counts as a tag only if its length leads to
            // the end or to a tag 6. In 05 80 80 80 02 12 10 06 the length is 2, a 6 follows, and
            // the answer is 12 10.
            return length < 2 ? std::span<const u8>() : esds.subspan(next, length);
        }
    }
    return {};
}

/** The ISO_CODEC of a track; where it has none, the letters of its entry. */
u32 codecOf(const ISODEMUX_TRACK &track)
{
    const std::span<const u8> entry(track.entry);
    const EntryCodec *known = findCodec(entry);
    u32 codec = known ? known->codec : ByteReader(entry.subspan(4)).word();
    // `mp4a` entries can hold MP3 too; the `esds` decides. The configuration itself isn't needed
    // here.
    if (codec == ISO_AUDIO_AAC)
        readEsds(track, codec);
    return codec;
}

/** Of several tracks of a kind, as languages are, the first one is played that can be. */
void chooseTracks(ISODEMUX_CTX &ctx)
{
    ISODEMUX_FILM &film = ctx.film;
    // Whether samples come from the tables. Only then does a track without chunks have nothing to
    // play.
    const bool isListed = film.isPlain && !film.hasFragments;
    for (ISODEMUX_STREAM &stream : film.streams)
        stream.track = -1;
    for (u32 i = 0; i < film.trackCount; i++) {
        ISODEMUX_TRACK &track = film.tracks[i];
        if (track.handler == 0)
            continue;
        ISODEMUX_STREAM &stream = film.streams[kindOf(track.handler)];
        const u32 codec = codecOf(track);
        const bool isForFiles = codec == ISO_VIDEO_MPG4 || codec == ISO_AUDIO_MP3;
        // Streams are refused MPEG-4 video and MP3, which are played from files only.
        const bool isPlayed = track.isRead && (ctx.mode == ISODEMUX_INPUT_FILE || !isForFiles);
        if (!isPlayed) {
            stream.unknown = codec;
        } else if (stream.track < 0 && (track.chunks.count != 0 || !isListed)) {
            stream.track = static_cast<i32>(i);
            continue;
        }
        // From here on a handler of 0 means that the track is left out; fragments and summarize
        // skip such tracks.
        track.handler = 0;
    }
}

/** Says so when no track of a kind can be played, although the film has some. */
void tellUnknown(const ISODEMUX_STREAM &stream, const char *kind)
{
    if (stream.track >= 0 || stream.unknown == 0)
        return;
    char letters[5] = {};
    // From the highest byte down. Zero bytes write nothing, so 0x4D503300 is shown as MP3.
    for (u32 i = 0; i < 4; i++)
        if (const u8 letter = u8(stream.unknown >> (24 - 8 * i)))
            letters[i] = isprint(letter) ? char(letter) : '?';
    LOG_WARN("mp4 film has %s in '%s', which can't be played", kind, letters);
}

void readMp4v(ISODEMUX_TRACK &track)
{
    u32 codec = 0;
    const std::span<const u8> config = readEsds(track, codec);
    std::ranges::copy(config, track.config); // at most 255 bytes
    track.configLength = static_cast<u32>(config.size());
}

/** MPEG-4 sound: what its frames need in front, and of which codec they are. */
u32 readMp4a(ISODEMUX_CTX &ctx, ISODEMUX_TRACK &track)
{
    track.audioCodec = ISO_AUDIO_AAC;
    const std::span<const u8> config = readEsds(track, track.audioCodec);
    if (track.audioCodec == ISO_AUDIO_MP3) {
        // summarize has entered AAC here, going by the entry type alone.
        ctx.film.output.audioCodec = ISO_AUDIO_MP3;
        readSoundEntry(ctx, track);
        return ISODEMUX_OK;
    }
    ByteReader in(config);
    in.bits(5); // object type: the header says AAC LC for all
    // The bytes 12 10 are 00010 0100 0010 000 in bits: object type 2, rate index 4, two channels.
    const u32 rate = in.bits(4);
    const u32 channels = in.bits(4);
    // Indexes beyond the table are refused, among them 15, which announces a rate written out in
    // full.
    if (!in.isWhole() || rate >= std::size(g_lSampleFrequencyIndex))
        return ISODEMUX_ERR_FORMAT;
    ctx.film.output.audioSampleRate = g_lSampleFrequencyIndex[rate];
    ctx.film.output.audioBits = 16;
    ctx.film.output.audioChannels = channels;

    // Each frame brings its size later.
    std::ranges::copy(makeAdtsHeader(g_lSampleFrequencyIndex[rate], channels, 0), track.config);
    track.configLength = adtsHeaderSize;
    return ISODEMUX_OK;
}

/** What the track's sample entry tells. Only AAC can't do without. */
u32 readEntry(ISODEMUX_CTX &ctx, ISODEMUX_TRACK &track, u32 codec)
{
    switch (codec) {
    case ISO_VIDEO_H264:
        readAvcC(track);
        break;
    case ISO_VIDEO_H265:
        readHvcC(track);
        break;
    case ISO_VIDEO_MPG4:
        readMp4v(track);
        break;
    case ISO_AUDIO_AAC:
        return readMp4a(ctx, track);
    case ISO_AUDIO_G711A:
    case ISO_AUDIO_G711U:
        readSoundEntry(ctx, track); // a short entry changes nothing
        return ISODEMUX_OK;
    default:
        return ISODEMUX_OK;
    }
    // Width and height are bytes 32 to 35 of a picture entry, counted from its size. A shorter
    // entry leaves the output as it was.
    if (track.entryLength > 36) {
        ByteReader in({track.entry, track.entryLength});
        in.skip(32);
        ctx.film.output.videoWidth = static_cast<u16>(in.half());
        ctx.film.output.videoHeight = static_cast<u16>(in.half());
    }
    return ISODEMUX_OK;
}

} // namespace

// Looks up a track by the number it has in the film, not by its place. Answers isoTrackMax when
// there is none, so callers must compare before they index.
u32 findTrack(const ISODEMUX_FILM &film, u32 number)
{
    const std::span tracks(film.tracks, film.trackCount);
    const auto track = std::ranges::find(tracks, number, &ISODEMUX_TRACK::number);
    return track == tracks.end() ? isoTrackMax : static_cast<u32>(track - tracks.begin());
}

// The place of a handler in the list above; isoKindCount for an unknown one, because the search
// then stops at the end.
IsoKind kindOf(u32 handler)
{
    return static_cast<IsoKind>(std::ranges::find(handlers, handler) - std::begin(handlers));
}

// Calls the matching reader for each box of a region and stops at the first status other than OK.
// `status` is what holds before a reader has run: given an error, the walk fails if its first box
// is unknown. An empty region, or fewer than 8 bytes at the end, is no error.
u32 walkBoxes(ISODEMUX_CTX &ctx, std::span<const u8> region, std::span<const IsoBoxReader> readers,
              u32 status)
{
    while (region.size() >= boxHeader) {
        ByteReader header(region);
        const u32 size = header.word();
        const u32 type = header.word();
        // Media data ends the walk before its size is checked, since it need not fit in the
        // region.
        if (type == codecTag("mdat"))
            return ISODEMUX_OK;
        // A size below 8 would keep the walk from moving on. This also refuses 0 and 1, which have
        // special meanings in MP4.
        if (size < boxHeader || size > region.size())
            return ISODEMUX_ERR_FORMAT;
        const auto reader = std::ranges::find(readers, type, &IsoBoxReader::type);
        if (reader != readers.end())
            status = reader->read(ctx, {region.subspan(boxHeader), size - boxHeader});
        if (status != ISODEMUX_OK)
            return status;
        region = region.subspan(size);
    }
    return ISODEMUX_OK;
}

u32 readIndex(ISODEMUX_CTX &ctx, std::span<const u8> moov)
{
    static constexpr IsoBoxReader tracks[] = {{codecTag("mvhd"), readMvhd},
                                              {codecTag("trak"), readTrak}};
    static constexpr IsoBoxReader fragments[] = {{codecTag("mvex"), readMvex}};
    ISODEMUX_FILM &film = ctx.film;
    const u32 status = walkBoxes(ctx, moov, tracks);
    // END only says that the records are full; the tracks read so far are kept.
    if (status != ISODEMUX_OK && status != ISODEMUX_END)
        return status;
    // Must come second: readTrex finds its tracks by numbers that the first walk has entered.
    walkBoxes(ctx, moov, fragments); // also behind a track that has ended the other walk
    if (film.trackCount == 0)
        return ISODEMUX_ERR_FORMAT;
    // Where no track lists samples, they come in fragments. Those of files are not read.
    if (ctx.mode == ISODEMUX_INPUT_FILE) {
        film.isPlain = 1;
        film.hasFragments = 0;
    }
    // Needs isPlain and hasFragments in their final state, and must come before summarize, which
    // relies on the cleared handlers.
    chooseTracks(ctx);
    if (ctx.mode != ISODEMUX_INPUT_FILE) {
        const ISODEMUX_STREAM &video = film.streams[isoVideo];
        tellUnknown(video, "pictures");
        tellUnknown(film.streams[isoAudio], "sound");
        if (video.track < 0 && video.unknown == 0)
            LOG_WARN("mp4 film has no pictures, and is heard only with DEC_STREAM_SOUND_ONLY");
    }
    const bool isPlayed = std::ranges::any_of(film.streams, [](auto &s) { return s.track >= 0; });
    return isPlayed ? summarize(ctx) : u32{ISODEMUX_ERR_UNSUPPORT};
}

u32 readSoundEntry(ISODEMUX_CTX &ctx, const ISODEMUX_TRACK &track)
{
    if (track.entryLength < 36)
        return ISODEMUX_ERR_FORMAT;
    ByteReader in({track.entry, track.entryLength});
    // Bytes 24 and 25 hold the channels. Six more are passed over, and the rate at 32 is a
    // fixed-point number of which only the whole part is taken.
    in.skip(24);
    ctx.film.output.audioChannels = in.half();
    in.skip(6);
    ctx.film.output.audioSampleRate = in.half();
    return ISODEMUX_OK;
}

// Enters the length of a frame, header included, which ADTS spreads as 13 bits over three bytes. A
// frame of 500 bytes gives 507: 0 in byte 3, 0x3F in byte 4, and 3 in the top bits of byte 5,
// which becomes 0x7F.
void setAdtsLength(u8 header[7], u32 frameSize)
{
    const u32 length = frameSize + 7;
    // The two bits that are kept belong to the channel count.
    header[3] = static_cast<u8>((header[3] & 0xC0) | (length >> 11 & 3));
    header[4] = static_cast<u8>(length >> 3);
    header[5] = static_cast<u8>(length << 5 | 0x1F);
}

u32 get_sample_description(ISODEMUX_CTX &ctx, u32 index, u32 size)
{
    ISODEMUX_TRACK &track = ctx.film.tracks[index];
    ISODEMUX_OUTPUT &output = ctx.film.output;
    const EntryCodec *codec = findCodec({track.entry, track.entryLength});
    output.output_type = codec ? codec->codec : u32{ISO_UNDEF};
    if (!codec)
        return ISODEMUX_ERR_UNSUPPORT;
    if (!track.isEntryRead) { // it can be long, and samples small and many
        track.isEntryRead = 1;
        // The status is kept along with the result, so an entry that failed once fails for each
        // later sample of the track.
        track.entryStatus = readEntry(ctx, track, codec->codec);
    }
    // The entry type says AAC for MP3 as well, so the codec found in the `esds` replaces it. The
    // length must be entered anew for each sample, before the header is put in front of the frame.
    if (codec->codec == ISO_AUDIO_AAC && track.entryStatus == ISODEMUX_OK) {
        output.output_type = track.audioCodec;
        if (track.configLength != 0)
            setAdtsLength(track.config, size);
    }
    return track.entryStatus;
}

// --- Files ---------------------------------------------------------------------------------------

u32 iso_fopen(const char *path, const char *mode, FILE **file)
{
    *file = fopen(path, mode);
    return *file ? ISODEMUX_OK : ISODEMUX_ERR_FILE;
}

u32 iso_fseek(FILE *file, u64 offset, int whence)
{
    // fseek takes a long, which has only 32 bits on some platforms, Windows among them. Offsets
    // from 2 GB on are therefore an error everywhere.
    if (offset > u64{std::numeric_limits<i32>::max()})
        return ISODEMUX_ERR_FILE;
    return fseek(file, static_cast<long>(offset), whence) == 0 ? ISODEMUX_OK : ISODEMUX_ERR_FILE;
}

u32 iso_fread(void *buffer, u32 size, u64 count, FILE *file)
{
    if (count > std::numeric_limits<u32>::max())
        return ISODEMUX_ERR_FILE;
    // Counts items, not bytes, and treats a short read as a failure.
    return fread(buffer, size, static_cast<u32>(count), file) == count ? ISODEMUX_OK
                                                                       : ISODEMUX_ERR_FILE;
}

u32 iso_ftell(FILE *file, u64 *offset)
{
    const long position = ftell(file);
    if (position < 0)
        return ISODEMUX_ERR_FILE;
    *offset = static_cast<u64>(position);
    return ISODEMUX_OK;
}

u32 iso_fclose(FILE **file)
{
    // Closing twice is no error, because the first call clears the pointer.
    if (!*file)
        return ISODEMUX_OK;
    const bool isClosed = fclose(*file) == 0;
    *file = nullptr;
    return isClosed ? ISODEMUX_OK : ISODEMUX_ERR_FILE;
}

// Steps through the outermost boxes until it meets `moov`. The answer covers the whole box, header
// included: after an `ftyp` of 32 bytes and an `mdat` of 1000000, the offset is 1000032. Only
// headers are read, so large media data costs one seek.
u32 findIndex(FILE *file, u64 &offset, u64 &size)
{
    u64 fileSize = 0;
    if (iso_fseek(file, 0, SEEK_END) != ISODEMUX_OK || iso_ftell(file, &fileSize) != ISODEMUX_OK)
        return ISODEMUX_ERR_FILE;
    for (offset = 0; offset < fileSize; offset += size) {
        u8 bytes[16] = {};
        // The last box can be shorter than the 16 bytes wanted; the rest of the buffer then stays
        // 0.
        const u64 available = std::min<u64>(sizeof(bytes), fileSize - offset);
        if (iso_fseek(file, offset, SEEK_SET) != ISODEMUX_OK ||
            iso_fread(bytes, 1, available, file) != ISODEMUX_OK)
            return ISODEMUX_ERR_FILE;
        ByteReader header(bytes);
        size = header.word();
        const u32 type = header.word();
        u32 headerSize = boxHeader;
        // A size of 1 says that the real one follows the type in 64 bits, which makes the header
        // 16 bytes long.
        if (size == 1) {
            size = u64{header.word()} << 32;
            size |= header.word();
            headerSize = sizeof(bytes);
        }
        // The lower limit makes each step move forward; without it a size of 0 would loop forever.
        if (size < headerSize || size > fileSize)
            return ISODEMUX_ERR_FORMAT;
        if (type == codecTag("moov"))
            return ISODEMUX_OK;
    }
    return ISODEMUX_ERR_FORMAT;
}

} // namespace dsp
