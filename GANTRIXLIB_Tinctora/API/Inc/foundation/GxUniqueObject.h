#pragma once

#include <cstdint>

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

private:
    uint32_t mObjectId;
};
