#pragma once

#include "foundation/GxString.h"

#include <cstdio>

/** A stream of the C library on a regular file, closed with the object. Line feeds are written as they are. */
class CGxPosixFile {
public:
    CGxPosixFile() = default;
    virtual ~CGxPosixFile();
    CGxPosixFile(const CGxPosixFile&) = delete;
    CGxPosixFile& operator=(const CGxPosixFile&) = delete;

    /// Closes what was open. The mode is one of `fopen`: "rb", "wt", "ab", "r+". Folders and named pipes don't open.
    bool bOpen(const CGxString& sPath, const CGxString& sMode);
    /// A writer that must know whether all arrived calls `fflush` first.
    void Close();
    /// Null when closed.
    FILE* pGetStream() const { return mStream; }

private:
    FILE* mStream = nullptr;
};
