#include "analytics/md_alg.h"

#include <cstring>
#include <iterator>
#include <utility>

#include "analytics/library_memory.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "md_drv");

const u32 uiMtdAlgLevel[MD_LEVELS] = {5, 20, 40, 60, 90, 120, 150};

namespace {

constexpr MTD_SIZE pictureSize = {352, 288};
constexpr u32 pictureBytes = pictureSize.width * pictureSize.height;
constexpr u32 columns = pictureSize.width / MTD_BLOCK;
constexpr u32 rows = pictureSize.height / MTD_BLOCK;
constexpr u32 usualLevel = 3;
static_assert(rows == std::size(MD_GRID().rowMask));

i32 createLibrary(MTD_ALG_CTX &ctx)
{
    dsp::LibraryMemory memory("Md");
    if (MTD_GetMemSize(&ctx.size, memory.table) != MTD_OK) {
        LOG_ERROR("MTD Get Mem Size Failed !!!");
        return -1;
    }
    if (!memory.allocate()) {
        LOG_ERROR("MTD Malloc Mem Size Failed !!!");
        return -1;
    }
    if (MTD_Create(&ctx.size, memory.table, &ctx.handle) != MTD_OK) {
        LOG_ERROR("MTD Created Failed !!!");
        ctx.handle = nullptr;
        return -1;
    }
    memory.keep();
    return 0;
}

/** Allocates a buffer of the pictures' record that is not there yet. */
bool provide(u8 *&buffer, u32 size)
{
    constexpr u32 alignment = 128;
    if (!buffer)
        buffer = static_cast<u8 *>(SAL_memAlign(size, alignment, "Md"));
    return buffer;
}

i32 createMtd(MD_DEV_INFO &info)
{
    if (!info.alg)
        info.alg = dsp::allocRecord<MTD_ALG_CTX>("Md");
    if (!info.alg) {
        LOG_ERROR("MTD mem Malloc Failed !!!");
        return -1;
    }
    MTD_ALG_CTX &ctx = *info.alg;
    ctx.size = pictureSize;
    if (!ctx.handle && createLibrary(ctx) != 0)
        return -1;
    MTD_PICTURES &pictures = ctx.pictures;
    if (!provide(pictures.luma, pictureBytes) || !provide(pictures.previous, pictureBytes) ||
        !provide(pictures.blocks, rows * columns) || !provide(pictures.mask, rows * columns)) {
        LOG_ERROR("MTD mem Malloc Failed !!!");
        return -1;
    }
    pictures.stride = pictureSize.width;
    pictures.word20 = 10;
    ctx.level = usualLevel;
    LOG_INFO("Zor MTD init ok! ");
    return 0;
}

i32 processMtd(MTD_ALG_CTX *ctx, const u8 *luma, MD_RESULT &result)
{
    if (!ctx || !ctx->pictures.luma) {
        LOG_ERROR("Frame Cur is NULL !!!");
        return -1;
    }
    MTD_PICTURES &pictures = ctx->pictures;
    memcpy(pictures.luma, luma, pictureBytes);
    if (MTD_Process(ctx->handle, &pictures) != MTD_OK) {
        LOG_ERROR("MTD_Process Is Null !!!");
        return -1;
    }
    result = {};
    const u32 threshold = uiMtdAlgLevel[ctx->level];
    const u8 *block = pictures.blocks;
    for (u32 &mask : result.grid.rowMask)
        for (u32 column = 0; column < columns; column++)
            if (*block++ >= threshold) {
                mask |= 1U << column;
                result.count++;
            }
    std::swap(pictures.luma, pictures.previous);
    return 0;
}

/** Whether the module works with the motion library; another one has nothing to do here. */
bool usesLibrary(i32 &result)
{
    u32 type = Mtd_drvGetDrvCtrl()->algType;
    result = type == MD_ALG_SMD ? 0 : -1;
    if (type != MD_ALG_MTD && type != MD_ALG_SMD)
        LOG_ERROR("Not Supported Alg Type %d !!!", type);
    return type == MD_ALG_MTD;
}

} // namespace

i32 MD_algCreate(MD_DEV_INFO *info)
{
    i32 result;
    if (!usesLibrary(result))
        return result;
    if (createMtd(*info) != 0) {
        LOG_ERROR("MTD Alg Created Failed !!!");
        return -1;
    }
    return 0;
}

i32 MD_algSetPrm(MD_DEV_INFO *info, const MD_PARAM *prm)
{
    if (!info || !prm) {
        LOG_ERROR("%s", info ? "Md prm is NULL !!!" : "Md Info is NULL !!!");
        return -1;
    }
    i32 result;
    if (!usesLibrary(result))
        return result;
    if (!info->alg) {
        LOG_ERROR("Mtd Is Not Created !!!");
        return -1;
    }
    info->alg->level = prm->level;
    LOG_INFO("Mtd Set Prm Level is %d !!!", prm->level);
    return 0;
}

i32 MD_algProc(MD_DEV_INFO *info, const u8 *luma, MD_RESULT *result)
{
    if (!info || !luma || !result) {
        LOG_ERROR("%s", !info   ? "Md Info Is Null !!!"
                        : !luma ? "Md Frame Addr Is Null !!!"
                                : "Md Result Addr Is Null !!!");
        return -1;
    }
    i32 answer;
    if (!usesLibrary(answer))
        return answer;
    if (processMtd(info->alg, luma, *result) != 0) {
        LOG_ERROR("MTD Alg Proc Failed !!!");
        return -1;
    }
    return 0;
}

i32 MD_algDelete()
{
    return 0;
}
