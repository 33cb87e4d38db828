#pragma once

#include "component_layer/KUBClientBase.h"
#include "component_layer/References.h"

namespace KUB_T_MT {

/// Takes the bytes at the end of a chain of filters. An exception of `Write` reaches the component set as an error.
class KUBClientDataSink : public CKUBVirtualClientBase {
public:
    virtual void Write(Word a, Word b, Word c) = 0;
};

/// Exceptions of its further operations are dropped, and the result is then 0.
class KUBClientFilter : public KUBClientDataSink {
public:
    virtual void Close(Word a, Word b, Word c) = 0;
    virtual Word GetPostScriptFilter(Word a, Word b, Word c) = 0;
};

class KUBClientJPEGFilter : public KUBClientFilter {
public:
    virtual void SetImageParameters(Word a, Word b, Word c) = 0;
    virtual void SetCompressionParameters(Word a, Word b, Word c) = 0;
};

/// A reference to a filter or data sink, which the filter interface counts.
class CKUBFilter {
public:
    CKUBFilter() = default;
    CKUBFilter(Handle filter, bool adopt);
    CKUBFilter(const CKUBFilter& other) : CKUBFilter(other.mFilter, kCounted) {}
    CKUBFilter& operator=(CKUBFilter other) noexcept {
        std::swap(mFilter, other.mFilter);
        return *this;
    }
    ~CKUBFilter();

    Handle GetHandle() const { return mFilter; }

private:
    Handle mFilter = nullptr;
};

/// The component set owns the client from the call on. Without the filter interface it is deleted, and the result null.
Handle NewClientDataSink(std::unique_ptr<KUBClientDataSink> client);
Handle NewClientFilter(std::unique_ptr<KUBClientFilter> client, const CKUBFilter& target);
Handle NewClientJPEGFilter(std::unique_ptr<KUBClientJPEGFilter> client, const CKUBFilter& target);

/// What the filter writes into. Empty without the filter interface.
CKUBFilter PeekFilterTarget(const CKUBFilter& filter);

} // namespace KUB_T_MT
