#include "AsyncPlayer.h"

#include "host/DecodeScheduler.h"
#include "host/FrameCache.h"
#include "host/HostReports.h"
#include "host/ResultCodes.h"
#include "zelcore/Utility.h"

#include <algorithm>
#include <chrono>
#include <stdexcept>

namespace {

// Selectors of the asynchronous entry.
constexpr int32_t kInitiate = 0, kFlush = 2, kDelete = 4;

using namespace std::chrono_literals;
constexpr auto kLookForFailuresEvery = 100ms;
// Whoever waited in vain asks for the frame alone, so this costs only time.
constexpr auto kLongestWait = 2s;

size_t CountFramesAhead(const host::FrameFormat& format) {
    // Two or three groups of pictures are then decoded side by side. Larger pictures would push each other out of the
    // cache.
    constexpr size_t kGroupsAhead = 32, kLargestPicture = 1920 * 1088;
    const bool isSmall = size_t{format.width} * format.height <= kLargestPicture;
    return std::max<size_t>(2 * zelcore::utility::CPUCount(), isSmall ? kGroupsAhead : 0);
}

} // namespace

AsyncPlayer::AsyncPlayer(const Clip& clip, const host::FrameFormat& format)
    : mClip(clip), mFormat(format), mFramesAhead(CountFramesAhead(format)) {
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
    if (mImporter.entry(kInitiate, &record) != 0)
        throw std::runtime_error(mClip.GetPath() + ", frame " + std::to_string(frame) + ": the request was refused");
}

host::QPixReference AsyncPlayer::WaitForFrame(int64_t frame) {
    const host::SourceVideoRecord request = mClip.MakeRequest(frame, mFormat, 0);
    const host::FrameKey key{mClip.GetImporterId(),
                             0,
                             static_cast<uint32_t>(frame),
                             {static_cast<const uint8_t*>(request.settings), request.settingsSize},
                             std::nullopt};
    // Pictures that need their neighbours come in the clip's own format, whatever the host asks for.
    const host::FrameRequest anyFormat{mFormat.width, mFormat.height, kInvalidPixelFormat};
    const auto giveUp = std::chrono::steady_clock::now() + kLongestWait;
    while (std::chrono::steady_clock::now() < giveUp) {
        host::QPixReference picture(host::FrameCache::Instance().WaitForFrame(
            key, anyFormat, std::chrono::steady_clock::now() + kLookForFailuresEvery));
        if (picture) {
            host::FrameCache::Instance().Forget(key);
            return picture;
        }
        if (IsLost(frame)) break;
    }
    // It failed, or the cache let it go before its turn. Asked for alone it comes, or says why not.
    return mClip.GetFrame(frame, mFormat);
}

bool AsyncPlayer::IsLost(int64_t frame) const {
    const int64_t ticks = frame * mClip.GetTicksPerFrame();
    // Of a group that cannot be read, the importer tells the user only.
    return mFailedRequests > 0 || !host::HostReports::Instance().GetEvents().empty() ||
           std::ranges::any_of(host::HostReports::Instance().GetFrameErrors(),
                               [&](const host::FrameErrorReport& error) {
                                   return error.importerId == mClip.GetImporterId() && error.ticks == ticks;
                               });
}
