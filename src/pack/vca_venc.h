// Packets with the found faces, which a stream carries beside its pictures: their places for
// players, and a text for each to be drawn over the picture.
#pragma once

#include "dsp/types.h"

constexpr u32 VCA_VENC_CHN_MAX = 9; // one for each encoder channel

/** A picture that has been packed, and the way that its stream takes into the pools. */
struct VCA_VENC_PICTURE {
    u32 packChan; // the encoder channel's number
    u32 devChan;
    u32 subChan;
    u32 width;
    u32 height;
    NORM_RECT part; // of the camera's upright picture, in which the faces are found
    u64 timeStamp;  // milliseconds
    bool hasRtp;
    bool hasPs;
    u32 rtpHandle; // packers
    u32 psHandle;
    u8 *outBuf; // for packed bytes
    u32 outBufSize;
};

extern "C" {
i32 Vca_vencMakeAlgPackInit();

/** Adds the packets to the stream's pools, on the encoder channel's thread. */
i32 Vca_vencMakeAlgPack(const VCA_VENC_PICTURE *picture);

// Parts of the packets; the last one is in none yet.
i32 Vca_vencMakeAlgIvsInfoHdr(u8 *header); // 8 bytes; kept for its name
i32 Vca_vencMakeAlgPosInfoHdr(u8 *header); // 8 bytes; kept for its name
i32 Vca_vencMakeAlgSyncCmd(u8 *command);   // 24 bytes; kept for its name
}
