/*
 * Reads header metadata back through the SDK's own MXF reader; metadata that exist only in memory
 * are first written to a temporary file as its header partition.
 */
#include "importer/support/HeaderMetadata.h"

#include "MetadataDictionaries.h"
#include "mxf/Partitions.h"
#include "support/TemporaryFolder.h"

namespace test_support {

std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata> ReadHeaderMetadata(const std::string& path) {
    using namespace MSDK::Pro;
    // The reader ends with this function; the shared pointer keeps the returned metadata alive.
    MXFIO::Reader reader(std::make_shared<DataIO::File::FileDataSource>(path), MXFUtils::GetDictionary(), 65536);
    return reader.headerPartition()->headerMetadata();
}

std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata> LoadMetadata(const mxf_testing::Metadata& metadata) {
    const TemporaryFolder folder;
    mxf_testing::MxfFile file(folder / "metadata.mxf");
    file.StartPartition({.kind = mxf_testing::PartitionKind::header});
    file.WriteMetadata(metadata);
    return ReadHeaderMetadata(folder / "metadata.mxf");
}

} // namespace test_support
