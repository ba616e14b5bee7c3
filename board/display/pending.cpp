// Answers of the display output and of face-region enhancement until they are built; whoever builds
// a function deletes its line here.
#include "board/soc/face_enhancement.h"
#include "board/soc/video_output.h"

// Makes each line below a whole function that ignores its arguments and returns the first one
// given to the macro. Parameters are types without names, and whatever they point to stays
// untouched, such as the path of hd_videoout_open.
#define ANSWERS(result, type, function, ...)                                                       \
    type function(__VA_ARGS__)                                                                     \
    {                                                                                              \
        return result;                                                                             \
    }

// The same 0 means different things: video_output.cpp returns it for success, while
// face_enhancement.cpp returns it as its failure.
ANSWERS(0, i32, hd_videoout_open, u32, u32, u32 *)
ANSWERS(0, i32, hd_videoout_set, u32, u32, const void *)
ANSWERS(0, i32, hd_videoout_get, u32, u32, void *)
ANSWERS(0, i32, hd_videoout_start, u32)
ANSWERS(0, i32, hd_videoout_stop, u32)
ANSWERS(0, i32, hd_videoout_push_in_buf, u32, const SOC_VIDEO_FRAME *, void *, i32)
ANSWERS(0, i32, vendor_videoout_set, u32, u32, const void *)

ANSWERS(0, u32, ZOR_FBE_GetMemSize, const FBE_ABILITY *, FBE_MEMORY *)
ANSWERS(0, u32, ZOR_FBE_Create, const FBE_ABILITY *, const FBE_MEMORY *, void **, void *)
ANSWERS(0, u32, ZOR_FBE_GetConfig, void *, i32, void *, i32)
ANSWERS(0, u32, ZOR_FBE_SetConfig, void *, i32, const void *, i32)
ANSWERS(0, u32, ZOR_FBE_Process, void *, const FBE_IN *, i32, FBE_OUT *, i32)
