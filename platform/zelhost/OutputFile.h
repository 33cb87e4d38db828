#pragma once

#include "HSX/FileWriter.h"

#include <optional>
#include <string>

/** A file that is written anew from start to end, or standard output for "-".
 *
 *  A file that isn't finished is no result: then what was there before stays. */
class OutputFile {
public:
    explicit OutputFile(const std::string& path);

    void Write(const void* data, size_t size);
    void Finish();

private:
    std::string mPath;
    std::optional<HSX::FileWriter> mFile;
};
