// Packets into the host's network pool: the writer against a bare memcpy of the same bytes.
#include "system/stream_pools.h"

#include <cstring>
#include <vector>

#include "bench/bench.h"

BENCH(StreamPools)
{
    constexpr u32 packets = 1000;
    constexpr u32 packetSize = 1400;
    std::vector<u8> ring(2 * 1024 * 1024);
    std::vector<u8> packet(packetSize, 7);

    DSP_INIT_PARA *para = nullptr;
    InitDspSys(&para, nullptr);
    para->netPool[MAIN_STREAM_CHN][0].vAddr = ring.data();
    para->netPool[MAIN_STREAM_CHN][0].TotalLen = ring.size();
    auto write = [&] {
        NET_POOL_WRITE request = {packet.data(), packetSize, 0};
        for (u32 i = 0; i < packets; i++)
            SystemPrm_writeToNetPool(0, MAIN_STREAM_CHN, &request);
    };

    u32 at = 0;
    auto copy = [&] {
        for (u32 i = 0; i < packets; i++) {
            memcpy(ring.data() + at, packet.data(), packetSize);
            at = at + 2 * packetSize < ring.size() ? at + packetSize : 0;
        }
    };
    bench::compare("one packet of 1,400 bytes to a network pool", write, "memcpy", copy, packets);
}
