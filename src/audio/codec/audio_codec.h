// Coders and decoders of one stream, chosen by its codec. Each belongs to the thread that calls it.
//
//     ctx.enType = AUDIO_ENC_TYPE_G711U;
//     ctx.inAddr = samples;
//     ctx.inLen = length;
//     if (Audio_drvProcess(chan, &ctx) == 0)
//         send(ctx.outAddr, ctx.outLen);
//
// A decoder keeps what was not played: its thread leaves the number of these bytes, which are the
// last of the block, in pcmLeft, and the next block begins with them. A new codec and clearReq drop
// them.
//
// A few bytes of MP3 can be seconds of sound. While hasMore is 1, the output was full: the next
// call comes without input (inLen 0) and goes on.
#pragma once

#include "dsp/codec.h"
#include "dsp/types.h"

constexpr u32 AUDIO_ENC_TYPE_CNT = 12; // above the highest AUDIO_ENC_TYPE

/** Buffers that the owner gives: sizes in bytes. */
constexpr u32 AUDIO_ENC_OUT_SIZE = 640;
constexpr u32 AUDIO_ENC_WORK_SIZE = 4096;
constexpr u32 AUDIO_DEC_OUT_SIZE = 204800;
constexpr u32 AUDIO_DEC_LEFT_MAX = AUDIO_DEC_OUT_SIZE / 8; // of it: samples that were not played
constexpr u32 AUDIO_MP3_WORK_SIZE = 8192;

/** Whose decoder it is: a live broadcast and a file take MP3 each in its own way. */
enum AUDIO_DEC_OWNER : u32 {
    AUDIO_DEC_REALTIME_BROADCAST = 9,
    AUDIO_DEC_BROADCAST = 10,
    AUDIO_DEC_OTHER = 16,
};

struct AUDIO_CODEC_OPS;

/** An instance of a closed coder. */
struct AUDIO_CODER {
    void *handle; // NULL: not made yet
    void *memory;
    u32 sampleRate;
    u32 isNew; // 1 before its first call, of MP3 before the first frame
};

struct AUDIO_CODEC_HNDL {
    // Set by the owner, once.
    u8 *outAddr;
    u32 outSize;
    u8 *workBuf; // of AAC coders and MP3 decoders
    u32 workSize;

    // Set by the owner before a call.
    u32 clearReq; // 1: begin anew; cleared by the call
    u32 enType;   // AUDIO_ENC_TYPE
    const u8 *inAddr;
    u32 inLen;
    u32 lastData; // 1: an MP3 file's last piece
    u32 pcmLeft;

    // Results.
    u32 outLen;  // MP3 goes on behind it: the owner clears it
    u32 hasMore; // 1: MP3 that waits for room in the output
    u32 mp3SampleRate;
    u32 mp3Channels;

    // Of the coders alone.
    const AUDIO_CODEC_OPS *ops;
    AUDIO_CODER coders[AUDIO_ENC_TYPE_CNT]; // by AUDIO_ENC_TYPE
    u32 curType;
    u32 workFill;
    u32 stepLen;  // of the last input of MP3
    u32 outTotal; // samples that outAddr holds, in bytes; the last pcmLeft of them were not played
};

extern "C" {
void Audio_DrvEncReister(AUDIO_CODEC_HNDL *ctx);
void Audio_DrvDecReister(AUDIO_CODEC_HNDL *ctx, u32 owner);

/**
 * 0 with output, 1 when the coder needs more input first, as in the description of an MP3 file, -1
 * on failure.
 */
i32 Audio_drvProcess(u32 chan, AUDIO_CODEC_HNDL *ctx);

/** Ends the instance, with what it has collected; the next call makes a new one. */
i32 Audio_HalMP3DecDeInit(AUDIO_CODEC_HNDL *ctx);
}

namespace dsp {

/** Whether there is a coder, too: MP3 is only played. */
bool isTalkCodec(u32 enType);

} // namespace dsp
