/*
 * Creates cache IDs and takes references and pins on them through the component layer's cache
 * interface.
 */
#include "component_layer/KUBCache.h"

#include "component_layer/Callback.h"
#include "tables/KUBCacheInterface.h"

namespace KUB_T_MT {

using I = KUBCacheInterface;

CacheID CreateCacheID() {
    const CacheID id = Call(I::NewCacheID);
    if (!id) ThrowKUBErrorMessage("couldn't create cacheID");
    return id;
}

CacheIDRef::CacheIDRef(CacheID id) : mID(id) {
    if (id) Call(I::AddRef, id);
}

// The constructor is noexcept, so the guard swallows whatever `AddRef` raises.
CacheIDRef::CacheIDRef(const CacheIDRef& other) noexcept : mID(other.mID) {
    if (mID) GuardNotification([this] { Call(I::AddRef, mID); });
}

PinnedCacheEntry::PinnedCacheEntry(CacheID id, Word value, Hold hold) : id(id), value(value) {
    if (!id || hold == Hold::kNothing) return;
    Call(I::AddRef, id);
    // `kOut` only fills the place of the method's output; the value is dropped.
    if (hold == Hold::kReferenceAndPin) Call(I::MarkNoPurge, id, kOut, 1);
}

} // namespace KUB_T_MT
