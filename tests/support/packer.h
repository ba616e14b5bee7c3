// Frames and a packer channel as the encoder uses it.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "pack/mux.h"

using Bytes = std::vector<u8>;

/** A unit with a start code and a body without zeros, so that nothing in it looks like one. */
inline Bytes makeUnit(std::initializer_list<u8> header, size_t length)
{
    static std::minstd_rand random(7);
    Bytes unit(length);
    std::generate(unit.begin(), unit.end(), [] { return static_cast<u8>(1 + random() % 255); });
    std::fill_n(unit.begin(), 3, u8{0});
    unit[3] = 1;
    std::copy(header.begin(), header.end(), unit.begin() + 4);
    return unit;
}

inline Bytes join(std::initializer_list<Bytes> parts)
{
    Bytes all;
    for (const Bytes &part : parts)
        all.insert(all.end(), part.begin(), part.end());
    return all;
}

/** Readers wait for more than a short packet: this one, in the pools' form, belongs to nobody. */
inline Bytes endOfStream()
{
    Bytes packet = {3, 0, 44, 1, 0x80, 50};
    packet.resize(300);
    return packet;
}

/** The packets of an RTP stream in the pools' form, without prefix and padding. */
inline std::vector<Bytes> splitRtp(const Bytes &stream)
{
    std::vector<Bytes> packets;
    for (size_t at = 0; at < stream.size();) {
        size_t end = at + (stream[at + 2] | stream[at + 3] << 8);
        size_t padding = stream[at + 4] & 0x20 ? stream[end - 1] : 0;
        packets.emplace_back(stream.begin() + at + 4, stream.begin() + end - padding);
        at = end;
    }
    return packets;
}

/** A packer channel as the encoder uses it. */
class Packer {
public:
    explicit Packer(u32 type, u32 insertsDelimiter = 0)
    {
        EXPECT_EQ(MuxControl(MUX_GetChan, &type, &prm_), 0);
        prm_.bInsertAud = insertsDelimiter;
        EXPECT_EQ(MuxControl(MUX_Create, &prm_, nullptr), 0);
    }
    ~Packer() { MuxControl(MUX_Destory, &prm_, nullptr); }

    MUX_IN_DATA_BUFF frame(const Bytes &slice, u64 pts, u32 codec = VIDEO_ENC_TYPE_H264)
    {
        MUX_IN_DATA_BUFF in = {};
        in.uiChan = prm_.chan;
        in.pNaluAddr[0] = slice.data();
        in.uiNaluLen[0] = static_cast<u32>(slice.size());
        in.bVideo = 1;
        in.uiWidth = 1280;
        in.uiHeight = 720;
        in.uiFps = 25;
        in.uiVideoType = codec;
        in.uiFrameType = MUX_FRAME_OTHER;
        in.uiNaluNum = 1;
        in.u64Pts = pts;
        in.pOutBuf = out_.data();
        in.uiOutBufSize = static_cast<u32>(out_.size());
        return in;
    }

    MUX_IN_DATA_BUFF keyFrame(const Bytes &vps, const Bytes &sps, const Bytes &pps,
                              const Bytes &slice, u64 pts)
    {
        bool isH265 = !vps.empty();
        MUX_IN_DATA_BUFF in = frame(slice, pts, isH265 ? VIDEO_ENC_TYPE_H265 : VIDEO_ENC_TYPE_H264);
        in.bKeyFrame = 1;
        in.uiFrameType = MUX_FRAME_KEY;
        in.uiNaluNum = isH265 ? 4 : 3;
        in.pVpsAddr = isH265 ? vps.data() : nullptr;
        in.uiVpsLen = static_cast<u32>(vps.size());
        in.pSpsAddr = sps.data();
        in.uiSpsLen = static_cast<u32>(sps.size());
        in.pPpsAddr = pps.data();
        in.uiPpsLen = static_cast<u32>(pps.size());
        return in;
    }

    Bytes pack(MUX_IN_DATA_BUFF in)
    {
        EXPECT_EQ(MuxControl(MUX_Process, &in, nullptr), 0);
        last = in;
        return {out_.begin(), out_.begin() + in.uiOutLen};
    }

    MUX_IN_DATA_BUFF last = {};

private:
    MUX_PRM prm_ = {};
    Bytes out_ = Bytes(0x180000);
};
