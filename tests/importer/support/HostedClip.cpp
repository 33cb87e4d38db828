/*
 * Plays the host towards the built plug-in: it sends numbered selectors with filled records and
 * reads the answers out of them. A HostedClip carries the plug-in's instance pointer from call to
 * call, so it has to be opened before it is described, and described before frames or sound are
 * requested. A HostedPlayer gets a separate asynchronous entry for a clip; its pictures arrive in
 * the host's FrameCache under the clip's importerID. Clips refer to their importer and players to
 * their clip, so each must be destroyed before what it refers to.
 */
#include "importer/support/HostedClip.h"

#include "HSX/File.h"
#include "host/FrameCache.h"
#include "support/TestClips.h"
#include "zelcore/ResultCodes.h"
#include "zelmediatypes/Time.h"

#include <atomic>
#include <stdexcept>

namespace test_support {
namespace {

// Each clip gets a number of its own, the first being 9001, because the frame cache tells clips
// apart by it. Purging one clip then leaves the pictures of the others.
uint32_t MakeImporterID() {
    static std::atomic<uint32_t> latest{9000};
    return ++latest;
}

} // namespace

HostedImporter::HostedImporter() : mApplication(BuildFolder() + "/Zarquin.so") {
    host::ImportInformationRecord record{};
    // When this throws, the destructor does not run, so a plug-in that did not start is not sent
    // selector 1 either.
    if (Call(0, &record) != host::kStarted) throw std::runtime_error("the importer does not start");
}

HostedImporter::~HostedImporter() { Call(1); }

HostedClip::HostedClip(const HostedImporter& hostedImporter, const std::string& file)
    : importer(hostedImporter), path(HSX::FromSystemPath(file)), importerID(MakeImporterID()) {}

HostedClip::~HostedClip() {
    // A clip that was never opened has no instance to hand back.
    if (instance) importer.Call(9, nullptr, instance);
    ReleasePrivateData();
    host::FrameCache::Instance().PurgeImporter(importerID);
}

int32_t HostedClip::Open() {
    uint64_t fileHandle = 0;
    host::OpenFileRecord record{};
    record.importId = record.importerId = importerID;
    record.path = path.c_str();
    record.instance = instance;
    const int32_t result = importer.Call(39, &fileHandle, &record);
    // Taken over whatever the result is, so that the destructor also hands back an instance that a
    // failed call left behind.
    instance = record.instance;
    return result;
}

int32_t HostedClip::Describe() {
    // Has to come before the record is cleared, which would lose the only pointer to this memory.
    ReleasePrivateData();
    *information = {};
    return DescribeAgain();
}

// Leaves the record as the last description filled it, private data included, and only sets the
// instance anew.
int32_t HostedClip::DescribeAgain() {
    host::FileAccessRecord access{};
    access.importId = importerID;
    access.path = path.c_str();
    information->instance = instance;
    const int32_t result = importer.Call(81, &access, information.get());
    instance = information->instance;
    return result;
}

void HostedClip::ReleasePrivateData() {
    host::GetStandardParameters()->suites->memory->Release(information->privateData);
    // Cleared because Describe and the destructor both come here; the same memory must not be
    // released twice.
    information->privateData = nullptr;
}

int64_t HostedClip::GetTicksPerFrame() const {
    // Multiplies before it divides, so that rates such as 30000/1001 lose as little as possible.
    // The rate comes from the description; before that the divisor is 0.
    return zelmediatypes::kTicksPerSecond * information->frameRateDen / information->frameRateNum;
}

host::FrameFormat HostedClip::GetOwnFormat() const {
    host::NativeFormatRecord record{};
    Ask(27, record);
    return {static_cast<uint32_t>(information->video.width), static_cast<uint32_t>(information->video.height),
            record.pixelFormat};
}

// Time is given in ticks, the frame number times the ticks per frame. Only one format is offered,
// and the record points to the caller's object.
host::SourceVideoRecord HostedClip::MakeRequest(int64_t frame, const host::FrameFormat& format) const {
    host::SourceVideoRecord record{};
    record.instance = instance;
    record.time = frame * GetTicksPerFrame();
    record.formats = &format;
    record.formatCount = 1;
    record.colorCode = host::FrameColor::kAnyCode;
    return record;
}

host::QPixReference HostedClip::GetPicture(int64_t frame, const host::FrameFormat& format, int32_t* answer) const {
    QPixHandle picture = nullptr;
    host::SourceVideoRecord record = MakeRequest(frame, format);
    record.frame = &picture;
    const int32_t result = importer.Call(47, nullptr, &record);
    if (answer) *answer = result;
    // Wrapped whatever the result is: a call that wrote no picture gives a null reference.
    return host::QPixReference(picture);
}

std::vector<float> HostedClip::ReadSound(int64_t start, uint32_t count) const {
    const uint32_t channelCount = information->audioChannels;
    std::vector<float> samples(size_t{count} * channelCount);
    std::vector<float*> channels;
    // All channels share one buffer, channel i starting at i * count: with 100 samples, channel 1
    // begins at index 100. The vector must not grow after this, as the plug-in writes through
    // these pointers.
    for (uint32_t i = 0; i < channelCount; ++i) channels.push_back(samples.data() + size_t{i} * count);
    host::AudioRequestRecord record{start, count, channels.data(), instance};
    if (importer.Call(25, nullptr, &record) != host::kNoError) throw std::runtime_error("the sound cannot be read");
    return samples;
}

std::string HostedClip::GetStartTimecode() const {
    host::TimeInfoRecord time{};
    Ask(52, time);
    return time.startTimecode;
}

DescribedClip::DescribedClip(const HostedImporter& hostedImporter, const std::string& file)
    : HostedClip(hostedImporter, file) {
    // Describes only after a successful opening. When this throws, the base class is already
    // complete, so its destructor still cleans up.
    if (Open() != host::kNoError || Describe() != host::kNoError) throw std::runtime_error("no clip: " + file);
}

// ---- Playback

namespace {
// Numbers for the entry that selector 46 fills in, not for the plug-in's main entry: 1 cancels a
// frame here, but is what HostedImporter sends at its end there.
enum AsyncSelector { kStart = 0, kCancel = 1, kFlush = 2, kDelete = 4, kAlias = 6 };
}

HostedPlayer::HostedPlayer(const HostedClip& clip) : mClip(clip) {
    mImporter.instance = clip.instance;
    if (clip.importer.Call(46, &mImporter) != host::kNoError) throw std::runtime_error("the clip cannot be played");
}

// Deleting and flushing take the importer pointer itself, while the other selectors take the
// address of a record that contains it.
HostedPlayer::~HostedPlayer() { mImporter.entry(kDelete, mImporter.importer); }

int32_t HostedPlayer::Call(int32_t selector, host::SourceVideoRecord request) const {
    host::AsyncEntryRecord record{};
    record.importer = mImporter.importer;
    record.video = request;
    return mImporter.entry(selector, &record);
}

int32_t HostedPlayer::Start(int64_t frame, const host::FrameFormat& format, double rate) const {
    host::SourceVideoRecord request = mClip.MakeRequest(frame, format);
    request.mode = host::kPlayback;
    request.rate = rate;
    return Call(kStart, request);
}

int32_t HostedPlayer::Cancel(int64_t frame, const host::FrameFormat& format) const {
    return Call(kCancel, mClip.MakeRequest(frame, format));
}

int32_t HostedPlayer::Flush() const { return mImporter.entry(kFlush, mImporter.importer); }

// Goes from frame to ticks and back. If the entry leaves the time alone, `frame` keeps its value.
int32_t HostedPlayer::FindAlias(int64_t& frame, double rate) const {
    host::AliasRecord record{};
    record.importer = mImporter.importer;
    record.time = frame * mClip.GetTicksPerFrame();
    record.rate = rate;
    const int32_t result = mImporter.entry(kAlias, &record);
    frame = record.time / mClip.GetTicksPerFrame();
    return result;
}

host::QPixReference HostedPlayer::WaitForPicture(int64_t frame, std::chrono::milliseconds time) const {
    // Looks in the host's cache and not in the player, so the frame must have been started before.
    // The empty fields leave the format open.
    const host::FrameKey key{mClip.importerID, 0, static_cast<uint32_t>(frame), {}, {}};
    return host::QPixReference(
        host::FrameCache::Instance().WaitForFrame(key, {}, std::chrono::steady_clock::now() + time));
}

} // namespace test_support
