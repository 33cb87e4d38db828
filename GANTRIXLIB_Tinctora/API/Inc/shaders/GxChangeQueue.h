#pragma once

#include "masks/GxTypedNotify.h"

#include <mutex>
#include <unordered_set>
#include <vector>

namespace Tinctora {

class CGxGradingParamStorage;

/** Collects, from any thread, which of the gradings, layers and masks that an engine has cached changed or died, so
 *  that the engine can act between two renders.
 *
 *  It listens to their distributors as long as it lives. Objects are known by their address alone and never touched. */
class CGxChangeQueue : public CGxTypedNotify {
public:
    using Objects = std::unordered_set<const CGxRunTimeTypeInfo*>;

    CGxChangeQueue();
    CGxChangeQueue(const CGxChangeQueue&) = delete;
    CGxChangeQueue& operator=(const CGxChangeQueue&) = delete;
    ~CGxChangeQueue() override;

    /// Asks for the object's next change. Call it before reading the object. What nobody watches is not collected.
    void Watch(const CGxRunTimeTypeInfo* object);
    /// Empties the queue. The objects in it are no longer watched, and may be gone.
    Objects TakeChanged();

    void OnObjectChanged(CGxRunTimeTypeInfo* object) final { mListener.OnObjectChanged(object); }
    void OnObjectDestroyed(CGxRunTimeTypeInfo* object) final { mListener.OnObjectDestroyed(object); }

private:
    /// What the distributors call. The queue itself would not do: its class changes while an engine that derives from
    /// it is made and destroyed, and other threads broadcast meanwhile.
    struct SListener final : CGxTypedNotify {
        void OnObjectChanged(CGxRunTimeTypeInfo* object) override { OnObjectDestroyed(object); }
        void OnObjectDestroyed(CGxRunTimeTypeInfo* object) override;

        std::mutex mutex;
        Objects watched;
        Objects changed;
    };
    SListener mListener;
};

/** A grading and its layers, which a queue watches from now on, as the sources of something built from them. */
class CGxWatchedGrading {
public:
    /// No grading.
    CGxWatchedGrading() = default;
    CGxWatchedGrading(CGxChangeQueue& queue, const CGxGradingParamStorage& grading);

    bool bIsAmong(const CGxChangeQueue::Objects& changed) const;

private:
    std::vector<const CGxRunTimeTypeInfo*> mSources; ///< which may be gone
};

} // namespace Tinctora
