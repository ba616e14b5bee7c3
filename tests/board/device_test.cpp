// The device around the SoC: files, nodes, shell commands and the log service, reached by the
// calls that the library is linked to.
#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/fb.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "board/device/control.h"
#include "board/device/nodes.h"
#include "board/display/framebuffer.h"
#include "board/memory/blocks.h"
#include "soc/log_service.h"
#include "soc/memory.h"

extern "C" {
// The linker's --wrap option puts these names in place of open, close and the others. Calling them
// by name takes a test the same way as the library.
int __wrap_open(const char *path, int flags, ...);
int __wrap_close(int fd);
int __wrap_ioctl(int fd, unsigned long code, ...);
int __wrap_stat(const char *path, struct stat *status);
int __wrap_access(const char *path, int mode);
FILE *__wrap_fopen(const char *path, const char *mode);
int __wrap_remove(const char *path);
int __wrap_symlink(const char *target, const char *path);
int __wrap_bind(int fd, const sockaddr *address, socklen_t length);
int __wrap_system(const char *command);
FILE *__wrap_popen(const char *command, const char *type);
}

namespace {

// Takes a path of the machine, so a path of the device has to go through machinePath first. A file
// that can't be read gives an empty string, which then fails the comparison in the test.
std::string contentOf(const std::string &machinePath)
{
    std::stringstream text;
    text << std::ifstream(machinePath).rdbuf();
    return text.str();
}

u32 readWord(int fd, u32 request)
{
    // Filled with a value that the tests don't expect, so a request that returns 0 without writing
    // an answer is noticed.
    u32 word = 0xEEEEEEEE;
    EXPECT_EQ(__wrap_ioctl(fd, request, &word), 0);
    return word;
}

} // namespace

TEST(BoardDevice, FilesOfTheDeviceLieBelowTheRoot)
{
    FILE *file = __wrap_fopen("/home/config/dspdata/note", "w");
    ASSERT_TRUE(file);
    fputs("kept", file);
    fclose(file);
    // The wrapped calls take the device's path, while the standard library needs the place below
    // the root. A path that already lies there is not moved again.
    std::string place = board::machinePath("/home/config/dspdata/note");
    EXPECT_NE(place, "/home/config/dspdata/note");
    EXPECT_EQ(contentOf(place), "kept");
    EXPECT_EQ(__wrap_access(place.c_str(), F_OK), 0) << "a path below the root stays";
    EXPECT_EQ(__wrap_remove("/home/config/dspdata/note"), 0);
    EXPECT_NE(__wrap_access("/home/config/dspdata/note", F_OK), 0);

    EXPECT_EQ(board::machinePath("/etc/passwd"), "/etc/passwd");
    EXPECT_EQ(contentOf(board::machinePath("/proc/sensor/info")), "imx307");
    auto tone = contentOf(board::machinePath("/home/zor/dsp/AI/audio/tips/Tips_FR.wav"));
    EXPECT_EQ(tone.size(), 3072U);

    EXPECT_EQ(__wrap_symlink("/home/app/dspDfx", "/usr/bin/dspinfo"), 0);
    EXPECT_EQ(std::filesystem::read_symlink(board::machinePath("/usr/bin/dspinfo")),
              "/home/app/dspDfx");

    int fd = socket(AF_UNIX, SOCK_STREAM, 0);
    // The address names the device's path; the wrapper is what makes the socket appear below the
    // root.
    sockaddr_un address = {AF_UNIX, "/var/dspcmd.socket"};
    EXPECT_EQ(__wrap_bind(fd, reinterpret_cast<sockaddr *>(&address), sizeof(address)), 0);
    EXPECT_TRUE(std::filesystem::is_socket(board::machinePath("/var/dspcmd.socket")));
    close(fd);
}

TEST(BoardDevice, TheRootGoesWithItsProcessOnly)
{
    std::string root = board::machinePath("/var/");
    // The exit runs in a child process that has inherited the root. Its exit handlers must leave
    // the folder alone, since it belongs to the parent.
    EXPECT_EXIT(exit(0), testing::ExitedWithCode(0), "");
    EXPECT_TRUE(std::filesystem::exists(root));
}

TEST(BoardDevice, RootsOfKilledProcessesGoWithTheNextOne)
{
    pid_t killed = fork();
    // Ends without running exit handlers, as a killed process would, and so cleans nothing up.
    // Once it has been waited for, its number no longer names a living process.
    if (killed == 0)
        _exit(0);
    EXPECT_EQ(waitpid(killed, nullptr, 0), killed);
    std::string left = "/tmp/board-" + std::to_string(killed) + "-left";
    std::filesystem::create_directories(left + "/var");
    // Asking for a path is what makes the left folder go, so the folder has to be there before
    // this call.
    EXPECT_TRUE(std::filesystem::exists(board::machinePath("/var/")));
    EXPECT_FALSE(std::filesystem::exists(left));
}

