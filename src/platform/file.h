// Whole files, dumps and the stack trace.
#pragma once

#include <cstdio>

#include "dsp/types.h"

namespace dsp {

/** Where dumps and reports of all modules go. */
inline constexpr char dataFolder[] = "/home/config/dspdata/";

/** How many bytes the disk of an existing file still takes. Where that is not known: any number. */
u64 freeSpaceAt(const char *path);

} // namespace dsp

extern "C" {
i32 SAL_WriteFile(const char *path, const void *buf, u32 len);   // appends
i32 SAL_WriteFileWb(const char *path, const void *buf, u32 len); // replaces
i32 SAL_ReadFile(const char *path, void *buf, u32 bufLen);       // the number of bytes read, or -1
i32 SAL_fileWrite(const void *buf, u32 size, u32 n, FILE *stream);
i32 SAL_fileRead(void *buf, u32 size, u32 n, FILE *stream); // kept for its name
i32 SAL_dumpDataToFile(const void *data, u32 len, const char *path);
/** Kept for its name. */
i32 SAL_fileSaveSP420ToPlanar(const u8 *data, u32 width, u32 height, const u32 strides[2],
                              FILE *stream);
i32 SAL_WriteMp4File(const char *path, const void *index, u32 indexLen);
void StackTrace();
}
