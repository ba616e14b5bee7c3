// System V semaphores and shared memory, and datagram sockets of the file system.
#pragma once

#include <sys/types.h>

#include "dsp/types.h"

extern "C" {
// All act on the first semaphore of the set.
i32 SAL_semCreate(key_t key, i32 count, i32 flags);
i32 SAL_semSetValue(i32 semid, i32 value);
i32 SAL_semGetValue(i32 semid); // 0 when the value can be read, not the value
i32 SAL_semDel(i32 semid);
i32 SAL_semP(i32 semid);
i32 SAL_semV(i32 semid);

constexpr u32 SAL_SHM_CREATE = 1;

key_t SAL_shmMakeKey(const char *path, i32 projId); // empties the file
void *SAL_shmCreate(key_t key, u32 size, u32 flags, i32 *shmid);
i32 SAL_shmDetach(const void *address);
i32 SAL_shmDelete(i32 shmid);

i32 SAL_socketOpen(i32 *socketFd, const char *path);
i32 SAL_socketClose(i32 socketFd);
i32 SAL_socketSend(i32 socketFd, const char *path, const void *buf, u32 len);
/** len holds the buffer's size, then the datagram's; fromPath is NULL or takes 109 bytes. */
i32 SAL_socketRecv(i32 socketFd, void *buf, u32 *len, char *fromPath);
}
