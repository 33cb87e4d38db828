#pragma once

#include "foundation/GxAscii.h"
#include "foundation/GxCRC32CheckSum.h"
#include "foundation/GxSortedSearch.h"
#include "foundation/GxString.h"

#include <cstdint>
#include <memory>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

class CGxValue;

/** Pointers under names. With `K` 0 the case of a key is ignored, with 1 it counts. `CGxIndex<void, 1>` holds plain
 *  64-bit values in place of pointers. The index owns its keys, but not its elements.
 *
 *  Positions, and `for (const auto& entry : index)`, follow the hashes of the keys; equal hashes stay in the order in
 *  which they came. That order shows in stored files. A look-up allocates nothing, and an empty index holds no memory.
 *  `bSet` throws std::bad_alloc, and changes nothing, when memory runs out. Not for concurrent use. */
template <class T, int K>
class CGxIndex {
public:
    using Element = std::conditional_t<std::is_void_v<T> && K == 1, uint64_t, T*>;
    using ESearchMode = EGxSearchMode;

    struct SEntry {
        std::unique_ptr<const CGxString> psKey; ///< as it was first spelled; keeps its address
        Element poElement;
        uint32_t nHash;
    };

    CGxIndex() = default;
    CGxIndex(CGxIndex&&) noexcept = default;
    virtual ~CGxIndex() = default;

    void Swap(CGxIndex& other) noexcept { mEntries.swap(other.mEntries); }

    static uint32_t nHashKey(std::string_view key) { return K == 0 ? nGxHashName(key) : nGxHashBytes(key); }

    /// The position that `mode` asks for, or -1.
    static int nSearchHash(uint32_t hash, const SEntry* entries, uint32_t count, ESearchMode mode) {
        return nGxSearchSorted(hash, entries, count, mode, &SEntry::nHash);
    }

    uint32_t nGetCount() const { return uint32_t(mEntries.size()); }
    bool bIsEmpty() const { return mEntries.empty(); }

    /// `position` must lie below the count.
    const CGxString& sGetKey(uint32_t position) const { return *mEntries.at(position).psKey; }
    Element poGetAt(uint32_t position) const { return mEntries.at(position).poElement; }
    uint32_t nGetHash(uint32_t position) const { return mEntries.at(position).nHash; }

    const SEntry* begin() const { return mEntries.data(); }
    const SEntry* end() const { return begin() + mEntries.size(); }

    /// Null when `key` is absent.
    Element poFind(std::string_view key) const {
        const SPlace place = Locate(key, nHashKey(key));
        return place.bFound ? mEntries[place.nPosition].poElement : Element{};
    }

    /// Stores `element`, or with null removes the key. An element that was there is not deleted. Always true.
    bool bSet(std::string_view key, Element element) {
        const uint32_t hash = nHashKey(key);
        const SPlace place = Locate(key, hash);
        const auto entry = mEntries.begin() + place.nPosition;
        if (!place.bFound) {
            if (element) mEntries.insert(entry, SEntry{std::make_unique<const CGxString>(key), element, hash});
        } else if (element) {
            entry->poElement = element;
        } else {
            mEntries.erase(entry);
        }
        return true;
    }

    /// Removes the entry at `position` and hands its element to the caller.
    Element poRemoveAt(uint32_t position) {
        const Element element = poGetAt(position);
        mEntries.erase(mEntries.begin() + position);
        return element;
    }

    /// Empties the index and leaves the elements alone. Only an index of `CGxValue`s deletes them too.
    void DeleteAll() {
        if constexpr (std::is_same_v<T, CGxValue>)
            DeleteWithElements();
        else
            mEntries.clear();
    }

protected:
    void DeleteWithElements() {
        for (const SEntry& entry : std::exchange(mEntries, {})) delete entry.poElement;
    }

private:
    /// Where a key is, or where it would go.
    struct SPlace {
        uint32_t nPosition;
        bool bFound;
    };

    static bool bIsSameKey(std::string_view a, std::string_view b) { return K == 0 ? bGxEqualNoCase(a, b) : a == b; }

    SPlace Locate(std::string_view key, uint32_t hash) const {
        uint32_t position = nGxLowerBound(hash, begin(), nGetCount(), &SEntry::nHash);
        for (; position < nGetCount() && mEntries[position].nHash == hash; ++position)
            if (bIsSameKey(*mEntries[position].psKey, key)) return {position, true};
        return {position, false};
    }

    std::vector<SEntry> mEntries;
};

/// An index that deletes the elements that are in it when it is emptied or destroyed.
template <class T, int K>
class CGxDeletingIndex : public CGxIndex<T, K> {
public:
    CGxDeletingIndex() = default;
    CGxDeletingIndex(CGxDeletingIndex&&) noexcept = default;
    ~CGxDeletingIndex() override { DeleteAll(); }

    void DeleteAll() { this->DeleteWithElements(); }
};
