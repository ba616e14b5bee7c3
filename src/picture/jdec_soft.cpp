// Software JPEG decoding in place: the library writes its planes into the caller's buffer, where
// they are then put together as NV12.
#include "picture/jdec_soft.h"

#include <algorithm>
#include <cstring>

#include "picture/jdec_drv.h"
#include "picture/jdec_picture.h"
#include "platform/align.h"
#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "jdec_drv");

namespace {

constexpr u32 memTabCount = 2;
constexpr u32 workAlign = 128;
constexpr u32 notableSize = 1024 * 1024; // heap blocks from here on are reported
constexpr u32 tooLittlePercent = 80;     // a picture decoded further than this is one
constexpr i32 processOption = 8;

// --- Plan of the output buffer ------------------------------------------------------------------

/** The library writes finished NV12 for 4:2:0, else a plane for each component. */
struct BaselinePlan {
    explicit BaselinePlan(const QJAJPGD_IMAGE_INFO &info)
        : isFinished(info.sampling == QJAJPGD_SAMPLING_420), components(info.components),
          planeSize(u64(dsp::alignUp(info.width, 32)) * dsp::alignUp(info.height, 32))
    {
        u64 nv12Size = u64(dsp::alignDown(info.width, 2)) * dsp::alignDown(info.height, 2) * 3 / 2;
        if (components == 4) // converted to the front of the buffer afterwards
            convertedSize = nv12Size;
        size = isFinished ? nv12Size : components * planeSize + convertedSize;
    }

    void place(u8 *buf, QJAJPGD_OUTPUT &out) const
    {
        for (u32 i = 0; i < (isFinished ? 3 : 4); i++)
            out.plane[i] = buf + convertedSize + i * planeSize;
    }

    bool isFinished;
    u32 components;
    u64 planeSize;
    u64 convertedSize = 0;
    u64 size;
};

/** The library first collects the coefficients of the whole picture. */
struct ProgressivePlan {
    explicit ProgressivePlan(const QJAJPGD_IMAGE_INFO &info)
        : components(info.components), line(dsp::alignUp(info.width, 128))
    {
        u32 across = 1, down = 1; // blocks of an MCU
        for (u32 i = 0; i < components; i++) {
            u32 factors = info.sampling >> (24 - 8 * i) & 0xFF;
            across = std::max(across, factors >> 4);
            down = std::max(down, factors & 15);
            blocks[i] = (factors >> 4) * (factors & 15);
        }
        u64 mcus = u64((info.width + 8 * across - 1) / (8 * across)) *
                   ((info.height + 8 * down - 1) / (8 * down));
        u64 allBlocks = 0;
        for (u64 &count : blocks) {
            count *= mcus;
            allBlocks += count;
        }
        flagBytes = (allBlocks + 127) / 128 * 128;
        size = u64(components) * 16 * line + flagBytes + blockBytes * allBlocks;
    }

    /** 16 lines lie in front of each coefficient area; the plane's picture begins in them. */
    void place(u8 *buf, QJAJPGD_IMAGE_INFO &info, QJAJPGD_OUTPUT &out) const
    {
        u8 *flags = buf;
        u8 *area = buf + flagBytes;
        for (u32 i = 0; i < components; i++) {
            area += 16 * line;
            info.blockFlags[i] = flags;
            info.coefficients[i] = area;
            out.plane[i] = area - 8 * line;
            flags += blocks[i];
            area += blockBytes * blocks[i];
        }
    }

    static constexpr u32 blockBytes = 128; // 64 coefficients

