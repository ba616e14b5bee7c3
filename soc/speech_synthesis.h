// The closed synthesiser: makes speech of text, piece by piece, in sessions of its own threads.
#pragma once

#include "dsp/types.h"

enum TTS_EVENT_TYPE : u32 {
    TTS_EVENT_BEGIN, // of a text
    TTS_EVENT_AUDIO, // samples of 16 bits, several times
    TTS_EVENT_DONE,
};

/** Runs on the session's thread. */
using TTS_EVENT = void (*)(u32 event, u32 reserved1, u32 reserved2, u32 reserved3, void *data,
                           u32 length);

constexpr u32 TTS_TEXT_MAX = 256; // bytes
constexpr u32 TTS_JSON_MAX = 512;

// None of these waits for an event. Results are 0 for success.
extern "C" {
/** A new session; nullptr with an error. */
void *StartBiz(const char *json, TTS_EVENT event, void *reserved, i32 *error);
/** The text has no closing zero. It takes the place of one that the session still speaks. */
i32 WriteData(void *session, const char *text, u32 length, const char *json);
/** No event begins after this. */
i32 StopBiz(void *session);
}
