// A decoder whose samples are played frame by frame, where they lie. It belongs to the thread that
// plays them.
//
//     while (!(frame = decoder.take(frameLen)))
//         if (!readPiece() || !decoder.decode(chan, enType, piece, pieceLen, sampleRate))
//             return -1;
#pragma once

#include "audio/codec/audio_codec.h"

namespace dsp {

/** Gives a decoder its buffers, unless it has them; false without memory. Talk takes no MP3. */
bool createDecoder(AUDIO_CODEC_HNDL &decoder, const char *memoryTag, AUDIO_DEC_OWNER owner,
                   bool takesMp3 = true);

class FrameDecoder {
public:
    bool create(const char *memoryTag, bool takesMp3);

    /** Decodes the next piece; what was not taken stays in front of it. */
    bool decode(u32 chan, u32 enType, const void *data, u32 length, u32 sampleRate);
    /** The next samples, which stay until decode() is called; NULL when there are fewer bytes. */
    void *take(u32 length);
    /** How many bytes of samples wait to be taken. */
    u32 left() const { return codec.outLen - taken_; }
    /** Behind the last piece: makes a whole frame of what is left. */
    void fillUp(u32 length);
    /** Other sound follows: what is left is dropped. */
    void restart();

    AUDIO_CODEC_HNDL codec;

private:
    u32 taken_; // bytes of the output
};

} // namespace dsp
