/*
 * Reads the first frame and a few private metadata items to learn what the descriptors don't tell:
 * frame size, stream width, matrix, range and bit depth. The MPEG-2 and AVC paths and the shared
 * parameter set path each copy the stream's leading headers into mDecoderSetupData for the
 * decoder. On the AVC and HEVC paths, a frame without a sequence parameter set switches hardware
 * decoding off. The values noted from the stream are the ones that the colour and range functions
 * of the same class consult later.
 */
#include "Codecs/EssenceDescriptor.h"

#include "Codecs/AvcBitstreamSensing.h"
#include "Codecs/IEssenceDescriptorSupport.h"
#include "Codecs/NalUnits.h"
#include "Pakrill/StartCodes.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"

#include <algorithm>
#include <cstring>

namespace Zarquin {

namespace Structural = MSDK::Pro::Metadata::Structural;
using MSDK::Pro::Types::UniversalLabel;
using zelcore::allocator::RecycledMemory;

namespace {

// The buffer is an independent copy, so the setup data outlive the frame they came from. An empty
// range skips the copy, as its pointer may be null.
std::shared_ptr<RecycledMemory> CopyOf(const uint8_t* bytes, uint64_t size) {
    const auto copy = RecycledMemory::Create(size);
    if (size > 0) std::memcpy(copy->GetData(), bytes, size);
    return copy;
}

/// The size of a frame as Avid notes it in an item of its own; 0 when the file has none.
uint32_t FindAvidFrameSize(const EssenceFileContext& context) {
    constexpr UniversalLabel kFrameSizeItem{"a0.24.00.60.94.eb.75.cb.ce.2a.ca.50.51.ab.11.d3"};
    // Local tags differ from file to file, so the item's tag is looked up in the primer first.
    // Without an entry there the loop doesn't run.
    const auto tag = context.mPartitionMetadata->partitionDictionary()->primer().find(kFrameSizeItem);
    const auto& picture = *context.mPictureDescriptor;
    for (uint32_t i = 0; tag && i < picture.unknownItemCount(); ++i) {
        const auto& item = picture.unknownItem(i);
        // A matching item with fewer than four bytes is passed over, and the search goes on.
        if (item.tag() != *tag || !item.value() || item.value()->size() < 4) continue;
        const uint8_t* bytes = item.value()->data();
        // Most significant byte first: 00 01 02 03 gives 66051.
        return uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    }
    return 0;
}

} // namespace

// Returns false in one case only: an OP Atom file for which IsAvidFile holds, with no size noted
// and a default of 0. True doesn't mean that an index was made.
bool EssenceDescriptor::SetupAvidOpAtomFrameIndex(uint64_t defaultFrameSize) {
    if (mFileContext->mOperationalPatternKind != kOpAtom) return true;
    const uint32_t sizeInFile = FindAvidFrameSize(*mFileContext);
    const uint64_t frameSize = sizeInFile != 0 ? sizeInFile : defaultFrameSize;
    const bool isAvid = IsAvidFile(*mFileContext);
    if (frameSize == 0 && isAvid) {
        ZEL_TRACE("Zarquin", 5, "Avid OP Atom file encountered, but without a known frameSize.");
        return false;
    }
    // The default size is only a guess, so it isn't used to index files of other writers; a size
    // noted in the file is used for any writer.
    if (frameSize == 0 || (sizeInFile == 0 && !isAvid)) return true;
    IndexFramesOfSize(static_cast<int64_t>(frameSize), true);
    return true;
}

void EssenceDescriptor::ReadMpeg2SequenceHeader() {
    // ISO/IEC 13818-2, 6.2.2. The header and its extensions stand before the first picture.
    constexpr uint8_t kPicture = 0x00, kSequence = 0xB3, kExtension = 0xB5, kDisplayExtension = 2;
    // Five bytes because unit[4] is the furthest one read; a unit cut off earlier ends the loop.
    constexpr size_t kBytesRead = 5, kStartCodeSize = 3;
    const auto frame = ReadFirstFrame();
    if (!frame) return;
    const std::span<const uint8_t> bytes(frame->GetData(), frame->GetSize());
    bool hasSequence = false;
    size_t at = Pakrill::FindNextUnit(bytes, 0);
    // Each position is that of the type byte, just behind the start code prefix.
    for (; at + kBytesRead <= bytes.size() && bytes[at] != kPicture; at = Pakrill::FindNextUnit(bytes, at)) {
        const uint8_t* unit = &bytes[at];
        hasSequence |= unit[0] == kSequence;
        // The width is 12 bits long, across one and a half bytes: 0x78 and 0x04 give 0x780, or
        // 1920.
        if (unit[0] == kSequence) TakeStreamWidth(unit[1] << 4 | unit[2] >> 4);
        // The low bit tells whether the three colour bytes follow. Without it byte 4 would hold
        // part of something else.
        const bool hasColors = unit[0] == kExtension && unit[1] >> 4 == kDisplayExtension && (unit[1] & 1);
        if (hasColors) mBitstreamMatrix = unit[4];
    }
    // Stepping back over the prefix ends the copy just before the picture's start code. Nothing is
    // stored when no sequence header was seen.
    if (hasSequence) mDecoderSetupData.Set(CopyOf(bytes.data(), at - kStartCodeSize));
}

// The stream overrides the bit depth taken from the metadata, and its range flag is what
// IsFullRange checks for AVC.
void EssenceDescriptor::NoteAvcBitstream(const uint8_t* data, uint64_t size) {
    AvcBitstreamInfo info;
    mAnalysisText += DescribeAvcBitstream(mAvcBitstreamType, data, static_cast<int32_t>(size), false, &info);
    mBitstreamFullRange = info.videoFullRange;
    mBitstreamMatrix = info.matrix;
    TakeStreamWidth(info.width);
    mVideoInfo.bitsPerComponent = info.bitDepth;
}

void EssenceDescriptor::AnalyzeFirstAvcFrame(uint64_t frameSize) {
    constexpr uint64_t kHeaderSize = 512, kWholeFrameLimit = 5 * 1024 * 1024;
    if (!mSupport) return;
    if (mFileContext->mCompanyName.find(u"Grass Valley") != std::u16string::npos &&
        mFileContext->mOperationalPatternKind == kOp1b) {
        // Here each edit unit is taken to be a frame plus its header. The function leaves before
        // reading the frame, so no setup data or stream properties are noted for these files.
        mSupport->SetEditUnitByteCount(static_cast<uint32_t>(frameSize + kHeaderSize));
        if (const auto* mpeg = GetPictureDescriptorAs<Structural::MPEG2VideoDescriptor>())
            mBitRate = ValueOr(mpeg->bitRate(), mBitRate);
        return;
    }

    uint64_t storedSize = 0;
    if (!mSupport->GetFrameInfo(0, storedSize, mFirstFramePosition)) return;
    mBitRate = BitRateForFrameSize(storedSize);
    // The first frame of some cameras is longer by the header that the others lack.
    uint64_t size = storedSize == frameSize + kHeaderSize ? storedSize : frameSize;
    // With no expected size the stored frame is read whole if it is below 5 MiB, otherwise just
    // its first 512 bytes. With an expected size of 100000, a stored size of 100512 is read in
    // full, and any other stored size leads to 100000 bytes being read.
    if (frameSize == 0) size = storedSize < kWholeFrameLimit ? storedSize : kHeaderSize;
    const auto frame = RecycledMemory::Create(size);
    if (!mSupport->RawMediaRead(frame->GetData(), size, static_cast<int64_t>(mFirstFramePosition))) return;

    // Only the first 512 bytes are kept for the decoder. The stream is described below in either
    // case.
    if (ContainsSps(frame->GetData(), size, true)) {
        mDecoderSetupData.Set(CopyOf(frame->GetData(), std::min(size, kHeaderSize)));
    } else {
        mUseHardwareDecode = false;
    }
    NoteAvcBitstream(frame->GetData(), size);
}

// Takes a frame that is already in memory. A null frame changes nothing, not even the choice of
// hardware decoding.
void EssenceDescriptor::ParseBitstreamforSPS_PPS_Data(const RecycledMemory* firstFrame, bool avc) {
    constexpr uint64_t kHevcHeaderSize = 1024, kStartCodeSize = 4;
    if (!firstFrame) return;
    const uint8_t* data = firstFrame->GetData();
    const uint64_t size = firstFrame->GetSize();
    if (ContainsSps(data, size, avc)) {
        // HEVC data are cut at a fixed length, while for AVC the parameter sets are measured, with
        // room for one start code. The minimum below keeps the copy inside a short frame.
        uint64_t length = kHevcHeaderSize;
        if (avc) {
            std::vector<AvcNalUnit> units;
            FindNalUnits(size, data, units);
            length = static_cast<uint64_t>(GetParameterSetSpan(units)) + kStartCodeSize;
        }
        mDecoderSetupData.Set(CopyOf(data, std::min(length, size)));
    } else {
        mUseHardwareDecode = false;
    }
    if (avc) NoteAvcBitstream(data, size);
}

} // namespace Zarquin
