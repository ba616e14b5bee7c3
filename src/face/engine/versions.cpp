#include "face/engine/versions.h"

#include <cstring>

#include "face/dfr_hal.h"
#include "platform/log.h"
#include "platform/text.h"
#include "soc/face_library.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "dfr_hal");

namespace {

KOJ_VERSION_T readVersion()
{
    KOJ_VERSION_T version = {};
    if (i32 status = KOJ_GetVersion(&version, sizeof(version)))
        LOG_WARN("get version error sts = %x sizeof(KOJ_VERSION_T) %u", status, sizeof(version));
    return version;
}

const KOJ_VERSION_T &libraryVersion()
{
    static const KOJ_VERSION_T version = readVersion();
    return version;
}

/** Texts that fill their field have no end: they are left out. */
template <size_t Size>
void copyEnded(char (&field)[Size], const char (&text)[Size])
{
    if (memchr(text, '\0', Size))
        dsp::copyText(field, text);
}

} // namespace

i32 DfrHal_Version()
{
    const KOJ_VERSION_T &koj = libraryVersion();
    LOG_INFO("koj app %u %u %u  %u %u %u", koj.version[0], koj.version[1], koj.version[2],
             koj.date[0], koj.date[1], koj.date[2]);
    LOG_INFO("koj pkg %.*s %u %u  %u", int(sizeof(koj.package)), koj.package, koj.packageVersion[0],
             koj.packageVersion[1], koj.packageVersion[2]);
    return 0;
}

i32 DfrHal_GetFrVersion(DfrFrVersion *pstFrVersion)
{
    if (!pstFrVersion) {
        LOG_ERROR("pstFrVersion %p", pstFrVersion);
        return -1;
    }
    DfrHal_Version();
    const KOJ_VERSION_T &koj = libraryVersion();
    DfrFrVersion &version = *pstFrVersion;
    version.mVersion = koj.version[0];
    version.subVersion = koj.version[1];
    version.svn = koj.version[2];
    version.buildData = koj.date[0] * 10000 + koj.date[1] * 100 + koj.date[2];
    version.chipType = 4;
    version.isSupportModelN = 1;
    copyEnded(version.AlgName, koj.package);
    version.mainVersion = koj.packageVersion[0];
    version.minorVersion = koj.packageVersion[1];
    version.reVersion = koj.packageVersion[2];
    dsp::copyText(version.platName, dsp::isLargerPlatform() ? "J3Plus" : "J3Pro");
    copyEnded(version.sysInfo, koj.systemInfo);
    copyEnded(version.accurary, koj.accuracy);
    copyEnded(version.encryption, koj.encryption);
    copyEnded(version.buildTime, koj.buildTime);
    copyEnded(version.versionProperties, koj.properties);
    LOG_INFO("platName %s", version.platName);
    return 0;
}
