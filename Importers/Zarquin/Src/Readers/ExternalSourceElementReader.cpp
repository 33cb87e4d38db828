/*
 * Serves raw pieces of a separate media file as KLV packets. Read does not look for keys in that
 * file: it computes an offset from mPosition and the frame size, loads the bytes there and wraps
 * them in a packet with a fixed sound or picture key. The audio reader moves mPosition on by
 * itself, while the video reader leaves it alone.
 */
#include "Readers/ExternalSourceElementReader.h"

#include "Readers/BodyPackets.h"
#include "Readers/BufferDataSource.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"

#include <algorithm>

namespace Zarquin {

using MSDK::Pro::KLV::Key;
using MSDK::Pro::KLV::Packet;
using zelcore::allocator::RecycledMemory;

namespace {

constexpr char kSourceFile[] = "ExternalSourceElementReader";
constexpr Key kSoundKey("06.0e.2b.34.01.02.01.01.0d.01.03.01.06.01.06.00");
constexpr Key kPictureKey("06.0e.2b.34.01.02.01.01.0d.01.03.01.05.01.05.00");
constexpr uint8_t kLengthFieldSize = 4;
constexpr uint32_t kSampleFramesPerRead = 65536;

constexpr uint32_t kShareReadWrite = 3;
constexpr uint32_t kPlainFile = 17;

} // namespace

CustomExternalElementReader::CustomExternalElementReader(const std::u16string& path) {
    mFile.SetBufferSize(0); // whole pieces go straight into their packets
    if (mFile.Create(path, HSX::kFileAccessRead, kShareReadWrite, HSX::File::kOpenExisting, kPlainFile, false) < 0)
        throw MSDK::Pro::Exceptions::IOError("Cannot access file", kSourceFile, __LINE__);
}

// False means that seeking or reading failed. At the end of the file the answer is true without a
// packet, and a packet may be shorter than `size`, so callers check its length where that matters.
bool CustomExternalElementReader::Read(uint64_t frameSize, uint64_t size, const Key& key, ElementEditUnit& out) {
    const uint64_t offset = GetBytesBefore(mPosition, frameSize);
    if (mFile.SetFilePointer(static_cast<int64_t>(offset), HSX::File::kFromStart) < 0) return false;
    // What the file does not have needs no memory, whatever size its description claims.
    const uint64_t available = mFile.SizeOnDisk() - std::min(mFile.SizeOnDisk(), offset);
    // With 1000 bytes on disk, offset 900 and a size of 400, this makes a buffer of 100. The last
    // bound keeps the size within the 32 bits that the read call takes.
    const auto buffer = RecycledMemory::Create(std::min<uint64_t>({size, available, INT32_MAX}));
    uint32_t read = 0;
    if (mFile.Read(buffer->GetData(), static_cast<uint32_t>(buffer->GetSize()), read) < 0) return false;
    if (read == 0) return true;
    const std::span bytes(buffer->GetData(), read);
    out.packet = std::make_unique<Packet>(key, kLengthFieldSize, read,
                                          std::make_shared<BufferDataSource>(buffer, bytes, offset));
    return true;
}

// With sample frames of 6 bytes, one call asks for 393216 bytes. The position moves by the full
// 65536 even after a short last piece, so the next call lies beyond the end and gives no packet.
// After an error it stays where it was.
void ExternalAudioEssenceReader::nextEditUnit(uint64_t, ElementEditUnit& out) {
    out.reset();
    if (!Read(mSampleFrameSize, uint64_t{mSampleFrameSize} * kSampleFramesPerRead, kSoundKey, out))
        zelcore::debug::ReportFailedCondition(kSourceFile, __LINE__,
                                              "Zarquin::ExternalAudioEssenceReader::nextEditUnit", "false",
                                              "error reading audio from op1b external source media!");
    else if (out.packet)
        mPosition += kSampleFramesPerRead;
}

// Takes nothing but whole frames: a short read, and the end of the file, are reported like an
// error and leave `out` empty.
void ExternalVideoEssenceReader::nextEditUnit(uint64_t, ElementEditUnit& out) {
    out.reset();
    if (Read(mFrameSize, mFrameSize, kPictureKey, out) && out.packet && out.packet->length() == mFrameSize) return;
    out.reset();
    zelcore::debug::ReportFailedCondition(kSourceFile, __LINE__, "Zarquin::ExternalVideoEssenceReader::nextEditUnit",
                                          "false", "error reading from op1b external source media!");
}

} // namespace Zarquin
