#include "Decoding/GOPDecoderManager.h"

#include "Codecs/EssenceDescriptor.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HostFrames.h"
#include "zelcore/Debug.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <ranges>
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

/// The groups of all files, those that were asked for or came to rest last at the end.
class AllGroups {
public:
    void Add(const Decoder& group) {
        const std::lock_guard lock(mMutex);
        const auto isSame = [&](const auto& each) { return !each.owner_before(group) && !group.owner_before(each); };
        std::erase_if(mGroups, [&](const auto& each) { return each.expired() || isSame(each); });
        mGroups.push_back(group);
    }
    std::vector<Decoder> Get() const {
        const std::lock_guard lock(mMutex);
        std::vector<Decoder> groups;
        for (const auto& each : mGroups)
            if (auto group = each.lock()) groups.push_back(std::move(group));
        return groups;
    }

private:
    mutable std::mutex mMutex;
    std::vector<std::weak_ptr<GOPDecoder>> mGroups;
};
AllGroups gGroups;

/** Each keeps the pictures of its decoder. All together may take a part of what the host grants its cache. Beyond that,
 *  those of played files lend their decoders to the pool, which keeps some anyway, and go on if they are still there.
 *  Those of one file are few: who jumps about in a clip rarely comes back, and new decoders cost more than ones that
 * are used again. */
