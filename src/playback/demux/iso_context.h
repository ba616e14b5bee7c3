// An instance of the MP4 demultiplexer, and what its source files ask of each other. It stands at
// the start of the caller's memory, with the index behind it.
#pragma once

#include <cstdio>
#include <span>

#include "pack/byte_reader.h"
#include "playback/demux/iso_demux.h"
#include "playback/demux/rtp_demux.h"

namespace dsp {

constexpr u32 isoTrackMax = 16;
constexpr u32 isoPathMax = 4096;
constexpr u32 isoEntryMax = 4096;
constexpr u32 isoConfigMax = 1024;
constexpr u32 isoBufferSize = 2 << 20; // index and frame of a stream, each
constexpr u32 isoFrameMax = 1 << 20;   // of a stream: its reader takes no more

/** What a track carries; ties go to the earlier. One track of each kind is played. */
enum IsoKind : u32 { isoVideo, isoAudio, isoText, isoHint, isoKindCount };

} // namespace dsp

/** A table of the index, where it was read. It has all of its entries. */
struct ISODEMUX_TABLE {
    u32 count;
    const u8 *entries;
    u32 length;

    dsp::ByteReader entry(u32 index, u32 size) const
    {
        return dsp::ByteReader({entries + size_t{index} * size, size});
    }
};

/** The run of a table in which the last look-up ended: the next one goes on from there. */
struct ISODEMUX_CURSOR {
    u32 entry;
    u32 first; // sample with which the run begins
    u64 time;  // of that sample; of chunks how many samples are before it
};

struct ISODEMUX_TRACK {
    u32 number;  // by which fragments call it
    u32 handler; // 0: free, or not played
    u32 isRead;
    u32 timescale;
    u64 duration;
    u64 begin;      // its part before is not to be played
    u64 startMs;    // of its time 0 in the film; can lie before that of the film
    u32 sampleSize; // 0: listed in `sizes`
    u32 sampleCount;
    u32 hasLargeOffsets;
    ISODEMUX_TABLE stts, ctts, stss, stsc, chunks, sizes;
    u8 config[dsp::isoConfigMax]; // as it goes in front of frames
    u32 configLength;
    u8 entry[dsp::isoEntryMax]; // of the sample description
    u32 entryLength;
    u32 isEntryRead;
    u32 entryStatus; // of that
    u32 audioCodec;  // that the configuration belongs to

    ISODEMUX_CURSOR timeCursor, compositionCursor, chunkCursor;
    u32 hasLast;
    u32 lastSample; // whose offset the last look-up found
    u32 lastSize;
    u64 lastOffset;

    struct {
        u32 defaultDuration;
        u32 defaultSize;
        u32 flags;
        u32 remaining; // samples
        dsp::ByteReader entries;
        std::span<const u8> later; // boxes with the runs behind this one
        u64 dataStart;             // of the next sample
    } run;                         // of the current fragment
};

struct ISODEMUX_STREAM {
    i32 track;   // -1: none
    u32 unknown; // four letters: the codec of a track that can't be played; 0: there is none
    u32 next;    // sample
    u32 timeMs;
    u64 elapsed; // in fragments, units of the track
};

/** All that belongs to one film; the next one in the same stream begins with zeros. */
struct ISODEMUX_FILM {
    u32 timescale;
    u32 trackCount;
    ISODEMUX_STREAM streams[dsp::isoKindCount];
    u32 hasComposition;
    u32 isZeroDuration; // the last video sample has none
    ISODEMUX_TRACK tracks[dsp::isoTrackMax];
    struct {
        u32 duration;
        u32 size;
    } defaults[dsp::isoTrackMax]; // of fragments
    u32 hasClock;                 // there has been a fragment that tells its time
    u64 clockStart;               // of fragments, milliseconds
    ISODEMUX_OUTPUT output;

    // Streams.
    u32 isPlain;      // the next samples are those that the index lists
    u32 hasFragments; // behind them
    u32 isFaultTold;  // why nothing, or not all, can be played
    u32 isIndexFound;
    u32 isIndexRead;
    u32 isUnreadable;
    u32 boxSize; // of the box found last
    u32 copied;  // bytes of it in the index buffer
    u32 isMediaFound;
    u64 mediaEnd; // offset in the film
    u32 lost;     // samples since the last frame
    u32 hasBegun; // there has been a frame
    struct {
        u32 isActive;
        u32 track;
        u32 sample;
        u64 offset;
        u32 size;
        u32 copied;
        u32 status; // why it is only passed over
    } frame;

    struct {
        u32 isFound;
        u32 isCopied;
        u32 isParsed;
        u32 track; // the current one
        u32 indexSize;
        u64 total; // bytes of samples, which lie behind the index
        u32 gathered;
        u32 failure; // of the last sample that has been left out for one
    } fragment;
};

struct ISODEMUX_CTX {
    u32 user[2];
    u32 mode;
    u64 moovOffset;
    u64 moovSize;
    u8 *index;
    u8 *frame; // the caller's for a file; for a stream with room for a configuration before it
    u32 frameCapacity;
    FILE *file;
    char path[dsp::isoPathMax];
    ISODEMUX_FILM film;

    struct {
        const u8 *data;
        u32 length;
        u32 position;
        u64 offset; // of its start in the film
    } window;

