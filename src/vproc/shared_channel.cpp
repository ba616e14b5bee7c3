/*
 * Fetches single pictures from one channel per camera and lends each to all who wait at that
 * moment. A SharedPicture joins the waiting list in its constructor; the first in an empty list
 * fetches for everybody, the rest sleep until it has dealt the picture out. A place in lent counts
 * the borrowers, and the last one returns the frame to the channel. The channel's lock guards all
 * of this and is released only while waiting.
 */
#include "vproc/shared_channel.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "capture/capt_geometry.h"
#include "platform/log.h"
#include "vproc/dup_chan.h"
#include "vproc/dup_hal.h"

LOG_SOURCE("DSP", "shared_channel");

namespace dsp {

struct SharedChannel {
    std::mutex lock; // of all below; not held while a picture is awaited
    pthread_cond_t answered = PTHREAD_COND_INITIALIZER;
    DUP_CHAN_HANDLE *handle = nullptr;
    u32 users = 0;                    // bit n: module n
    SharedPicture *waiting = nullptr; // they get the next picture; the last in the list fetches it
    SharedPicture::Lent lent[DUP_FRAME_SLOTS] = {};

    i32 open(u32 camera);
    void closeUnused();
    void await(SharedPicture &picture, std::unique_lock<std::mutex> &guard);
    void fetch(std::unique_lock<std::mutex> &guard);
    void takeBack(SharedPicture &picture);
};

namespace {

constexpr u32 usbCamera = 2;

SharedChannel channels[usbCamera + 1];

} // namespace

i32 SharedChannel::open(u32 camera)
{
    VIDEO_MATRIX_INFO source;
    if (!readSource(source, camera == usbCamera ? CAPT_DEV_USB : CAPT_DEV_VISIBLE))
        return -1;
    DUP_ASK_PRM ask = {SYSTEM_MOD_ID_DUP, DUP_OPS_FLAG_QUE, DUP_CHN_PHYSICAL_PATH};
    DUP_CHAN_HANDLE *opened = nullptr;
    if (DUP_askCreateChan(camera, &opened, &ask) != 0)
        return -1;
    const auto [width, height] = deliveredSize(source);
    DUP_OUT_ATTR attr = {.width = width, .height = height, .fpsDst = 1, .fpsSrc = 1};
    DUP_CMD_PRM command = {DUP_CMD_SET_OUTCHN, &attr};
    if (DUP_askChanSetParam(opened, &command) != 0) {
        // handle is set only for a channel that has its size; one that refuses it is dropped, so
        // the next user starts afresh.
        dropChannel(opened);
        return -1;
    }
    handle = opened;
    return 0;
}

/** A channel that is deleted while a picture is lent loses that place for good. */
void SharedChannel::closeUnused()
{
    // Waiting and lent pictures still need the handle, so leaving is not enough to close the
    // channel. If the deletion fails, the handle stays, and the next leave or returned picture
    // tries again.
    bool isLending = std::ranges::any_of(lent, &SharedPicture::Lent::borrowers);
    if (handle && users == 0 && !waiting && !isLending && DUP_askDeleteChan(handle) == 0)
        handle = nullptr;
}

/** Waits with all others for the next picture; the first of them fetches it. */
void SharedChannel::await(SharedPicture &picture, std::unique_lock<std::mutex> &guard)
{
    picture.isAnswered_ = false;
    // If B joins while A fetches, the list is B, then A, whose next_ is null. Only A calls
    // fetch(), and both are answered.
    picture.next_ = std::exchange(waiting, &picture);
    if (!picture.next_)
        fetch(guard);
    while (!picture.isAnswered_)
        pthread_cond_wait(&answered, lock.native_handle());
}

void SharedChannel::fetch(std::unique_lock<std::mutex> &guard)
{
    SAL_FRAME_BUF frame = {};
    // Lets others join or leave during the fetch. The handle stays valid meanwhile, because
    // closeUnused() does nothing while the waiting list has an entry.
    guard.unlock();
    bool hasCome = DUP_askChanGetFrame(handle, &frame) == 0;
    guard.lock();
    // The channel lends no more pictures than there are places.
    auto *place = hasCome ? std::ranges::find(lent, 0U, &SharedPicture::Lent::borrowers) : nullptr;
    if (place)
        place->frame = frame;
    for (SharedPicture *picture = std::exchange(waiting, nullptr); picture;
         picture = picture->next_) {
        picture->lent_ = place;
        picture->isAnswered_ = true;
        // Counted under the lock before anyone wakes: with three waiting it is 3 before the first
        // can give the picture back.
        if (place)
            place->borrowers++;
    }
    pthread_cond_broadcast(&answered);
}

void SharedChannel::takeBack(SharedPicture &picture)
{
    SharedPicture::Lent *place = std::exchange(picture.lent_, nullptr);
    if (place && --place->borrowers == 0)
        DUP_askChanPutFrame(handle, &place->frame);
}

i32 openSharedChannel(u32 camera, SYSTEM_MOD_ID user)
{
    if (camera >= std::size(channels)) {
        LOG_ERROR("camera %u is error !", camera);
        return -1;
    }
    SharedChannel &channel = channels[camera];
    std::lock_guard guard(channel.lock);
    if (!channel.handle && channel.open(camera) != 0) {
        LOG_ERROR("camera %u has no channel left for module %d", camera, user);
        return -1;
    }
    channel.users |= 1U << user;
    return 0;
}

void leaveSharedChannel(u32 camera, SYSTEM_MOD_ID user)
{
    if (camera >= std::size(channels))
        return;
    SharedChannel &channel = channels[camera];
    std::lock_guard guard(channel.lock);
    channel.users &= ~(1U << user);
    channel.closeUnused();
}

SharedPicture::SharedPicture(u32 camera, u64 since) : channel_(channels[camera])
{
    std::unique_lock guard(channel_.lock);
    if (!channel_.handle)
        return;
    // A picture that is too old goes back before the next is awaited. With since at 0 the first
    // one is taken, and an empty answer ends the loop too.
    do {
        channel_.takeBack(*this);
        channel_.await(*this, guard);
    } while (lent_ && lent_->frame.pts < since);
}

SharedPicture::~SharedPicture()
{
    std::lock_guard guard(channel_.lock);
    channel_.takeBack(*this);
    channel_.closeUnused(); // its user may have left meanwhile
}

} // namespace dsp
