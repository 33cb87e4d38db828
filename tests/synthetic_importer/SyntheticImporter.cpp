/*
 * Answers a host's numbered import calls with made-up clip data. Each call enters at xImportEntry
 * and is matched to a row of kSelectors, which pairs a number with a handler and the place of the
 * instance. Open sets up the instance that later handlers use; its counters make sound and
 * captions depend on the calls before. Frames come straight from GetFrame or, through
 * AnswerAsynchronously, by way of the host's frame cache and error reports.
 */
#include "VmImportModule.h"

#include "HSX/File.h"
#include "Sorvane/Sorvane.h"
#include "host/FrameCache.h"
#include "host/HostReports.h"
#include "host/HostSuites.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Threads.h"

#include <chrono>
#include <thread>

/** An importer whose clips are known without decoding, for tests of the host program.
 *
 *  Every file is a clip of 50 frames, 16 x 8 pixels, 25 a second, with 3 channels of sound; an empty file is none. One
 *  called "slow" shows each frame for half a year, and one called "vast" claims 2^40 of them. A file called as the clip
 *  with ".wav" is kept open, and not listed. Of a clip called "scratched" the sound cannot be read from the second
 *  sample on, and is only read in sequence; nor can its captions behind the first two. One called "unreadable" doesn't
 *  even open.
 *
 *  Frame n has the colour blue n, green 2n, red 255 - n. Sample n of channel c is c + n / 65536. The asynchronous
 *  entry delivers late and out of order, frame 13 not at all, and refuses frame 14. */
namespace {

constexpr int32_t kWidth = 16, kHeight = 8, kFrames = 50, kFramesPerSecond = 25;
constexpr uint32_t kChannels = 3, kSampleRate = 48000, kSamples = 96000;
constexpr int64_t kTicksPerFrame = zelmediatypes::kTicksPerSecond / kFramesPerSecond;
constexpr int32_t kLostFrame = 13, kRefusedFrame = 14;

host::QPixReference MakeFrame(int64_t frame) {
    const uint32_t format = MakePixelFormatName("bgra");
    const auto fullFormat = uint64_t{zelmediatypes::LookupPropertiesForName(format)} << 32 | format;
    host::Picture picture = host::AllocatePicture(fullFormat, kWidth, kHeight);
    // Packed as alpha, red, green, blue from the top byte: frame 10 gives 0xfff5140a. Each part
    // stays in its byte up to frame 127; 2 * 128 would spill into red.
    const uint32_t color = 0xff000000 | uint32_t(255 - frame) << 16 | uint32_t(2 * frame) << 8 | uint32_t(frame);
    SV_FillWithColor(picture.pixels.get(), picture.rowBytes, kWidth, kHeight,
                     SV_ZELPixelFormatToSVPixelFormat(fullFormat), &color, 12);
    return host::QPixReference(host::NewQPix(std::move(picture)));
}

class SyntheticImporter : public VmImportModule<SyntheticImporter> {
public:
    static constexpr char kClassName[] = "SyntheticImporter";
    static std::span<const SelectorRow<SyntheticImporter>> GetSelectors();

