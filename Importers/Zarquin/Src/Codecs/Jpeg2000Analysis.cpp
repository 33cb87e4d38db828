/*
 * Turns what the picture descriptor, its JPEG 2000 sub-descriptor and the first frame say into a
 * pixel format, analysis text and decoder parameters. Analyze first makes sure that pictures
 * stored in halves have both fields in one frame, then reads the sub-descriptor into a Codestream,
 * which the RGB branch uses to fill gaps in the pixel layout. Either the YCbCr or the RGB branch
 * fills a Picture, whose values go to the decoder once the branch has succeeded. Mastering data
 * comes last and decides whether extra decode formats are offered.
 */
#include "Codecs/CodecFamilies.h"

#include "Codecs/DebugDatabaseFlag.h"
#include "Codecs/IEssenceDescriptorSupport.h"
#include "Codecs/PictureCodingLabels.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace Zarquin {

namespace Structural = MSDK::Pro::Metadata::Structural;

// Stays at its defaults when the file has no sub-descriptor. AnalyzeRGB then assumes three
// components, and GuessDepth settles on 8 bits.
struct J2KEssenceDescriptor::Codestream {
    uint32_t rsiz = 0;           ///< capabilities
    uint32_t componentCount = 0; ///< 0: not known
    // Component depth less one, as SIZ codes it. The four places are the limit that
    // ReadSubDescriptor enforces.
    std::array<uint8_t, 4> ssiz{};
};

// Filled by AnalyzeYCbCr or AnalyzeRGB and read by Analyze afterwards.
struct J2KEssenceDescriptor::Picture {
    uint32_t bitDepth = 0;
    uint32_t componentOrder = 0; ///< byte i tells what component i is: blue 0, green 1, red 2, alpha 3
    bool isXYZ = false;
};

