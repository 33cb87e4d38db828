/*
 * Reads pictures and sound from places that are computed from the layout of the first edit unit.
 * The constructor measures that layout, FindPicture and the audio reader turn an edit unit into a
 * stream offset, and ReadAt turns the offset into a packet. All of them share mPartitions, which
 * starts with the first essence partition and grows when a packet is not found at its place.
 */
#include "Readers/ClipWrappedReaders.h"

#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "Readers/BodyPackets.h"
#include "mxf/Exceptions.h"
#include "zelcore/Trace.h"

#include <algorithm>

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
    // Without essence mPartitions stays empty, and ReadAt then answers null to each request.
    if (Partition* const partition = FindEssencePartition(*mReader)) Measure(*partition);
}

// Adds up the packets from the first picture to just before the second. Sound that begins at
// 500000, 505800 and 511600 gives an offset of 500000, a stride of 5800 and three elements, so the
// elements are taken to lie at equal distances.
void CustomClipWrappedElementReader::Measure(Partition& partition) {
    auto packet = FindInBody(partition, IsPictureElementKey);
    if (!packet) return;
    mPartitions.push_back(&partition);
    const uint64_t firstLength = packet->length();
    Partition* last = &partition;
    do {
        if (IsSoundElement(packet.get())) {
            const uint64_t offset = packet->keyAbsoluteOffset() - partition.bodyAbsoluteOffset();
            if (mSoundElements == 0) mSoundOffset = offset;
            if (mSoundElements == 1) mSoundStride = offset - mSoundOffset;
            ++mSoundElements;
        }
        mEditUnitSize += packet->klvLength();
        packet = last->nextBodyKLV();
        // The first partition may hold one edit unit only.
        Partition* const next =
            packet || last != &partition ? nullptr : mReader->nextPartition(partition, partition.pack().bodySID());
        if (next) {
            next->rewind();
            packet = next->nextBodyKLV();
            last = next;
        }
    } while (packet && !IsPictureElementKey(packet.get()));

    // From here on mEditUnitSize is that of the later edit units. FindPicture adds the surplus of
    // the first one again.
    mFirstEditUnitIsLarger = packet && firstLength == packet->length() + kParameterSetBytes;
    if (mFirstEditUnitIsLarger) mEditUnitSize -= kParameterSetBytes;
}

bool CustomClipWrappedElementReader::HasEqualEditUnits() {
    // At 29.97 pictures a second and its multiples, their sound differs within five.
    constexpr uint64_t kFirst = 6, kLast = 4096;
    // Looks at edit units 1 to 6, then 12, 24 and so on up to 3072. A null picture ends the search
    // early and counts as success, so a short clip passes with what it has.
    try {
        // Pictures of bars or black are alike, so some later ones are looked at too.
        for (uint64_t editUnit = 1; editUnit <= kLast && FindPicture(editUnit);)
            editUnit += editUnit < kFirst ? 1 : editUnit;
        return true;
    } catch (const MSDK::Pro::Exceptions::InvalidFormat&) {
        return false;
    }
}

std::unique_ptr<Packet> CustomClipWrappedElementReader::FindPicture(uint64_t editUnit) {
    const uint64_t parameterSets = mFirstEditUnitIsLarger && editUnit > 0 ? kParameterSetBytes : 0;
    return ReadAt(GetBytesBefore(editUnit, mEditUnitSize) + parameterSets,
                  [](Partition& partition) { return FindInBody(partition, IsPictureElementKey); });
}

bool CustomClipWrappedElementReader::FindPartitionsUpTo(uint64_t streamOffset) {
    // Further partition packs would only move that place further on.
    const Partition& last = *mPartitions.back();
    // The place where the offset would lie if the last known partition went on without a break.
    // With its body at 10000 and a body offset of 4000, stream offset 9000 lies at 15000. If the
    // file ends before that, no search is made.
    const uint64_t place = last.bodyAbsoluteOffset() + (streamOffset - last.pack().bodyOffset());
    const auto& source = *mReader->dataSource();
    if (place >= source.absoluteOffset() + source.remaining()) return false;

    const size_t known = mPartitions.size();
    const uint32_t bodySID = mPartitions.front()->pack().bodySID();
    for (Partition* next = mPartitions.back(); (next = mReader->nextPartition(*next, bodySID, streamOffset));) {
        const uint64_t start = next->pack().bodyOffset();
        if (start > streamOffset) break;
        // Only a partition that starts behind the last known one is added. This keeps the list
        // ascending, as the binary search in ReadAt needs it, and leaves out those that add no
        // place.
        if (start > mPartitions.back()->pack().bodyOffset()) mPartitions.push_back(next);
    }
    return mPartitions.size() > known;
}

std::unique_ptr<Packet> CustomClipWrappedElementReader::ReadAt(uint64_t streamOffset, Read read) {
    if (mPartitions.empty()) return nullptr;
    const auto readKnown = [&] {
        const auto behind =
            std::partition_point(mPartitions.begin() + 1, mPartitions.end(),
                                 [&](const Partition* each) { return each->pack().bodyOffset() <= streamOffset; });
        // The last partition that starts at or before the offset. With starts at 0, 5000 and 9000,
        // offset 6000 belongs to the second. The search begins at the second entry, so there is
        // one before its result in any case.
        Partition& holder = **std::prev(behind);
        holder.gotoBodyRelativePosition(streamOffset);
        return read(holder);
    };
    // Such a file has no list of its partitions. They are searched only when a packet is not where it would be without.
    try {
        if (auto packet = readKnown()) return packet;
    } catch (const MSDK::Pro::Exceptions::InvalidFormat&) {
        // A second try makes sense only with new partitions. Otherwise the first exception goes on
        // to the caller, as does one from the second try.
        if (!FindPartitionsUpTo(streamOffset)) throw;
        return readKnown();
    }
    return FindPartitionsUpTo(streamOffset) ? readKnown() : nullptr;
}

void CustomClipWrappedVideoElementReader::nextEditUnit(uint64_t, ElementEditUnit& out) {
    out.reset();
    out.packet = FindPicture(mNextEditUnit++);
}

void CustomClipWrappedAudioElementReader::nextEditUnit(uint64_t, ElementEditUnit& out) {
    out.reset();
    // Counted before anything can fail, so that the next call goes on with the next edit unit.
    const uint64_t editUnit = mNextEditUnit++;
    if (mTrack >= mSoundElements) return;
    try {
        // No parameter sets are added here as in FindPicture: mSoundOffset was measured behind the
        // first picture and already contains them.
        out.packet = ReadAt(mTrack * mSoundStride + GetBytesBefore(editUnit, mEditUnitSize) + mSoundOffset,
                            [](Partition& partition) {
                                // Behind the last edit unit, or where a file does not keep to its layout, something
                                // else stands there.
                                auto packet = partition.nextBodyKLV();
                                // Null also makes ReadAt look for further partitions and try once
                                // more.
                                return IsSoundElement(packet.get()) ? std::move(packet) : nullptr;
                            });
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin", 1,
                  "exception thrown during CustomClipWrappedAudioElementReader::nextEditUnit() for storage frame  "
                      << editUnit << " : " << exception.what());
    }
}

} // namespace Zarquin
