// The two lists of objects that take part in the layer's start and end. Elements come and go on one thread, as static
// objects do, and one that is to be started exists before the start.
#pragma once

#include <cstddef>
#include <cstdint>

namespace KUB_T_MT {

/// An element of the one list of its class. The element that was made last comes first.
template <class Element>
class TListElement {
public:
    TListElement(const TListElement&) = delete;
    TListElement& operator=(const TListElement&) = delete;

    static Element* GetFirst() { return static_cast<Element*>(sFirst); }
    Element* GetNext() const { return static_cast<Element*>(mNext); }

protected:
    TListElement() : mNext(sFirst) {
        if (mNext) mNext->mPrevious = this;
        sFirst = this;
    }
    ~TListElement() {
        (mPrevious ? mPrevious->mNext : sFirst) = mNext;
        if (mNext) mNext->mPrevious = mPrevious;
    }

private:
    static constinit inline TListElement* sFirst = nullptr;
    TListElement* mNext;
    TListElement* mPrevious = nullptr;
};

class LazyTerminate : public TListElement<LazyTerminate> {
public:
    static constexpr int32_t kUsualLevel = 8;
    static constexpr int32_t kHighestStartedLevel = 65000;

    virtual ~LazyTerminate() = default;

    /// False, or an exception, fails the layer's start.
    virtual bool Start() { return true; }
    /// Gives back what it holds of the component set.
    virtual void Terminate() {}
    /// Forgets what it holds, without a call into the component set.
    virtual void Abandon() {}

    /// An element whose level is negative or above the highest is not started.
    int32_t nLevel = kUsualLevel;
};

/// A cache of the client's, which the component set empties when it is short of memory.
class ClientPurge : public TListElement<ClientPurge> {
public:
    virtual ~ClientPurge() = default;
    virtual void Purge() = 0;
    virtual void Terminate() = 0;
};

/// Starts the elements in order. When one fails, those before it are terminated.
bool StartLazyTerminateList();
void PurgeClientCaches();

} // namespace KUB_T_MT
