/*
 * Keeps one table for all the LUTs that ask for the same key or the same load of a file. Each
 * sharing goes through Use, which counts the LUT in, and ends in Leave, which counts it out; only
 * entries without uses can be trimmed. Methods call each other with the lock held, AddLoaded
 * calling Add and Use reaching Leave, so the mutex must let its owner lock it again.
 */
#include "grading/GxLUTCache.h"

namespace Tinctora {

CGxLUTCache& CGxLUTCache::Get() {
    static CGxLUTCache* const cache = new CGxLUTCache;
    return *cache;
}

void CGxLUTCache::Add(CGx3DLUT& lut, const CGxString& key, const CGxTime* time) try {
    if (key.bIsEmpty() || !lut.mTable || !lut.mCacheKey.bIsEmpty()) return;
    const CGxScopedLock lock(mMutex);
    // Tables in use cannot be trimmed away, so one that does not fit beside them is not taken.
    if (mIndex.poFind(key) || mBytesInUse + nBytesOf(lut) > mLimit) return;

    // Splicing moves the list node itself, so the index's pointer and `place` stay valid.
    std::list<SEntry> added(1);
    SEntry& entry = added.front();
    entry.key = key;
    entry.lut.CopyFrom(lut);
    if (time) entry.lut.mTime = *time;
    entry.place = added.begin();
    mIndex.bSet(key, &entry);
    mEntries.splice(mEntries.begin(), added);
    mTotalBytes += nBytesOf(lut);
    Use(entry, lut);
    TrimTo(mLimit);
} catch (const std::bad_alloc&) {
    // The table stays the LUT's own.
}

// A LUT that takes its own entry anew goes from 1 use to 2 and back to 1, and never reaches the 0
// at which the entry could be trimmed.
void CGxLUTCache::Use(SEntry& entry, CGx3DLUT& lut) {
    CGxString key = entry.key;
    // The new use comes first: leaving the old entry trims the cache.
    if (entry.uses++ == 0) mBytesInUse += nBytesOf(entry.lut);
    mEntries.splice(mEntries.begin(), mEntries, entry.place);
    lut.LeaveCache();
    lut.mCacheKey = std::move(key);
    lut.ShareContents(entry.lut);
}

bool CGxLUTCache::bShare(CGx3DLUT& lut, const CGxString& key, const CGxTime* time) {
    const CGxScopedLock lock(mMutex);
    SEntry* const entry = mIndex.poFind(key);
    if (!entry || (time && *time != entry->lut.mTime)) return false;
    Use(*entry, lut);
    return true;
}

void CGxLUTCache::Leave(CGx3DLUT& lut) {
    const CGxScopedLock lock(mMutex);
    SEntry& entry = *mIndex.poFind(lut.mCacheKey);
    lut.mCacheKey.Clear();
    if (--entry.uses > 0) return;
    mBytesInUse -= nBytesOf(entry.lut);
    TrimTo(mLimit);
}

void CGxLUTCache::AddLoaded(CGx3DLUT& lut, const SGxLUTLoad& load) {
    const CGxString key = lut.sGetHashText();
    const CGxScopedLock lock(mMutex);
    Add(lut, key, &lut.mTime);
    // A cube of size 4 and a row of 64 both have 64 entries, but their sizes differ.
    SEntry* const entry = mIndex.poFind(key);
    // The digest does not tell a cube from a row of the same entries.
    if (!entry || entry->lut.mSize != lut.mSize) return;
    if (const CGxString path = lut.mFilePath; lut.mCacheKey.bIsEmpty()) {
        Use(*entry, lut);
        lut.mFilePath = path;
    }
    std::erase_if(entry->origins, [&](const SOrigin& origin) {
        return origin.load == load || (origin.load.path == load.path && origin.load.stamp != load.stamp);
    });
    entry->origins.push_back({load, lut.mName});
}

bool CGxLUTCache::bShareLoaded(CGx3DLUT& lut, const SGxLUTLoad& load) {
    const CGxScopedLock lock(mMutex);
    for (SEntry& entry : mEntries) {
        for (const SOrigin& origin : entry.origins) {
            if (origin.load != load) continue;
            // This reorders the list that is being walked, so the loop must end here.
            Use(entry, lut);
            lut.mName = origin.name;
            return true;
        }
    }
    return false;
}

// Walks from the least recently used entry forward. With a limit of 100 and entries of 60 (in
// use), 50 and 40, newest first, both unused ones go and 60 remain.
void CGxLUTCache::TrimTo(uint64_t limit) {
    for (auto entry = mEntries.end(); mTotalBytes > limit && mTotalBytes > mBytesInUse;) {
        if ((--entry)->uses > 0) continue;
        mTotalBytes -= nBytesOf(entry->lut);
        mIndex.bSet(entry->key, nullptr);
        entry = mEntries.erase(entry);
    }
}

// The limit starts at 0, so Add takes nothing before this is called.
void CGxLUTCache::SetLimit(uint64_t bytes) {
    const CGxScopedLock lock(mMutex);
    mLimit = bytes;
    TrimTo(mLimit);
}

void CGxLUTCache::Trim() {
    const CGxScopedLock lock(mMutex);
    TrimTo(mLimit);
}

void CGxLUTCache::Flush() {
    const CGxScopedLock lock(mMutex);
    TrimTo(0);
}

void CGx3DLUT::SetCacheLimit(uint64_t bytes) { CGxLUTCache::Get().SetLimit(bytes); }
void CGx3DLUT::TrimCache() { CGxLUTCache::Get().Trim(); }
void CGx3DLUT::FlushCache() { CGxLUTCache::Get().Flush(); }
void CGx3DLUT::AddToCache(const CGxString& key, const CGxTime* time) { CGxLUTCache::Get().Add(*this, key, time); }

bool CGx3DLUT::bShareFromCache(const CGxString& key, const CGxTime* time) {
    return CGxLUTCache::Get().bShare(*this, key, time);
}

void CGx3DLUT::LeaveCache() {
    if (!mCacheKey.bIsEmpty()) CGxLUTCache::Get().Leave(*this);
}

} // namespace Tinctora
