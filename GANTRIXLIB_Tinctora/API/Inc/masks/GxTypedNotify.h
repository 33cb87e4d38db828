#pragma once

#include "foundation/GxMutex.h"
#include "foundation/GxReadWriteLock.h"

#include <vector>

class CGxRunTimeTypeInfo;

/// Hears of objects on which a cache depends. It is called on the thread that changed the object, which may be null.
class CGxTypedNotify {
public:
    virtual void OnObjectChanged(CGxRunTimeTypeInfo* object) {}
    virtual void OnObjectEvent(CGxRunTimeTypeInfo* object) {}
    virtual void OnObjectDestroyed(CGxRunTimeTypeInfo* object) {}
    virtual ~CGxTypedNotify() = default;
};

/** Passes what it hears on to its listeners, in the order in which they were added. Any thread may call it.
 *
 *  A listener must not add or remove listeners while it is called. What it throws reaches the sender. */
class CGxTypedNotifyDistributor : public CGxTypedNotify {
public:
    /// Several threads may be in these at once.
    void OnObjectChanged(CGxRunTimeTypeInfo* object) override;
    void OnObjectEvent(CGxRunTimeTypeInfo* object) override;
    void OnObjectDestroyed(CGxRunTimeTypeInfo* object) override;
    /// Passes over `sender`.
    virtual void OnObjectChangedExcept(CGxRunTimeTypeInfo* object, const CGxTypedNotify* sender);

    /// How the engine's objects announce themselves: under the mutex, so that listeners hear of one at a time.
    void BroadcastChanged(CGxRunTimeTypeInfo* object);
    void BroadcastDestroyed(CGxRunTimeTypeInfo* object);

    /// Listeners are not owned. Once RemoveListener has returned, no thread is in a call of that listener.
    void AddListener(CGxTypedNotify* listener);
    void RemoveListener(CGxTypedNotify* listener);

    /// For a sender that has more to do before the next one may speak.
    CGxMutex& GetMutex() { return mMutex; }

private:
    void Forward(void (CGxTypedNotify::*operation)(CGxRunTimeTypeInfo*), CGxRunTimeTypeInfo* object,
                 const CGxTypedNotify* except = nullptr);

    std::vector<CGxTypedNotify*> mListeners;
    CGxMutex mMutex; ///< taken before `mLock`
    CGxReadWriteLock mLock;
};

/// The distributors of the process. They are never destroyed.
CGxTypedNotifyDistributor& GxGetLayerDistributor();
CGxTypedNotifyDistributor& GxGetGradingDistributor();
CGxTypedNotifyDistributor& GxGetGradingAnimationDistributor();
CGxTypedNotifyDistributor& GxGetMaskDistributor();
