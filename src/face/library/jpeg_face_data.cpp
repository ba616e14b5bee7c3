#include "face/library/jpeg_face_data.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <mutex>
#include <span>

#include "pack/byte_writer.h"
#include "picture/jpeg_segments.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_com");

namespace {

// --- The segment ---------------------------------------------------------------------------------
// SOI, FF FE, the length, then these records, little-endian. Fractions are whole numbers of 1e-8.

constexpr u32 startSize = 2;
constexpr u32 markerSize = 2;
constexpr u32 lengthSize = 2;

constexpr u16 faceData = 1; // wType
constexpr char headerMagic[] = {'I', 'P', 'J', 'Q'};
constexpr char secondMagic[] = {'S', 'C', 'V', 'A'};

struct DFR_COM_HEADER {
    char magic[4];
    u16 version;
    u16 wType;
    u32 bodyLen; // of all that follows
    char secondMagic[4];
    u8 reserved[120];
};
static_assert(sizeof(DFR_COM_HEADER) == 136);

/** Who has written it. */
struct DFR_COM_DEV_INFO {
    char platform[4];
    u8 version[16];
    u16 reserved;
    u16 devType;
    u16 valid; // 1
};
static_assert(sizeof(DFR_COM_DEV_INFO) == 26);

enum DFR_COM_FACE_TYPE : u16 { DFR_COM_FD = 2, DFR_COM_BM = 4, DFR_COM_QS = 8 };

struct DFR_COM_INFO {
    char time[32];
    u16 faceType; // the records that each face has; DFR_COM_QS has no bytes
    u16 count;
    DFR_COM_DEV_INFO devInfo;
    u16 dataLen;
    u32 reserved;
};
static_assert(sizeof(DFR_COM_INFO) == 68);

/** The points follow, then 16 zeros. */
struct DFR_COM_FD_REC {
    u32 rect[4];
    u32 points[10];
    u32 engineWord;
    u32 eyeDist;
    u32 reserved64[32];
    u32 attrA;
    u32 attrB;
    u32 attrC;
    u32 attrD[4];
    u32 reserved220[16];
    u32 pointNum;
    u32 subPointExt;
};
static_assert(sizeof(DFR_COM_FD_REC) == 292);
static_assert(offsetof(DFR_COM_FD_REC, attrA) == 192);
static_assert(offsetof(DFR_COM_FD_REC, pointNum) == 284);

constexpr u32 fdTail = 16;
constexpr u32 pointSize = 8;
constexpr u32 mostPoints = 128;
constexpr u32 longestModel = 512; // that is read

constexpr u32 headSize = sizeof(DFR_COM_HEADER) + sizeof(DFR_COM_INFO);

// --- The device ----------------------------------------------------------------------------------

std::mutex deviceLock;
DFR_COM_DEV_INFO device;

DFR_COM_DEV_INFO localDevice()
{
    std::lock_guard guard(deviceLock);
    return device;
}

// --- Fractions -----------------------------------------------------------------------------------

constexpr float scale = 1e8;

u32 toScaled(float value)
{
    const double scaled = double(value) * scale;
    if (!(scaled > 0))
        return 0;
    return scaled < UINT32_MAX ? u32(scaled) : UINT32_MAX;
}

float fromScaled(u32 value)
{
    return float(value) / scale;
}

// The same for records of nothing but fractions: points and rectangles.

template <size_t Count, typename Record>
void storeScaled(u32 (&to)[Count], const Record &from)
{
    std::ranges::transform(std::bit_cast<std::array<float, Count>>(from), to, toScaled);
}

template <size_t Count, typename Record>
void loadScaled(Record &to, const u32 (&from)[Count])
{
    std::array<float, Count> values;
    static_assert(sizeof(values) == sizeof(to));
    std::ranges::transform(from, values.begin(), fromScaled);
    memcpy(&to, &values, sizeof(to));
}

// --- Writing -------------------------------------------------------------------------------------

u32 keptPoints(const DFR_FD_INFO &fd)
{
    return std::min<u32>(fd.subPoint.pts_num, std::size(fd.subPoint.pts));
}

void writeFace(dsp::ByteWriter &out, const DFR_FD_INFO &fd)
{
    DFR_COM_FD_REC record = {};
    storeScaled(record.rect, fd.rect);
    storeScaled(record.points, fd.points);
    record.engineWord = fd.engineWord;
    record.eyeDist = fd.eyeDist;
    record.attrA = fd.attrA;
    record.attrB = toScaled(fd.attrB);
    record.attrC = fd.attrC;
    storeScaled(record.attrD, fd.attrD);
    record.pointNum = keptPoints(fd);
    record.subPointExt = toScaled(fd.subPointExt);
    out.copy(&record, sizeof(record));
    for (const SAL_VideoPoint &point : std::span(fd.subPoint.pts, record.pointNum)) {
        out.wordLittleEndian(toScaled(point.x));
        out.wordLittleEndian(toScaled(point.y));
    }
    out.fill(0, fdTail);
}

void writeModel(dsp::ByteWriter &out, const DFR_BM_INFO &bm)
{
    out.wordLittleEndian(bm.modelLen);
    out.copy(bm.model, bm.modelLen);
}

void writeHeader(dsp::ByteWriter &out, u32 dataLen)
{
    DFR_COM_HEADER header = {};
    std::ranges::copy(headerMagic, header.magic);
    header.version = 0x0101;
    header.wType = faceData;
    header.bodyLen = sizeof(DFR_COM_INFO) + dataLen;
    std::ranges::copy(secondMagic, header.secondMagic);
    out.copy(&header, sizeof(header));
}

// --- Reading -------------------------------------------------------------------------------------

template <typename Record>
Record recordAt(const u8 *bytes)
{
    Record record;
    memcpy(&record, bytes, sizeof(record));
    return record;
}

/** The data of the segment; empty when there is none near the beginning. */
std::span<const u8> findFaceData(std::span<const u8> picture)
{
    constexpr std::ptrdiff_t farthest = startSize + 4095 + markerSize + lengthSize;
    std::span<const u8> rest = picture;
    while (const auto segment = dsp::takeJpegSegment(rest)) {
        const std::span<const u8> data = segment->data;
        if (data.data() - picture.data() > farthest)
            break;
        if (segment->marker != dsp::jpegComment || data.size() < headSize ||
            memcmp(data.data(), headerMagic, sizeof(headerMagic)) != 0)
            continue;
        const u8 *second = &data[offsetof(DFR_COM_HEADER, secondMagic)];
        return memcmp(second, secondMagic, sizeof(secondMagic)) == 0 ? data : std::span<const u8>();
    }
    return {};
}

bool isSamePlatform(const DFR_COM_DEV_INFO &writer, const DFR_COM_DEV_INFO &local)
{
    return writer.valid == local.valid && writer.devType == local.devType &&
           strncmp(writer.platform, local.platform, sizeof(local.platform)) == 0;
}

// Each record that could be read is cut off the front of `rest`.

u32 readFace(std::span<const u8> &rest, DFR_FD_INFO *fd, bool hasPoints)
{
    if (!fd) {
        LOG_ERROR("No need to get FD information");
        return DFR_COM_NO_ARGUMENT;
    }
    if (rest.size() < sizeof(DFR_COM_FD_REC)) {
        LOG_ERROR("FD info is cut");
        return DFR_COM_INVALID;
    }
    const auto record = recordAt<DFR_COM_FD_REC>(rest.data());
    loadScaled(fd->rect, record.rect);
    loadScaled(fd->points, record.points);
    fd->engineWord = record.engineWord;
    fd->eyeDist = record.eyeDist;
    fd->attrA = record.attrA;
    fd->attrB = fromScaled(record.attrB);
    fd->attrC = record.attrC;
    loadScaled(fd->attrD, record.attrD);
    fd->subPointExt = fromScaled(record.subPointExt);

    const u32 pointNum = record.pointNum;
    const u32 length = sizeof(record) + pointNum * pointSize + fdTail;
    if (pointNum > mostPoints || rest.size() < length) {
        LOG_ERROR("SubPoint Error !");
        fd->subPoint.pts_num = 0;
        return DFR_COM_INVALID;
    }
    fd->subPoint.pts_num = pointNum;
    if (hasPoints) {
        const u8 *bytes = &rest[sizeof(record)];
        for (SAL_VideoPoint &point : std::span(fd->subPoint.pts, keptPoints(*fd))) {
            const auto scaled = recordAt<std::array<u32, 2>>(bytes);
            point = {fromScaled(scaled[0]), fromScaled(scaled[1])};
            bytes += pointSize;
        }
    }
    rest = rest.subspan(length);
    return DFR_COM_OK;
}

u32 readModel(std::span<const u8> &rest, DFR_BM_INFO *bm)
{
    const u32 length = rest.size() < sizeof(u32) ? 0 : recordAt<u32>(rest.data());
    if (length < 1 || length > longestModel || rest.size() < sizeof(u32) + length) {
        LOG_ERROR("BM info error!!");
        return DFR_COM_UNSUPPORTED;
    }
    const std::span<const u8> model = rest.subspan(sizeof(u32), length);
    rest = rest.subspan(sizeof(u32) + length);
    if (!bm) {
        LOG_ERROR("No need to get BM information");
        return DFR_COM_NO_ARGUMENT;
    }
    std::ranges::copy(model, bm->model);
    bm->modelLen = length;
    bm->valid = 1;
    return DFR_COM_OK;
}

/** A picture with several faces leaves the last one. What can't be read ends it. */
u32 readFaces(std::span<const u8> rest, const DFR_COM_INFO &info, DFR_FD_INFO *fd, DFR_BM_INFO *bm,
              const void *qs)
{
    u32 status = DFR_COM_OK;
    for (u32 i = 0; i < info.count && status == DFR_COM_OK; i++) {
        if (info.faceType & DFR_COM_FD)
            if ((status = readFace(rest, fd, true)) != DFR_COM_OK)
                return status;
        if (info.faceType & DFR_COM_BM)
            status = readModel(rest, bm);
        if (info.faceType & DFR_COM_QS) {
            status = qs ? DFR_COM_OK : DFR_COM_NO_ARGUMENT;
            if (!qs)
                LOG_ERROR("No need to get QS information");
        }
    }
    return status;
}

} // namespace

