// How a missing module answers, so that the others start and run: start-up succeeds, host commands
// fail, look-ups find nothing. Used by each folder's pending.cpp.
#pragma once

#include "platform/log.h"

// Initialisers, locks and their opposites, and settings that a module passes on on its own account.
#define ACCEPTS(function, ...)                                                                     \
    i32 function(__VA_ARGS__)                                                                      \
    {                                                                                              \
        return 0;                                                                                  \
    }

// Commands: nothing is reported as done that was not.
#define REFUSES(function, ...)                                                                     \
    i32 function(__VA_ARGS__)                                                                      \
    {                                                                                              \
        LOG_ERROR("not available");                                                                \
        return -1;                                                                                 \
    }

#define FINDS_NOTHING(function, ...)                                                               \
    i32 function(__VA_ARGS__)                                                                      \
    {                                                                                              \
        return -1;                                                                                 \
    }

#define HAS_NO_SHELL(process, help, keywords)                                                      \
    REFUSES(process, char *)                                                                       \
    void help()                                                                                    \
    {                                                                                              \
    }                                                                                              \
    const char *keywords()                                                                         \
    {                                                                                              \
        return nullptr;                                                                            \
    }
