/*
 * Opens a stdio stream in two steps, first a descriptor for the translated path and then a stream
 * that owns it; opening again closes the earlier stream.
 */
#include "services/GxPosixFile.h"

#include "HSX/File.h"
#include "HSX/SystemFile.h"
#include "services/GxPaths.h"

#include <fcntl.h>
#include <unistd.h>

namespace {

struct SMode {
    char letter;
    int access;
    int flags;
};

constexpr SMode kModes[] = {
    {'r', O_RDONLY, 0},
    {'w', O_WRONLY, O_CREAT | O_TRUNC},
    {'a', O_WRONLY, O_CREAT | O_APPEND},
};

// The first letter picks the flags and a "+" anywhere widens the access: "w+" gives O_RDWR |
// O_CREAT | O_TRUNC. An unknown letter gives -1.
int OpenDescriptor(const CGxString& path, const CGxString& modeText) {
    const bool both = modeText.nFindChar('+') >= 0;
    for (const SMode& mode : kModes)
        if (mode.letter == modeText[0])
            return HSX::OpenRegularFile(HSX::FromSystemPath(GxGetDiskPath(path)),
                                        (both ? O_RDWR : mode.access) | mode.flags);
    return -1;
}

} // namespace

CGxPosixFile::~CGxPosixFile() { Close(); }

bool CGxPosixFile::bOpen(const CGxString& sPath, const CGxString& sMode) {
    Close();
    const int descriptor = OpenDescriptor(sPath, sMode);
    if (descriptor < 0) return false;
    mStream = fdopen(descriptor, sMode.pcGetText());
    // A failed fdopen leaves the descriptor open; after success fclose closes both.
    if (!mStream) close(descriptor);
    return mStream != nullptr;
}

void CGxPosixFile::Close() {
    if (mStream) std::fclose(mStream);
    mStream = nullptr;
}
