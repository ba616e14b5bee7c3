// Gets what image fusion needs: tables at start-up, the rest with the host's first command. After a
// failure the next command goes on where it stopped.
#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/text.h"
#include "system/capabilities.h"
#include "vproc/fusion/bvproj.h"
#include "vproc/fusion/eif_mod.h"

LOG_SOURCE("DSP_EIF", "eif_drv");

namespace {

constexpr u32 modules = 2; // names of the same one

bool hasProjection;
bool hasEngine;

/** At start-up; again with the host's first command, when that has failed. */
i32 prepare()
{
    if (!hasProjection && Bvproj_aiBvProjInit() != 0) {
        LOG_ERROR("Bvproj 2dlut create err !!!");
        return -1;
    }
    hasProjection = true;
    if (!hasEngine && vpe_halInit() != 0) {
        LOG_ERROR("VPE Hal Init Failed !!!");
        return -1;
    }
    hasEngine = true;
    return 0;
}

i32 createWarp(EIF_MOD_PRM &mod, const VIDEO_MATRIX_INFO &source)
{
    auto *attr = dsp::allocRecord<VPE_2DLUT_ATTR>("Elf_VPE");
    if (!attr) {
        LOG_ERROR("SAL_memAlloc error.");
        return -1;
    }
    dsp::Cleanup freeAttr([&] { SAL_allocMemFree(attr); });
    auto [width, height] = dsp::fusedSize(source);
    attr->width = width;
    attr->height = height;
    if (Bvproj_get2dlutData(attr->lut, VPE_LUT_SIZE) != 0)
        return -1;
    if (vpe_halCreate(&mod.vpe, 0, attr) != 0) {
        LOG_ERROR("VPE Hal Created Failed !!!");
        return -1;
    }
    return 0;
}

i32 allocateSlot(EIF_RING_SLOT &slot, CAPT_RECT_SIZE size)
{
    SAL_FRAME_BUF &frame = slot.frame;
    if (frame.pVideoFrame)
        return 0;
    frame.width = size.width;
    frame.height = size.height;
    dsp::copyText(frame.name, "Eif");
    if (HAL_getVdLnOff16FrameBuff(&frame) != 0) {
        LOG_WARN("Disp_halGetCropVideoBuf idx %d warning !", u32(&slot - gEifMod.ring));
        return -1;
    }
    return HAL_frameBuffToSalBuff(&frame, &frame);
}

} // namespace

i32 Eif_drvInit()
{
    return dsp::fusesPictures() ? prepare() : 0;
}

i32 Eif_drvModCreate(EIF_MOD_PRM *mod)
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    if (!mod->grphBuf.virAddr && Eif_halGrphBufInit(&mod->grphBuf) != 0) {
        LOG_ERROR("EIF Mod Hal Create Failed !!!");
        return -1;
    }
    for (EIF_RING_SLOT &slot : mod->ring)
        if (allocateSlot(slot, dsp::fusedSize(source)) != 0)
            return -1;
    if (mod->request.thread.start(Eif_drvTimeCountThread, &mod->request) != 0)
        return -1;
    if (!mod->thread.isStarted())
        mod->thread.park(); // until the host wants it
    return mod->thread.start(Eif_drvDataProcThread, mod);
}

i32 EIF_askCreateChan(u32 index, EIF_MOD_PRM **handle)
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    if (!handle) {
        LOG_ERROR("Eif ChanHandle is NULL !!!");
        return -1;
    }
    if (index >= modules) {
        LOG_ERROR("uiIdx:%d,Eif Chn %d is Biger than %d !!!", index, 0, modules);
        return -1;
    }
    EIF_MOD_PRM &mod = gEifMod;
    if (!mod.isCreated) {
        if (!dsp::fusesPictures() || prepare() != 0 || Eif_drvModCreate(&mod) != 0 ||
            createWarp(mod, source) != 0)
            return -1;
        mod.isCreated = true;
    }
    *handle = &mod;
    LOG_INFO("EIF create mod %d ", index);
    return 0;
}
