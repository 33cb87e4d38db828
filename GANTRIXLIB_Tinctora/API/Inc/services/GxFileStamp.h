#pragma once

#include "HSX/FileStamp.h"
#include "foundation/GxString.h"

/** One state of a file: what has been read from a file still holds as long as its stamp does. Take the stamp before the
 *  file is opened, or it may be that of a newer one. */
struct SGxFileStamp {
    HSX::FileStamp oFile;
    /// False for a file that was written just now: the clock of the file system may not tell the next write from that.
    bool bIsSure = false;

    /// Equal to no other where there is no file.
    static SGxFileStamp Read(const CGxString& path);
    bool bExists() const { return oFile != HSX::FileStamp(); }
    /// Whether it is one file in one state, and surely so.
    bool operator==(const SGxFileStamp& other) const { return bIsSure && other.bIsSure && oFile == other.oFile; }
};
