#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

/** A growing array of pointers. It does not own its elements; `for (T* element : array)` walks them in order.
 *
 *  An empty array holds no memory. Adding throws std::bad_alloc when memory runs out. Not for concurrent use. */
template <class T>
class CGxCompactArray {
public:
    CGxCompactArray() = default;
    CGxCompactArray(CGxCompactArray&&) noexcept = default;
    virtual ~CGxCompactArray() = default;

    void Swap(CGxCompactArray& other) noexcept { mElements.swap(other.mElements); }

    uint32_t nGetCount() const { return uint32_t(mElements.size()); }
    bool bIsEmpty() const { return mElements.empty(); }
    /// How many elements it can hold before adding needs memory.
    uint32_t nGetCapacity() const { return uint32_t(mElements.capacity()); }
    void Reserve(uint32_t capacity) { mElements.reserve(capacity); }

    /// Null behind the last element.
    T* poGetAt(uint32_t position) const { return position < mElements.size() ? mElements[position] : nullptr; }

    /// The first position of `element`, or -1.
    int nFind(const T* element) const {
        const auto found = std::find(begin(), end(), element);
        return found == end() ? -1 : int(found - begin());
    }

    auto begin() const { return mElements.begin(); }
    auto end() const { return mElements.end(); }

    /// Appends `element` and returns its position.
    uint32_t Add(T* element) {
        mElements.push_back(element);
        return nGetCount() - 1;
    }

    /// Replaces the element at `position`, which must exist. The one that was there is not deleted.
    void SetAt(uint32_t position, T* element) { mElements.at(position) = element; }

    /// Moves the elements from `position` on up by one. A position behind the last appends.
    void InsertAt(uint32_t position, T* element) {
        mElements.insert(begin() + std::min(position, nGetCount()), element);
    }

    /// Closes the gap and hands the element to the caller; null behind the last element.
    T* poRemoveAt(uint32_t position) {
        T* element = poGetAt(position);
        if (position < mElements.size()) mElements.erase(begin() + position);
        return element;
    }

    /// Sorts by `isBefore(const T*, const T*)`. Elements that tie keep their order.
    template <class Less>
    void Sort(Less isBefore) {
        std::stable_sort(mElements.begin(), mElements.end(), isBefore);
    }

    /// Empties the array and leaves the elements alone.
    void RemoveAll() { mElements.clear(); }

    /// Empties the array and deletes the elements.
    void DeleteAll() {
        for (T* element : std::exchange(mElements, {})) delete element;
    }

private:
    std::vector<T*> mElements;
};

/// An array that deletes the elements that are in it when it is destroyed.
template <class T>
class CGxDeletingCompactArray : public CGxCompactArray<T> {
public:
    CGxDeletingCompactArray() = default;
    CGxDeletingCompactArray(CGxDeletingCompactArray&&) noexcept = default;
    ~CGxDeletingCompactArray() override { this->DeleteAll(); }
};
