#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "mxf/testing/MxfFile.h"

/** One line makes an MXF file that ffmpeg cannot write. For tests only.
 *
 *  From an elementary stream of ffmpeg, with a frame index that knows the display order:
 *
 *      WriteOP1a(path, SplitElementaryStream("clip.h264"), {{.channels = 2}});
 *      WriteOP1a(path, SplitElementaryStream("clip.hevc"), {}, {.pictureCoding = coding::kHEVC});
 *      WriteOPAtom(path, SplitElementaryStream("clip.m2v"), {.pictureCoding = coding::kMPEG2});
 *      WriteOPAtom(path, SoundTrack{.channels = 2, .bits = 24});
 *      WriteOP1b(path, pictures, {{.channels = 2}, {.channels = 2}});
 *
 *  Frames may be any bytes, each edit unit may carry ANC data, and other makers' metadata are a change away:
 *
 *      WriteOP1a(path, {Bytes(1000), Bytes(1000)}, {}, {
 *          .company = u"Avid",
 *          .anc = {AncValue({{.line = 9, .words = {0x61, 0x01, 0x02}}})},
 *          .adjust = [](Metadata& m) {
 *              m["CDCIEssenceDescriptor"].Put("ComponentDepth", 12)
 *                  .PutItem(kFrameSizeLabel, Number(1000, 4))
 *                  .Append("Locators", m.Add("NetworkLocator").Put("URLString", u"clip.m2v"));
 *              m["ContentStorage"].Append("Packages", m.Add("SourcePackage").Put("Name", u"Tape 7"));
 *          }});
 *
 *  Files of ffmpeg get other names:
 *
 *      PatchIdentification(path, u"Sony", u"Mem", u"2.00");
 *
 *  A growing file is one that is not finished yet:
 *
 *      OP1aWriter clip(path, sound, {.editUnitsPerPartition = 10});
 *      clip.Append(pictures);
 *      // open the file, look at it
 *      clip.Append(pictures);
 *      clip.Finish();
 *
 *  A broken one is cut with `std::filesystem::resize_file`. Partitions of other kinds, or an index that lies elsewhere,
 *  come between the calls:
 *
 *      OP1aWriter clip(path, sound, {.duration = 30, .index = IndexPlace::none});
 *      clip.Append(pictures);
 *      clip.File().StartPartition({.kind = PartitionKind::genericStream, .bodySID = 7});
 *      clip.File().Write(Packet(key, document));
 *      clip.File().StartPartition({.kind = PartitionKind::footer, .indexSID = 129});
 *      clip.File().WriteIndex(clip.Index(0, 10));
 *      clip.File().WriteIndex(clip.Index(20, 5));
 *      clip.File().Finish();
 *
 *  What is left is composed from its parts with `MxfFile`. */
namespace mxf_testing {

/** One stored picture. Plain bytes are a picture that stands alone. */
struct AccessUnit {
    AccessUnit(Bytes bytes, char type = 'I') : bytes(std::move(bytes)), type(type), isKey(type == 'I') {}

