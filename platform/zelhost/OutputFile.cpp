#include "OutputFile.h"

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <stdexcept>
#include <utility>

namespace {

[[noreturn]] void Fail(const std::string& path) {
    throw std::runtime_error(path + ": cannot be written: " + std::strerror(errno));
}

} // namespace

OutputFile::OutputFile(const std::string& path)
    : mPath(path), mFile(path == "-" ? stdout : std::fopen(path.c_str(), "wb")) {
    if (!mFile) Fail(mPath);
}

OutputFile::~OutputFile() {
    if (!mFile || mFile == stdout) return;
    std::fclose(mFile);
    std::error_code ignored;
    // Devices stay.
    if (std::filesystem::is_regular_file(mPath, ignored)) std::filesystem::remove(mPath, ignored);
}

void OutputFile::Write(const void* data, size_t size) {
    if (std::fwrite(data, 1, size, mFile) != size) Fail(mPath);
}

void OutputFile::Finish() {
    if (std::fflush(mFile) != 0) Fail(mPath);
    if (std::FILE* file = std::exchange(mFile, nullptr); file != stdout && std::fclose(file) != 0) Fail(mPath);
}
