// The debug shell as its client program sees it, and the commands behind it.
#include "board/device/control.h"
#include "entry/shell.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <thread>

#include "entry/shell_commands.h"
#include "platform/log.h"
#include "tests/support/log.h"
#include "tests/support/test_host.h"

namespace {

sockaddr_un addressOf(const std::string &path)
{
    sockaddr_un address = {AF_UNIX, {}};
    path.copy(address.sun_path, sizeof(address.sun_path) - 1);
    return address;
}

class Client {
public:
    explicit Client(mode_t mode = 0700)
    {
        static u32 count = 0;
        std::string path = board::machinePath("/var/client" + std::to_string(count++));
        sockaddr_un own = addressOf(path);
        EXPECT_EQ(bind(fd_, reinterpret_cast<sockaddr *>(&own), sizeof(own)), 0);
        chmod(path.c_str(), mode);
        sockaddr_un server = addressOf(board::machinePath("/var/dspcmd.socket"));
        while (connect(fd_, reinterpret_cast<sockaddr *>(&server), sizeof(server)) != 0)
            std::this_thread::yield(); // the server's thread is starting
    }
    ~Client() { close(fd_); }

    /** The next message of the server; empty when it has closed the connection. */
    std::string receive()
    {
        char message[1024];
        ssize_t size = recv(fd_, message, sizeof(message), MSG_WAITALL);
        EXPECT_TRUE(size == 0 || size == sizeof(message)) << size;
        return size == 0 ? "" : std::string(message, strnlen(message, sizeof(message)));
    }

    void sendHeader(u32 length, i32 argc, i32 cmdLen, i32 argLen)
    {
        const u32 words[] = {length, u32(argc), u32(cmdLen), u32(argLen)};
        send(fd_, words, sizeof(words), MSG_NOSIGNAL);
    }

    void sendCommand(const std::string &command, const std::string &arguments)
    {
        std::string body = command + '\0' + arguments + '\0';
        sendHeader(16 + body.size(), 2, command.size() + 1, arguments.size() + 1);
        send(fd_, body.data(), body.size(), MSG_NOSIGNAL);
    }

private:
    int fd_ = socket(AF_UNIX, SOCK_STREAM, 0);
};

/** What the library prints on its console while `work` runs. */
template <typename Work>
std::string consoleOf(Work work)
{
    testing::internal::CaptureStdout();
    work();
    fflush(stdout);
    return testing::internal::GetCapturedStdout();
}

std::atomic<u32> clientWaits; // milliseconds that the server has granted its clients

} // namespace

/** Comes in front of the C library's. */
extern "C" int setsockopt(int socket, int level, int option, const void *value,
                          socklen_t length) noexcept
{
    static auto *set = reinterpret_cast<decltype(&setsockopt)>(dlsym(RTLD_NEXT, "setsockopt"));
    if (option == SO_RCVTIMEO) {
        const auto *wait = static_cast<const timeval *>(value);
        clientWaits += wait->tv_sec * 1000 + wait->tv_usec / 1000;
    }
    return set(socket, level, option, value, length);
}

TEST(Shell, RunsCommandsOfTheClientProgram)
{
    TestHost host;
    ASSERT_EQ(System_ProcDspTsk(), 0);
    EXPECT_EQ(std::filesystem::read_symlink(board::machinePath("/usr/bin/dspinfo")),
              "/home/app/dspDfx");
    Client client;
    EXPECT_TRUE(client.receive().starts_with(" sys cmd cbfunc memcheck"));
    std::string console = consoleOf([&] {
        client.sendCommand("dspinfo", "sys:info");
        EXPECT_EQ(client.receive(), "") << "closed without a reply";
    });
    EXPECT_NE(console.find("|       0|       0|        108|"), std::string::npos) << console;
    EXPECT_NE(console.find("[BoardTypeParse_ViMirror]"), std::string::npos);
    EXPECT_EQ(console.find("[BoardTypeParse_TwoRes]"), std::string::npos);

    ASSERT_EQ(System_ProcDspTsk(), 0) << "the same server goes on";
    Client other;
    other.receive();
    other.sendCommand("dspinf", "sys:info");
    EXPECT_EQ(other.receive(), "analysis shell cmd failed!\n");
}

