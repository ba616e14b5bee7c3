/*
 * Builds a face model from a base picture and from each picture in a folder, then logs how similar
 * each one is to the base. The face module answers in its own time, so learn() hands over a
 * picture and waits for the result before the next one is read. That is why a single read buffer
 * can serve for the pictures in turn. A picture that yields no model is logged with similarity 0,
 * but one that can't be read ends the run with -1.
 */
#include "face/debug/picture_comparison.h"

#include <dirent.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <string>
#include <vector>

#include "dsp/face.h"
#include "face/library/face_compare.h"
#include "face/pictures/modelling.h"
#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

constexpr char baseName[] = "base.jpg";
constexpr char basePath[] = "/home/config/base.jpg";
constexpr char folder[] = "/home/config/compare/";

// 204800 bytes. A file of just that size still fits, one byte more is refused.
constexpr u32 bufferSize = 200 * 1024;
constexpr u32 firstId = 0x12344321;
constexpr u32 answerPause = 5; // milliseconds

/** The file's length, or -1. */
i32 readPicture(const char *path, u8 *buffer)
{
    FILE *file = fopen(path, "rb");
    if (!file) {
        LOG_ERROR("%s open failed!", path);
        return -1;
    }
    dsp::Cleanup close([&] { fclose(file); });
    fseek(file, 0, SEEK_END);
    const i32 length = ftell(file);
    rewind(file);
    if (length < 0 || length > i32(bufferSize)) {
        LOG_ERROR("%s datlen %d > buflen %d", path, length, bufferSize);
        return -1;
    }
    return fread(buffer, 1, length, file);
}

using Model = std::array<u8, DFR_FEATURE_MAX>; // a FACE_MODEL, or empty

Model learn(u32 id, const u8 *picture, u32 length)
{
    Model model = {};
    u32 isDone = 0; // in the end, whatever has become of the picture
    BmRequest request = {};
    request.pictureId = id;
    request.type = BM_REQUEST_PICTURE;
    request.length = length;
    request.picture = picture;
    // The place for the answer has to be named before the picture goes in. Model and flag are
    // locals of this call, so it must not return while an answer is still to come.
    if (Dfr_ImageCallBackProc(1, model.data(), &isDone) == 0 && Dfr_ImageBuildModel(&request) == 0)
        while (!dsp::observe(isDone))
            SAL_msleep(answerPause);
    return model;
}

/** Two empty ones would be the same face. */
bool isModel(const Model &model)
{
    return model != Model{};
}

/** All entries, also those of the folder itself and its parent, by their names. */
std::vector<std::string> listFolder()
{
    std::vector<std::string> names;
    DIR *entries = opendir(folder);
    if (!entries)
        return names;
    while (const dirent64 *entry = readdir64(entries)) // large file systems have long numbers
        names.emplace_back(entry->d_name);
    closedir(entries);
    // readdir64 promises no order. Sorted names make two runs over the same folder log in the same
    // sequence.
    std::ranges::sort(names);
    return names;
}

} // namespace

i32 Dfr_drvJpgCompare()
{
    auto *buffer = static_cast<u8 *>(SAL_memAlloc(bufferSize, "dfr_jpg_cmp"));
    if (!buffer) {
        LOG_ERROR("jpgBuf %p", buffer);
        return -1;
    }
    dsp::Cleanup freeBuffer([&] { SAL_allocMemFree(buffer); });
    i32 length = readPicture(basePath, buffer);
    if (length < 0)
        return -1;
    const Model base = learn(firstId, buffer, length);

    const std::vector<std::string> names = listFolder();
    LOG_INFO("%s filenum %d", folder, i32(names.size()));
    // A folder normally lists at least itself and its parent, so this catches one that can't be
    // opened. If it holds no pictures, the loop skips both entries and the result is 0.
    if (names.empty()) {
        LOG_ERROR("cmp jpg num <= 0! %d", 0);
        return -1;
    }
    u32 id = firstId;
    for (const std::string &name : names) {
        if (name == "." || name == "..")
            continue;
        length = readPicture((folder + name).c_str(), buffer);
        if (length < 0)
            return -1;
        const Model model = learn(id++, buffer, length);
        float similarity = 0;
        if (isModel(base) && isModel(model))
            DfrHal_Compare(model.data(), base.data(), sizeof(FACE_MODEL), &similarity);
        LOG_WARN("%s vs %s sim %f", name.c_str(), baseName, similarity);
    }
    return 0;
}
