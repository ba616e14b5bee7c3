// Sound on its way to a graph of the speech engine, which works on it for a while.
#pragma once

#include <atomic>

#include "soc/neural.h"
#include "soc/speech_graphs.h"

namespace dsp {

/** Lives as long as the process, and is filled by one thread. */
class SpeechPackage {
public:
    /** Whether the engine has let go of what it got, after all results of it. */
    bool isFree() const { return busy_ == 0; }

    /** Hands samples over, which stay untouched until the package is free. -1: they are refused. */
    i32 send(const QRN_MODEL_BLOCK *graph, SOC_SPEECH_INPUT type,
             const SOC_SPEECH_REQUEST &request);

private:
    std::atomic<u32> busy_ = 0;
    SOC_SPEECH_REQUEST request_ = {};
    QRN_INPUT_PACKAGE package_ = {};
};

} // namespace dsp
