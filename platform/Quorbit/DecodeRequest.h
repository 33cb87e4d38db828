#pragma once

#include "zelcore/Threads.h"

#include <cstdint>
#include <functional>
#include <memory>

namespace QB {

/** One piece of decoding work that the host's scheduler runs in two phases: reading, then computing.
 *
 *  The scheduler owns the request until both phases are over. The three cancel operations may come on any thread at any
 *  stage, also while the request's own work runs. */
class DecodeRequest : public std::enable_shared_from_this<DecodeRequest> {
public:
    /** Starts reading.
     *  host::kDataComplete: nothing to read, `completion` is never called.
     *  Any other answer of 0 or more: `completion` comes exactly once, on any thread, perhaps before this returns, with
     *  0 or more for success and a negative host code for failure; after a failure there is no computing phase. The
     *  request may be gone when `completion` returns.
     *  Negative: failure, `completion` is never called. */
    virtual int InitiateIO(const std::function<void(int)>& completion);
    virtual int IOWeight();
    virtual int CPUWeight();
    /** Decodes what was read. Negative means that no frame will come. */
    virtual int DoCPUProcessing() = 0;
    /** The request leaves the queue before anything of it ran. */
    virtual int Cancel();
    virtual int CancelDuringCPUProcessing() = 0;
    /** The request reads, or has read and waits to compute. 0 or more: there will be no computing phase. Negative: it
     *  goes on, because others rely on what it read. */
    virtual int CancelIO() = 0;
    virtual bool Compare(const std::shared_ptr<DecodeRequest>& other) const;
    virtual ~DecodeRequest();
};

/** A request that can be found again by 16 bytes. */
class IdentifiedDecodeRequest : public DecodeRequest {
public:
    IdentifiedDecodeRequest();
    ~IdentifiedDecodeRequest() override;

    virtual void GetIdentifier(uint8_t (&out)[16]) = 0;
    /** Another request with this identifier ended with `result` (0 or more) while this one waited for it: this one will
     *  not run. */
    virtual void PreviouslyCompletedRequestWithSameIdentifier(const std::shared_ptr<IdentifiedDecodeRequest>& other,
                                                              int result);
};

/** Runs requests first in, first out. Any thread may call everything. Dropping the last handle cancels the requests
 * that wait; those that run come to their end. */
class IdentifiedDecodeQueue {
public:
    virtual ~IdentifiedDecodeQueue();

    /** 0, or 0xA00F0001 when the queue's executor is stopped and the request will not run. */
    virtual int Queue(std::shared_ptr<IdentifiedDecodeRequest> request) = 0;
    /** Cancels every request with this identifier: a waiting one leaves the queue, one that reads gets no computing
     *  phase unless it insists, one that computes is asked to stop. 0. */
    virtual int Cancel(const uint8_t (&id)[16]) = 0;
    virtual void Reserved();
    virtual void CancelAll() = 0;
    /** Returns when no request waits or runs. */
    virtual void WaitUntilIdle() = 0;
};

/** `executor` runs the computing phases, at most `cpuWidth` at once (0 or less: as many as the executor runs); without
 *  one the process's CPU threads do. At most |`ioDepth`| requests read at once, 2 when it is 0. The last argument
 *  changes nothing. */
std::shared_ptr<IdentifiedDecodeQueue>
CreateIdentifiedDecodeQueue(std::shared_ptr<zelcore::threads::AsyncExecutor> executor, int32_t cpuWidth,
                            int32_t ioDepth, bool);

} // namespace QB
