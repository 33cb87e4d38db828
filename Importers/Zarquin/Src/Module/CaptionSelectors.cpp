/*
 * Serves the host's requests to open, read and close a caption scan. Opening creates a CaptionScan
 * and gives it to the host as a bare pointer, which comes back with the later requests and is
 * deleted on closing. A read takes edit units from the scan until a CaptionWriter has an answer
 * for one of them, or until the scan itself ends or fails. Exceptions derived from BaseException
 * are traced while opening and reading, and the host is told that there are no more captions.
 */
#include "Captions/CaptioningUtils.h"
#include "Clips/ParentMediaContainer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Module/CaptionScan.h"
#include "Module/Zarquin.h"
#include "mxf/Exceptions.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Trace.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace Zarquin {

namespace {

constexpr uint32_t kFormatCEA708 = 708;
constexpr uint32_t kFormatOP47 = 1;

/** Writes the captions of one edit unit into the host's record: the first packet of CEA-708, or else all of OP-47, each
 *  behind its length and all behind their count. */
class CaptionWriter {
public:
    CaptionWriter(host::CaptionPacketRecord& record, uint64_t capacity, const CaptionScan& scan)
        : mRecord(record), mCapacity(capacity), mScan(scan), mPosition(scan.GetPosition()) {
        // The size field brings the room of the buffer in and takes the used bytes out. An edit
        // unit whose OP-47 pages were all skipped leaves 0 there, so a new writer puts the
        // capacity back first.
        mRecord.size = capacity;
    }

    /// The selector's answer, or none when the edit unit has no captions for the host.
    std::optional<int32_t> Write(const std::vector<ANCPacket>& packets);

private:
    using Bytes = std::vector<uint8_t>;

    void Describe(uint32_t format);
    void WriteCEA708(const Bytes& packet);
    /// False when the buffer is too small.
    bool AppendOP47(const Bytes& packet);
    // Positions count from 0: in a clip of 250 edit units the last one is 249.
    bool IsLastOfClip() const { return mPosition + 1 == mScan.GetDuration(); }

    host::CaptionPacketRecord& mRecord;
    const uint64_t mCapacity;
    const CaptionScan& mScan;
    const int64_t mPosition;
    uint8_t mWritten = 0; ///< OP-47 packets
    // Set by the first OP-47 packet even when that one is skipped, so mWritten may still be 0.
    bool mHasOP47 = false;
};

/// An empty page ends the subtitle before it. It has no text.
bool IsEmptyPage(const std::vector<uint8_t>& packet) {
    constexpr size_t kLongestWithoutText = 20;
    constexpr uint8_t kHeaderOfPageFF[] = {0x15, 0x15, 0xEA, 0xEA}; // Hamming 8/4
    constexpr size_t kPageAddress = 15;
    // The length is tested first, so bytes 15 to 18 are compared only in a packet of at least 21
    // bytes.
    return packet.size() <= kLongestWithoutText ||
           std::equal(std::begin(kHeaderOfPageFF), std::end(kHeaderOfPageFF), packet.begin() + kPageAddress);
}

// A CEA-708 packet ends the search once it is written, whereas OP-47 packets are gathered up to
// the end of the list. When nothing was written the result is empty, and OnGetNextClosedCaption
// goes on to the next edit unit.
std::optional<int32_t> CaptionWriter::Write(const std::vector<ANCPacket>& packets) {
    for (const ANCPacket& packet : packets) {
        const CaptionKind kind = GetCaptionKind(packet);
        if (kind == CaptionKind::none) continue;
        // GetCaptionKind answers none for a packet without payload, so there is a first chunk
        // here.
        const Bytes& bytes = packet.mPayload.front();
        if (kind == CaptionKind::op47) {
            if (!AppendOP47(bytes)) return host::kBufferTooSmall;
        } else if (bytes.size() <= mRecord.size) {
            WriteCEA708(bytes);
            return host::kNoError;
        }
    }
    return mWritten > 0 ? std::optional(host::kNoError) : std::nullopt;
}

void CaptionWriter::Describe(uint32_t format) {
    mRecord.format = format;
    mRecord.rateDen = mScan.GetEditRate().denominator();
    mRecord.rateNum = mScan.GetEditRate().numerator();
    mRecord.position = mPosition;
    // The current edit unit counts as done: position 49 of 100 gives 0.5, the last one 1. A
    // duration of 0 leaves the field as it was.
    if (mScan.GetDuration() != 0)
        mRecord.fraction = static_cast<float>(mPosition + 1) / static_cast<float>(mScan.GetDuration());
}

void CaptionWriter::WriteCEA708(const Bytes& packet) {
    std::ranges::copy(packet, mRecord.buffer);
    mRecord.size = packet.size();
    Describe(kFormatCEA708);
}

bool CaptionWriter::AppendOP47(const Bytes& packet) {
    const bool isFirst = !mHasOP47;
    if (isFirst) {
        mHasOP47 = true;
        mRecord.size = 0;
        Describe(kFormatOP47);
    }
    const bool isEmptyPage = IsEmptyPage(packet);
    // A length has one byte. Of the empty pages only the one that ends the clip matters.
    if (packet.size() > UINT8_MAX || (isEmptyPage && !IsLastOfClip())) return true;

    // Byte 0 is kept for the count. A first packet of 40 bytes has its length at 1 and its data at
    // 2 to 41, which makes the size 42; the next length then goes to 42.
    const uint64_t start = std::max<uint64_t>(mRecord.size, 1);
    if (start + 1 + packet.size() > mCapacity) return false;
    mRecord.buffer[0] = ++mWritten;
    mRecord.buffer[start] = static_cast<uint8_t>(packet.size());
    std::ranges::copy(packet, mRecord.buffer + start + 1);
    mRecord.size = start + 1 + packet.size();
    // The page clears the screen after the last edit unit, so it is placed one behind it: at 250
    // in a clip of 250.
    if (isEmptyPage && isFirst) mRecord.position = mPosition + 1;
    return true;
}

} // namespace

