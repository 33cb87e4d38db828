/*
 * Loads arbitrary bytes as a .tga picture and aborts if the buffer outgrows them: after a failed
 * load it must be empty, after a good one at most twice the size of the input.
 */
#include "FuzzTarget.h"

#include "frame_buffers/GxSimpleFrameBuffer.h"

#include <cstdlib>

namespace {

void Read(std::string_view bytes) {
    CGxSimpleFrameBuffer picture;
    const bool isLoaded = picture.bLoadTGA(fuzz::AsFile(bytes, ".tga").c_str());
    // Rows of one three-byte pixel grow most, by a third.
    if (picture.nGetBufferSize() > (isLoaded ? 2 * bytes.size() : 0)) std::abort();
}

std::vector<std::string> Samples() {
    using namespace std::string_literals;
    return {"\0\0\2\0\0\0\0\0\0\0\0\0\2\0\2\0\30\0"s + "aaabbbcccddd",
            "\2\1\2\0\0\2\0\20\0\0\0\0\1\0\2\0\40\50"s + "id" + "maps" + "aaaabbbb"};
}

const fuzz::Reader kTgaFiles('A', Read, Samples);

} // namespace