    u32 components;
    u32 line;
    u64 blocks[4] = {}; // of each component
    u64 flagBytes;      // one byte for each block
    u64 size;
};

// --- NV12 out of what the library wrote ---------------------------------------------------------

/** Moves lines within a buffer to another place and pitch, which may overlap the old ones. */
void moveLines(u8 *to, u32 toPitch, const u8 *from, u32 fromPitch, u32 width, u32 lines)
{
    if (to == from && toPitch == fromPitch)
        return;
    // Lines that move on go last to first, those that move back (the first ones) first to last.
    u32 rest = lines;
    for (; rest > 0; rest--) {
        u8 *target = to + size_t(toPitch) * (rest - 1);
        const u8 *source = from + size_t(fromPitch) * (rest - 1);
        if (target <= source)
            break;
        memmove(target, source, width);
    }
    for (; rest > 0; rest--, to += toPitch, from += fromPitch)
        memmove(to, from, width);
}

struct ChromaPlane {
    const u8 *data;
    u32 pitch;
};

void joinChroma(u8 *out, u32 stride, ChromaPlane u, ChromaPlane v, u32 width, u32 lines)
{
    for (u32 y = 0; y < lines; y++, out += stride, u.data += u.pitch, v.data += v.pitch) {
        u8 *__restrict pairs = out;
        for (u32 x = 0; x < width; x++) {
            pairs[2 * x] = u.data[x];
            pairs[2 * x + 1] = v.data[x];
        }
    }
}

/** Gives finished NV12 without gaps its stride: the chroma goes first to make room. */
void spreadLines(u8 *buffer, const dsp::DecodedLayout &layout)
{
    u32 width = layout.width, height = layout.height;
    moveLines(buffer + layout.lumaSize(), layout.stride, buffer + size_t(width) * height, width,
              width, height / 2);
    moveLines(buffer, layout.stride, buffer, width, width, height);
}

/**
 * Puts the planes in the buffer together as NV12. Chroma that the picture would overwrite waits
 * behind it, or else on the heap: answers the heap bytes that it took, or -1.
 */
i32 joinPlanes(const QJAJPGD_OUTPUT &planes, const dsp::DecodedLayout &layout, SAL_FRAME_BUF &out)
{
    u8 *buffer = out.virAddr[0];
    u8 *end = buffer + layout.size();
    size_t size = size_t(planes.pitch[1]) * layout.height / 2; // U and V are alike
    ChromaPlane chroma[] = {{planes.plane[1], planes.pitch[1]}, {planes.plane[2], planes.pitch[2]}};

    size_t moved = 0;
    for (const ChromaPlane &plane : chroma)
        moved += plane.data < end ? size : 0;
    u8 *aside = std::max(end, planes.plane[2] + size);
    u8 *heapCopy = nullptr;
    if (moved > 0 && aside + moved >= buffer + out.bufLen) {
        aside = heapCopy = static_cast<u8 *>(SAL_memAlloc(moved, "jpgdecTmp"));
        if (!heapCopy)
            return -1;
    }
    for (ChromaPlane &plane : chroma) {
        if (plane.data >= end)
            continue;
        memcpy(aside, plane.data, size);
        plane.data = aside;
        aside += size;
    }

    moveLines(buffer, layout.stride, planes.plane[0], planes.pitch[0], layout.width, layout.height);
    joinChroma(buffer + layout.lumaSize(), layout.stride, chroma[0], chroma[1], layout.width / 2,
               layout.height / 2);
    if (!heapCopy)
        return 0;
    SAL_allocMemFree(heapCopy);
    return moved;
}

/** Makes the caller's NV12 out of what the library wrote; answers as joinPlanes does. */
i32 finishPicture(void *handle, const QJAJPGD_IMAGE_INFO &info, QJAJPGD_OUTPUT &decoded,
                  const dsp::DecodedLayout &layout, SAL_FRAME_BUF &out)
{
    if (decoded.format != QJAJPGD_FORMAT_PLANES) {
        u8 *buffer = out.virAddr[0];
        if (info.sampling == QJAJPGD_SAMPLING_420) {
            spreadLines(buffer, layout);
            return 0;
        }
        u32 size = layout.width * layout.height;
        u8 *const planes[] = {buffer, buffer + size, buffer + size * 5 / 4};
        QJAJPGD_FormatConvert(handle, &decoded, planes);
        std::copy_n(planes, std::size(planes), decoded.plane);
    }
    return joinPlanes(decoded, layout, out);
}

} // namespace

u64 dsp::jpegRoom(const SAL_FRAME_BUF &picture, u32 align)
{
    QJAJPGD_STREAM stream = {picture.virAddr[0], picture.bufLen};
    QJAJPGD_IMAGE_INFO info = {};
    if (!stream.data || QJAJPGD_GetImageInfo(&stream, &info) != QJAJPGD_OK)
        return 0;
    // Of a progressive picture's plan a byte has to be left over.
    const u64 planned = info.progressive ? ProgressivePlan(info).size + 1 : BaselinePlan(info).size;
    return std::max(planned, DecodedLayout(info.width, info.height, align).size());
}

i32 Jdec_drvJpgBuf(QJAJPGD_IMAGE_INFO *pInfo, u8 *buf, u32 bufLen, QJAJPGD_OUTPUT *pOutRec, void *)
{
    // Only what the library writes to is cleared: the caller may lend a much larger buffer.
    if (pInfo->progressive) {
        ProgressivePlan plan(*pInfo);
        if (plan.size >= bufLen) {
            LOG_ERROR("decBufLen %d setBufLen %d ", bufLen, u32(plan.size));
            return JDEC_BUFFER_TOO_SMALL;
        }
        memset(buf, 0, plan.size);
        plan.place(buf, *pInfo, *pOutRec);
        return 0;
    }
    BaselinePlan plan(*pInfo);
    if (plan.size > bufLen) {
        LOG_ERROR("pix_format 0x%x yuvMemLen %d decMemLen %d decBufLen %d num_components %d ",
                  pInfo->sampling, u32(plan.convertedSize), u32(plan.size), bufLen,
                  plan.components);
        return JDEC_BUFFER_TOO_SMALL;
    }
    memset(buf, 0, plan.size);
    plan.place(buf, *pOutRec);
    return 0;
}

