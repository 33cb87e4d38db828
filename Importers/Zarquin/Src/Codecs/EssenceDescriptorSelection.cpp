/*
 * Chooses the codec family that can describe the picture of an opened MXF file. FillContext first
 * gathers the metadata objects that the choice needs, then FindSequence and FindDuration work out
 * the clip length. After that the prototypes are tried in list order, and the first one that
 * matches the coding label, clones itself and analyzes the file successfully is returned. An empty
 * result means that required metadata are missing or that no prototype succeeded. The context
 * keeps the partition metadata alive, since it holds plain pointers into them.
 */
#include "Codecs/EssenceDescriptorSelection.h"

#include "CameraRaw/ArriRawPictureEssenceDescriptor.h"
#include "Codecs/EssenceDescriptor.h"
#include "Codecs/IEssenceDescriptorSupport.h"
#include "Codecs/PictureCodingLabels.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/OperationalPatterns.h"
#include "MetadataLookups.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"

namespace Zarquin {

namespace Structural = MSDK::Pro::Metadata::Structural;
using MSDK::Pro::Metadata::PartitionMetadata;

namespace {

void ReadIdentification(const Structural::Preface& preface, EssenceFileContext& context) {
    // Only the first identification is consulted. Without one the names stay empty, and the later
    // tests for a company simply fail.
    if (const auto* identification = preface.identification(0)) {
        context.mCompanyName = ValueOr(identification->companyName(), std::u16string());
        context.mProductName = ValueOr(identification->productName(), std::u16string());
        context.mVersionString = ValueOr(identification->versionString(), std::u16string());
    }
    if (const auto* pattern = preface.operationalPattern()) {
        context.mOperationalPattern = pattern->toString();
        context.mOperationalPatternKind = GetOperationalPatternKind(context.mOperationalPattern);
    }
}

std::shared_ptr<const Structural::GenericPictureEssenceDescriptor>
FindPictureDescriptor(const EssenceFileContext& context, bool isArriRaw, IEssenceDescriptorSupport* support) {
    if (isArriRaw) {
        std::shared_ptr<ArriRawPictureEssenceDescriptor> descriptor;
        // For ARRIRAW the descriptor comes from the support object and not from the partition
        // metadata. Without support the result is null, and FillContext gives up.
        if (support) support->GetArriPartitionObject(descriptor);
        return descriptor;
    }
    const auto* descriptor = MXFUtils::FindPictureDescriptor(context.mPartitionMetadata);
    // This pointer shares ownership of the whole metadata but points at the descriptor inside
    // them, so the descriptor cannot outlive its owner. If none was found it still tests as false,
    // which FillContext relies on.
    return {context.mPartitionMetadata, descriptor};
}

/// False when something is missing without which no family can describe the picture.
bool FillContext(EssenceFileContext& context, uint32_t& bodySID, IEssenceDescriptorSupport* support) {
    context.mPreface = Structural::findPreface(context.mPartitionMetadata);
    if (!context.mPreface) return false;
    ReadIdentification(*context.mPreface, context);

    context.mEssenceContainerData = MXFUtils::GetFirstEssenceContainerData(context.mPreface);
    if (!context.mEssenceContainerData) return false;
    context.mLinkedPackage = context.mEssenceContainerData->linkedPackage();
    // The cast also yields null for a null package, so one test covers both a missing package and
    // one of another kind.
    context.mSourcePackage = dynamic_cast<const Structural::SourcePackage*>(context.mLinkedPackage);
    if (!context.mSourcePackage) return false;
    // Written before the picture is looked up, so the caller may receive a bodySID even when the
    // search fails afterwards.
    bodySID = ValueOr(context.mEssenceContainerData->bodySID(), uint32_t{0});

    context.mPictureTrack = MXFUtils::FindPictureTrack(context.mPreface);
    if (!context.mPictureTrack) return false;
    context.mPictureDescriptor = FindPictureDescriptor(context, MXFUtils::IsArriRawFile(context.mPreface), support);
    if (!context.mPictureDescriptor) return false;
    context.mPictureCoding = context.mPictureDescriptor->pictureEssenceCoding();
    // A label of any other length cannot be compared with the accepted ones, so it counts as
    // missing.
    return context.mPictureCoding && context.mPictureCoding->size() == MSDK::Pro::Types::UniversalLabel::kSize;
}

/// The sequence that tells how long the clip is: that of the package it is played from, else the picture's own.
const Structural::Sequence* FindSequence(const EssenceFileContext& context) {
    const auto& metadata = context.mPartitionMetadata;
    const uint32_t trackKind =
        MXFUtils::IsArriRawFile(context.mPreface)
            ? (MXFUtils::MetadataLacksSoundDescriptor(metadata) ? MXFUtils::kEssenceTrack : MXFUtils::kPictureTrack)
            : MXFUtils::ClassifyMetadataEssence(metadata);
    // The track of the material package is preferred because it tells what is played. The picture
    // track found by FillContext stands in when there is none, and the sequence returned may be
    // null.
    const auto* played = MXFUtils::FindPackageTrack(MXFUtils::FindMaterialPackage(context.mPreface), trackKind);
    return played ? played->sequence() : context.mPictureTrack->sequence();
}

int64_t FindDuration(const EssenceFileContext& context) {
    if (!context.mSequence) return 0;
    int64_t duration = ValueOr(context.mSequence->duration(), int64_t{0});
    const Structural::SourceClip* clip = nullptr;
    // Stops at the first source clip and passes over components of other kinds. The duration of
    // the sequence counts only if there is no such clip.
    for (uint32_t i = 0; !clip && i < context.mSequence->structuralComponentsCount(); ++i)
        clip = dynamic_cast<const Structural::SourceClip*>(context.mSequence->structuralComponent(i));
    if (!clip) return duration;

    // From here the clip decides, even if it states no duration, which gives 0.
    duration = ValueOr(clip->duration(), int64_t{0});
    // Avid writes stills whose sequence is as long as the still is shown.
    const bool isSingleFrame = ValueOr(context.mPictureDescriptor->containerDuration(), int64_t{0}) == 1;
    // An Avid still with container duration 1 and a clip of 125 frames is reported as 1 frame. The
    // same numbers from another company stay 125.
    return isSingleFrame && context.mCompanyName.find(u"Avid") != std::u16string::npos ? 1 : duration;
}

// Reached also when a prototype accepted the label but could not be cloned or failed its analysis,
// so the trace does not prove that the label is unknown.
void TraceUnsupportedCodec(const std::u16string& coding) {
    if (LabelTextEquals(coding, u"06.0e.2b.34.04.01.01.03.04.01.02.02.01.20.02.04")) {
        ZEL_TRACE("Zarquin", 4,
                  "intentionally unsupported codec, proxy subclips of type MPEG-4 Advanced Real-time Simple Profile "
                  "Level 4.");
    } else {
        ZEL_TRACE("Zarquin", 4,
                  "unsupported/unrecognized codec string UID " << MSDK::Pro::Utils::wstringToString(coding));
    }
}

} // namespace

std::shared_ptr<EssenceDescriptor> FindEssenceDescriptor(const EssenceDescriptorList& prototypes,
                                                         std::shared_ptr<PartitionMetadata> partitionMetadata,
                                                         host::VideoInformationRecord& videoInfo, uint32_t& bodySID,
                                                         std::shared_ptr<IEssenceDescriptorSupport> support) {
    EssenceFileContext context;
    context.mPartitionMetadata = std::move(partitionMetadata);
    // The sequence and duration lookups below use the preface, picture track and picture
    // descriptor without testing them, so they must come after this check.
    if (!FillContext(context, bodySID, support.get())) return {};
    context.mSequence = FindSequence(context);
    const int64_t duration = FindDuration(context);

    for (const auto& prototype : prototypes) {
        if (!prototype->Matches(*context.mPictureCoding)) continue;
        const auto descriptor = prototype->Clone(context, videoInfo, support);
        if (!descriptor) continue;
        // Origin and duration have to be set before Analyze, because IndexFramesOfSize reads both
        // and may change the duration.
        descriptor->mTrackOrigin = GetOrigin(*context.mPictureTrack);
        descriptor->mDuration = duration;
        // A failed analysis is not final: the descriptor is dropped and the next prototype gets
        // its turn.
        if (!descriptor->Analyze()) continue;

        descriptor->ReadColorDescription();
        // The analysis may have corrected the size, pixel aspect or subtype in the descriptor's
        // own record, so that record is copied back to the caller.
        videoInfo = descriptor->mVideoInfo;
        return descriptor;
    }
    TraceUnsupportedCodec(context.mPictureCoding->toString());
    return {};
}

} // namespace Zarquin
