#pragma once

#include "component_layer/KUBClientBase.h"
#include "component_layer/References.h"

namespace KUB_T_MT {

/// A stream of the client's. An exception of any operation reaches the component set as an error.
class KUBClientSimpleStream : public CKUBVirtualClientBase {
public:
    /// The number of bytes that were read.
    virtual Size Read(Bytes buffer, Size size) = 0;
    virtual void Write(Word a, Word b, Word c) = 0;
};

class KUBClientRewindableStream : public KUBClientSimpleStream {
public:
    virtual std::unique_ptr<KUBClientRewindableStream> CreateIndependentlyRewindableStream() = 0;
    virtual void Rewind(Word a, Word b, Word c) = 0;
};

class KUBClientPositionableStream : public KUBClientRewindableStream {
public:
    virtual std::unique_ptr<KUBClientPositionableStream> CreateIndependentlyPositionableStream() = 0;
    virtual void Seek(Word a, Word b, Word c) = 0;
    /// The present position.
    virtual U64 Mark() = 0;
};

/// The component set owns the client from the call on. Without the stream factory it is deleted, and the result null.
Handle NewClientSimpleStream(std::unique_ptr<KUBClientSimpleStream> client);
Handle NewClientRewindableStream(std::unique_ptr<KUBClientRewindableStream> client);
Handle NewClientPositionableStream(std::unique_ptr<KUBClientPositionableStream> client);

} // namespace KUB_T_MT
