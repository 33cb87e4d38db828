#pragma once

#include "graphics_manager/KUBSimpleStream.h"
#include "graphics_manager/QRMConstDictionary.h"
#include "graphics_manager/QRMVirtualImageIterator.h"

namespace KUB_T_MT {

// The program's own side of an image that is made on demand. The manager calls these on any thread. It gets the error
// that an operation returns or throws, and takes over what a wrapper holds after a return.

class CQRMVirtualImageIteratorData {
public:
    virtual ~CQRMVirtualImageIteratorData() = default;

    virtual CKUBError GetTile(CQRMVirtualImageTile& tile) = 0;
};

/// Every wrapper but `image` is empty on entry, and the other outputs are zero.
class CQRMVirtualImageProducerData {
public:
    virtual ~CQRMVirtualImageProducerData() = default;

    virtual CKUBError Produce(CQRMImage& image, U32 a, Word v1, Word v2, Word v3, CQRMVirtualImageIterator& iterator,
                              Word v4, U32* n) = 0;
    virtual CKUBError GetExistingCompressionParams(CQRMConstDictionary& params) = 0;
    virtual CKUBError IsJPEGProgressive(bool& progressive) = 0;
    virtual CKUBError GetExistingCompressionStream(CKUBSimpleStream& stream) = 0;
};

} // namespace KUB_T_MT
