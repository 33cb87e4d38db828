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

int64_t RoundUp(const WideStringPair& rate) {
    return (int64_t{rate.mTimecodeRateNum} - 1 + rate.mTimecodeRateDen) / rate.mTimecodeRateDen;
}

/// False for a rate that the metadata lacks.
bool SetRate(WideStringPair& record, const Rational& rate) {
    if (rate.denominator() == 0) return false;
    record.mTimecodeRateNum = rate.numerator();
    record.mTimecodeRateDen = rate.denominator();
    return true;
}

/** A track of a source package begins with what is stored before its origin, and so does the time that it tells.
 *  Answers the origin of the track that has a component which passes the test. */
template <class Test>
int64_t FindSourceOrigin(const std::shared_ptr<PartitionMetadata>& metadata, Test isWanted) {
    const auto* preface = Structural::findPreface(metadata);
    const auto* storage = preface ? preface->contentStorage() : nullptr;
    for (uint32_t p = 0; storage && p < storage->packagesCount(); ++p) {
        const auto* package = dynamic_cast<const Structural::SourcePackage*>(storage->package(p));
        for (uint32_t t = 0; package && t < package->tracksCount(); ++t) {
            const auto* sequence = package->track(t) ? package->track(t)->sequence() : nullptr;
            if (sequence && isWanted(sequence->structuralComponent(0))) return GetOrigin(*package->track(t));
        }
    }
    return 0;
}

/// Stands still at the end of the numbers, which damaged files reach.
void MoveOn(Start& start, int64_t frames) { start.frame = std::min(start.frame, INT64_MAX - frames) + frames; }

void FindStart(const std::shared_ptr<PartitionMetadata>& metadata, WideStringPair& record, Start& start) {
    const Rational kMissing(0, 0);
    start.base = RoundUp(record);

    Rational rate = kMissing;
    const auto* component = MXFUtils::FindClipTimecodeComponent(metadata, rate);
    if (component && component->startTimecode() && component->dropFrame() && component->roundedTimecodeBase()) {
        start = {true, *component->startTimecode(), *component->roundedTimecodeBase(), *component->dropFrame()};
        SetRate(record, rate);
        const bool isSet = start.frame != 0;
        MoveOn(start, FindSourceOrigin(metadata, [&](const auto* each) { return each == component; }));
        if (isSet) return;
    }
    // Some writers leave the timecode at 0 and say in the picture's track where on the tape the clip starts.
    rate = kMissing;
    const auto* position = MXFUtils::GetSourcePackageStartPosition(metadata, rate);
    if (!position || *position == 0) return;
    start.isFound = true;
    start.frame = *position;
    MoveOn(start, FindSourceOrigin(metadata, [&](const auto* each) {
               const auto* clip = dynamic_cast<const Structural::SourceClip*>(each);
               return clip && clip->startPosition() == position;
           }));
    if (SetRate(record, rate)) start.base = RoundUp(record);
}

int32_t ChooseDisplay(const Start& start, const WideStringPair& rate) {
    if (start.base > kHighestBase) return kFrameNumber;
    const auto* display = std::ranges::find(kDisplays, start.base, &Display::base);
    if (display == std::end(kDisplays)) return kOtherBase;
    if (rate.mTimecodeRateNum % rate.mTimecodeRateDen == 0) return display->wholeRate;
    return start.isDropFrame ? display->dropFrame : display->nonDropFrame;
}

/// Beyond the host's clock it stands still.
zelmediatypes::TickTime GetTime(int64_t frame, const WideStringPair& rate, const zelmediatypes::TimeDisplay& display) {
    constexpr double kLimit = 0x1p62;
    const double frameRate = static_cast<double>(rate.mTimecodeRateNum) / rate.mTimecodeRateDen;
    double ticksPerFrame = frameRate == 0 ? kLimit : zelmediatypes::kTicksPerSecond / frameRate;
    // A timecode counts frames, also where the host has no display that runs at 1000/1001 of the rate.
    if (RoundUp(rate) == display.GetNominalFrameRate()) ticksPerFrame = static_cast<double>(display.GetTicksPerFrame());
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
