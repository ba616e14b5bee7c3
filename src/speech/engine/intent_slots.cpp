#include "speech/engine/intent_slots.h"

#include <cstring>

#include "platform/log.h"

LOG_SOURCE("DSP", "svr_callback");

const char solt[INTENT_SLOT_NUM][128] = {
    "其他",
    "管理,管理员,管理操作,管理员操作",
    "后台",
    "呼叫",
    "分机",
    "中心,管理中心,监控中心,保安中心,管理机",
    "二维码",
    "房间",
    "物业",
    "用户,人员",
    "单元门口,监视,门",
    "梯,电梯",
    "公告,公告信息",
    "天气,天气预报,天气信息",
    "接听,接听电话",
    "挂断,拒绝接听",
    "锁",
};

i32 Audio_LasrIsfResultProc(const char *text)
{
    if (!text) {
        LOG_ERROR("INPUT ERR!!!");
        return -1;
    }
    for (u32 i = 0; i < INTENT_SLOT_NUM; i++)
        if (strstr(solt[i], text))
            return i;
    return -1;
}
