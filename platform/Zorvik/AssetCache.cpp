/*
 * Keeps assets in a list ordered by last use, with a map from identity to list position; one mutex
 * guards both and the byte count.
 */
#include "Zorvik/AssetCache.h"

#include <algorithm>

namespace ZV {
namespace {

uint64_t GetCost(uint64_t size) { return std::max<uint64_t>(size, 4096); }

} // namespace

std::shared_ptr<void> AssetCache::Find(const Guid& identity, uint64_t& size, AssetType) {
    const std::lock_guard lock(mMutex);
    const auto found = mByIdentity.find(identity);
    size = 0;
    if (found == mByIdentity.end()) return {};
    // Splicing moves the node itself, so the iterator stored in the map stays valid.
    mAssets.splice(mAssets.begin(), mAssets, found->second);
    size = found->second->size;
    return found->second->memory;
}

void AssetCache::Insert(const Guid& identity, std::shared_ptr<void> asset, uint64_t size, const Guid&) {
    // Declared before the lock and so destroyed after it: releasing memory does not hold up other
    // threads.
    Assets forgotten; // freed after the lock
    const std::lock_guard lock(mMutex);
    if (const auto old = mByIdentity.find(identity); old != mByIdentity.end()) Forget(old->second, forgotten);
    // An asset too large by itself is not kept, though its predecessor is already gone. This also
    // lets the loop below stop before it reaches the new front entry.
    if (GetCost(size) > mByteLimit) return;
    mAssets.push_front({identity, std::move(asset), size});
    mByIdentity[identity] = mAssets.begin();
    mByteCount += GetCost(size);
    while (mByteCount > mByteLimit) Forget(std::prev(mAssets.end()), forgotten);
}

void AssetCache::Clear() {
    Assets forgotten;
    const std::lock_guard lock(mMutex);
    while (!mAssets.empty()) Forget(mAssets.begin(), forgotten);
}

uint64_t AssetCache::GetByteCount() const {
    const std::lock_guard lock(mMutex);
    return mByteCount;
}

void AssetCache::Forget(Assets::iterator asset, Assets& forgotten) {
    mByteCount -= GetCost(asset->size);
    mByIdentity.erase(asset->identity);
    forgotten.splice(forgotten.end(), mAssets, asset);
}

} // namespace ZV
