#include "face/stages/engine_output.h"

#include <algorithm>
#include <span>

#include "face/dfr_match.h"
#include "face/library/face_compare.h"
#include "face/stages/face_exposure.h"
#include "face/stages/face_list.h"
#include "face/stages/helmet.h"
#include "face/stages/liveness.h"
#include "face/stages/pacing.h"
#include "face/stages/parallel_work.h"
#include "face/stages/person_record.h"
#include "platform/file.h"
#include "platform/log.h"
#include "platform/status.h"
#include "system/callback.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

using dsp::setText;

// --- Faces found ---------------------------------------------------------------------------------

/** Both cameras expose for the widest face, also the one that has not looked for it. */
void exposeFor(const DfrBuffer &buf, std::span<const DfrFaceRec> faces, DFR_CAMERA camera)
{
    const auto widest =
        std::ranges::max_element(faces, {}, [](const DfrFaceRec &face) { return face.rect.w; });
    NORM_RECT rects[DFR_CAMERA_NUM] = {widest->rect, widest->rect};
    const bool isInfrared = camera == DFR_INFRARED;
    Dfr_CablicRectReserve(&widest->rect, &rects[isInfrared ? DFR_VISIBLE : DFR_INFRARED],
                          isInfrared);
    Dfr_drvFaceAe(DFR_VISIBLE, &buf.stBufPrms[VIS_BASE], &rects[DFR_VISIBLE]);
    if (buf.prop.camNum > 1)
        Dfr_drvFaceAe(DFR_INFRARED, &buf.stBufPrms[NIR_BASE], &rects[DFR_INFRARED]);
}

void takeDetection(DfrBuffer &buf, const DFR_ENG_RESULT &result)
{
    const DFR_CAMERA camera = dsp::leadingCamera(buf);
    const CABLIC_FACE_LIST &list = buf.moment.faces[camera];
    if (list.faceNum == 0) {
        g_stDspStatus.fderrcde = result.status;
    } else if (!buf.prop.insertFrm) {
        setText(buf, DFR_TEXT_HOLDER, "fdFace_ae_0");
        exposeFor(buf, {list.faces, list.faceNum}, camera);
        setText(buf, DFR_TEXT_HOLDER, "fdFace_ae_1");
    }
    if (dsp::onlyDetectsFaces()) // the engine says no more about faces
        Dfr_drvUpdateFacePrm(&buf);
}

// --- Faces judged --------------------------------------------------------------------------------

/** The host learns that there is somebody whom nothing can be said about. */
void reportNobody(DfrBuffer &buf)
{
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    DFR_1VN_RESULT &record = buf.moment.results[0];
    record.code = DFR_1VN_NO_FACE;
    record.liveness = DFR_LIVENESS_UNKNOWN;
    record.faceDistance = DFR_DISTANCE_UNKNOWN;
    setText(buf, DFR_TEXT_HOLDER, "ToEncThQue");
    dsp::startWork(buf, DFR_WORK_SNAPSHOT);
    setText(buf, DFR_TEXT_HOLDER, "ToCallbackThread_LMFEAT");
    if (Dfr_drvCbBufferTrans(drv.Cb1vNThQue, &buf, 0) != 0)
        LOG_WARN("1vn toempty | %p", &buf);
}

void takeLandmarks(DfrBuffer &buf, const DFR_ENG_RESULT &result)
{
    const DFR_MOMENT &moment = buf.moment;
    g_stDspStatus.landerro = result.status;
    if (!dsp::onlyDetectsFaces())
        Dfr_drvUpdateFacePrm(&buf);
    if (moment.faces[DFR_VISIBLE].faceNum == 0 && moment.faces[DFR_INFRARED].faceNum == 0) {
        setText(buf, DFR_TEXT_HOLDER, "ToEmptyQue_LMS");
        return;
    }
    setText(buf, DFR_TEXT_HOLDER, "ToFdCbThr_LMS");
    if (Dfr_drvCbBufferTrans(Dfr_drvGetDrvInfo()->CbFdThQue, &buf, 0) != 0) {
        LOG_WARN("toempty");
        return;
    }
    if (moment.needBm && !moment.fdSingle && moment.bmNum == 0 && !moment.qsFilted)
        reportNobody(buf);
}

