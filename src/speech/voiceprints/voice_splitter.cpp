#include "speech/voiceprints/voice_splitter.h"

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "platform/cleanup.h"
#include "platform/log.h"
#include "speech/speech_queue.h"

LOG_SOURCE("DSP", "audio_dvpr");

namespace {

constexpr i32 blockBytes = dsp::SPEECH_BLOCK_BYTES;

/** What speakers are asked to say. */
constexpr u8 enroll_pre_num[10][8] = {
    {0, 1, 2, 3, 4, 5, 6, 7}, {8, 2, 9, 4, 1, 6, 3, 0}, {5, 9, 7, 1, 8, 0, 2, 4},
    {3, 6, 0, 8, 5, 2, 7, 9}, {4, 7, 1, 9, 6, 3, 5, 8}, {9, 0, 5, 2, 7, 4, 8, 1},
    {6, 3, 8, 0, 4, 9, 1, 5}, {2, 5, 4, 7, 0, 8, 6, 3}, {7, 8, 6, 5, 3, 1, 9, 2},
    {1, 4, 3, 6, 2, 7, 0, 9},
};

FILE *open(const char *path, const char *mode)
{
    FILE *file = fopen(path, mode);
    if (!file)
        LOG_ERROR("open file failed:%s!", strerror(errno));
    return file;
}

void close(FILE *file)
{
    if (file)
        fclose(file);
}

bool copyBlocks(FILE *source, FILE *target, i32 begin, i32 end)
{
    if (fseek(source, begin * blockBytes, SEEK_SET) != 0)
        return false;
    u8 block[blockBytes];
    for (i32 i = begin; i < end; i++)
        if (fread(block, sizeof(block), 1, source) != 1 ||
            fwrite(block, sizeof(block), 1, target) != 1)
            return false;
    return true;
}

bool writePrompt(FILE *file, i32 row)
{
    if (row < 0 || row >= i32(std::size(enroll_pre_num)))
        return false;
    for (u32 digit : enroll_pre_num[row])
        if (fprintf(file, "%2d", digit) < 0)
            return false;
    return true;
}

} // namespace

i32 Audio_DvprSeparateDataToFile(const char *source, const char *audio, const char *keyword,
                                 const DVPR_DATA_INFO *info)
{
    if (!info) {
        LOG_ERROR("pstDvprDataInfo is NULL ");
        return -1;
    }
    if (!source || !audio || !keyword) {
        LOG_ERROR("filePath is NULL ");
        return -1;
    }
    FILE *keywords = open(keyword, "ab");
    dsp::Cleanup closeKeywords([&] { close(keywords); });
    FILE *sounds = open(audio, "ab");
    dsp::Cleanup closeSounds([&] { close(sounds); });
    FILE *recording = open(source, "rb");
    dsp::Cleanup closeRecording([&] { close(recording); });
    if (!keywords || !sounds || !recording)
        return -1;

    for (u32 i = 0; i < std::size(info->vprDataIdx); i++) {
        const auto [begin, end] = info->vprDataIdx[i];
        if (end <= begin)
            continue;
        if (begin < 0 || end > LONG_MAX / blockBytes) {
            LOG_ERROR("no recording has blocks %d to %d", begin, end);
            return -1;
        }
        LOG_INFO("bufferSize:%d!  vprDataIdx[%d][0] = %d vprDataIdx[%d][1] = %d enrollIdx[%d] = %d",
                 (end - begin) * blockBytes, i, begin, i, end, i, info->enrollIdx[i]);
        if (!writePrompt(keywords, info->enrollIdx[i]) ||
            !copyBlocks(recording, sounds, begin, end)) {
            LOG_ERROR("utterance %d of %s is lost", i, source);
            return -1;
        }
    }
    if (fflush(keywords) != 0 || fflush(sounds) != 0) {
        LOG_ERROR("the disk is full, %s stays", source);
        return -1;
    }
    if (remove(source) == 0)
        LOG_INFO("remove file %s successed!!", source);
    else
        LOG_ERROR("remove file failed:%s!", source);
    return 0;
}
