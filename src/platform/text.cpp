// Word splitting for the debug commands, and name fields.
#include "platform/text.h"

#include <cstring>

#include "platform/log.h"

LOG_SOURCE("DSP", "sal_func");

i32 SAL_strtok(char *text, const char *delimiters, char **words)
{
    return dsp::splitWords(text, delimiters, words, SIZE_MAX);
}

i32 dsp::splitWords(char *text, const char *delimiters, char **words, size_t size)
{
    if (!text || !delimiters || !words) {
        LOG_ERROR("Input Null!");
        return -1;
    }
    size_t count = 0;
    char *rest = nullptr;
    char *word = strtok_r(text, delimiters, &rest);
    while (word && count < size - 1) {
        words[count++] = word;
        word = strtok_r(nullptr, delimiters, &rest);
    }
    words[count] = nullptr;
    return count;
}

void dsp::copyText(char *field, size_t size, const char *text)
{
    size_t length = strnlen(text, size - 1);
    memcpy(field, text, length);
    field[length] = '\0';
}
