#pragma once

#include "mxf/testing/MxfTestWriter.h"

#include "mxf/StructuralMetadata.h"

#include <memory>
#include <string>

namespace test_support {

/// The header metadata of a file, every set of it.
std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata> ReadHeaderMetadata(const std::string& path);
/// The same for metadata that stand in no file.
std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata> LoadMetadata(const mxf_testing::Metadata& metadata);

} // namespace test_support
