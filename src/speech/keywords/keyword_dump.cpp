// What the light spotter hears, kept in files for its developers.
#include "speech/keywords/keyword_dump.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <utility>

#include "platform/file.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "audio_kws");

void dsp::KeywordDump::set(bool isOn, u32 type, u32 savedBytes)
{
    isOn_ = isOn;
    type_ = type;
    savedBytes_ = savedBytes;
    isAnnounced_ = false;
}

void dsp::KeywordDump::add(std::span<const u8, PIECE_BYTES> piece, bool isWoken)
{
    if (!isOn_)
        return;
    if (type_ != 0) {
        addToPeriod(piece, isWoken);
        return;
    }
    char path[64];
    snprintf(path, sizeof(path), "%sAudio_Befor_KWSRecog.pcm", dataFolder);
    if (!std::exchange(isAnnounced_, true))
        LOG_INFO("saving data to %s.......", path);
    save(piece, path);
}

void dsp::KeywordDump::addToPeriod(std::span<const u8, PIECE_BYTES> piece, bool isWoken)
{
    if (!isWoken && !isInPeriod_) {
        memmove(before_, before_ + PIECE_BYTES, sizeof(before_) - PIECE_BYTES);
        std::ranges::copy(piece, std::end(before_) - PIECE_BYTES);
        return;
    }
    char path[64];
    snprintf(path, sizeof(path), "%sAudio_Befor_KWSRecog_%d.pcm", dataFolder, period_);
    if (!std::exchange(isInPeriod_, isWoken)) {
        LOG_INFO("saving data to %s.......", path);
        save(before_, path);
        std::ranges::fill(before_, 0);
    }
    save(piece, path);
    period_ += !isWoken;
}

void dsp::KeywordDump::save(std::span<const u8> sound, const char *path)
{
    if (SAL_dumpDataToFile(sound.data(), sound.size(), path) != 0)
        LOG_WARN("Dump Audio Data Fail!!!");
    else
        savedBytes_ += sound.size();
}

void write_es(u32 channel, const void *data, u32 len)
{
    static FILE *files[10];
    if (!data || channel >= std::size(files)) {
        LOG_ERROR("NULL CHECK ERROR");
        return;
    }
    FILE *&file = files[channel];
    if (!file) {
        char path[32];
        snprintf(path, sizeof(path), "/mnt/aud_kws_%d_es.pcm", channel);
        file = fopen(path, "wb+");
    }
    if (!file) {
        LOG_ERROR("open es file error.");
        return;
    }
    LOG_INFO("-------------------------------len:%d", len);
    if (fwrite(data, 1, len, file) != len || fflush(file) != 0)
        LOG_ERROR("es file error.");
}
