// The visitor speaks to the terminal: a wake word, then a command.
#pragma once

#include "dsp/dsp.h"

/** A board without microphone does without. */
void startListening();
void stopListening();

/** For STREAM_ELEMENT_SPEECH_RECOG. */
void takeWord(const DSP_CB_INFO &info);
