#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace HSX {
class AsyncFileReader;
}

namespace Zarquin {

/// What a read brought: from `offset` on, as far as the file goes.
struct FileBytes {
    uint64_t offset = 0;
    std::span<const uint8_t> bytes;
    std::shared_ptr<const void> buffer; ///< holds the bytes
};

/** Reads of one file that run at the same time and are waited for together. One thread queues and waits, once. */
class AsyncReads {
public:
    explicit AsyncReads(HSX::AsyncFileReader& file);

    /// Begins to read bytes of the file. What is read are the whole sectors around them.
    void Queue(uint64_t offset, uint32_t size);
    /// The bytes of each read, in the order in which they were queued. None when one of them failed.
    std::optional<std::vector<FileBytes>> Wait();

private:
    struct Group;
    struct Read;
    friend void AsyncIOCompletionRoutine(HSX::AsyncFileReader* file, uint64_t offset, uint32_t requested, uint32_t read,
                                         void* buffer, void* c1, void* c2, void* c3, int32_t status);

    HSX::AsyncFileReader& mFile;
    const std::shared_ptr<Group> mGroup;
    std::vector<std::shared_ptr<Read>> mReads;
};

} // namespace Zarquin
