#include "system/framework_log.h"

#include <iterator>

#include "platform/log.h"
#include "soc/neural.h"

LOG_SOURCE("DSP", "framework_log");

namespace {

struct LogLevelRow {
    const char *name;
    const char *file;
};
constexpr LogLevelRow logLevels[] = {
    {"ERROR", "/home/config/debug_log/ErrorLog.txt"},
    {"DEBUG", "/home/config/debug_log/DebugLog.txt"},
    {"WARN", "/home/config/debug_log/WarnLog.txt"},
    {"INFO", "/home/config/debug_log/InfoLog.txt"},
    {"TRACE", "/home/config/debug_log/ResourceLog.txt"},
    {"EFFECT", "/home/config/debug_log/EffectLog.txt"},
    {"STATUS", "/home/config/debug_log/StatusLog.txt"},
};

constexpr const char *logSwitch[] = {"off", "on"};
constexpr const char *logOutputs[] = {"console", "file"};

} // namespace

i32 dsp::setFrameworkLog(u32 framework, const FrameworkLog &log,
                         std::span<const char *const> modules)
{
    const auto &[level, isOn, type, module] = log;
    if (level >= std::size(logLevels)) {
        LOG_WARN("unknow log level %d", level);
        LOG_ERROR("QRN_System_GetConfig level %d err!！", level);
        return -1;
    }
    QRN_LOG_CFG config = {};
    if (i32 status = QRN_System_GetConfig_V2(framework, QRN_SYSTEM_LOG, &config, sizeof(config))) {
        LOG_ERROR("QRN_System_GetConfig error %x", status);
        return -1;
    }
    if (isOn >= std::size(logSwitch)) {
        LOG_WARN("unknow log switch %d", isOn);
        LOG_ERROR("QRN_System_GetConfig switch %d err!！", isOn);
        return -1;
    }
    const bool isTypeKnown = type < std::size(logOutputs);
    const bool isModuleKnown = module < modules.size();
    if (!isTypeKnown)
        LOG_WARN("unknow log type %d", type);
    if (!isModuleKnown)
        LOG_WARN("unknow log modules %d", module);
    if (!isTypeKnown || !isModuleKnown) {
        LOG_ERROR("QRN_System_GetConfig type %d err!！", -1);
        return -1;
    }
    config.level = logLevels[level].name;
    config.isOn = logSwitch[isOn];
    config.modules = modules[module];
    config.output = logOutputs[type];
    config.path = logLevels[level].file;
    config.fileWord = "file";
    if (i32 status = QRN_System_SetConfig_V2(framework, QRN_SYSTEM_LOG, &config, sizeof(config))) {
        LOG_ERROR("QRN_System_SetConfig error %x", status);
        return -1;
    }
    return 0;
}
