/*
 * Reads and writes bytes in memory and in files behind common interfaces, with helpers for exact
 * reads and big-endian numbers. Sources report the end of data through a short count, which
 * `readExactly` turns into an exception for `readBytes` and `readNumber`. A `FileDataSource`
 * tracks its own position and serves small reads from a buffer that remembers which file position
 * it starts at.
 */
#include "mxf/DataSources.h"

#include "mxf/Exceptions.h"
#include "mxf/Types.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace MSDK::Pro::DataIO {

void readExactly(BoundedDataSource& source, void* buffer, uint64_t size) {
    const uint64_t count = source.read(buffer, size);
    if (count != size)
        throw Exceptions::NotEnoughData("the data end " + std::to_string(size - count) + " bytes too early");
}

std::vector<uint8_t> readBytes(BoundedDataSource& source, uint64_t size) {
    constexpr uint64_t kFirstPiece = 64 << 10;
    std::vector<uint8_t> bytes;
    while (bytes.size() < size) {
        const uint64_t have = bytes.size();
        // Each piece is at most as large as what has already arrived, but at least 64 KiB is
        // tried. For 200 KiB the pieces are 64, 64 and 72 KiB.
        const uint64_t piece = std::min(size - have, std::max(have, kFirstPiece));
        bytes.resize(have + piece);
        readExactly(source, bytes.data() + have, piece);
    }
    return bytes;
}

uint64_t readNumber(BoundedDataSource& source, uint32_t size) {
    // Limits `size` to 8, here and in `writeNumber`.
    uint8_t bytes[8];
    readExactly(source, bytes, size);
    uint64_t number = 0;
    for (uint32_t i = 0; i < size; ++i) number = number << 8 | bytes[i];
    return number;
}

void writeNumber(DataSink& sink, uint64_t number, uint32_t size) {
    uint8_t bytes[8];
    // Fills from the last byte backwards: 258 in 4 bytes becomes 00 00 01 02. Higher bytes that do
    // not fit are dropped.
    for (uint32_t i = size; i-- > 0; number >>= 8) bytes[i] = static_cast<uint8_t>(number);
    sink.write(bytes, size);
}

namespace Memory {

MemoryDataSource::MemoryDataSource(const void* bytes, uint64_t size, uint64_t baseOffset)
    : mBytes(static_cast<const uint8_t*>(bytes)), mSize(size), mBase(baseOffset) {}

uint64_t MemoryDataSource::read(void* buffer, uint64_t size) {
    size = std::min(size, remaining());
    // `memcpy` must not get a null pointer even for 0 bytes, and an empty source may have one.
    if (size != 0) std::memcpy(buffer, mBytes + mPosition, size);
    mPosition += size;
    return size;
}

uint64_t MemoryDataSource::skip(uint64_t size) {
    size = std::min(size, remaining());
    mPosition += size;
    return size;
}

uint64_t MemoryDataSource::seek(uint64_t offset) {
    // With base 1000 and 50 bytes, offset 1020 leads to position 20, 900 to 0 and 2000 to 50.
    mPosition = offset < mBase ? 0 : std::min(offset - mBase, mSize);
    return absoluteOffset();
}

void MemoryDataSink::write(const void* bytes, uint64_t size) {
    // The subtraction cannot wrap, because this check keeps the content within the capacity. It
    // comes before the insertion, so a refused write changes nothing.
    if (size > mCapacity - mBytes.size()) throw Exceptions::InvalidLength("the memory sink is full");
    const auto* first = static_cast<const uint8_t*>(bytes);
    mBytes.insert(mBytes.end(), first, first + size);
}

} // namespace Memory

Slice::Slice(std::shared_ptr<Memory::MemoryBlock> block, uint64_t offset, uint64_t size)
    : mBlock(std::move(block)), mOffset(offset), mSize(size) {
    // The offset is tested first so that the subtraction cannot wrap; adding `offset + size`
    // could.
    if (offset > mBlock->size() || size > mBlock->size() - offset)
        throw Exceptions::InvalidLength("a slice is larger than its block");
}

namespace File {

namespace {

constexpr uint64_t kBufferSize = 8 << 10;

[[noreturn]] void throwSystemError(const std::string& what) {
    throw Exceptions::IOError(what + ": " + std::strerror(errno));
}

} // namespace

FileDataSource::FileDataSource(const std::string& path) : mFile(::open(path.c_str(), O_RDONLY | O_CLOEXEC)) {
    // Throwing here skips the destructor, and there is no descriptor to close yet.
    if (mFile < 0) throwSystemError("cannot open " + path);
}

FileDataSource::~FileDataSource() { ::close(mFile); }

uint64_t FileDataSource::size() const {
    struct stat status;
    // Asked anew each time, so the end moves along with a file that grows.
    if (::fstat(mFile, &status) != 0) throwSystemError("cannot get the size of a file");
    return static_cast<uint64_t>(status.st_size);
}

uint64_t FileDataSource::remaining() const {
    const uint64_t end = size();
    return mPosition < end ? end - mPosition : 0;
}

uint64_t FileDataSource::fetch(void* buffer, uint64_t size) const {
    for (;;) {
        // Reads at `mPosition` without using the descriptor's own offset. An interrupted call is
        // repeated; a count below `size` is passed on, and `read` continues from there.
        const ssize_t count = ::pread(mFile, buffer, size, static_cast<off_t>(mPosition));
        if (count >= 0) return static_cast<uint64_t>(count);
        if (errno != EINTR) throwSystemError("cannot read a file");
    }
}

uint64_t FileDataSource::read(void* buffer, uint64_t size) {
    auto* out = static_cast<uint8_t*>(buffer);
    uint64_t done = 0;
    // Positions that a damaged file names may lie where no file reaches.
    while (done < size && mPosition <= INT64_MAX - size) {
        uint64_t count;
        // Each round copies from the buffer, reads a rest of 8 KiB or more straight into the
        // caller's memory, or refills the buffer and tries again. With bytes 0 to 8191 buffered,
        // 20 bytes from position 8190 take 2 from the buffer, then a refill at 8192, then 18 more.
        if (mPosition >= mBufferStart && mPosition - mBufferStart < mBuffer.size()) {
            const uint64_t at = mPosition - mBufferStart;
            count = std::min(size - done, mBuffer.size() - at);
            std::memcpy(out + done, mBuffer.data() + at, count);
        } else if (size - done >= kBufferSize) {
            count = fetch(out + done, size - done);
        } else {
            mBuffer.resize(kBufferSize);
            // Shrinks the buffer to what arrived, so that its size tells how far it is valid;
            // empty means the end of the file.
            mBuffer.resize(fetch(mBuffer.data(), kBufferSize));
            mBufferStart = mPosition;
            if (mBuffer.empty()) break;
            continue;
        }
        if (count == 0) break;
        done += count;
        mPosition += count;
    }
    return done;
}

uint64_t FileDataSource::skip(uint64_t size) {
    size = std::min(size, remaining());
    // The buffer can stay, since `read` compares positions before using it.
    mPosition += size;
    return size;
}

void FileDataSource::discard() { mPosition = size(); }

uint64_t FileDataSource::seek(uint64_t offset) {
    // A file may change while it is read: who goes back wants to see what is there now.
    if (offset < mPosition) mBuffer.clear();
    // Unlike in memory, a position beyond the end is kept; `remaining` is then 0.
    return mPosition = offset;
}

} // namespace File
} // namespace MSDK::Pro::DataIO