TEST(BoardDevice, ANamedRootKeepsWhatItHolds)
{
    // mkdtemp writes the final name over the X's, so this must be an array that can be changed.
    char named[] = "/tmp/board-test-XXXXXX";
    ASSERT_TRUE(mkdtemp(named));
    std::filesystem::create_directories(std::string(named) + "/proc/sensor");
    // Differs from the imx307 of a root that the board fills by itself, so reading it back shows
    // that a file already there is not overwritten.
    std::ofstream(std::string(named) + "/proc/sensor/info") << "os02h10";
    // BOARD_ROOT is set in a child process only, which leaves this process with the root it has.
    // The child reports what it read by its exit code.
    EXPECT_EXIT(
        {
            setenv("BOARD_ROOT", named, 1);
            exit(contentOf(board::machinePath("/proc/sensor/info")) == "os02h10" ? 0 : 1);
        },
        testing::ExitedWithCode(0), "");
    // Folders that the named root lacked have been added, and the root has outlived the process
    // that used it.
    EXPECT_TRUE(std::filesystem::exists(std::string(named) + "/home/config/dspdata"));
    std::filesystem::remove_all(named);
}

TEST(BoardDevice, DriverNodesKeepAndAnswerRequests)
{
    int fd = __wrap_open("/dev/DDM/icr", O_RDWR);
    ASSERT_GE(fd, 0);
    // What request 0x40044901 writes is what 0x80044900 reads: 0 at first, then 1.
    EXPECT_EQ(readWord(fd, 0x80044900), 0U);
    u32 night = 1;
    EXPECT_EQ(__wrap_ioctl(fd, 0x40044901, &night), 0);
    EXPECT_EQ(readWord(fd, 0x80044900), 1U);
    // Requests are recorded under the node's path and the request's number together, and the
    // record holds the word pointed to.
    EXPECT_EQ(board::calls("/dev/DDM/icr 0x40044901")[0].word(), 1U);
    EXPECT_EQ(board::lastWritten("/dev/DDM/icr", 0x40044901), 1U);

    EXPECT_EQ(__wrap_ioctl(fd, 0x40044903, &night), -1);
    EXPECT_EQ(errno, ENOTTY);
    // For a node the ordered value becomes errno, and the ioctl itself returns -1.
    board::failNext(board::nodeRequest("/dev/DDM/icr", 0x40044901), 1, EBUSY);
    EXPECT_EQ(__wrap_ioctl(fd, 0x40044901, &night), -1);
    EXPECT_EQ(errno, EBUSY);
    EXPECT_EQ(__wrap_close(fd), 0);
    EXPECT_EQ(__wrap_ioctl(fd, 0x40044901, &night), -1) << "closed";

    fd = __wrap_open("/dev/DDM/backlight", O_RDWR);
    // This request takes its argument by value, not through a pointer; lastWritten gives the 70
    // either way.
    EXPECT_EQ(__wrap_ioctl(fd, 0x40014200, 70), 0);
    EXPECT_EQ(board::lastWritten("/dev/DDM/backlight", 0x40014200), 70U);
    __wrap_close(fd);

    board::setNodeThere("/dev/DDM/misc", false);
    EXPECT_EQ(__wrap_open("/dev/DDM/misc", O_RDWR), -1);
    EXPECT_EQ(errno, ENOENT);
    board::setNodeThere("/dev/DDM/misc", true);
    fd = __wrap_open("/dev/DDM/misc", O_RDWR);
    board::setMotionPin(1);
    u8 bytes[8] = {};
    EXPECT_EQ(__wrap_ioctl(fd, 0x40084D1C, bytes), 0);
    EXPECT_EQ(bytes[1], 1);
    // Byte 1 is the power. On, off, off, on makes one cycle: the repeated off adds nothing.
    for (u8 power : {1, 0, 0, 1}) {
        bytes[1] = power;
        EXPECT_EQ(__wrap_ioctl(fd, 0x40084D05, bytes), 0);
    }
    EXPECT_EQ(board::usbPowerCycles(), 1U);
    __wrap_close(fd);

    struct stat status;
    EXPECT_EQ(__wrap_stat("/dev/DDM/misc", &status), 0);
    EXPECT_TRUE(S_ISCHR(status.st_mode));
    EXPECT_NE(__wrap_stat("/dev/video9", &status), 0);
    fd = __wrap_open("/dev/console", O_WRONLY);
    EXPECT_EQ(__wrap_ioctl(fd, 0x541D), 0);
    __wrap_close(fd);
}

