/*
 * Drives the importer plug-in through numbered selectors and turns its result codes into
 * exceptions with a text for the user. An Importer starts the plug-in and must outlive its clips,
 * which keep a reference and still call it when they close. A Clip opens its file, has it
 * described, and then passes the instance it got along with its queries about formats and frames.
 * GetFrame builds its record with MakeRequest, as AsyncPlayer does, so both ask for frames in the
 * same way.
 */
#include "Clip.h"

#include "HSX/File.h"
#include "host/FrameCache.h"
#include "host/HostSuites.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <stdexcept>

namespace {

// Taking the folder from the executable's own link keeps the default path independent of the
// working directory.
std::string GetPluginPath() {
    const auto besideThisProgram = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "Zarquin.so";
    return zelcore::debug::DebugDatabase::Instance().GetEntry("host.Importer", besideThisProgram.string());
}

struct ResultText {
    int32_t result;
    const char* text;
};
constexpr ResultText kResultTexts[] = {
    {host::kCannotOpenFile, "is no MXF file, or too damaged to be read"},
    {host::kOutOfMemory, "not enough memory"},
    {host::kUnknownCodec, "holds a codec that the importer doesn't know"},
    {host::kNotReady, "is not described yet"},
    {host::kCopyStopped, "the copy was stopped"},
    {host::kCopyFailed, "cannot be copied"},
    {host::kNoFramePosition, "no such frame in the file"},
    {host::kNoMetadata, "has no metadata"},
    {host::kNoSegments, "is no clip"},
    {host::kNothingDescribed, "holds neither pictures nor sound"},
};

/// Without "." and "..": the importer finds the other files of a clip by the names of the folders above.
std::filesystem::path GetPlainPath(const std::string& path) {
    // If /a/link points to /c/d, then /a/link/../b is really /c/b, but the plain form says /a/b.
    // When the two aren't the same file, or can't be compared, canonical resolves the links
    // instead.
    const auto absolute = std::filesystem::absolute(path), plain = absolute.lexically_normal();
    std::error_code ignored;
    // Behind a link to a folder ".." leads elsewhere.
    return std::filesystem::equivalent(absolute, plain, ignored) ? plain : std::filesystem::canonical(absolute);
}

} // namespace

// The order matters: a failed read explains more than the code that the importer made of it, so it
// goes first. A code without a text of its own is reported as a number together with the selector.
void Check(int32_t result, int32_t selector, const std::string& subject, const HSX::ReadWatch& reads) {
    if (result == host::kNoError) return;
    if (reads.HasSeenFailure()) throw std::runtime_error(subject + ": " + HSX::ReadWatch::GetLatest());
    if (result == host::kUnsupported)
        throw std::runtime_error(subject + ": the importer doesn't serve selector " + std::to_string(selector));
    for (const ResultText& known : kResultTexts)
        if (known.result == result) throw std::runtime_error(subject + ": " + known.text);
    throw std::runtime_error(subject + ": selector " + std::to_string(selector) + " failed with " +
                             std::to_string(result));
}

Importer::Importer() : mApplication(GetPluginPath()) {
    host::ImportInformationRecord information{};
    // Success is kStarted here, not kNoError, so Check can't judge this call. When this throws,
    // the destructor doesn't run and selector 1 isn't sent.
    if (const int32_t result = Call(0, &information); result != host::kStarted)
        throw std::runtime_error("the importer doesn't start: " + std::to_string(result));
}

Importer::~Importer() { Call(1); }

Clip::Clip(const Importer& importer, const std::string& path)
    : mImporter(importer), mPath(path), mInformation(std::make_unique<host::FileInformationRecord>()) {
    // The importer has one answer for a file that it cannot get at and for one that it cannot make sense of.
    if (::access(path.c_str(), R_OK) != 0)
        throw std::runtime_error(path + ": cannot be opened: " + std::strerror(errno));
    mHostPath = HSX::FromSystemPath(GetPlainPath(path).string());
    // Ids start at 1 and differ between clips, also when several threads open them. The frame
    // cache tells the clips apart by this id.
    static std::atomic<uint32_t> clipCount{0};
    mImporterId = ++clipCount;

    uint64_t fileHandle = 0;
    host::OpenFileRecord open{};
    open.importId = open.importerId = mImporterId;
    open.path = mHostPath.c_str();
    // One watch, begun before the first call, covers both opening and describing.
    const HSX::ReadWatch reads;
    Check(mImporter.Call(39, &fileHandle, &open), 39, mPath, reads);

    // Without the instance of the open clip the importer would describe a new and empty one.
    mInformation->instance = mInstance = open.instance;
    host::FileAccessRecord access{};
    access.importId = mImporterId;
    access.path = mHostPath.c_str();
    // A constructor that throws gets no destructor call, so the clip that selector 39 opened has
    // to be closed here.
    try {
        Check(mImporter.Call(81, &access, mInformation.get()), 81, mPath, reads);
    } catch (...) {
        Close();
        throw;
    }
}

Clip::~Clip() { Close(); }

// Runs from the destructor, or from the constructor when describing fails. The purge goes by
// importer id, so frames of other clips stay in the cache.
void Clip::Close() {
    mImporter.Call(9, nullptr, mInstance);
    host::GetStandardParameters()->suites->memory->Release(mInformation->privateData);
    host::FrameCache::Instance().PurgeImporter(mImporterId);
}

