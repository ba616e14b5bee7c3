// The speech engine: its instance of the graph framework, with a graph that recognises words and
// voices, and on boards with a second path one that makes voiceprints of recordings. Called by the
// recognition of speech, by voiceprints, and by the shut-down of the faces.
#pragma once

#include "soc/neural.h"
#include "soc/speech_graphs.h"

extern "C" {
/** Starts the engine, once. After a failure the next call goes on. Any thread may call it. */
i32 Svr_EngineInit();
i32 Svr_DeinitEng();

// A graph is named by its block, which is empty until the engine has it.
const QRN_MODEL_BLOCK *Svr_GetHandle();  // recognises
const QRN_MODEL_BLOCK *Svr_GetHandle2(); // makes voiceprints of recordings

i32 Svr_EngineCfg(const QRN_MODEL_BLOCK *graph, u32 key, i32 value, u32 node);
i32 Svr_EngineRegistRest(const QRN_MODEL_BLOCK *graph, u32 key);
i32 Svr_EngineGetKeyWord(const QRN_MODEL_BLOCK *graph, u32 key);
i32 Svr_EngineSetKeyWord(const QRN_MODEL_BLOCK *graph, u32 key, const char *digits); // eight

// For developers: these try how the engine takes a value or a record, and show what becomes of it.
i32 Audio_KwsWuwCfg(const QRN_MODEL_BLOCK *graph, u32 key, i32 value);    // kept for its name
i32 Svr_EngineSetRepos(const QRN_MODEL_BLOCK *graph, u32 key, u32 value); // kept for its name

/**
 * Hands over a package, whose busy word the caller has set. A full graph is asked again for a
 * second; with -1 the package is the caller's again, who clears the word.
 */
i32 Svr_EnginePutData(const QRN_MODEL_BLOCK *graph, QRN_INPUT_PACKAGE *package, u32 size);

i32 Svr_CheckModel(const void *model, u32 len, u32 *isUnfit);

/** The framework's own log: level 0 to 6, on, 0 console or 1 file, 0 to 3 what speaks. */
i32 Svr_halSetQrnLog(u32 level, u32 isOn, u32 type, u32 modules);
}