TEST(BoardDevice, RecordsOfTheBoardDriver)
{
    int fd = __wrap_open("/dev/DDM/pcp", O_RDWR);
    CPLD_HW_INFO record = {};
    ASSERT_EQ(__wrap_ioctl(fd, 0xC200500D, &record), 0);
    EXPECT_EQ(record.pcbNumber, 61537U);
    EXPECT_EQ(record.sensors[1].rotation, 1);
    // The board is changed while the node is open, and the next request on the same descriptor
    // already answers for the new one.
    board::chooseBoard(130);
    ASSERT_EQ(__wrap_ioctl(fd, 0xC200500D, &record), 0);
    EXPECT_EQ(record.pcbNumber, 4867U);
    EXPECT_EQ(record.displays[0].variant, 1);

    SOC_FACTORY_RECORD factory = {};
    // The request carries the address and length of a buffer, not the factory record itself.
    struct {
        void *buffer;
        u32 length;
    } request = {&factory, sizeof(factory)};
    ASSERT_EQ(__wrap_ioctl(fd, 0x40085008, &request), 0);
    EXPECT_EQ(factory.magic, SOC_FACTORY_MAGIC);
    EXPECT_EQ(factory.values[0], 3'450'000'000U);
    // The field is unsigned, so a negative value is stored as a distance below 2,000,000,000: here
    // 27,310, which is 0.02731 times a million.
    EXPECT_EQ(factory.values[43], 1'999'972'690U); // -0.02731 m to the side
    EXPECT_EQ(factory.values[61], 1'960'400'000U); // its fourth value in the right projection
    __wrap_close(fd);
}

TEST(BoardDevice, FramebufferShowsTheRegisteredMemory)
{
    constexpr u32 size = 5000;
    // The node can't be opened until memory has been registered for it.
    EXPECT_EQ(__wrap_open("/dev/fb0", O_RDWR), -1);
    u32 phyAddr = 0;
    void *address = nullptr;
    ASSERT_EQ(hd_common_mem_alloc("fb", &phyAddr, &address, size, 0), 0);
    auto *memory = static_cast<u8 *>(address);
    memory[4999] = 7;
    // One byte more than was allocated, so the range is refused and nothing is registered.
    EXPECT_FALSE(board::registerFramebuffer(phyAddr, size + 1));
    ASSERT_TRUE(board::registerFramebuffer(phyAddr, size));

    int fd = __wrap_open("/dev/fb0", O_RDWR);
    fb_fix_screeninfo info;
    ASSERT_EQ(__wrap_ioctl(fd, FBIOGET_FSCREENINFO, &info), 0);
    ASSERT_EQ(info.smem_len, size);
    auto *screen =
        static_cast<u8 *>(mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    // A mapping outlives the descriptor it was made from, so the screen can still be read and
    // written below.
    __wrap_close(fd);
    EXPECT_EQ(screen[4999], 7);
    // The allocation, the mapping and memoryAt all lead to the same bytes, so a write through one
    // shows in the others.
    memory[0] = 1;
    EXPECT_EQ(screen[0], 1);
    screen[1] = 2;
    EXPECT_EQ(board::memoryAt(phyAddr, size)[1], 2);
}

TEST(BoardDevice, ShellCommandsRunOnlyOnTheRoot)
{
    auto firstLine = [](const char *command) {
        char line[128] = "";
        FILE *pipe = __wrap_popen(command, "r");
        // A command without output gives no line; the result is then an empty string.
        if (!fgets(line, sizeof(line), pipe))
            line[0] = '\0';
        pclose(pipe);
        return std::string(line);
    };
    EXPECT_EQ(firstLine("cat /proc/hdal/comm/info | grep DDR1 | grep Free | awk '{print $13}'"),
              "989855744,\n");
    EXPECT_EQ(firstLine("top -n 1 | grep zor_demo | awk '{print $7}'"), "9%\n");
    EXPECT_EQ(firstLine("echo no"), "");

    std::string kept = board::machinePath("/var/kept");
    std::ofstream(kept) << "x";
    // Both commands return 0 but remove nothing: the first goes through "..", the second joins two
    // commands. The plain one further down does remove the file.
    EXPECT_EQ(__wrap_system("rm -f /var/../var/kept"), 0);
    EXPECT_EQ(__wrap_system("rm -f /var/none; rm -f /var/kept"), 0);
    EXPECT_TRUE(std::filesystem::exists(kept));
    EXPECT_EQ(__wrap_system("rm -rf /var/kept\n"), 0);
    EXPECT_FALSE(std::filesystem::exists(kept));
    EXPECT_EQ(board::shellCommands().back(), "rm -rf /var/kept\n");
}

TEST(BoardDevice, LogServiceAppendsWholeLines)
{
    log4j_msg_write_with_type(2, LOG4J_RECORD, "DSP", "|%s|%d|text\n", "main", 7);
    log4j_msg_write_with_type(2, LOG4J_CONTROL, "DSP", "sync");
    // Longer than a line may be: 4095 characters are kept, counting the type and the blank in
    // front.
    std::string longText(5000, 'x');
    log4j_msg_write_with_type(2, LOG4J_RECORD, "DSP", "%s", longText.c_str());
    auto lines = board::logLines();
    ASSERT_EQ(lines.size(), 3U);
    // The line begins with the number of its type, and the newline that ended the message is not
    // part of it.
    EXPECT_EQ(lines[0], "4 |main|7|text");
    EXPECT_EQ(lines[1], "5 sync");
    EXPECT_EQ(lines[2].size(), 4095U);
}
