#pragma once

#include "Codecs/EssenceFileContext.h"
#include "Codecs/FourCharacterCodes.h"
#include "Codecs/ProResPixelFormats.h"
#include "Codecs/RawFrameIndex.h"
#include "SharedSlot.h"

#include "host/HostRecords.h"
#include "mxf/Types.h"
#include "zelcore/PropList.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

namespace zelcore::allocator {
class RecycledMemory;
}

namespace Zarquin {

/// A picture size and pixel format that the decoder can deliver.
struct DecodeFormat {
    int32_t width;
    int32_t height;
    VmPixelFormat pixelFormat;
    bool operator==(const DecodeFormat&) const = default;
};

/// The host's colour codes are those of ITU-T H.273, and its own from 1000 up for camera curves and gamuts.
constexpr uint32_t kColorUnspecified = 2;

/** What the importer knows about the picture essence of one file: its codec, and all that the host and the decoders
 *  must be told of it. There is one subclass for each codec family.
 *
 *  A default-constructed object is a prototype, which only knows the labels that its family accepts. `Clone` makes
 *  the descriptor of a file from it, and `Analyze` fills the fields. Afterwards the clip's decode threads read them
 *  without a lock; the atomic fields alone still change then. */
class EssenceDescriptor {
public:
    /// A prototype.
    EssenceDescriptor();
    /// The descriptor of a file, with copies of its context and of the host's record.
    EssenceDescriptor(const EssenceFileContext& context, const host::VideoInformationRecord& videoInfo,
                      std::shared_ptr<IEssenceDescriptorSupport> support);
    virtual ~EssenceDescriptor();
    EssenceDescriptor(const EssenceDescriptor&) = delete;
    EssenceDescriptor& operator=(const EssenceDescriptor&) = delete;

    /// Learns about the file. False: the family cannot describe it, and another one may try.
    virtual bool Analyze() = 0;
    /** Cuts the lines that are stored but not meant to be seen off the height, and fits the pixel aspect to it.
     *  Answers the stored height, or 0 when the metadata lacks it. */
    virtual uint32_t AdjustForDisplayHeight();
    /// Whether the family takes files with this picture-coding label. Asked of prototypes.
    virtual bool Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const;
    virtual std::shared_ptr<EssenceDescriptor> Clone(const EssenceFileContext& context,
                                                     const host::VideoInformationRecord& videoInfo,
                                                     std::shared_ptr<IEssenceDescriptorSupport> support) const = 0;
    /// Edit units that the index counts for `count` frames: twice as many where an edit unit is a field.
    virtual uint64_t ScaleFrameCount(uint64_t count) const { return count; }
    /** The colour space that a raw clip develops into with the settings that the host keeps for it (the payload of
     *  its record; empty when there is none). False: the answer of `GetColorDescription` holds. */
    virtual bool GetSourceColorSpace(std::span<const uint8_t> settings, host::ColorSpaceRecord& record) const;
    virtual bool GetWorkingColorSpace(std::span<const uint8_t> settings, host::ColorSpaceRecord& record) const;

    /// Reads the colours once and for all. Part of the analysis: `FindEssenceDescriptor` calls it at its end.
    void ReadColorDescription();
    /// Colour codes from the camera's own metadata, else from the picture descriptor; each may be unspecified.
    void GetColorDescription(uint32_t& primaries, uint32_t& transfer, uint32_t& matrix) const;
    /// Whether the metadata (or `force`) says full range, and for H.264 also the stream.
    bool IsFullRange(bool force) const;
    bool IsMetadataFullRange() const;
    bool IsHLG() const;
    bool IsHEVC() const { return mCodec == "hevc"_codec; }
    /// Groups of pictures that GOPDecoderManager decodes: H.264 and HEVC with a frame index.
    bool HasIndexedGroups() const {
        return (mCodec == "avc "_codec || mCodec == "hevc"_codec) && !(mStreamFlags & kProxy);
    }
    /// DNx and JPEG 2000, whose streams do not tell whether their codes use the full range.
    bool IsRangeInMetadata() const { return mCodec == "dnhd"_codec || mCodec == "kaka"_codec; }
    bool IsLongGop() const { return mStreamFlags & kLongGop; }
    /// What the clip's Y'CbCr codes mean, as attributes of a pixel format: `kVideoRange`, `kRec601`, `kRec2020`.
    uint32_t GetCodeAttributes() const;
    /// `mPixelFormat` with its attributes, among them these: few formats tell the matrix by their name.
    zelmediatypes::PixelFormat GetPictureFormat() const;
    /// The same for a picture that may have been scaled to that height, which mixes its fields.
    zelmediatypes::PixelFormat GetPictureFormat(int32_t height) const;
    bool IsColorManaged() const { return mIsColorManaged; }
    bool IsInterlaced() const { return mIsInterlaced; }
    bool GetInterpretAsLegalRange() const { return mInterpretAsLegalRange; }
    std::u16string GetCompanyName() const;
    std::u16string GetProductName() const;
    /// Lines for the user: the wrapper, the program that wrote the file, and the analysis.
    std::u16string GetWrapperDescription() const;
    /// Takes the first hardware decoder that is switched on and has an instance left into `mHardwareVendor`.
    void SelectHardwareDecoderVendor();
    /// Chooses the format with two planes that fits the clip, and keeps it in `mPixelFormat`.
    VmPixelFormat SelectBiPlanarPixelFormat(bool forceFullRange);