namespace {

/// What a component holds, by the character that the pixel layout gives it.
struct Component {
    uint8_t code;
    uint32_t depth;
};

/// The components of a picture descriptor's pixel layout. Those of XYZ get the names of their RGB counterparts.
std::vector<Component> ReadLayout(const MSDK::Pro::Types::RGBALayout& layout, bool& isXYZ) {
    // The linear code is the letter with its top bit set: 'X' is 0x58 and becomes 0xD8. Either one
    // is accepted.
    constexpr struct {
        uint8_t code, linearCode, counterpart;
    } kXYZ[] = {{'X', 0xD8, 'R'}, {'Y', 0xD9, 'G'}, {'Z', 0xDA, 'B'}};
    std::vector<Component> components;
    for (uint32_t i = 0; i < MSDK::Pro::Types::RGBALayout::kComponents; ++i) {
        uint8_t code = layout.code(i);
        // An unused place is skipped rather than taken as the end, so components behind it still
        // count.
        if (code == 0) continue;
        for (const auto& row : kXYZ) {
            if (code != row.code && code != row.linearCode) continue;
            // With RGB names the components can go through ComponentOrder like any others; isXYZ
            // alone remembers the difference. It is set but not cleared here, so the caller must
            // start with false.
            code = row.counterpart;
            isXYZ = true;
            break;
        }
        components.push_back({code, layout.depth(i)});
    }
    return components;
}

// Packs one byte per component, the first lowest. R, G, B have the places 2, 1, 0 and give
// 0x000102; an alpha behind them makes it 0x03000102. AnalyzeRGB calls this once a form with three
// or four components has matched, which keeps the shifts within 32 bits.
uint32_t ComponentOrder(const std::vector<Component>& components) {
    constexpr std::string_view kCodes = "BGRA";
    uint32_t order = 0;
    for (size_t i = 0; i < components.size(); ++i) {
        const size_t place = kCodes.find(static_cast<char>(components[i].code));
        if (place == std::string_view::npos) {
            ZEL_TRACE("Zarquin", 4, "J2K unrecognized pixel code: " << static_cast<char>(components[i].code));
        } else {
            order |= static_cast<uint32_t>(place) << 8 * i;
        }
    }
    return order;
}

/// Of 2K and 4K distributions, whose pictures are XYZ whatever their layout says.
bool IsDigitalCinema(const std::u16string& pictureCoding) {
    return LabelTextEquals(pictureCoding, u"06.0e.2b.34.04.01.01.09.04.01.02.02.03.01.01.03") ||
           LabelTextEquals(pictureCoding, u"06.0e.2b.34.04.01.01.09.04.01.02.02.03.01.01.04");
}

/// One way to hand out R'G'B' or XYZ pictures.
struct PictureForm {
    bool isXYZ;
    size_t components;
    uint32_t depth; ///< 0: any other
    VmPixelFormat pixelFormat;
    const char* description;
};
// The first fitting row wins, so a row for one depth must stand before the row of the same kind
// with depth 0. RGB at 10 bits takes "RGB1", while 12 bits falls through to "BGrx".
constexpr PictureForm kForms[] = {
    {true, 4, 0, "BGRa"_format, "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeJPEGXYZAnBit=XYZA 4:4:4:4 @0 bit^n"},
    {true, 3, 0, "BGrx"_format, "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeJPEGXYZnBit=XYZ 4:4:4 @0 bit^n"},
    {false, 4, 8, "bgra"_format, "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeJPEGRGBAnBit=RGBA 4:4:4:4 @0 bit^n"},
    {false, 4, 0, "BGRa"_format, "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeJPEGRGBAnBit=RGBA 4:4:4:4 @0 bit^n"},
    {false, 3, 8, "bgrx"_format, "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeJPEGRGB8=RGB 4:4:4 8 bit^n"},
    {false, 3, 10, "RGB1"_format, "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeJPEGRGB10=RGB 4:4:4 10 bit^n"},
    {false, 3, 0, "BGrx"_format, "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeJPEGRGBnBit=RGB 4:4:4 @0 bit^n"},
};

// Puts the depth where the text has @0.
std::u16string Describe(const char* text, uint32_t depth) {
    return zelcore::string::ReplaceInString(zelcore::config::Localizer::Get().Lookup(text),
                                            zelcore::string::Std8ToUTF16String(std::to_string(depth)));
}

/// From the marker segment SIZ, with which a codestream begins; 0 without one. Some writers put boxes before it.
int64_t ReadWidth(std::span<const uint8_t> frame) {
    constexpr uint8_t kStartAndSize[] = {0xFF, 0x4F, 0xFF, 0x51};
    // Offsets from the start of the codestream: two markers, segment length and capabilities take
    // 8 bytes, then come the right edge, the lower edge and, at 16, the left edge.
    constexpr size_t kRightEdge = 8, kLeftEdge = 16;
    // Without a match the search yields the end, so the span is empty and the length check below
    // returns 0.
    const std::span codestream(std::ranges::search(frame, kStartAndSize).begin(), frame.end());
    const auto read = [&](size_t at) {
        // Big-endian. The first byte is widened to 64 bits so that shifting it by 24 cannot reach
        // a sign bit: 00 00 0F 00 reads as 3840.
        return int64_t{codestream[at]} << 24 | codestream[at + 1] << 16 | codestream[at + 2] << 8 | codestream[at + 3];
    };
    // The left edge ends at byte 20, so anything shorter has no width to give. The image width is
    // the distance between the edges, not the right edge alone.
    return codestream.size() < kLeftEdge + sizeof(uint32_t) ? 0 : read(kRightEdge) - read(kLeftEdge);
}

} // namespace

bool J2KEssenceDescriptor::Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const {
    // The last two bytes of the label are left open and tell the variants apart.
    return LabelStartsWith(pictureCoding, "06.0e.2b.34.04.01.01.01.04.01.02.02.03.01");
}