// --- A person's features -------------------------------------------------------------------------

void recognise(DfrBuffer &buf, u32 p, const DFR_ENG_RESULT &result)
{
    const DFR_BM_PERSON &person = buf.moment.persons[p];
    DFR_1VN_RESULT &record = buf.moment.results[p];
    Dfr_drvTransSim(&result, buf.prop.match.featreCompareMode, &record);
    record.featureLen = person.featureLen[person.primary];
    std::copy_n(person.feature[person.primary], record.featureLen, record.feature);
    record.featureValid = 1;
    const bool lacksLiveness = buf.prop.isOpenFaceLd && person.livenessScore == 0;
    record.code = lacksLiveness ? DFR_1VN_NO_LIVENESS : DFR_1VN_OK;
    if (buf.prop.helmetCtrl)
        record.helmet = Dfr_drvHelmetDetect(&buf, p);
}

/** How much what both cameras see is the same person. */
void compareFeatures(const DFR_IN_PROP &prop, DFR_BM_PERSON &person)
{
    const auto &length = person.featureLen;
    float score = 0;
    if (length[DFR_VISIBLE] && length[DFR_INFRARED] && !prop.cabEnable &&
        DfrHal_Compare(person.feature[DFR_VISIBLE], person.feature[DFR_INFRARED],
                       length[DFR_INFRARED], &score) == 0)
        person.sameness = score;
}

void takeFeature(DfrBuffer &buf, const DFR_ENG_RESULT &result)
{
    DFR_MOMENT &moment = buf.moment;
    const u32 p = moment.engPerson;
    if (p >= moment.bmNum)
        return;
    DFR_BM_PERSON &person = moment.persons[p];
    if (result.status != 0) {
        g_stDspStatus.landerro = result.status;
        moment.results[p].code = DFR_1VN_NO_FEATURE;
        moment.results[p].featureValid = 0;
    } else if (person.processed == 0) {
        recognise(buf, p, result);
    } else {
        compareFeatures(buf.prop, person); // whatever the first one has brought, stays
    }
    setText(buf, DFR_TEXT_HOLDER, "ToCallbackThread_FEAT");
    dsp::report(buf, [&] {
        if (++person.processed == person.featureNum)
            moment.engPerson++;
    });
    if (Dfr_drvCbBufferTrans(Dfr_drvGetDrvInfo()->Cb1vNThQue, &buf, p) != 0)
        LOG_WARN("buffer status error occur");
}

// --- Helmets -------------------------------------------------------------------------------------

void takeHelmet(DfrBuffer &buf, const DFR_ENG_RESULT &result)
{
    const u32 p = buf.moment.engPerson;
    if (p < DFR_PERSON_MAX)
        buf.moment.results[p].helmet = result.helmet > result.noHelmet;
    const SAL_FRAME_BUF &frame = buf.stBufPrms[VIS_HELMET];
    if (buf.prop.helmetCtrl && g_stDspStatus.saveSwitch)
        SAL_WriteFile("/mnt/helmet.yuv", frame.virAddr[0], frame.bufLen);
}

} // namespace

i32 Dfr_drvCbMainOutput(u32 kind, DfrEngBuffer *buffer, const DFR_ENG_RESULT *result)
{
    if (kind > DFR_ENG_HELMET || !buffer || !result) {
        LOG_ERROR("Main callback type %u or pFrHalOut %p or pDfrBuf %p error ", kind, result,
                  buffer);
        return -1;
    }
    if (result->status == DFR_ENG_CACHE_ERROR)
        SystemPrm_cbCacheError(0);
    auto &buf = static_cast<DfrBuffer &>(*buffer);
    switch (kind) {
    case DFR_ENG_FD:
        takeDetection(buf, *result);
        break;
    case DFR_ENG_LMS:
        takeLandmarks(buf, *result);
        break;
    case DFR_ENG_FEAT:
        takeFeature(buf, *result);
        break;
    case DFR_ENG_HELMET:
        takeHelmet(buf, *result);
        break;
    default:
        LOG_INFO(" fd proctype 0x%x, failed", kind);
    }
    return 0;
}
