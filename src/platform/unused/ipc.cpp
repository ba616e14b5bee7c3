// System V semaphores and shared memory, and datagram sockets of the file system.
#include "platform/unused/ipc.h"

#include <sys/ipc.h>
#include <sys/sem.h>
#include <sys/shm.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <optional>

#include "platform/log.h"

LOG_SOURCE("DSP", "sal_ipc");

namespace {

/** The address of a socket file; nothing when the path is too long for one. */
std::optional<sockaddr_un> socketAddress(const char *path)
{
    sockaddr_un address = {};
    size_t length = strlen(path);
    if (length > sizeof(address.sun_path))
        return {};
    address.sun_family = AF_UNIX;
    memcpy(address.sun_path, path, length);
    return address;
}

i32 changeSemaphore(i32 semid, i16 change)
{
    sembuf operation = {0, change, SEM_UNDO};
    return semop(semid, &operation, 1);
}

} // namespace

i32 SAL_semCreate(key_t key, i32 count, i32 flags)
{
    i32 semid = semget(key, count, flags);
    if (semid < 0 && errno != EEXIST)
        perror("semget error:");
    return semid;
}

i32 SAL_semSetValue(i32 semid, i32 value)
{
    if (semctl(semid, 0, SETVAL, value) < 0) {
        perror("semctl(SETVAL) error:");
        return -1;
    }
    return 0;
}

i32 SAL_semGetValue(i32 semid)
{
    if (semctl(semid, 0, GETVAL) < 0) {
        LOG_ERROR("semctl(GETVAL) error");
        return -1;
    }
    return 0;
}

i32 SAL_semDel(i32 semid)
{
    if (semctl(semid, 0, IPC_RMID) < 0) {
        LOG_ERROR("semctl(IPC_RMID) error");
        return -1;
    }
    return 0;
}

i32 SAL_semP(i32 semid)
{
    if (changeSemaphore(semid, -1) < 0) {
        perror("semctl(semop P) error:");
        return -1;
    }
    return 0;
}

i32 SAL_semV(i32 semid)
{
    if (changeSemaphore(semid, 1) < 0) {
        perror("semctl(semop V) error:");
        return -1;
    }
    return 0;
}

key_t SAL_shmMakeKey(const char *path, i32 projId)
{
    FILE *file = fopen(path, "w");
    if (!file) {
        LOG_ERROR("fopen %s", path);
        return -1;
    }
    fclose(file);
    return ftok(path, projId);
}

void *SAL_shmCreate(key_t key, u32 size, u32 flags, i32 *shmid)
{
    i32 id = shmget(key, size, 0666 | (flags & SAL_SHM_CREATE ? IPC_CREAT : 0));
    if (id < 0) {
        fprintf(stderr, "Create shm Error:%s|%d|%d\n", strerror(errno), size, id);
        return nullptr;
    }
    void *address = shmat(id, nullptr, 0);
    if (address == reinterpret_cast<void *>(-1)) {
        fprintf(stderr, "Get Share Memory Error:%s\n", strerror(errno));
        return nullptr;
    }
    *shmid = id;
    return address;
}

i32 SAL_shmDetach(const void *address)
{
    if (shmdt(address) < 0) {
        fprintf(stderr, "Detach Share Memory Error:%s\n", strerror(errno));
        return -1;
    }
    return 0;
}

i32 SAL_shmDelete(i32 shmid)
{
    if (shmctl(shmid, IPC_RMID, nullptr) < 0) {
        fprintf(stderr, "Delete Share Memory Error:%s\n", strerror(errno));
        return -1;
    }
    return 0;
}

i32 SAL_socketOpen(i32 *socketFd, const char *path)
{
    if (!socketFd || !path) {
        LOG_ERROR("Input parms NULL !");
        return -1;
    }
    std::optional<sockaddr_un> address = socketAddress(path);
    if (!address)
        return -1;
    i32 fd = socket(AF_UNIX, SOCK_DGRAM, 0);
    if (fd < 0) {
        LOG_ERROR("socket error! %s", strerror(errno));
        return -1;
    }
    unlink(path);
    if (bind(fd, reinterpret_cast<sockaddr *>(&*address), sizeof(*address)) < 0) {
        LOG_ERROR("bind error! %s", strerror(errno));
        close(fd);
        return -1;
    }
    *socketFd = fd;
    LOG_DEBUG("phSocket= %d", fd);
    return 0;
}

i32 SAL_socketClose(i32 socketFd)
{
    LOG_DEBUG("socketFd= %d", socketFd);
    if (socketFd < 0) {
        LOG_ERROR("socket fd(%d) error!", socketFd);
        return -1;
    }
    if (shutdown(socketFd, SHUT_RDWR) < 0) {
        LOG_ERROR("shutdown fd(%d) error! %s", socketFd, strerror(errno));
        return -1;
    }
    if (close(socketFd) < 0) {
        LOG_ERROR("close fd(%d) error! %s", socketFd, strerror(errno));
        return -1;
    }
    return 0;
}

i32 SAL_socketSend(i32 socketFd, const char *path, const void *buf, u32 len)
{
    if (!path || socketFd < 0) {
        LOG_ERROR("socket fd(%d) error!", socketFd);
        return -1;
    }
    LOG_DEBUG("socketFd= %d url=%s", socketFd, path);
    std::optional<sockaddr_un> address = socketAddress(path);
    if (!address)
        return -1;
    if (sendto(socketFd, buf, len, 0, reinterpret_cast<sockaddr *>(&*address), sizeof(*address)) <
        0) {
        LOG_ERROR("socketFd= %d send to %s error! %s", socketFd, path, strerror(errno));
        return -1;
    }
    return 0;
}

i32 SAL_socketRecv(i32 socketFd, void *buf, u32 *len, char *fromPath)
{
    if (socketFd < 0) {
        LOG_ERROR("socket fd(%d) error!", socketFd);
        return -1;
    }
    LOG_DEBUG("socketFd= %d dataLen=%d", socketFd, *len);
    sockaddr_un from = {};
    socklen_t fromSize = sizeof(from);
    ssize_t received =
        recvfrom(socketFd, buf, *len, 0, reinterpret_cast<sockaddr *>(&from), &fromSize);
    if (received <= 0) {
        LOG_ERROR("recv error! %s", strerror(errno));
        return -1;
    }
    *len = received;
    if (fromPath) {
        size_t length = strnlen(from.sun_path, sizeof(from.sun_path));
        memcpy(fromPath, from.sun_path, length);
        fromPath[length] = '\0';
    }
    return 0;
}
