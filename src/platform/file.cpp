// Whole files, dumps and the stack trace. No file stays open between calls.
#include "platform/file.h"

#include <execinfo.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <vector>

#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "sal_file");

// With 64-bit offsets the file calls would have other names, which pass the simulated board by.
static_assert(sizeof(off_t) == 4);

namespace {

/** Opens a file for one write call, so that pieces of several threads stay whole. */
FILE *openToAppend(const char *path)
{
    FILE *file = fopen(path, "ab");
    if (file)
        setvbuf(file, nullptr, _IONBF, 0);
    return file;
}

bool readAt(FILE *file, long offset, void *buf, u32 len)
{
    return fseek(file, offset, SEEK_SET) == 0 && fread(buf, 1, len, file) == len;
}

bool writeAt(FILE *file, long offset, const void *buf, u32 len)
{
    return fseek(file, offset, SEEK_SET) == 0 && fwrite(buf, 1, len, file) == len &&
           fflush(file) == 0;
}

} // namespace

u64 dsp::freeSpaceAt(const char *path)
{
    FILE *file = fopen(path, "rb");
    struct statvfs disk = {};
    const bool isKnown = file && fstatvfs(fileno(file), &disk) == 0;
    if (file)
        fclose(file);
    return isKnown ? u64{disk.f_bavail} * disk.f_frsize : ~u64{0};
}

i32 SAL_WriteFile(const char *path, const void *buf, u32 len)
{
    if (!path || !buf || len == 0) {
        LOG_ERROR("input parameter is NULL!name = %p, buf = %p, len = %d", path, buf, len);
        return -1;
    }
    FILE *file = openToAppend(path);
    if (!file) {
        LOG_ERROR("open file fail! %s", path);
        LOG_ERROR("errno:%d,error:%s", errno, strerror(errno));
        return -1;
    }
    dsp::Cleanup close([&] { fclose(file); });
    if (fwrite(buf, 1, len, file) != len) {
        LOG_ERROR("open file fail!");
        LOG_ERROR("errno:%d,error:%s", errno, strerror(errno));
        return -1;
    }
    if (fflush(file) != 0) {
        LOG_ERROR("fflush file fail!");
        LOG_ERROR("errno:%d,error:%s", errno, strerror(errno));
        return -1;
    }
    return 0;
}

i32 SAL_WriteFileWb(const char *path, const void *buf, u32 len)
{
    if (!path || !buf || len == 0) {
        LOG_ERROR("input parameter is NULL!name = %p, buf = %p, len = %d", path, buf, len);
        return -1;
    }
    FILE *file = fopen(path, "wb");
    if (!file) {
        LOG_ERROR("open file fail!");
        return -1;
    }
    dsp::Cleanup close([&] { fclose(file); });
    if (fwrite(buf, 1, len, file) != len) {
        LOG_ERROR("open file fail!");
        return -1;
    }
    if (fflush(file) != 0) {
        LOG_ERROR("fflush file fail!");
        return -1;
    }
    return 0;
}

i32 SAL_ReadFile(const char *path, void *buf, u32 bufLen)
{
    if (!path || !buf || bufLen == 0) {
        LOG_ERROR("!!!Input params error, path(%p), pdata(%p), len(%u) ", path, buf, bufLen);
        return -1;
    }
    FILE *file = fopen(path, "rb");
    if (!file) {
        LOG_ERROR("!!!open file(%s) fail ", path);
        return -1;
    }
    dsp::Cleanup close([&] { fclose(file); });
    struct stat status = {};
    u32 size = fstat(fileno(file), &status) == 0 ? status.st_size : 0;
    if (size == 0 || size > bufLen || fread(buf, 1, size, file) != size) {
        LOG_ERROR("!!!stat path(%s) fail, file size(%u), buf size(%u)!!!", path, size, bufLen);
        return -1;
    }
    return size;
}

i32 SAL_fileWrite(const void *buf, u32 size, u32 n, FILE *stream)
{
    if (!buf || !stream)
        return -1;
    u32 written = fwrite(buf, size, n, stream);
    return fflush(stream) == 0 ? written : 0; // a full disk shows here
}

