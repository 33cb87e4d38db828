/*
 * Reads camera raw frames and Avid XDCAM clips, in two ways. RawFrameElementReader finds the first
 * frame once, when it is constructed, and computes the places of the others from a fixed number of
 * bytes per edit unit. AvidXDCAMReader finds one packet that holds the clip and cuts the frames
 * out of it by the offsets in the index table. Both move the position of the file's shared reader.
 */
#include "Readers/RawFormatReaders.h"

#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "Index/IndexTable.h"
#include "Readers/BodyPackets.h"
#include "zelcore/Trace.h"

namespace Zarquin {

using MSDK::Pro::KLV::Packet;
using MSDK::Pro::MXFIO::Partition;

RawFrameElementReader::RawFrameElementReader(std::shared_ptr<CustomReader> reader, uint32_t editUnitByteCount,
                                             FrameTest isFrame, bool searchAllPartitions)
    : CustomElementReader(std::move(reader)), mEditUnitByteCount(editUnitByteCount), mIsFrame(isFrame) {
    FindFirstFrame(searchAllPartitions);
}

void RawFrameElementReader::FindFirstFrame(bool searchAllPartitions) {
    Partition* partition = mReader->headerPartition();
    // Body SID 0 marks a partition without essence, so the search begins behind such a header.
    // Unless all partitions are to be searched, the one reached here is the only candidate.
    if (partition && partition->pack().bodySID() == 0) partition = mReader->nextPartition(*partition);
    while (partition && searchAllPartitions && !HasEssence(*partition)) partition = mReader->nextPartition(*partition);
    if (!partition) return;
    partition->rewind();
    const auto frame = FindInBody(*partition, mIsFrame);
    // mPartition stays null, and nextEditUnit then never gives a packet.
    if (!frame) return;
    mPartition = partition;
    // Counted from the start of the body, as gotoBodyRelativePosition expects: a body at 4096 with
    // the first key at 4608 gives 512. At 1000 bytes per edit unit, edit unit 3 is then looked for
    // at 3000 + 512.
    mFirstFrameOffset = frame->keyAbsoluteOffset() - partition->bodyAbsoluteOffset();
}

void RawFrameElementReader::nextEditUnit(uint64_t, ElementEditUnit& out) {
    out.reset();
    if (!mPartition) return;
    const uint64_t editUnit = mNextEditUnit++;
    // Without a byte count the first frame is the only one whose place is known.
    if (editUnit > 0 && mEditUnitByteCount == 0) return;
    mPartition->gotoBodyRelativePosition(GetBytesBefore(editUnit, mEditUnitByteCount) + mFirstFrameOffset);
    out.packet = FindInBody(*mPartition, mIsFrame);
}

ArriRawReader::ArriRawReader(std::shared_ptr<CustomReader> reader, uint32_t editUnitByteCount)
    : RawFrameElementReader(std::move(reader), editUnitByteCount, IsArriFrameStartKey, true) {}

SonyRAWReader::SonyRAWReader(std::shared_ptr<CustomReader> reader, uint32_t editUnitByteCount)
    : RawFrameElementReader(std::move(reader), editUnitByteCount, IsSonyRawElementKey, false) {}

AvidXDCAMReader::AvidXDCAMReader(std::shared_ptr<CustomReader> reader, std::shared_ptr<IndexTable> indexTable)
    : CustomIndexBasedElementReader(std::move(reader), std::move(indexTable)) {
    // The index table names the body SID whose essence it describes, so the partition has to be
    // one with the same number.
    if (const Partition* const header = mReader->headerPartition())
        mPartition = mReader->nextPartition(*header, mIndexTable->GetBodySID());
    if (mPartition)
        ZEL_TRACE("Zarquin", 9,
                  "first body partition offset: " << mPartition->bodyAbsoluteOffset()
                                                  << ", partition kind: " << int{mPartition->pack().partitionKind()}
                                                  << ", bodySID: " << mPartition->pack().bodySID());
}

void AvidXDCAMReader::nextEditUnit(uint64_t, ElementEditUnit& out) {
    const auto editUnit = static_cast<int64_t>(mNextEditUnit);
    if (!mPartition || editUnit >= mIndexTable->GetDuration()) return;
    mPartition->rewind();
    const auto clip = FindInBody(*mPartition, IsNoFill);
    if (!clip) return;

    const auto entry = mIndexTable->GetIndexEntryForPosition(editUnit);
    ++mNextEditUnit;
    const uint64_t start = entry.streamOffset();
    // A frame ends where the next one starts, and the last one ends with the clip. With offsets 0,
    // 500 and 900 in a clip of 1500 bytes, edit unit 1 has 400 bytes and edit unit 2 has 600.
    const uint64_t end = editUnit + 1 < mIndexTable->GetDuration()
                             ? mIndexTable->GetIndexEntryForPosition(editUnit + 1).streamOffset()
                             : clip->length();
    out.reset();
    // Offsets that do not fit the clip give no packet, and the subtraction below cannot wrap
    // around. The edit unit counts as read all the same.
    if (start > end || end > clip->length()) return;
    // Has to come before the new packet, whose value is read from the shared data source at the
    // place where this leaves it.
    clip->value().skip(start);
    out.packet = std::make_unique<Packet>(clip->key(), clip->berLength(), end - start, mReader->dataSource());
    out.temporalOffset = entry.temporalOffset();
    out.flags = entry.flags();
    out.keyFrameOffset = entry.keyFrameOffset();
    out.randomAccess = (entry.flags() & MSDK::Pro::IndexTables::IndexEntry::kRandomAccess) != 0;
}

} // namespace Zarquin
