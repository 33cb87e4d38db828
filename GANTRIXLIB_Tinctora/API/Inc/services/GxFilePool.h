#pragma once

#include "services/GxFile.h"

#include <memory>
#include <mutex>
#include <vector>

/** Readers of one file for several threads: each gets a `CGxFile` of its own, which stays open for the next user.
 *  The pool owns them and must outlive their use. */
class CGxFilePool {
public:
    CGxFilePool(const CGxString& sPath, bool bUnbuffered) : mPath(sPath), mUnbuffered(bUnbuffered) {}

    /// The first free reader, standing where its last user left it, or a new one. Null when the file does not open.
    CGxFile* poAcquire();
    void Release(CGxFile* poFile);

private:
    struct SSlot {
        std::unique_ptr<CGxFile> file;
        bool inUse;
    };

    const CGxString mPath;
    const bool mUnbuffered;
    std::mutex mMutex;
    std::vector<SSlot> mSlots;
};
