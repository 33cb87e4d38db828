#pragma once

#include "foundation/GxString.h"
#include "foundation/GxTime.h"
#include "services/GxFileStamp.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

class CGxXMLFile;

namespace Tinctora {

/** A look-up table: a cube of colours with red fastest and blue slowest, or a row in which each channel is looked up on
 *  its own. An entry is four floats R, G, B, A. The domain gives the inputs of the first and the last entry, and a
 *  second table, the shaper, may come before this one.
 *
 *  Tables and shapers may be shared, and live as long as one LUT needs them; whoever writes gets a table of his own.
 *  One thread changes a LUT at a time. Failures show in the results. */
class CGx3DLUT {
public:
    using Float4 = std::array<float, 4>;

    static constexpr uint32_t kMax3DSize = 256;
    static constexpr uint32_t kMax1DSize = 65536;
    static constexpr size_t kEntryBytes = sizeof(Float4);
    static constexpr uint32_t kHashSize = 16;

    /// Which tables a load accepts.
    enum EKind : int32_t { kAnyKind = 0, kOnly1D = 1, kOnly3D = 2 };

    CGx3DLUT() = default;
    /// Shares a cached table and duplicates any other; empty when memory runs out. The name is not copied.
    CGx3DLUT(const CGx3DLUT& source);
    CGx3DLUT& operator=(const CGx3DLUT&) = delete;
    virtual ~CGx3DLUT();

    /// Shares the source's table and shaper, and takes its domain, path and digest. The source may go first.
    void CopyFrom(const CGx3DLUT& source);
    /// Drops the table and the path. Name, domain and shaper stay.
    void Clear();

    // The table

    /// A table of any content, on the domain 0 to 1; one of that size and kind stays as it is. False beyond the limits.
    bool bSetSize(uint32_t size, bool is3D);
    bool bIs3D() const { return mIs3D; }
    /// Points on each axis; 0 without a table.
    uint32_t nGetSize() const { return mSize; }
    size_t nGetEntryCount() const { return mIs3D ? size_t{mSize} * mSize * mSize : mSize; }
    /// In floats, from one green and from one blue point to the next; 0 in a row.
    uint32_t nGetRowStride() const { return mIs3D ? 4 * mSize : 0; }
    uint32_t nGetPlaneStride() const { return nGetRowStride() * mSize; }
    /// Aligned for any vector; null without a table.
    const float* pfGetTable() const { return mTable.get(); }
    /// Copies a shared table first, and is null when that fails. Write before the LUT is copied or hashed again.
    float* pfGetWritableTable();
    /// `source` holds packed R, G, B floats at any address, also that of `destination`.
    static void ExpandRGBToRGBA(float* destination, const void* source, size_t count, float alpha);

    /// Null when there is none.
    const CGx3DLUT* poGetShaper() const { return mShaper.get(); }
    /// Shares that LUT's table, as CopyFrom does. Null drops the shaper.
    void SetShaper(const CGx3DLUT* shaper);

    void SetDomain(const Float4& minimum, const Float4& maximum);
    void SetDomain(float minimum, float maximum);
    const Float4& GetDomainMin() const { return mDomain.minimum; }
    const Float4& GetDomainMax() const { return mDomain.maximum; }
    /// Input times scale plus offset is a texture coordinate: the domain runs from the first texel's centre to the
    /// last's.
    const Float4& GetTextureScale() const { return mDomain.textureScale; }
    const Float4& GetTextureOffset() const { return mDomain.textureOffset; }
    /// Entries for each unit of R, G and B.
    const Float4& GetIndexScale() const { return mDomain.indexScale; }

    /// The file's name without folder and extension, or the title in it.
    const CGxString& sGetName() const { return mName; }
    void SetName(const CGxString& name) { mName = name; }
    const CGxString& sGetFilePath() const { return mFilePath; }
    void SetFilePath(const CGxString& path) { mFilePath = path; }
    /// When its file was last changed; without one, when the LUT was made.
    const CGxTime& tGetTime() const { return mTime; }
    /// Of the file that bLoadFile read, from before it did; copies have none.
    const SGxFileStamp& GetFileStamp() const { return mFileStamp; }
    /// Whether its path now leads to another file, or to another state of that one. A file that is gone has no
    /// successor.
    bool bIsReplaced() const {
        const SGxFileStamp present = SGxFileStamp::Read(mFilePath);
        return present.bExists() && present != mFileStamp;
    }

