#include "Module/SoundTrackFacts.h"

#include "FileModel/MXFSupport.h"
#include "MetadataLookups.h"
#include "Module/StartTimecode.h"
#include "host/HostRecords.h"
#include "mxf/StructuralMetadata.h"

#include <algorithm>
#include <limits>

namespace Zarquin {

namespace {

struct SampleLayout {
    uint32_t quantizationBits;
    uint32_t bitsPerSample;
    uint32_t type, bigEndianType; ///< the host's codes
};
constexpr SampleLayout kSampleLayouts[] = {{16, 16, 3, 8}, {24, 24, 4, 9}, {32, 32, 5, 10}};
/// A-law is decoded to 16 bits.
constexpr SampleLayout kALawLayout = {8, 16, 3, 3};

uint32_t GetSampleRate(const MSDK::Pro::Types::Rational* rate) {
    if (!rate || rate->denominator() == 0) return 0;
    const float hertz = static_cast<float>(rate->numerator()) / static_cast<float>(rate->denominator());
    constexpr float kHighest = 1 << 30;
    return hertz > 0 && hertz < kHighest ? static_cast<uint32_t>(hertz + 0.5) : 0;
}

} // namespace

uint32_t GetSoundTrackKind(const Structural::EssenceContainerData& container, bool isArriRaw) {
    if (!isArriRaw) return ClassifyEssenceContainer(&container);
    return LacksSoundDescriptor(&container) ? kPictureOnly : kPictureAndSound;
}

bool SetSampleLayout(TrackAudioInfo& info, const Structural::GenericSoundEssenceDescriptor& sound, SampleForm form) {
    info.mNumChannels = sound.channelCount() ? sound.channelCount()->value() : 0;
    info.mSampleRate = GetSampleRate(sound.audioSamplingRate());
    const uint32_t bits = sound.quantizationBits() ? sound.quantizationBits()->value() : 0;
    const auto* layout = std::ranges::find(kSampleLayouts, bits, &SampleLayout::quantizationBits);
    if (form == SampleForm::aLaw && bits == kALawLayout.quantizationBits) layout = &kALawLayout;
    // A damaged number of channels must not size buffers.
    if (layout == std::end(kSampleLayouts) || info.mNumChannels > host::kMaximumAudioChannels) return false;
    info.mBitsPerSample = layout->bitsPerSample;
    info.mSampleType = form == SampleForm::bigEndian ? layout->bigEndianType : layout->type;
    return true;
}

void SetEditRate(TrackAudioInfo& info, const MSDK::Pro::Types::Rational* rate) {
    if (!rate || rate->numerator() < 0 || rate->denominator() <= 0) return;
    info.mEditRateNum = rate->numerator();
    info.mEditRateDen = rate->denominator();
}

void SetLength(TrackAudioInfo& info, int64_t editUnits) {
    if (info.mEditRateNum == 0) return;
    info.mDurationInSamples = ScaleLength(info.mEditRateDen, info.mSampleRate, editUnits, info.mEditRateNum);
    info.mSamplesPerEditUnit = ScaleLength(info.mEditRateDen, info.mSampleRate, 1, info.mEditRateNum);
}

int64_t GetDurationInEditUnits(const Structural::TimelineTrack& track) {
    const auto* sequence = track.sequence();
    return sequence && sequence->duration() ? sequence->duration()->value() : 0;
}

void SetFileFacts(TrackAudioInfo& info, const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata) {
    info.mBitRate = MXFUtils::GetAudioBitRate(metadata);
    GetMaterialPackageNameAndUID(Structural::findPreface(metadata), info.mPackageName, info.mPackageUID);
}

int64_t ScaleLength(int64_t a, int64_t b, int64_t c, int64_t divisor) {
    if (divisor == 0) return 0;
    using Limits = std::numeric_limits<int64_t>;
    return static_cast<int64_t>(std::clamp<__int128>(__int128{a} * b * c / divisor, Limits::min(), Limits::max()));
}

} // namespace Zarquin
