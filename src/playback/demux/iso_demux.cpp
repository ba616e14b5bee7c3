// The four calls of the MP4 demultiplexer.
#include "playback/demux/iso_demux.h"

#include <cstring>
#include <memory>
#include <new>
#include <utility>

#include "playback/demux/iso_context.h"

using namespace dsp;

namespace {

// A stream's frame has room in front for the configuration.
constexpr u32 streamMemory = 2 * isoBufferSize + isoConfigMax;
// The caller's memory may begin anywhere.
constexpr u32 contextMemory = sizeof(ISODEMUX_CTX) + alignof(ISODEMUX_CTX);

// On failure the file may still be open; ISODemux_Create then closes it through closeAfter.
u32 openFilm(ISODEMUX_CTX &ctx)
{
    const u32 status = iso_fopen(ctx.path, "rb", &ctx.file);
    return status == ISODEMUX_OK ? findIndex(ctx.file, ctx.moovOffset, ctx.moovSize) : status;
}

/** A failing close counts first. */
u32 closeAfter(ISODEMUX_CTX &ctx, u32 status)
{
    const u32 closed = iso_fclose(&ctx.file);
    return closed != ISODEMUX_OK ? closed : status;
}

u32 readFileIndex(ISODEMUX_CTX &ctx, u32 room)
{
    constexpr u32 boxHeader = 8;
    u8 header[boxHeader];
    u32 status = iso_fseek(ctx.file, ctx.moovOffset, SEEK_SET);
    if (status == ISODEMUX_OK)
        status = iso_fread(header, 1, boxHeader, ctx.file);
    if (status != ISODEMUX_OK)
        return status;
    const u32 size = ByteReader(header).word();
    // The size includes the 8 header bytes: with room for 1200, a box of 1200 passes and 1192
    // bytes are read. Sizes 0 to 7 are refused here, or the subtraction below would wrap around.
    if (size < boxHeader || size > room) // or longer than when the memory was measured
        return ISODEMUX_ERR_FORMAT;
    status = iso_fread(ctx.index, 1, size - boxHeader, ctx.file);
    return status == ISODEMUX_OK ? readIndex(ctx, {ctx.index, size - boxHeader}) : status;
}

/** Nothing is ready when the frame is empty. */
void set_output_info(ISODEMUX_CTX &ctx, ISODEMUX_PROCESS_PARAM &param)
{
    ISODEMUX_OUTPUT &output = ctx.film.output;
    // A call that moves to another place gets its output even without a frame.
    if (output.dataLen == 0 && param.locateMode == ISODEMUX_LOCATE_NONE)
        return;
    output.word1 = -1;
    output.word3 = -1;
    output.hasStartCodes = 1;
    output.unitEnd = 1;
    output.frameEnd = 1;
    output.encrypt = 0;
    output.hasComposition = ctx.film.hasComposition;
    // The exchange returns the old value, so this is 1 for the first output of a film and 0 from
    // then on.
    output.isFirst = !std::exchange(ctx.film.hasBegun, 1);
    param.output = &output;
}

} // namespace

// For a file this opens it, measures the index and closes it again; ISODemux_Create opens it anew.
u32 ISODemux_GetMemSize(ISODEMUX_PARAM *param)
{
    if (!param)
        return ISODEMUX_ERR_PARAM;
    if (param->mode == ISODEMUX_INPUT_NET) {
        param->mem_size = contextMemory + streamMemory;
        return ISODEMUX_OK;
    }
    if (param->mode != ISODEMUX_INPUT_FILE)
        return ISODEMUX_ERR_UNSUPPORT;
    if (!param->path)
        return ISODEMUX_ERR_PARAM;
    FILE *file = nullptr;
    u32 status = iso_fopen(param->path, "rb", &file);
    if (status != ISODEMUX_OK)
        return status;
    u64 offset = 0;
    status = findIndex(file, offset, param->moovSize);
    // Closed before the search's status is looked at, so that a failed search leaves no file open.
    if (const u32 closed = iso_fclose(&file); closed != ISODEMUX_OK)
        return closed;
    // No room for frames is counted, since those of a file go into the buffer that the caller
    // passes to ISODemux_Process.
    if (status == ISODEMUX_OK)
        param->mem_size = static_cast<u32>(contextMemory + param->moovSize);
    return status;
}

