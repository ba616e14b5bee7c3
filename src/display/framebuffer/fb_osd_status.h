// What the debug overlay says about the system and each module. Runs on a thread of its own.
#pragma once

extern "C" {
void *FbOsdGetInfoThread(void *ctrl); // FBOSD_CHN_INFO

void FbOsdGetSysInfo();
void FbOsdGetVencInfo();
void FbOsdGetViInfo();
void FbOsdGetVdecInfo();
void FbOsdGetVoInfo();
void FbOsdGetAudioInfo();
void FbOsdGetMicroAIInfo();
void FbOsdGetDfrCommonInfo();
}
