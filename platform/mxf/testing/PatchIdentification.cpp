/*
 * Replaces the company, product and version texts of the first identification in an MXF file's
 * header metadata. The reader parses the file, the texts are changed in the metadata objects, and
 * these are serialized to memory and written over the old metadata.
 */
#include <fstream>
#include <stdexcept>

#include "mxf/Partitions.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/testing/MxfTestWriter.h"

namespace mxf_testing {

void PatchIdentification(const std::filesystem::path& path, const char16_t* company, const char16_t* product,
                         const char16_t* version) {
    using namespace MSDK::Pro;
    MXFIO::Reader reader(std::make_shared<DataIO::File::FileDataSource>(path.string()), Definitions(), 1 << 16);
    MXFIO::Partition* header = reader.headerPartition();
    const auto metadata = header ? header->headerMetadata() : nullptr;
    const auto* preface = MSDK::Pro::Metadata::Structural::findPreface(metadata);
    auto* identification = preface ? preface->identification(0) : nullptr;
    if (!identification) throw std::invalid_argument("nobody is named in " + path.string());

    const Types::UTF16String texts[] = {std::u16string_view(company), std::u16string_view(product),
                                        std::u16string_view(version)};
    identification->companyName(&texts[0]);
    identification->productName(&texts[1]);
    identification->versionString(&texts[2]);

    const uint64_t space = header->pack().headerByteCount();
    DataIO::Memory::MemoryDataSink sink(space);
    metadata->serialize(sink, space);
    // `in` beside `out` opens the existing file without emptying it, so bytes outside the written
    // range stay.
    std::fstream file(path, std::ios::binary | std::ios::in | std::ios::out);
    // The metadata is taken to end where the index table starts: with that at 17000 and 16384
    // bytes of metadata, writing starts at 616.
    file.seekp(static_cast<std::streamoff>(header->indexTableAbsoluteOffset() - space));
    file.write(reinterpret_cast<const char*>(sink.bytes()), static_cast<std::streamsize>(sink.length()));
    file.close();
    if (!file) throw std::runtime_error("cannot write " + path.string());
}

} // namespace mxf_testing
