#include "services/GxRunProgram.h"

#include "services/GxPaths.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <filesystem>
#include <optional>
#include <string>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace {

constexpr int kFirstOrdinaryHandle = STDERR_FILENO + 1;

/// The two ends of a new pipe. Those that nobody takes are closed.
struct PipeEnds {
    PipeEnds() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) return;
        read = MoveAboveStandardHandles(ends[0]);
        write = MoveAboveStandardHandles(ends[1]);
    }
    PipeEnds(const PipeEnds&) = delete;
    ~PipeEnds() {
        if (read != CGxPipe::kNoHandle) close(read);
        if (write != CGxPipe::kNoHandle) close(write);
    }

    bool IsOpen() const { return read != CGxPipe::kNoHandle && write != CGxPipe::kNoHandle; }
    static int Take(int& end) { return std::exchange(end, CGxPipe::kNoHandle); }

    /// A host that has closed its standard handles gets their numbers for new pipes.
    static int MoveAboveStandardHandles(int handle) {
        if (handle >= kFirstOrdinaryHandle) return handle;
        const int moved = fcntl(handle, F_DUPFD_CLOEXEC, kFirstOrdinaryHandle);
        close(handle);
        return moved;
    }

    int read = CGxPipe::kNoHandle, write = CGxPipe::kNoHandle;
};

/// What happens in the child before the program runs.
class Launch {
public:
    Launch() {
        posix_spawn_file_actions_init(&mActions);
        posix_spawnattr_init(&mAttributes);

        // The signals that the host blocks or ignores are no business of the child's.
        sigset_t none, all;
        sigemptyset(&none);
        sigfillset(&all);
        posix_spawnattr_setsigmask(&mAttributes, &none);
        posix_spawnattr_setsigdefault(&mAttributes, &all);
        posix_spawnattr_setflags(&mAttributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    Launch(const Launch&) = delete;
    ~Launch() {
        posix_spawnattr_destroy(&mAttributes);
        posix_spawn_file_actions_destroy(&mActions);
    }

    bool Redirect(int input, int output) {
        return posix_spawn_file_actions_adddup2(&mActions, input, STDIN_FILENO) == 0 &&
               posix_spawn_file_actions_adddup2(&mActions, output, STDOUT_FILENO) == 0 &&
               posix_spawn_file_actions_adddup2(&mActions, output, STDERR_FILENO) == 0;
    }

    std::optional<pid_t> Start(std::vector<std::string> words, const CGxString& folder) {
        if (!folder.bIsEmpty() && posix_spawn_file_actions_addchdir_np(&mActions, GxGetDiskPath(folder).c_str()) != 0)
            return {};
        if (posix_spawn_file_actions_addclosefrom_np(&mActions, kFirstOrdinaryHandle) != 0) return {};

        std::vector<char*> argv;
        for (std::string& word : words) argv.push_back(word.data());
        argv.push_back(nullptr);
        pid_t child;
        if (posix_spawnp(&child, argv[0], &mActions, &mAttributes, argv.data(), environ) != 0) return {};
        return child;
    }

private:
    posix_spawn_file_actions_t mActions;
    posix_spawnattr_t mAttributes;
};

/// A relative path starts at our own folder, not at the child's.
std::string GetProgramPath(CGxString program) {
    program.Trim("\"");
    if (program.nFindOneOf("\\/") < 0) return std::string(program);
    std::error_code ignored;
    return std::filesystem::absolute(GxGetDiskPath(program), ignored).string();
}

std::vector<std::string> MakeCommand(const CGxString& program, std::string_view arguments) {
    std::vector<std::string> words = {GetProgramPath(program)};
    bool inWord = false, inQuotes = false;
    for (const char c : arguments) {
        if (!inQuotes && (c == ' ' || c == '\t')) {
            inWord = false;
            continue;
        }
        if (!std::exchange(inWord, true)) words.emplace_back();
        if (c == '"')
            inQuotes = !inQuotes;
        else
            words.back() += c;
    }
    return words;
}

void WaitFor(pid_t child) {
    while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) continue;
}

/// A child that nobody waits for would stay in the process table as long as the host lives.
void WaitInBackground(pid_t child) {
    try {
        std::thread(WaitFor, child).detach();
    } catch (const std::system_error&) {
        // The child runs all the same, which is what the caller asked for.
    }
}

std::optional<pid_t> StartWithPipe(std::vector<std::string> command, const CGxString& folder,
                                   std::unique_ptr<CGxPipe>& pipe) {
    PipeEnds output, input;
    Launch launch;
    if (!output.IsOpen() || !input.IsOpen() || !launch.Redirect(input.read, output.write)) return {};
    pipe = std::make_unique<CGxPipe>(PipeEnds::Take(output.read), PipeEnds::Take(input.write), true);
    return launch.Start(std::move(command), folder);
}

} // namespace

bool bGxRunProgram(const CGxString& program, const CGxString& arguments, const CGxString& workingFolder,
                   bool /*bMinimized*/, std::unique_ptr<CGxPipe>* ppPipe, bool bWait) {
    const std::vector<std::string> command = MakeCommand(program, arguments);
    const std::optional<pid_t> child =
        ppPipe ? StartWithPipe(command, workingFolder, *ppPipe) : Launch().Start(command, workingFolder);
    if (!child) return false;

    if (bWait && !ppPipe)
        WaitFor(*child);
    else
        WaitInBackground(*child);
    return true;
}
