/*
 * Copies the beginning of a text into the caller's buffer, cut where a speaker would pause. A text
 * shorter than AUDIO_TTS_PIECE_LEN goes out whole. A full one ends after its last stop, failing
 * that after its last bracket or quote, and failing that after its last whole character. Nothing
 * is remembered between calls: the length handed back tells the caller where the next piece
 * begins.
 */
#include "speech/spoken_texts/audio_tts_text.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "platform/log.h"

LOG_SOURCE("DSP", "audio_tts");

namespace {

using std::string_view;
using Marks = std::span<const string_view>;

constexpr string_view chineseStops[] = {"。", "！", "？", "，", "；", "：", "、"};
constexpr string_view chineseBrackets[] = {"”", "“", "’", "‘", "（", "）", "【", "】", "《", "》"};
constexpr string_view englishStops[] = {".", "!", "?", ",", ";", ":"};
constexpr string_view englishBrackets[] = {"\"", "'", "(", ")", "[", "]", "<"};

/** The length up to and with the last of these marks; 0 without any. */
size_t findLastMark(string_view text, Marks marks)
{
    // Marks differ in size, so their ends are compared: one of three bytes found at byte 30 gives
    // 33.
    size_t end = 0;
    for (string_view mark : marks)
        if (size_t place = text.rfind(mark); place != text.npos)
            end = std::max(end, place + mark.size());
    return end;
}

/** The bytes of a character of UTF-8 by its first one; 0 for none. */
u32 utf8Length(u8 first)
{
    // 0x80 to 0xC1 cannot begin a character: they continue one, or would begin an overlong form.
    return first < 0x80 ? 1 : first < 0xC2 ? 0 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
}

/** In GB2312 and its successors. */
u32 gbLength(u8 first)
{
    return first < 0x80 ? 1 : 2;
}

/** The length without a last character of which only the beginning is there. */
size_t wholeCharacters(string_view text)
{
    auto isContinued = [](u8 byte) { return (byte & 0xC0) == 0x80; };
    auto measure = [&](u32 (*lengthOf)(u8), bool isUtf8) -> size_t {
        size_t place = 0;
        while (place < text.size()) {
            const u32 length = lengthOf(text[place]);
            // substr stops at the end of the text, so of a character that is cut off just the
            // bytes present are checked.
            const string_view rest = text.substr(place, length).substr(length != 0);
            if (length == 0 || (isUtf8 && !std::ranges::all_of(rest, isContinued)))
                return 0;
            // 256 bytes of three-byte characters hold 85 whole ones, which gives 255.
            if (place + length > text.size())
                break;
            place += length;
        }
        return place;
    };
    // UTF-8 goes first because it can fail; the measure for GB accepts any bytes.
    const size_t length = measure(utf8Length, true);
    return length ? length : measure(gbLength, false);
}

} // namespace

i32 Audio_ttsTextSegmentation(u32 language, const char *textIn, u32 inLen, char *textOut,
                              u32 *outLen)
{
    if (!textIn || inLen == 0 || inLen > AUDIO_TTS_PIECE_LEN) {
        LOG_ERROR("input text error! textIn %p, inLen %d", static_cast<const void *>(textIn),
                  inLen);
        return -1;
    }
    if (!textOut || !outLen) {
        LOG_ERROR("input args error! textOut %p, outLen %p", static_cast<void *>(textOut),
                  static_cast<void *>(outLen));
        return -1;
    }
    if (language != AUDIO_TTS_CHINESE && language != AUDIO_TTS_ENGLISH) {
        LOG_ERROR("language type(%d) error!", language);
        return -1;
    }
    const string_view text(textIn, inLen);
    size_t length = inLen;
    if (inLen == AUDIO_TTS_PIECE_LEN) {
        const bool isChinese = language == AUDIO_TTS_CHINESE;
        length = findLastMark(text, isChinese ? Marks(chineseStops) : Marks(englishStops));
        if (length == 0)
            length = findLastMark(text, isChinese ? Marks(chineseBrackets) : englishBrackets);
        if (length == 0)
            length = wholeCharacters(text);
    }
    // No terminating zero is added, and textOut needs room for up to inLen bytes.
    memcpy(textOut, textIn, length);
    *outLen = length;
    return 0;
}