i32 SAL_fileRead(void *buf, u32 size, u32 n, FILE *stream)
{
    if (!buf || !stream)
        return -1;
    return fread(buf, size, n, stream);
}

i32 SAL_dumpDataToFile(const void *data, u32 len, const char *path)
{
    if (!data) {
        LOG_ERROR("data is NULL ");
        return -1;
    }
    if (!path) {
        LOG_ERROR("filePath is NULL ");
        return -1;
    }
    FILE *file = openToAppend(path);
    if (!file) {
        LOG_ERROR("open file failed:%s!", strerror(errno));
        return -1;
    }
    fwrite(data, 1, len, file);
    fclose(file);
    return 0;
}

i32 SAL_fileSaveSP420ToPlanar(const u8 *data, u32 width, u32 height, const u32 strides[2],
                              FILE *stream)
{
    if (!data || !stream) {
        LOG_ERROR("input null!");
        return -1;
    }
    for (u32 row = 0; row < height; row++)
        if (SAL_fileWrite(data + row * strides[0], 1, width, stream) != static_cast<i32>(width))
            return -1;

    std::vector<u8> samples(width / 2);
    const u8 *chroma = data + height * strides[0];
    for (u32 first : {1, 0}) { // the odd bytes make the first plane
        for (u32 row = 0; row < height / 2; row++) {
            const u8 *source = chroma + row * strides[1] + first;
            for (u32 i = 0; i < samples.size(); i++)
                samples[i] = source[2 * i];
            if (SAL_fileWrite(samples.data(), 1, samples.size(), stream) != i32(samples.size()))
                return -1;
        }
    }
    return 0;
}

i32 SAL_WriteMp4File(const char *path, const void *index, u32 indexLen)
{
    constexpr u32 MiB = 1024 * 1024;
    if (!path || !index || indexLen == 0) {
        LOG_ERROR("input parameter is NULL!name = %p, buf = %p, len = %d", path, index, indexLen);
        return -1;
    }
    FILE *file = fopen(path, "rb+");
    if (!file) {
        LOG_ERROR("open file fail! %s", path);
        LOG_ERROR("errno:%d,error:%s", errno, strerror(errno));
        return -1;
    }
    dsp::Cleanup close([&] { fclose(file); });
    fseek(file, 0, SEEK_END);
    const u32 length = ftell(file);

    if (indexLen > MiB)
        printf("indexLen is over bufsize!\n");
    const u32 bufSize = std::max(indexLen, MiB);
    void *buf = SAL_memAlloc(bufSize, "Sal");
    if (!buf)
        return -1;
    dsp::Cleanup release([&] { SAL_allocMemFree(buf); });

    // The file gets its new length first; what is appended here is overwritten below.
    if (!readAt(file, 0, buf, indexLen))
        LOG_ERROR("fread file fail 1!");
    if (!writeAt(file, length, buf, indexLen)) {
        LOG_ERROR("fwrite file fail 1!");
        return -1;
    }
    // The old content moves from the back, so that nothing is overwritten before it is read.
    const u32 tail = length % bufSize;
    u32 position = length - tail;
    if (tail != 0) {
        if (!readAt(file, position, buf, tail)) {
            LOG_ERROR("fread file fail 2!");
            return -1;
        }
        if (!writeAt(file, position + indexLen, buf, tail)) {
            LOG_ERROR("fwrite file fail 2!");
            return -1;
        }
    }
    while (position > 0) {
        position -= bufSize;
        if (!readAt(file, position, buf, bufSize)) {
            LOG_ERROR("fread file fail 3!");
            return -1;
        }
        if (!writeAt(file, position + indexLen, buf, bufSize)) {
            LOG_ERROR("fwrite file fail 3!");
            return -1;
        }
    }
    if (!writeAt(file, 0, index, indexLen)) {
        LOG_ERROR("fwrite file fail 4!");
        return -1;
    }
    return 0;
}

void StackTrace()
{
    void *frames[10];
    int count = backtrace(frames, std::size(frames));
    // Straight to the descriptor: this also runs when the heap can no longer be trusted.
    fflush(stdout);
    backtrace_symbols_fd(frames, count, STDOUT_FILENO);
}
