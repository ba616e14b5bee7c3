#include "tests/support/library.h"

#include <gtest/gtest.h>

DSP_INIT_PARA &loadLibrary(DSP_DATA_CALLBACK callback)
{
    DSP_INIT_PARA *para = nullptr;
    EXPECT_EQ(InitDspSys(&para, callback), 0);
    return *para;
}