bool J2KEssenceDescriptor::Analyze() {
    if (!AnalyzePictureDescriptor()) return false;
    mVideoInfo.subtypeCode = "jp2c"_codec;
    mCodec = "kaka"_codec;
    if (mIsStoredInHalves && !HasBothFieldsInFirstFrame()) return false;
    if (mSupport) mSupport->LocateGlobalHDRData();
    // Comes before the branches and the decode formats below, which take over the picture width. A
    // frame that can't be read leaves the width alone.
    if (const auto frame = ReadFirstFrame()) TakeStreamWidth(ReadWidth({frame->GetData(), frame->GetSize()}));

    Codestream codestream;
    Picture picture;
    // Fails for too many components, not for a missing sub-descriptor.
    if (!ReadSubDescriptor(codestream)) return false;
    if (const auto* cdci = GetPictureDescriptorAs<Structural::CDCIEssenceDescriptor>()) {
        if (!AnalyzeYCbCr(*cdci, picture)) return false;
    } else if (const auto* rgba = GetPictureDescriptorAs<Structural::RGBAEssenceDescriptor>()) {
        if (!AnalyzeRGB(*rgba, codestream, picture)) return false;
    } else {
        return false;
    }

    mDecoderParameters.SetValue("KakaduBitDepth", static_cast<int32_t>(picture.bitDepth));
    mDecoderParameters.SetValue("KakaduComponentOrder", static_cast<int32_t>(picture.componentOrder));
    mDecoderParameters.SetValue("KakaduColorspace", int32_t{picture.isXYZ});
    // The decoder weaves the halves of a picture in this order, also where they were taken at one time.
    constexpr int32_t kUpperFieldFirst = 1, kLowerFieldFirst = 2;
    // A missing field dominance counts as 1, upper field first.
    const bool isUpperFirst = ValueOr(mFileContext->mPictureDescriptor->fieldDominance(), 1) == 1;
    const int32_t order = isUpperFirst ? kUpperFieldFirst : kLowerFieldFirst;
    mDecoderParameters.SetValue("KakaduFieldType", mIsStoredInHalves ? order : int32_t{mVideoInfo.fieldType});
    // The depth is known only now, after one of the branches has filled the picture.
    mVideoInfo.bitsPerComponent = picture.bitDepth;
    const bool isPQ = PassMasteringData();
    mAnalysisText +=
        zelcore::config::Localizer::Get().Lookup("$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeJPEG=JPEG 2000^n");
    // isPQ can be true only if PassMasteringData found mSupport set, so testing it first also
    // guards the pointer.
    if (isPQ && mSupport->HasDolbyMetadata(mFileContext->mPartitionMetadata)) {
        mDecodeFormats.push_back({mVideoInfo.width, mVideoInfo.height, "@JPQ"_format});
        mDecodeFormats.push_back({mVideoInfo.width, mVideoInfo.height, "@DVM"_format});
    }
    return true;
}

// Looks for two codestream starts in the first frame. One alone means that the fields are packed
// apart, which the importer refuses.
bool J2KEssenceDescriptor::HasBothFieldsInFirstFrame() {
    constexpr uint64_t kLargestFrame = 100 * 1024 * 1024;
    constexpr uint8_t kCodestreamStart[] = {0xFF, 0x4F, 0xFF, 0x51}; // SOC, SIZ
    uint64_t size = 0;
    if (!mSupport || !mSupport->GetFrameInfo(0, size, mFirstFramePosition)) {
        ZEL_TRACE("Zarquin", 4, "Unable to check J2K interlaced fields.");
        return false;
    }
    // Checked before the frame is read, so that a wrong size in the file doesn't cause a huge
    // allocation.
    if (size > kLargestFrame) {
        ZEL_TRACE("Zarquin", 4, "J2K unexpected packing size: " << size);
        return false;
    }
    const auto frame = ReadFirstFrame();
    if (!frame) {
        ZEL_TRACE("Zarquin", 4, "Unable to read J2K interlaced fields.");
        return false;
    }
    const uint8_t* const end = frame->GetData() + frame->GetSize();
    const auto find = [&](const uint8_t* from) {
        // SIZ must follow SOC at once, so searching for both markers together makes a chance match
        // within picture data less likely.
        return std::search(from, end, std::begin(kCodestreamStart), std::end(kCodestreamStart));
    };
    const uint8_t* first = find(frame->GetData());
    // The second search starts one byte further on, or it would find the first start again. The
    // test against the end must come first, since nothing may be searched beyond it.
    if (first != end && find(first + 1) != end) return true;
    ZEL_TRACE("Zarquin", 4,
              "J2K interlaced fields must be packed together in the same KLV packet.  Separate KLVs per field are not "
              "supported.");
    return false;
}