    /// Bits of `mStreamFlags`.
    enum StreamFlag : uint32_t {
        kLongGop = 0x1,
        kPassedThrough = 0x2, ///< the host takes the frames as they are stored and decodes them itself: DV
        kProxy = 0x4,         ///< MPEG-4 of low resolution with A-law sound: read without a frame index
        kAvcIntra = 0x200,    ///< the largest edit unit must be measured
        kImx = 0x1000,        ///< in the D-10 container, whose own form of sound is AES3
    };
    /// Values of `mOpAtomKind`: where the other files of the clip are looked for.
    enum OpAtomKind : uint32_t {
        kNoCompanions = 0,
        kCompanionsInSameFolder = 1,
        kCompanionsOnP2Card = 2,
    };
    /// Values of `mHardwareVendor`.
    enum HardwareVendor : uint32_t { kNvidia = 0, kIntel = 1, kAmd = 2, kNoHardwareDecoder = 4, kVendorNotChosen = 5 };
    /// Values of `mAvcBitstreamType`.
    enum AvcBitstreamType : uint64_t { kNotSensed = 0, kSony = 1, kPanasonic = 2 };

    std::unique_ptr<const EssenceFileContext> mFileContext; ///< null in prototypes
    std::shared_ptr<IEssenceDescriptorSupport> mSupport;    ///< the clip's files; may be empty
    std::u16string mPictureCodingLabel;                     ///< dotted text
    std::set<std::u16string> mAcceptedLabels;               ///< dotted texts; filled in prototypes only
    host::VideoInformationRecord mVideoInfo;                ///< what the host is told of the picture

    VmPixelFormat mPixelFormat = kInvalidPixelFormat; ///< of the pictures that the host gets
    ProResPixelFormatSet mProResFormats;              ///< filled for ProRes only
    uint32_t mHostFileInfoCode = 0;                   ///< copied into the host's file-information record
    int64_t mTrackOrigin = 0;                         ///< edit units before the first frame that is shown
    /// Those of them that the metadata would show, but that refer to a picture before the clip. All tracks lose them.
    int64_t mLeadingFrames = 0;
    int64_t mDuration = 0;                          ///< of the clip, in edit units
    std::shared_ptr<IRawFrameIndex> mRawFrameIndex; ///< for essence without an index table
    MSDK::Pro::Types::Rational mEditRate;           ///< edit units a second
    MSDK::Pro::Types::Rational mAspectRatio;        ///< of the picture
    uint32_t mBitRate = 0;                          ///< bits a second
    uint64_t mFirstFramePosition = 0;               ///< file position of frame 0
    uint32_t mCodec = "????"_codec;                 ///< 'avc ', 'avci', 'hevc' ...
    std::u16string mAnalysisText;                   ///< lines for the user
    std::vector<DecodeFormat> mDecodeFormats;
    std::vector<host::ColorSpaceEntry> mSourceColorSpaces;
    std::vector<host::ColorSpaceEntry> mWorkingColorSpaces;
    zelcore::proplist::PropList mDecoderParameters; ///< read by the decoders by name
    uint32_t mStreamFlags = 0;
    uint32_t mOpAtomKind = kNoCompanions;
    std::u16string mP2ClipName;     ///< the name that the camera's user gave the clip
    uint64_t mAvcBitstreamType = 0; ///< the family of cameras that wrote an H.264 stream
    uint64_t mAvcBitrateClass = 0;  ///< megabits a second by which that family names the format
    /** The parameters of the stream, of which some have only those of frame 0: parameter sets of H.264 and HEVC,
     *  headers of MPEG-2. Replaced whole when a set proves to be wrong. */
    SharedSlot<zelcore::allocator::RecycledMemory> mDecoderSetupData;
    std::shared_ptr<zelcore::allocator::RecycledMemory> mAuxiliaryData;
    std::string mChromaSubsampling; ///< "4:2:2" ..., also for the usage report
    std::atomic<uint32_t> mHardwareVendor = kVendorNotChosen;
    bool mIsOldMatroxFile = false; ///< its index names a key frame too late for some frames
    bool mIsInterlaced = false;
    /// Each picture is stored as two fields or segments, whose height is the stored one in the metadata.
    bool mIsStoredInHalves = false;
    bool mIsColorManaged = false;                 ///< the host converts the colours of this source
    std::atomic<bool> mUseHardwareDecode = false; ///< cleared when the hardware refuses a frame
    bool mInterpretAsLegalRange = false;          ///< the stream says full range and is wrong
    bool mBitstreamFullRange = false;
    uint32_t mBitstreamMatrix = kColorUnspecified;
    bool mIsUHD = false;
    bool mArriRawContainerFlag = false; ///< ARRIRAW in the SMPTE container for HDE frames

protected:
    /** The first step of every analysis: size, field order, pixel aspect, depth and rate from the picture descriptor.
     *  False without a picture descriptor, coding label or rate, and for a size that no picture has. */
    bool AnalyzePictureDescriptor();
    /// Whether the picture descriptor says that both halves of a picture were taken at one time.
    bool HasProgressiveLayout() const;
    /// Writes the pixel aspect that `mAspectRatio` means for the record's size.
    void UpdatePixelAspect();
    /// Some writers round the width up to whole macroblocks. Where that is all the difference, the stream's own holds.
    void TakeStreamWidth(int64_t width);
    /// Makes `mRawFrameIndex` where the file allows it, and cuts `mDuration` to the frames that it finds.
    void IndexFramesOfSize(int64_t frameSize, bool hasParameterSets = false);
    /// Offers half the size where both sides are even.
    void AddHalfSizeDecodeFormat(VmPixelFormat pixelFormat);

