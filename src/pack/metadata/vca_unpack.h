// The way back: private blocks of a received stream become the list of faces that it shows. A
// channel gathers the faces from one block and their texts from the next, and then publishes them
// for readers on other threads. Nothing feeds it yet.
#pragma once

#include "pack/analysis_result.h"

constexpr u32 VCA_UNPACK_CHN_MAX = 4;

/** A private block as a demultiplexer gives it out. */
struct VCA_PRIV_BLOCK {
    u32 type;          // PRIV_BLOCK_TYPE
    const u8 *payload; // behind the block's head
    u32 length;
    u32 timeStamp;
};

extern "C" {
i32 Vca_vencUnPackInit(u32 chan);                              // kept for its name
i32 Vca_vencUnPackData(u32 chan, const VCA_PRIV_BLOCK *block); // of any type; kept for its name
i32 Vca_vencUnPackIvs(u32 chan, const VCA_PRIV_BLOCK *block);
i32 Vca_vencUnPackPos(u32 chan, const VCA_PRIV_BLOCK *block);

i32 Vca_vencDecClearResult(u32 chan);                      // kept for its name
i32 Vca_vencDecUpdateResult(u32 chan);                     // publishes
i32 Vca_vencDecGetResult(u32 chan, PRIV_PROCESS_OUT *out); // kept for its name
}
