/*
 * Works out the facts of a sound track from the MXF metadata: sample layout, rates, length, and
 * the sample position of an edit unit. The metadata may be damaged or incomplete, so missing and
 * absurd values end as zero, false or a limited number instead of reaching a division or a buffer
 * size. SetLength and CountSamplesBefore use the rates stored by SetSampleLayout and SetEditRate,
 * so those two come first. The length arithmetic goes through ScaleLength.
 */
#include "Module/SoundTrackFacts.h"

#include "FileModel/MXFSupport.h"
#include "MetadataLookups.h"
#include "Module/StartTimecode.h"
#include "host/HostRecords.h"
#include "mxf/StructuralMetadata.h"

#include <algorithm>
#include <limits>
#include <optional>

namespace Zarquin {

namespace {

// The first field is matched against the file, the second is what readers get: 20-bit samples are
// passed on as 24 bits and share the codes of 24.
struct SampleLayout {
    uint32_t quantizationBits;
    uint32_t bitsPerSample;
    uint32_t type, bigEndianType; ///< the host's codes
};
constexpr SampleLayout kSampleLayouts[] = {{16, 16, 3, 8}, {20, 24, 4, 9}, {24, 24, 4, 9}, {32, 32, 5, 10}};
/// A-law is decoded to 16 bits.
constexpr SampleLayout kALawLayout = {8, 16, 3, 3};

/// Null when nobody reads samples of that size.
const SampleLayout* FindSampleLayout(uint32_t bits, SampleForm form) {
    // A-law with another size falls through to the table, while 8 bits without A-law finds nothing
    // there.
    if (form == SampleForm::aLaw && bits == kALawLayout.quantizationBits) return &kALawLayout;
    const auto* layout = std::ranges::find(kSampleLayouts, bits, &SampleLayout::quantizationBits);
    return layout == std::end(kSampleLayouts) ? nullptr : layout;
}

// Rounds to whole hertz: 44100000/1001 is about 44055.94 and gives 44056. The upper limit keeps
// the conversion to an integer in range, and 0 stands for an unusable rate.
uint32_t GetSampleRate(const MSDK::Pro::Types::Rational* rate) {
    if (!rate || rate->denominator() == 0) return 0;
    const float hertz = static_cast<float>(rate->numerator()) / static_cast<float>(rate->denominator());
    constexpr float kHighest = 1 << 30;
    return hertz > 0 && hertz < kHighest ? static_cast<uint32_t>(hertz + 0.5) : 0;
}

/// How much of a track the clip plays, in the edit units of that track; none when the material package does not tell.
std::optional<int64_t> FindPlayedLength(const Structural::Preface& preface,
                                        const Structural::EssenceContainerData& container,
                                        const Structural::TimelineTrack& track) {
    constexpr uint32_t kMost = 2 * host::kMaximumAudioChannels; // room for pictures, timecodes and data
    const auto* material = MXFUtils::FindMaterialPackage(&preface);
    const std::u16string package = GetLinkedPackageName(&container);
    // A count of 0 skips the loop when the package, the track's ID or its edit rate is missing, so
    // the loop may use them unchecked.
    const uint32_t count = material && track.trackID() && track.editRate() ? material->tracksCount() : 0;
    for (uint32_t i = 0; i < std::min(count, kMost); ++i) {
        const auto* player = dynamic_cast<const Structural::TimelineTrack*>(material->track(i));
        const auto* sequence = player && player->editRate() ? player->sequence() : nullptr;
        // Looks at the first component of the sequence alone.
        const auto* clip =
            sequence ? dynamic_cast<const Structural::SourceClip*>(sequence->structuralComponent(0)) : nullptr;
        if (!clip || !clip->sourcePackageID() || !clip->sourceTrackID() || !clip->duration() ||
            clip->duration()->value() <= 0)
            continue;
        // A track number is unique just within its package, so both have to match.
        if (clip->sourceTrackID()->value() != track.trackID()->value() ||
            clip->sourcePackageID()->toString() != package)
            continue;
        // Converts from the player's edit units to those of the track. Example: 100 units at 25/1
        // on a track at 48000/1 give 100 * 48000 / 25 = 192000.
        return ScaleLength(clip->duration()->value(), track.editRate()->numerator(), player->editRate()->denominator(),
                           int64_t{track.editRate()->denominator()} * player->editRate()->numerator());
    }
    return std::nullopt;
}

} // namespace

// ARRI raw clips are judged by the sound descriptor alone, so they have just two possible answers.
uint32_t GetSoundTrackKind(const Structural::EssenceContainerData& container, bool isArriRaw) {
    if (!isArriRaw) return ClassifyEssenceContainer(&container);
    return LacksSoundDescriptor(&container) ? kPictureOnly : kPictureAndSound;
}

// The channel count and sample rate are stored even when the answer is false; the sample size and
// type are then left as they were.
bool SetSampleLayout(TrackAudioInfo& info, const Structural::GenericSoundEssenceDescriptor& sound, SampleForm form) {
    info.mNumChannels = sound.channelCount() ? sound.channelCount()->value() : 0;
    info.mSampleRate = GetSampleRate(sound.audioSamplingRate());
    const SampleLayout* layout =
        FindSampleLayout(sound.quantizationBits() ? sound.quantizationBits()->value() : 0, form);
    // A damaged number of channels must not size buffers.
    if (!layout || info.mNumChannels > host::kMaximumAudioChannels) return false;
    info.mBitsPerSample = layout->bitsPerSample;
    info.mSampleType = form == SampleForm::bigEndian ? layout->bigEndianType : layout->type;
    return true;
}

void SetEditRate(TrackAudioInfo& info, const MSDK::Pro::Types::Rational* rate) {
    if (!rate || rate->numerator() < 0 || rate->denominator() <= 0) return;
    info.mEditRateNum = rate->numerator();
    info.mEditRateDen = rate->denominator();
    // Half of the divisor that CountSamplesBefore uses, so 30000/1001 gives 15000.
    info.mRounding = info.mEditRateNum / 2; // to the nearest sample
}

void SetLength(TrackAudioInfo& info, int64_t editUnits) {
    // The numerator becomes the divisor here, and SetEditRate lets 0 through. Example at 48000 Hz
    // and 25/1: 1920 samples per edit unit, and 100 units last 192000.
    if (info.mEditRateNum == 0) return;
    info.mDurationInSamples = ScaleLength(info.mEditRateDen, info.mSampleRate, editUnits, info.mEditRateNum);
    info.mSamplesPerEditUnit = ScaleLength(info.mEditRateDen, info.mSampleRate, 1, info.mEditRateNum);
}

TrackSpan GetTrackSpan(const Structural::Preface& preface, const Structural::EssenceContainerData& container,
                       const Structural::TimelineTrack& track) {
    const auto* sequence = track.sequence();
    const int64_t origin = GetOrigin(track),
                  duration = sequence && sequence->duration() ? sequence->duration()->value() : 0;
    if (origin == 0 || duration < 0) return {origin, duration};
    // Writers differ in whether the duration of a track counts what lies before its origin.
    return {origin,
            std::clamp<int64_t>(FindPlayedLength(preface, container, track).value_or(duration - origin), 0, duration)};
}

// The cadence table holds running totals, with the sum of a full cycle at index kLength. Example
// with a cycle of 5 and totals 0, 1602, 3203, 4805, 6406, 8008: edit unit 7 is one cycle plus two
// units, 8008 + 3203 = 11211. Without a usable table the rates decide: 7 * 48000 * 1001 / 30000 is
// 11211.2, which rounds to the same number.
int64_t CountSamplesBefore(const TrackAudioInfo& info, int64_t editUnit) {
    constexpr int64_t kLength = TrackAudioInfo::kCadenceLength, kMost = int64_t{1} << 56;
    int64_t samples = 0;
    if (std::ssize(info.mCadence) > kLength && info.mCadence[kLength] != 0)
        samples = std::min(ScaleLength(editUnit / kLength, info.mCadence[kLength], 1, 1), kMost) +
                  info.mCadence[editUnit % kLength];
    else
        samples = ScaleLength(editUnit, info.mSampleRate, info.mEditRateDen, info.mEditRateNum, info.mRounding);
    return std::min(samples, kMost); // damaged files give any numbers, and positions are added to this one
}

void SetFileFacts(TrackAudioInfo& info, const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata) {
    info.mBitRate = MXFUtils::GetAudioBitRate(metadata);
    GetMaterialPackageNameAndUID(Structural::findPreface(metadata), info.mPackageName, info.mPackageUID);
}

// Computes a * b * c / divisor in 128 bits, so an intermediate product may exceed 64 bits, and
// limits the result to the range of int64_t. The division cuts off towards zero; a rounding of
// half the divisor gives the nearest value for positive input, as in 5 / 2 = 2 but (5 + 1) / 2 =
// 3.
int64_t ScaleLength(int64_t a, int64_t b, int64_t c, int64_t divisor, int64_t rounding) {
    if (divisor == 0) return 0;
    using Limits = std::numeric_limits<int64_t>;
    return static_cast<int64_t>(
        std::clamp<__int128>((__int128{a} * b * c + rounding) / divisor, Limits::min(), Limits::max()));
}

} // namespace Zarquin
