/*
 * Answers questions about an opened MXF file from the context gathered for it: who wrote it, which
 * data descriptors it carries, and how its picture is sampled. The functions only read the context
 * and keep no state. The depth and chroma functions look at the picture descriptor and report 0 or
 * kChromaUnknown when it does not tell. GetChromaAndBitDepthText turns both answers into text for
 * the user.
 */
#include "Codecs/EssenceFileContext.h"

#include "FileModel/MXFSupport.h"
#include "HSX/Paths.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Strings.h"

namespace Zarquin {

using zelcore::config::Localizer;

namespace {

bool CompanyContains(const EssenceFileContext& context, std::u16string_view name) {
    // A case-sensitive search for a part of the name, so "Sony Corporation" counts as Sony. An
    // empty company name matches none of the names used here.
    return context.mCompanyName.find(name) != std::u16string::npos;
}

template <class Descriptor>
bool HasDataDescriptor(const EssenceFileContext& context) {
    for (uint32_t i = 0;; ++i) {
        const auto* container = GetEssenceContainerData(i, context.mPreface);
        // The number of containers is not asked for; the first index without a container ends the
        // loop.
        if (!container) return false;
        if (dynamic_cast<const Descriptor*>(FindDataDescriptor(container))) return true;
    }
}

const Structural::CDCIEssenceDescriptor* GetCdci(const EssenceFileContext& context) {
    // Null for pictures with an RGBA descriptor as well as for a missing one, so callers have to
    // test it.
    return dynamic_cast<const Structural::CDCIEssenceDescriptor*>(context.mPictureDescriptor.get());
}

} // namespace

bool IsSonyFile(const EssenceFileContext& context) { return CompanyContains(context, u"Sony"); }

bool IsAvidFile(const EssenceFileContext& context) {
    return CompanyContains(context, u"Avid") || CompanyContains(context, u"Marquis");
}

bool IsThirdPartyOpAtom(const EssenceFileContext& context) {
    // An empty company name counts as third party here.
    return context.mOperationalPatternKind == kOpAtom && !IsAvidFile(context);
}

bool IsAvcClipFolder(const EssenceFileContext& context, const std::u16string& filePath) {
    const std::u16string folder =
        zelcore::utility::FileUtils::StripTrailingSlash(HSX::PathUtils::GetFullDirectoryPart(filePath));
    return context.mOperationalPatternKind == kOp1b && HSX::PathUtils::GetFullFilePart(folder) == u"AVCLIP";
}

bool HasAncPacketsDescriptor(const EssenceFileContext& context) {
    if (!HasDataDescriptor<Structural::ANCPacketsDescriptor>(context)) return false;
    ZEL_TRACE("Zarquin", 6, "ANCPacketsDescriptor found");
    return true;
}

bool HasVbiDataDescriptor(const EssenceFileContext& context) {
    if (!HasDataDescriptor<Structural::VBIDataDescriptor>(context)) return false;
    ZEL_TRACE("Zarquin", 6, "VBIDataDescriptor found");
    return true;
}

uint32_t GetComponentDepth(const EssenceFileContext& context) {
    const auto* cdci = GetCdci(context);
    return cdci ? ValueOr(cdci->componentDepth(), uint32_t{0}) : 0;
}

ChromaSubsampling GetChromaSubsamplingKind(const EssenceFileContext& context) {
    // RGBA descriptors carry no subsampling and are not CDCI, so they must be recognized before
    // the test below answers unknown.
    if (dynamic_cast<const Structural::RGBAEssenceDescriptor*>(context.mPictureDescriptor.get())) return kChroma444;
    const auto* cdci = GetCdci(context);
    if (!cdci) return kChromaUnknown;
    // A missing value becomes 0 and matches none of the pairs. Pairs such as 4 and 1 are reported
    // as unknown too.
    const auto horizontal = ValueOr(cdci->horizontalSubsampling(), uint32_t{0});
    const auto vertical = ValueOr(cdci->verticalSubsampling(), uint32_t{0});
    if (horizontal == 1 && vertical == 1) return kChroma444;
    if (horizontal == 2 && vertical == 1) return kChroma422;
    if (horizontal == 2 && vertical == 2) return kChroma420;
    return kChromaUnknown;
}

std::string GetChromaSubsamplingText(ChromaSubsampling kind) {
    switch (kind) {
    case kChroma420:
        return "4:2:0";
    case kChroma422:
        return "4:2:2";
    case kChroma444:
        return "4:4:4";
    default:
        return {};
    }
}

// With 4:2:2 and depth 10 the text reads "4:2:2 10 bit", with unknown chroma and depth 8 it reads
// "8 bit".
std::u16string GetChromaAndBitDepthText(const EssenceFileContext& context, ChromaSubsampling kind) {
    using zelcore::string::ReplaceInString, zelcore::string::Std8ToUTF16String;
    const uint32_t depth = GetComponentDepth(context);
    const std::u16string depthText = Std8ToUTF16String(std::to_string(depth));
    const std::u16string chroma = Std8ToUTF16String(GetChromaSubsamplingText(kind));
    if (kind == kChromaUnknown)
        return ReplaceInString(
            Localizer::Get().Lookup(
                "$$$/Halvorn/Importers/Zarquin/GetChromaSamplingAndBitDepthString_BitDepthOnly=@0 bit"),
            depthText);
    // RGBA pictures come here, as GetComponentDepth gives 0 for them; the text is then just
    // "4:4:4".
    if (depth == 0) return chroma;
    return ReplaceInString(
        Localizer::Get().Lookup(
            "$$$/Halvorn/Importers/Zarquin/GetChromaSamplingAndBitDepthString_SubSamplingAndBitDepth=@0 @1 bit"),
        chroma, depthText);
}

} // namespace Zarquin
