// Image fusion for the host: start-up, its command, and the creation of all that the first command
// needs.
#include "vproc/eif_tsk.h"

#include "board/soc/isp.h"
#include "capture/camera_controls.h"
#include "dsp/fusion.h"
#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/command_table.h"
#include "vproc/fusion/bvproj.h"
#include "vproc/fusion/eif_mod.h"

LOG_SOURCE("DSP", "eif_tsk");

namespace {

constexpr u32 modules = 2; // names of the same one

struct EIF_TSK {
    std::mutex lock;
    u32 createdCount;
    EIF_MOD_PRM *handle;
};

EIF_TSK task;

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

i32 FUN_HOST_CMD_EIF_SET_PARAM(u32, const EIF_SET_PARAM *prm)
{
    {
        std::lock_guard guard(task.lock);
        if (!task.handle) {
            if (EIF_askCreateChan(0, &task.handle) != 0) {
                LOG_ERROR(" ");
                return -1;
            }
            task.createdCount++;
        }
    }
    return Eif_drvSetPrm(0, prm);
}

constexpr dsp::CommandRow commands[] = {
    {0x800C0000, dsp::refuse},
    {HOST_CMD_EIF_SET_PARAM, dsp::call<FUN_HOST_CMD_EIF_SET_PARAM>, nullptr, dsp::NEEDS_RECORD},
};

constexpr dsp::CommandSwitch fusion = {
    .source = logSource,
    .rows = commands,
    .received = "Chn: %d cmd: 0x%x !!!",
    .refusedBoards = {107, 123, 127},
};

} // namespace

i32 Eif_tskInit()
{
    Eif_drvInit();
    return 0;
}

i32 Eif_drvInit()
{
    return BoardTypeParse_EifIsSupport() ? prepare() : 0;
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
        if (!BoardTypeParse_EifIsSupport() || prepare() != 0 || Eif_drvModCreate(&mod) != 0 ||
            createWarp(mod, source) != 0)
            return -1;
        mod.isCreated = true;
    }
    *handle = &mod;
    LOG_INFO("EIF create mod %d ", index);
    return 0;
}

i32 Eif_drvSetPrm(u32, const EIF_SET_PARAM *prm)
{
    if (!prm) {
        LOG_ERROR("Input Prm is NULL !!!");
        return -1;
    }
    EIF_MOD_PRM &mod = gEifMod;
    std::lock_guard guard(mod.setLock);
    mod.jobPrm = prm->value;
    Capt_drvIspSetPrm(0, ISP_HG_MODE_I, 2);
    if (prm->enable == 1) {
        mod.runFlag = 1;
        mod.thread.wake();
        return 0;
    }
    mod.runFlag = 0;
    dsp::endFusionJobs(); // live pictures come at once, the thread's pass may last
    mod.thread.park();
    if (mod.isStarted)
        return Eif_drvstop(&mod);
    dsp::endFusionJobs();
    dsp::sharpen(0, 50);
    return 0;
}

i32 CmdProc_eifCmdProc(u32 cmd, u32 chan, void *prm)
{
    return dsp::runCommand(fusion, cmd, chan, prm);
}