    Bytes bytes;
    char type;                      ///< I, P or B
    bool isKey;                     ///< decoding can start here
    int delay = 0;                  ///< how many positions later than stored it is shown; negative: earlier
    std::optional<uint8_t> flags{}; ///< of its index entry; without a value they follow from the type
};

/** Cuts a raw .h264, .hevc or .m2v file into the packets that ffprobe sees, which cover it exactly. */
std::vector<AccessUnit> SplitElementaryStream(const std::filesystem::path& path);

enum class SoundCoding { pcm, aes3, aLaw };

/** One sound element of each edit unit, or the sound of a file of its own. */
struct SoundTrack {
    uint32_t channels = 1;
    uint32_t bits = 16;
    uint32_t sampleRate = 48000;
    SoundCoding coding =
        SoundCoding::pcm; ///< AES3, in the form of D-10, has room for 8 channels, whatever `channels` says
    /** Interleaved, little-endian. Behind them, and without any, sample frame n holds n in every channel, plus 1000 for
     *  each channel before it. */
    Bytes samples{};
    /** What is left of a sample from before the first edit unit, when they hold no whole number of samples. With a half
     *  each begins at the nearest sample, with 0 at the one before. */
    double carry = 0.5;
};

/** One ANC packet or VBI line, as it lies in the data element of an edit unit. */
struct DataLine {
    uint16_t line = 9;
    uint8_t wrapping = 1;     ///< 1 frame, 2 first field, 3 second field
    uint8_t sampleCoding = 4; ///< 8-bit luma samples
    /// Of an ANC packet DID, SDID, data count and data, without checksum; of a VBI line its samples.
    Bytes words{};
};

/// The value of the data element of one edit unit, ANC or VBI.
Bytes AncValue(const std::vector<DataLine>& lines);

namespace coding {
inline constexpr UniversalLabel kMPEG2{
    "06.0e.2b.34.04.01.01.03.04.01.02.02.01.04.03.00"}; ///< 4:2:2, high level, long GOP
inline constexpr UniversalLabel kMPEG4{"06.0e.2b.34.04.01.01.03.04.01.02.02.01.20.02.04"};
inline constexpr UniversalLabel kAVCHigh{"06.0e.2b.34.04.01.01.0d.04.01.02.02.01.31.40.01"};
inline constexpr UniversalLabel kAVCIntra100{"06.0e.2b.34.04.01.01.0a.04.01.02.02.01.32.31.04"}; ///< 1080, 25 frames
inline constexpr UniversalLabel kHEVC{"06.0e.2b.34.04.01.01.0d.04.01.02.02.01.41.10.01"};
inline constexpr UniversalLabel kDNxHD{"06.0e.2b.34.04.01.01.0a.04.01.02.02.71.01.00.00"};
} // namespace coding

namespace container {
inline constexpr UniversalLabel kMPEGFrames{"06.0e.2b.34.04.01.01.02.0d.01.03.01.02.04.60.01"};
inline constexpr UniversalLabel kAVCFrames{"06.0e.2b.34.04.01.01.0a.0d.01.03.01.02.10.60.01"};
inline constexpr UniversalLabel kAVCClip{"06.0e.2b.34.04.01.01.0a.0d.01.03.01.02.10.60.02"};
inline constexpr UniversalLabel kAVCCustom{"06.0e.2b.34.04.01.01.0a.0d.01.03.01.02.10.60.03"};
inline constexpr UniversalLabel kD10{"06.0e.2b.34.04.01.01.01.0d.01.03.01.02.01.01.01"};
inline constexpr UniversalLabel kVC3Frames{"06.0e.2b.34.04.01.01.0a.0d.01.03.01.02.11.01.00"};
inline constexpr UniversalLabel kUncompressedFrames{"06.0e.2b.34.04.01.01.01.0d.01.03.01.02.05.7f.01"};
} // namespace container

enum class IndexPlace {
    following, ///< each segment in the partition after its essence, the last in the footer
    footer,    ///< all in the footer
    /** A constant size for all edit units, in the header partition. The first picture may be 512 bytes longer than the
     *  others, as some makers write it. */
    header,
    none,
};

struct ClipOptions {
    // Picture
    UniversalLabel pictureCoding = coding::kAVCHigh;
    UniversalLabel pictureContainer{}; ///< empty: AVC, as the recipe wraps it
    /// Empty: no picture track. The pictures of `WriteOP1a` then only count the edit units.
    std::string pictureDescriptor = "CDCIEssenceDescriptor";
    Types::Rational editRate{25, 1};
    uint32_t width = 1920;
    uint32_t height = 1080;
    KLV::Key pictureKey{"06.0e.2b.34.01.02.01.01.0d.01.03.01.15.01.05.00"};
    int lengthFieldSize = 4;

    // Who wrote it, and when it begins
    const char16_t* company = u"Test";
    const char16_t* product = u"MxfTestWriter";
    const char16_t* version = u"1.0";
    int64_t startTimecode = 0; ///< in frames
    bool dropFrame = false;
    /// Edit units of each track that are stored before the clip, and its timecode, begin. Not for files that grow.
    int64_t origin = 0;
    /// What the metadata say in place of the true duration.
    std::optional<int64_t> duration{};

