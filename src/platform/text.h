// Words of debug commands and texts in fixed name fields.
#pragma once

#include <array>
#include <cstddef>

#include "dsp/types.h"

extern "C" {
/** Splits text in place; words needs room for every word and the NULL after them. */
i32 SAL_strtok(char *text, const char *delimiters, char **words); // kept for its name
}

namespace dsp {

/** As SAL_strtok, for a table of `size` entries: at most size - 1 words, then NULL. */
i32 splitWords(char *text, const char *delimiters, char **words, size_t size);

template <size_t Size>
i32 splitWords(char *text, const char *delimiters, std::array<char *, Size> &words)
{
    return splitWords(text, delimiters, words.data(), Size);
}

/** Copies a text into a field of `size` bytes, cut to fit and always ended. */
void copyText(char *field, size_t size, const char *text);

template <size_t Size>
void copyText(char (&field)[Size], const char *text)
{
    copyText(field, Size, text);
}

} // namespace dsp
