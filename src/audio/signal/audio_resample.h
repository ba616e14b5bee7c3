// Samples at another rate: through fixed instances, or through a record of the caller's own, which
// follows the rate of its input. Each belongs to one thread.
#pragma once

#include "audio/audio_status.h"

/** The fixed instances, with what each call takes and gives. */
enum AUDIO_RESAMPLE : u32 {
    AUDIO_RESAMPLE_SPEAKER,   // 320 samples of 8,000 Hz to 640 of 16,000
    AUDIO_RESAMPLE_LINE_OUT,  // the same
    AUDIO_RESAMPLE_MIC,       // 512 samples of 16,000 Hz to 256 of 8,000
    AUDIO_RESAMPLE_REFERENCE, // the same
    AUDIO_RESAMPLE_LINE_IN,   // 640 samples of 16,000 Hz to 320 of 8,000
    AUDIO_RESAMPLE_TEST,      // as the microphone's, for the factory's test of it
    AUDIO_RESAMPLE_CNT,
};

/** Zeroed by its owner; the first call and each new pair of rates make an instance. */
struct AUDIO_RESAMPLE_HNDL {
    void *handle;
    void *memory;
    u32 inRate;
    u32 outRate;
    u32 inLen; // bytes of a frame of 40 ms
    i16 in[AUDIO_FRAME_MAX / sizeof(i16)];
};

extern "C" {
i32 Audio_resampleInit();
i32 Audio_resampleProc(const void *in, void *out, u32 instance);

/**
 * Frames of 40 ms at 8,000, 16,000, 22,050, 32,000, 44,100 or 48,000 Hz, of which a shorter one
 * ends with silence. Lengths are in bytes; `outLen` is a result.
 */
i32 Audio_drvResampleProc(AUDIO_RESAMPLE_HNDL *hndl, const void *in, u32 inLen, u32 inRate,
                          u32 outRate, void *out, u32 *outLen);
i32 Audio_drvResampleTo16KProc(AUDIO_RESAMPLE_HNDL *hndl, const void *in, u32 inLen, u32 inRate,
                               void *out, u32 *outLen);
/** Kept for its name. */
i32 Audio_drvResampleTo48KProc(AUDIO_RESAMPLE_HNDL *hndl, const void *in, u32 inLen, u32 inRate,
                               void *out, u32 *outLen);
}

namespace dsp {

/** Whether resampleFrame() takes this rate, as it does all that are usual in sound files. */
bool canResample(u32 sampleRate);
/** A frame of 40 ms at the device's rate. */
i32 resampleFrame(AUDIO_RESAMPLE_HNDL &hndl, const void *frame, u32 sampleRate, void *out);

} // namespace dsp