void LimitRestingGroups() {
    constexpr double kMostGroups = 16, kPicturesOfAGroup = 16, kPartOfCache = 4;
    constexpr int kMostGroupsOfFile = 2;
    const std::vector<Decoder> groups = gGroups.Get();
    std::map<const MediaFileDescriptor*, int> groupsOfFile;
    double used = 0;
    for (const Decoder& group : std::views::reverse(groups)) {
        if (!group->IsResting()) continue;
        const bool isFirst = used == 0;
        const auto capacity = static_cast<double>(std::max<uint64_t>(group->GetCacheCapacity(), 1));
        used += std::max(1 / kMostGroups, kPicturesOfAGroup * kPartOfCache / capacity);
        const auto file = group->GetFile();
        const bool hasRoom = isFirst || used <= 1;
        const bool mayRest = hasRoom || (file && file->GetGOPDecoderManager().IsPlayed());
        if (++groupsOfFile[file.get()] <= kMostGroupsOfFile && mayRest && group->KeepDecoder(hasRoom)) continue;
        group->EndRest();
        if (file) file->GetGOPDecoderManager().ServiceQueue();
    }
}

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
void Start(const Phase& phase, Decoders& from, Decoders& to, const PictureWork& work) {
    auto next = std::ranges::find_if(from, [](const Decoder& decoder) { return decoder->HasWaiter(); });
    if (next == from.end()) next = from.begin();
    to.splice(to.end(), from, next);
    ZEL_TRACE(kTraceCategory, 7, phase.name << " queued for " << DescribeFrames(**next));
    ++gStartedPhases;
    const bool isTaken = phase.executor->AsyncCall([&phase, decoder = *next, work] {
        if (const auto permit = work.Begin()) {
            Run(phase, *decoder);
        } else {
            decoder->GiveUp(); // whoever closes the manager may not have come to this one yet
            decoder->Complete();
        }
        if (decoder->IsResting()) {
            gGroups.Add(decoder);
            LimitRestingGroups();
        }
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

/// Waits for a few seconds at most; false when the gate is still closed then.
bool WaitAtGate(zelcore::threads::Gate& gate, int64_t frame, uint32_t width) {
    using std::chrono::milliseconds;
    constexpr int kWaits = 3;
    constexpr milliseconds kUsualWait(2000), kLongestWait(60000);
    constexpr uint32_t kUsualWidth = 2048; // above, pictures take longer
    const milliseconds wait = std::min(kLongestWait, kUsualWait * std::max(width, kUsualWidth) / kUsualWidth);
    for (int i = 0; i < kWaits; ++i) {
        if (gate.PassThroughUntil(std::chrono::steady_clock::now() + wait)) return true;
        if (i == 0)
            ZEL_TRACE("GOPDecoder", 5,
                      "Synchronous decode for frame " << frame << " is taking longer than " << wait.count() << "ms");
    }
    return false;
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
    if (!mWork.Begin()) return false;
    const bool isInFlight = std::ranges::any_of(CollectDecoders(), isTakenBy);
    if (isInFlight && !picture)
        ZEL_TRACE(kTraceCategory, 8, "Decode already in flight: " << frame);
    else
        ZEL_TRACE(kTraceCategory, 8, "Decode request " << kind << frame << (isInFlight ? "" : " (new)"));
    if (!isInFlight && !takeFromCache()) { // a group may have been completed meanwhile
        const auto decoder = std::make_shared<GOPDecoder>(essence, file, hostFrames);
        if (!decoder->FindGOP(frame) || !isTakenBy(decoder)) return false;
        const ScopedLock lock(mMutex, "GOPDecoderManager::DecodeRequest.Insert");
        mQueued.push_back(decoder);
        ++mGroupCount;
        gGroups.Add(decoder);
    }
    requestLock.unlock();
    ServiceQueue();
    if (gate && !WaitAtGate(*gate, frame, size.mWidth))
        for (const Decoder& decoder : CollectDecoders()) decoder->StopWaiting(frame, gate);
    if (picture && !*picture) takeFromCache();
    return true;
}

std::vector<Decoder> GOPDecoderManager::CollectDecoders() {
    const ScopedLock lock(mMutex, "GOPDecoderManager::ServiceQueue");
    std::vector<Decoder> decoders;
    for (const Decoders* list : {&mDecoding, &mResting, &mReadyToDecode, &mReading, &mQueued})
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
    MoveIf(mResting, complete, std::mem_fn(&GOPDecoder::IsComplete));
    MoveIf(mDecoding, mResting, std::mem_fn(&GOPDecoder::IsResting));
    MoveIf(mResting, mReadyToDecode, std::mem_fn(&GOPDecoder::TakeUpAgain));
    MoveIf(mReading, mReadyToDecode, std::mem_fn(&GOPDecoder::IsReadDone));
    while (!mReadyToDecode.empty() && std::ssize(mDecoding) < mostDecodes)
        Start(DecodePhase(), mReadyToDecode, mDecoding, mWork);
    if (!mQueued.empty() && mReading.empty() && mReadyToDecode.size() < kMostReadAhead)
        Start(ReadPhase(), mQueued, mReading, mWork);
}

bool GOPDecoderManager::HasWaiter() {
    return std::ranges::any_of(CollectDecoders(), [](const Decoder& decoder) { return decoder->HasWaiter(); });
}

void GOPDecoderManager::CancelFrame(int64_t frame, FrameSize size, const zelcore::utility::Guid& hostFrames) {
    for (const Decoder& decoder : CollectDecoders())
        if (decoder->GetHostFrames().GetIdentifier() == hostFrames) decoder->CancelFrameInGOP(frame, size);
}

void GOPDecoderManager::CancelAllFrames() {
    for (const Decoder& decoder : CollectDecoders()) decoder->CancelAllFrames();
    ServiceQueue();
}

void GOPDecoderManager::EndWorkForLater() {
    for (const Decoder& decoder : CollectDecoders()) decoder->EndWorkForLater();
    ServiceQueue();
}

void GOPDecoderManager::Close() {
    {
        const std::lock_guard lock(mRequestMutex); // a request that is being taken on is seen below
        mWork.Refuse();
    }
    for (const Decoder& decoder : CollectDecoders()) decoder->GiveUp();
    ServiceQueue();
    mWork.Finish();
}

void GOPDecoderManager::FinishWork() {
    for (const Decoder& decoder : gGroups.Get()) {
        decoder->GiveUp();
        if (const auto file = decoder->GetFile()) file->GetGOPDecoderManager().ServiceQueue();
    }
    // The end of one phase starts the next, on the other executor.
    for (bool isLastRound = false; !isLastRound;) {
        isLastRound = gStartedPhases == 0;
        for (const Phase* phase : {&ReadPhase(), &DecodePhase()}) phase->executor->FinishQueuedWork();
    }
}

} // namespace Zarquin
