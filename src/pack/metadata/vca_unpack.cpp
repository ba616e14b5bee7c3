// Reads the private blocks of received streams.
#include "pack/metadata/vca_unpack.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "pack/metadata/private_block.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/mutex.h"

LOG_SOURCE("DSP_VENC", "vca_venc");

namespace {

constexpr u32 receivedTargets = 10;

struct VCA_UNPACK_CHN {
    IVS_PARAM ivs;
    PRIV_PROCESS_OUT assembled; // of the thread that brings the blocks
    PRIV_PROCESS_OUT published;
    SAL_MUTEX *lock; // of `published`, and of `assembled` where others touch it
};

VCA_UNPACK_CHN unpackChannels[VCA_UNPACK_CHN_MAX];

/** The channel, or nullptr with a log line. */
VCA_UNPACK_CHN *findChannel(u32 chan)
{
    if (chan < VCA_UNPACK_CHN_MAX)
        return &unpackChannels[chan];
    LOG_ERROR("chn(%u) is large(%u)!", chan, VCA_UNPACK_CHN_MAX);
    return nullptr;
}

/** The channel of a block; each complaint is logged. */
VCA_UNPACK_CHN *findChannel(u32 chan, const VCA_PRIV_BLOCK *block)
{
    VCA_UNPACK_CHN *chn = findChannel(chan);
    if (chn && !block) {
        LOG_ERROR("pstDemBuf is NULL!");
        return nullptr;
    }
    return chn;
}

/** The four texts of a face, each with ';' before it. */
void joinTexts(PRIV_FACE_ENTRY &face, const u8 *texts)
{
    u32 length = 0;
    for (u32 line = 0; line < POS_LINES; line++) {
        POS_TEXT text;
        memcpy(&text, texts + line * sizeof(text), sizeof(text));
        length += snprintf(face.text + length, sizeof(face.text) - length, ";%.*s",
                           int{sizeof(text.text)}, text.text);
        length = std::min<u32>(length, sizeof(face.text) - 1);
    }
}

} // namespace

i32 Vca_vencUnPackInit(u32 chan)
{
    VCA_UNPACK_CHN *chn = findChannel(chan);
    if (!chn)
        return -1;
    if (!chn->ivs.buffer)
        chn->ivs.buffer = static_cast<u8 *>(SAL_memAlloc(PRIV_IVS_MAX, "Vca"));
    if (!chn->ivs.buffer) {
        LOG_ERROR("buf is NULL!");
        return -1;
    }
    chn->ivs.bufferSize = PRIV_IVS_MAX;
    if (!chn->lock && SAL_mutexCreate(SAL_MUTEX_NORMAL, &chn->lock) != 0)
        return -1;
    LOG_INFO("Chn %d UnPack Privt Init Success ", chan);
    return 0;
}

i32 Vca_vencUnPackData(u32 chan, const VCA_PRIV_BLOCK *block)
{
    if (!findChannel(chan))
        return -1;
    if (!block) {
        LOG_ERROR("pstBuff is NULL!");
        return -1;
    }
    if (block->type != PRIV_BLOCK_IVS && block->type != PRIV_BLOCK_POS)
        return 0;
    const auto unpack = block->type == PRIV_BLOCK_IVS ? Vca_vencUnPackIvs : Vca_vencUnPackPos;
    if (unpack(chan, block) != 0) {
        LOG_ERROR("Vca_vencUnPackIvs chn %d error", chan);
        return -1;
    }
    if (block->type == PRIV_BLOCK_POS && Vca_vencDecUpdateResult(chan) != 0) {
        LOG_ERROR("Vca_vencDecUpdateResult chn %d error", chan);
        return -1;
    }
    return 0;
}

i32 Vca_vencUnPackIvs(u32 chan, const VCA_PRIV_BLOCK *block)
{
    VCA_UNPACK_CHN *chn = findChannel(chan, block);
    if (!chn)
        return -1;
    if (!block->payload || block->length > chn->ivs.bufferSize) {
        LOG_ERROR("no room for %u bytes", block->length);
        return -1;
    }
    memcpy(chn->ivs.buffer, block->payload, block->length);
    chn->ivs.dataLength = block->length;
    VCA_TARGET targets[receivedTargets] = {};
    IVS_META_DATA meta = {0, receivedTargets, targets};
    if (IVS_META_DATA_sys_parse_com(&meta, &chn->ivs) != IVS_OK) {
        LOG_ERROR("IVS_META_DATA_sys_parse_com error");
        return -1;
    }
    if (Priv_ConvertToPrivProcessOut(&meta, &chn->assembled) != 0) {
        chn->assembled.faceNum = 0;
        LOG_ERROR("Priv_ConvertToPrivProcessOut error!");
        return -1;
    }
    chn->assembled.time = block->timeStamp;
    return 0;
}

i32 Vca_vencUnPackPos(u32 chan, const VCA_PRIV_BLOCK *block)
{
    VCA_UNPACK_CHN *chn = findChannel(chan, block);
    if (!chn)
        return -1;
    if (!block->payload) {
        LOG_ERROR("pstTiOsdInfo is NULL!");
        return -1;
    }
    if (block->length < sizeof(POS_HEADER))
        return 0;
    POS_HEADER header;
    memcpy(&header, block->payload, sizeof(header));
    constexpr u32 faceSize = POS_LINES * sizeof(POS_TEXT);
    const u32 received = static_cast<u32>(block->length - sizeof(header)) / faceSize;
    const u32 faces = std::min({header.textNum / POS_LINES, received, PRIV_FACE_MAX});
    for (u32 i = 0; i < faces; i++)
        joinTexts(chn->assembled.face[i], block->payload + sizeof(header) + i * faceSize);
    return 0;
}

i32 Vca_vencDecClearResult(u32 chan)
{
    VCA_UNPACK_CHN *chn = findChannel(chan);
    if (!chn)
        return -1;
    dsp::MutexGuard guard(chn->lock);
    chn->assembled = {};
    chn->published = {};
    return 0;
}

i32 Vca_vencDecUpdateResult(u32 chan)
{
    VCA_UNPACK_CHN *chn = findChannel(chan);
    if (!chn)
        return -1;
    dsp::MutexGuard guard(chn->lock);
    if (Priv_HalCpyPrivResult(&chn->assembled, &chn->published) != 0) {
        LOG_ERROR("Priv_HalCpyPrivResult error!");
        return -1;
    }
    return 0;
}

i32 Vca_vencDecGetResult(u32 chan, PRIV_PROCESS_OUT *out)
{
    VCA_UNPACK_CHN *chn = findChannel(chan);
    if (!chn || !out)
        return -1;
    dsp::MutexGuard guard(chn->lock);
    *out = chn->published;
    return 0;
}
