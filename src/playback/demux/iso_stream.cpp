// Reads an MP4 film from successive windows of a stream: first its index, then sample after sample
// in the order in which they lie.
#include <algorithm>
#include <limits>
#include <new>
#include <utility>

#include "platform/log.h"
#include "playback/demux/demux.h"
#include "playback/demux/iso_context.h"

LOG_SOURCE("DSP", "demux");

namespace dsp {
namespace {

// Four bytes of size and four of type. A size of 1 means that eight more bytes follow with the
// real one.
constexpr u32 boxHeader = 8;
constexpr u32 longBoxHeader = 16;

/** The film begins where the window stands. */
void beginFilm(ISODEMUX_CTX &ctx)
{
    // Clears all that is known of the film before, including its faults and the samples reached.
    new (&ctx.film) ISODEMUX_FILM();
    // Offsets in the index count from the start of the film, so position() has to be 0 here. The
    // offset wraps on purpose: with the window at 300 it is 300 below zero, and the sum comes to 0
    // again.
    ctx.window.offset = u64{0} - ctx.window.position;
}

u32 readStreamIndex(ISODEMUX_CTX &ctx)
{
    ISODEMUX_FILM &film = ctx.film;
    // Remembered because the box can take many windows to gather, and the search must not start
    // again in the middle of it.
    if (!film.isIndexFound) {
        const u32 status = find_key_box(ctx, codecTag("moov"));
        if (status != ISODEMUX_OK)
            return status;
        film.isIndexFound = 1;
    }
    const u32 status = get_index_data(ctx);
    if (status != ISODEMUX_OK)
        return status;
    // The header was gathered with the box, as find_key_box stops in front of it. get_index_data
    // has refused boxes smaller than the header, so the size can't wrap.
    return readIndex(ctx, {ctx.index + boxHeader, film.boxSize - boxHeader});
}

/** A film whose index cannot be read fails once, and is passed over until the next one begins. */
u32 parse_init_index(ISODEMUX_CTX &ctx)
{
    ISODEMUX_FILM &film = ctx.film;
    if (film.isIndexRead)
        return ISODEMUX_OK;
    if (film.isUnreadable)
        return find_key_box(ctx, codecTag("ftyp"));
    const u32 status = readStreamIndex(ctx);
    // Neither says anything about the index yet, so the state stays as it is for the next call.
    if (status == ISODEMUX_NEED_DATA || status == isoFilmBegins)
        return status;
    film.copied = 0;
    film.isIndexRead = status == ISODEMUX_OK;
    film.isUnreadable = !film.isIndexRead;
    if (film.isIndexRead || status == ISODEMUX_ERR_UNSUPPORT)
        return status;
    LOG_WARN("mp4 film has a damaged index, it can't be played");
    return ISODEMUX_ERR_UNSUPPORT;
}

/** Passes over foreign bytes, unless another film begins in them. */
u32 skipTo(ISODEMUX_CTX &ctx, u64 offset)
{
    if (ctx.position() >= offset)
        return ISODEMUX_OK;
    auto &window = ctx.window;
    const u32 length = window.length;
    const u64 foreign = offset - ctx.position();
    const bool isWhole = foreign <= ctx.unread();
    const u32 end = isWhole ? window.position + static_cast<u32>(foreign) : length;
    // Shortens the window for the search, so that it doesn't look into the sample behind the
    // foreign bytes. The real length must be back before any return.
    window.length = end;
    const u32 status = find_key_box(ctx, codecTag("ftyp"));
    window.length = length;
    if (status == isoFilmBegins || !isWhole)
        return status;
    // The search leaves up to 7 bytes unread in case a header begins in them. With 200 foreign
    // bytes it stops at 193, and this goes on to 200.
    window.position = end;
    return ISODEMUX_OK;
}

/** The sample that lies first among the next ones of all tracks. */
i32 findFirst(ISODEMUX_CTX &ctx)
{
    ISODEMUX_FILM &film = ctx.film;
    i32 best = -1;
    for (u32 i = 0; i < film.trackCount; i++) {
        const u32 kind = kindOf(film.tracks[i].handler);
        // Only the track that its kind has chosen takes part.
        if (kind == isoKindCount || film.streams[kind].track != static_cast<i32>(i))
            continue;
        u64 offset = 0;
        u32 size = 0;
        if (get_frame_info(ctx, film.streams[kind].next, film.streams[kind].track, &offset,
                           &size) != ISODEMUX_OK)
            continue;
        // The frame's offset and size double as the best candidate so far, so don't call this
        // while a sample is being gathered.
        if (best < 0 || offset < film.frame.offset) {
            best = static_cast<i32>(kind);
            film.frame.offset = offset;
            film.frame.size = size;
        }
    }
    return best;
}

/**
 * Chooses the next sample. One that has passed by, or lies outside the media data, is lost. An
 * index can list billions of these: after so many without a frame nothing more is expected of the
 * film.
 */
u32 get_need_frame_info(ISODEMUX_CTX &ctx, const ISODEMUX_PROCESS_PARAM &param)
{
    constexpr u32 mostLost = 100'000;
    ISODEMUX_FILM &film = ctx.film;
    auto &frame = film.frame;
    i32 kind = isoVideo;
    if (param.locateMode != ISODEMUX_LOCATE_NONE) {
        u32 status = locate(ctx, param);
        const ISODEMUX_STREAM &video = film.streams[isoVideo];
        if (status == ISODEMUX_OK)
            status = get_frame_info(ctx, video.next, video.track, &frame.offset, &frame.size);
        if (status != ISODEMUX_OK)
            return status;
        // Both ways leave next behind the chosen sample, so that the number below is next - 1 for
        // either.
        film.streams[kind].next++;
    } else {
        do {
            // The count goes on over several calls, until get_stream_frame gives out a frame with
            // data.
            kind = film.lost++ <= mostLost ? findFirst(ctx) : -1;
            if (kind < 0)
                return ISODEMUX_END;
            film.streams[kind].next++;
        } while (frame.size == 0 || frame.offset < ctx.position() || frame.offset > film.mediaEnd ||
                 frame.size > film.mediaEnd - frame.offset);
    }

    ISODEMUX_STREAM &stream = film.streams[kind];
    frame.isActive = 1;
    frame.track = static_cast<u32>(stream.track);
    frame.sample = stream.next - 1;
    frame.copied = 0;
    // A fault is kept here and not returned, as the bytes of the sample still have to be passed
    // over. get_stream_frame reports it after that.
    frame.status =
        get_timestamp_by_num(ctx, frame.sample, stream.track, &stream.timeMs, &film.isZeroDuration);
    film.output.time_stamp = stream.timeMs;
    film.output.decodeTime = decodeTimeOf(film.tracks[frame.track], frame.sample);
    // Must come before any gathering, as the whole sample goes into ctx.frame.
    if (frame.status == ISODEMUX_OK)
        frame.status = checkFrameSize(film, frame.size);
    if (frame.status == ISODEMUX_OK)
        frame.status = get_sample_description(ctx, frame.track, frame.size);
    return ISODEMUX_OK;
}

u32 get_stream_frame(ISODEMUX_CTX &ctx, ISODEMUX_PROCESS_PARAM &param)
{
    ISODEMUX_FILM &film = ctx.film;
    auto &frame = film.frame;
    if (!film.isMediaFound) {
        u64 length = 0;
        const u32 status = enterMedia(ctx, length);
        if (status != ISODEMUX_OK)
            return status;
        film.isMediaFound = 1;
        // A box without a known end, or one too long to add up, ends at the largest offset instead
        // of wrapping.
        film.mediaEnd = length > ~ctx.position() ? ~u64{0} : ctx.position() + length;
        param.isMediaReached = 1;
    }
    const bool isLocated = param.locateMode != ISODEMUX_LOCATE_NONE;
    // A locate gives up a sample that was being gathered.
    if (!frame.isActive || isLocated) {
        const u32 status = get_need_frame_info(ctx, param);
        if (status != ISODEMUX_OK)
            return status;
    }
    if (isLocated) { // the caller goes on from there
        film.output.fileOffset = frame.offset;
        // Makes position() equal to the frame's offset. The sample stays active, so the next call
        // without a locate gathers it.
        ctx.window.offset = frame.offset - ctx.window.position;
        return ISODEMUX_OK;
    }

    // Does nothing once the position has reached the sample, so the same calls work for each
    // window until it is complete.
    u32 status = skipTo(ctx, frame.offset);
    if (status == ISODEMUX_OK)
        status = frame.status == ISODEMUX_OK ? gather(ctx, ctx.frame, frame.copied, frame.size)
                                             : skipTo(ctx, frame.offset + frame.size);
    if (status != ISODEMUX_OK)
        return status;
    // Done with in either case, so a fault is reported once and the next call chooses another
    // sample.
    frame.isActive = 0;
    if (frame.status != ISODEMUX_OK)
        return frame.status;
    status = restore_frame_data(ctx, frame.track, frame.sample, frame.size);
    // Samples that end up empty keep counting as lost.
    if (film.output.dataLen != 0)
        film.lost = 0;
    return status;
}

u32 readFilm(ISODEMUX_CTX &ctx, ISODEMUX_PROCESS_PARAM &param)
{
    ISODEMUX_FILM &film = ctx.film;
    u32 status = parse_init_index(ctx);
    if (status != ISODEMUX_OK)
        return status;
    if (!film.isPlain)
        return get_one_frame(ctx);
    status = get_stream_frame(ctx, param);
    if (status != ISODEMUX_END || !film.hasFragments)
        return status;
    beginFragments(film);
    return ISODEMUX_FRAG_END;
}

} // namespace

// Looks at each byte and doesn't go from box to box, so it can start anywhere in a stream. It
// stops in front of the wanted box, or behind the header of an ftyp, which begins a new film
// whatever was asked for. Otherwise it uses up the window and asks for more.
u32 find_key_box(ISODEMUX_CTX &ctx, u32 type)
{
    const std::span<const u8> unread(ctx.window.data + ctx.window.position, ctx.unread());
    if (unread.size() < boxHeader)
        return ISODEMUX_NEED_DATA;
    u32 code = 0;
    for (u32 end = 4; end < unread.size(); end++) {
        code = code << 8 | unread[end];
        if (type == codecTag("moov") && code == codecTag("mdat") &&
            !std::exchange(ctx.film.isFaultTold, 1))
            LOG_WARN("mp4 film has mdat before moov, it can't be played");
        if (end < boxHeader - 1 || (code != type && code != codecTag("ftyp")))
            continue;
        // The type is the second half of the header. If it ends at byte 7, the box starts at 0.
        const u32 start = end + 1 - boxHeader;
        const u32 size = ByteReader(unread.subspan(start)).word();
        if (code == codecTag("ftyp")) {
            if (size < 16 || size > 256 || size % 4 != 0)
                continue; // media data that looks like it
            // The order matters: beginFilm counts the film from the current position, which has to
            // be the start of the box. Only then is the header passed, or the next search would
            // find the same box again.
            ctx.window.position += start;
            beginFilm(ctx);
            ctx.window.position += boxHeader;
            return isoFilmBegins;
        }
        ctx.window.position += start;
        ctx.film.boxSize = size;
        return ISODEMUX_OK;
    }
    // A header can be cut by the end of the window, so its largest possible part stays unread. At
    // least 8 bytes were there, so the position still moves on.
    ctx.window.position = ctx.window.length - (boxHeader - 1);
    return ISODEMUX_NEED_DATA;
}

void tellTooLarge(ISODEMUX_FILM &film, const char *part, u64 size, u32 most)
{
    // Shares its flag with the warning about mdat, so a film gets at most one of these. beginFilm
    // clears it.
    if (!std::exchange(film.isFaultTold, 1))
        LOG_WARN("mp4 film has %s of %llu bytes, which can't be played: more than %u", part, size,
                 most);
}

u32 checkFrameSize(ISODEMUX_FILM &film, u32 size)
{
    if (size <= isoFrameMax)
        return ISODEMUX_OK;
    tellTooLarge(film, "a frame", size, isoFrameMax);
    return ISODEMUX_ERR_UNSUPPORT;
}

u32 get_index_data(ISODEMUX_CTX &ctx)
{
    ISODEMUX_FILM &film = ctx.film;
    // Sizes of 0 and 1, which stand for an open end and a long header, fall below the header size
    // and are refused as well.
    if (film.boxSize < boxHeader || film.boxSize > isoBufferSize) {
        ctx.window.position += boxHeader; // the search goes on behind it
        if (film.boxSize < boxHeader)
            return ISODEMUX_ERR_FORMAT;
        tellTooLarge(film, "an index", film.boxSize);
        return ISODEMUX_ERR_UNSUPPORT;
    }
    return gather(ctx, ctx.index, film.copied, film.boxSize);
}

u32 enterMedia(ISODEMUX_CTX &ctx, u64 &length)
{
    const u32 status = find_key_box(ctx, codecTag("mdat"));
    if (status != ISODEMUX_OK)
        return status;
    const u32 headerSize = ctx.film.boxSize == 1 ? longBoxHeader : boxHeader;
    // The position is still in front of the box, so the next call finds it again with more data.
    if (ctx.unread() < headerSize)
        return ISODEMUX_NEED_DATA;
    ByteReader in({ctx.window.data + ctx.window.position, headerSize});
    length = in.word();
    in.skip(4);
    if (length == 1) {
        length = u64{in.word()} << 32;
        length |= in.word();
    }
    // A size of 0 means up to the end of the file. It and sizes too small for the header give the
    // largest length, while 1008 with a short header gives 1000.
    length = length < headerSize ? ~u64{0} : length - headerSize;
    ctx.window.position += headerSize;
    return ISODEMUX_OK;
}

// Adds to a block over as many calls as it takes, with the progress kept by the caller in
// gathered. That has to start at 0, and the block must hold size bytes, which callers check
// beforehand.
u32 gather(ISODEMUX_CTX &ctx, u8 *block, u32 &gathered, u32 size)
{
    const u32 missing = size - gathered;
    const bool isWhole = missing <= ctx.unread();
    // If the rest isn't all there, its last DEM_UNREAD_MIN bytes are left, to be taken in one go
    // later. A rest no longer than that waits untouched.
    const u32 more =
        isWhole ? missing : std::min(ctx.unread(), missing - std::min(missing, DEM_UNREAD_MIN));
    if (more != 0)
        memcpy(block + gathered, ctx.window.data + ctx.window.position, more);
    gathered += more;
    ctx.window.position += more;
    return gathered < size ? ISODEMUX_NEED_DATA : ISODEMUX_OK;
}

u32 get_frame_from_net(ISODEMUX_CTX &ctx, ISODEMUX_PROCESS_PARAM &param)
{
    // One index a call: each can take long.
    const bool isBetweenFilms = !ctx.film.isIndexRead;
    u32 status = readFilm(ctx, param);
    // Before an index has been read, a new film interrupts nothing, so its index can be tried at
    // once. Inside a film that was being played, its beginning is reported as ISODEMUX_FRAG_END
    // instead, and the next call goes on with it.
    if (status == isoFilmBegins && isBetweenFilms)
        status = readFilm(ctx, param);
    return status == isoFilmBegins ? u32{ISODEMUX_FRAG_END} : status;
}

} // namespace dsp
