#pragma once

#include <cstdint>

namespace host {
struct AliasRecord;
struct AsyncEntryRecord;
struct SourceVideoRecord;
} // namespace host

namespace Importer {

/** What the host plays an open clip through: it queues pictures, cancels them and takes them from its frame cache.
 *
 *  The host owns the object and destroys it through AsyncEntry. Any of its threads may call. */
class AsyncImporter {
public:
    virtual ~AsyncImporter() = default;

    /** Answers one call of the host. `record` is the object itself for the selectors that flush and destroy, else a
     *  record that begins with it. 0 for a null object and for selectors that do not exist. */
    static int32_t AsyncEntry(int32_t selector, void* record);

protected:
    static constexpr int32_t kNotHandled = 1;
    static constexpr int32_t kRefused = 2;

    /// Starts to read and decode a picture. 0, or kRefused when it cannot come.
    virtual int32_t OnInitiateAsyncIO(host::SourceVideoRecord&) { return kNotHandled; }
    /// The host no longer wants a picture. One that is being decoded may still come.
    virtual int32_t OnCancelAsyncIO(host::SourceVideoRecord&) { return kNotHandled; }
    virtual int32_t OnAsyncSelector5(host::SourceVideoRecord&) { return kNotHandled; }
    /// Cancels everything and returns when nothing runs any more.
    virtual int32_t OnFlush() { return kNotHandled; }
    /// Names another frame that is quicker to show while the user scrubs. 0 when the record's time was replaced.
    virtual int32_t OnAliasRequest(host::AliasRecord&) { return kNotHandled; }
    virtual int32_t OnAsyncSelector7(host::AsyncEntryRecord&) { return kNotHandled; }
    virtual int32_t OnAsyncSelector3(host::AsyncEntryRecord&) { return 3; }
};

} // namespace Importer
