#pragma once

#include <cstddef>
#include <cstdio>
#include <string>

/** A file that is written from start to end, or standard output for "-".
 *
 *  A file that isn't finished is no result: it is removed. */
class OutputFile {
public:
    explicit OutputFile(const std::string& path);
    ~OutputFile();
    OutputFile(const OutputFile&) = delete;
    OutputFile& operator=(const OutputFile&) = delete;

    void Write(const void* data, size_t size);
    void Finish();

private:
    std::string mPath;
    std::FILE* mFile;
};
