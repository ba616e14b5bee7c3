// Builds the headers; their numbers are little-endian, as the SoC's.
#include "pack/metadata/file_headers.h"

#include <cstring>

#include "pack/metadata/ivs_stream.h"

namespace {

constexpr u32 codeBase = 0x1000;

struct FileHeader {
    u32 magic[2];
    u32 version;
    u32 reserved12;
    u16 system;
    u16 format;
    u16 codes[2];
    u32 rate;
    u16 width;
    u16 height;
    u32 reserved32;
    u32 end;
};
static_assert(sizeof(FileHeader) == 40);

struct GroupHeader {
    u32 one;
    u32 number;
    u32 rate;
    u32 base;
    u32 mappedType;
    u16 width;
    u16 height;
    u32 streamType;
    u32 value;
    u32 reserved32[4];
};
static_assert(sizeof(GroupHeader) == 48);

struct BlockHeader {
    u16 type;
    u16 info;
    u32 reserved4[3];
    u32 length;
};
static_assert(sizeof(BlockHeader) == 20);

constexpr u32 errPosition = 0x80000004;

/** Fields that `fill` leaves alone stay as they are in the caller's buffer. */
template <typename Header, typename Fill>
u32 build(IVS_HDR_PARAM *param, Fill fill)
{
    if (!param || !param->buffer)
        return IVS_ERR_NULL;
    if (param->bufferSize < sizeof(Header))
        return IVS_ERR_COUNT;
    Header header;
    memcpy(&header, param->buffer, sizeof(header));
    fill(header);
    memcpy(param->buffer, &header, sizeof(header));
    param->headerLength = sizeof(header);
    return IVS_OK;
}

u32 mapStreamType(const IVS_HDR_PARAM &param)
{
    switch (param.streamType) {
    case 0x1001:
    case 0x1003:
        return 0x1001;
    case 0x1002:
    case 0x1005:
        return 0x1003;
    case 0x1004:
        return 0x1002;
    case 0x3001:
    case 0x5001:
    case 0x6001:
        return param.subType + codeBase;
    default:
        return codeBase;
    }
}

} // namespace

u32 IVS_ZOR_FILE_HDR_Create(IVS_HDR_PARAM *param)
{
    return build<FileHeader>(param, [&](FileHeader &header) {
        const bool isNtsc = param->height == 240 || param->height == 480;
        header = {
            .magic = {0x514A4834, 0xD6D0B3FE},
            .version = 0x20040308,
            .reserved12 = 0,
            .system = 0x1001,
            .format = static_cast<u16>(isNtsc ? 0x1002 : 0x1001),
            .codes = {0x1001, 0x0010},
            .rate = 16000,
            .width = param->width,
            .height = param->height,
            .reserved32 = 0,
            .end = 0x80000000,
        };
    });
}

u32 IVS_ZOR_GROUP_HDR_Create(IVS_HDR_PARAM *param)
{
    return build<GroupHeader>(param, [&](GroupHeader &header) {
        header.one = 1;
        header.number = param->value8 + codeBase;
        header.rate = param->value0 ? param->value8 * 64 / param->value0 : 0;
        header.base = codeBase;
        header.mappedType = mapStreamType(*param);
        header.width = param->width;
        header.height = param->height;
        header.streamType = param->streamType;
        header.value = param->value0 + codeBase;
    });
}

u32 IVS_ZOR_BLOCK_HDR_Create(IVS_HDR_PARAM *param)
{
    return build<BlockHeader>(param, [&](BlockHeader &header) {
        header.type = static_cast<u16>(param->blockType);
        header.info = param->blockInfo;
        header.length = param->blockLength;
    });
}

u32 ZOR_IVS_SKIP_FILE_Header(FILE *file)
{
    return file && fseek(file, sizeof(FileHeader), SEEK_SET) == 0 ? IVS_OK : errPosition;
}

u32 ZOR_IVS_GROUP_HDR_Parse()
{
    return IVS_OK;
}

u32 ZOR_IVS_GET_BLOCK_Data()
{
    return IVS_OK;
}
