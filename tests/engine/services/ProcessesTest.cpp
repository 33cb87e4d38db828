/*
 * Starts real programs such as cat, sh and ls with bGxRunProgram and checks what comes back
 * through the CGxPipe it hands out. Receive() polls the pipe's byte fifo until enough has come or
 * the output ends, and ComesTrue() puts a limit of 60 seconds on such waits. After a test the
 * fixture looks for descriptors and children left behind. The last test works on the fifo alone.
 */
#include "services/GxRunProgram.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include <random>
#include <thread>

namespace ProcessesTest {
namespace fs = std::filesystem;

namespace {

template <class Condition>
bool ComesTrue(Condition condition) {
    const auto giveUp = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > giveUp) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

/// Reads until `size` bytes have come, or the output has ended.
std::string Receive(CGxPipe& pipe, size_t size = SIZE_MAX) {
    CGxThreadSafeByteFifo& fifo = *pipe.poGetFifo();
    std::string received;
    EXPECT_TRUE(ComesTrue([&] {
        // Asked before the fifo is emptied: asked afterwards, bytes that came between the emptying
        // and the end would be left behind.
        const bool ended = !pipe.bIsHealthy();
        // The lock covers the count, the reads and the discard together; otherwise a byte pushed
        // in between would be dropped unread.
        const CGxScopedLock lock(fifo.oLock);
        for (uint32_t i = 0; i < fifo.nGetCount(); ++i) received += char(fifo.nGetByte(i));
        fifo.Discard(UINT32_MAX);
        return ended || received.size() >= size;
    }));
    return received;
}

std::string GetOutput(const CGxString& program, const CGxString& arguments, const CGxString& folder = "") {
    std::unique_ptr<CGxPipe> pipe;
    EXPECT_TRUE(bGxRunProgram(program, arguments, folder, false, &pipe, false));
    return Receive(*pipe);
}

/// Every test leaves as many descriptors as it found, and no child, not even a dead one.
class ChildProcessThreads : public testing::Test {
protected:
    ~ChildProcessThreads() override {
        EXPECT_TRUE(ComesTrue([] { return !HasChildren(); }));
        // A thread that an earlier test left at work may have a file open for a moment.
        EXPECT_TRUE(ComesTrue([this] { return CountDescriptors() <= mDescriptors; }));
    }

    // The iterator has a descriptor of its own open while it counts, which adds one to both counts
    // and so cancels out.
    static ptrdiff_t CountDescriptors() { return std::distance(fs::directory_iterator("/proc/self/fd"), {}); }
    static bool HasChildren() {
        siginfo_t child{};
        // waitid() gives 0 as long as there is a child, running or dead, and fails when there is
        // none. WNOWAIT leaves a dead child uncollected, so looking doesn't hide one that was
        // forgotten.
        return waitid(P_ALL, 0, &child, WEXITED | WNOHANG | WNOWAIT) == 0;
    }