bool J2KEssenceDescriptor::ReadSubDescriptor(Codestream& codestream) const {
    using SubDescriptor = Structural::JPEG2000PictureSubDescriptor;
    const auto& picture = *mFileContext->mPictureDescriptor;
    const SubDescriptor* found = nullptr;
    // The first linked sub-descriptor of the right kind wins. Only if none is linked is the
    // partition's metadata searched, where the first set is tried.
    for (uint32_t i = 0; !found && i < picture.linkedSubDescriptorsCount(); ++i)
        found = dynamic_cast<const SubDescriptor*>(picture.linkedSubDescriptor(i));
    if (!found) {
        const auto sets =
            mFileContext->mPartitionMetadata->find(Structural::StructuralMetadataKeys::jpeg2000PictureSubDescriptor);
        if (!sets.empty()) found = dynamic_cast<const SubDescriptor*>(sets.front());
    }
    // A missing sub-descriptor is no failure; the defaults of the codestream stand.
    if (!found) return true;

    codestream.rsiz = ValueOr(found->rsiz(), uint32_t{0});
    codestream.componentCount = ValueOr(found->componentCount(), uint32_t{0});
    // Must precede the loop below, which writes one entry per component into an array of four.
    if (codestream.componentCount > codestream.ssiz.size()) {
        ZEL_TRACE("Zarquin", 4, "J2K too many color components: " << codestream.componentCount);
        return false;
    }
    for (uint32_t i = 0; i < codestream.componentCount; ++i) codestream.ssiz[i] = found->ssiz(i);
    return true;
}

bool J2KEssenceDescriptor::AnalyzeYCbCr(const Structural::CDCIEssenceDescriptor& cdci, Picture& picture) {
    // Byte i holds i, so the components stay in the order in which they are coded.
    constexpr uint32_t kYCbCrOrder = 0x20100;
    const auto horizontal = ValueOr(cdci.horizontalSubsampling(), uint32_t{0});
    const auto vertical = ValueOr(cdci.verticalSubsampling(), uint32_t{0});
    // One of the two may be missing; whoever gives both must mean 4:2:2.
    if ((horizontal != 2 && horizontal != 0) || vertical > 1 || horizontal + vertical == 0) {
        ZEL_TRACE("Zarquin", 4, "J2K subsampling unsupported: " << horizontal << ", " << vertical);
        return false;
    }
    picture.bitDepth = ValueOr(cdci.componentDepth(), uint32_t{0});
    picture.componentOrder = kYCbCrOrder;
    const char* text = "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeJPEGYUVnBit=YCrCb 4:2:2 @0 bit^n";
    // The general choice, kept for depths other than 8 and 10, such as 12.
    mPixelFormat = "UYv7"_format;
    if (picture.bitDepth == 8) {
        text = "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeJPEGYUV8=YCrCb 4:2:2 8 bit^n";
        mPixelFormat = "uyv7"_format;
    } else if (picture.bitDepth == 10) {
        text = "$$$/Halvorn/Importers/Zarquin/AnalysisCodecTypeJPEGYUV10=YCrCb 4:2:2 10 bit^n";
        mPixelFormat = "v211"_format;
    }
    mAnalysisText += Describe(text, picture.bitDepth);
    mChromaSubsampling = "4:2:2";
    return true;
}

