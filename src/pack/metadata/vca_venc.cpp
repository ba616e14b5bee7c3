// Builds the analysis packets of a picture and writes them into its stream's pools.
#include "pack/vca_venc.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "pack/analysis_result.h"
#include "pack/byte_writer.h"
#include "pack/metadata/private_block.h"
#include "pack/mux.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/stream_pools.h"

// Turns the analysis result of one picture into two private blocks, one with the faces as a
// metadata stream and one with their texts, and writes them packed into the network and recording
// pools. The init gives the channels their metadata buffers beforehand. For each picture
// Vca_vencMakeAlgPack then fetches the result, cuts it to the part that the stream shows, builds
// both blocks on its stack and only then packs and writes them. The packets share one output
// buffer, so each is in its pool before the next is packed.
LOG_SOURCE("DSP_VENC", "vca_venc");

namespace {

// One slot for each packing channel. ivs lasts from picture to picture and holds the buffer from
// the init, while result is cleared and fetched anew. No lock guards a slot, so calls for the same
// channel must not overlap.
struct VCA_VENC_CHN {
    IVS_PARAM ivs; // the last metadata stream
    PRIV_PROCESS_OUT result;
};

VCA_VENC_CHN packChannels[VCA_VENC_CHN_MAX];

// Stands in the head of a metadata block and also opens the sync command.
constexpr u8 ivsInfo[PRIV_INFO_SIZE] = {0, 1, 1, 0, 0, 3, 0, 0};
constexpr u8 posInfo[PRIV_INFO_SIZE] = {0, 7, 1, 1, 1, 1, 1, 1};

struct IvsBlock {
    u8 head[PRIV_HEAD_SIZE];
    u8 stream[PRIV_IVS_MAX];
};

struct PosBlock {
    u8 head[PRIV_HEAD_SIZE];
    POS_HEADER header;
    POS_TEXT texts[PRIV_FACE_MAX * POS_LINES];
};
// The block is sent as it lies in memory, so padding or a changed field would shift what a
// receiver reads.
static_assert(sizeof(PosBlock) == 7740);

/** A finished block; empty when it could not be made. */
using Bytes = std::span<const u8>;

/** Writes a block's head, which tells the length of what lies behind it. */
template <typename Block>
Bytes closeBlock(Block &block, PRIV_BLOCK_TYPE type, const u8 (&info)[PRIV_INFO_SIZE], u32 length)
{
    dsp::ByteWriter out(block.head);
    out.byte(0);
    out.byte(type);
    // The length counts words of four bytes. It includes the info bytes but not the four bytes
    // that end with this field, and the division drops a remainder.
    out.half((PRIV_INFO_SIZE + length) / 4);
    out.copy(info, sizeof(info));
    // The span points into the caller's block, which has to outlive it.
    return {reinterpret_cast<const u8 *>(&block), PRIV_HEAD_SIZE + length};
}

/** Moves an edge and a length into a part, and cuts them there; false when nothing is left. */
bool moveInto(float start, float length, float &edge, float &size)
{
    edge = (edge - start) / length;
    size /= length;
    // An edge in front of the part costs the size what sticks out. With a part from 0.25 of length
    // 0.5, an edge at 0.125 and a size of 0.25 become -0.25 and 0.5, and then 0 and 0.25.
    if (edge < 0) {
        size += edge;
        edge = 0;
    }
    // An edge beyond 1 makes this negative, so a face behind the part is dropped as well.
    size = std::min(size, 1 - edge);
    return size > 0;
}

/** Keeps the faces in the part that the stream shows. */
void showPart(const NORM_RECT &part, PRIV_PROCESS_OUT &result)
{
    u32 left = 0;
    // Each face is a copy, because moveInto changes it even when it then rejects it. Those kept
    // move forward in the same array; left never passes the entry being read, so nothing unread is
    // overwritten and the order stays.
    for (PRIV_FACE_ENTRY face : std::span(result.face, result.faceNum))
        if (moveInto(part.x, part.w, face.rect.x, face.rect.w) &&
            moveInto(part.y, part.h, face.rect.y, face.rect.h))
            result.face[left++] = face;
    result.faceNum = left;
}

// --- Texts -------------------------------------------------------------------------------------

u32 thousandths(float fraction)
{
    // A negative float must not be cast to an unsigned type, hence the floor of 0. The rest is cut
    // off: 0.5247 gives 524.
    return static_cast<u32>(std::max(fraction, 0.0F) * 1000);
}

/** The parts of the face's text, one below the other; the last one with the picture's time. */
void writeTexts(POS_TEXT *texts, const PRIV_FACE_ENTRY &face, float lineHeight, u64 timeStamp)
{
    std::string_view left = face.text;
    for (u32 line = 0; line < POS_LINES; line++) {
        // Without a further ';' the part is all that is left, and the min below keeps
        // remove_prefix within the text. Lines beyond the last part get none, and parts beyond the
        // last line are dropped.
        const std::string_view part = left.substr(0, left.find(';'));
        left.remove_prefix(std::min(part.size() + 1, left.size()));
        // The part has no terminating zero, so the format gets its length, which has to be an int.
        const int length = static_cast<int>(part.size());

        POS_TEXT &text = texts[line];
        // The caller's block is uninitialised; clearing keeps old stack contents out of the stream
        // behind a short text.
        text = {};
        text.x = thousandths(face.rect.x);
        // With a height of 1080 a line takes 26 / 1080, so a face at 0.5 has its first line at 500
        // and the next at 524.
        text.y = thousandths(face.rect.y + static_cast<float>(line) * lineHeight);
        text.size = sizeof(text);
        // Covers place and size only, not the characters.
        text.checkSum = text.x + text.y + text.size;
        if (line + 1 < POS_LINES)
            snprintf(text.text, sizeof(text.text), "%.*s", length, part.data());
        else
            snprintf(text.text, sizeof(text.text), "%.*s pts:%llums", length, part.data(),
                     timeStamp);
    }
}

POS_HEADER describeTexts(const VCA_VENC_PICTURE &picture, u32 textNum)
{
    POS_HEADER header = {
        .mark = {'T', 'E', 'X', 'T'},
        .fields = {0, 1, 1, 0},
        .textNum = static_cast<u16>(textNum),
        .reserved14 = {},
        .fields28 = {12, 24},
        .width = picture.width,
        .height = picture.height,
        .length = static_cast<u32>(sizeof(POS_HEADER) + textNum * sizeof(POS_TEXT)),
        .checkSum = 0,
    };
    // The four letters enter the sum as one number in the machine's byte order. The first and last
    // of fields are left out, which changes nothing as long as they are 0.
    u32 mark;
    memcpy(&mark, header.mark, sizeof(mark));
    header.checkSum = mark + header.fields[1] + header.fields[2] + textNum + header.fields28[0] +
                      header.fields28[1] + header.width + header.height + header.length;
    return header;
}

Bytes makePosBlock(const VCA_VENC_PICTURE &picture, const PRIV_PROCESS_OUT &result, PosBlock &block)
{
    constexpr float linePixels = 26;
    const float height = static_cast<float>(picture.height);
    // The height divides the line height below, so 0 has to stop here.
    if (height < 1e-6F) {
        LOG_ERROR("height(%f) invalide!", static_cast<double>(height));
        return {};
    }
    // The block has room for the texts of PRIV_FACE_MAX faces.
    const u32 faces = std::min(result.faceNum, PRIV_FACE_MAX);
    for (u32 i = 0; i < faces; i++)
        writeTexts(&block.texts[POS_LINES * i], result.face[i], linePixels / height,
                   picture.timeStamp);
    // Only texts that were written count in the length, so the unfilled rest of the array is not
    // sent.
    block.header = describeTexts(picture, POS_LINES * faces);
    return closeBlock(block, PRIV_BLOCK_POS, posInfo, block.header.length);
}

// --- Metadata stream ---------------------------------------------------------------------------

Bytes makeIvsBlock(const VCA_VENC_PICTURE &picture, VCA_VENC_CHN &chn, IvsBlock &block)
{
    chn.ivs.width = static_cast<u16>(picture.width);
    chn.ivs.height = static_cast<u16>(picture.height);
    // Points behind the head in the caller's block, so closeBlock finds the stream in place and
    // copies nothing.
    IVS_PARAM stream = {0, 0, block.stream, sizeof(block.stream), 0};
    if (Priv_ConvertToIVSParam(&chn.ivs, &stream) != 0) {
        LOG_ERROR("Priv_ConvertToIVSParam error!");
        return {};
    }
    VCA_TARGET targets[PRIV_FACE_MAX] = {};
    IVS_META_DATA meta = {0, PRIV_FACE_MAX, targets};
    if (Priv_ConvertToVcaTargetList(&chn.result, &meta) != 0)
        return {};
    if (u32 status = IVS_META_DATA_to_system_com(&meta, &stream); status != IVS_OK) {
        LOG_ERROR("IVS_META_DATA_to_system_com error, error code = %x", status);
        return {};
    }
    if (Priv_ConvertToPrivIVSParam(&stream, &chn.ivs) != 0) {
        LOG_ERROR("Priv_ConvertToPrivIVSParam error!");
        return {};
    }
    return closeBlock(block, PRIV_BLOCK_IVS, ivsInfo, stream.dataLength);
}

// --- Into the pools ----------------------------------------------------------------------------

i32 pack(MUX_IN_DATA_BUFF &in, u32 handle, Bytes block)
{
    // The record is reused for each packet: handle, data and lengths change here, while time and
    // output buffer stay as the caller set them.
    in.uiChan = handle;
    in.pNaluAddr[0] = block.data();
    in.uiNaluLen[0] = static_cast<u32>(block.size());
    in.uiOutLen = 0;
    if (i32 result = dsp::packFrame(in)) {
        LOG_ERROR("MuxControl idx %d err %x", MUX_Process, result);
        return -1;
    }
    return 0;
}

i32 send(const VCA_VENC_PICTURE &picture, MUX_IN_DATA_BUFF &in, Bytes block)
{
    if (pack(in, picture.rtpHandle, block) != 0)
        return -1;
    const NET_POOL_WRITE write = {in.pOutBuf, in.uiOutLen, 0}; // the pool counts pictures only
    if (SystemPrm_writeToNetPool(picture.devChan, picture.subChan, &write) != 0) {
        LOG_ERROR("SystemPrm_writeToNetPool err");
        return -1;
    }
    return 0;
}

i32 record(const VCA_VENC_PICTURE &picture, MUX_IN_DATA_BUFF &in, Bytes block)
{
    if (pack(in, picture.psHandle, block) != 0)
        return -1;
    REC_POOL_WRITE write = {};
    write.data = in.pOutBuf;
    write.length = in.uiOutLen;
    write.frameType = REC_FRAME_PRIVATE;
    SAL_getDateTime(&write.dateTime);
    write.time = in.uiTimeStamp;
    write.pts = picture.timeStamp;
    // The length moves up by one bit and the lowest bit is set: 100 bytes give 201.
    write.frameLength = in.uiOutLen << 1 | 1;
    if (SystemPrm_writeRecPool(picture.devChan, picture.subChan, &write) != 0) {
        LOG_ERROR("SystemPrm_writeRecPool err");
        return -1;
    }
    return 0;
}

i32 copyHeader(const u8 (&info)[PRIV_INFO_SIZE], u8 *header, const char *complaint)
{
    if (!header) {
        LOG_ERROR("%s", complaint);
        return -1;
    }
    // The header needs room for PRIV_INFO_SIZE bytes, which cannot be checked here.
    std::ranges::copy(info, header);
    return 0;
}

} // namespace

