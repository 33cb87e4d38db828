/*
 * Drives a decode queue with scripted requests and checks in which order they read, decode, share
 * and are cancelled, and with which result they end. A Script fixes what a ScriptedRequest answers
 * and at which Gate it stops, so a test can hold one request in a stage while it queues or cancels
 * others. Requests write their steps to a Log, which also counts the ends reported to the decode
 * observer. Take empties the text, so an expectation covers only what happened since the previous
 * Take. Requests keep a reference to the Log and pointers to the gates, so both must outlive them.
 */
#include "host/DecodeScheduler.h"

#include "Quorbit/DecodeRequest.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace DecodeSchedulerTest {
namespace {

using namespace host;
using zelcore::threads::Gate;
using zelcore::utility::Guid;

// The limit of 60 seconds turns a gate that nobody opens into a failed test instead of a hang.
// ASSERT_TRUE leaves only this helper, so the caller carries on after the failure.
void PassThrough(Gate& gate) {
    ASSERT_TRUE(gate.PassThroughUntil(std::chrono::steady_clock::now() + std::chrono::seconds(60)));
}

/** What happened to requests, in order: "read 1", "decode 1" ...; and how each ended. */
class Log {
public:
    Log() {
        // The observer keeps a pointer to this Log, which is why the destructor has to take it
        // away again.
        SetDecodeObserver([this](const Guid& id, int result) {
            uint8_t bytes[16];
            id.GuidToBytes(bytes);
            std::lock_guard lock(mMutex);
            // One byte is enough as the key because GetIdentifier fills all 16 bytes with the same
            // value. Identifiers must therefore stay below 256: 256 would be counted as 0.
            ++mEnds[bytes[0]];
            mResults[bytes[0]] = result;
        });
    }
    ~Log() { SetDecodeObserver({}); }

    void Write(const char* what, int id) {
        std::lock_guard lock(mMutex);
        mText += std::string(what) + ' ' + std::to_string(id) + ' ';
    }
    std::string Take() {
        std::lock_guard lock(mMutex);
        // Reading and emptying happen under one lock, so a step written by another thread lands in
        // this text or in the next, never in neither.
        return std::exchange(mText, {});
    }
    int GetResult(int id) {
        std::lock_guard lock(mMutex);
        // Throws std::out_of_range for a request that has not ended, whereas GetEnds answers 0 for
        // it.
        return mResults.at(id);
    }
    int GetEnds(int id) {
        std::lock_guard lock(mMutex);
        return mEnds[id];
    }

private:
    std::mutex mMutex;
    std::string mText;
    // A repeated identifier adds to its count in mEnds but overwrites its entry in mResults, so
    // GetResult gives the latest end.
    std::map<int, int> mEnds, mResults;
};

// When InitiateIO calls its completion: not at all, before it returns, or from a thread of its
// own.
enum class Completion { None, Inside, Later };

// The defaults describe a request whose read completes inside InitiateIO and whose read and
// decoding both succeed with 0.
struct Script {
    // The answer of InitiateIO itself, which is separate from read, the result handed to the
    // completion.
    int initiated = 0;
    Completion completion = Completion::Inside;
    int read = 0;
    int decoded = 0;
    Gate* untilRead = nullptr;
    Gate* untilDecoded = nullptr;
    // The request opens this gate to tell the test that decoding has begun; it waits at the other
    // two.
    Gate* isDecoding = nullptr;
    int readCancelled = 0;
};

class ScriptedRequest : public QB::IdentifiedDecodeRequest {
public:
    ScriptedRequest(Log& log, int id, Script script) : mLog(log), mId(id), mScript(script) {}
    ~ScriptedRequest() override {
        // Destroying a std::thread that is still joinable ends the program, so the thread of a
        // later completion is joined first.
        if (mCompleter.joinable()) mCompleter.join();
    }