int32_t Zarquin::OnInitiateAsyncClosedCaptionScan(host::CaptionScanRecord& record) {
    const auto clip = GetPlaybackState().mContainer;
    const auto file = GetFirstVideoFile();
    if (!file || file->IsGrowing()) return host::kNoMoreCaptions;
    try {
        auto scan = CaptionScan::Begin(clip);
        if (!scan) return host::kNoMoreCaptions;
        const auto format = file->mVideoFormat.Get();
        record.frameRateNum = format->mFrameRateNum;
        record.frameRateDen = format->mFrameRateDen;
        // The format belongs to the first file, so a clip of several pieces is measured as a
        // whole.
        record.duration = clip->mSegments.size() > 1 ? GetClipDurationInFrames(*clip) : format->mDuration;
        record.reader = scan.release(); // the host's, until it closes the scan
        return host::kNoError;
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE(
            "Zarquin.Captioning", 5,
            "Zarquin caught the following exception during OnInitiateAsyncClosedCaptionScan(): " << exception.what());
        return host::kNoMoreCaptions;
    }
}

int32_t Zarquin::OnGetNextClosedCaption(host::CaptionPacketRecord& record) {
    auto* const scan = static_cast<CaptionScan*>(record.reader);
    if (!scan) return host::kFailed;
    // The writer changes the size field, so the host's capacity is kept for all rounds of the
    // loop.
    const uint64_t capacity = record.size;
    try {
        std::vector<ANCPacket> packets;
        for (;;) {
            if (const int32_t result = scan->ReadNext(packets); result != host::kNoError) return result;
            if (const auto result = CaptionWriter(record, capacity, *scan).Write(packets)) return *result;
        }
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin.Captioning", 5,
                  "Zarquin caught the following exception during OnGetNextClosedCaption(): " << exception.what());
        return host::kNoMoreCaptions;
    }
}

int32_t Zarquin::OnCloseClosedCaptionScan(host::CaptionScanRecord& record) {
    if (!record.reader) return host::kFailed;
    delete static_cast<CaptionScan*>(record.reader);
    // A second close with the same record now fails instead of deleting the scan twice. The
    // pointer in a packet record is not cleared, so no read may follow.
    record.reader = nullptr;
    return host::kNoError;
}

int32_t Zarquin::OnGetCaptionData(host::CaptionDataRecord& record) {
    return CaptioningUtils::GetCaptionData(record, mCaptionDataText);
}

} // namespace Zarquin
