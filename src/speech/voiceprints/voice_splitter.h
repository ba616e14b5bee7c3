// Cuts a dump of an enrolment into its utterances, for those who train the engine.
#pragma once

#include "dsp/types.h"

/** Where the utterances lie in a recording, and what was said. */
struct DVPR_DATA_INFO {
    struct {
        i32 begin; // blocks of 40 ms
        i32 end;   // not behind the beginning: there is no utterance
    } vprDataIdx[5];
    i32 enrollIdx[5]; // rows of the table of prompts
};

extern "C" {
/**
 * Appends the utterances to one file and their prompts to another, each of eight digits in two
 * columns. The source goes when all of it has arrived.
 * Kept for its name.
 */
i32 Audio_DvprSeparateDataToFile(const char *source, const char *audio, const char *keyword,
                                 const DVPR_DATA_INFO *info);
}