    const ptrdiff_t mDescriptors = CountDescriptors();
    const test_support::TemporaryFolder folder;
};

TEST_F(ChildProcessThreads, CatEchoesTenMegabytes) {
    std::string sent(10 << 20, 0);
    std::minstd_rand random;
    for (size_t i = 0; i < sent.size(); i += 61) sent[i] = char(random());
    std::unique_ptr<CGxPipe> pipe;
    ASSERT_TRUE(bGxRunProgram("cat", "", "", true, &pipe, true));
    // All ten megabytes are written before this test reads anything, far more than a pipe holds.
    // The output must therefore be taken into the fifo while the write goes on, or cat would block
    // and stop reading.
    ASSERT_TRUE(pipe->bWrite(sent.data(), sent.size()));
    EXPECT_TRUE(Receive(*pipe, sent.size()) == sent);
    EXPECT_TRUE(pipe->bIsHealthy());
}

TEST_F(ChildProcessThreads, ArgumentsAreSplitAtBlanksOutsideQuotesAndMeetNoShell) {
    // printf repeats its format for further arguments, so the brackets show where each one ends:
    // an empty pair of quotes gives [] and a"b c"d gives the single [ab cd].
    EXPECT_EQ(GetOutput("printf", R"([%s]  one "two  words" "" a"b c"d $HOME;*|x \y)"),
              R"([one][two  words][][ab cd][$HOME;*|x][\y])");
}

TEST_F(ChildProcessThreads, AProgramAndItsFolderMayHaveBlanksAndEitherSeparator) {
    fs::create_directories(folder / "a b/c");
    fs::create_symlink("/bin/sh", folder / "a b/my shell");
    const std::string expected = fs::canonical(folder / "a b/c").string() + "\nto errors\n";
    CGxString absolute = (folder / "a b/my shell").c_str(), workingFolder = (folder / "a b/c").c_str();
    absolute.NormalizePath();
    workingFolder.NormalizePath();
    const CGxString relative = (fs::relative(folder / "a b") / "my shell").c_str();
    for (const CGxString& program : {absolute, "\"" + absolute + "\"", relative})
        EXPECT_EQ(GetOutput(program, R"(-c "pwd -P; echo to errors >&2")", workingFolder), expected);
}

TEST_F(ChildProcessThreads, AChildInheritsNoOtherDescriptor) {
    const int inheritable = dup2(STDERR_FILENO, 77);
    EXPECT_EQ(GetOutput("ls", "/proc/self/fd"), "0\n1\n2\n3\n"); // 3 is the listing itself
    close(inheritable);
}

TEST_F(ChildProcessThreads, WithoutAPipeTheCallerMayWaitForTheEnd) {
    // The child sleeps before it creates the file, so an early return would find no file. The
    // result tells of the start only: exit status 3 still gives true.
    EXPECT_TRUE(
        bGxRunProgram("sh", R"(-c "sleep 0.05; : > done; exit 3")", folder.Path().c_str(), false, nullptr, true));
    EXPECT_TRUE(fs::exists(folder / "done"));
    EXPECT_TRUE(bGxRunProgram("true", "", "", false, nullptr, false));
}

TEST_F(ChildProcessThreads, AChildThatCannotStartLeavesAPipeThatHasEnded) {
    // The system would take the last two, which are network paths, for its own /bin.
    constexpr std::pair<const char*, const char*> kCases[] = {
        {"/no/such/program", ""}, {"", ""}, {"true", "/no/such/folder"}, {R"(\\bin\true)", ""}, {"true", R"(\\bin)"}};
    for (const auto& [program, where] : kCases) {
        std::unique_ptr<CGxPipe> pipe;
        EXPECT_FALSE(bGxRunProgram(program, "", where, false, &pipe, false)) << program;
        ASSERT_TRUE(pipe);
        EXPECT_EQ(Receive(*pipe), "");
    }
}

TEST_F(ChildProcessThreads, AWriteToADeadChildFailsWithoutASignal) {
    std::unique_ptr<CGxPipe> pipe;
    ASSERT_TRUE(bGxRunProgram("sh", R"(-c "echo last words; kill -9 $$")", "", false, &pipe, false));
    // More than the system buffers for a pipe, so the write can't finish unread before the child
    // is dead.
    const std::string moreThanAPipeHolds(1 << 21, 'x');
    EXPECT_FALSE(pipe->bWrite(moreThanAPipeHolds.data(), moreThanAPipeHolds.size()));
    EXPECT_FALSE(pipe->bIsHealthy());

    sigset_t blocked;
    pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
    EXPECT_FALSE(sigismember(&blocked, SIGPIPE));
}

TEST_F(ChildProcessThreads, APipeEndsWhileItsSilentChildGoesOn) {
    std::unique_ptr<CGxPipe> pipe;
    // exec keeps the process number, so the number the shell prints is also that of the sleep.
    ASSERT_TRUE(bGxRunProgram("sh", R"(-c "echo $$; exec sleep 600")", "", false, &pipe, false));
    const pid_t child = std::stoi(Receive(*pipe, 1));
    pipe->RequestStop();
    EXPECT_TRUE(pipe->bWait());
    pipe->poGetFifo();
    EXPECT_TRUE(pipe->bIsRunning());
    pipe.reset();
    // The child must have survived the end of the pipe. It is killed here because its 600 seconds
    // exceed the 60 that the fixture waits for children to go.
    EXPECT_EQ(kill(child, SIGKILL), 0);
}

TEST_F(ChildProcessThreads, APipeWithoutHandlesDoesNothingAndTheStandardOnesStayOpen) {
    CGxPipe none(CGxPipe::kNoHandle, CGxPipe::kNoHandle, true);
    EXPECT_EQ(none.poGetFifo(), nullptr);
    EXPECT_FALSE(none.bWrite("x", 1));
    CGxPipe::poCreateForStdHandles(false);
}

TEST(ThreadSafeByteFifo, GivesOnlyNumbersThatAreWhollyThere) {
    const uint8_t bytes[] = {1, 2, 3, 4, 5, 6, 7};
    CGxThreadSafeByteFifo fifo;
    EXPECT_FALSE(fifo.bNewData);
    fifo.Push(bytes, 7);
    fifo.Discard(2);
    EXPECT_EQ(fifo.nGetU32(1), 0x07060504u);
    EXPECT_EQ(fifo.nGetU16(3), 0x0706u);
    // The fifo holds 3 4 5 6 7, so these reads reach past the end and give 0. The last index plus
    // 4 would wrap round to 2 in 32 bits and look valid.
    EXPECT_EQ(fifo.nGetU32(2) | fifo.nGetU16(4) | fifo.nGetByte(5) | fifo.nGetU32(UINT32_MAX - 1), 0u);

    fifo.Discard(3);
    fifo.Push(bytes, 2);
    EXPECT_EQ(fifo.nGetCount(), 4u);
    EXPECT_EQ(fifo.nGetU32(0), 0x02010706u);
    EXPECT_TRUE(fifo.bNewData);
}

} // namespace
} // namespace ProcessesTest
