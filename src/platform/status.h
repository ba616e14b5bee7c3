// The library's own status record: counters and hardware facts that modules leave for one another
// and for the debug reports. All zero at load, read and written without a lock.
#pragma once

#include "dsp/types.h"

struct DSP_STATUS {
    u32 mallocsz; // bytes of the tagged heap in use, as the face pipeline last saw them
    u32 memPoolNum;
    u32 memPoolSize; // MB

    // Face pipeline and engine; "qrn" is the neural-network framework.
    u32 fdsndcnt;
    u32 qrncbki0;
    u32 qrncbko0;
    u32 qrncbki1;
    u32 qrncbko1;
    u32 qrncbki2;
    u32 qrncbko2;
    u32 dayornei; // 1 while faces are sought in the infrared picture
    u32 qrniidx0;
    u32 qrniidx1;
    u32 libhisdk; // 0 while the engine is taking a request, else 1
    u32 qrnoidx0;
    u32 qrnoidx1;
    u32 fderrcde;
    u32 landerro;
    u32 afferror;
    u32 featerr1;
    u32 featerr2;
    u32 ftrkerro;
    u32 indterro; // why the engine has last refused a request
    u32 indatanm; // refusals in a row
    u32 matchcnt;
    u32 machfail;
    u32 machnull;
    u32 mainstat;
    u32 irfailcn;

    u32 buildNumber;
    u64 vdcount[3]; // vertical syncs of each capture channel

    u32 saveSwitch; // non-zero makes the face module write its frames to files
    u32 eyedists;
    u32 AudOutEn;
    u32 sQoxNv12; // which liveness frames are written to files
    u32 predepth; // face distance times ten
    u32 isDay;

    u32 qrnincnt;
    u32 qrnoutct;
    u32 qrnicnt1;
    u32 qrnocnt1;
    u32 jpgtrace;
    float lvthresh;

    // Duration of the last call of each kind into the graphics engine, in milliseconds.
    u32 gfxTimeScale;
    u32 gfxTimeTransform;
    u32 gfxTimeCopy;
    u32 gfxTimeRotate;

    // What the display holds.
    u32 dupcnt;  // output channels of the frame distribution
    u32 dec_cnt; // decoder handles
    u32 fbeVersion;

    u32 hdalInited; // 1 once the SoC's media interface runs

    // From the hardware record.
    u32 ddrCount;
    u32 ddrVolume; // MB
    u32 boardType;
    u8 viRotate[4]; // quarter turns of each sensor and of each display
    u8 voRotate[4];
    u8 lensType[4];
};

extern "C" DSP_STATUS g_stDspStatus;
