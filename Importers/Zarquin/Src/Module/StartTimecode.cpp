#include "Module/StartTimecode.h"

#include "FileModel/MXFSupport.h"
#include "FileModel/WideStringPair.h"
#include "MetadataLookups.h"
#include "Module/SoundTrackFacts.h"
#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"
#include "zelmediatypes/Time.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace Zarquin {

using MSDK::Pro::Metadata::PartitionMetadata;
using MSDK::Pro::Types::Rational;

namespace {

/// Display codes of the host for the frames in one second of timecode.
struct Display {
    int32_t base;
    int32_t wholeRate;
    int32_t dropFrame, nonDropFrame; ///< at 1000/1001 of the rate
};
constexpr Display kDisplays[] = {{24, 100, 110, 110}, {25, 101, 101, 101}, {30, 104, 102, 103},
                                 {48, 113, 113, 113}, {50, 105, 105, 105}, {60, 108, 106, 107}};
constexpr int32_t kHighestBase = 60, kOtherBase = 102, kFrameNumber = 200;

struct Start {
    bool isFound = false;
    int64_t frame = 0;
    int64_t base = 0;
    bool isDropFrame = true;
};

/// Higher ones are sampling rates.
constexpr int32_t kHighestFrameRate = 500;

bool IsValid(const Rational& rate) { return rate.numerator() > 0 && rate.denominator() > 0; }
bool IsFrameRate(const Rational& rate) {
    return IsValid(rate) && rate.numerator() / rate.denominator() <= kHighestFrameRate;
}
int64_t RoundUp(const Rational& rate) {
    return (int64_t{rate.numerator()} - 1 + rate.denominator()) / rate.denominator();
}

Rational GetRate(const WideStringPair& record) {
    return {static_cast<int32_t>(record.mTimecodeRateNum), record.mTimecodeRateDen};
}
void SetRate(WideStringPair& record, const Rational& rate) {
    record.mTimecodeRateNum = rate.numerator();
    record.mTimecodeRateDen = rate.denominator();
}

/// Stands still at the end of the numbers, which damaged files reach.
void MoveOn(Start& start, int64_t frames) { start.frame = std::min(start.frame, INT64_MAX - frames) + frames; }

/// False when the component tells no time. `rate` is that of its track.
bool TakeTimecode(const Structural::TimecodeComponent* component, Rational rate, WideStringPair& record, Start& start) {
    if (!component || !component->startTimecode() || !component->dropFrame() || !component->roundedTimecodeBase())
        return false;
    if (!IsValid(rate)) rate = GetRate(record);
    SetRate(record, MXFUtils::GetTimecodeRate(*component, rate));
    start = {true, *component->startTimecode(), RoundUp(GetRate(record)), *component->dropFrame()};
    return true;
}

/// The track that passes the test, of those in source packages. It gets the package, the track and its first component.
template <class Test>
const Structural::Track* FindSourceTrack(const Structural::Preface& preface, Test isWanted) {
    const auto* storage = preface.contentStorage();
    for (uint32_t p = 0; storage && p < storage->packagesCount(); ++p) {
        const auto* package = dynamic_cast<const Structural::SourcePackage*>(storage->package(p));
        for (uint32_t t = 0; package && t < package->tracksCount(); ++t) {
            const auto* track = package->track(t);
            const auto* sequence = track ? track->sequence() : nullptr;
            const auto* component = sequence ? sequence->structuralComponent(0) : nullptr;
            if (component && isWanted(*package, *track, *component)) return track;
        }
    }
    return nullptr;
}

/// Damaged files give any number.
constexpr int64_t kFarthest = int64_t{1} << 40;

/// A place in the material that a track was made from. It counts in the track's own edit units.
struct Place {
    int64_t position = 0;
    Rational rate{0, 0};
    const Structural::SourceClip* clip = nullptr; ///< names the material

