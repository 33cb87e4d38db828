/*
 * Hands out the caption, VBI or Dolby reader of a file, keeping one for each pair of file and
 * pixel format. A kept reader is replaced once the duration of the file has changed.
 */
#include "Readers/PacketReaders.h"

#include "Codecs/FourCharacterCodes.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Readers/AncPacketReader.h"
#include "Readers/DolbyMetadataReader.h"
#include "Readers/VbiPacketReader.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"

namespace Zarquin {
namespace {

constexpr const char* kRequestCategory = "AsyncZarquinDecodeRequest";

std::shared_ptr<CustomPacketReader> SetupCaptioningReader(const std::shared_ptr<MediaFileDescriptor>& file) {
    ZEL_TRACE(kRequestCategory, 7, "Entering SetupCaptioningReader");
    try {
        return ANCPacketReader::Find(file, [](ANCPacketReader&) { return true; });
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE(kRequestCategory, 5,
                  "Zarquin caught the following exception during SetupCaptioningReader(): " << exception.what());
    } catch (const std::exception&) {
        ZEL_TRACE(kRequestCategory, 5, "Zarquin caught an unknown exception during SetupCaptioningReader() : ");
    }
    return nullptr;
}

} // namespace

std::shared_ptr<CustomPacketReader> PacketReaders::Get(const std::shared_ptr<MediaFileDescriptor>& file,
                                                       uint32_t pixelFormat) {
    // Held while a reader is made, and the VBI and Dolby readers then lock the file's mutex as
    // well. Code that already holds the file's mutex must not wait for this one.
    std::scoped_lock lock(mMutex);
    auto& [reader, frames] = mEntries[{file, pixelFormat}];
    const int64_t framesNow = file->mVideoFormat->mDuration;
    // A null reader does not count as kept, so a failed search is repeated at the next call.
    if (reader && frames == framesNow) return reader;
    frames = framesNow;
    // For another format the new entry stays null, and so does the answer.
    switch (pixelFormat) {
    case "@ANC"_format:
        reader = SetupCaptioningReader(file);
        break;
    case "@VBI"_format:
        reader = VBIPacketReader::Create(file);
        break;
    case "@DVM"_format:
        reader = DolbyMetadataReader::Create(file);
        break;
    }
    return reader;
}

void PacketReaders::Close() {
    std::scoped_lock lock(mMutex);
    // Readers that callers still hold live on through their shared pointers.
    mEntries.clear();
}

} // namespace Zarquin