TEST(Shell, RefusesClientsAndRequestsThatBreakTheRules)
{
    ASSERT_EQ(System_ProcDspTsk(), 0);
    const auto start = std::chrono::steady_clock::now();
    for (u32 i = 0; i < 3; i++)
        EXPECT_EQ(Client(0755).receive(), "") << "no greeting";
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(200))
        << "without free descriptors each one is refused at once";
    EXPECT_TRUE(test::logged("accept fail: -4"));

    const struct {
        u32 length;
        i32 cmdLen;
        i32 argLen;
        const char *error;
    } headers[] = {
        {1073, 8, 9, "header lenght error: 1073(1072)"},
        {15, 8, 9, "header lenght error: 15(1072)"},
        {0xFFFFFFF0, 8, 9, "header lenght error: -16(1072)"},
        {33, 33, 9, "header cmdLen error: 33(32)"},
        {33, -1, 9, "header cmdLen error: -1(32)"},
        {33, 8, 1025, "header argLen error: 1025(1024)"},
        {33, 8, -1, "header argLen error: -1(1024)"},
        {1039, 8, 9, "data is too large: 1023"},
    };
    for (const auto &header : headers) {
        Client client;
        client.receive();
        client.sendHeader(header.length, 2, header.cmdLen, header.argLen);
        EXPECT_EQ(client.receive(), "");
        EXPECT_TRUE(test::logged(header.error)) << header.error;
    }
    Client client;
    client.receive();
    client.sendHeader(16, 7, 8, 9);
    EXPECT_EQ(client.receive(), "analysis shell cmd failed!\n") << "too many arguments";
}

TEST(Shell, SilentClientsHardlyDelayTheNext)
{
    ASSERT_EQ(System_ProcDspTsk(), 0);
    Client mute[8]; // they connect, and that is all
    Client silent;
    silent.receive();
    silent.sendHeader(100, 2, 8, 9); // and no body
    Client next;
    EXPECT_NE(next.receive(), "");
    EXPECT_LE(clientWaits, 10 * 300 + 1000U);
    EXPECT_EQ(silent.receive(), "");
}

TEST(Shell, FindsTheModuleOfAKeyword)
{
    const struct {
        std::string text;
        i32 result;
        u32 level; // of the console afterwards
    } cases[] = {
        {"LEVEL:3", 0, 3},
        {"level:2", 0, 2},
        {"LEVELS:3", 0, 2},
        {"level", -1, 2},
        {"sys", -1, 2},
        {"", -1, 2},
        {"::", -1, 2},
        {"level:3:x", 0, 3},
        {"level:2:x:y", -1, 3},
        {"level:1:2:3:4:5:6:7:8", -1, 3},
        {"level:0:" + std::string(247, 'x'), -1, 3},
        {"level:0:" + std::string(246, 'x'), 0, 0},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(Proc_drvProcess(c.text.c_str()), c.result) << c.text;
        EXPECT_EQ(glogLevel, c.level) << c.text;
    }
    EXPECT_EQ(Proc_drvProcess(nullptr), -1);

    std::string help = consoleOf([] { Proc_drvProcess("help"); });
    size_t own = help.find("dspinfo level:");
    size_t system = help.find("dspinfo sys:info");
    EXPECT_LT(own, system);
    EXPECT_LT(system, help.find("dspinfo log4j:level"));
}

TEST(Shell, TakesTheConsoleLevelFromTheEnvironment)
{
    const struct {
        const char *text;
        u32 level;
    } cases[] = {{nullptr, 1}, {"0", 0}, {"3", 3}, {"-1", 1}, {"4", 1}};
    for (const auto &c : cases) {
        if (c.text)
            setenv("dspLevel", c.text, 1);
        EXPECT_EQ(Sys_tskDspDefaultLevel(), 0);
        EXPECT_EQ(glogLevel, c.level) << c.text;
    }
}

TEST(Shell, HasRoomForFourCommands)
{
    auto callback = [](char *) { return 0; };
    EXPECT_EQ(Proc_registerShellCmd("one", nullptr, "help"), -1);
    EXPECT_EQ(Proc_registerShellCmd(std::string(32, 'x').c_str(), callback, "help"), -1);
    for (const char *name : {"one", "two", "three", "four"})
        EXPECT_EQ(Proc_registerShellCmd(name, callback, "help"), 0);
    EXPECT_EQ(Proc_registerShellCmd("two", callback, "help"), -1);
    EXPECT_EQ(Proc_registerShellCmd("five", callback, "help"), -1);
}
