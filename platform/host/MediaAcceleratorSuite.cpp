/*
 * Remembers on disk which file an importer made for a media file. `GetKeys` derives the two
 * identifiers, `Register` writes the made file's path into a small file named by a hash of both
 * identifiers and the label, and `Find` works out the same name to read it back. Nothing is held
 * in memory, so both must see the same accelerator folder.
 */
#include "host/SuiteTables.h"
#include "zelcore/ResultCodes.h"

#include "HSX/File.h"
#include "HSX/Paths.h"
#include "HSX/WholeFile.h"
#include "zelcore/Debug.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Guid.h"

#include <cstdlib>

namespace host {
namespace {

using zelcore::utility::FileUtils;

// The debug entry wins, then `XDG_CACHE_HOME`, then `HOME`: a home of /home/x gives
// /home/x/.cache/zelhost. A variable that is set but empty counts as missing, and with none of
// them the result is empty.
std::u16string GetAcceleratorFolder() {
    const std::string folder = zelcore::debug::DebugDatabase::Instance().GetEntry("host.AcceleratorFolder", "");
    if (!folder.empty()) return HSX::FromSystemPath(folder);
    const char* cache = std::getenv("XDG_CACHE_HOME");
    if (cache && *cache) return HSX::FromSystemPath(cache) + u"/zelhost";
    const char* home = std::getenv("HOME");
    return home && *home ? HSX::FromSystemPath(home) + u"/.cache/zelhost" : u"";
}

int32_t CopyPath(const std::u16string& path, uint32_t capacity, char16_t* out) {
    // `capacity` includes the final zero: with 10 units a path of 9 fits and one of 10 fails.
    // `out` isn't written on failure.
    if (path.empty() || path.size() >= capacity) return kOperationFailed;
    out[path.copy(out, path.size())] = 0;
    return kNoError;
}

int32_t GetFolder(const char16_t*, uint32_t capacity, char16_t* out) {
    const std::u16string folder = GetAcceleratorFolder();
    return FileUtils::EnsureDirectoryExists(folder) ? CopyPath(folder, capacity, out) : kOperationFailed;
}

class Hash {
public:
    Hash& Feed(const void* data, size_t size) {
        zelcore::utility::UpdateHashState(mState, data, size);
        return *this;
    }
    /// With its length, so that two texts never run into each other.
    Hash& Feed(std::u16string_view text) {
        const uint64_t length = text.size();
        // The size is in units of two bytes: a text of 3 units feeds 8 bytes of length and 6 of
        // text.
        return Feed(&length, sizeof(length)).Feed(text.data(), 2 * text.size());
    }
    std::string Get() const { return zelcore::utility::GetHashResult(mState).AsUTF8String(); }

private:
    zelcore::utility::HashValueMixerState mState;
};

constexpr size_t kIdentifierLength = 36;

int32_t GetKeys(const char16_t* mediaPath, int32_t, char* a, char* b) {
    uint64_t size = 0, time = 0;
    // Size and time are read before anything is written, so a failure leaves `a` and `b` as they
    // were.
    if (!FileUtils::GetFileSize(mediaPath, size)) return kOperationFailed;
    if (HSX::File::GetLastModificationTime(mediaPath, time) < 0) return kOperationFailed;

    Hash hash;
    hash.Feed(mediaPath);
    a[hash.Get().copy(a, kIdentifierLength)] = 0;
    // Feeding goes on from the path's state, so `b` covers path, size and time. A file rewritten
    // in place keeps its `a` while its `b` changes.
    hash.Feed(&size, sizeof(size)).Feed(&time, sizeof(time));
    b[hash.Get().copy(b, kIdentifierLength)] = 0;
    return kNoError;
}

/// The small file that holds the path registered under the three texts.
std::u16string GetRegistrationPath(const char* a, const char* b, const char16_t* label) {
    // Reads exactly 36 bytes from each identifier, so shorter ones must not be passed. Their fixed
    // length needs no prefix; the label gets one from its overload.
    const std::string name = Hash().Feed(a, kIdentifierLength).Feed(b, kIdentifierLength).Feed(label).Get();
    return HSX::PathUtils::MakeFullPath(u"", GetAcceleratorFolder(), HSX::FromSystemPath(name), u"registration");
}

int32_t Register(const char* a, const char* b, const char16_t* filePath, const char16_t* label, const char16_t*) {
    if (!FileUtils::EnsureDirectoryExists(GetAcceleratorFolder())) return kOperationFailed;

    // Stored without a final zero, since `Find` takes the file's size as the length of the path.
    const std::string target = HSX::ToSystemPath(filePath);
    return HSX::WriteCacheFile(GetRegistrationPath(a, b, label), target.data(), static_cast<uint32_t>(target.size()));
}

int32_t Find(uint32_t capacity, char16_t* out, const char* a, const char* b, const char16_t* label) {
    HSX::File file;
    if (file.Open(GetRegistrationPath(a, b, label), HSX::kFileAccessRead, false) < 0) return kOperationFailed;
    std::string target(file.SizeOnDisk(), '\0');
    uint32_t read = 0;
    // A short read fails, so that a path cut off in the middle is never used.
    if (file.Read(target.data(), target.size(), read) < 0 || read != target.size()) return kOperationFailed;
    const std::u16string path = HSX::FromSystemPath(target);
    // The registration can outlive the file it names, so the target is checked before its path is
    // given out.
    return FileUtils::FileOrDirExists(path) ? CopyPath(path, capacity, out) : kOperationFailed;
}

} // namespace

const MediaAcceleratorSuite kMediaAcceleratorSuite{GetFolder, GetKeys, Register, Find};

} // namespace host
