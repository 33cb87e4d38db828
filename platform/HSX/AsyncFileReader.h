#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace HSX {

/** Reads pieces of one file on the process's reader threads.
 *
 *  Any thread may queue reads and wait for them. The destructor waits for pending reads as
 *  WaitForPendingReads does. */
class AsyncFileReader {
public:
    /// Runs on a reader thread. `read` is less than `requested` when the file ends before. A negative status is a
    /// failure. The buffer and the three user pointers are those of the request.
    using Completion = void (*)(AsyncFileReader* reader, uint64_t offset, uint32_t requested, uint32_t read,
                                void* buffer, void* c1, void* c2, void* c3, int32_t status);

    AsyncFileReader();
    ~AsyncFileReader();
    AsyncFileReader(const AsyncFileReader&) = delete;
    AsyncFileReader& operator=(const AsyncFileReader&) = delete;

    /// 0, or a negative code; every read of a reader that is not open fails.
    int32_t Open(const std::u16string& path);
    /// Offsets and sizes that are multiples of it are read fastest. Others work as well.
    uint32_t GetSectorSize() const;

    /// Always 0: what goes wrong is told to the completion, which is called exactly once for every request. The buffer
    /// must live until then.
    int32_t QueueReadRequest(uint64_t offset, uint32_t size, void* buffer, Completion completion, void* c1, void* c2,
                             void* c3);
    /// Returns when every completion has returned. A completion that calls it does not wait for itself.
    void WaitForPendingReads();
    /// Whether the system has refused a read. A handle stays useless when its disk was taken out and put back.
    bool HasFailed() const;

private:
    struct Reads;
    const std::shared_ptr<Reads> mReads; // a completion may destroy the reader
};

} // namespace HSX
