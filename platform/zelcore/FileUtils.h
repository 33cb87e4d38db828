#pragma once

#include "zelcore/Strings.h"

#include <cstdint>

namespace zelcore::utility {

/// Small questions and changes to files and folders. Nothing throws.
class FileUtils {
public:
    static UTF16String AddTrailingSlash(const UTF16String& path);
    static UTF16String StripTrailingSlash(const UTF16String& path);

    static bool FileOrDirExists(const UTF16String& path);
    static bool DirectoryExists(const UTF16String& path);
    /// Makes the folder and its parents where they are missing. True when it is there afterwards.
    static bool EnsureDirectoryExists(const UTF16String& path);
    /// Makes one folder in an existing one. False when it cannot, or when something of that name is there.
    static bool CreateNewDirectory(const UTF8String& path);

    /// Without the dot, as it is spelt; empty when there is none. The flag has no effect.
    static UTF8String GetPathExtension(const UTF16String& path, bool = false);
    static bool GetFileSize(const UTF16String& path, uint64_t& size);
    static bool RemoveFile(const UTF16String& path);

    /// A path in the same folder under which there is nothing. `temporary`: a random name. Otherwise `path` itself
    /// when it is free, else "name_1.ext", "name_2.ext" and so on.
    static UTF16String UniqueFileName(const UTF16String& path, bool temporary);
};

} // namespace zelcore::utility
