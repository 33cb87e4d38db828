#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

class MainConceptDecoder;
class SegmentedMemoryBuffer;

namespace Zarquin {

class EssenceDescriptor;
class MediaFileDescriptor;
class PictureReferences;

/** A recording may be split inside an open group: the first pictures of a piece then refer to the end of the piece
 *  before. Those pictures, the lead-in, are decoded first and not delivered. */
class LeadIn {
public:
    /// Whether the piece shows pictures before its first key frame, and has a piece before it.
    static bool IsNeeded(const MediaFileDescriptor& file, const EssenceDescriptor& essence);
    /// Puts the last group of the piece before into a buffer that is still empty.
    void Read(const MediaFileDescriptor& file, SegmentedMemoryBuffer& buffer);
    /// The units of the buffer that follow the lead-in.
    std::vector<std::span<const uint8_t>> GetOwnUnits(const SegmentedMemoryBuffer& buffer) const;
    /// Takes the lead-in from a decoder that was started on the buffer. What refers to a damaged one is lost.
    void Decode(MainConceptDecoder& decoder, PictureReferences& references) const;

private:
    size_t mUnits = 0;
    bool mIsWhole = true;
};

} // namespace Zarquin
