// Fills the fields of date and time.
#include "encode/text/osd_time.h"

#include "platform/clock.h"

OSD_TAG_PARAM osdTagParam[OSD_TAG_CNT] = {
    {4, 8, 0, {}}, {2, 8, 0, {}}, {3, 8, 0, {}},  {2, 8, 0, {}}, {2, 8, 0, {}},
    {2, 8, 0, {}}, {3, 8, 0, {}}, {1, 16, 0, {}}, {2, 8, 0, {}}, {2, 8, 0, {}},
    {2, 8, 0, {}}, {2, 8, 0, {}}, {2, 8, 0, {}},
};

namespace {

/** What a field shows, at most four characters. */
struct FieldText {
    u32 codes[4];
};

FieldText twoDigits(u32 number)
{
    return {{'0' + number / 10 % 10, '0' + number % 10}};
}

/** One of the three-letter names that stand behind each other. */
FieldText nameAt(const char *names, u32 index)
{
    const char *name = names + index * 3;
    return {{u32(name[0]), u32(name[1]), u32(name[2])}};
}

void show(OSD_TAG tag, const FieldText &text, u32 chan)
{
    const OSD_TAG_PARAM &param = osdTagParam[tag - OSD_TAG_YEAR];
    if (param.chanMask & 1 << chan)
        UpdateTagChar(&param, text.codes, chan);
}

} // namespace

void UpdateTagChar(const OSD_TAG_PARAM *tag, const u32 *codes, u32 chan)
{
    if (!tag)
        return;
    for (u32 i = 0; i < tag->charCount; i++) {
        OSD_CHAR_INFO &character = tag->chars[chan][i];
        const u8 *glyph = dsp::findGlyph(osdCtrl.fonts, codes[i]);
        character.isChanged |= glyph != character.glyph;
        character.code = codes[i];
        character.glyph = glyph;
    }
}

void RefreshYear(u32 chan)
{
    u32 year = osdCtrl.time.year;
    FieldText century = twoDigits(year / 100), rest = twoDigits(year);
    show(OSD_TAG_YEAR, {{century.codes[0], century.codes[1], rest.codes[0], rest.codes[1]}}, chan);
    show(OSD_TAG_SHORT_YEAR, rest, chan);
}

void RefreshMonth(u32 chan)
{
    u32 month = osdCtrl.time.month;
    show(OSD_TAG_MONTH_NAME, nameAt("JanFebMarAprMayJunJulAugSepOctNovDec", month - 1), chan);
    show(OSD_TAG_MONTH, twoDigits(month), chan);
}

void RefreshWeek(u32 chan)
{
    constexpr u32 chinese[] = {0xC8D5, 0xD2BB, 0xB6FE, 0xC8FD, 0xCBC4, 0xCEE5, 0xC1F9}; // GBK
    u32 weekday = osdCtrl.time.weekday;
    show(OSD_TAG_WEEKDAY_GLYPH, {{2 * weekday, 2 * weekday + 1}}, chan);
    show(OSD_TAG_WEEKDAY_NAME, nameAt("SunMonTueWedThuFriSat", weekday), chan);
    show(OSD_TAG_WEEKDAY_CHINESE, {{chinese[weekday]}}, chan);
}

void RefreshDay(u32 chan)
{
    show(OSD_TAG_DAY, twoDigits(osdCtrl.time.day), chan);
}

void RefreshHour(u32 chan)
{
    u32 hour = osdCtrl.time.hour;
    show(OSD_TAG_HOUR, twoDigits(hour), chan);
    show(OSD_TAG_HOUR_12, twoDigits(hour % 12 ? hour % 12 : 12), chan);
}

void RefreshAMPM(u32 chan)
{
    show(OSD_TAG_AM_PM, {{osdCtrl.time.hour < 12 ? u32('A') : u32('P'), 'M'}}, chan);
}

void RefreshMinute(u32 chan)
{
    show(OSD_TAG_MINUTE, twoDigits(osdCtrl.time.minute), chan);
}

void RefreshSecond(u32 chan)
{
    show(OSD_TAG_SECOND, twoDigits(osdCtrl.time.second), chan);
}

void RefreshCharFont(u32 chan)
{
    SAL_getDateTime(&osdCtrl.time);
    for (auto refresh : {RefreshYear, RefreshMonth, RefreshWeek, RefreshDay, RefreshHour,
                         RefreshAMPM, RefreshMinute, RefreshSecond})
        refresh(chan);
}
