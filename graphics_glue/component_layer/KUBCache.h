#pragma once

#include "component_layer/References.h"

namespace KUB_T_MT {

/// A new ID of the component layer's cache. Raises "couldn't create cacheID".
CacheID CreateCacheID();

/// Holds an ID for good: the client takes references to IDs and never drops one.
class CacheIDRef {
public:
    /// A new ID.
    CacheIDRef() : mID(CreateCacheID()) {}
    explicit CacheIDRef(CacheID id);
    /// Without the cache interface it holds the ID without a reference.
    CacheIDRef(const CacheIDRef& other) noexcept;
    CacheIDRef& operator=(const CacheIDRef&) = delete;

    CacheID GetHandle() const { return mID; }

private:
    const CacheID mID;
};

/// An entry of the cache that is not purged.
class PinnedCacheEntry {
public:
    /// What is asked of the cache for an ID that is not null.
    enum class Hold { kNothing, kReference, kReferenceAndPin };

    PinnedCacheEntry(CacheID id, Word value, Hold hold = Hold::kReferenceAndPin);
    PinnedCacheEntry(const PinnedCacheEntry& other, Hold hold = Hold::kReferenceAndPin)
        : PinnedCacheEntry(other.id, other.value, hold) {}
    PinnedCacheEntry& operator=(const PinnedCacheEntry&) = delete;

    const CacheID id;
    const Word value;
};

} // namespace KUB_T_MT
