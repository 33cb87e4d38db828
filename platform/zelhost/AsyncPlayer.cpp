#include "AsyncPlayer.h"

#include "Quorbit/Quorbit.h"
#include "host/DecodeScheduler.h"
#include "host/HostReports.h"
#include "zelcore/DebugDatabase.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Utility.h"

#include <algorithm>
#include <chrono>
#include <stdexcept>

namespace {

// Selectors of the asynchronous entry.
constexpr int32_t kInitiate = 0, kFlush = 2, kDelete = 4;

using namespace std::chrono_literals;
constexpr auto kLookForFailuresEvery = 20ms;
// Whoever waited in vain asks for the frame alone, so this costs only time.
constexpr auto kLongestWait = 2s;

/// Beside the one that is shown and the one before it. Some pictures come in the clip's own format.
size_t CountFramesThatFitTheCache(const Clip& clip, const host::FrameFormat& format) {
    constexpr uint64_t kFramesBehind = 2;
    uint64_t bytes = 1;
    for (const VmPixelFormat name : {format.pixelFormat, clip.GetFrameFormat().pixelFormat})
        bytes =
            std::max(bytes, zelmediatypes::PixelFormatSize(QB::SDKToBEPixelFormat(name), format.width, format.height));
    return std::max(host::FrameCache::GetLimit() / bytes, kFramesBehind + 1) - kFramesBehind;
}

size_t CountFramesAhead(const host::FrameFormat& format) {
    // Some groups of pictures are then decoded side by side. Larger pictures would push each other out of the
    // cache.
    constexpr size_t kGroupsAhead = 64, kLargestPicture = 1920 * 1088;
    const bool isSmall = size_t{format.width} * format.height <= kLargestPicture;
    return std::max<size_t>(2 * zelcore::utility::CPUCount(), isSmall ? kGroupsAhead : 0);
}

/// A group of pictures keeps about three processors busy. The importer decodes two at a time unless its host knows
/// better.
void AllowGroupsForAllProcessors() {
    constexpr const char* kKey = "GOPDecoderManager.maximumConcurrentDecodes";
    constexpr uint32_t kProcessorsOfAGroup = 3, kFewestGroups = 2;
    const uint32_t groups = (zelcore::utility::CPUCount() + kProcessorsOfAGroup - 1) / kProcessorsOfAGroup;
    auto& settings = zelcore::debug::DebugDatabase::Instance();
    settings.SetEntry(kKey, settings.GetEntry(kKey, std::to_string(std::max(groups, kFewestGroups))));
}

} // namespace

AsyncPlayer::AsyncPlayer(const Clip& clip, const host::FrameFormat& format)
    : mClip(clip),
      mFormat(format),
      mFramesAhead(std::min(CountFramesAhead(format), CountFramesThatFitTheCache(clip, format))) {
    AllowGroupsForAllProcessors();
    mImporter.instance = clip.GetInstance();
    Check(clip.GetImporter().Call(46, &mImporter), 46, clip.GetPath());
    host::SetDecodeObserver([this](const zelcore::utility::Guid&, int result) {
        // With nothing to do, a request leaves its frame to another one.
        if (result < 0 && result != host::kNothingToDo) ++mFailedRequests;
    });
}

AsyncPlayer::~AsyncPlayer() {
    mImporter.entry(kFlush, mImporter.importer);
    mImporter.entry(kDelete, mImporter.importer);
    host::SetDecodeObserver({});
}

void AsyncPlayer::Request(int64_t frame, double rate) {
    host::AsyncEntryRecord record{};
    record.importer = mImporter.importer;
    record.video = mClip.MakeRequest(frame, mFormat, rate);
    if (mImporter.entry(kInitiate, &record) != 0) ++mFailedRequests;
}

host::QPixReference AsyncPlayer::WaitForFrame(int64_t frame) {
    // Pictures that need their neighbours come in the clip's own format, whatever the host asks for.
    const host::FrameRequest anyFormat{mFormat.width, mFormat.height, kInvalidPixelFormat};
    const auto giveUp = std::chrono::steady_clock::now() + kLongestWait;
    bool mayCome = true;
    do {
        // However long the queues take, asking alone would only decode the frame a second time beside them.
        mayCome = host::HasDecodeRequests() || (mFailedRequests == 0 && std::chrono::steady_clock::now() < giveUp);
        const auto deadline = std::chrono::steady_clock::now() + kLookForFailuresEvery;
        if (QPixHandle picture = host::FrameCache::Instance().WaitForFrame(GetKey(frame), anyFormat, deadline))
            return host::QPixReference(picture);
    } while (mayCome && !IsLost(frame));
    // It failed, or the cache let it go before its turn. Asked for alone it comes, or a neighbour in its place.
    try {
        return mClip.GetFrame(frame, mFormat);
    } catch (const std::runtime_error&) {
        return nullptr;
    }
}

bool AsyncPlayer::IsLost(int64_t frame) const {
    const int64_t ticks = mClip.GetTime(frame);
    return std::ranges::any_of(host::HostReports::Instance().GetFrameErrors(),
                               [&](const host::FrameErrorReport& error) {
                                   return error.importerId == mClip.GetImporterId() && error.ticks == ticks;
                               });
}

void AsyncPlayer::Forget(int64_t frame) const { host::FrameCache::Instance().Forget(GetKey(frame)); }

host::FrameKey AsyncPlayer::GetKey(int64_t frame) const {
    const host::SourceVideoRecord request = mClip.MakeRequest(frame, mFormat, 0);
    return {mClip.GetImporterId(),
            0,
            static_cast<uint32_t>(frame),
            {static_cast<const uint8_t*>(request.settings), request.settingsSize},
            std::nullopt};
}
