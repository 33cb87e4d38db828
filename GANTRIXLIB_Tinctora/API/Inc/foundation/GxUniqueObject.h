#pragma once

#include <cstdint>
#include <utility>

/// An object with an id that no other in this process has. A copy gets a new one, and assigning keeps the own.
class CGxUniqueObject {
public:
    CGxUniqueObject();
    CGxUniqueObject(const CGxUniqueObject&) : CGxUniqueObject() {}
    CGxUniqueObject& operator=(const CGxUniqueObject&) { return *this; }
    virtual ~CGxUniqueObject() = default;

    /// Takes the next id of the process, whose first is 1, and returns it.
    virtual uint32_t nAssignNewId();

    uint32_t nGetObjectId() const { return mObjectId; }

protected:
    /// For objects that exchange all their state.
    void SwapObjectIds(CGxUniqueObject& other) { std::swap(mObjectId, other.mObjectId); }

private:
    uint32_t mObjectId;
};
