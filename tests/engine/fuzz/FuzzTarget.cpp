/*
 * Keeps the table of readers and connects it to libFuzzer. The static Reader objects fill the
 * table before main. Each input is then sent to the reader whose letter is its first byte, and an
 * input that is empty or has an unknown letter is ignored. WriteSamples puts that same letter
 * before each sample, so the files it writes are dispatched like other inputs.
 */
#include "FuzzTarget.h"

#include "support/TemporaryFolder.h"

#include <cstdint>
#include <fstream>
#include <map>
#include <stdexcept>

namespace fuzz {
namespace {

struct Row {
    void (*read)(std::string_view bytes);
    std::vector<std::string> (*samples)();
};

// The table is made on first use, because static readers in other source files may register before
// this file's own statics are set up.
std::map<char, Row>& GetTable() {
    static std::map<char, Row> table;
    return table;
}

std::string WriteSamples() {
    static const test_support::TemporaryFolder folder;
    int count = 0;
    for (const auto& [letter, row] : GetTable())
        for (const std::string& sample : row.samples())
            std::ofstream(folder / std::to_string(count++), std::ios::binary) << letter << sample;
    return folder.Path();
}

} // namespace

Reader::Reader(char letter, void (*read)(std::string_view bytes), std::vector<std::string> (*samples)()) {
    // emplace keeps the row that is already there, so a repeated letter is reported instead of
    // replacing a reader.
    if (!GetTable().emplace(letter, Row{read, samples}).second)
        throw std::logic_error(std::string("two readers have the letter ") + letter);
}

std::string AsFile(std::string_view bytes, const char* extension) {
    static const test_support::TemporaryFolder folder;
    const std::string path = folder / (std::string("input") + extension);
    std::ofstream(path, std::ios::binary) << bytes;
    return path;
}

} // namespace fuzz

// A run that is given no inputs starts from the readers' samples.
extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
    // Static, since libFuzzer goes on using the argument array after this function returns. The
    // same holds for the folder name below.
    static std::vector<char*> extended(*arguments, *arguments + *count);
    for (int i = 1; i < *count; ++i)
        if (extended[i][0] != '-') return 0;
    static std::string samples = fuzz::WriteSamples();
    // The null pointer ends the array as usual for argv and is not counted, so the count grows by
    // one.
    extended.insert(extended.end(), {samples.data(), nullptr});
    *arguments = extended.data();
    ++*count;
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto row = size ? fuzz::GetTable().find(static_cast<char>(data[0])) : fuzz::GetTable().end();
    if (row != fuzz::GetTable().end()) row->second.read({reinterpret_cast<const char*>(data) + 1, size - 1});
    return 0;
}
