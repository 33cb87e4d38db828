/*
 * Finds the Dolby metadata track of a clip and hands out the packet that goes with a picture.
 * DolbyMetadataReader picks the track and asks a ContentStorageReader for an element reader; the
 * DolbyProfile passed along makes the library accept the track as essence and build a
 * DolbyElementReader for it. That one walks the file with an EssenceReader of its own, passes over
 * the element it finds and takes the KLV packet right behind it. They all work on the CustomReader
 * of the file and so share its position, which is why the set-up runs under the file's mutex.
 */
#include "Readers/DolbyMetadataReader.h"

#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "MetadataLookups.h"
#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Trace.h"

namespace Zarquin {

using namespace MSDK::Pro;
using MXFIO::ContentStorageProfile;
using MXFIO::EssenceReader;
using Types::UniversalLabel;

namespace {

constexpr const char* kCategory = "DolbyMetadata";

/// What the track's sequence says it holds.
constexpr UniversalLabel kDataDefinition("06.0e.2b.34.01.02.01.05.0e.09.06.07.01.01.01.00");
/// How the key of each packet begins.
constexpr UniversalLabel kElementKey("06.0e.2b.34.01.02.01.05.0e.09.06.07.01.01.01");

// The label above lists 15 bytes and a full key has 16, so the last byte of a packet's key may
// differ. The size check comes first so that the comparison does not run past the end of a shorter
// key.
bool IsDolbyElement(const KLV::Key& key) {
    return key.size() == KLV::Key::kSize &&
           std::equal(kElementKey.data(), kElementKey.data() + kElementKey.size(), key.data());
}

/// Has the library treat Dolby metadata as essence and read it with our element reader.
class DolbyProfile final : public ContentStorageProfile, public MXFIO::CustomElementReaderFactory {
public:
    DolbyProfile(std::shared_ptr<CustomReader> reader, const Structural::Preface& preface)
        : mReader(std::move(reader)), mPreface(preface) {}

    MXFIO::CustomElementReaderFactory* customElementReaderFactory() override { return this; }
    // Sets `*isEssence` for the Dolby label and otherwise leaves the value that the caller passed;
    // the answer is `known` either way.
    KnowledgeStatus isEssenceDataDefinition(const UniversalLabel& definition, bool* isEssence) const override {
        if (definition == kDataDefinition) *isEssence = true;
        return known;
    }