    /// `kHashSize` bytes over table, domain and the shaper's table; null without a table. Stored documents carry them.
    const uint8_t* pGetHash() const;
    /// The same as 32 upper-case digits; empty without a table.
    CGxString sGetHashText() const;

    // Looking up. `points` are R, G, B, A, and alpha stays. A row at a time is faster than one by one.

    /// Linear in this table alone. Inputs above the domain give the last entry; those a step or more below it, and
    /// not-a-number, the first. Without a table nothing changes.
    void Evaluate(float* points, size_t count = 1) const;
    /// Through the shaper first.
    void Apply(float* points, size_t count = 1) const {
        if (mShaper) mShaper->Apply(points, count);
        Evaluate(points, count);
    }

    /// What a cube does along its three edges at black, in at least `size` entries. Null for a row.
    std::unique_ptr<CGx3DLUT> poExtract1DLUT(uint32_t size) const;
    /// Along smooth curves through the entries. False leaves the table as it was.
    bool bResample(uint32_t size);
    /// Resamples a row of fewer than 128 entries to the first multiple of its size that has so many.
    bool bUpsample1D();

    // Files. The content tells the form; docs/lut-files.md lists them. After a failure the LUT is empty.

    /** A relative path is looked for in the LUT folders. `upsample` brings the grids of some forms to a power of two.
     *  With `curveFallback`, curves and scripts are sampled into a row. An unchanged file comes from the cache. */
    bool bLoadFile(const CGxString& path, bool upsample, int32_t kind = kAnyKind, bool curveFallback = true);
    bool bLoadFromMemory(const void* data, size_t size, bool upsample, int32_t kind = kAnyKind,
                         bool curveFallback = true);
    /// The same without bUpsample1D.
    bool bParse(const void* data, size_t size, bool upsample, int32_t kind, bool curveFallback);
    bool bLoadCurveFile(std::string_view text);

    /// The "ZTX3" form, which has no room for a shaper. The buffer needs nGetBinarySize bytes, at any address.
    void WriteBinary(void* buffer) const;
    uint32_t nGetBinarySize() const;

    /// Appends the children of an element that the caller opens and closes.
    void WriteXML(CGxString& out, uint32_t indent) const;
    /// From behind that element's start tag to its end tag. Null for a bad value; the reader's exception passes.
    static std::unique_ptr<CGx3DLUT> poReadXML(CGxXMLFile& reader);

    // OpenGL: for the texture that is bound to `target`. Only a program that calls these needs OpenGL.

    /// False without a table or a context, for a target that does not suit it, and beyond the driver's limit.
    bool bUploadToGL(uint32_t target) const;
    /// Replaces an image of the same size.
    void UpdateGLTexture(uint32_t target) const;

    // The cache of the process, for any thread. Keys ignore case. Tables that no LUT uses go, the oldest first, while
    // all together exceed the limit.

    /// 0 at the start: nothing is cached.
    static void SetCacheLimit(uint64_t bytes);
    static void TrimCache();
    /// Every table that no LUT uses goes.
    static void FlushCache();
    /// Does nothing when the key is taken, the table is cached already, or the tables in use leave no room for it.
    void AddToCache(const CGxString& key, const CGxTime* time = nullptr);
    /// False, and no change, for an unknown key and for a `time` other than the one that it was added with.
    bool bShareFromCache(const CGxString& key, const CGxTime* time = nullptr);
    /// Empty unless the LUT uses a table of the cache.
    const CGxString& sGetCacheKey() const { return mCacheKey; }

private:
    friend class CGxLUTCache;

    struct SDomain {
        Float4 minimum{};
        Float4 maximum{1, 1, 1, 1};
        Float4 textureScale{};
        Float4 textureOffset{};
        Float4 indexScale{};
    };

    static std::shared_ptr<float[]> poAllocate(size_t entries);
    static bool bIsAllowedSize(uint32_t size, bool is3D) { return size <= (is3D ? kMax3DSize : kMax1DSize); }
    void ShareContents(const CGx3DLUT& source);
    void CopyHash(const CGx3DLUT& source);
    void ReplaceTable(std::shared_ptr<float[]> table);
    void LeaveCache();

    bool mIs3D = false;
    uint32_t mSize = 0;
    std::shared_ptr<float[]> mTable;
    std::shared_ptr<const CGx3DLUT> mShaper;
    SDomain mDomain;
    mutable std::optional<std::array<uint8_t, kHashSize>> mHash;
    CGxTime mTime;
    SGxFileStamp mFileStamp;
    CGxString mFilePath;
    CGxString mCacheKey;
    CGxString mName;
};

} // namespace Tinctora
