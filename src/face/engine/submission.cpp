// Hands requests to the graphs, and waits until the framework gives them back.
#include "face/engine/graphs.h"
#include "face/engine/request.h"
#include "face/engine/results.h"
#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/status.h"
#include "system/neural_engine.h"

LOG_SOURCE("DSP", "dfr_hal");

namespace {

constexpr u32 busyPause = 2; // milliseconds, between two attempts

/**
 * Offers a package until it is accepted, there have been enough attempts, or the graph has ended.
 * 0, or why it was refused: then the package is the caller's again.
 */
i32 submit(DfrHalProcSlot &slot, u32 retries)
{
    DSP_STATUS &counters = g_stDspStatus;
    slot.busy = 1;
    i32 status = -1;
    while (u32 graph = dsp::engineGraph(slot.package.procType)) {
        counters.libhisdk = 0;
        status = QRN_InputData_V2(graph, &slot.package, sizeof(slot.package));
        counters.libhisdk = 1;
        if (status == 0) {
            counters.indatanm = 0;
            return 0;
        }
        counters.indterro = status;
        counters.indatanm++;
        if (retries-- == 0)
            break;
        SAL_msleep(busyPause);
    }
    slot.busy = 0;
    return status;
}

void awaitRelease(const DfrHalProcSlot &slot, u32 &begun, u32 &ended)
{
    begun++;
    dsp::awaitRelease(slot.package);
    ended++;
}

// --- Features ------------------------------------------------------------------------------------

/** Spaces features by the recognition interval: in between the engine is free for detection. */
void keepPace(u64 last, u64 interval)
{
    const u64 passed = SAL_getTimeOfJiffies() - last;
    if (passed < interval)
        SAL_msleep((interval - passed) * 87 / 100);
}

/**
 * Gets one feature of a person. Its consumer is told in any case: he waits for all of them. False
 * when the engine has refused the request.
 */
bool extractFeature(DfrHalProcSlot &slot, DfrBuffer &buf)
{
    i32 status = submit(slot, 0);
    if (status == 0)
        awaitRelease(slot, g_stDspStatus.qrnicnt1, g_stDspStatus.qrnocnt1);
    else
        LOG_WARN("ret = %x %d", status, buf.bufIdx);
    if (!slot.isReported && slot.consumer) {
        slot.result.status = status ? status : -1;
        buf.moment.times[slot.person].bmEnd = dsp::elapsed(buf);
        slot.consumer(DFR_ENG_FEAT, &buf, &slot.result);
    }
    return status == 0;
}

/** -1 when the engine has refused all of them. */
i32 extractFeatures(DfrBuffer &buf)
{
    DfrHalProcSlot &slot = dsp::engineSlot(DFR_PROC_FEATURE);
    DFR_MOMENT &moment = buf.moment;
    g_stDspStatus.qrniidx1 = buf.frameId;
    u64 last = 0;
    bool isAnyTaken = moment.bmNum == 0;
    for (u32 p = 0; p < moment.bmNum; p++) {
        const DFR_BM_PERSON &person = moment.persons[p];
        for (u32 k = 0; k < person.featureNum; k++) {
            keepPace(last, moment.bmInterval);
            last = SAL_getTimeOfJiffies();
            if (k == 0)
                moment.times[p].bmStart = dsp::elapsed(buf);
            const u32 camera = k == 0 ? person.primary : dsp::otherCamera(person.primary);
            dsp::fillFeatureRequest(slot, buf, p, camera);
            if (buf.prop.halLog[DFR_PROC_FEATURE] == 1)
                DfrHal_print(&slot.request.face, &buf, __LINE__, moment.bmNum, p);
            isAnyTaken |= extractFeature(slot, buf);
        }
    }
    return isAnyTaken ? 0 : -1;
}

} // namespace

