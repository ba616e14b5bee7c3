// Plays a sound file that the host sends in pieces. Each player has a thread, which converts the
// pieces ahead of the playback. The ring list and the broadcast of a channel are its two users.
#pragma once

#include "audio/files/play_buffer.h"
#include "platform/queue.h"
#include "platform/thread.h"

namespace dsp {

/** In what the users differ. */
struct FilePlayerKind {
    SAL_THR_ENTRY threadMain; // gets the channel, and calls run()
    const char *memoryTag;
    const char *name; // in its log lines and dumps
    AUDIO_DUMP AUDIO_DNLINE_CHN::*dump;
    u32 silentFrames; // behind each file
};

/** A piece as the host sends it. */
struct FilePiece {
    const void *data;
    u32 length;
    u32 enType;         // 0: samples, AUDIO_ENC_TYPE_MP3
    SoundFormat format; // of samples
    bool isFinal;
};

/** Whether a piece can be played. */
bool checkPiece(u32 chan, const FilePiece &piece);

class FilePlayer {
public:
    /** A piece in the player's own memory. */
    struct Node : FilePiece {
        u8 *buffer;
        u32 session;
    };

    /** Makes the buffers, or goes on where a start has failed, then starts the thread. */
    bool create(u32 chan, const FilePlayerKind &kind, std::mutex &lock);

    // --- With the lock

    /** A place for the next piece, to be filled with add(); NULL while the list is full. */
    Node *reserve();
    /** Drops the file, with all pieces. */
    void reset();

    // --- Without the lock

    /** Copies a piece. False when there was a reset since its place was reserved. */
    bool add(Node &node, const FilePiece &piece);
    /** For the debug shell: a frame that is played. */
    void saveFrame(const void *frame);
    /** The thread's work. */
    void run();

    PlayBuffer buffer;

private:
    void play(const Node &node);
    bool playMp3(const Node &node);
    void giveBack(Node &node);

    u32 chan_;
    const FilePlayerKind *kind_;
    std::mutex *lock_;
    AUDIO_DUMP *dump_;
    SAL_QUE *pushQue_; // free nodes. The queues have locks of their own, the innermost ones
    SAL_QUE *pullQue_; // those with pieces
    Node nodes_[3];    // two wait while one is played
    AUDIO_CODEC_HNDL decoder_;
    u32 session_; // of the decoder
};

} // namespace dsp
