/*
 * Hands a client's progress object to the component set with its callbacks, and counts references
 * to progress objects.
 */
#include "component_layer/KUBProgress.h"

#include "component_layer/Callback.h"
#include "tables/KUBProgressInterface.h"

namespace KUB_T_MT {

using I = KUBProgressInterface;

Handle NewClientProgress(std::unique_ptr<KUBClientProgress> client) {
    if (!StaticTable<I>::Init()) return nullptr;
    return Call(I::NewClientProgress, client.release(), Callback<&KUBClientProgress::Update, Guard::kNotification>(),
                &DeleteCallback<KUBClientProgress>);
}

CKUBProgress::CKUBProgress(Handle progress, bool adopt) : mProgress(progress) {
    // Throwing here keeps null out of every finished object, so the destructor and GetHandle need
    // no test for it.
    if (!StaticTable<I>::Init() || !progress) ThrowKUBErrorMessage("couldn't construct CKUBProgress");
    if (!adopt) Call(I::AddRef, progress);
}

CKUBProgress::~CKUBProgress() { CallIfFilled(I::Release, mProgress); }

} // namespace KUB_T_MT
