// One out channel for each camera, shared by all who only look at single pictures, one to ten times
// a second: the colours of text, snapshots, 2D codes, tampering, text recognition. A camera has
// fewer channels than users. It shows the whole picture as deliveredSize() says; each user cuts out
// and scales what it needs.
//
//     if (dsp::openSharedChannel(0, SYSTEM_MOD_ID_CD) != 0) // with the host's start
//         return -1;
//     ...
//     if (dsp::SharedPicture picture(0, since); picture.isThere())
//         look(picture.frame());
//     ...
//     dsp::leaveSharedChannel(0, SYSTEM_MOD_ID_CD); // with its stop
#pragma once

#include "platform/frame.h"
#include "system/task_id.h"

namespace dsp {

struct SharedChannel;

/** Counts a user in; the first one opens the channel. Nothing happens for one who is in already. */
i32 openSharedChannel(u32 camera, SYSTEM_MOD_ID user);
/** The last one closes it, once all pictures are back. */
void leaveSharedChannel(u32 camera, SYSTEM_MOD_ID user);

/** The camera's next picture, lent to all who wait for it; goes back with the last of them. */
class SharedPicture {
public:
    /**
     * Waits at most 100 ms. When nothing has come by then, nothing is there, and whoever holds a
     * lock lets go of it before the next try. Pictures from before `since` (hd_gettime_us) are
     * passed over.
     */
    explicit SharedPicture(u32 camera, u64 since = 0);
    ~SharedPicture();
    SharedPicture(const SharedPicture &) = delete;
    SharedPicture &operator=(const SharedPicture &) = delete;

    bool isThere() const { return lent_; }
    const SAL_FRAME_BUF &frame() const { return lent_->frame; }

private:
    friend struct SharedChannel;
    struct Lent {
        SAL_FRAME_BUF frame;
        u32 borrowers;
    };

    SharedChannel &channel_;
    Lent *lent_ = nullptr;
    // While it waits.
    bool isAnswered_ = false;
    SharedPicture *next_ = nullptr;
};

} // namespace dsp
