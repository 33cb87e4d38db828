#pragma once

#include "foundation/GxRunTimeTypeInfo.h"
#include "foundation/GxString.h"

#include <cstdint>

/** Something that bytes are written to at a position: a file or a block of memory. One thread uses it at a time. */
class CGxByteSink : public CGxRunTimeTypeInfo {
public:
    enum EOrigin : uint32_t { kFromStart = 0, kFromPosition = 1, kFromEnd = 2 };

    /// Answers how many bytes were written; the position moves behind them.
    virtual uint64_t nWrite(const void* pvData, uint64_t nCount) = 0;
    /// Answers the new position, which may lie behind the end. The sum wraps, so an offset can lead backwards.
    virtual uint64_t nSeek(uint64_t nOffset, EOrigin eOrigin) = 0;
    virtual uint64_t nGetPosition() const = 0;
    virtual uint64_t nGetSize() const = 0;
    /// Empty unless the sink has a name.
    virtual const CGxString& sGetName() const;

protected:
    CGxByteSink();

    /// Where a seek leads; for an unknown origin, to the present position.
    uint64_t nGetSeekTarget(uint64_t nOffset, EOrigin eOrigin) const;
};
