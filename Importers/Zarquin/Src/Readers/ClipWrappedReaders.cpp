#include "Readers/ClipWrappedReaders.h"

#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "Readers/BodyPackets.h"
#include "mxf/Exceptions.h"
#include "zelcore/Trace.h"

namespace Zarquin {

using MSDK::Pro::KLV::Packet;
using MSDK::Pro::MXFIO::Partition;

namespace {

bool IsSoundElement(const Packet* packet) {
    uint32_t number;
    return GetSoundElementNumber(packet, number);
}

} // namespace

CustomClipWrappedElementReader::CustomClipWrappedElementReader(std::shared_ptr<CustomReader> reader)
    : CustomElementReader(std::move(reader)) {
    if (Partition* const partition = FindEssencePartition(*mReader)) Measure(*partition);
}

void CustomClipWrappedElementReader::Measure(Partition& partition) {
    auto packet = FindInBody(partition, IsPictureElementKey);
    if (!packet) return;
    mPartition = &partition;
    const uint64_t firstLength = packet->length();
    do {
        if (IsSoundElement(packet.get())) {
            const uint64_t offset = packet->keyAbsoluteOffset() - partition.bodyAbsoluteOffset();
            if (mSoundElements == 0) mSoundOffset = offset;
            if (mSoundElements == 1) mSoundStride = offset - mSoundOffset;
            ++mSoundElements;
        }
        mEditUnitSize += packet->klvLength();
        packet = partition.nextBodyKLV();
    } while (packet && !IsPictureElementKey(packet.get()));

    mFirstEditUnitIsLarger = packet && firstLength == packet->length() + kParameterSetBytes;
    if (mFirstEditUnitIsLarger) mEditUnitSize -= kParameterSetBytes;
}

void CustomClipWrappedVideoElementReader::nextEditUnit(uint64_t, ElementEditUnit& out) {
    out.reset();
    if (!mPartition) return;
    const uint64_t parameterSets = mFirstEditUnitIsLarger && mNextEditUnit > 0 ? kParameterSetBytes : 0;
    mPartition->gotoBodyRelativePosition(GetBytesBefore(mNextEditUnit++, mEditUnitSize) + parameterSets);
    out.packet = FindInBody(*mPartition, IsPictureElementKey);
}

void CustomClipWrappedAudioElementReader::nextEditUnit(uint64_t, ElementEditUnit& out) {
    out.reset();
    const uint64_t editUnit = mNextEditUnit++;
    if (!mPartition || mTrack >= mSoundElements) return;
    try {
        mPartition->gotoBodyRelativePosition(mTrack * mSoundStride + GetBytesBefore(editUnit, mEditUnitSize) +
                                             mSoundOffset);
        out.packet = mPartition->nextBodyKLV();
        // Behind the last edit unit, or where a file does not keep to its layout, something else stands there.
        if (!IsSoundElement(out.packet.get())) out.packet.reset();
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin", 1,
                  "exception thrown during CustomClipWrappedAudioElementReader::nextEditUnit() for storage frame  "
                      << editUnit << " : " << exception.what());
    }
}

} // namespace Zarquin
