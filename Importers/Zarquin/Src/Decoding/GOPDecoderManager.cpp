#include "Decoding/GOPDecoderManager.h"

#include "Codecs/EssenceDescriptor.h"
#include "HostFrames.h"
#include "zelcore/Debug.h"

#include <algorithm>
#include <chrono>
#include <string>

namespace Zarquin {

using zelcore::threads::ScopedLock;

namespace {

constexpr const char* kTraceCategory = "GOPDecoderManager";
/// Groups that wait to be decoded while more are read.
constexpr size_t kMostReadAhead = 6;

using Decoder = std::shared_ptr<GOPDecoder>;
using Decoders = std::list<Decoder>;

/// One of the two kinds of work that a group needs.
struct Phase {
    const char* name;
    std::shared_ptr<zelcore::threads::AsyncExecutor> executor;
    bool (GOPDecoder::*run)();
};
const Phase& ReadPhase() {
    static const Phase phase{"Read", zelcore::threads::CreateIOBoundExecutor(), &GOPDecoder::ReadGOP};
    return phase;
}
const Phase& DecodePhase() {
    static const Phase phase{"Decode", zelcore::threads::CreateCPUBoundExecutor(), &GOPDecoder::DecodeGOP};
    return phase;
}

/// Those that have not ended yet, of all files.
std::atomic<int64_t> gStartedPhases = 0;

std::string DescribeFrames(const GOPDecoder& decoder) {
    return std::to_string(decoder.GetFirstDeliverableFrame()) + "-" + std::to_string(decoder.GetLastDeliverableFrame());
}

void Run(const Phase& phase, GOPDecoder& decoder) {
    ZEL_TRACE(kTraceCategory, 6, phase.name << " started for " << DescribeFrames(decoder));
    try {
        (decoder.*phase.run)();
    } catch (const std::exception& exception) { // such as a lack of memory
        zelcore::logging::LogException(exception, "GOPDecoderManager");
        decoder.Complete();
    }
    ZEL_TRACE(kTraceCategory, 6, phase.name << " done for " << DescribeFrames(decoder));
}

/// Moves one group on, if possible one for which somebody waits, and lets an executor work on it.
void Start(const Phase& phase, Decoders& from, Decoders& to) {
    auto next = std::ranges::find_if(from, [](const Decoder& decoder) { return decoder->HasWaiter(); });
    if (next == from.end()) next = from.begin();
    to.splice(to.end(), from, next);
    ZEL_TRACE(kTraceCategory, 7, phase.name << " queued for " << DescribeFrames(**next));
    ++gStartedPhases;
    const bool isTaken = phase.executor->AsyncCall([&phase, decoder = *next] {
        Run(phase, *decoder);
        --gStartedPhases;
    });
    if (!isTaken) --gStartedPhases;
}

template <class Condition>
void MoveIf(Decoders& from, Decoders& to, const Condition& condition) {
    for (auto next = from.begin(); next != from.end();) {
        const auto decoder = next++;
        if (condition(**decoder)) to.splice(to.end(), from, decoder);
    }
}

/// Waits for a few seconds at most.
void WaitAtGate(zelcore::threads::Gate& gate, int64_t frame, uint32_t width) {
    using std::chrono::milliseconds;
    constexpr int kWaits = 3;
    constexpr milliseconds kUsualWait(2000), kLongestWait(60000);
    constexpr uint32_t kUsualWidth = 2048; // above, pictures take longer
    const milliseconds wait = std::min(kLongestWait, kUsualWait * std::max(width, kUsualWidth) / kUsualWidth);
    for (int i = 0; i < kWaits; ++i) {
        if (gate.PassThroughUntil(std::chrono::steady_clock::now() + wait)) return;
        if (i == 0)
            ZEL_TRACE("GOPDecoder", 5,
                      "Synchronous decode for frame " << frame << " is taking longer than " << wait.count() << "ms");
    }
}

} // namespace

GOPDecoderManager::GOPDecoderManager() = default;
GOPDecoderManager::~GOPDecoderManager() = default;

bool GOPDecoderManager::DecodeRequest(int64_t frame, FrameSize size, uint32_t importerID,
                                      const std::shared_ptr<MediaFileDescriptor>& file,
                                      const std::shared_ptr<EssenceDescriptor>& essence,
                                      std::span<const uint8_t> settings, const VmSDKGuid& colorSpace,
                                      bool partialDecode, QPixHandle* picture) {
    const char* kind = picture ? "(synchronous): " : ": ";
    const Importer::HostFrames hostFrames(importerID, Importer::CopySettings(settings), colorSpace);
    const auto takeFromCache = [&] {
        host::QPixReference cached = hostFrames.Find(frame, {size.mWidth, size.mHeight, essence->mPixelFormat});
        const bool isCached = cached != nullptr;
        if (picture) *picture = cached.release();
        return isCached;
    };
    if (takeFromCache()) {
        ZEL_TRACE(kTraceCategory, 8, "Decode request already complete " << kind << frame);
        return true;
    }

    GOPDecoder::GateSlot gate;
    const auto isTakenBy = [&](const Decoder& decoder) {
        return decoder->GetHostFrames().GetIdentifier() == hostFrames.GetIdentifier() &&
               decoder->RegisterOfficialDecodeRequest(frame, size, picture ? &gate : nullptr, partialDecode);
    };
    std::unique_lock requestLock(mRequestMutex);
    const bool isInFlight = std::ranges::any_of(CollectDecoders(), isTakenBy);
    if (isInFlight && !picture)
        ZEL_TRACE(kTraceCategory, 8, "Decode already in flight: " << frame);
    else
        ZEL_TRACE(kTraceCategory, 8, "Decode request " << kind << frame << (isInFlight ? "" : " (new)"));
    if (!isInFlight && !takeFromCache()) { // a group may have been completed meanwhile
        const auto decoder = std::make_shared<GOPDecoder>(essence, file, hostFrames, picture != nullptr);
        if (!decoder->FindGOP(frame) || !isTakenBy(decoder)) return false;
        const ScopedLock lock(mMutex, "GOPDecoderManager::DecodeRequest.Insert");
        mQueued.push_back(decoder);
    }
    requestLock.unlock();
    ServiceQueue();
    if (gate) WaitAtGate(*gate, frame, size.mWidth);
    if (picture && !*picture) takeFromCache();
    return true;
}

std::vector<Decoder> GOPDecoderManager::CollectDecoders() {
    const ScopedLock lock(mMutex, "GOPDecoderManager::ServiceQueue");
    std::vector<Decoder> decoders;
    for (const Decoders* list : {&mDecoding, &mReadyToDecode, &mReading, &mQueued})
        decoders.insert(decoders.end(), list->begin(), list->end());
    return decoders;
}

void GOPDecoderManager::ServiceQueue() {
    const int32_t mostDecodes =
        zelcore::debug::DebugDatabase::Instance().GetInteger("GOPDecoderManager.maximumConcurrentDecodes", 2);
    Decoders complete; // they may take time to die, which the others need not wait for
    const ScopedLock lock(mMutex, "GOPDecoderManager::ServiceQueue");
    MoveIf(mDecoding, complete, std::mem_fn(&GOPDecoder::IsComplete));
    MoveIf(mReading, complete, std::mem_fn(&GOPDecoder::IsComplete));
    MoveIf(mReading, mReadyToDecode, std::mem_fn(&GOPDecoder::IsReadDone));
    while (!mReadyToDecode.empty() && std::ssize(mDecoding) < mostDecodes)
        Start(DecodePhase(), mReadyToDecode, mDecoding);
    if (!mQueued.empty() && mReading.empty() && mReadyToDecode.size() < kMostReadAhead)
        Start(ReadPhase(), mQueued, mReading);
}

bool GOPDecoderManager::HasWaiter() {
    return std::ranges::any_of(CollectDecoders(), [](const Decoder& decoder) { return decoder->HasWaiter(); });
}

void GOPDecoderManager::CancelFrame(int64_t frame, FrameSize size) {
    for (const Decoder& decoder : CollectDecoders()) decoder->CancelFrameInGOP(frame, size);
}

void GOPDecoderManager::CancelAllFrames() {
    for (const Decoder& decoder : CollectDecoders()) decoder->CancelAllFrames();
}

void GOPDecoderManager::FinishGroups() {
    for (ServiceQueue(); !CollectDecoders().empty(); ServiceQueue())
        for (const Phase* phase : {&ReadPhase(), &DecodePhase()}) phase->executor->FinishQueuedWork();
}

void GOPDecoderManager::FinishWork() {
    // The end of one phase starts the next, on the other executor.
    for (bool isLastRound = false; !isLastRound;) {
        isLastRound = gStartedPhases == 0;
        for (const Phase* phase : {&ReadPhase(), &DecodePhase()}) phase->executor->FinishQueuedWork();
    }
}

} // namespace Zarquin
