#pragma once

#include "foundation/GxIndex.h"
#include "foundation/GxMutex.h"
#include "grading/Gx3DLUT.h"

#include <list>
#include <vector>

namespace Tinctora {

/// One load of one state of a file: the same load gives the same table.
struct SGxLUTLoad {
    CGxString path;
    SGxFileStamp stamp;
    bool upsample;
    int32_t kind;
    bool curveFallback;

    bool operator==(const SGxLUTLoad&) const = default;
};

/// The tables that LUTs share. A LUT whose cache key is not empty holds one use of that entry. Any thread may call it.
class CGxLUTCache {
public:
    /// Never destroyed: LUTs may outlive everything else.
    static CGxLUTCache& Get();

    void Add(CGx3DLUT& lut, const CGxString& key, const CGxTime* time);
    bool bShare(CGx3DLUT& lut, const CGxString& key, const CGxTime* time);
    void Leave(CGx3DLUT& lut);

    /// Adds the LUT under its digest, and lets the same load find that entry.
    void AddLoaded(CGx3DLUT& lut, const SGxLUTLoad& load);
    bool bShareLoaded(CGx3DLUT& lut, const SGxLUTLoad& load);

    void SetLimit(uint64_t bytes);
    void Trim();
    void Flush();

private:
    struct SOrigin {
        SGxLUTLoad load;
        CGxString name;
    };
    struct SEntry {
        CGxString key;
        CGx3DLUT lut;
        uint32_t uses = 0;
        std::vector<SOrigin> origins; ///< several files may hold one table
        std::list<SEntry>::iterator place;
    };

    static uint64_t nBytesOf(const CGx3DLUT& lut) { return lut.nGetEntryCount() * CGx3DLUT::kEntryBytes; }
    void Use(SEntry& entry, CGx3DLUT& lut);
    void TrimTo(uint64_t limit);

    CGxMutex mMutex;
    std::list<SEntry> mEntries; ///< the most recently used first
    CGxIndex<SEntry, 0> mIndex;
    uint64_t mTotalBytes = 0;
    uint64_t mBytesInUse = 0;
    uint64_t mLimit = 0;
};

} // namespace Tinctora
