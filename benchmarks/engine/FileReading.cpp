/*
 * Times bReadFromFile against a bare malloc and pread of the same bytes. Run writes a 64 MB file
 * into a temporary folder, and in each run both sides open it again and read it whole, normally
 * from the page cache that the writing filled.
 */
#include "Benchmark.h"
#include "services/GxFile.h"
#include "services/GxHeapBuffer.h"
#include "support/TemporaryFolder.h"

#include <fcntl.h>
#include <unistd.h>

#include <fstream>

namespace {

void Run() {
    constexpr size_t kSize = 64 << 20;
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "table";
    // The stream is a temporary that closes at the end of this statement, so the file is complete
    // before either side opens it.
    std::ofstream(path) << std::string(kSize, 'x');

    const auto ours = [&] {
        CGxFile file;
        Tinctora::CGxHeapBuffer buffer;
        if (!file.bOpen(FromSystemPath(path)) || !buffer.bReadFromFile(file, 0, kSize, 0, kSize))
            throw std::runtime_error("bReadFromFile failed");
    };
    const auto plain = [&] {
        const int descriptor = open(path.c_str(), O_RDONLY);
        void* memory = std::malloc(kSize);
        const ssize_t got = pread(descriptor, memory, kSize, 0);
        std::free(memory);
        close(descriptor);
        // A failed open makes pread return -1, which becomes a huge unsigned number in this
        // comparison, so one test catches both failures and a short read.
        if (got != kSize) throw std::runtime_error("pread failed");
    };
    benchmark::Compare("bReadFromFile of 64 MB, cached", ours, plain, "malloc and pread");
}

const benchmark::Group group("engine.files", Run);

} // namespace