    u64 position() const { return window.offset + window.position; }
    u32 unread() const { return window.length - window.position; }
};

namespace dsp {

/** A box from its payload on: `region` also has what follows it. */
struct IsoBox {
    std::span<const u8> region;
    u32 size; // of the payload

    std::span<const u8> payload() const { return region.first(size); }
};

struct IsoBoxReader {
    u32 type;
    u32 (*read)(ISODEMUX_CTX &ctx, IsoBox box);
};

constexpr u64 toMs(u64 time, u32 timescale)
{
    return timescale == 0 ? 0 : time / timescale * 1000 + time % timescale * 1000 / timescale;
}

/**
 * Hands the boxes of a region to their readers until one fails. `status` is the answer when the
 * first box has no reader, 0 when it need not have one.
 */
u32 walkBoxes(ISODEMUX_CTX &ctx, std::span<const u8> region, std::span<const IsoBoxReader> readers,
              u32 status = ISODEMUX_OK);

// --- iso_index.cpp: the index, and what it tells of the codecs -----------------------------------

u32 findIndex(FILE *file, u64 &offset, u64 &size);
/** Reads the payload of a film's `moov`, which has to stay where it is. */
u32 readIndex(ISODEMUX_CTX &ctx, std::span<const u8> moov);
IsoKind kindOf(u32 handler);
/** The place of a track that fragments call by its number; isoTrackMax for none. */
u32 findTrack(const ISODEMUX_FILM &film, u32 number);
/** Sets the output's codec fields for a sample of `size` bytes. */
u32 get_sample_description(ISODEMUX_CTX &ctx, u32 track, u32 size);
/** Channels and rate, as the entry of a sound track has them. */
u32 readSoundEntry(ISODEMUX_CTX &ctx, const ISODEMUX_TRACK &track);
void setAdtsLength(u8 header[7], u32 frameSize);

u32 iso_fopen(const char *path, const char *mode, FILE **file);
u32 iso_fseek(FILE *file, u64 offset, int whence);
u32 iso_fread(void *buffer, u32 size, u64 count, FILE *file);
u32 iso_ftell(FILE *file, u64 *offset);
u32 iso_fclose(FILE **file);

// --- iso_samples.cpp: where samples lie, and which is next ---------------------------------------

u32 get_frame_info(ISODEMUX_CTX &ctx, u32 sample, i32 track, u64 *offset, u32 *size);
/** In milliseconds. `isZeroDuration` is set for video only and may be NULL. */
u32 get_timestamp_by_num(ISODEMUX_CTX &ctx, u32 sample, i32 track, u32 *time, u32 *isZeroDuration);
/** When a sample is to be decoded, by the film's clock; pictures can be shown in another order. */
u32 decodeTimeOf(ISODEMUX_TRACK &track, u32 sample);
/** Whether a picture that is shown at `time` is over when the film begins; units of the track. */
bool isOverBeforeFilm(const ISODEMUX_TRACK &track, u64 time, u32 duration);
/** How long the samples of the index last, in units of the track. */
u64 listedTime(ISODEMUX_TRACK &track);
bool is_iframe(const ISODEMUX_TRACK &track, u32 sample);
/** Moves every track to the place that the caller asks for. */
u32 locate(ISODEMUX_CTX &ctx, const ISODEMUX_PROCESS_PARAM &param);

// --- iso_output.cpp: from samples to frames ------------------------------------------------------

/** Makes the sample in the frame buffer a frame, in place. */
u32 restore_frame_data(ISODEMUX_CTX &ctx, u32 track, u32 sample, u32 size);
/** Start codes in place of the lengths of NAL units. */
u32 modify_nalu_len_to_start_code(u8 *units, u32 length);
u32 get_frame_from_file(ISODEMUX_CTX &ctx, const ISODEMUX_PROCESS_PARAM &param);

// --- iso_stream.cpp, iso_fragments.cpp: films that come in windows -------------------------------

u32 get_frame_from_net(ISODEMUX_CTX &ctx, ISODEMUX_PROCESS_PARAM &param);
/** The film goes on with fragments behind the samples of its index. */
void beginFragments(ISODEMUX_FILM &film);
/** The next frame of a film with fragments. */
u32 get_one_frame(ISODEMUX_CTX &ctx);

/** Answer of a search that has met the start of another film, which is now being read. */
constexpr u32 isoFilmBegins = 1;

/** Moves the window to the next box of a type. */
u32 find_key_box(ISODEMUX_CTX &ctx, u32 type);
/** Says once for each film that a part of it has more than `most` bytes. */
void tellTooLarge(ISODEMUX_FILM &film, const char *part, u64 size, u32 most = isoBufferSize);
/** Refuses a frame that the stream's reader does not take, and says so. */
u32 checkFrameSize(ISODEMUX_FILM &film, u32 size);
/** Copies the box that was found to the start of the index buffer. */
u32 get_index_data(ISODEMUX_CTX &ctx);
/** Finds the next `mdat` and enters it. `length` is that of its payload, ~0 when it is open. */
u32 enterMedia(ISODEMUX_CTX &ctx, u64 &length);
/**
 * Appends what the window has of a block of `size` bytes. The last ones come all at once, so that
 * the caller can leave them unread while the block is played.
 */
u32 gather(ISODEMUX_CTX &ctx, u8 *block, u32 &gathered, u32 size);

} // namespace dsp
