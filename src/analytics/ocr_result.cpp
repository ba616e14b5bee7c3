// Writes what the engine has read to text files.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <span>

#include "analytics/ocr_hal.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "ocr_hal");

namespace {

constexpr i32 noRecord = i32(0x89000002);

/** As many records as the engine says, but no more than there is room for. */
template <typename Record, size_t Size>
std::span<const Record> firstOf(const Record (&records)[Size], u32 count)
{
    return {records, std::min<size_t>(count, Size)};
}

i32 pixels(float fraction)
{
    return i32(fraction * OCR_SIDE);
}

std::span<const SOC_TEXT_LINE_ENTRY> linesOf(const SOC_TEXT_TARGET &target)
{
    auto lines = firstOf(target.lines, target.lineCount);
    return lines.empty() ? lines : lines.subspan(1);
}

/** Calls a function with each target that has lines. */
template <typename Visit>
void forEachText(const SOC_TEXT_RESULT &result, Visit visit)
{
    for (const SOC_TEXT_ENTRY &entry : firstOf(result.entries, result.entryCount)) {
        if (entry.type < 2 || entry.type > 10 || !entry.list || !entry.list->targets)
            continue;
        for (const SOC_TEXT_TARGET &target : std::span(entry.list->targets, entry.list->count))
            if (!linesOf(target).empty())
                visit(target);
    }
}

void writeLine(FILE *file, const SOC_TEXT_LINE &line)
{
    SAL_VideoPoint corners[4] = {}; // for the console
    if (line.shape == SOC_TEXT_POLYGON) {
        auto points = firstOf(line.polygon.points, line.polygon.count);
        for (const auto &[x, y] : points)
            fprintf(file, " %d %d", pixels(x), pixels(y));
        std::copy_n(points.begin(), std::min(points.size(), std::size(corners)), corners);
    } else if (line.shape == SOC_TEXT_RECT) {
        const auto &[x, y, w, h] = line.rect;
        fprintf(file, " %d %d %d %d", pixels(x), pixels(y), pixels(w), pixels(h));
        corners[0] = {x, y};
        corners[1] = {x + w, y};
        corners[2] = {x + w, y + h};
        corners[3] = {x, y + h};
    }
    char text[sizeof(line.characters) + 1] = " ^0^";
    char *end = text;
    for (const auto &character : firstOf(line.characters, line.characterCount)) {
        end = std::copy_n(character, strnlen(character, sizeof(character)), end);
        *end = '\0';
    }
    fprintf(file, " %d %s\r\n", line.word16, text);
    LOG_INFO("%s (%d,%d) (%d,%d) (%d,%d) (%d,%d)", text, pixels(corners[0].x), pixels(corners[0].y),
             pixels(corners[1].x), pixels(corners[1].y), pixels(corners[2].x), pixels(corners[2].y),
             pixels(corners[3].x), pixels(corners[3].y));
}

} // namespace

i32 OcrHal_save(const SOC_TEXT_RESULT *result)
{
    if (!result) {
        printf("[ERROR]file=%s, func=%s, line=%d, err=0x%x\n", __FILE__, __func__, __LINE__,
               noRecord);
        return noRecord;
    }
    bool hasText = false;
    forEachText(*result, [&](const SOC_TEXT_TARGET &) { hasText = true; });
    if (!hasText)
        return 0;
    char path[64];
    snprintf(path, sizeof(path), "/home/config/ocr/result_%d.txt", dsp::textResults++);
    FILE *file = fopen(path, "a");
    if (!file) {
        LOG_ERROR("fail to open %s", path);
        return -1;
    }
    forEachText(*result, [&](const SOC_TEXT_TARGET &target) {
        auto lines = linesOf(target);
        fprintf(file, "%s %d\r\n", path, u32(lines.size()) + 1);
        for (const SOC_TEXT_LINE_ENTRY &entry : lines)
            if (entry.line)
                writeLine(file, *entry.line);
    });
    const bool hasFailed = ferror(file);
    if (fclose(file) == 0 && !hasFailed)
        return 0;
    LOG_ERROR("fail to write %s", path);
    return -1;
}
