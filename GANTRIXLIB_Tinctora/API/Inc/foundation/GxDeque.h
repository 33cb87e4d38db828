#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

/** Pointers at indexes, in a window that widens in both directions to hold every index that was ever set.
 *
 *  It does not own its elements. `for (T* element : deque)` walks the window upwards, with null where nothing was
 *  set. An empty deque holds no memory. Setting throws std::bad_alloc when memory runs out. Not for concurrent use. */
template <class T>
class CGxDeque {
public:
    CGxDeque() = default;
    CGxDeque(CGxDeque&&) noexcept = default;
    virtual ~CGxDeque() = default;

    /// The width of the window: highest less lowest index, plus one. 0 while nothing was set.
    uint32_t nGetCount() const { return uint32_t(mSlots.size()); }
    bool bIsEmpty() const { return mSlots.empty(); }

    /// The ends of the window. They mean nothing while it is empty.
    uint32_t nGetLowestIndex() const { return mLowest; }
    uint32_t nGetHighestIndex() const { return mLowest + nGetCount() - 1; }

    /// Null outside the window.
    T* poGetAt(uint32_t index) const {
        return index >= mLowest && index - mLowest < mSlots.size() ? mSlots[index - mLowest] : nullptr;
    }

    auto begin() const { return mSlots.begin(); }
    auto end() const { return mSlots.end(); }

    /// An element that was at `index` before is not deleted.
    void SetAt(uint32_t index, T* element) {
        if (mSlots.empty()) mLowest = index;
        if (index < mLowest) {
            mSlots.insert(mSlots.begin(), mLowest - index, nullptr);
            mLowest = index;
        }
        const size_t slot = index - mLowest;
        if (slot >= mSlots.size()) mSlots.resize(slot + 1);
        mSlots[slot] = element;
    }

    /// Sets the index above the highest, or 0 in an empty deque.
    void Append(T* element) { SetAt(mSlots.empty() ? 0 : nGetHighestIndex() + 1, element); }

    /// Empties the deque and leaves the elements alone.
    void RemoveAll() { mSlots.clear(); }

    /// Empties the deque and deletes the elements.
    void DeleteAll() {
        for (T* element : std::exchange(mSlots, {})) delete element;
    }

private:
    std::vector<T*> mSlots;
    uint32_t mLowest = 0;
};
