// Entries become lines of characters, and these become pixels of the canvas.
#include "display/framebuffer/fb_osd_lines.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <span>

#include "platform/log.h"
#include "platform/text.h"

LOG_SOURCE("DSP_VDEC", "osd_drv");

namespace {

constexpr u32 regionWidth = 256;

constexpr const char *titles[] = {
    "SYS*********", "VENC********", "VI**********", "VDEC********",
    "VO**********", "AUDIO*******", "MICRO*******", "DFR_COMMON**",
};
static_assert(std::size(titles) == FBOSD_SPARE);

bool isText(u32 type)
{
    return type == FBOSD_STRING || type == FBOSD_WIDE_STRING;
}

/** Copies the entry to the region's full queue. */
i32 queueEntry(FBOSD_REGION_CTRL &region, const FBOSD_DATA_ENTRY &entry)
{
    u32 slot = 0;
    if (SAL_queGet(region.emptyQue, &slot, SAL_NO_WAIT) != 0) {
        LOG_ERROR("SAL_queGet Err!!!");
        return -1;
    }
    *reinterpret_cast<FBOSD_DATA_ENTRY *>(slot) = entry;
    if (SAL_quePut(region.fullQue, slot, SAL_NO_WAIT) != 0) {
        LOG_ERROR("SAL_QuePut Err!!!");
        return -1;
    }
    return 0;
}

bool isOfLine(const FBOSD_DATA_ENTRY &entry, const FBOSD_LINE &line)
{
    return entry.line == line.line && (entry.line || strcmp(entry.name, line.name) == 0);
}

void placeChar(FBOSD_LINE &line, u32 code)
{
    if (line.charCount < std::size(line.chars))
        line.chars[line.charCount++] = {dsp::findGlyph(gstOsdChnInfo.fonts, code),
                                        dsp::glyphWidth(GET_CHAR_TYPE(code)), gstOsdChnInfo.colour};
}

void placeText(FBOSD_LINE &line, const char *text, u32 type)
{
    const auto *bytes = reinterpret_cast<const u8 *>(text);
    const u32 charBytes = type == FBOSD_WIDE_STRING ? 2 : 1;
    for (u32 left = strlen(text); left >= charBytes; left -= charBytes, bytes += charBytes)
        placeChar(line, charBytes == 2 ? bytes[0] << 8 | bytes[1] : bytes[0]);
}

/** The values one after the other, with commas; returns the text's length. */
u32 printValues(const FBOSD_DATA_ENTRY &entry, std::span<char> text)
{
    u32 length = 0;
    for (const FBOSD_VALUE &value : std::span(entry.data, entry.dataNum)) {
        char *end = text.data() + length;
        const u32 room = text.size() - length;
        const char *comma = &value == entry.data ? "" : ",";
        i32 printed = entry.dataType == FBOSD_SIGNED
                          ? snprintf(end, room, "%s%d", comma, static_cast<i32>(value.number))
                      : entry.dataType == FBOSD_UNSIGNED
                          ? snprintf(end, room, "%s%u", comma, value.number)
                      : entry.dataType == FBOSD_FLOAT
                          ? snprintf(end, room, "%s%.4f", comma, value.real)
                          : snprintf(end, room, "%s%.*s", comma, i32(FBOSD_TEXT_LEN), value.text);
        length = std::min<u32>(length + printed, text.size() - 1);
    }
    return length;
}

} // namespace

i32 FbOsd_PutIn(const FBOSD_DATA_ENTRY *entry)
{
    if (!entry) {
        LOG_ERROR("inDataEntry is null!!!");
        return -1;
    }
    if (!gstOsdChnInfo.isStarted)
        return 0;
    if (entry->region >= FBOSD_REGION_MAX) {
        LOG_ERROR("FbOsd_PutIn region type Err!!!");
        return -1;
    }
    FBOSD_REGION_CTRL &region = *gstOsdChnInfo.regions[entry->region];
    return SAL_queGetCount(region.emptyQue) == 0 ? 0 : queueEntry(region, *entry);
}

i32 FbOsdRegionInit(FBOSD_CHN_INFO *ctrl)
{
    for (u32 i = 0; i < std::size(titles); i++) {
        FBOSD_DATA_ENTRY entry = {};
        entry.region = i;
        entry.nameType = entry.dataType = FBOSD_STRING;
        entry.dataNum = 1;
        dsp::copyText(entry.name, "******INFO");
        dsp::copyText(entry.data[0].text, titles[i]);
        if (queueEntry(*ctrl->regions[i], entry) != 0)
            return -1;
    }
    return 0;
}

i32 GetOsdLineIndex(FBOSD_REGION_CTRL *region, const FBOSD_DATA_ENTRY *entry)
{
    if (entry->dataType > FBOSD_WIDE_STRING) {
        LOG_ERROR("getOsdLineIndex dataTypeis err");
        return -1;
    }
    for (u32 i = 0; i < region->lineCount; i++)
        if (isOfLine(*entry, region->lines[i])) {
            if (entry->dataType != region->lines[i].dataType)
                LOG_WARN("getOsdLineIndex region line exist same line dataname, replace it!!!");
            return i;
        }
    if (region->lineCount == FBOSD_LINE_MAX) {
        LOG_WARN("set this osdline on last line of region!!!");
        return FBOSD_LINE_MAX - 1;
    }
    FBOSD_LINE &line = region->lines[region->lineCount];
    line.line = entry->line;
    dsp::copyText(line.name, entry->name);
    line.dataType = entry->dataType;
    return region->lineCount++;
}

