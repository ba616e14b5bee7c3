#include "display/disp_tsk.h"

#include "display/disp_dev.h"
#include "display/disp_source.h"
#include "display/sources/disp_nosignal_drv.h"
#include "platform/log.h"
#include "system/init_para.h"

LOG_SOURCE("DSP_DISP", "disp_tsk");

namespace {

i32 Disp_tskVoDevCreate(u32 dev)
{
    if (dev >= DISP_DRV_MAX_DEV_NUM) {
        LOG_ERROR("error voDev %d (Max Dev %d)", dev, DISP_DRV_MAX_DEV_NUM);
        return -1;
    }
    return Disp_drvDevCreate(dev);
}

i32 Disp_tskVoChnInit(u32 dev)
{
    if (Disp_drvVoChnTskInit(dev, &SystemPrm_getDspInitPara()->dispDevPrm[dev]) != 0) {
        LOG_ERROR("Disp_drvVoChnTskInit error!!!voDev:%d", dev);
        return -1;
    }
    return 0;
}

struct Step {
    i32 (*run)(u32 dev);
    const char *failure;
};

constexpr Step steps[] = {
    {Disp_tskVoDevCreate, "Disp_tskVoDevCreate error"},
    {Disp_tskInit, "Disp_tskInit error "},
    {Disp_tskVoChnInit, "Disp_tskVoChnInit error "},
};

template <typename Record>
i32 choose(i32 (*set)(u32 dev, u32 modId, const Record *prm), u32 dev, u32 modId, const Record *prm,
           const char *failure)
{
    if (!prm) {
        LOG_ERROR("prm is NULL !");
        return -1;
    }
    if (set(dev, modId, prm) != 0) {
        LOG_ERROR(failure, dev);
        return -1;
    }
    return 0;
}

} // namespace

i32 Disp_tskModuleInit()
{
    const DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    if (!para) {
        LOG_ERROR("pDspInitPara is NULL");
        return -1;
    }
    for (u32 dev = 0; dev < para->dispDevCnt; dev++)
        for (const Step &step : steps)
            if (step.run(dev) != 0) {
                LOG_ERROR("%s", step.failure);
                return -1;
            }
    LOG_INFO("DISP Created SUC !!!");
    return 0;
}

i32 Disp_tskCheckDevIllegal(u32 dev)
{
    u32 count = Disp_drvGetDevCnt();
    if (dev < count)
        return 0;
    LOG_ERROR("Chan (Illegal parameters),Vo Dev %d > Max %d (0~%d)", dev, count, count - 1);
    return -1;
}

i32 Disp_tskInit(u32 dev)
{
    if (dev >= Disp_drvGetDevCnt()) {
        LOG_ERROR("error voDev %d (Max Dev %d)", dev, DISP_DRV_MAX_DEV_NUM);
        return -1;
    }
    const DISP_DEV_PRM &prm = SystemPrm_getDspInitPara()->dispDevPrm[dev];
    LOG_INFO("Disp Dev %d : Width %d Height %d eVoDev %d !!!", dev, prm.width, prm.height,
             prm.eVoDev);
    if (Disp_drvInit(dev, &prm) != 0) {
        LOG_ERROR("display init failed !!!");
        return -1;
    }
    return 0;
}

i32 Disp_tskDeInit(u32 dev)
{
    if (dev >= DISP_DRV_MAX_DEV_NUM) {
        LOG_ERROR("error voDev %d (Max voDev %d)", dev, DISP_DRV_MAX_DEV_NUM);
        return -1;
    }
    if (Disp_drvDeInit(dev) != 0) {
        LOG_ERROR("display init failed !!!");
        return -1;
    }
    return 0;
}

i32 Disp_tskSetViDisp(u32 dev, const DISP_SRC_PRM *prm)
{
    return choose(Disp_drvSetDisp, dev, SYSTEM_MOD_ID_DUP, prm,
                  "Disp_drvSetDisp error !!!voDev:%d");
}

i32 Disp_tskSetVdecDisp(u32 dev, const DISP_SRC_PRM *prm)
{
    return choose(Disp_drvSetDisp, dev, SYSTEM_MOD_ID_VDEC, prm,
                  "Disp_drvSetDisp error !!!voDev :%d");
}

i32 Disp_tskSetNosignalDisp(u32 dev, const DISP_NOSIGNAL_PRM *prm)
{
    return choose(Disp_drvSetNoSignalDisp, dev, SYSTEM_MOD_ID_NULL, prm,
                  "Disp_drvSetDisp error !!!voDev:%d");
}

const char *Disp_tskGetFuncitonList()
{
    return " dis yuv insertyuv fbeshow setFbeRoi log";
}
