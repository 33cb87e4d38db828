#pragma once

#include "foundation/GxString.h"

#include <cstdint>

/** One state of a file, as the file system tells it: what has been read from a file still holds as long as its stamp
 *  does. Take the stamp before the file is opened, or it may be that of a newer one. */
struct SGxFileStamp {
    uint64_t nDevice = 0, nFile = 0, nSize = 0;
    /// Nanoseconds since 1970. A program can set back the first one only.
    int64_t nModified = 0, nChanged = 0;
    /// False for a file that was written just now: the clock of the file system may not tell the next write from that.
    bool bIsSure = false;

    /// Equal to no other where there is no file.
    static SGxFileStamp Read(const CGxString& path);
    bool bExists() const { return nChanged != 0; }
    /// Whether it is one file in one state, and surely so.
    bool operator==(const SGxFileStamp& other) const;
};