    /// To the nearest edit unit of another rate.
    int64_t CountIn(const Rational& other) const {
        if (!IsValid(rate) || !IsValid(other)) return position;
        const int64_t divisor = int64_t{rate.numerator()} * other.denominator();
        return ScaleLength(position, other.numerator(), rate.denominator(), divisor, divisor / 2);
    }
};

/// Where the first picture or sample that is played comes from. Null has no place.
Place FindPlace(const Structural::Track* track) {
    const auto* timeline = dynamic_cast<const Structural::TimelineTrack*>(track);
    const auto* clip =
        timeline ? dynamic_cast<const Structural::SourceClip*>(timeline->sequence()->structuralComponent(0)) : nullptr;
    if (!clip || !clip->startPosition()) return {};
    return {std::clamp<int64_t>(*clip->startPosition(), 0, kFarthest) + GetOrigin(*track),
            timeline->editRate() ? *timeline->editRate() : Rational(0, 0), clip};
}

/// Takes the timecode that the clip had on its tape, which may be a copy of another one. False when no tape has any.
bool TakeTimecodeOfTape(const PartitionMetadata& metadata, const Structural::Preface& preface, Place place,
                        WideStringPair& record, Start& start) {
    constexpr int kMostCopies = 16; // damaged metadata lead round in circles
    for (int copies = 0; copies < kMostCopies && place.clip && place.clip->sourcePackageID(); ++copies) {
        const auto* tape =
            dynamic_cast<const Structural::GenericPackage*>(metadata.findPackage(*place.clip->sourcePackageID()));
        Structural::TimecodeComponent* component = nullptr;
        Rational rate(0, 0);
        if (MXFUtils::FindTimecodeComponent(tape, metadata, component, rate) &&
            TakeTimecode(component, rate, record, start)) {
            MoveOn(start, place.CountIn(IsFrameRate(rate) ? rate : GetRate(record)));
            return true;
        }
        const auto* id = place.clip->sourceTrackID();
        Place earlier = FindPlace(FindSourceTrack(preface, [&](const auto& package, const auto& track, const auto&) {
            return &package == tape && id && track.trackID() && *track.trackID() == *id;
        }));
        earlier.position += std::min(place.CountIn(earlier.rate), kFarthest);
        place = earlier;
    }
    return false;
}

void FindStart(const std::shared_ptr<PartitionMetadata>& metadata, WideStringPair& record, Start& start) {
    start.base = RoundUp(GetRate(record));
    const auto* preface = Structural::findPreface(metadata);
    if (!preface) return;

    Structural::TimecodeComponent* component = nullptr;
    Rational rate(0, 0);
    if (MXFUtils::FindTimecodeComponent(MXFUtils::FindMaterialPackage(preface), *metadata, component, rate) &&
        TakeTimecode(component, rate, record, start) && start.frame != 0)
        return;

    const auto* position = MXFUtils::GetSourcePackageStartPosition(metadata, rate);
    const Place place = FindPlace(FindSourceTrack(*preface, [&](const auto&, const auto&, const auto& each) {
        const auto* clip = dynamic_cast<const Structural::SourceClip*>(&each);
        return clip && position && clip->startPosition() == position;
    }));
    if (TakeTimecodeOfTape(*metadata, *preface, place, record, start)) return;

    component = MXFUtils::FindClipTimecodeComponent(metadata, rate);
    if (!start.isFound && TakeTimecode(component, rate, record, start)) {
        const bool isSet = start.frame != 0;
        // What is stored of a track, and of its timecode, may begin before the clip.
        const auto* track =
            FindSourceTrack(*preface, [&](const auto&, const auto&, const auto& each) { return &each == component; });
        if (track) MoveOn(start, GetOrigin(*track));
        if (isSet) return;
    }
    // Some writers leave the timecode at 0 and say in the picture's track where on the tape the clip starts.
    if (!position || *position == 0) return;
    if (IsFrameRate(place.rate)) SetRate(record, place.rate);
    rate = GetRate(record);
    if (!IsFrameRate(rate)) return; // a number of samples tells nobody a time
    const bool isDropFrame = start.isDropFrame && rate.numerator() % rate.denominator() != 0;
    start = {true, place.CountIn(rate), RoundUp(rate), isDropFrame};
}

int32_t ChooseDisplay(const Start& start, const WideStringPair& rate) {
    if (start.base > kHighestBase) return kFrameNumber;
    const auto* display = std::ranges::find(kDisplays, start.base, &Display::base);
    if (display == std::end(kDisplays)) return kOtherBase;
    // Whoever counted the start left numbers out as the timecode says, whatever the rate is.
    if (start.isDropFrame) return display->dropFrame;
    return rate.mTimecodeRateNum % rate.mTimecodeRateDen == 0 ? display->wholeRate : display->nonDropFrame;
}

/// Beyond the host's clock it stands still.
zelmediatypes::TickTime GetTime(int64_t frame, const WideStringPair& rate, const zelmediatypes::TimeDisplay& display) {
    constexpr double kLimit = 0x1p62;
    const double frameRate = static_cast<double>(rate.mTimecodeRateNum) / rate.mTimecodeRateDen;
    double ticksPerFrame = frameRate == 0 ? kLimit : zelmediatypes::kTicksPerSecond / frameRate;
    // A timecode counts frames, also where the host has no display that runs at 1000/1001 of the rate.
    if (display.IsFrameNumber() || RoundUp(GetRate(rate)) == display.GetNominalFrameRate())
        ticksPerFrame = static_cast<double>(display.GetTicksPerFrame());
    if (std::abs(static_cast<double>(frame) * ticksPerFrame) >= kLimit)
        return {static_cast<int64_t>(frame < 0 ? -kLimit : kLimit)};
    return zelmediatypes::TickTime::FromFrame(frame, {static_cast<int64_t>(ticksPerFrame)});
}

} // namespace

