// The header of a compressed picture: 32 bytes, in front of what the codec makes.
//
//     bits  8 version, 8 length of the header, 16 length of all, 12 width, 12 height, 4 marker,
//           14 x 14 the face: rectangle and five points, in 1/10000 of the picture
#pragma once

#include "face/dfr_buffer.h"

constexpr u32 BM_COMPRESSED_HEAD = 32;

struct ImgCompHead {
    u32 version;
    u32 headLength;
    u32 totalLength;
    u32 width;
    u32 height;
};

extern "C" {
/** Checks the header of a file and reads all but the face, which is sought again. */
i32 Dfr_ImageGetCompressHead(const u8 *data, u32 length, ImgCompHead *head);
/** Writes the header to the start of a picture file's buffer. */
void Dfr_ImagePutCompressHead(u8 *out, const ImgCompHead *head, const DfrFaceRec *face);
}
