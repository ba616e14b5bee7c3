// Prints status tables on the console or into the status dump.
#include "system/status_output.h"

#include <cstdarg>
#include <cstring>

#include "platform/log.h"

void dsp::StatusOutput::print(const char *format, ...) const
{
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    if (file)
        fputs(text, file);
    else
        SAL_logPrint(LOG_LEVEL_ERROR, LOG_TABLE_COLOUR, "%s", text);
}

void dsp::StatusOutput::printHeading(const char *title) const
{
    char rule[128];
    memset(rule, title[0], sizeof(rule));
    print("%s%.*s\n", title, headingWidth - int(strlen(title)), rule);
}
