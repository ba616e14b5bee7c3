# The one target: 32-bit ARMv7 Linux with hardware floating point and the vector unit.
set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_SYSTEM_PROCESSOR armv7l)

set(CMAKE_C_COMPILER arm-linux-gnueabihf-gcc)
set(CMAKE_CXX_COMPILER arm-linux-gnueabihf-g++)
set(CMAKE_CXX_FLAGS_INIT "-mfpu=neon")

set(CMAKE_FIND_ROOT_PATH_MODE_PROGRAM NEVER)
set(ENV{PKG_CONFIG_LIBDIR} /usr/lib/arm-linux-gnueabihf/pkgconfig:/usr/share/pkgconfig)

# On an ARMv7 machine the programs run directly.
if(NOT CMAKE_HOST_SYSTEM_PROCESSOR MATCHES "^armv7")
    set(CMAKE_CROSSCOMPILING_EMULATOR qemu-arm)
endif()
