#pragma once

#include "foundation/GxThread.h"
#include "services/GxThreadSafeByteFifo.h"

#include <atomic>
#include <cstdint>
#include <memory>

/// Talks with another process: a thread gathers what it writes in a FIFO, and `bWrite` sends to it.
class CGxPipe : public CGxThread {
public:
    static constexpr int kNoHandle = -1;

    /// Takes over two different descriptors, and closes them in the end unless they are standard input and output.
    CGxPipe(int readHandle, int writeHandle, bool startReader);

    /// Does not wait for the other process.
    ~CGxPipe() override;

    /// Reads the standard input of this process, and writes its standard output.
    static std::unique_ptr<CGxPipe> poCreateForStdHandles(bool startReader);

    /// What has arrived; starts the reader if need be. Null without a read handle.
    CGxThreadSafeByteFifo* poGetFifo();

    /// Waits until the other side has taken all. False when it has closed its end; that raises no signal.
    bool bWrite(const void* data, uint64_t size);

    /// False for good after a failed write, and once the input has ended. The FIFO keeps what it holds.
    bool bIsHealthy() const { return mHealthy; }

private:
    void Run() override;
    bool bWaitForInput() const;
    bool bReadOnce();

    const int mReadHandle;
    const int mWriteHandle;
    const int mWakeHandle;
    std::atomic<bool> mHealthy = true;
    CGxThreadSafeByteFifo mFifo;
};