    // Further elements of each edit unit of `WriteOP1a`
    uint32_t firstSoundElement = 0; ///< some writers count those of the sound from 1
    bool systemItem = false;
    /// Packets behind the picture, for instance Dolby metadata.
    std::function<Bytes(uint32_t editUnit)> behindPicture{};
    std::vector<Bytes> anc{}; ///< the value of each edit unit; the last one also for the rest
    std::vector<Bytes> vbi{};

    // Layout
    FileOptions file{}; ///< essence containers and pattern follow from the rest when they are empty
    IndexPlace index = IndexPlace::following;
    /// With a constant size: the index has a segment for the first edit unit alone, which tells its true size.
    bool firstUnitHasSegment = false;
    uint32_t editUnitsPerPartition = 0; ///< 0: one body partition
    bool essenceInHeaderPartition = false;

    /// Last changes to the metadata, before they are written.
    std::function<void(Metadata&)> adjust{};
};

/** Frame-wrapped essence of one package. An edit unit holds system item, picture, what is behind it, the sound tracks,
 *  ANC and VBI data. */
class OP1aWriter {
public:
    OP1aWriter(const std::filesystem::path& path, std::vector<SoundTrack> sound = {}, ClipOptions options = {});

    /// One edit unit for each picture.
    void Append(std::span<const AccessUnit> pictures);
    /// Writes the last index entries and the footer partition, and the durations into the header.
    void Finish();
    /// The index of some edit units.
    IndexSegment Index(uint32_t first, uint32_t count) const;
    MxfFile& File() { return mFile; }

private:
    struct Element {
        Bytes packet;
        bool isVariable; ///< its size differs from one edit unit to the next
        bool isReordered;
    };

    std::vector<Element> MakeEditUnit(const AccessUnit& picture) const;
    /// Where the elements lie in their edit unit, whose size is returned.
    uint32_t Measure(const std::vector<Element>& elements, std::vector<DeltaEntry>& deltas,
                     std::vector<uint32_t>& sliceOffsets) const;
    void AppendEditUnit(const AccessUnit& picture);
    void StartBody();
    void WriteIndex();
    void WriteConstantIndex(const AccessUnit& firstPicture);

    std::vector<SoundTrack> mSound;
    ClipOptions mOptions;
    Metadata mMetadata;
    MxfFile mFile;
    uint32_t mEditUnits = 0;
    uint32_t mEditUnitsInPartition = 0;
    uint32_t mEditUnitByteCount = 0; ///< 0 unless all have the same
    std::vector<DeltaEntry> mDeltas;
    std::vector<IndexEntry> mEntries; ///< of all edit units, and of later ones whose picture is stored already
    uint32_t mIndexedEditUnits = 0;   ///< whose entries are written
};

/// Up to 16 sound tracks, each an element of its own.
void WriteOP1a(const std::filesystem::path& path, const std::vector<AccessUnit>& pictures,
               std::vector<SoundTrack> sound = {}, ClipOptions options = {});

/// The pictures in one clip-wrapped element, with their index in the footer.
void WriteOPAtom(const std::filesystem::path& path, const std::vector<AccessUnit>& pictures, ClipOptions options = {});
/// The sound in one clip-wrapped element: `samples`, or one second. The edit rate is the sample rate.
void WriteOPAtom(const std::filesystem::path& path, const SoundTrack& sound, ClipOptions options = {});

/** A package, a body and an essence container for each track, and for every edit unit a partition of each track. The
 *  picture is body 1, the sound bodies 2, 3... */
void WriteOP1b(const std::filesystem::path& path, const std::vector<AccessUnit>& pictures,
               const std::vector<SoundTrack>& sound, ClipOptions options = {});

/** Changes who wrote a file, in place: everything behind the metadata stays where it is. Throws when the texts need
 *  more room than the fill behind the metadata gives. */
void PatchIdentification(const std::filesystem::path& path, const char16_t* company, const char16_t* product,
                         const char16_t* version);

} // namespace mxf_testing
