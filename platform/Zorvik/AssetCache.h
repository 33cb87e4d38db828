#pragma once

#include "zelcore/Guid.h"

#include <list>
#include <memory>
#include <mutex>
#include <unordered_map>

namespace ZV {

enum AssetType : uint32_t { kAssetPixels = 1, kAssetLookupTable = 2, kAssetParameters = 3 };

/** What was brought to a device, by the identity of its content, so that it need not be brought again.
 *
 *  Over its limit the cache forgets what was unused longest; whoever still holds such an asset keeps it. */
class AssetCache {
public:
    using Guid = zelcore::utility::Guid;

    explicit AssetCache(uint64_t byteLimit) : mByteLimit(byteLimit) {}

    /// Empty, with `size` 0, when absent. Identities of all types differ, so the type does not take part.
    std::shared_ptr<void> Find(const Guid& identity, uint64_t& size, AssetType type);
    /// Replaces an asset of the same identity. `group` has no meaning here.
    void Insert(const Guid& identity, std::shared_ptr<void> asset, uint64_t size, const Guid& group);
    void Clear();

    /// What counts against the limit. A small asset counts as a page, which is the least that a driver gives it.
    uint64_t GetByteCount() const;

private:
    struct Asset {
        Guid identity;
        std::shared_ptr<void> memory;
        uint64_t size;
    };
    using Assets = std::list<Asset>;

    void Forget(Assets::iterator asset, Assets& forgotten);

    const uint64_t mByteLimit;
    mutable std::mutex mMutex;
    Assets mAssets; ///< the one last used first
    std::unordered_map<Guid, Assets::iterator> mByIdentity;
    uint64_t mByteCount = 0;
};

} // namespace ZV
