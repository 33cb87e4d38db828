/*
 * Holds a colour table, a row or a cube of RGBA float entries, and looks colours up in it. Copies
 * share the table until one asks to write, which gives that one its own. Changes to table, domain
 * or shaper drop the digest, and pGetHash works it out again when asked. SetDomain derives the
 * factors for the look-up on the CPU and for texture coordinates, and because these depend on the
 * size, it has to run again whenever the size changes.
 */
#include "grading/Gx3DLUT.h"

#include "foundation/GxMD5CheckSum.h"
#include "services/GxAlignedAlloc.h"

#include <emmintrin.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <mutex>

namespace Tinctora {

namespace {

/// Documents share LUTs, and whoever first asks for a digest works it out.
constinit std::mutex gHashMutex;

constexpr float kNarrowestDomain = 0.0001f;
constexpr float kScaleOfNarrowestDomain = 10000;

// Ranges up to 0.0001 count as 0.0001, which avoids a division by zero: an amount of 1 over a
// range of 0 gives 10000, over a range of 0.5 it gives 2.
float fPerUnit(float amount, float range) {
    return std::abs(range) > kNarrowestDomain ? amount / range : amount * kScaleOfNarrowestDomain;
}

__m128 Mix(__m128 a, __m128 b, __m128 fraction) { return a + (b - a) * fraction; }

template <int kLane>
__m128 Spread(__m128 values) {
    return _mm_shuffle_ps(values, values, _MM_SHUFFLE(kLane, kLane, kLane, kLane));
}

// Red runs fastest, then green, then blue. For a size of 33 a row is 132 floats and a plane 4356.
// Each index must be at most size - 2, as the neighbour above it is read too, and the loads need a
// table aligned to 16 bytes.
__m128 LookUpInCube(const float* table, size_t size, __v4su index, __m128 fraction) {
    const size_t row = 4 * size, plane = row * size;
    const float* const corner = table + index[2] * plane + index[1] * row + 4 * index[0];
    const auto alongRed = [&](const float* entry) {
        return Mix(_mm_load_ps(entry), _mm_load_ps(entry + 4), Spread<0>(fraction));
    };
    const auto alongGreen = [&](const float* entry) {
        return Mix(alongRed(entry), alongRed(entry + row), Spread<1>(fraction));
    };
    return Mix(alongGreen(corner), alongGreen(corner + plane), Spread<2>(fraction));
}

// Every channel has its own index and takes its own component there: with indices 5, 7 and 9, red
// comes from entry 5, green from entry 7 and blue from entry 9. The fourth lane is a filler that
// Evaluate replaces by the input's alpha.
__m128 LookUpInRow(const float* table, __v4su index, __m128 fraction) {
    const auto gather = [&](const float* entries) {
        return _mm_setr_ps(entries[4 * index[0]], entries[4 * index[1] + 1], entries[4 * index[2] + 2], 0);
    };
    return Mix(gather(table), gather(table + 4), fraction);
}

/// In the samplers' arithmetic, with and without fused steps. What rounding leaves short of white may be truncated
/// later.
bool bReachesLastTexel(float value, float scale, float offset, float size) {
    const float plain = std::min(value * scale + offset, 1.0f), fused = std::min(std::fma(value, scale, offset), 1.0f);
    return plain * size - 0.5f >= size - 1 && std::fma(fused, size, -0.5f) >= size - 1;
}

} // namespace

// A copy of a cached LUT becomes a further user of the cache entry; any other copy gets a table
// and shaper of its own. When memory runs out the copy ends up empty, without an exception.
CGx3DLUT::CGx3DLUT(const CGx3DLUT& source) {
    if (!source.mCacheKey.bIsEmpty()) {
        bShareFromCache(source.mCacheKey);
        // The source may have changed its path, domain or shaper since it took the table.
        ShareContents(source);
        return;
    }
    try {
        ShareContents(source);
        // The table is shared at this point, so asking to write to it makes the private copy. That
        // drops the digest, which CopyHash brings back because the contents are equal.
        if (mTable && !pfGetWritableTable()) throw std::bad_alloc();
        if (mShaper) mShaper = std::make_shared<const CGx3DLUT>(*mShaper);
        // Copying the shaper does not throw when memory runs out but leaves it empty, so a
        // differing size is the sign of failure.
        if (mShaper && mShaper->mSize != source.mShaper->mSize) throw std::bad_alloc();
        CopyHash(source);
    } catch (const std::bad_alloc&) {
        Clear();
        mShaper.reset();
    }
}

CGx3DLUT::~CGx3DLUT() { LeaveCache(); }

// Unlike the copy constructor, this shares the table without entering the cache as a user.
void CGx3DLUT::CopyFrom(const CGx3DLUT& source) {
    if (&source == this) return;
    LeaveCache();
    ShareContents(source);
}

void CGx3DLUT::ShareContents(const CGx3DLUT& source) {
    mIs3D = source.mIs3D;
    mSize = source.mSize;
    mTable = source.mTable;
    mDomain = source.mDomain;
    CopyHash(source);
    mFilePath = source.mFilePath;
    mShaper = source.mShaper; // last: the source may be our shaper
}

// Shaper and domain stay as they are; a caller that wants them gone has to reset them as well.
void CGx3DLUT::Clear() {
    ReplaceTable(nullptr);
    mIs3D = false;
    mSize = 0;
    mFilePath.Clear();
}

void CGx3DLUT::ReplaceTable(std::shared_ptr<float[]> table) {
    LeaveCache();
    mTable = std::move(table);
    mHash.reset();
}

std::shared_ptr<float[]> CGx3DLUT::poAllocate(size_t entries) try {
    CGxAlignedPtr<float[]> table(static_cast<float*>(GxAlignedAlloc(entries * kEntryBytes)));
    return table;
} catch (const std::bad_alloc&) {
    return nullptr;
}

// Asking for the present size and shape keeps everything, the domain included. Otherwise the path
// and the old table are lost, even when the allocation then fails.
bool CGx3DLUT::bSetSize(uint32_t size, bool is3D) {
    if (!bIsAllowedSize(size, is3D)) return false;
    if (size == mSize && is3D == mIs3D) return true;
    Clear();
    mSize = size;
    mIs3D = is3D;
    if (size > 0 && !(mTable = poAllocate(nGetEntryCount()))) {
        Clear();
        return false;
    }
    SetDomain(0, 1);
    return true;
}

// Finish writing before asking for the digest: one worked out between this call and the last write
// would be kept and no longer fit. Null means that there is no table or no memory for a copy.
float* CGx3DLUT::pfGetWritableTable() {
    if (mTable.use_count() > 1) {
        std::shared_ptr<float[]> own = poAllocate(nGetEntryCount());
        if (!own) return nullptr;
        std::memcpy(own.get(), mTable.get(), nGetEntryCount() * kEntryBytes);
        ReplaceTable(std::move(own));
    }
    mHash.reset();
    return mTable.get();
}

// Runs from the last entry to the first so that source and destination may start at the same
// address. Entry 2 is read from bytes 24 to 35 and written to bytes 32 to 47, while entries 0 and
// 1 still lie untouched in bytes 0 to 23.
void CGx3DLUT::ExpandRGBToRGBA(float* destination, const void* source, size_t count, float alpha) {
    constexpr size_t kTripleBytes = 3 * sizeof(float);
    while (count-- > 0) {
        Float4 entry = {0, 0, 0, alpha};
        std::memcpy(entry.data(), static_cast<const char*>(source) + count * kTripleBytes, kTripleBytes);
        std::memcpy(destination + 4 * count, entry.data(), kEntryBytes);
    }
}

void CGx3DLUT::SetShaper(const CGx3DLUT* shaper) {
    // A shaper never counts as a user in the cache, whose entries hold shapers in their turn.
    const auto shared = shaper ? std::make_shared<CGx3DLUT>() : nullptr;
    if (shaper) shared->CopyFrom(*shaper);
    mShaper = shared;
    mHash.reset();
}

void CGx3DLUT::SetDomain(const Float4& minimum, const Float4& maximum) {
    SDomain domain{minimum, maximum};
    const float size = float(std::max(mSize, 1u));
    for (size_t c = 0; c < minimum.size(); ++c) {
        const float range = maximum[c] - minimum[c];
        if (c < 3) domain.indexScale[c] = fPerUnit(size - 1, range);
        // Maps the domain to texel centres. For a size of 32 and a domain from 0 to 1 the scale is
        // 31/32 and the offset 1/64, so 0 lands on 1/64 and 1 on 63/64, the centres of the first
        // and last texel.
        domain.textureScale[c] = fPerUnit(1 - 1 / size, range);
        domain.textureOffset[c] = 0.5f / size - domain.textureScale[c] * minimum[c];
        const auto reachesLast = [&] {
            return bReachesLastTexel(maximum[c], domain.textureScale[c], domain.textureOffset[c], size);
        };
        // Rounding can leave the maximum just below the last centre; at most two tiny steps of the
        // offset make up for it.
        for (int step = 0; step < 2 && !reachesLast(); ++step) domain.textureOffset[c] += 0x1p-25f;
    }
    mDomain = domain;
    mHash.reset();
}

void CGx3DLUT::SetDomain(float minimum, float maximum) {
    SetDomain({minimum, minimum, minimum, minimum}, {maximum, maximum, maximum, maximum});
}

void CGx3DLUT::CopyHash(const CGx3DLUT& source) {
    const std::scoped_lock lock(gHashMutex);
    mHash = source.mHash;
}

const uint8_t* CGx3DLUT::pGetHash() const {
    if (!mTable) return nullptr;
    if (const std::scoped_lock lock(gHashMutex); mHash) return mHash->data();
    // The sums run outside the lock, so two threads may both do the work. The first result is
    // kept, and the pointer returned stays valid until the digest is dropped.
    CGxMD5CheckSum sum;
    sum.Update(mTable.get(), unsigned(nGetEntryCount() * kEntryBytes));
    sum.Update(mDomain.minimum.data(), sizeof(Float4));
    sum.Update(mDomain.maximum.data(), sizeof(Float4));
    if (mShaper && mShaper->mTable)
        sum.Update(mShaper->mTable.get(), unsigned(mShaper->nGetEntryCount() * kEntryBytes));
    const std::scoped_lock lock(gHashMutex);
    if (!mHash) std::memcpy(mHash.emplace().data(), sum.pGetData(), kHashSize);
    return mHash->data();
}

CGxString CGx3DLUT::sGetHashText() const {
    CGxString text;
    if (const uint8_t* hash = pGetHash()) text.SetBinary(hash, kHashSize, /*bHex=*/true);
    return text;
}

// Points are four floats each, and alpha passes through. The shaper is not applied here.
void CGx3DLUT::Evaluate(float* points, size_t count) const {
    const float* const table = mTable.get();
    const size_t size = mSize;
    // A single entry gives one colour for all points; without a table the points stay as they are.
    if (size < 2) {
        for (size_t i = 0; table && i < count; ++i) std::copy_n(table, 3, points + 4 * i);
        return;
    }
    const __m128 minimum = _mm_loadu_ps(mDomain.minimum.data()), scale = _mm_loadu_ps(mDomain.indexScale.data());
    const __m128 last = _mm_set1_ps(float(int(size) - 1)), lastButOne = last - _mm_set1_ps(1);
    const auto forEachPoint = [&](auto lookUp) {
        for (float* point = points; point < points + 4 * count; point += 4) {
            const __m128 input = _mm_loadu_ps(point), place = (input - minimum) * scale;
            // The index stops one short of the last entry so that a neighbour exists. For a size
            // of 33, a place of 32 gives index 31 and fraction 1, which is exactly the last entry.
            const __m128i index = _mm_cvttps_epi32(_mm_min_ps(_mm_max_ps(place, _mm_setzero_ps()), lastButOne));
            // Between -1 and 0 the fraction is negative: the first interval goes on. Not-a-number becomes 0 in both.
            const __m128 inside = _mm_min_ps(_mm_and_ps(place, _mm_cmpgt_ps(place, _mm_set1_ps(-1))), last);
            const __m128 color = lookUp(__v4su(index), inside - _mm_cvtepi32_ps(index));
            // Pairs the looked-up blue with the alpha of the input; the next shuffle puts red and
            // green in front.
            const __m128 blueAndAlpha = _mm_shuffle_ps(color, input, _MM_SHUFFLE(3, 3, 2, 2));
            _mm_storeu_ps(point, _mm_shuffle_ps(color, blueAndAlpha, _MM_SHUFFLE(2, 0, 1, 0)));
        }
    };
    if (mIs3D)
        forEachPoint([&](__v4su index, __m128 fraction) { return LookUpInCube(table, size, index, fraction); });
    else
        forEachPoint([&](__v4su index, __m128 fraction) { return LookUpInRow(table, index, fraction); });
}

} // namespace Tinctora