i32 SetInfoToChar(FBOSD_REGION_CTRL *region, u32 line, const FBOSD_DATA_ENTRY *entry)
{
    const bool hasName = strcmp(entry->name, "NULL") != 0;
    if (hasName && !entry->name[0]) {
        LOG_ERROR("SetInfoToChar dataName len is err");
        return -1;
    }
    if (hasName && !isText(entry->nameType)) {
        LOG_ERROR("SetInfoToChar dataNameType is not string or hz");
        return -1;
    }
    char text[64];
    if (printValues(*entry, text) == 0) {
        LOG_ERROR("name:%s, SetInfoToChar data len is err:%s", entry->name, text);
        return -1;
    }
    FBOSD_LINE &target = region->lines[line];
    target.charCount = 0;
    if (hasName) {
        placeText(target, entry->name, entry->nameType);
        placeChar(target, ':');
    }
    placeText(target, text, entry->dataType);
    return 0;
}

void SetDrawFuncType(FBOSD_LINE *line)
{
    constexpr OSD_SCALER<u32> scalers[] = {DrawARGBCharH1V1, DrawARGBCharH2V2, DrawARGBCharH3V3};
    const u32 kind = line->scaleKind;
    line->scale = kind < std::size(scalers) ? kind + 1 : 1;
    line->draw = scalers[line->scale - 1];
}

void SetOsdlinePos(FBOSD_CHN_INFO *ctrl, u32 region, const FBOSD_CANVAS &canvas)
{
    FBOSD_REGION_CTRL &own = *ctrl->regions[region];
    const u32 columns = std::max(canvas.width / regionWidth, 1U);
    if (region < FBOSD_SPARE) {
        if (region % columns) {
            const FBOSD_REGION_CTRL &left = *ctrl->regions[region - 1];
            own.x = left.x + left.width;
        }
        if (region >= columns) {
            const FBOSD_REGION_CTRL &above = *ctrl->regions[region - columns];
            own.y = above.y + above.height;
        }
    }
    own.width = std::min(regionWidth, canvas.width - std::min(own.x, canvas.width));
    const u32 room = canvas.height - std::min(own.y, canvas.height);
    u32 height = 0;
    own.shownCount = 0;
    for (FBOSD_LINE &line : std::span(own.lines, own.lineCount)) {
        SetDrawFuncType(&line);
        line.top = height;
        height += OSD_GLYPH_HEIGHT * line.scale;
        own.shownCount += height <= room;
    }
    own.height = std::min(height + OSD_GLYPH_HEIGHT, room);
}

i32 DrawCharOnFb(const FBOSD_CHN_INFO *ctrl, u32 region, u32 line, const FBOSD_CANVAS &canvas)
{
    const FBOSD_REGION_CTRL &own = *ctrl->regions[region];
    const FBOSD_PICTURE &picture = ctrl->picture;
    const FBOSD_LINE &text = own.lines[line];
    const u32 height = OSD_GLYPH_HEIGHT * text.scale;
    const u32 y = own.y + text.top;
    const bool reachesPicture = y + height > canvas.height - picture.height;
    u32 x = own.x;
    for (const FBOSD_CHAR &each : std::span(text.chars, text.charCount)) {
        const u32 width = each.width * text.scale;
        if (x + width > own.x + own.width)
            break;
        if (!each.glyph) {
            LOG_ERROR("DrawCharOnFb char(%d) pFont is err", i32(&each - text.chars));
            return -1;
        }
        if (!reachesPicture || x >= picture.width)
            text.draw(each.glyph, canvas.pixels + y * canvas.width + x, width, height, canvas.width,
                      each.colour);
        x += width;
    }
    return 0;
}

void DrawImgOnFb(FBOSD_CHN_INFO *ctrl, const FBOSD_CANVAS &canvas)
{
    FBOSD_PICTURE &picture = ctrl->picture;
    if (picture.width > canvas.width || picture.height > canvas.height)
        picture = {}; // the host has mapped a smaller framebuffer
    if (!picture.pixels)
        return;
    u32 *corner = canvas.pixels + (canvas.height - picture.height) * canvas.width;
    for (u32 row = 0; row < picture.height; row++)
        std::copy_n(picture.pixels + row * picture.width, picture.width,
                    corner + row * canvas.width);
    picture.pixels = nullptr;
}

void ClearRegionFb(const FBOSD_CHN_INFO *ctrl, const FBOSD_CANVAS &canvas)
{
    const FBOSD_PICTURE &picture = ctrl->picture;
    const u32 above = canvas.height - picture.height;
    std::fill_n(canvas.pixels, above * canvas.width, 0);
    for (u32 row = above; row < canvas.height; row++)
        std::fill(canvas.pixels + row * canvas.width + picture.width,
                  canvas.pixels + (row + 1) * canvas.width, 0);
}
