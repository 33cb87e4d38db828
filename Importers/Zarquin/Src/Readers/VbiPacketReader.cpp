/*
 * Opens the VBI track of a clip for reading by edit unit. It passes no profile to the library, as
 * it needs no element reader of its own, and Create gives null unless Initialize has found
 * everything.
 */
#include "Readers/VbiPacketReader.h"

#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "MetadataLookups.h"
#include "mxf/StructuralMetadata.h"

namespace Zarquin {

using MSDK::Pro::MXFIO::ContentStorageReader;
using Rate = MSDK::Pro::Templates::Rational<int32_t>;

std::unique_ptr<VBIPacketReader> VBIPacketReader::Create(std::shared_ptr<MediaFileDescriptor> file) {
    std::unique_ptr<VBIPacketReader> reader(new VBIPacketReader);
    return file && reader->Initialize(*file) ? std::move(reader) : nullptr;
}

bool VBIPacketReader::Initialize(MediaFileDescriptor& file) {
    // Pictures are read through the same position in the file.
    const zelcore::threads::ScopedLock lock(*file.mMutex, "VBIPacketReader::Initialize");
    const auto preface = file.GetPreface();
    const auto* const container = MXFUtils::GetFirstEssenceContainerData(preface.get());
    const auto* const track = container ? MXFUtils::FindDataTrack(container->linkedPackage()) : nullptr;
    const auto picture = file.GetPictureTrack();
    const auto reader = file.GetReader();
    if (!track || !picture || !picture->editRate() || !reader) return false;
    // FindDataTrack also accepts tracks with ancillary data, so the descriptor has to decide
    // whether this is VBI.
    if (!dynamic_cast<const Structural::VBIDataDescriptor*>(FindDataDescriptor(container))) return false;
    BeginAtOrigin(*track, file);
    // The storage reader is a temporary that ends with this statement; the element reader is what
    // remains. Edit units count at the picture rate here too.
    mElementReader = ContentStorageReader(reader, *container, true, true, nullptr)
                         .elementReader(GetTrackName(*track), 0, -1, Rate(*picture->editRate()));
    return mElementReader != nullptr;
}

} // namespace Zarquin
