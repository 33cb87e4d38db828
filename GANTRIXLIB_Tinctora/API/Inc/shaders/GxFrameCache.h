#pragma once

#include <cstdint>

class CGxFrameBuffer;
class CGxPropertyList;
class CGxString;

struct CGxFrameCacheEntry {
    CGxFrameBuffer* poFrameBuffer = nullptr; ///< null while it has none
};

/// Keeps the frames of a data provider, and may make them in the background.
class IGxFrameCache {
public:
    /// Null when the frame is not ready yet.
    virtual const CGxFrameCacheEntry* poDeliver(const CGxString& name, uint32_t timeoutMs) = 0;
    /// Null when the frame will be delivered later. Frame and properties may be null; it must not keep the properties.
    virtual const CGxFrameCacheEntry* poRegister(const CGxString& name, const CGxFrameBuffer* frame,
                                                 const CGxPropertyList* properties) = 0;
    /// Once for each entry that it handed out.
    virtual void Release(const CGxFrameCacheEntry* entry) = 0;

protected:
    ~IGxFrameCache() = default;
};