bool J2KEssenceDescriptor::AnalyzeRGB(const Structural::RGBAEssenceDescriptor& rgba, const Codestream& codestream,
                                      Picture& picture) {
    std::vector<Component> components;
    if (rgba.pixelLayout()) components = ReadLayout(*rgba.pixelLayout(), picture.isXYZ);
    // The order matters: the layout speaks first, the label can add XYZ, and the debug flag
    // overrides both.
    if (IsDigitalCinema(mPictureCodingLabel)) picture.isXYZ = true;
    if (GetDebugDatabaseFlag(zelcore::debug::DebugDatabase::Instance(), "Zarquin.DisableXYZ", false))
        picture.isXYZ = false;
    // Without a usable layout the components are assumed to be R, G, B and perhaps A, at one
    // guessed depth.
    if (components.empty()) {
        const bool hasAlpha = codestream.componentCount == 4 || codestream.rsiz == 4;
        const uint32_t depth = GuessDepth(rgba, codestream, hasAlpha ? 4 : 3);
        components = {{'R', depth}, {'G', depth}, {'B', depth}};
        if (hasAlpha) components.push_back({'A', depth});
    }

    // The branch above has made sure that there is a first component.
    picture.bitDepth = components.front().depth;
    // The decoder is given a single depth, so components of differing depths can't be described to
    // it.
    if (!std::ranges::all_of(components, [&](const Component& c) { return c.depth == picture.bitDepth; })) return false;
    if (components.size() < 3) {
        ZEL_TRACE("Zarquin", 4, "J2K luminance-only formats not currently supported: " << components.size());
        return false;
    }
    // A row with depth 0 fits any depth. More than four components fit no row and are refused
    // below.
    const auto form = std::ranges::find_if(kForms, [&](const PictureForm& row) {
        return row.isXYZ == picture.isXYZ && row.components == components.size() &&
               (row.depth == 0 || row.depth == picture.bitDepth);
    });
    if (form == std::end(kForms)) {
        ZEL_TRACE("Zarquin", 4,
                  "J2K not supported at bit depth " << picture.bitDepth << " with " << components.size()
                                                    << " components. ");
        return false;
    }
    mPixelFormat = form->pixelFormat;
    mAnalysisText += Describe(form->description, picture.bitDepth);
    if (components.size() == 4) mVideoInfo.alpha = 1;
    picture.componentOrder = ComponentOrder(components);
    AddHalfSizeDecodeFormat(mPixelFormat);
    mChromaSubsampling = "4:4:4";
    return true;
}

// Reads the depth from the sub-descriptor and settles for 8 when the result is not believable. The
// caller passes 3 or 4 as the count, so the division is defined.
uint32_t J2KEssenceDescriptor::GuessDepth(const Structural::RGBAEssenceDescriptor& rgba, const Codestream& codestream,
                                          uint32_t componentCount) {
    const auto& ssiz = codestream.ssiz;
    const bool isUniform = ssiz[0] != 0 && ssiz[0] == ssiz[1] && ssiz[0] == ssiz[2];
    // Equal entries are depths less one: 11, 11, 11 gives 12. Otherwise the first entry is taken
    // as the sum over the components: 36 for three gives 12.
    uint32_t depth = isUniform ? ssiz[0] + 1u : ssiz[0] / componentCount;
    // This also catches an empty sub-descriptor, whose zeros give 0, and keeps the shift below
    // within range.
    if (depth < 8 || depth > 16) depth = 8;
    const auto maxRef = ValueOr(rgba.componentMaxRef(), uint32_t{0});
    const auto minRef = ValueOr(rgba.componentMinRef(), uint32_t{0});
    // A full range is expected, such as 0 to 1023 for 10 bits. A mismatch is only traced, and the
    // depth stands.
    if (maxRef != 0 && (maxRef != (1u << depth) - 1 || minRef != 0))
        ZEL_TRACE("Zarquin", 4,
                  "J2K bitdepth of " << depth << " does not match component range (" << minRef << ", " << maxRef);
    return depth;
}

// The result tells whether the pictures are PQ, not whether the call worked: mastering data of
// another kind is passed on too, yet gives false.
bool J2KEssenceDescriptor::PassMasteringData() {
    bool isPQ = false;
    float primaries[6] = {}, whitePoint[2] = {};
    if (!mSupport || !mSupport->GetHDRMasteringData(isPQ, primaries, whitePoint)) return false;
    mDecoderParameters.SetValue("KakaduConvertFromPQ", isPQ);
    // The file gives red, blue, green.
    constexpr std::string_view kKeys[6] = {"KakaduColorPrimaries_RedX",   "KakaduColorPrimaries_RedY",
                                           "KakaduColorPrimaries_BlueX",  "KakaduColorPrimaries_BlueY",
                                           "KakaduColorPrimaries_GreenX", "KakaduColorPrimaries_GreenY"};
    // Keys and values are paired by position, so the keys must keep the file's order: index 2 is
    // blue x.
    for (size_t i = 0; i < std::size(kKeys); ++i) mDecoderParameters.SetValue(kKeys[i], primaries[i]);
    return isPQ;
}

} // namespace Zarquin
