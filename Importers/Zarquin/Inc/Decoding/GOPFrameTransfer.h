#pragma once

#include "Brastel/MainConceptDecoder.h"
#include "HostFrames.h"
#include "Plexon/VideoFrames.h"
#include "mxf/EssenceReaders.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace Zarquin {

class EssenceDescriptor;
class IndexTable;
class MediaFileDescriptor;

// What the decoders of groups of pictures have in common.

/** A decoder for the clip's codec, from the host's pool; empty for codecs that have none. It keeps its threads and
 *  buffers from one group to the next. `poolKey` is the importer's id. */
std::shared_ptr<MainConceptDecoder> BorrowMainConceptDecoder(const EssenceDescriptor& essence,
                                                             const MediaFileDescriptor& file, uint32_t poolKey,
                                                             bool decodeToFullRange);

/** Gets a decoder ready for a group, which must outlive its decoding. One without parameters of its own gets those of
 *  the clip's first picture. False when there are none. */
bool StartMainConceptDecoder(MainConceptDecoder& decoder, SegmentedMemoryBuffer& group,
                             const EssenceDescriptor& essence, MediaFileDescriptor& file);

/** True when `read` is; what the MXF library throws is false. A read that the system refuses is tried once more: where
 *  groups are decoded, another picture would take the place of each lost one in the host's cache, and stay there. */
bool ReadTwiceIfRefused(const std::function<bool()>& read);

/// The stored position at which decoding must start to show a picture. Exceptions of the MXF library pass.
int64_t FindStartPosition(IndexTable& index, int64_t displayPosition, bool isOldMatroxFile);

/** Takes edit units one after the other from a reader that stands at the first one. It goes on behind those that are
 *  damaged, as one is that begins within those before. Hold the file's lock while it lives. */
class EditUnitWalk {
public:
    EditUnitWalk(MSDK::Pro::MXFIO::ElementReader& reader, int64_t position) : mReader(reader), mPosition(position) {}
    /// The unit has no packet when it cannot be read, or the file has ended.
    MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit Next();

private:
    MSDK::Pro::MXFIO::ElementReader& mReader;
    int64_t mPosition; ///< stored, of the next one
    uint64_t mEnd = 0; ///< of those that were handed out, in the file
    bool mIsInPlace = true;
};

/// What the reader tells of an edit unit, for traces.
std::string DescribeEditUnit(const MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit& unit);

/// Puts an edit unit behind those in the buffer. kNoError, or kOperationFailed or kLibraryException with the buffer
/// unchanged.
int32_t AppendEditUnit(MSDK::Pro::KLV::Packet& packet, SegmentedMemoryBuffer& buffer);

/** Whether other pictures may refer to the one in an edit unit. `prediction` are the bits of its index entry.
 * Exceptions of the MXF library pass. */
bool IsReferredTo(const EssenceDescriptor& essence, uint8_t prediction, MSDK::Pro::KLV::Packet& packet);

/// A picture in the clip's own pixel format, its content undefined; empty when there is none of that size.
PX::VideoFrameRef MakeVideoFrame(const EssenceDescriptor& essence, int32_t width, int32_t height);

/** Lets a decoder write its picture into a new one of this size, which the caller owns; null when that fails.
 *  Some decoders need room for more rows than they show: `bufferHeight` says how many, the rest is cut off. `write`
 * tells the decoder to write, once its destination is set. */
host::QPixReference TransferPicture(const EssenceDescriptor& essence, MainConceptDecoder& decoder, int32_t width,
                                    int32_t height, int32_t bufferHeight, const std::function<bool()>& write);

/// A picture of one colour, 0xAARRGGBB, which stands for a frame that cannot be had; null when there is none of that
/// size.
host::QPixReference MakeFilledPicture(const EssenceDescriptor& essence, int32_t width, int32_t height, uint32_t color);

/** Tells the host's user that a frame is missing, with its timecode. `text` is a localised text with its key; "@0" to
 *  "@3" in it are the frame, its time, the file and `substitute`. Nothing happens for clips without a timecode. */
void ReportMissingFrame(MediaFileDescriptor& file, int64_t frame, int64_t substitute, const char* text);

/// Tells the host that a frame will not come at this size, so that it stops waiting.
void ReportLostFrame(const EssenceDescriptor& essence, const Importer::HostFrames& frames, int64_t frame,
                     uint32_t width, uint32_t height);

} // namespace Zarquin