void DfrHal_print(const SOC_FACE_RECORD *face, const DfrBuffer *buf, u32 line, u32 count, u32 index)
{
    const auto &[x, y, w, h] = face->rect;
    const auto &points = face->points;
    LOG_INFO("line %u idx %d bmfaceCnt %d buf %p frameId %u initId %d [%f,%f,%f,%f],"
             "[%d,%f,%d,%f,%d],[%f-%f,%f-%f,%f-%f,%f-%f,%f-%f]",
             line, index, count, buf, buf->frameId, buf->bufIdx, x, y, w, h, face->valid,
             face->confidence, face->reserved24, face->value832, face->pointCount, points[0].x,
             points[0].y, points[1].x, points[1].y, points[2].x, points[2].y, points[3].x,
             points[3].y, points[4].x, points[4].y);
}

i32 DfrHal_RegisterCallback(DfrHalEngCb consumer, u32 procType)
{
    if (procType >= DFR_PROC_NUM)
        return -1;
    dsp::engineSlot(procType).consumer = consumer;
    // The next one belongs to it, as features to faces.
    if (procType == DFR_PROC_LIVE || procType == DFR_PROC_PICTURE)
        dsp::engineSlot(procType + 1).consumer = consumer;
    return 0;
}

i32 DfrHal_Process(const DfrHalProcPrm *prcPrm, u32 retries)
{
    if (!prcPrm) {
        LOG_ERROR("Input prcPrm %p error", prcPrm);
        return -1;
    }
    const auto &[width, height, procType, buffer] = *prcPrm;
    if (procType >= DFR_PROC_NUM || !buffer) {
        LOG_ERROR("Input procType %u or dfrbuf %p error ", procType, buffer);
        return -1;
    }
    if (procType == DFR_PROC_FEATURE)
        return extractFeatures(static_cast<DfrBuffer &>(*buffer));
    DfrHalProcSlot &slot = dsp::engineSlot(procType);
    if (dsp::fillRequest(slot, *prcPrm) != 0)
        return -1;
    if (procType == DFR_PROC_LIVE)
        g_stDspStatus.qrniidx0 = buffer->frameId;
    if (submit(slot, retries) != 0)
        return -1;
    awaitRelease(slot, g_stDspStatus.qrnincnt, g_stDspStatus.qrnoutct);
    return 0;
}

i32 DfrHal_HelmetProc(const DfrHalProcPrm *prcPrm, u32 *isWorn)
{
    if (!prcPrm || !isWorn) {
        LOG_ERROR("%p %p", prcPrm, isWorn);
        return -1;
    }
    *isWorn = 0;
    DfrHalProcSlot &slot = dsp::engineSlot(DFR_PROC_HELMET);
    if (dsp::fillRequest(slot, *prcPrm) != 0)
        return -1;
    void *output = nullptr, *second = nullptr;
    slot.busy = 1;
    if (i32 status = QRN_SubFunction_V2(dsp::engineGraph(DFR_PROC_HELMET), &slot.package,
                                        sizeof(slot.package), &output, &second)) {
        LOG_ERROR("QRN_SubFunction error %x", status);
        slot.busy = 0;
        return status;
    }
    dsp::Cleanup release([&] { QRN_package_ReleasePackage_V2(output); });
    const auto *package = dsp::resultOf<QRN_INPUT_PACKAGE>(output, QRN_DATA_PACKAGE);
    const u32 frameId = prcPrm->buffer->frameId;
    if (package && package->number != frameId) {
        LOG_ERROR("Data Check error. wrong framenum: %lld,  which should be %d.", package->number,
                  frameId);
        return -1;
    }
    if (const auto *helmet = dsp::resultOf<SOC_FACE_HELMET>(output, SOC_DATA_HELMET)) {
        LOG_DEBUG("frameNum %d, conf_helmet %f, conf_no_helmet %f", frameId, helmet->helmet,
                  helmet->noHelmet);
        *isWorn = helmet->helmet > helmet->noHelmet;
    }
    return 0;
}
