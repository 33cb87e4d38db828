/*
 * Makes the caller's read callback look like a random-access file. ReadAt gathers short reads; the
 * constructor measures the size with it, and later reads and skips stay within that size.
 */
#include "ArriMxf/CallbackSource.h"

#include "mxf/Exceptions.h"

namespace ArriMxf {

uint64_t ReadAt(const arrimxf_callbacks_t& callbacks, uint64_t offset, void* bytes, uint64_t count) {
    const arrimxf_buffer_t buffer{count, static_cast<uint8_t*>(bytes)};
    uint64_t done = 0;
    while (done < count) {
        const arrimxf_position_t position{static_cast<int64_t>(offset + done), 0};
        const int64_t read = callbacks.read(&buffer, done, &position, count - done, callbacks.user);
        if (read < 0) throw MSDK::Pro::Exceptions::IOError("the read callback failed");
        if (read == 0) break;
        done += static_cast<uint64_t>(read);
    }
    return done;
}

// No callback tells the size, so single bytes are asked for until the last one is found.
CallbackSource::CallbackSource(const arrimxf_callbacks_t& callbacks)
    : mCallbacks(callbacks), mSize(CountWhile([&](uint64_t offset) {
          // For a file of 5 bytes, CountWhile asks at the offsets 0, 1, 3, 7, 5 and 4.
          uint8_t byte;
          return ReadAt(callbacks, offset, &byte, 1) == 1;
      })) {}

uint64_t CallbackSource::read(void* buffer, uint64_t size) {
    // The position moves by what really arrived, so a short read does not leave a gap.
    return skip(ReadAt(mCallbacks, mPosition, buffer, std::min(size, remaining())));
}

uint64_t CallbackSource::skip(uint64_t size) {
    size = std::min(size, remaining());
    mPosition += size;
    return size;
}

} // namespace ArriMxf
