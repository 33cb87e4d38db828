/*
 * Times the MXF library in two steps, each for a short and a long file. Opening goes as far as a
 * reader for the pictures and is set beside libavformat; reading fetches all pictures through that
 * reader and is set beside plain reads of the whole file. ReadPictures opens the file itself, so
 * its time includes the first step.
 */
#include "Benchmark.h"
#include "mxf/EssenceReaders.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <fcntl.h>
#include <unistd.h>

namespace {

using namespace MSDK::Pro;

constexpr uint64_t kFrameSize = 200'000;

// Opens a file as far as its first picture. The steps depend on each other: the partition with the
// final metadata is looked for after loadRIP, and its metadata names the essence container that
// the reader is made for.
struct OpenFile {
    explicit OpenFile(const std::string& path)
        : reader(std::make_shared<MXFIO::Reader2>(std::make_shared<DataIO::File::FileDataSource>(path),
                                                  mxf_testing::Definitions(), 0)) {
        reader->loadRIP();
        metadata = reader->backwardFirstPartitionWithFinalMetadata()->headerMetadata();
        // This points into `metadata`, which the object keeps along with the readers.
        const auto* const storage = Metadata::Structural::findPreface(*metadata)->contentStorage();
        pictures = MXFIO::ContentStorageReader(reader, *storage->essenceContainerData(0), true, true, nullptr)
                       .elementReader(0, 0, -1, {25, 1});
    }

    // Members are destroyed from the last to the first, so `pictures` goes before the reader and
    // the metadata it was made from.
    std::shared_ptr<MXFIO::Reader2> reader;
    std::shared_ptr<Metadata::PartitionMetadata> metadata;
    std::unique_ptr<MXFIO::ElementReader> pictures;
};

void ReadPictures(const std::string& path, std::vector<uint8_t>& buffer) {
    const OpenFile file(path);
    MXFIO::EssenceReader::ElementEditUnit unit;
    // A unit without a packet marks the end, so the first one is fetched before the test.
    for (file.pictures->nextEditUnit(0, unit); unit.packet; file.pictures->nextEditUnit(0, unit))
        unit.packet->value().readValue(buffer.data(), buffer.size());
}

void ReadPlainly(const std::string& path, std::vector<uint8_t>& buffer) {
    const int file = open(path.c_str(), O_RDONLY);
    // Zero at the end of the file and -1 on failure both end the loop.
    while (read(file, buffer.data(), buffer.size()) > 0) {
    }
    close(file);
}

void OpenWithFfmpeg(const std::string& path) {
    AVFormatContext* context = nullptr;
    avformat_open_input(&context, path.c_str(), nullptr, nullptr);
    avformat_close_input(&context);
}

void Run() {
    const test_support::TemporaryFolder folder;
    std::vector<uint8_t> buffer(kFrameSize);
    // 100 pictures or 20 MB, and 1,000 pictures or 200 MB. At 50 to a partition that is 2
    // partitions against 20, which shows whether opening grows with their number.
    for (uint32_t seconds : {4, 40}) {
        const std::string path = folder / "clip.mxf", name = std::to_string(seconds) + " s of pictures";
        mxf_testing::ClipOptions options;
        options.editUnitsPerPartition = 50;
        mxf_testing::WriteOP1a(path, std::vector<mxf_testing::AccessUnit>(seconds * 25, mxf_testing::Bytes(kFrameSize)),
                               {}, options);
        // The object is destroyed within the run, so closing the file counts as well, as it does
        // for ffmpeg.
        benchmark::Compare(("open " + name).c_str(), [&] { OpenFile{path}; }, [&] { OpenWithFfmpeg(path); });
        benchmark::Compare(("read " + name).c_str(), [&] { ReadPictures(path, buffer); },
                           [&] { ReadPlainly(path, buffer); }, "plain reads");
    }
}

const benchmark::Group group("mxf", Run);

} // namespace
