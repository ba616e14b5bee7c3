/*
 * Fills in the result of a picture and hands it over, either to the host's callback or to a caller
 * that has registered to get the model itself. A failure starts in sendBmFailure, takes its head
 * from bmResult and leaves through Dfr_drvBMResultCallBack. That function logs the result and,
 * with the saving switch on, writes good ones to files before it picks the receiver.
 */
#include "face/pictures/model_result.h"

#include <cstdio>
#include <cstring>

#include "face/pictures/bm_debug.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/log.h"
#include "system/callback.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

void save(const BmBufInfo &buf, const BM_RESULT &result, const char *kind, const char *ending,
          const void *data, u32 length)
{
    char path[256];
    const auto &[x, y, w, h] = result.face.rect;
    // The id is widened with its sign, so one whose 32 bits are all set appears in the name as
    // 18446744073709551615.
    snprintf(path, sizeof(path), "%s/DFR_%s_cnt%llu_%u_eyedis%f_faceSocre%f_x%f_y%f_w%f_h%f.%s",
             dsp::dataFolder, kind, u64(i32(buf.pictureId)), buf.sequence, result.eyeDistance,
             result.faceScore, x, y, w, h, ending);
    SAL_WriteFileWb(path, data, length);
}

void logResult(const BmBufInfo &buf, const BM_RESULT &result)
{
    u64 now = 0;
    if (SAL_getCurrentTimeUs(&now) != 0)
        LOG_ERROR("SAL_getCurrentTimeUs fail!");
    const auto &[left, right] = result.face.eyes;
    LOG_INFO("BmResult %d ModelSize %d X_LeftEye %4f Y_LeftEye %4f X_RightEye %4f Y_RightEye %4f "
             "mask %d isWear %d faceSocre %4f EyeDist %d timeCost %llu",
             result.code, result.modelLen, left.x, left.y, right.x, right.y, result.mask,
             result.helmet, result.faceScore, i32(result.eyeDistance), now - buf.startTime);
}

} // namespace

BM_RESULT dsp::bmResult(const BmBufInfo &buf, u32 code)
{
    constexpr u32 modellingWord = 4;
    // Zeroed first, so a failure goes out with modelLen 0 and an empty picture.
    BM_RESULT result = {};
    result.pictureId = buf.pictureId;
    result.code = code;
    result.word1260 = modellingWord;
    // The result only points at the buffer's bytes, so it must be delivered before the buffer is
    // reused.
    result.extra = const_cast<u8 *>(buf.extra);
    return result;
}

i32 Dfr_drvBMResultCallBack(const BmBufInfo *buf, BM_RESULT *result)
{
    if (g_bmSwitches.isSaving && result->code == BM_OK) {
        save(*buf, *result, "callback", "jpg", result->picture.data, result->picture.length);
        save(*buf, *result, "model", "dat", result->model, result->modelLen);
    }
    logResult(*buf, *result);
    const BM_REGISTRATION &registration = buf->registration;
    if (registration.isArmed) {
        if (registration.model)
            memcpy(registration.model, result->model, result->modelLen);
        // Comes after the copy, because the flag tells the waiter that the model is there.
        // Failures pass here too, so a 1 means the end and not success.
        dsp::endRegistration(registration);
        return 0;
    }
    DSP_CB_INFO info = {};
    info.type = STREAM_ELEMENT_BM_RESULT;
    return SystemPrm_cbFunProc(&info, result, sizeof(*result));
}

void dsp::sendBmFailure(const BmBufInfo &buf)
{
    BM_RESULT result = bmResult(buf, buf.code);
    Dfr_drvBMResultCallBack(&buf, &result);
}

void dsp::endRegistration(const BM_REGISTRATION &registration)
{
    if (registration.isArmed && registration.doneFlag)
        publish(*registration.doneFlag, 1);
}
