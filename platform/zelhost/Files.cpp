/*
 * Sends numbered selectors to a clip's importer to list, guard and copy the clip's files and to
 * read its captions. Each request is a zeroed record that gets the clip's instance, and Check
 * turns a refusal into an exception. The file list serves both the printout and the guard against
 * overwriting, which adds what this process holds open for reading. A copy first asks the importer
 * for the destination, then makes the parent folder and lets the importer write. Captions are a
 * scan that is opened, read packet by packet and closed.
 */
#include "Files.h"

#include "HSX/File.h"
#include "HSX/Paths.h"
#include "host/HostSuites.h"
#include "zelcore/FileUtils.h"
#include "zelcore/ResultCodes.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <stdexcept>

namespace {

const host::StringSuite& GetStringSuite() {
    const void* suite = nullptr;
    host::GetBasicSuite()->AcquireSuite(host::StringSuite::kName, host::StringSuite::kVersion, &suite);
    return *static_cast<const host::StringSuite*>(suite);
}

/// Strings that a plug-in may fill.
class HostStrings {
public:
    explicit HostStrings(size_t count) : mStrings(count) {}
    ~HostStrings() {
        for (host::HostString& string : mStrings) GetStringSuite().Dispose(&string);
    }
    // A copy would have each string disposed by two owners.
    HostStrings(const HostStrings&) = delete;
    HostStrings& operator=(const HostStrings&) = delete;

    // The pointer goes into records and stays good because the vector never grows after
    // construction.
    host::HostString* Get() { return mStrings.data(); }
    const std::vector<host::HostString>& All() const { return mStrings; }

private:
    std::vector<host::HostString> mStrings;
};

// The importer calls this during CopyClip; isShown is the record's hostData and tells whether the
// progress line needs a line end afterwards.
int32_t ShowProgress(int32_t done, int32_t maximum, void* isShown) {
    *static_cast<bool*>(isShown) = true;
    // The product is taken in 64 bits: 30000000 of 60000000 makes 3000000000 on the way, too much
    // for 32 bits, and gives 50. A maximum of 0 shows 0%.
    std::fprintf(stderr, "\rcopied %d%%", maximum > 0 ? static_cast<int>(int64_t{100} * done / maximum) : 0);
    return 0;
}

/// Selector 56: a card clip keeps the card's folders.
std::u16string GetDestination(const Clip& clip, const std::u16string& wanted) {
    host::DestinationPathRecord record{};
    record.instance = clip.GetInstance();
    record.source = clip.GetHostPath().c_str();
    record.destination = wanted.c_str();
    Check(clip.GetImporter().Call(56, &record), 56, clip.GetPath());
    // The path is copied first, since its buffer goes back to the host's memory suite on the next
    // line.
    const std::u16string destination(record.path);
    host::GetStandardParameters()->suites->memory->Release(record.path);
    return destination;
}

/// Selector 59.
std::vector<std::string> ListFiles(const Clip& clip) {
    // The same selector is called twice: with null paths it tells the count, then it fills that
    // many strings. Both HostStrings dispose of their strings even when Check throws.
    HostStrings path(1);
    GetStringSuite().FromUTF16(clip.GetHostPath().c_str(), path.Get());
    host::InputFileListRecord record{};
    record.instance = clip.GetInstance();
    record.path = *path.Get();
    Check(clip.GetImporter().Call(59, &record), 59, clip.GetPath());

    HostStrings files(record.count);
    record.paths = files.Get();
    // For a count of 0 there is nothing to fill, and the list stays empty.
    if (record.count > 0) Check(clip.GetImporter().Call(59, &record), 59, clip.GetPath());
    std::vector<std::string> paths;
    for (const host::HostString& file : files.All()) paths.push_back(HSX::ToSystemPath({file.text, file.length}));
    return paths;
}

/// An importer may read more than it lists.
std::vector<std::string> ListOpenFiles() {
    std::vector<std::string> paths;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        // Each entry is named after its descriptor number. One that has been closed meanwhile
        // gives -1 and is skipped.
        const int mode = fcntl(std::stoi(entry.path().filename()), F_GETFL);
        // The access mode is a field of the flags, not a single bit, hence the mask. The entry is
        // a link, which a comparison follows to the opened file.
        if (mode >= 0 && (mode & O_ACCMODE) == O_RDONLY) paths.push_back(entry.path());
    }
    return paths;
}

} // namespace

void PrintFiles(const Clip& clip) {
    for (const std::string& path : ListFiles(clip)) std::cout << path << "\n";
}