int64_t Clip::GetTicksPerFrame() const {
    const void* suite = nullptr;
    host::GetBasicSuite()->AcquireSuite(host::LegacySuite::kName, host::LegacySuite::kVersion, &suite);
    return static_cast<const host::LegacySuite*>(suite)->GetTicksPerFrame(mInformation->frameRateNum,
                                                                          mInformation->frameRateDen);
}

int64_t Clip::GetTime(int64_t frame) const {
    int64_t time = 0;
    // Frame 3 at 1000 ticks per frame is shown at 3000. A plain signed product that overflows
    // would be undefined behavior; the builtin reports it instead.
    if (__builtin_mul_overflow(frame, GetTicksPerFrame(), &time))
        throw std::runtime_error(mPath + ", frame " + std::to_string(frame) +
                                 ": lies beyond the end of the host's clock");
    return time;
}

std::vector<host::FrameFormat> Clip::GetFormatsOnOffer() const {
    std::vector<host::FrameFormat> formats;
    for (intptr_t index = 0;; ++index) {
        host::NativeFormatRecord record{mInstance, kInvalidPixelFormat};
        // The index itself travels in the pointer argument; it isn't the address of anything. The
        // end of the list also comes as a result code and must be caught before Check, which would
        // throw.
        const int32_t result = mImporter.Call(27, reinterpret_cast<void*>(index), &record);
        if (result == host::kIndexPastEnd) return formats;
        Check(result, 27, mPath);
        // A clip without a codec answers every index.
        if (record.pixelFormat == kInvalidPixelFormat) return formats;
        AddSizesOnOffer(record.pixelFormat, formats);
    }
}

// Asks for one size after another. kAskForNextSize means that this size counts and more follow,
// kNoError that it was the last. Answers of 1920x1080, 1920x1080 and 960x540 add two formats.
void Clip::AddSizesOnOffer(uint32_t pixelFormat, std::vector<host::FrameFormat>& formats) const {
    for (uint32_t index = 0;; ++index) {
        host::FrameSizeRecord record{};
        record.instance = mInstance;
        record.pixelFormat = pixelFormat;
        record.index = index;
        const int32_t result = mImporter.Call(45, &record);
        if (result != host::kAskForNextSize) Check(result, 45, mPath);
        // Some codecs name their full size twice.
        const auto isSame = [&](const host::FrameFormat& known) {
            return known.width == record.width && known.height == record.height && known.pixelFormat == pixelFormat;
        };
        if (record.width && std::ranges::none_of(formats, isSame))
            formats.push_back({record.width, record.height, pixelFormat});
        // The importer asks on for ever about a format without any size.
        if (result == host::kNoError || !record.width) return;
    }
}

host::FrameFormat Clip::GetFrameFormat(uint32_t pixelFormat) const {
    if (!mInformation->hasVideo) throw std::runtime_error(mPath + ": has no pictures");
    const std::vector<host::FrameFormat> formats = GetFormatsOnOffer();
    if (formats.empty()) throw std::runtime_error(mPath + ": comes in no pixel format");
    host::FrameFormat format = formats.front();
    // The size stays that of the first format on offer. Whether the importer offers the requested
    // pixel format isn't checked here.
    if (pixelFormat) format.pixelFormat = pixelFormat;
    return format;
}

host::SourceVideoRecord Clip::MakeRequest(int64_t frame, const host::FrameFormat& format, double rate) const {
    host::SourceVideoRecord record{};
    record.instance = mInstance;
    record.time = GetTime(frame);
    // The record only points to the caller's format, and its settings point into mInformation.
    // Both must live as long as the record is in use, which matters for asynchronous requests.
    record.formats = &format;
    record.formatCount = 1;
    // Without a settings key the settings stay null with size 0. AsyncPlayer::GetKey takes these
    // same bytes for its cache key, so a change here also changes which frames it finds.
    if (!mInformation->sourceSettingsKey.IsEmpty()) {
        record.settings = mInformation->privateData;
        record.settingsSize =
            static_cast<uint32_t>(host::GetStandardParameters()->suites->memory->SizeOf(mInformation->privateData));
    }
    record.colorCode = host::FrameColor::kAnyCode;
    record.mode = rate == 0 ? host::kSingleFrame : host::kPlayback;
    record.rate = rate;
    return record;
}

host::QPixReference Clip::GetFrame(int64_t frame, const host::FrameFormat& format) const {
    const std::string subject = mPath + ", frame " + std::to_string(frame);
    if (frame < 0 || frame >= GetFrameCount())
        throw std::runtime_error(subject + ": there are " + std::to_string(GetFrameCount()) + " frames from 0 on");
    QPixHandle picture = nullptr;
    host::SourceVideoRecord record = MakeRequest(frame, format, 0);
    record.frame = &picture;
    const HSX::ReadWatch reads;
    const int32_t result = mImporter.Call(47, nullptr, &record);
    // The handle goes into the reference before Check can throw, so that no way out leaves a bare
    // handle. A success without a picture is caught separately afterwards.
    host::QPixReference reference(picture);
    Check(result, 47, subject, reads);
    if (!reference) throw std::runtime_error(subject + ": no picture came");
    return reference;
}

std::string FourCharacters(uint32_t code, bool msbFirst) {
    std::string text;
    // 0x61766331 reads "avc1" with msbFirst and "1cva" without. Bytes outside printable ASCII
    // become question marks, so the text can go into a message.
    for (int i = 0; i < 4; ++i) text += static_cast<char>(code >> (msbFirst ? 24 - 8 * i : 8 * i));
    std::ranges::replace_if(
        text, [](char c) { return c < ' ' || c > '~'; }, '?');
    return text;
}
