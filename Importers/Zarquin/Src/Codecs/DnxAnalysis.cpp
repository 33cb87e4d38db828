/*
 * Analyses DNxHD and DNxHR essence by reading the header at the start of the first frame and
 * letting it correct what the metadata said. Analyze first fills in provisional values from the
 * picture descriptor, then calls ReadFrameHeader and hands the result to TakeFrameHeader, which
 * updates depth, alpha, matrix, pixel format, field type and width. Frame size, bit rate, index
 * and the decoder parameters are worked out after that, as they depend on the compression ID and
 * the corrected width. A header that can't be read or has an invalid ID makes the analysis fail.
 */
#include "Codecs/CodecFamilies.h"

#include "Codecs/DebugDatabaseFlag.h"
#include "Codecs/IEssenceDescriptorSupport.h"
#include "Codecs/PictureCodingLabels.h"
#include "Pakrill/DNx.h"
#include "Quorbit/Quorbit.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Strings.h"

#include <array>

namespace Zarquin {

using zelcore::config::Localizer;

/// What the header of a compressed frame says.
struct DNxEssenceDescriptor::FrameHeader {
    int32_t compressionID;
    int32_t width;
    uint32_t depth; ///< 0 for a reserved code
    bool hasAlpha;
    // Kept raw, as Pakrill interprets it together with the compression ID.
    uint8_t fieldByte;
    bool isInterlaced;
    // One of the matrix codes that GetCodeAttributes knows, or kColorUnspecified.
    uint32_t matrix;
};

namespace {

// Most significant byte first; four bytes are the most that the result can hold.
uint32_t ReadNumber(const uint8_t* bytes, int count) {
    uint32_t value = 0;
    for (int i = 0; i < count; ++i) value = value << 8 | bytes[i];
    return value;
}

/// Formats that are stored with fewer samples in a line than they are shown with.
int32_t ShownWidth(int32_t compressionID, int32_t width) {
    constexpr struct {
        int32_t compressionID, stored, shown;
    } kThinRasters[] = {{1244, 1440, 1920}, {1259, 1440, 1920}, {1260, 1440, 1920}, {1258, 960, 1280}};
    // Both ID and stored width must match: 1244 with 1440 gives 1920, while 1244 with any other
    // width keeps that width.
    for (const auto& raster : kThinRasters)
        if (raster.compressionID == compressionID && raster.stored == width) return raster.shown;
    return width;
}

VmPixelFormat ChoosePixelFormat(int32_t compressionID, uint32_t depth, bool hasAlpha) {
    // The 4:4:4 kinds are told by their ID before depth is looked at. For the rest only a depth of
    // exactly 8 gives the 8-bit format, so 10, 12 and a reserved code's 0 share the other.
    if (Pakrill::IsDNx4441080P(compressionID)) return "RGB1"_format;
    if (Pakrill::IsDNxHR_444(compressionID)) return hasAlpha ? "Bgra"_format : "Bgrx"_format;
    return depth == 8 ? "uyv7"_format : "v211"_format;
}

} // namespace

bool DNxEssenceDescriptor::Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const {
    return EssenceDescriptor::Matches(pictureCoding) ||
           LabelStartsWith(pictureCoding, "06.0e.2b.34.04.01.01.01.04.01.02.02.71");
}

bool DNxEssenceDescriptor::Analyze() {
    if (!AnalyzePictureDescriptor()) return false;
    mVideoInfo.subtypeCode = "AVdn"_codec;
    mCodec = "dnhd"_codec;
    mDecodeFormats.push_back({mVideoInfo.width, mVideoInfo.height, "@DNH"_format});
    // Provisional: TakeFrameHeader replaces it when the frame header calls for another format.
    mPixelFormat = GetComponentDepth(*mFileContext) > 8 ? "v211"_format : "uyv7"_format;

    // The zeroes matter, as ReadFrameHeader leaves the depth alone for a reserved code.
    FrameHeader header{};
    if (!ReadFrameHeader(header)) return false;
    const int32_t id = header.compressionID;
    const bool isDNxHR = Pakrill::IsResolutionIndependant(id);
    const bool isRGB = Pakrill::IsRGBFlavor(id);
    if (isDNxHR) mVideoInfo.subtypeCode = "AVdh"_codec;
    if (QB::ColorSpaceUtils::IsDNxColorManaged()) mIsColorManaged = true;
    // Has to come before the sizes below, since it may change the width in mVideoInfo.
    TakeFrameHeader(header);
    if (GetDebugDatabaseFlag(zelcore::debug::DebugDatabase::Instance(), "Zarquin.DNx.EnableDecimation", false)) {
        const VmPixelFormat format = !isRGB ? "uyv7"_format : header.hasAlpha ? "bgra"_format : "bgrx"_format;
        // Offers half and quarter size as well: 1920 by 1080 adds 960 by 540 and 480 by 270.
        for (const int32_t part : {2, 4})
            mDecodeFormats.push_back({mVideoInfo.width / part, mVideoInfo.height / part, format});
    }

    const int32_t frameSize = Pakrill::GetCompressedFrameSizeFromCompressionID(id, mVideoInfo.width, mVideoInfo.height);
    // Multiplied in 64 bits and divided last, to avoid overflow and keep rates such as 30000/1001
    // exact until the end. At 25/1 a frame of 500000 bytes gives 100000000 bits per second. When a
    // value isn't positive, mBitRate stays as it was.
    if (mEditRate.denominator() > 0 && mEditRate.numerator() > 0 && frameSize > 0)
        mBitRate =
            static_cast<uint32_t>(static_cast<uint64_t>(mEditRate.numerator()) * static_cast<uint64_t>(frameSize) * 8 /
                                  static_cast<uint64_t>(mEditRate.denominator()));
    mDecoderParameters.SetValue("DNxHDCompressionID", id);
    mDecoderParameters.SetValue("DNxHDVideoBitrate", static_cast<int32_t>(mBitRate));
    IndexFramesOfSize(frameSize);

    std::u16string name;
    Pakrill::GetCompressionIDName(id, name);
    mAnalysisText += Localizer::Get().Lookup("$$$/Halvorn/Importers/Zarquin/CompressionIDDHxHD=Compression ID: ");
    mAnalysisText += (isDNxHR ? u"DNxHR " : u"DNxHD ") + name + u"\n";
    mAnalysisText += zelcore::string::ReplaceInString(
        Localizer::Get().Lookup(
            "$$$/Halvorn/Importers/Zarquin/EffectiveVideoBitrate=Effective Video Bitrate: @0 Mbps^n"),
        DescribeMegabits(mBitRate));
    mChromaSubsampling = isRGB ? "4:4:4" : "4:2:2";
    return true;
}

// Fails when the first frame is shorter than 256 bytes, can't be read or doesn't begin with two
// zero bytes. The header is filled before the ID is checked, so its contents count only when the
// result is true.
bool DNxEssenceDescriptor::ReadFrameHeader(FrameHeader& header) {
    std::array<uint8_t, 256> bytes;
    uint64_t size = 0;
    if (!mSupport || !mSupport->GetFrameInfo(0, size, mFirstFramePosition) || size < bytes.size() ||
        !mSupport->RawMediaRead(bytes.data(), bytes.size(), static_cast<int64_t>(mFirstFramePosition)) ||
        bytes[0] != 0 || bytes[1] != 0)
        return false;
    header.compressionID = static_cast<int32_t>(ReadNumber(&bytes[0x28], 4));
    // The ID must be read first, because the shown width depends on it.
    header.width = ShownWidth(header.compressionID, static_cast<int32_t>(ReadNumber(&bytes[0x1A], 2)));
    // The depth is in the top three bits: 1 is 8 bits, 2 is 10 and 3 is 12.
    switch (bytes[0x21] & 0xE0) {
    case 0x20:
        header.depth = 8;
        break;
    case 0x40:
        header.depth = 10;
        break;
    case 0x60:
        header.depth = 12;
        break;
    }
    header.hasAlpha = bytes[7] & 1;
    header.fieldByte = bytes[5];
    header.isInterlaced = bytes[0x22] & 4;
    constexpr uint32_t kMatrices[] = {1, 9, 10, kColorUnspecified}; // BT.709, both of BT.2020
    // Bits 1 and 2 select the entry, so the mask keeps the index between 0 and 3. A byte of 0x02
    // gives index 1 and code 9.
    header.matrix = kMatrices[bytes[0x2C] >> 1 & 3];
    return Pakrill::GetIsValidCompressionID(header.compressionID);
}

void DNxEssenceDescriptor::TakeFrameHeader(const FrameHeader& header) {
    const int32_t id = header.compressionID;
    // A depth of 8, or 0 for a reserved code, leaves the value from the metadata.
    if (header.depth > 8) mVideoInfo.bitsPerComponent = header.depth;
    if (Pakrill::IsDNxHR_444(id) && header.hasAlpha) mVideoInfo.alpha = 1;
    mBitstreamMatrix = header.matrix;

    // Local copies that Pakrill may overwrite; starting with the current field type means that no
    // change is made if it leaves the value alone.
    char fieldType = static_cast<char>(mVideoInfo.fieldType);
    bool isInconsistent = false, isProgressive = !header.isInterlaced;
    Pakrill::GetFieldTypeAndConsistencyInfo(id, header.isInterlaced, header.fieldByte, fieldType, isInconsistent,
                                            isProgressive);
    if (isInconsistent) ZEL_TRACE("Zarquin", 4, "DNxHD detection found inconsistent bits for compression ID " << id);
    const VmPixelFormat pixelFormat = ChoosePixelFormat(id, header.depth, header.hasAlpha);
    if (pixelFormat != mPixelFormat) {
        ZEL_TRACE("Zarquin", 4, "DNxHD detection updated pixel format for compression ID " << id);
        mPixelFormat = pixelFormat;
    }
    // This only logs. The field type itself comes from the call above.
    if (header.fieldByte == 3)
        ZEL_TRACE("Zarquin", 4,
                  "DNxHD detection found a file with LFF field order, ignoring as invalid and treating as UFF " << id);
    if (fieldType != mVideoInfo.fieldType) {
        ZEL_TRACE("Zarquin", 4, "DNxHD detection updated field type for compression ID " << id);
        mVideoInfo.fieldType = static_cast<int8_t>(fieldType);
    }
    if (header.width != mVideoInfo.width) {
        ZEL_TRACE("Zarquin", 4, "DNxHD detection updated the frame width from " << int32_t{mVideoInfo.width});
        mVideoInfo.width = header.width;
        // The aspect from the old width no longer fits when, say, 1440 becomes 1920.
        UpdatePixelAspect();
    }
}

} // namespace Zarquin