u32 ISODemux_Create(ISODEMUX_PARAM *param, void **handle)
{
    if (!param || !handle || !param->mem)
        return ISODEMUX_ERR_PARAM;
    if (param->mode != ISODEMUX_INPUT_NET && param->mode != ISODEMUX_INPUT_FILE)
        return ISODEMUX_ERR_UNSUPPORT;
    const bool isFile = param->mode == ISODEMUX_INPUT_FILE;
    // For a file this covers the context alone; readFileIndex checks the index against the rest. A
    // path may have 4095 characters, which leaves room for the terminating zero.
    if (param->mem_size < contextMemory + (isFile ? 0 : streamMemory) ||
        (isFile && (!param->path || strlen(param->path) >= isoPathMax)))
        return ISODEMUX_ERR_PARAM;

    // The buffers behind it are written before they are read.
    void *start = param->mem;
    size_t size = param->mem_size;
    // The alignment reserve in contextMemory keeps std::align from failing. The empty parentheses
    // zero the whole context, film and window offset included.
    ISODEMUX_CTX &ctx =
        *new (std::align(alignof(ISODEMUX_CTX), sizeof(ISODEMUX_CTX), start, size)) ISODEMUX_CTX();
    ctx.user[0] = param->user[0];
    ctx.user[1] = param->user[1];
    ctx.mode = param->mode;
    ctx.index = reinterpret_cast<u8 *>(&ctx + 1);
    if (isFile) {
        strcpy(ctx.path, param->path);
        u32 status = openFilm(ctx);
        if (status == ISODEMUX_OK)
            status = readFileIndex(ctx, param->mem_size - contextMemory);
        // The caller gets no handle on failure and so could not close the file itself.
        if (status != ISODEMUX_OK)
            return closeAfter(ctx, status);
    } else {
        // Behind the 2 MiB of the index come 1024 bytes for a configuration, then 2 MiB for the
        // frame.
        ctx.frame = ctx.index + isoBufferSize + isoConfigMax;
    }
    *handle = &ctx;
    return ISODEMUX_OK;
}

u32 ISODemux_Process(ISODEMUX_PROCESS_PARAM *param, void *handle)
{
    if (!param || !handle)
        return ISODEMUX_ERR_PARAM;
    ISODEMUX_CTX &ctx = *static_cast<ISODEMUX_CTX *>(handle);
    const bool isFile = ctx.mode == ISODEMUX_INPUT_FILE;
    // A stream may come without data when it is only told to move; its window is then empty.
    if (!param->data && (isFile || param->locateMode == ISODEMUX_LOCATE_NONE))
        return ISODEMUX_ERR_PARAM;
    // Stays null when the call succeeds without a frame, so the caller has to test it as well as
    // the status.
    param->output = nullptr;
    ctx.film.output.dataLen = 0;

    u32 status = ISODEMUX_OK;
    if (isFile) {
        ctx.frame = param->data;
        ctx.frameCapacity = param->length;
        status = get_frame_from_file(ctx, *param);
    } else {
        ctx.window.data = param->data;
        ctx.window.length = param->data ? param->length : 0;
        ctx.window.position = 0;
        status = get_frame_from_net(ctx, *param);
        param->remaining = ctx.unread();
        // Advances by what was consumed: of 1000 bytes with 300 unread, by 700. The next window
        // must therefore begin with those 300, or position() no longer matches the film.
        ctx.window.offset += ctx.window.position;
    }
    if (status == ISODEMUX_OK)
        set_output_info(ctx, *param);
    return status;
}

// The memory remains the caller's; nothing is freed here.
u32 ISODemux_Destroy(void *handle)
{
    return handle ? iso_fclose(&static_cast<ISODEMUX_CTX *>(handle)->file)
                  : u32{ISODEMUX_ERR_PARAM};
}
