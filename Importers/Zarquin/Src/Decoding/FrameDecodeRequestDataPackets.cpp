/*
 * Reads the packet that belongs to one frame and lays it out in a raw host buffer as a header
 * followed by the payload. The file's mutex is held from the check of the reader to the end. A
 * frame without a packet still succeeds and yields a header of size 0.
 */
#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecoderStateMXF.h"
#include "Decoding/FrameDecodeRequest.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Readers/CustomPacketReader.h"
#include "host/HostRecords.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <cstring>

namespace Zarquin {

int FrameDecodeRequest::SerializeANCPacket(int64_t frame) {
    constexpr uint64_t kLongestPacket = 65536;
    const auto [segment, file] = mDecoderState->FindFrame(frame);
    if (!file) return host::kOperationFailed;
    zelcore::threads::ScopedLock lock(*file->mMutex, "FrameDecodeRequest::SerializeANCPacket");
    if (!mPacketReader) return host::kOperationFailed;

    std::unique_ptr<MSDK::Pro::KLV::Packet> packet;
    const auto clip = mDecoderState->GetParentMediaContainer();
    const uint64_t editUnit = mDecoderState->GetEssenceDescriptor()->ScaleFrameCount(frame);
    // The reader wants a position within the segment, so the segment's first edit unit is taken
    // off the scaled frame.
    mPacketReader->ReadPacket(packet, editUnit - clip->GetFirstEditUnit(*segment));
    host::DataFrameHeader header{packet ? std::min(packet->length(), kLongestPacket) : 0};
    if (!MakeRawBuffer(sizeof(header) + header.size, 1)) return host::kNoBuffer;

    uint8_t* record = host::GetPicture(mRawQPix.get()).pixels.get();
    // A damaged packet may be shorter than it says.
    if (packet) header.size = packet->value().read(record + sizeof(header), header.size);
    // Copied last, because the read above may have lowered header.size.
    std::memcpy(record, &header, sizeof(header));
    mRawSize = sizeof(header) + header.size;
    return host::kDataComplete;
}

} // namespace Zarquin
