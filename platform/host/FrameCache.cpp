/*
 * Turns the arguments of each public add or look-up into a GroupKey and hands it to one Store,
 * which reaches its entries in two ways: through a list in order of use, and through a hash map
 * from key to list positions. A look-up goes to the key's group, picks by size, format and colour
 * there, and moves the hit to the front of the list. Adding first drops the entry it replaces,
 * then evicts from the back until the bytes fit. One mutex guards list, map and byte count
 * together, and a condition variable wakes those who wait for a frame.
 */
#include "host/FrameCache.h"

#include "Quorbit/Quorbit.h"
#include "zelcore/Debug.h"

#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <list>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

namespace host {
namespace {

// Part of the key, so that a raw frame can't share a group with a picture of stream 0 that has no
// settings.
enum class Kind : uint8_t { Picture, RawFrame, Text };

/** What all candidates of one look-up have in common. */
struct GroupKey {
    Kind kind = Kind::Picture;
    uint32_t importerId = 0;
    int32_t stream = 0;
    uint32_t frame = 0;
    std::string text; // settings of a picture, or the key of a block

    bool operator==(const GroupKey&) const = default;
};

// Covers the same fields as the comparison, so equal keys hash alike. A new field in GroupKey
// needs a place here too, or its values all crowd into the same buckets.
struct HashGroupKey {
    size_t operator()(const GroupKey& key) const {
        size_t hash = std::hash<std::string_view>()(key.text);
        for (const uint32_t part :
             {static_cast<uint32_t>(key.kind), key.importerId, static_cast<uint32_t>(key.stream), key.frame}) {
            hash = (hash ^ part) * 0x9E3779B97F4A7C15 + (hash >> 29);
        }
        return hash;
    }
};

// Leaves the colour out on purpose: it can match loosely, which a hash can't express, so the
// entries of a group are compared by colour one by one.
GroupKey MakeGroupKey(const FrameKey& key) {
    return {Kind::Picture, key.importerId, key.stream, key.frame,
            std::string(reinterpret_cast<const char*>(key.settings.data()), key.settings.size())};
}

// The result may refer into `color`, so it must not outlive the argument.
const VmSDKGuid& GetColorSpace(const FrameColor& color) {
    return color.id == VmSDKGuid() ? QB::kRec709SDKColorSpaceID : color.id;
}

// The loose test, for look-ups. An entry with code 5 is found by a request for kAnyCode, provided
// that the colour spaces agree.
bool MayBeSameColor(const std::optional<FrameColor>& a, const std::optional<FrameColor>& b) {
    if (!a || !b) return true;
    const bool sameCode = a->code == FrameColor::kAnyCode || b->code == FrameColor::kAnyCode || a->code == b->code;
    return sameCode && GetColorSpace(*a) == GetColorSpace(*b);
}

// The strict test, for replacing. Here kAnyCode equals only itself, so adding a picture with
// kAnyCode leaves one with code 5 in place.
bool IsSameColor(const std::optional<FrameColor>& a, const std::optional<FrameColor>& b) {
    return a.has_value() == b.has_value() && (!a || (a->code == b->code && GetColorSpace(*a) == GetColorSpace(*b)));
}

// With 16 GiB of memory this gives 4 GiB; with 2 GiB, a quarter would be 512 MiB, so the floor of
// 1 GiB holds.
uint64_t GetDefaultLimit() {
    constexpr uint64_t kLeast = uint64_t(1) << 30;
    const uint64_t memory =
        static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    return std::max(kLeast, memory / 4);
}

} // namespace

uint64_t FrameCache::GetLimit() {
    static const uint64_t defaultLimit = GetDefaultLimit();
    // Read at each call, so a change counts from the next Add on. 512 gives 536870912 bytes; 0
    // leaves room for the newest entry only.
    const int32_t megabytes = zelcore::debug::DebugDatabase::Instance().GetInteger("host.FrameCacheMegabytes", -1);
    return megabytes < 0 ? defaultLimit : static_cast<uint64_t>(megabytes) << 20;
}

class FrameCache::Store {
public:
    void Add(GroupKey key, const std::optional<FrameColor>& color, QPixHandle handle) {
        if (!handle) return;
        Entries added, leaving; // what leaves is disposed of without the lock
        added.push_back({std::move(key), color, QPixReference(RetainQPix(handle))});
        {
            std::lock_guard lock(mMutex);
            // Must come before the new entry enters its group, or the entry would find and remove
            // itself.
            RemoveSame(added.front(), leaving);
            // Splicing moves the node without allocating or copying, and leaves `added` empty;
            // from here on the entry is the front of mByUse.
            mByUse.splice(mByUse.begin(), added);
            mGroups[mByUse.front().key].push_back(mByUse.begin());
            mBytes += mByUse.front().GetBytes();
            // The newest entry stays even when it is larger than the limit: its reader is on the way.
            while (mBytes > GetLimit() && mByUse.size() > 1) Remove(std::prev(mByUse.end()), leaving);
        }
        // Wakes all, as waiters for different frames share this condition and a single wake-up
        // could reach the wrong one.
        mAdded.notify_all();
    }

