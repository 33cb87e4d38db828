/*
 * Takes and drops the references behind FNReference: taking one acquires the base table first,
 * dropping one uses it as it stands.
 */
#include "font_engine/FNWrapper.h"

namespace KUB_T_MT {

bool RetainFNObject(Handle handle) {
    return handle && StaticTable<FNBaseInterface>::Acquire() && CallAsFilled(FNBaseInterface::AddRef, handle);
}

FNReference::~FNReference() {
    if (mHandle) CallIfFilled(FNBaseInterface::Release, mHandle);
}

} // namespace KUB_T_MT