i32 Dfr_addDevInfo(const void *platform, const void *version, u16 reserved, u16 devType)
{
    if (!platform || !version) {
        LOG_ERROR("input error!!");
        return -1;
    }
    DFR_COM_DEV_INFO info = {{}, {}, reserved, devType, 1};
    memcpy(info.platform, platform, sizeof(info.platform));
    memcpy(info.version, version, sizeof(info.version));
    std::lock_guard guard(deviceLock);
    device = info;
    return 0;
}

u32 Dfr_addCOM2JPEG(const DFR_FD_INFO *fd, const DFR_BM_INFO *bm, const void *qs,
                    DFR_COM_PICTURE *pic)
{
    if ((!fd && !bm && !qs) || !pic || !pic->buffer) {
        LOG_ERROR("Dfr_addCOM2JPEG input error!!");
        return DFR_COM_NO_ARGUMENT;
    }
    if (bm && bm->modelLen > sizeof(bm->model)) {
        LOG_ERROR("BM info error!!");
        return DFR_COM_UNSUPPORTED;
    }
    const time_t now = time(nullptr);
    tm local;
    if (!localtime_r(&now, &local)) {
        LOG_ERROR("local is NULL!");
        return DFR_COM_NO_TIME;
    }
    const std::span<const u8> picture(pic->buffer, pic->length);
    if (!dsp::isJpeg(picture)) {
        if (picture.size() >= startSize)
            LOG_ERROR("error!%x, %x", picture[0], picture[1]);
        LOG_ERROR("fail!");
        return DFR_COM_INVALID;
    }

    DFR_COM_INFO info = {};
    snprintf(info.time, sizeof(info.time), "%d-%d-%d %d:%d:%d", local.tm_year + 1900,
             local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec);
    info.faceType = (fd ? DFR_COM_FD : 0) | (bm ? DFR_COM_BM : 0) | (qs ? DFR_COM_QS : 0);
    info.count = 1;
    info.devInfo = localDevice();
    info.dataLen = (fd ? sizeof(DFR_COM_FD_REC) + keptPoints(*fd) * pointSize + fdTail : 0) +
                   (bm ? sizeof(u32) + bm->modelLen : 0);

    const u32 segmentLength = lengthSize + headSize + info.dataLen;
    u8 *segment = pic->buffer + startSize;
    memmove(segment + markerSize + segmentLength, segment, pic->length - startSize);
    dsp::ByteWriter out(segment);
    out.byte(0xFF);
    out.byte(dsp::jpegComment);
    out.half(segmentLength);
    writeHeader(out, info.dataLen);
    out.copy(&info, sizeof(info));
    if (fd)
        writeFace(out, *fd);
    if (bm)
        writeModel(out, *bm);
    pic->length += out.length();
    return DFR_COM_OK;
}

