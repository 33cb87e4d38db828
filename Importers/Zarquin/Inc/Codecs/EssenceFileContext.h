#pragma once

#include "FileModel/OperationalPatterns.h"

#include "mxf/Forward.h"
#include "mxf/Types.h"

#include <cstdint>
#include <memory>
#include <string>

namespace Zarquin {

/// An item of a metadata set, or what holds for a file that does not have it.
template <class Item, class Value>
Value ValueOr(const Item* item, Value missing) {
    return item ? static_cast<Value>(item->value()) : missing;
}

/** What a file's header metadata says about its picture and its maker. The pointers belong to the partition metadata,
 *  which the context keeps alive. */
struct EssenceFileContext {
    std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata> mPartitionMetadata;
    const MSDK::Pro::Metadata::Structural::Preface* mPreface = nullptr;
    /// The first container of the file and the package that describes it.
    const MSDK::Pro::Metadata::Structural::EssenceContainerData* mEssenceContainerData = nullptr;
    const MSDK::Pro::Metadata::Structural::GenericPackage* mLinkedPackage = nullptr;
    const MSDK::Pro::Metadata::Structural::SourcePackage* mSourcePackage = nullptr;
    /// Shared, because that of a camera-raw file lives outside of the partition metadata.
    std::shared_ptr<const MSDK::Pro::Metadata::Structural::GenericPictureEssenceDescriptor> mPictureDescriptor;
    const MSDK::Pro::Types::UniversalLabel* mPictureCoding = nullptr;
    const MSDK::Pro::Metadata::Structural::TimelineTrack* mPictureTrack = nullptr;
    /// The sequence that gave the duration.
    const MSDK::Pro::Metadata::Structural::Sequence* mSequence = nullptr;
    /// The program that wrote the file; empty where the file does not say.
    std::u16string mCompanyName;
    std::u16string mProductName;
    std::u16string mVersionString;
    /// Dotted text of the operational pattern, and its kind.
    std::u16string mOperationalPattern;
    uint32_t mOperationalPatternKind = kOtherPattern;
};

enum ChromaSubsampling : uint32_t { kChromaUnknown = 0, kChroma420 = 1, kChroma422 = 2, kChroma444 = 3 };

// The questions below answer "no", 0 or an empty text where the metadata says nothing.

bool IsSonyFile(const EssenceFileContext& context);
/// Written by Avid or Marquis.
bool IsAvidFile(const EssenceFileContext& context);
/// An OP-Atom file that neither Avid nor Marquis wrote: it comes from a P2 card.
bool IsThirdPartyOpAtom(const EssenceFileContext& context);
/// An OP1b file in a folder named exactly "AVCLIP".
bool IsAvcClipFolder(const EssenceFileContext& context, const std::u16string& filePath);
/// Whether a container of the file is described as ancillary-data packets, or as VBI lines.
bool HasAncPacketsDescriptor(const EssenceFileContext& context);
bool HasVbiDataDescriptor(const EssenceFileContext& context);

/// Bits per component as a CDCI descriptor gives them.
uint32_t GetComponentDepth(const EssenceFileContext& context);
ChromaSubsampling GetChromaSubsamplingKind(const EssenceFileContext& context);
/// "4:2:0", "4:2:2" or "4:4:4".
std::string GetChromaSubsamplingText(ChromaSubsampling kind);
/// Such as "4:2:2 10 bit".
std::u16string GetChromaAndBitDepthText(const EssenceFileContext& context, ChromaSubsampling kind);

} // namespace Zarquin