    // The edit rate goes on to the element reader, whose seek needs it to turn edit units into
    // seconds.
    void MakeElementReader(std::unique_ptr<MXFIO::ElementReader>& out, uint32_t, int32_t rateNumerator,
                           int32_t rateDenominator) override {
        out = std::make_unique<DolbyElementReader>(mReader, mPreface, rateNumerator, rateDenominator);
    }

private:
    const std::shared_ptr<CustomReader> mReader;
    // A reference, so the preface has to outlive the profile.
    const Structural::Preface& mPreface;
};

void TraceEssenceReaderInfo(const EssenceReader& reader) {
    ZEL_TRACE(kCategory, 6, "Material Package Info: ");
    ZEL_TRACE(kCategory, 6,
              " Duration (seconds): " << reader.duration().numerator() << "/" << reader.duration().denominator());
    ZEL_TRACE(kCategory, 6, " Number of Essence Tracks: " << reader.essenceTrackCount());
    for (uint32_t i = 0; i < reader.essenceTrackCount(); ++i)
        ZEL_TRACE(kCategory, 6, "      track ID: " << reader.essenceTrackID(i));
    ZEL_TRACE(kCategory, 6,
              "Current position in the container: " << reader.position().numerator() << "/"
                                                    << reader.position().denominator());
}

} // namespace

// ---- Packets of a clip

std::unique_ptr<DolbyMetadataReader> DolbyMetadataReader::Create(std::shared_ptr<MediaFileDescriptor> file) {
    std::unique_ptr<DolbyMetadataReader> reader(new DolbyMetadataReader);
    // A null file and a failed Initialize both give null, so a caller never holds a reader without
    // an element reader.
    return file && reader->Initialize(*file) ? std::move(reader) : nullptr;
}

// Looks in the package that is linked to the first essence container and nowhere else. Tracks that
// are no timeline tracks, or lack a sequence or a data definition, are passed over. `container`
// may be null; it is written only together with a track, so it is valid whenever the answer is not
// null.
const Structural::Track*
DolbyMetadataReader::FindDolbyMetadataTrack(const std::shared_ptr<Metadata::PartitionMetadata>& metadata,
                                            const Structural::EssenceContainerData** container) {
    const auto* const first =
        metadata ? MXFUtils::GetFirstEssenceContainerData(Structural::findPreface(metadata)) : nullptr;
    const auto* const package = first ? first->linkedPackage() : nullptr;
    for (uint32_t i = 0; package && i < package->tracksCount(); ++i) {
        const auto* const track = dynamic_cast<const Structural::TimelineTrack*>(package->track(i));
        const auto* const sequence = track ? track->sequence() : nullptr;
        const UniversalLabel* const definition = sequence ? sequence->dataDefinition() : nullptr;
        if (!definition || *definition != kDataDefinition) continue;
        if (container) *container = first;
        return track;
    }
    return nullptr;
}

// The picture track is required too, because edit units are counted at its rate and not at that of
// the Dolby track. When anything is missing, the answer is false before any member has been set.
bool DolbyMetadataReader::Initialize(MediaFileDescriptor& file) {
    // Pictures are read through the same position in the file.
    const zelcore::threads::ScopedLock lock(*file.mMutex, "DolbyMetadataReader::Initialize");
    const Structural::EssenceContainerData* container = nullptr;
    // Kept in a variable for the whole method, as the profile made below holds no more than a
    // reference to the preface.
    const auto preface = file.GetPreface();
    const auto* const track = FindDolbyMetadataTrack(file.GetPartitionMetadata(), &container);
    const auto picture = file.GetPictureTrack();
    const auto reader = file.GetReader();
    if (!track || !picture || !picture->editRate() || !reader) return false;
    BeginAtOrigin(*track, file);
    MXFIO::ContentStorageReader storage(reader, *container, true, true,
                                        std::make_shared<DolbyProfile>(reader, *preface));
    mElementReader =
        storage.elementReader(GetTrackName(*track), 0, -1, Templates::Rational<int32_t>(*picture->editRate()));
    return mElementReader != nullptr;
}

// ---- Packets of a file

DolbyElementReader::DolbyElementReader(std::shared_ptr<CustomReader> reader, const Structural::Preface& preface,
                                       int32_t editRateNumerator, int32_t editRateDenominator)
    : CustomElementReader(std::move(reader)),
      mEditRateNumerator(editRateNumerator),
      mEditRateDenominator(editRateDenominator) {
    // The inner reader plays the file by its material package, so without one there is nothing to
    // build it from.
    const auto* const package = MXFUtils::FindMaterialPackage(&preface);
    if (!package) throw Exceptions::Assertion("File has no Material Package", "DolbyMetadataReader", __LINE__);
    // Without our profile: the packets that we look for are behind its elements, none of them.
    mEssenceReader = std::make_unique<EssenceReader>(mReader, preface, *package, true, true, nullptr);
    TraceEssenceReaderInfo(*mEssenceReader);
}

DolbyElementReader::~DolbyElementReader() = default;

bool DolbyElementReader::seek(uint64_t editUnit) {
    if (editUnit > UINT32_MAX) return false; // no clip is so long, and the time below no number
    // The library seeks by time in seconds, given as a fraction. At 30000/1001, edit unit 300
    // becomes 300 * 1001 / 30000 = 10.01 seconds. With the limit above, the product of a 32-bit
    // count and a 32-bit denominator fits into 64 bits.
    return mEssenceReader->seek({static_cast<int64_t>(editUnit) * mEditRateDenominator, mEditRateNumerator});
}

// Leaves `out` without a packet when the picture has no Dolby packet behind its element; that is
// not treated as an error.
void DolbyElementReader::nextEditUnit(uint64_t hint, ElementEditUnit& out) {
    ElementEditUnit picture;
    mEssenceReader->nextElementEditUnit(hint, picture);
    if (!picture.packet) return;
    // Passes over the rest of the value, which brings the shared data source to the key of the
    // next packet. Without this, nextKLV would start in the middle of the essence.
    picture.packet->value().discard();
    // The last element may end the file, and then there is no key left to read.
    if (mReader->dataSource()->endOfStream()) return;
    auto packet = mReader->klvReader().nextKLV(hint, 0);
    if (IsDolbyElement(packet->key())) out.packet = std::move(packet);
}

} // namespace Zarquin
