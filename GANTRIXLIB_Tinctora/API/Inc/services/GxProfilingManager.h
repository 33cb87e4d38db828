#pragma once

#include "foundation/GxCompactArray.h"
#include "foundation/GxIndex.h"
#include "foundation/GxList.h"
#include "foundation/GxSparseArray.h"
#include "foundation/GxThread.h"
#include "services/GxFile.h"

#include <atomic>
#include <cstdint>

/// A place in the code that interval records refer to by its id. What the three values mean is up to the caller.
struct CGxCodeLocation {
    uint32_t nId;
    uint64_t nFirst;
    uint64_t nSecond;
    uint32_t nThird;
};

/// One measured interval. Only `nGetSize()` bytes of `abRecord` go to the file.
struct CGxIntervalRecord {
    static constexpr uint32_t kHeadSize = 28, kItemSize = 12;

    uint32_t nGetSize() const { return kHeadSize + kItemSize * abRecord[1]; }

    uint8_t abCallersOwn[17];
    uint8_t abRecord[kHeadSize + kItemSize * UINT8_MAX]; ///< the second byte counts the items
};

/** The developer's profiler: it names threads, numbers places in the code, and writes interval records back to back to
 *  a file. Any thread may call any operation. */
class CGxProfilingManager : public CGxThread {
public:
    /// The profiler of the process. It writes what is pending when the process ends, and is never destroyed.
    static CGxProfilingManager* poGetInstance();

    /// Whether a profiler was built and has not ended.
    static bool bExists();

    /// The file is `basePath` with ".intervals" appended. It is created when there is something to write.
    explicit CGxProfilingManager(const CGxString& basePath = CGxString());
    ~CGxProfilingManager() override;

    /// The global settings call this when they are ready. The profiler needs nothing of them.
    void Activate() {}

    /// Gives the calling thread the next index, and a name such as "Decoder (2)" for the second "Decoder".
    void RegisterThread(const char* name);

    /// A thread that is not registered is taken for the first one. The name is empty while there is none.
    uint32_t nGetThreadIndex();
    const char* psGetThreadName();
    static const char* psGetCurrentThreadName() { return poGetInstance()->psGetThreadName(); }

    /// The location stays the profiler's. Ids are unique in the process.
    CGxCodeLocation* poRegisterCodeLocation(uint64_t first, uint64_t second, uint32_t third);

    /// With 10 MiB pending, starts the writer and waits for it. `beep` has no effect on this system.
    void AddRecord(const CGxIntervalRecord& record, bool beep);

private:
    struct SDataBlock;

    void Run() override;
    void AppendToBlocks(const CGxIntervalRecord& record);
    bool bWriteOldestBlock();
    void Finish();

    const CGxString mBasePath;

    CGxMutex mLocationMutex;
    CGxDeletingList<CGxCodeLocation> mLocations;

    CGxMutex mRegistryMutex;
    CGxSparseArray<void> mThreadIndexes; ///< by thread id
    CGxDeletingCompactArray<CGxString> mThreadNames;
    CGxIndex<void, 1> mNameCounts;

    CGxMutex mDataMutex;
    CGxDeletingList<SDataBlock> mBlocks; ///< the oldest first
    std::atomic<uint64_t> mPendingBytes = 0;

    CGxMutex mFileMutex; ///< never locked inside `mDataMutex`
    CGxFile mFile;
};
