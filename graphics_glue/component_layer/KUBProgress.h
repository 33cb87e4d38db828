#pragma once

#include "component_layer/KUBClientBase.h"
#include "component_layer/References.h"

namespace KUB_T_MT {

/// Is told how far a long work has come. An exception counts as false.
class KUBClientProgress : public CKUBVirtualClientBase {
public:
    virtual bool Update(Word a, Word b, Word c) = 0;
};

/// The component set owns the client from the call on. Without the interface it is deleted, and the result null.
Handle NewClientProgress(std::unique_ptr<KUBClientProgress> client);

/// A reference to a progress object, which the progress interface counts.
class CKUBProgress {
public:
    /// Raises "couldn't construct CKUBProgress" for null, and without the interface.
    CKUBProgress(Handle progress, bool adopt);
    CKUBProgress(const CKUBProgress& other) : CKUBProgress(other.mProgress, kCounted) {}
    CKUBProgress& operator=(const CKUBProgress&) = delete;
    ~CKUBProgress();

    Handle GetHandle() const { return mProgress; }

private:
    const Handle mProgress;
};

} // namespace KUB_T_MT
