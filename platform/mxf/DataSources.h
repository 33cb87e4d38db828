#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

/** Where bytes come from and go to. Nothing here locks: one thread at a time uses a source. */
namespace MSDK::Pro::DataIO {

class DataSource {
public:
    virtual ~DataSource() = default;
};

/** Bytes that end somewhere, read from a position that moves along. */
class BoundedDataSource : public virtual DataSource {
public:
    /// The position, counted from the start of the whole file also where the source covers a part of it.
    virtual uint64_t absoluteOffset() const = 0;
    virtual bool endOfStream() const = 0;
    /// Returns the count read; fewer than `size` means that the data ended. Throws `IOError`.
    virtual uint64_t read(void* buffer, uint64_t size) = 0;
    /// Returns the count passed over.
    virtual uint64_t skip(uint64_t size) = 0;
    /// Bytes from here to the end; 0 beyond it.
    virtual uint64_t remaining() const = 0;
    /// Goes to the end.
    virtual void discard() = 0;
};

class RandomAccessible {
public:
    virtual ~RandomAccessible() = default;
    /// Takes the numbers that `absoluteOffset` reports and returns the position reached.
    virtual uint64_t seek(uint64_t offset) = 0;
};

class RandomAccessDataSource : public virtual BoundedDataSource, public virtual RandomAccessible {};

class DataSink {
public:
    virtual ~DataSink() = default;
    virtual void write(const void* bytes, uint64_t size) = 0;
};

/// Reads exactly `size` bytes or throws `NotEnoughData`.
void readExactly(BoundedDataSource& source, void* buffer, uint64_t size);

/** Reads `size` bytes, or throws `NotEnoughData`. The buffer grows with the bytes that arrive, so that a size which
 *  the file only claims costs no memory. */
std::vector<uint8_t> readBytes(BoundedDataSource& source, uint64_t size);

/// Big-endian numbers of 1 to 8 bytes, as MXF stores them.
uint64_t readNumber(BoundedDataSource& source, uint32_t size);
void writeNumber(DataSink& sink, uint64_t number, uint32_t size);

namespace Memory {

/** Reads the caller's bytes, which must outlive it. With a base offset the first byte reports that file position:
 *  a packet over a read buffer then knows its true place in the file. */
class MemoryDataSource : public RandomAccessDataSource {
public:
    MemoryDataSource(const void* bytes, uint64_t size, uint64_t baseOffset = 0);

    uint64_t absoluteOffset() const override { return mBase + mPosition; }
    bool endOfStream() const override { return mPosition == mSize; }
    uint64_t read(void* buffer, uint64_t size) override;
    uint64_t skip(uint64_t size) override;
    uint64_t remaining() const override { return mSize - mPosition; }
    void discard() override { mPosition = mSize; }
    /// Positions outside of the bytes become the nearest end.
    uint64_t seek(uint64_t offset) override;

private:
    const uint8_t* mBytes;
    uint64_t mSize;
    uint64_t mBase;
    uint64_t mPosition = 0;
};

/** Keeps what is written. Throws `InvalidLength`, and keeps nothing of that write, beyond its capacity. */
class MemoryDataSink : public DataSink {
public:
    explicit MemoryDataSink(uint64_t capacity) : mCapacity(capacity) {}

    void reserve(uint64_t size) { mBytes.reserve(size); }
    void write(const void* bytes, uint64_t size) override;
    const uint8_t* bytes() const { return mBytes.data(); }
    uint64_t length() const { return mBytes.size(); }

private:
    uint64_t mCapacity;
    std::vector<uint8_t> mBytes;
};

class MemoryBlock {
public:
    explicit MemoryBlock(uint64_t size) : mBytes(std::make_unique<uint8_t[]>(size)), mSize(size) {}
    uint8_t* data() { return mBytes.get(); }
    const uint8_t* data() const { return mBytes.get(); }
    uint64_t size() const { return mSize; }

private:
    std::unique_ptr<uint8_t[]> mBytes;
    uint64_t mSize;
};

struct MemoryBlockFactory {
    static std::shared_ptr<MemoryBlock> create(uint64_t size) { return std::make_shared<MemoryBlock>(size); }
};

} // namespace Memory

/** A part of a memory block, which it keeps alive. Throws `InvalidLength` when the block is smaller. */
class Slice {
public:
    Slice(std::shared_ptr<Memory::MemoryBlock> block, uint64_t offset, uint64_t size);
    const uint8_t* data() const { return mBlock->data() + mOffset; }
    uint64_t size() const { return mSize; }

private:
    std::shared_ptr<Memory::MemoryBlock> mBlock;
    uint64_t mOffset;
    uint64_t mSize;
};

/** Hands out data piece by piece. */
class SliceSource {
public:
    virtual ~SliceSource() = default;
    /// Null at the end.
    virtual std::unique_ptr<Slice> NextSlice() = 0;
    /// Bytes handed out so far.
    virtual uint64_t Position() const = 0;
    virtual bool AtEnd() const = 0;
    /// 0 when it is not known.
    virtual uint64_t TotalSize() const = 0;
};

namespace File {

/** Reads a file. Throws `IOError` when it cannot be opened or read. */
class FileDataSource : public RandomAccessDataSource {
public:
    explicit FileDataSource(const std::string& path);
    ~FileDataSource() override;
    FileDataSource(const FileDataSource&) = delete;
    FileDataSource& operator=(const FileDataSource&) = delete;

    uint64_t absoluteOffset() const override { return mPosition; }
    bool endOfStream() const override { return remaining() == 0; }
    uint64_t read(void* buffer, uint64_t size) override;
    uint64_t skip(uint64_t size) override;
    uint64_t remaining() const override;
    void discard() override;
    uint64_t seek(uint64_t offset) override;

private:
    uint64_t size() const;
    uint64_t fetch(void* buffer, uint64_t size) const;

    int mFile;
    uint64_t mPosition = 0;
    // Serves small reads, so that headers do not cost a system call each.
    std::vector<uint8_t> mBuffer;
    uint64_t mBufferStart = 0;
};

} // namespace File
} // namespace MSDK::Pro::DataIO
