// Packed frames into the host's network pool: the writer against a bare memcpy of the same bytes.
#include "system/stream_pools.h"

#include <cstdio>
#include <cstring>
#include <vector>

#include "bench/bench.h"

BENCH(StreamPools)
{
    constexpr u32 packets = 50;
    std::vector<u8> ring(2 * 1024 * 1024);
    DSP_INIT_PARA *para = nullptr;
    InitDspSys(&para, nullptr);
    para->netPool[MAIN_STREAM_CHN][0].vAddr = ring.data();
    para->netPool[MAIN_STREAM_CHN][0].TotalLen = ring.size();

    for (u32 kilobytes : {16, 100}) { // a usual frame and a key frame, packed
        std::vector<u8> packet(kilobytes * 1000, 7);
        auto write = [&] {
            NET_POOL_WRITE request = {packet.data(), u32(packet.size()), 0};
            for (u32 i = 0; i < packets; i++)
                SystemPrm_writeToNetPool(0, MAIN_STREAM_CHN, &request);
        };
        u32 at = 0;
        auto copy = [&] {
            for (u32 i = 0; i < packets; i++) {
                memcpy(ring.data() + at, packet.data(), packet.size());
                at = at + 2 * packet.size() < ring.size() ? at + packet.size() : 0;
            }
        };
        char subject[64];
        snprintf(subject, sizeof(subject), "%u KB to a network pool", kilobytes);
        bench::compare(subject, write, "memcpy", copy, packets);
    }
}