    QPixHandle Find(const GroupKey& key, const std::optional<FrameColor>& color, const FrameRequest& request) {
        std::lock_guard lock(mMutex);
        return FindLocked(key, color, request);
    }

    QPixHandle Wait(const GroupKey& key, const std::optional<FrameColor>& color, const FrameRequest& request,
                    std::chrono::steady_clock::time_point deadline) {
        std::unique_lock lock(mMutex);
        QPixHandle found = nullptr;
        // The test runs before the first sleep and once more at the deadline, so a frame already
        // there returns at once and a past deadline makes this a plain look-up. It takes a
        // reference only when it succeeds, which ends the wait, so exactly one is handed out.
        mAdded.wait_until(lock, deadline, [&] { return (found = FindLocked(key, color, request)) != nullptr; });
        return found;
    }

    void Forget(const GroupKey& key) {
        // Declared before the lock and so destroyed after it: the handles are let go once the
        // mutex is free.
        Entries leaving;
        std::lock_guard lock(mMutex);
        // Looks the group up again each round, because Remove erases it from the map with its last
        // entry and an old iterator would dangle.
        for (auto group = mGroups.find(key); group != mGroups.end(); group = mGroups.find(key))
            Remove(group->second.back(), leaving);
    }

    void PurgeImporter(uint32_t importerId) {
        Entries leaving;
        std::lock_guard lock(mMutex);
        for (auto entry = mByUse.begin(); entry != mByUse.end();) {
            // Taken before Remove, which moves the entry into `leaving`; stepping on from it
            // afterwards would walk that list instead.
            const auto next = std::next(entry);
            // Blocks under a text key carry importer id 0 as a filler, so they must be left out by
            // kind.
            if (entry->key.kind != Kind::Text && entry->key.importerId == importerId) Remove(entry, leaving);
            entry = next;
        }
    }

private:
    struct Entry {
        GroupKey key;
        std::optional<FrameColor> color;
        QPixReference handle;

        const Picture& GetPicture() const { return host::GetPicture(handle.get()); }
        // Must not change while the entry is cached: it is added to mBytes on entry and read again
        // on removal.
        uint64_t GetBytes() const { return GetPicture().byteSize; }
        bool Satisfies(const FrameRequest& request) const {
            const Picture& picture = GetPicture();
            // Only both zero means any size. A request of 0 x 1080 looks for a picture whose width
            // is 0.
            const bool anySize = request.width == 0 && request.height == 0;
            const bool sameSize = static_cast<uint32_t>(picture.bounds.GetWidth()) == request.width &&
                                  static_cast<uint32_t>(picture.bounds.GetHeight()) == request.height;
            return (anySize || sameSize) && (request.pixelFormat == kInvalidPixelFormat ||
                                             request.pixelFormat == static_cast<VmPixelFormat>(picture.pixelFormat));
        }
        bool IsReplacedBy(const Entry& other) const {
            // Raw frames and text blocks therefore have at most one entry per key.
            if (key.kind != Kind::Picture) return true;
            const Picture &mine = GetPicture(), &others = other.GetPicture();
            return mine.bounds.GetWidth() == others.bounds.GetWidth() &&
                   mine.bounds.GetHeight() == others.bounds.GetHeight() && mine.pixelFormat == others.pixelFormat &&
                   IsSameColor(color, other.color);
        }
    };
    using Entries = std::list<Entry>;
    using Group = std::vector<Entries::iterator>; // oldest first

