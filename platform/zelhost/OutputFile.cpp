/*
 * Writes to a file or, while mFile is empty, to standard output, and turns each failure into an
 * exception with the text of errno.
 */
#include "OutputFile.h"

#include "HSX/File.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <stdexcept>

namespace {

void Require(bool succeeded, const std::string& path) {
    if (!succeeded) throw std::runtime_error(path + ": cannot be written: " + std::strerror(errno));
}

} // namespace

OutputFile::OutputFile(const std::string& path) : mPath(path) {
    if (path == "-") return;
    mFile.emplace(HSX::FromSystemPath(path));
    Require(mFile->IsOpen(), path);
}

void OutputFile::Write(const void* data, size_t size) {
    Require(mFile ? mFile->Write(data, size) >= 0 : std::fwrite(data, 1, size, stdout) == size, mPath);
}

void OutputFile::Finish() {
    // The flush reports what still waited, ferror what an earlier write lost.
    Require(mFile ? mFile->Finish(false) >= 0 : std::fflush(stdout) == 0 && !std::ferror(stdout), mPath);
}
