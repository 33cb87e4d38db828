/*
 * Gives byte sinks their class id, an empty default name and the arithmetic for seeking.
 */
#include "services/GxByteSink.h"

CGxByteSink::CGxByteSink() { AddClassId<CGxByteSink>(); }

const CGxString& CGxByteSink::sGetName() const { return CGxString::sEmpty(); }

// Offsets are unsigned and may wrap to go back: from position 10, 2^64 - 3 leads to 7. The target
// is not limited to the size.
uint64_t CGxByteSink::nGetSeekTarget(uint64_t nOffset, EOrigin eOrigin) const {
    switch (eOrigin) {
    case kFromStart:
        return nOffset;
    case kFromPosition:
        return nGetPosition() + nOffset;
    case kFromEnd:
        return nGetSize() + nOffset;
    }
    return nGetPosition();
}
