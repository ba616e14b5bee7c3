#include "library.h"

#include <gtest/gtest.h>

#include "system/hardware_record.h"
#include "system/init_para.h"

DSP_INIT_PARA &loadLibrary(DSP_DATA_CALLBACK callback)
{
    DSP_INIT_PARA *para = nullptr;
    EXPECT_EQ(SystemPrm_initDspPara(&para, callback), 0);
    EXPECT_EQ(Cpld_dspInit(), 0);
    return *para;
}