i32 Vca_vencMakeAlgPackInit()
{
    for (VCA_VENC_CHN &chn : packChannels) {
        // A repeated call leaves channels alone that already have their buffer.
        if (chn.ivs.buffer)
            continue;
        chn.ivs.buffer = static_cast<u8 *>(SAL_memAlloc(PRIV_IVS_MAX, "Vca"));
        chn.ivs.bufferSize = PRIV_IVS_MAX;
        if (chn.ivs.buffer)
            continue;
        LOG_ERROR("proc_param.buf is NULL!");
        // One failure gives back the buffers of all channels, also those of earlier calls, so that
        // the next init starts from nothing.
        for (VCA_VENC_CHN &made : packChannels) {
            if (made.ivs.buffer)
                SAL_allocMemFree(made.ivs.buffer);
            made.ivs = {};
        }
        return -1;
    }
    return 0;
}

i32 Vca_vencMakeAlgPack(const VCA_VENC_PICTURE *picture)
{
    if (!picture) {
        LOG_ERROR("pstDrvChanInfo is NULL!");
        return -1;
    }
    if (picture->packChan >= VCA_VENC_CHN_MAX) {
        LOG_ERROR("chn(%u) is large(%u)!", picture->packChan, VCA_VENC_CHN_MAX);
        return -1;
    }
    VCA_VENC_CHN &chn = packChannels[picture->packChan];
    chn.result = {};
    if (Priv_HalGetPrivOut(picture->devChan, &chn.result) != 0)
        return -1;
    showPart(picture->part, chn.result);
    chn.result.mdNum = 0; // players show faces only

    PosBlock posBlock;
    const Bytes pos = makePosBlock(*picture, chn.result, posBlock);
    // Both blocks are finished before the first is written, so a picture that cannot be described
    // leaves nothing in the pools.
    if (pos.empty())
        return -1;
    IvsBlock ivsBlock;
    const Bytes ivs = makeIvsBlock(*picture, chn, ivsBlock);
    if (ivs.empty())
        return -1;

    MUX_IN_DATA_BUFF in = {};
    in.uiFrameType = MUX_FRAME_PRIVATE;
    in.uiNaluNum = 1;
    in.u64Pts = picture->timeStamp;
    in.pOutBuf = picture->outBuf;
    in.uiOutBufSize = picture->outBufSize;
    // Stops at the first failure: the later blocks are held back, the recording's included, while
    // those already written stay in their pool.
    if (picture->hasRtp && (send(*picture, in, ivs) != 0 || send(*picture, in, pos) != 0))
        return -1;
    if (picture->hasPs && (record(*picture, in, ivs) != 0 || record(*picture, in, pos) != 0))
        return -1;
    return 0;
}

i32 Vca_vencMakeAlgIvsInfoHdr(u8 *header)
{
    return copyHeader(ivsInfo, header, "pstIvsHdr is NULL!");
}

i32 Vca_vencMakeAlgPosInfoHdr(u8 *header)
{
    return copyHeader(posInfo, header, "pstPosHdr is NULL!");
}

i32 Vca_vencMakeAlgSyncCmd(u8 *command)
{
    if (copyHeader(ivsInfo, command, "pstCmdHdr is NULL!") != 0)
        return -1;
    // Sixteen bytes follow the info, so command needs room for PRIV_INFO_SIZE + 16.
    dsp::ByteWriter out(command + sizeof(ivsInfo));
    // The fourth byte is the string's terminating zero.
    out.copy("DMC", 4);
    out.word(0);
    out.wordLittleEndian(1);
    out.wordLittleEndian(1);
    return 0;
}
