// One JSON text and up to ten attachments in one buffer, laid out as multipart/form-data. For the
// host and other processes. Names have up to 127 characters and no carriage return.
#pragma once

#include <cstddef>

#include "dsp/types.h"

constexpr u32 SAL_CONTENT_BODY_MAX = 10;

struct SAL_CONTENT_BODY {
    void *data;
    u32 len;
    char name[128];
};
static_assert(sizeof(SAL_CONTENT_BODY) == 136);

struct SAL_CONTENT_DATA {
    u32 id;
    char *jsonData;
    u32 jsonLen; // without an end mark
    char name[256];
    u32 bodyCnt;
    SAL_CONTENT_BODY *contentBodyData;
};
static_assert(sizeof(SAL_CONTENT_DATA) == 276);
static_assert(offsetof(SAL_CONTENT_DATA, bodyCnt) == 268);

extern "C" {
i32 SAL_packageMessage(const SAL_CONTENT_DATA *pMsg, char **ppBuf, u32 *pLen);
void SAL_releasePackageData(char *pBuf);
i32 SAL_unpackageMessage(const char *pBuf, u32 len, SAL_CONTENT_DATA **ppMsg);
void SAL_releaseMessage(SAL_CONTENT_DATA *pMsg);
}