i32 Jdec_drvMallocMemTab(void *pBase[], const QJAJPGD_MEM_TAB pMemTab[], u32 count)
{
    for (u32 i = 0; i < count; i++) {
        if (pMemTab[i].size == 0)
            continue;
        pBase[i] = SAL_memAlign(dsp::alignUp(pMemTab[i].size, workAlign), workAlign, "Jdec");
        if (!pBase[i]) {
            LOG_ERROR("dec memTab alloc failed!");
            return -1;
        }
    }
    return 0;
}

void Jdec_drvFreeMemTab(void *pBase[], const QJAJPGD_MEM_TAB[], u32 count)
{
    for (u32 i = 0; i < count; i++) {
        SAL_allocMemFree(pBase[i]);
        pBase[i] = nullptr;
    }
}

i32 Jdec_drvSoftJpgProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    if (!pPic || !pOut) {
        LOG_ERROR("jpg input null! %p %p", pPic, pOut);
        return -1;
    }
    if (!pPic->virAddr[0] || pPic->bufLen == 0) {
        LOG_ERROR("jpg input null err ! 0x%x %d", uintptr_t(pPic->virAddr[0]), pPic->bufLen);
        return -1;
    }
    if (!pOut->virAddr[0]) {
        LOG_ERROR("pFrameBuf alloc failed");
        return -1;
    }

    QJAJPGD_STREAM stream = {pPic->virAddr[0], pPic->bufLen};
    QJAJPGD_IMAGE_INFO info = {};
    if (i32 result = QJAJPGD_GetImageInfo(&stream, &info); result != QJAJPGD_OK) {
        LOG_ERROR("QJAJPGD_GetImageInfo err 0x%x", result);
        return -1;
    }
    dsp::DecodedLayout layout(info.width, info.height, pOut->align);
    if (!layout.fits(*pOut)) {
        LOG_ERROR("decBufLen %d setBufLen %d ", pOut->bufLen, u32(layout.size()));
        return JDEC_BUFFER_TOO_SMALL;
    }
    QJAJPGD_OUTPUT decoded = {};
    if (i32 result = Jdec_drvJpgBuf(&info, pOut->virAddr[0], pOut->bufLen, &decoded, nullptr)) {
        LOG_ERROR("Jdec_drvJpgBuf err 0x%x", result);
        return result;
    }

    // The library may change the file that it decodes: it gets a copy.
    auto file = static_cast<u8 *>(SAL_memAlloc(stream.size, "jpgdecTmp"));
    if (!file) {
        LOG_ERROR("malloc decSrcJpegBuf failed");
        return -1;
    }
    dsp::Cleanup freeFile([&] { SAL_allocMemFree(file); });
    memcpy(file, stream.data, stream.size);
    stream.data = file;

    // The library's instance lives in its work memory: there is no call to release it.
    QJAJPGD_MEM_TAB memTab[QJAJPGD_MEM_TAB_COUNT] = {};
    if (i32 result = QJAJPGD_GetMemSize(&info, memTab); result != QJAJPGD_OK) {
        LOG_ERROR("QJAJPGD_GetMemSize err 0x%x", result);
        return -1;
    }
    void *work[memTabCount] = {};
    dsp::Cleanup freeWork([&] { Jdec_drvFreeMemTab(work, memTab, memTabCount); });
    if (Jdec_drvMallocMemTab(work, memTab, memTabCount) != 0)
        return -1;
    for (u32 i = 0; i < memTabCount; i++)
        memTab[i].base = work[i];
    if (u32 size = memTab[0].size + memTab[1].size; size > notableSize)
        LOG_INFO("jdec handle size %d", size);

    void *handle = nullptr;
    if (i32 result = QJAJPGD_Create(&info, memTab, &handle); result != QJAJPGD_OK) {
        LOG_ERROR("QJAJPGD_Create failed ret 0x%x ", result);
        return -1;
    }
    i32 result = QJAJPGD_Process(handle, &stream, processOption, &decoded, sizeof(decoded));
    if (result != QJAJPGD_OK && result != QJAJPGD_PARTLY &&
        decoded.decodedPercent <= tooLittlePercent) {
        LOG_ERROR("QJAJPGD_Process err %x partial_decoded_ratio %d", result,
                  decoded.decodedPercent);
        return -1;
    }
    if (dsp::alignDown(decoded.width, 2) != layout.width ||
        dsp::alignDown(decoded.height, 2) != layout.height) {
        LOG_ERROR("resolution or format err! %d %d ,%d %d,%d 0x%x", info.width, info.height,
                  decoded.width, decoded.height, decoded.format, info.sampling);
        return -1;
    }

    i32 heapCopy = finishPicture(handle, info, decoded, layout, *pOut);
    if (heapCopy < 0) {
        LOG_ERROR("malloc pstUaddr failed");
        return -1;
    }
    if (u64(stream.size) + heapCopy >= notableSize)
        LOG_WARN("jdec srcBakBuf size %d, Udata bak buf size %d ", stream.size, heapCopy);
    layout.describe(*pOut);
    return 0;
}
