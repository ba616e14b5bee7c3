// Encoding with libavcodec.
#pragma once

#include "board/codec/owners.h"
#include "board/video/codec.h"

namespace board {

// The frame's buffer is refilled for each picture, and packet_ keeps the bytes that encode()
// returned last.
class AvEncoder : public Encoder {
public:
    explicit AvEncoder(const EncoderSettings &settings);

    std::span<const u8> encode(const Picture &nv12, bool isKey) override;

private:
    AvContext context_;
    AvFrame frame_;
    AvPacket packet_;
};

} // namespace board