    uint32_t mImporterId = 0;
    int32_t mCaptionsRead = 0;
    uint32_t mSamplesRead = 0;
    HSX::File mSound;
};

using Call = SelectorCall<SyntheticImporter>;

/// Fails when the file is open for writing only.
void ReadFile(SyntheticImporter& importer) {
    uint8_t byte;
    uint32_t count;
    importer.mSound.Read(&byte, 1, count);
}

int32_t Open(const Call& call) {
    auto& record = call.Second<host::OpenFileRecord>();
    return CallWithInstance<KeepInstance::unlessFailed>(call, record, [&](SyntheticImporter& importer) -> int32_t {
        uint64_t size = 0;
        // A file whose size can't be read and an empty one get different answers, and both leave
        // before the instance is filled in.
        if (!zelcore::utility::FileUtils::GetFileSize(record.path, size)) return host::kCannotOpenFile;
        if (size == 0) return host::kNoSegments;
        importer.mImporterId = record.importerId;
        const std::u16string path = record.path;
        // The slash makes the whole file name count, so "/clips/unscratched" is an ordinary clip.
        const bool isUnreadable = path.ends_with(u"/unreadable");
        if (isUnreadable || path.ends_with(u"/scratched"))
            importer.mSound.Open(path, HSX::kFileAccessWrite, false);
        else
            importer.mSound.Open(path + u".wav", HSX::kFileAccessRead, false);
        if (isUnreadable) ReadFile(importer);
        return isUnreadable ? host::kNoSegments : host::kNoError;
    });
}

int32_t Describe(const Call& call) {
    auto& record = call.Second<host::FileInformationRecord>();
    // The table gives this selector no place for an instance, so the record is checked here.
    if (!record.instance) return host::kFailed;
    record.hasVideo = record.hasAudio = 1;
    record.video.width = kWidth;
    record.video.height = kHeight;
    record.video.subtypeCode = 0x73796e20;
    record.video.pixelAspectNum = record.video.pixelAspectDen = 1;
    const std::u16string_view path = call.First<host::FileAccessRecord>().path;
    const bool isSlow = path.ends_with(u"/slow"), isVast = path.ends_with(u"/vast");
    // 255 / 4294967041 frames a second makes one frame last about 16.8 million seconds, some 195
    // days.
    record.frameRateNum = isSlow ? 255 : kFramesPerSecond;
    record.frameRateDen = isSlow ? 4294967041 : 1;
    record.videoDuration = isVast ? int64_t{1} << 40 : kFrames;
    record.audioChannels = kChannels;
    record.audioSampleRate = kSampleRate;
    record.audioDuration = kSamples;
    record.isArriRaw = path.ends_with(u"/scratched");
    return host::kNoError;
}

// Offers two sizes: index 0 gives 16 x 8 and asks for another call, index 1 gives 8 x 4 and ends
// the list. GetFrame delivers 16 x 8 in either case.
int32_t GetFrameSize(const Call& call) {
    auto& record = call.First<host::FrameSizeRecord>();
    record.width = kWidth >> record.index;
    record.height = kHeight >> record.index;
    return record.index == 0 ? host::kAskForNextSize : host::kNoError;
}

// The division rounds down, so a time within a frame yields that frame. release() leaves the
// reference with the record instead of dropping it on return.
int32_t GetFrame(const Call& call) {
    auto& record = call.Second<host::SourceVideoRecord>();
    *record.frame = MakeFrame(record.time / kTicksPerFrame).release();
    return host::kNoError;
}

int32_t AnswerAsynchronously(int32_t selector, void* parameter) {
    static const auto executor = zelcore::threads::CreateIOBoundExecutor();
    if (selector == 2) executor->Flush();
    if (selector != 0) return 0;

    const auto& record = *static_cast<const host::AsyncEntryRecord*>(parameter);
    // Id and frame number are copied out here, so the queued task needs neither the record nor the
    // importer to outlive this call.
    const uint32_t importerId = static_cast<SyntheticImporter*>(record.importer)->mImporterId;
    const auto frame = static_cast<uint32_t>(record.video.time / kTicksPerFrame);
    if (frame == kRefusedFrame) return host::kFailed;
    executor->AsyncCall([=] {
        // Frames 0 to 4 wait 0, 2, 4, 1 and 3 ms, so frame 3 can overtake frame 2 when tasks run
        // side by side.
        std::this_thread::sleep_for(std::chrono::milliseconds(frame * 7 % 5));
        // The lost frame yields an error report with its time in place of a picture, whereas the
        // refused one fails before anything is queued.
        if (frame == kLostFrame)
            host::HostReports::Instance().Add(host::FrameErrorReport{importerId, frame * kTicksPerFrame, 0, 0, 0, {}});
        else
            host::FrameCache::Instance().Add({importerId, 0, frame, {}, {}}, MakeFrame(frame).get());
    });
    return 0;
}

int32_t CreateAsyncImporter(const Call& call) {
    auto& record = call.First<host::AsyncImporterRecord>();
    record.entry = AnswerAsynchronously;
    // The instance doubles as the asynchronous importer; AnswerAsynchronously casts this pointer
    // back, so it must stay alive while requests come in.
    record.importer = call.instance;
    return host::kNoError;
}

int32_t ReadAudio(const Call& call) {
    const auto& record = call.Second<host::AudioRequestRecord>();
    if (record.start > 0) ReadFile(*call.instance);
    // Requests add up whatever their start, refused ones too: after 60000 samples, another 60000
    // make 120000 and fail, even from sample 0. Exactly 96000 still passes.
    if ((call.instance->mSamplesRead += record.count) > kSamples) return host::kPastEndOfAudio;
    // Sample 32768 of channel 2 is 2.5. The host must supply a buffer for each of the three
    // channels.
    for (uint32_t channel = 0; channel < kChannels; ++channel)
        for (uint32_t i = 0; i < record.count; ++i)
            record.channels[channel][i] = channel + (record.start + i) / 65536.f;
    return host::kNoError;
}

int32_t GetTimeInfo(const Call& call) {
    std::strcpy(call.Second<host::TimeInfoRecord>().startTimecode, "10:00:00:00");
    return host::kNoError;
}

int32_t GetFiles(const Call& call) {
    auto& record = call.First<host::InputFileListRecord>();
    const void* suite = nullptr;
    host::GetBasicSuite()->AcquireSuite(host::StringSuite::kName, host::StringSuite::kVersion, &suite);
    const std::u16string path(record.path.text, record.path.length);
    const std::u16string files[] = {path, path + u".xmp"};
    // The count comes in as the number of paths to write and goes out as 2, so a call with 0 only
    // asks how many there are.
    for (int32_t i = 0; i < record.count; ++i)
        static_cast<const host::StringSuite*>(suite)->FromUTF16(files[i].c_str(), &record.paths[i]);
    record.count = 2;
    return host::kNoError;
}

int32_t GetDestination(const Call& call) {
    auto& record = call.First<host::DestinationPathRecord>();
    const std::u16string path = std::u16string(record.destination) + u".copy";
    record.path = static_cast<char16_t*>(call.standardParameters->suites->memory->Allocate(2 * path.size() + 2));
    // copy() returns the number of units written and adds no zero, so its result is the index for
    // the closing one.
    record.path[path.copy(record.path, path.size())] = 0;
    return host::kNoError;
}

int32_t Copy(const Call& call) {
    const auto& record = call.First<host::CopyRecord>();
    record.progress(500, 1000, record.hostData);
    return HSX::File::Copy(record.source, record.destination) < 0 ? host::kCopyFailed : host::kNoError;
}

int32_t GetCaption(const Call& call) {
    auto& record = call.Second<host::CaptionPacketRecord>();
    // The third call ends the list, after trying the file. The counter isn't set back, so an
    // instance gives each caption once, at positions 10 and 20.
    if (call.instance->mCaptionsRead == 2) {
        ReadFile(*call.instance);
        return host::kNoMoreCaptions;
    }
    record.position = 10 * ++call.instance->mCaptionsRead;
    record.format = 708;
    record.buffer[0] = 0x96;
    record.buffer[1] = 0x69;
    record.size = 2;
    return host::kNoError;
}

template <int32_t answer>
int32_t Always(const Call&) {
    return answer;
}

constexpr InstancePlace kInFirst{InstancePlace::kFirst, 0}, kInSecond{InstancePlace::kSecond, 0};

// Rows with empty braces name no place for an instance, so their handlers can't count on one: Open
// gets its own through CallWithInstance.
const SelectorRow<SyntheticImporter> kSelectors[] = {
    {0, {}, 0, Always<host::kStarted>},
    {1, {}, 0, Always<host::kNoError>},
    {9,
     {InstancePlace::kSecond, InstancePlace::kItself},
     host::kUnsupported,
     [](const Call& call) {
         // The pointer that CreateAsyncImporter handed out must not be used after this.
         delete call.instance;
         return host::kNoError;
     }},
    {12, kInSecond, host::kFailed,
     [](const Call& call) {
         std::strcpy(call.Second<host::AnalysisRecord>().text, "synthetic");
         return host::kNoError;
     }},
    {14, {}, 0, Always<host::kNoError>},
    {25, {InstancePlace::kSecond, offsetof(host::AudioRequestRecord, instance)}, host::kFailed, ReadAudio},
    {27, kInSecond, host::kFailed,
     [](const Call& call) {
         call.Second<host::NativeFormatRecord>().pixelFormat = MakePixelFormatName("bgra");
         return call.Index() == 0 ? host::kNoError : host::kIndexPastEnd;
     }},
    {39, {}, 0, Open},
    {45, kInFirst, host::kFailed, GetFrameSize},
    {46, kInFirst, host::kFailed, CreateAsyncImporter},
    {47, kInSecond, host::kFailed, GetFrame},
    {51, kInFirst, host::kFailed, Copy},
    {52, kInSecond, host::kFailed, GetTimeInfo},
    {56, kInFirst, host::kFailed, GetDestination},
    {59, kInFirst, host::kFailed, GetFiles},
    {61, kInSecond, host::kFailed, Always<host::kNoError>},
    {62, kInSecond, host::kFailed, GetCaption},
    {63, kInSecond, host::kFailed, Always<host::kNoError>},
    {64, kInSecond, host::kFailed, Always<host::kNoError>},
    {80, {}, 0, Always<host::kNoError>},
    {81, {}, 0, Describe},
};

std::span<const SelectorRow<SyntheticImporter>> SyntheticImporter::GetSelectors() { return kSelectors; }

} // namespace

// C linkage keeps the name unmangled, so the entry can be looked up by name in the built plug-in.
extern "C" int32_t xImportEntry(int32_t selector, void* standardParameters, void* parameter1, void* parameter2) {
    return SyntheticImporter::ImportEntry(selector, static_cast<host::StandardParameters*>(standardParameters),
                                          parameter1, parameter2);
}
