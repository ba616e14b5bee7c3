// The socket server of the debug shell and its table of commands. One client at a time: greeting,
// one request, end.
#include "entry/shell.h"

#include <pthread.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <span>

#include "entry/shell_commands.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/thread.h"

LOG_SOURCE("DSP", "dspProcServer");

namespace {

constexpr const char *socketPath = "/var/dspcmd.socket";
constexpr const char *clientProgram = "/home/app/dspDfx";
constexpr size_t messageSize = 1024;         // of the greeting and of the failure reply
constexpr timeval headerWait = {0, 300'000}; // a client has its request ready when it connects
constexpr timeval bodyWait = {1, 0};

struct RequestHeader {
    u32 length; // of header and body
    i32 argc;
    i32 cmdLen; // bytes of the body that hold the command's name
    i32 argLen;
};
static_assert(sizeof(RequestHeader) == 16);

constexpr u32 maxLength = 1072;
constexpr u32 maxArgc = 6;
constexpr u32 maxCmdLen = 32;
constexpr u32 maxArgLen = 1024;
constexpr u32 maxBody = 1022;

constexpr u32 commandMax = 4;

struct Command {
    char name[32];
    const char *help; // for clients that may ask one day
    PROC_CALLBACK callback;
};

// Held while a command runs, so that shell commands never run side by side.
std::mutex commandLock;
Command commands[commandMax];
u32 commandCount;

std::mutex startLock; // of the three below
bool isRegistered;
bool isRunning;
pthread_t serverThread;

const Command *findCommand(const char *name)
{
    for (const Command &command : std::span(commands, commandCount))
        if (strcmp(command.name, name) == 0)
            return &command;
    return nullptr;
}

bool sendMessage(int client, const char *text)
{
    char message[messageSize] = {};
    dsp::copyText(message, text);
    return send(client, message, sizeof(message), MSG_NOSIGNAL) == sizeof(message);
}

/** Reads exactly this much; false when the client sends less in time. */
bool receive(int client, void *data, size_t size, const timeval &wait)
{
    setsockopt(client, SOL_SOCKET, SO_RCVTIMEO, &wait, sizeof(wait));
    return recv(client, data, size, MSG_WAITALL) == ssize_t(size);
}

/** Opens the socket; -1 for another try. */
int openServerSocket()
{
    int server = socket(AF_UNIX, SOCK_STREAM, 0);
    if (server < 0)
        return -1;
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    strcpy(address.sun_path, socketPath);
    socklen_t length = offsetof(sockaddr_un, sun_path) + strlen(socketPath);
    unlink(socketPath);
    if (bind(server, reinterpret_cast<sockaddr *>(&address), length) == 0 &&
        listen(server, 10) == 0)
        return server;
    close(server);
    return -1;
}

/** Why a client is turned away: its own socket must be a file that only its owner can open. */
i32 checkClient(const char *path)
{
    struct stat status;
    if (stat(path, &status) != 0)
        return -2;
    if (!S_ISSOCK(status.st_mode))
        return -3;
    if ((status.st_mode & (S_IRWXU | S_IRWXG | S_IRWXO)) != S_IRWXU)
        return -4;
    return 0;
}

/** The next client, or -1. */
int acceptClient(int server)
{
    sockaddr_un address = {};
    socklen_t length = sizeof(address);
    int client = accept(server, reinterpret_cast<sockaddr *>(&address), &length);
    char path[sizeof(address.sun_path) + 1]; // a path of full length has no end mark
    dsp::copyText(path, address.sun_path);
    i32 result = client < 0 ? -1 : checkClient(path);
    if (result == 0) {
        unlink(path);
        return client;
    }
    LOG_ERROR("accept fail: %d", result);
    if (client >= 0)
        close(client);
    return -1;
}

i32 Proc_analysisShellCmd(const RequestHeader &header, char *body)
{
    if (u32(header.argc) > maxArgc) {
        LOG_ERROR("invalid cmd argc:%d ", header.argc);
        return -1;
    }
    std::lock_guard guard(commandLock);
    const Command *command = findCommand(body);
    if (!command) {
        LOG_ERROR("invalid cmd ! enter help for detail");
        return -1;
    }
    command->callback(body + header.cmdLen);
    return 0;
}

void serveClient(int client, const char *greeting)
{
    if (greeting[0] && !sendMessage(client, greeting))
        LOG_ERROR("send fail");

    RequestHeader header;
    if (!receive(client, &header, sizeof(header), headerWait)) {
        LOG_ERROR("read header fail");
        return;
    }
    if (header.length > maxLength || header.length < sizeof(header)) {
        LOG_ERROR("header lenght error: %d(%d)", header.length, maxLength);
        return;
    }
    if (u32(header.cmdLen) > maxCmdLen) {
        LOG_ERROR("header cmdLen error: %d(%d)", header.cmdLen, maxCmdLen);
        return;
    }
    if (u32(header.argLen) > maxArgLen) {
        LOG_ERROR("header argLen error: %d(%d)", header.argLen, maxArgLen);
        return;
    }
    u32 bodyLength = header.length - sizeof(header);
    if (bodyLength > maxBody) {
        LOG_ERROR("data is too large: %d", bodyLength);
        return;
    }
    char body[maxBody + 1] = {};
    if (bodyLength > 0 && !receive(client, body, bodyLength, bodyWait)) {
        LOG_ERROR("read left data fail");
        return;
    }
    if (Proc_analysisShellCmd(header, body) != 0 &&
        !sendMessage(client, "analysis shell cmd failed!\n"))
        LOG_ERROR("write fail, errno %d", errno);
}

void *Proc_serverTask(void *)
{
    char greeting[messageSize];
    dsp::listShellKeywords(greeting);
    if (!greeting[0])
        LOG_WARN("No Module Function Support!");
    LOG_WARN("ProcServerTask Start.");
    ENTER_THREAD("Proc_serverTask");

    constexpr u32 retryPause = 100; // the host may have used up its descriptors for good
    int server;
    while ((server = openServerSocket()) < 0)
        SAL_msleep(retryPause);
    while (true) {
        SAL_msleep(1);
        int client = acceptClient(server);
        if (client < 0) {
            SAL_msleep(retryPause);
            continue;
        }
        serveClient(client, greeting);
        close(client);
    }
}

} // namespace

i32 System_ProcDspTsk()
{
    // "module status information" in GBK, the code of the device's terminals
    constexpr const char *help = "\xC4\xA3\xBF\xE9\xD7\xB4\xCC\xAC\xD0\xC5\xCF\xA2";
    {
        std::lock_guard guard(startLock);
        if (!isRegistered && Proc_registerShellCmd("dspinfo", Sys_tskDspProc, help) != 0) {
            LOG_ERROR("Proc_registerShellCmd dspinfo failed!");
            return -1;
        }
        isRegistered = true;
        if (!isRunning) {
            i32 result =
                SAL_thrCreate(&serverThread, Proc_serverTask, dsp::middlePriority(), 0, nullptr);
            if (result != 0) {
                LOG_ERROR("cmd_server fail, retVal = %d", result);
                return -1;
            }
            isRunning = true;
        }
    }
    return Sys_tskDspDefaultLevel();
}

i32 Proc_registerShellCmd(const char *name, PROC_CALLBACK callback, const char *help)
{
    if (!name || !callback || !help) {
        LOG_ERROR("invalid param: shellCmdName:%p callbackFunc:%p shellCmdHelp:%p", name,
                  reinterpret_cast<void *>(callback), help);
        return -1;
    }
    if (strlen(name) >= sizeof(commands->name)) {
        LOG_ERROR("shell cmd set fail, cmd len over limit!");
        return -1;
    }
    std::lock_guard guard(commandLock);
    if (const Command *known = findCommand(name)) {
        LOG_ERROR("cmd %s exist! index:%d", name, int(known - commands));
        LOG_ERROR("shell cmd:%s had exist!", name);
        return -1;
    }
    if (commandCount >= commandMax) {
        LOG_ERROR("cmd cnt:%d >= %d ,overflow!", commandCount, commandMax);
        return -1;
    }
    Command &command = commands[commandCount++];
    strcpy(command.name, name);
    command.help = help;
    command.callback = callback;

    // The client program tells by the name of the link which command it is.
    char link[64];
    snprintf(link, sizeof(link), "/usr/bin/%s", name);
    unlink(link);
    if (symlink(clientProgram, link) != 0)
        LOG_INFO("no link %s", link);
    LOG_WARN("Proc_registerShellCmd command:%s index:%d", name, commandCount);
    return 0;
}