    /**
     *  Finds frame 0, its position in `mFirstFramePosition`.
     *  False also when it claims more bytes than a picture can have.
     */
    bool LocateFirstFrame(uint64_t& size);
    /// Frame 0, or its start when it is longer than a picture can be; empty when it cannot be found or read.
    std::shared_ptr<zelcore::allocator::RecycledMemory> ReadFirstFrame();
    /// Such as "50".
    static std::u16string DescribeMegabits(uint32_t bitRate);
    /// Bits a second when every frame has this many bytes; 0 without a sound edit rate.
    uint32_t BitRateForFrameSize(uint64_t frameSize) const;

    /** Finds the constant frame size of an OP-Atom file, `defaultFrameSize` unless the file names one, and makes the
     *  frame index. False for files that need the size and do not give it. */
    bool SetupAvidOpAtomFrameIndex(uint64_t defaultFrameSize);
    /// Learns bit rate, parameter sets, depth, range and camera family from frame 0; `frameSize` 0 when not known.
    void AnalyzeFirstAvcFrame(uint64_t frameSize);
    /** Keeps the parameter sets at the start of a frame for the decoder, and for H.264 (`avc`) notes depth, range and
     *  camera family. Without a frame nothing happens. */
    void ParseBitstreamforSPS_PPS_Data(const zelcore::allocator::RecycledMemory* firstFrame, bool avc);
    /// Notes width and matrix that frame 0 of MPEG-2 tells, and keeps its headers for the decoder.
    void ReadMpeg2SequenceHeader();
    /// Notes the matrix that frame 0 of HEVC tells, and keeps its parameter sets for the decoder.
    void ReadHevcStream();
    /// Notes width, depth, range, matrix and camera family of an H.264 frame.
    void NoteAvcBitstream(const uint8_t* data, uint64_t size);

    /// Whether the host manages the colours of H.264 from this family of cameras.
    bool IsAvcColorManaged() const;
    /** The log curve that a Sony camera noted for frame 0 (a `SonyGamma`). For codecs other than H.264 it also asks the
     *  decoder for full range. */
    uint32_t CheckForSLOGColorSpace();
    /// Colour codes that a Sony camera noted for frame 0; a code that it did not note stays as it was.
    void GetSonyColorSpace(uint32_t& primaries, uint32_t& transfer, uint32_t& matrix);
    /// 0 when the camera's metadata settles all three codes; else 3, the codes perhaps partly filled.
    uint32_t GetCameraColorCodes(uint32_t& primaries, uint32_t& transfer, uint32_t& matrix);

    /// The picture descriptor as one of its kinds; null when it is another.
    template <class Kind>
    const Kind* GetPictureDescriptorAs() const {
        return mFileContext ? dynamic_cast<const Kind*>(mFileContext->mPictureDescriptor.get()) : nullptr;
    }

private:
    /// What a Sony camera noted for frame 0: labels by their local tags, in stored order. Read once. `caller` is named
    /// in the trace of a failure.
    struct AcquisitionLabel;
    const std::vector<AcquisitionLabel>& GetAcquisitionLabels(const char* caller);

    struct ColorCodes {
        uint32_t primaries = kColorUnspecified, transfer = kColorUnspecified, matrix = kColorUnspecified;
    };
    std::optional<ColorCodes> mColorCodes;
    std::shared_ptr<const std::vector<AcquisitionLabel>> mAcquisitionLabels;
};

/// More bytes than a compressed picture of this size takes, and no more than the host's buffers do. Damaged files name
/// any length.
uint64_t GetLargestFrameSize(int64_t width, int64_t height);

/// Whether the user lets H.264 and HEVC decode in hardware.
bool IsH264AccelerationEnabled();

} // namespace Zarquin
