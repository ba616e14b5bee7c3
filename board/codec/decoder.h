// Decoding with libavcodec.
#pragma once

#include "board/codec/owners.h"
#include "board/video/codec.h"

namespace board {

// A pulled picture points into frame_ or, after convert(), into converted_, so it holds only until
// the next pull().
class AvDecoder : public Decoder {
public:
    explicit AvDecoder(Codec codec);

    bool push(std::span<const u8> data, u64 timeUs) override;
    const DecodedPicture *pull() override;

private:
    bool convert();

    Codec codec_;
    AvContext context_;
    AvFrame frame_;
    AvFrame converted_;
    DecodedPicture picture_ = {};
};

} // namespace board
