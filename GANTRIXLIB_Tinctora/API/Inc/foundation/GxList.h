#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <type_traits>
#include <utility>

class CGxString;

/** A doubly linked list of pointers. It owns its nodes, which keep their address, but not its elements.
 *
 *  `for (T* element : list)` walks from head to tail; to go backwards or to edit on the way, follow the nodes.
 *  An empty list holds no memory. Adding throws std::bad_alloc when memory runs out. Not for concurrent use. */
template <class T>
class CGxList {
public:
    struct SNode {
        SNode* pNext;
        SNode* pPrevious;
        T* poElement;
    };

    class CIterator {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = T*;
        using difference_type = std::ptrdiff_t;
        using pointer = T* const*;
        using reference = T* const&;

        explicit CIterator(const SNode* node = nullptr) : mNode(node) {}
        reference operator*() const { return mNode->poElement; }
        CIterator& operator++() { return *this = CIterator(mNode->pNext); }
        CIterator operator++(int) { return CIterator(std::exchange(mNode, mNode->pNext)); }
        bool operator==(const CIterator&) const = default;

    private:
        const SNode* mNode;
    };

    CGxList() = default;
    CGxList(CGxList&& other) noexcept { Swap(other); }
    virtual ~CGxList() { FreeNodes(); }

    void Swap(CGxList& other) noexcept {
        std::swap(mHead, other.mHead);
        std::swap(mTail, other.mTail);
        std::swap(mCount, other.mCount);
    }

    uint32_t nGetCount() const { return mCount; }
    bool bIsEmpty() const { return mCount == 0; }

    /// The first and the last node; null in an empty list.
    SNode* pGetHead() const { return mHead; }
    SNode* pGetTail() const { return mTail; }
    CIterator begin() const { return CIterator(mHead); }
    CIterator end() const { return CIterator(); }

    /// The first node that carries `element`, or null.
    SNode* pFindNode(const T* element) const {
        SNode* node = mHead;
        while (node && node->poElement != element) node = node->pNext;
        return node;
    }

    /// Each returns the new node.
    SNode* AddHead(T* element) { return Link(pNewNode(element), nullptr, mHead); }
    SNode* AddTail(T* element) { return Link(pNewNode(element), mTail, nullptr); }
    SNode* InsertBefore(SNode* node, T* element) { return Link(pNewNode(element), node->pPrevious, node); }
    SNode* InsertAfter(SNode* node, T* element) { return Link(pNewNode(element), node, node->pNext); }

    void MoveToHead(SNode* node) {
        Unlink(node);
        Link(node, nullptr, mHead);
    }

    /// Frees `node` and hands its element to the caller.
    T* poRemove(SNode* node) {
        T* element = node->poElement;
        Unlink(node);
        delete node;
        --mCount;
        return element;
    }

    /// Null when the list is empty.
    T* poPopHead() { return mHead ? poRemove(mHead) : nullptr; }
    T* poPopTail() { return mTail ? poRemove(mTail) : nullptr; }

    /// Empties the list and leaves the elements alone. Only a list of strings deletes them too.
    void RemoveAll() {
        if constexpr (std::is_same_v<T, CGxString>)
            DeleteAll();
        else
            FreeNodes();
    }

    /// Empties the list and deletes the elements, from head to tail.
    void DeleteAll() {
        while (mHead) delete poPopHead();
    }

private:
    SNode* pNewNode(T* element) {
        auto* node = new SNode{nullptr, nullptr, element};
        ++mCount;
        return node;
    }

    SNode* Link(SNode* node, SNode* previous, SNode* next) {
        node->pPrevious = previous;
        node->pNext = next;
        (previous ? previous->pNext : mHead) = node;
        (next ? next->pPrevious : mTail) = node;
        return node;
    }

    void Unlink(SNode* node) {
        (node->pPrevious ? node->pPrevious->pNext : mHead) = node->pNext;
        (node->pNext ? node->pNext->pPrevious : mTail) = node->pPrevious;
    }

    void FreeNodes() {
        while (mHead) delete std::exchange(mHead, mHead->pNext);
        mTail = nullptr;
        mCount = 0;
    }

    SNode* mHead = nullptr;
    SNode* mTail = nullptr;
    uint32_t mCount = 0;
};

/// A list that deletes the elements that are in it when it is cleared or destroyed.
template <class T>
class CGxDeletingList : public CGxList<T> {
public:
    CGxDeletingList() = default;
    CGxDeletingList(CGxDeletingList&&) noexcept = default;
    ~CGxDeletingList() override { this->DeleteAll(); }

    void RemoveAll() { this->DeleteAll(); }
};
