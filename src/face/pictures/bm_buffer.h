// The buffer of a picture from which a face is learnt, on its way through the service.
//
//     host's thread       copies request and picture in
//     decoding thread     reads the picture into `frame`
//     modelling thread    prepares it in frames[0], lets the engine learn the face, tells the host
//
// One of them has the buffer at a time. The engine's consumer writes `answer` while the modelling
// thread waits for it.
#pragma once

#include "face/dfr_buffer.h"
#include "face/dfr_hal.h"

constexpr u32 BM_BUFFER_NUM = 2;
constexpr u32 BM_PICTURE_MAX = 2 * 1024 * 1024; // bytes of a picture file
constexpr u32 BM_FRAME_SIDE = 960;              // both sides of `frame` and frames[0]

enum BM_KIND : u32 {
    BM_KIND_JPEG,
    BM_KIND_BMP,
    BM_KIND_PNG,
    BM_KIND_COMPRESSED,
    BM_KIND_FACE, // any of the first three, with the face's place
    BM_KIND_NUM,
};

/** Modes of a compressed picture; others become 0. */
enum BM_MODE : u32 { BM_MODE_MODEL, BM_MODE_COMPRESS, BM_MODE_TO_JPEG, BM_MODE_TO_BMP };

/** Steps of a picture, of which the debug tables show time and size. */
enum DFR_BM_TIME : u32 {
    BM_TIME_START,
    BM_TIME_GETQUE,
    BM_TIME_COPY,
    BM_TIME_TODEC,
    BM_TIME_DEC,
    BM_TIME_RES,
    BM_TIME_TOENG,
    BM_TIME_DET,
    BM_TIME_CROP,
    BM_TIME_ENC,
    BM_TIME_REDEC,
    BM_TIME_WAIT,
    BM_TIME_BM,
    BM_TIME_HELMET,
    DFR_BM_TIME_MAX,
};

/** Who waits for a model in the host's place. */
struct BM_REGISTRATION {
    bool isArmed;
    u8 *model;
    u32 *doneFlag;
};

struct BmBufInfo : DfrEngBuffer {
    // For the engine layer.
    SAL_FRAME_BUF *frames[2]; // the picture; 32 × 32 for a helmet
    u32 procMode;             // SOC_MODE_PICTURE_MODEL or SOC_MODE_PICTURE_FACES
    u32 engineWord;           // of the host
    u32 hasFace;              // 1: `face` says where the face is
    DfrFaceRec face;

    SOC_FACE_ATTRIBUTE attribute; // filled by the engine layer
    DFR_ENG_RESULT answer;        // of the last run; a failure until the engine has answered

    // The request. The picture file is replaced by the one that the host gets back.
    u32 sequence;
    u32 pictureId;
    u32 kind; // BM_KIND
    u32 mode; // BM_MODE
    u32 skipDetection;
    u8 *picture; // room for BM_PICTURE_MAX
    u32 length;
    BM_REGISTRATION registration;

    // What reading and preparation say about it.
    SAL_FRAME_BUF frame;
    float scale[2];       // of places in the file, since reading has cut the sides a little
    u32 isReduced;        // or enlarged: no longer of the file's size
    u32 rotation;         // quarter turns that the file asks for
    u32 compressedLength; // of the compressed form in `picture`; 0: it has another one
    u32 code;             // BM_RESULT_CODE of a failure

    u32 helmet;
    u8 extra[1024];              // for the host; stays empty
    u64 startTime;               // microseconds
    u64 bmTime[DFR_BM_TIME_MAX]; // milliseconds: the start, then since it
    std::atomic<u32> isUsed;     // this and the next one: for the debug tables
    std::atomic<const char *> stage = "";
};

namespace dsp {

const BmBufInfo &bmBuffer(u32 index); // for the debug tables

} // namespace dsp