    int InitiateIO(const std::function<void(int)>& completion) override {
        mLog.Write("read", mId);
        // The log entry comes before the wait, so a test that sees "read 2" knows that request 2
        // is inside its read.
        if (mScript.untilRead) PassThrough(*mScript.untilRead);
        if (mScript.completion == Completion::Inside) completion(mScript.read);
        if (mScript.completion == Completion::Later) {
            // The thread gets copies of the completion and the result, since the reference passed
            // in need not outlive this call.
            mCompleter = std::thread([completion, result = mScript.read] { completion(result); });
        }
        return mScript.initiated;
    }
    int DoCPUProcessing() override {
        mLog.Write("decode", mId);
        if (mScript.isDecoding) mScript.isDecoding->Open();
        if (mScript.untilDecoded) PassThrough(*mScript.untilDecoded);
        return mScript.decoded;
    }
    int Cancel() override { return mLog.Write("cancel", mId), 0; }
    int CancelIO() override { return mLog.Write("cancel-read", mId), mScript.readCancelled; }
    // Reports the cancellation as taken but stops nothing: DoCPUProcessing still runs to its end
    // and returns its scripted result.
    int CancelDuringCPUProcessing() override { return mLog.Write("cancel-decode", mId), kCancelTaken; }
    void GetIdentifier(uint8_t (&out)[16]) override { std::fill(std::begin(out), std::end(out), uint8_t(mId)); }
    void PreviouslyCompletedRequestWithSameIdentifier(const std::shared_ptr<QB::IdentifiedDecodeRequest>&,
                                                      int result) override {
        // Writes the shared result where the other entries have the identifier, so "share 7" means
        // a result of 7.
        mLog.Write("share", result);
    }

private:
    Log& mLog;
    const int mId;
    const Script mScript;
    std::thread mCompleter;
};

// The expected texts rely on this queue holding a third request back while the first decodes and
// the second reads.
std::shared_ptr<QB::IdentifiedDecodeQueue> MakeSerialQueue() {
    return QB::CreateIdentifiedDecodeQueue(zelcore::threads::CreateCPUBoundExecutor(), 1, -1, false);
}

// Has to build the same bytes as ScriptedRequest::GetIdentifier, or the queue would find no
// request to cancel.
void CancelRequest(QB::IdentifiedDecodeQueue& queue, int id) {
    uint8_t bytes[16];
    std::fill(std::begin(bytes), std::end(bytes), static_cast<uint8_t>(id));
    queue.Cancel(bytes);
}

TEST(DecodeScheduler, DecodesExactlyWhatWasRead) {
    struct Case {
        const char* what;
        Script script;
        bool isDecoded;
        int result;
    };
    // The script values are the answer of InitiateIO, the kind of completion, the read result and
    // the decode result. An answer of 5 does not stop the decoding, but kNoBuffer does, even in
    // the row where the completion has already reported a good read.
    const Case kCases[] = {
        {"read at once", {0, Completion::Inside, 0}, true, 0},
        {"read later", {0, Completion::Later, 0}, true, 0},
        {"the answer of a read done inside", {5, Completion::Inside, 5}, true, 0},
        {"data complete", {kDataComplete, Completion::None}, true, 0},
        {"read failed at once", {0, Completion::Inside, kOperationFailed}, false, kOperationFailed},
        {"read failed later", {0, Completion::Later, -1}, false, -1},
        {"frame not located", {kOperationFailed, Completion::None}, false, kOperationFailed},
        {"no buffer", {kNoBuffer, Completion::None}, false, kNoBuffer},
        {"completed and refused all the same", {kNoBuffer, Completion::Inside, 0}, false, kNoBuffer},
        {"decoding failed", {0, Completion::Inside, 0, -1}, true, -1},
    };
    Log log;
    const auto queue = MakeSerialQueue();
    for (const Case& test : kCases) {
        // The position in the table gives identifiers 1 to 10. They must differ, as a repeated one
        // could be served by an earlier result instead of being read and decoded.
        const int id = static_cast<int>(&test - kCases) + 1;
        EXPECT_EQ(queue->Queue(std::make_shared<ScriptedRequest>(log, id, test.script)), 0);
        queue->WaitUntilIdle();
        EXPECT_EQ(log.Take().find("decode") != std::string::npos, test.isDecoded) << test.what;
        EXPECT_EQ(log.GetResult(id), test.result) << test.what;
        EXPECT_EQ(log.GetEnds(id), 1) << test.what;
    }
}

TEST(DecodeScheduler, CancelsAccordingToTheStage) {
    Log log;
    Gate decode, read, isDecoding;
    const auto queue = MakeSerialQueue();
    Script decoding, reading;
    decoding.untilDecoded = &decode;
    decoding.isDecoding = &isDecoding;
    reading.untilRead = &read;
    queue->Queue(std::make_shared<ScriptedRequest>(log, 1, decoding));
    // Request 1 has to be decoding before the others are queued, so that the three cancellations
    // meet three different stages.
    PassThrough(isDecoding);
    queue->Queue(std::make_shared<ScriptedRequest>(log, 2, reading));
    queue->Queue(std::make_shared<ScriptedRequest>(log, 3, Script()));
    queue->Queue(std::make_shared<ScriptedRequest>(log, 4, Script()));
    while (log.Take().find("read 2") == std::string::npos) std::this_thread::yield();

    for (const int id : {1, 2, 3}) CancelRequest(*queue, id);
    // Both gates are still closed here, so the stages cannot move on between the cancellations and
    // this check.
    EXPECT_EQ(log.Take(), "cancel-decode 1 cancel-read 2 cancel 3 ");
    read.Open();
    decode.Open();
    queue->WaitUntilIdle();
    // Request 4 was not cancelled and shows that the queue goes on. Request 2 leaves its read
    // without being decoded, and request 3 never starts to read.
    EXPECT_EQ(log.Take(), "read 4 decode 4 ");
    EXPECT_EQ(log.GetResult(1), 0); // it decoded to its end all the same
    EXPECT_EQ(log.GetResult(2), kCancelTaken);
    EXPECT_EQ(log.GetResult(3), kCancelTaken);
}

TEST(DecodeScheduler, ARequestThatReadsMayInsistOnItsEnd) {
    Log log;
    const auto queue = MakeSerialQueue();
    for (const bool insists : {false, true}) {
        Gate read;
        Script script;
        script.untilRead = &read;
        // With kCancelTaken from CancelIO the request is decoded after all and ends with 0; with 0
        // it ends as cancelled once its read is over.
        script.readCancelled = insists ? kCancelTaken : 0;
        queue->Queue(std::make_shared<ScriptedRequest>(log, 1, script));
        while (log.Take().find("read") == std::string::npos) std::this_thread::yield();
        queue->CancelAll();
        read.Open();
        // Besides settling the result, this keeps the gate of this round alive until the request
        // has left it.
        queue->WaitUntilIdle();
        EXPECT_EQ(log.Take(), insists ? "cancel-read 1 decode 1 " : "cancel-read 1 ");
        EXPECT_EQ(log.GetResult(1), insists ? 0 : kCancelTaken);
    }
}

TEST(DecodeScheduler, SharesTheResultOfTheSameRequest) {
    Log log;
    Gate read;
    const auto queue = MakeSerialQueue();
    Script first;
    first.untilRead = &read;
    first.decoded = 7;
    // The closed gate holds the first request in its read until all three are queued, so the other
    // two find it still unfinished.
    for (int i = 0; i < 3; ++i) queue->Queue(std::make_shared<ScriptedRequest>(log, 1, first));
    read.Open();
    queue->WaitUntilIdle();
    EXPECT_EQ(log.Take(), "read 1 decode 1 share 7 share 7 ");
    // Sharing a result still counts as an end for each request: one that decoded and two that
    // shared.
    EXPECT_EQ(log.GetEnds(1), 3);

    // A failed one serves nobody: the next tries itself.
    read.Close();
    Script failing = first;
    // The negative result is not shared, so the second request with identifier 2 reads and decodes
    // for itself.
    failing.decoded = -1;
    queue->Queue(std::make_shared<ScriptedRequest>(log, 2, failing));
    queue->Queue(std::make_shared<ScriptedRequest>(log, 2, first));
    read.Open();
    queue->WaitUntilIdle();
    EXPECT_EQ(log.Take(), "read 2 decode 2 read 2 decode 2 ");
}

TEST(DecodeScheduler, EndsWhatRunsWhenTheQueueIsDropped) {
    Log log;
    Gate read;
    auto queue = MakeSerialQueue();
    Script reading;
    reading.untilRead = &read;
    auto running = std::make_shared<ScriptedRequest>(log, 1, reading);
    const std::weak_ptr<ScriptedRequest> isAlive = running;
    // The test gives up its own pointer here, so isAlive expires as soon as the queue's side lets
    // go of the request.
    queue->Queue(std::move(running));
    queue->Queue(std::make_shared<ScriptedRequest>(log, 2, Script()));
    while (log.Take().find("read 1") == std::string::npos) std::this_thread::yield();
    // Request 1 is still held in its read, so dropping the queue must not wait for it. Request 2
    // has not begun and is cancelled.
    queue.reset();
    EXPECT_EQ(log.Take(), "cancel 2 ");
    // With the queue gone there is no WaitUntilIdle to call; the expiry of the weak pointer tells
    // that request 1 is through.
    read.Open();
    while (!isAlive.expired()) std::this_thread::yield();
    EXPECT_EQ(log.Take(), "decode 1 ");
}

TEST(DecodeScheduler, RefusesWorkForAStoppedExecutor) {
    Log log;
    const auto executor = zelcore::threads::CreateCPUBoundExecutor();
    const auto queue = QB::CreateIdentifiedDecodeQueue(executor, 0, 0, false);
    executor->Stop();
    EXPECT_EQ(queue->Queue(std::make_shared<ScriptedRequest>(log, 1, Script())), kOperationFailed);
    // The refused request must not be left counted as pending, or this call would not return.
    queue->WaitUntilIdle();
}

TEST(DecodeSchedulerThreads, EndEveryRequestOnce) {
    constexpr int kThreads = 8, kRequests = 30; // identifiers 0 to 239
    Log log;
    const auto queue = QB::CreateIdentifiedDecodeQueue(nullptr, -1, -2, false);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
        threads.emplace_back([&, thread] {
            for (int i = 0; i < kRequests; ++i) {
                // Gives each request its own identifier; the highest is 7 * 30 + 29 = 239, which
                // still fits in the one byte the Log uses.
                const int id = thread * kRequests + i;
                Script script;
                script.completion = i % 3 == 0 ? Completion::Later : Completion::Inside;
                queue->Queue(std::make_shared<ScriptedRequest>(log, id, script));
                if (i % 4 == 1) CancelRequest(*queue, id);
                // Reaches the requests of the other threads as well, in whatever stage they are.
                // Each thread does this twice, at i = 10 and i = 21.
                if (i % 11 == 10) queue->CancelAll();
                if (i % 13 == 12) queue->WaitUntilIdle();
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    queue->WaitUntilIdle();
    // Which requests were cancelled depends on timing, so only the number of ends is checked, not
    // the result.
    for (int id = 0; id < kThreads * kRequests; ++id) EXPECT_EQ(log.GetEnds(id), 1) << id;
}

} // namespace
} // namespace DecodeSchedulerTest