    // Needs mMutex held. Searches from the newest added; being used changes an entry's place in
    // mByUse, but not in its group.
    QPixHandle FindLocked(const GroupKey& key, const std::optional<FrameColor>& color, const FrameRequest& request) {
        const auto group = mGroups.find(key);
        if (group == mGroups.end()) return nullptr;
        const auto found = std::find_if(group->second.rbegin(), group->second.rend(), [&](Entries::iterator entry) {
            return entry->Satisfies(request) && MayBeSameColor(entry->color, color);
        });
        if (found == group->second.rend()) return nullptr;
        mByUse.splice(mByUse.begin(), mByUse, *found);
        return RetainQPix((*found)->handle.get());
    }

    // One removal is enough: as every Add passes through here, a group never holds two entries
    // that the same new one would replace.
    void RemoveSame(const Entry& entry, Entries& leaving) {
        const auto group = mGroups.find(entry.key);
        if (group == mGroups.end()) return;
        const auto same = std::find_if(group->second.begin(), group->second.end(),
                                       [&](Entries::iterator each) { return each->IsReplacedBy(entry); });
        if (same != group->second.end()) Remove(*same, leaving);
    }

    // Takes the iterator by value, since a reference into the group's vector would change under
    // the erase. The entry itself lives on in `leaving`.
    void Remove(Entries::iterator entry, Entries& leaving) {
        const auto group = mGroups.find(entry->key);
        std::erase(group->second, entry);
        if (group->second.empty()) mGroups.erase(group);
        mBytes -= entry->GetBytes();
        leaving.splice(leaving.end(), mByUse, entry);
    }

    std::mutex mMutex;
    std::condition_variable mAdded;
    Entries mByUse; // used last first
    // Holds list iterators, which stay valid while entries are spliced about. Each entry of mByUse
    // stands in exactly one group, and no group is empty.
    std::unordered_map<GroupKey, Group, HashGroupKey> mGroups;
    uint64_t mBytes = 0;
};

FrameCache& FrameCache::Instance() {
    // Never destroyed: decoder threads add frames until the process ends.
    static FrameCache& instance = *new FrameCache;
    return instance;
}

FrameCache::FrameCache() : mStore(std::make_unique<Store>()) {}
// Defined here, where Store is complete, as the unique_ptr needs that to delete it.
FrameCache::~FrameCache() = default;

void FrameCache::Add(const FrameKey& key, QPixHandle picture) { mStore->Add(MakeGroupKey(key), key.color, picture); }

QPixHandle FrameCache::Find(const FrameKey& key, const FrameRequest& request) {
    return mStore->Find(MakeGroupKey(key), key.color, request);
}

QPixHandle FrameCache::WaitForFrame(const FrameKey& key, const FrameRequest& request,
                                    std::chrono::steady_clock::time_point deadline) {
    return mStore->Wait(MakeGroupKey(key), key.color, request, deadline);
}

void FrameCache::AddRaw(uint32_t importerId, uint32_t frame, QPixHandle bytes) {
    mStore->Add({Kind::RawFrame, importerId, 0, frame, {}}, {}, bytes);
}

QPixHandle FrameCache::FindRaw(uint32_t importerId, uint32_t frame) {
    // The default request takes any size and format, so the key alone decides.
    return mStore->Find({Kind::RawFrame, importerId, 0, frame, {}}, {}, {});
}

void FrameCache::AddByKey(std::string_view key, QPixHandle bytes) {
    mStore->Add({Kind::Text, 0, 0, 0, std::string(key)}, {}, bytes);
}

QPixHandle FrameCache::FindByKey(std::string_view key) {
    return mStore->Find({Kind::Text, 0, 0, 0, std::string(key)}, {}, {});
}

void FrameCache::Forget(const FrameKey& key) {
    mStore->Forget(MakeGroupKey(key));
    // Raw frames are filed under stream 0 without settings, so the stream of `key` must not be
    // used here.
    mStore->Forget({Kind::RawFrame, key.importerId, 0, key.frame, {}});
}

void FrameCache::PurgeImporter(uint32_t importerId) { mStore->PurgeImporter(importerId); }

} // namespace host