bool GetStartTimecode(WideStringPair& startTimecode, const std::shared_ptr<PartitionMetadata>& metadata,
                      uint32_t rateNumerator, int32_t rateDenominator, int64_t leadingFrames) {
    if (rateDenominator <= 0) return false;
    startTimecode = {{}, {}, rateNumerator, rateDenominator};
    Start start;
    try {
        FindStart(metadata, startTimecode, start);
        if (start.isFound) {
            // The timecode may count at another rate than the pictures.
            MoveOn(start, std::max<int64_t>(ScaleLength(leadingFrames, rateDenominator, startTimecode.mTimecodeRateNum,
                                                        int64_t{rateNumerator} * startTimecode.mTimecodeRateDen),
                                            0));
            const zelmediatypes::TimeDisplay display(ChooseDisplay(start, startTimecode));
            startTimecode.mTimecode =
                zelmediatypes::TimeToTimecode(GetTime(start.frame, startTimecode, display), display);
        }
        GetSourceTapeName(metadata, startTimecode.mTapeName);
    } catch (const MSDK::Pro::Exceptions::BaseException&) {
        // Of damaged metadata counts what was found so far.
    }
    return start.isFound;
}

bool GetSourceTapeName(const std::shared_ptr<PartitionMetadata>& metadata, std::u16string& name) {
    const auto* preface = Structural::findPreface(metadata);
    const auto* storage = preface ? preface->contentStorage() : nullptr;
    for (uint32_t i = 0; storage && i < storage->packagesCount(); ++i) {
        // What describes no essence stands for something physical.
        const auto* package = dynamic_cast<const Structural::SourcePackage*>(storage->package(i));
        if (!package || package->descriptor() || !package->name()) continue;
        name = package->name()->value();
        if (!name.empty() && name != u"Signature Source Mob") return true;
        name.clear();
    }
    return false;
}

void GetMaterialPackageNameAndUID(const Structural::Preface* preface, std::u16string& name, std::u16string& uid) {
    name.clear();
    uid.clear();
    const auto* package = MXFUtils::FindMaterialPackage(preface);
    if (!package) return;
    // Writers put it there when the user gave no name.
    if (package->name() && !ContainsNoCase(package->name()->value(), u"Material Package"))
        name = package->name()->value();
    if (package->packageUID()) uid = package->packageUID()->toString();
}

} // namespace Zarquin
