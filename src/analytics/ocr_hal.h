// The engine that reads text in pictures. Called by ocr_drv; the shut-down ends it.
#pragma once

#include <atomic>

#include "platform/frame.h"
#include "soc/text_graph.h"

constexpr u32 OCR_SIDE = 1024; // of the pictures that it reads

extern "C" {
i32 OcrHal_EngineInit(); // goes on where a failed one stopped

/** Makes the frame one of the engine's pictures, with memory of its own. */
i32 OcrHal_MemAlloc(SAL_FRAME_BUF *pOcrImgBuf);

/** Reads the text in that picture, and waits until it is done. One thread at a time. */
i32 OcrHal_Process(const SAL_FRAME_BUF *pOcrBuf);

i32 OcrHal_Callback(u32 node, u32 user, void *output, u32 word4, u32 word5, u32 word6);

/** Writes the lines of a result to a new file; a result without text leaves none. */
i32 OcrHal_save(const SOC_TEXT_RESULT *result);

i32 OcrHal_DeinitEng(); // -1 at once when it has never started
}

namespace dsp {

/** Results with text, since the start of the process. */
extern std::atomic<u32> textResults;

} // namespace dsp
