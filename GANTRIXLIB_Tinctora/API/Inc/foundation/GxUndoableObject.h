#pragma once

#include "foundation/GxRunTimeTypeInfo.h"
#include "foundation/GxSharedObject.h"

#include <cstdint>

/// The state of an undoable object. Several holders may read it; an owner changes it only while it is the only one.
class CGxUndoData : public CGxRunTimeTypeInfo, public Tinctora::CGxSharedObject {
public:
    CGxUndoData() { AddClassId<CGxUndoData>(); }

    /// About how many bytes this state holds.
    virtual uint32_t nGetUndoSize() const = 0;
};

/// An object that hands out its state and can be set back to it.
class CGxUndoableObject {
public:
    /// The present state, with one reference for the caller.
    virtual CGxUndoData* poGetUndoData() = 0;

    /// Goes back to `data`; the caller keeps its reference. Data of another kind of object changes nothing.
    virtual void poSetUndoData(CGxUndoData* data) = 0;

    virtual uint32_t nUndoReserved() { return 0; }
    virtual ~CGxUndoableObject() = default;
};
