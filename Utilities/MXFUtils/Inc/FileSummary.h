#pragma once

#include "mxf/Forward.h"
#include "mxf/Types.h"

#include <cstdint>
#include <memory>
#include <string>

namespace MXFUtils {

/// Loads the metadata that the writer of a file meant to be final. False when there are none, or they are damaged.
bool ReadFinalMetadata(MSDK::Pro::MXFIO::Reader& reader,
                       std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata);
/** Writes metadata over those of the header partition. Nothing else moves: false, and the file as it was, when they
 *  need more room than there is. */
bool RewriteHeaderMetadata(const std::u16string& path, const MSDK::Pro::Metadata::PartitionMetadata& metadata);

/// UID of the material package; a new one when there is none to read.
MSDK::Pro::Types::UMID32 GetMaterialPackageUMID(const MSDK::Pro::Metadata::PartitionMetadata* metadata);
MSDK::Pro::Types::UMID32 GetFileUMID(const std::u16string& path);

/// Offset in the file and length of the first essence element; 0 when there is none.
uint64_t GetEssenceDataRange(const std::u16string& path, uint64_t& length);

struct FileSummary {
    std::u16string mFileName;
    uint64_t mEssenceOffset = 0, mEssenceLength = 0;
    std::u16string mUMID; ///< as UMIDToText writes it
    int64_t mStartTimecode = 0;
    int64_t mContainerDuration = 0; ///< edit units, as the picture descriptor says
};
/// False when the file has no metadata.
bool GetFileSummary(const std::u16string& path, FileSummary& summary);

} // namespace MXFUtils