void CheckOutput(const Clip& clip, const std::string& path) {
    const auto isSameFile = [&](const std::string& other) {
        std::error_code ignored;
        // Compares the files themselves, so links and relative paths are recognised too. A path
        // that doesn't exist yet gives an error and false, and may be written.
        return std::filesystem::equivalent(path, other, ignored);
    };
    if (std::ranges::any_of(ListFiles(clip), isSameFile) || std::ranges::any_of(ListOpenFiles(), isSameFile))
        throw std::runtime_error(path + ": belongs to the clip and cannot be written");
}

void CopyClip(const Clip& clip, const std::string& folder) {
    const std::u16string target = HSX::FromSystemPath(folder);
    if (!zelcore::utility::FileUtils::DirectoryExists(target)) throw std::runtime_error(folder + ": is no folder");
    const std::u16string name = HSX::PathUtils::GetFullFilePart(clip.GetHostPath());
    // The wanted path is the folder plus the clip's own file name; from here on the importer's
    // answer counts, which may lie deeper.
    const std::u16string destination = GetDestination(clip, HSX::PathUtils::CombinePaths(target, name));
    // An importer replaces the file that its host names. The user named a folder: only an earlier copy may go.
    if (zelcore::utility::FileUtils::FileOrDirExists(destination) &&
        HSX::File::CopyToFreeName(clip.GetHostPath(), destination) < 0)
        throw std::runtime_error(HSX::ToSystemPath(destination) + ": is there already, and stays");

    // Where the importer cannot make one, it finds no folder and doesn't know why.
    const std::filesystem::path parent = std::filesystem::path(HSX::ToSystemPath(destination)).parent_path();
    // A folder that exists already is no error here.
    std::error_code error;
    if (!parent.empty()) std::filesystem::create_directories(parent, error); // else it is the current one
    if (error) throw std::runtime_error(parent.string() + ": cannot be made: " + error.message());

    host::CopyRecord record{};
    record.instance = clip.GetInstance();
    record.source = clip.GetHostPath().c_str();
    record.destination = destination.c_str();
    record.progress = ShowProgress;
    bool isShown = false;
    record.hostData = &isShown;
    const int32_t result = clip.GetImporter().Call(51, &record);
    // Read at once, because the fputc below may change errno.
    const int reason = errno;
    if (isShown) std::fputc('\n', stderr);
    if (result == host::kCopyFailed && reason != 0)
        throw std::runtime_error(clip.GetPath() + ": cannot be copied to " + folder + ": " + std::strerror(reason));
    Check(result, 51, clip.GetPath());
    std::cout << HSX::ToSystemPath(destination) << "\n";
}

void PrintCaptions(const Clip& clip) {
    // Tells a clip without captions from one whose scan ended early on a failed read; the latter
    // goes on to Check.
    const HSX::ReadWatch reads;
    host::CaptionScanRecord scan{};
    scan.instance = clip.GetInstance();
    const int32_t found = clip.GetImporter().Call(61, nullptr, &scan);
    if (found == host::kNoMoreCaptions && !reads.HasSeenFailure())
        throw std::runtime_error(clip.GetPath() + ": has no captions");
    Check(found, 61, clip.GetPath(), reads);

    uint8_t buffer[65536];
    int32_t result;
    // A second watch, so that failures during the scan don't count against the packets.
    const HSX::ReadWatch packets;
    for (;;) {
        // The record is made anew in each round, because size goes in as the room in the buffer
        // and comes back as the length of the packet.
        host::CaptionPacketRecord packet{};
        packet.instance = clip.GetInstance();
        packet.reader = scan.reader;
        packet.buffer = buffer;
        packet.size = sizeof(buffer);
        result = clip.GetImporter().Call(62, nullptr, &packet);
        if (result != host::kNoError) break;
        std::printf("%lld  %u ", static_cast<long long>(packet.position), packet.format);
        for (uint64_t i = 0; i < packet.size; ++i) std::printf(" %02x", buffer[i]);
        std::printf("\n");
    }
    // Closes the scan before anything below can throw.
    clip.GetImporter().Call(63, nullptr, &scan);
    if (packets.HasSeenFailure())
        throw std::runtime_error(clip.GetPath() + ": some captions may be missing: " + HSX::ReadWatch::GetLatest());
    // Running out of captions is the normal end of the loop.
    if (result != host::kNoMoreCaptions) Check(result, 62, clip.GetPath());
}
