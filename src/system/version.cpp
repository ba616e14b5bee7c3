// Date and time of this build, in the form of the version record.
#include "system/version.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace {

/** The compiler's date, such as "Jan  9 2026", with hyphens and the month's number. */
constexpr std::array<char, 11> hyphenated(std::string_view date)
{
    constexpr std::string_view months = "JanFebMarAprMayJunJulAugSepOctNovDec";
    size_t month = months.find(date.substr(0, 3)) / 3 + 1;
    std::array<char, 11> text = {};
    std::ranges::copy(date.substr(7, 4), text.begin());
    text[4] = '-';
    text[5] = static_cast<char>('0' + month / 10);
    text[6] = static_cast<char>('0' + month % 10);
    text[7] = '-';
    text[8] = date[4] == ' ' ? '0' : date[4];
    text[9] = date[5];
    return text;
}

constexpr std::array<char, 11> date = hyphenated(__DATE__);

} // namespace

const char *const dsp::BUILD_DATE = date.data();
const char *const dsp::BUILD_TIME = __TIME__;
