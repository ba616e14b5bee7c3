#include "analytics/md_tsk.h"

#include "analytics/md_drv.h"
#include "analytics/md_sensor.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "md_tsk");

namespace {

constexpr dsp::MdEngine library = {"zor", ZorMd_drvStart, ZorMd_drvStop, ZorMd_drvSetPrm};
constexpr dsp::MdEngine sensor = {"sensor", SensorMd_drvStart, SensorMd_drvStop,
                                  SensorMd_drvSetPrm};

} // namespace

const dsp::MdEngine &dsp::mdEngine()
{
    return Md_drvIsUsedMtd() ? sensor : library;
}

i32 Md_tskInit()
{
    if (i32 result = Md_drvInit()) {
        LOG_ERROR("Md_drvInit failed. ret %d", result);
        return -1;
    }
    return 0;
}

i32 Md_CmdStart(u32 chan, u32)
{
    const dsp::MdEngine &engine = dsp::mdEngine();
    i32 result = engine.start(chan);
    if (result != 0)
        LOG_ERROR("%s MD chan %d start failed.", engine.name, chan);
    else
        LOG_INFO("%s MD chan %d start", engine.name, chan);
    return result;
}

i32 Md_CmdStop(u32 chan, u32)
{
    const dsp::MdEngine &engine = dsp::mdEngine();
    i32 result = engine.stop(chan);
    if (result != 0)
        LOG_ERROR("%s MD chan %d stop failed.", engine.name, chan);
    else
        LOG_INFO("%s MD chan %d stop", engine.name, chan);
    return result;
}

i32 Md_CmdSetPrm(u32 chan, const MD_PARAM *prm)
{
    const dsp::MdEngine &engine = dsp::mdEngine();
    i32 result = engine.setPrm(chan, prm);
    if (result != 0)
        LOG_ERROR("%s MD chan %d set prm failed.", engine.name, chan);
    else
        LOG_INFO("%s MD chan %d set prm success.", engine.name, chan);
    return result;
}

i32 Debug_mdSetLevel(u32 chan, u32 level)
{
    MD_PARAM prm = {level};
    return Md_CmdSetPrm(chan, &prm);
}