u32 Dfr_getJPEGCOMdata(const u8 *pic, const u32 *len, DFR_FD_INFO *fd, DFR_BM_INFO *bm, void *qs)
{
    if (!pic || (!fd && !bm && !qs)) {
        LOG_ERROR("input check error!!");
        return DFR_COM_NO_ARGUMENT;
    }
    if (!len) {
        LOG_ERROR("input para is null! jpgdata = %p", pic);
        return DFR_COM_NO_ARGUMENT;
    }
    const std::span picture(pic, *len);
    if (!dsp::isJpeg(picture)) {
        LOG_ERROR("not jpeg!");
        return DFR_COM_INVALID;
    }
    const std::span<const u8> segment = findFaceData(picture);
    if (segment.empty())
        return DFR_COM_NONE;

    const auto header = recordAt<DFR_COM_HEADER>(segment.data());
    if (header.wType != faceData) {
        LOG_WARN("info is not support! wType %x", header.wType);
        return DFR_COM_UNSUPPORTED;
    }
    const DFR_COM_DEV_INFO local = localDevice();
    if (!local.valid) {
        LOG_ERROR("unavailable dev versionInfo, please Dfr_addDevInfo");
        return DFR_COM_INVALID;
    }
    const auto info = recordAt<DFR_COM_INFO>(&segment[sizeof(header)]);
    if (!(info.faceType & (DFR_COM_FD | DFR_COM_BM | DFR_COM_QS))) {
        LOG_ERROR("JPEG COM has no fc info, faceType = %d", info.faceType);
        return DFR_COM_INVALID;
    }
    std::span<const u8> records = segment.subspan(headSize);
    if (isSamePlatform(info.devInfo, local))
        return readFaces(records, info, fd, bm, qs);

    LOG_WARN("JPEG COM platform diff!");
    if (info.count > 0 && (info.faceType & DFR_COM_FD))
        if (u32 status = readFace(records, fd, false))
            return status;
    return DFR_COM_OTHER_PLATFORM;
}
