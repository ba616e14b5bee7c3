// Packing of a 100 KB key frame against a bare copy of it, and of an enciphered one against it.
#include <cstring>
#include <random>
#include <vector>

#include "bench/bench.h"
#include "pack/mux.h"
#include "pack/start_code.h"

// Times packing a key frame in three formats against memcpy, then enciphered against clear RTP
// packing, then the search for a start code against memmem. One input structure serves all the
// packing: each part opens a packer, whose channel lands in uiChan, and closes it before the next
// is opened. The slice gets its random bytes last, after the packing that needs its start code.
BENCH(Packing)
{
    constexpr u32 length = 100'000;
    std::vector<u8> slice(length, 0x55), copy(length), out(0x180000);
    const u8 start[] = {0, 0, 0, 1, 0x65};
    const u8 sps[] = {0, 0, 0, 1, 0x67, 1, 2, 3};
    const u8 pps[] = {0, 0, 0, 1, 0x68, 1, 2, 3};
    memcpy(slice.data(), start, sizeof(start));

    MUX_IN_DATA_BUFF in = {};
    in.pNaluAddr[0] = slice.data();
    in.uiNaluLen[0] = length;
    in.pSpsAddr = sps;
    in.uiSpsLen = sizeof(sps);
    in.pPpsAddr = pps;
    in.uiPpsLen = sizeof(pps);
    in.bVideo = 1;
    in.uiWidth = 1920;
    in.uiHeight = 1080;
    in.uiFps = 25;
    in.uiFrameType = MUX_FRAME_KEY;
    in.bKeyFrame = 1;
    in.uiNaluNum = 3;
    in.pOutBuf = out.data();
    in.uiOutBufSize = static_cast<u32>(out.size());
    auto pack = [&in] {
        // Every lap is a new frame, 40 ms after the last, as 25 frames a second demand.
        in.u64Pts += 40;
        MuxControl(MUX_Process, &in, nullptr);
    };

    const char *const subjects[] = {"key frame as RTP", "key frame as program stream",
                                    "key frame as MP4"};
    for (u32 type : {MUX_RTP, MUX_PS, MUX_MP4}) {
        dsp::openPacker(type, &in.uiChan);
        // The type itself is the index, so the names above must stand in the order of the
        // constants' values.
        bench::compare(subjects[type], pack, "memcpy",
                       [&] { memcpy(copy.data(), slice.data(), length); });
        dsp::closePacker(in.uiChan);
    }

    dsp::openPacker(MUX_RTP, &in.uiChan);
    auto packAs = [&](u32 isEncrypted) {
        // The flag is captured by value because the parameter is gone by the time the returned
        // work runs.
        return [&, isEncrypted] {
            in.bEncrypt = isEncrypted;
            pack();
        };
    };
    bench::compare("enciphered key frame as RTP", packAs(1), "clear one", packAs(0));
    dsp::closePacker(in.uiChan);

    // A unit in which there is none, as random as coded pictures are.
    std::minstd_rand random(1);
    for (u8 &byte : slice)
        byte = static_cast<u8>(random() >> 8 | 2);
    // Volatile, so that the compiler has to store each result and cannot leave the search out.
    const u8 *volatile found;
    const u8 code[] = {0, 0, 1};
    bench::compare(
        "search for the next start code", [&] { found = dsp::findStartCode(slice); }, "memmem",
        [&] { found = static_cast<u8 *>(memmem(slice.data(), length, code, sizeof(code))); });
}
