/*
 * Reads one handle on a thread of its own into mFifo and writes to another on the caller's thread.
 * The reader starts at construction or when the FIFO is asked for, and runs until it is told to
 * stop, the input ends or something fails. mHealthy is shared by both directions: a failed write
 * also ends the reading.
 */
#include "services/GxPipe.h"

#include "HSX/SystemFile.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <iterator>
#include <new>

namespace {

constexpr char kThreadName[] = "Pipe";

bool MayTryAgain() { return errno == EINTR || errno == EAGAIN; }

bool WriteAll(int handle, const char* data, uint64_t size) {
    for (uint64_t done = 0; done < size;) {
        const ssize_t written = write(handle, data + done, size - done);
        if (written > 0) {
            done += written;
            continue;
        }
        if (written == 0 || !MayTryAgain()) return false;
        // Sleeps until a full non-blocking handle has room, instead of spinning.
        pollfd room{handle, POLLOUT, 0};
        poll(&room, 1, -1);
    }
    return true;
}

} // namespace

CGxPipe::CGxPipe(int readHandle, int writeHandle, bool startReader)
    : CGxThread(reinterpret_cast<uintptr_t>(kThreadName), 0),
      mReadHandle(readHandle),
      mWriteHandle(writeHandle),
      mWakeHandle(eventfd(0, EFD_CLOEXEC)) {
    if (mReadHandle != kNoHandle && startReader) bStart();
}

CGxPipe::~CGxPipe() {
    // The thread must have ended before the handles close, or it could poll a number that is
    // already reused. The flag is set before the wake-up so that the reader finds it.
    RequestStop();
    eventfd_write(mWakeHandle, 1);
    bWait(kGxWaitForever);

    if (mWakeHandle != kNoHandle) close(mWakeHandle);
    // Standard input and output belong to the process and stay open.
    if (mReadHandle != kNoHandle && mReadHandle != STDIN_FILENO) close(mReadHandle);
    if (mWriteHandle != kNoHandle && mWriteHandle != STDOUT_FILENO) close(mWriteHandle);
}

std::unique_ptr<CGxPipe> CGxPipe::poCreateForStdHandles(bool startReader) {
    return std::make_unique<CGxPipe>(STDIN_FILENO, STDOUT_FILENO, startReader);
}

CGxThreadSafeByteFifo* CGxPipe::poGetFifo() {
    if (mReadHandle == kNoHandle) return nullptr;
    if (mHealthy) bStart();
    return &mFifo;
}

bool CGxPipe::bWrite(const void* data, uint64_t size) {
    if (mWriteHandle == kNoHandle) return false;
    // Must last through the write: a pipe without a reader raises SIGPIPE, which ends a process by
    // default.
    const HSX::BrokenPipeSignalBlock noSignal;
    if (WriteAll(mWriteHandle, static_cast<const char*>(data), size)) return true;
    mHealthy = false;
    return false;
}

void CGxPipe::Run() {
    while (!bIsStopRequested() && !bIsRunAgainRequested() && mHealthy)
        if (bWaitForInput() && !bReadOnce()) mHealthy = false;
}

bool CGxPipe::bWaitForInput() const {
    // Only the destructor wakes the reader. A plain request to stop is seen at the next look.
    constexpr int kLookAtFlagsMs = 100;
    pollfd handles[] = {{mReadHandle, POLLIN, 0}, {mWakeHandle, POLLIN, 0}};
    // Hang-up and error count too, so that the following read can report them.
    return poll(handles, std::size(handles), kLookAtFlagsMs) > 0 && handles[0].revents != 0;
}

bool CGxPipe::bReadOnce() {
    uint8_t piece[256];
    const ssize_t count = read(mReadHandle, piece, sizeof piece);
    // A count of 0 is the end of the input; an interrupted read, or one that finds nothing yet, is
    // tried again.
    if (count <= 0) return count < 0 && MayTryAgain();
    try {
        const CGxScopedLock lock(mFifo.oLock);
        mFifo.Push(piece, uint32_t(count));
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}
