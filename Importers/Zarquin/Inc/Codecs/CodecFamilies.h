#pragma once

#include "Codecs/EssenceDescriptor.h"

namespace Pakrill {
class ProResHeaderInfo;
}

namespace Zarquin {

class CDVFrame;

/// Gives `Family` its `Clone`.
template <class Family, class Base = EssenceDescriptor>
class ClonableDescriptor : public Base {
public:
    using Base::Base;
    std::shared_ptr<EssenceDescriptor> Clone(const EssenceFileContext& context,
                                             const host::VideoInformationRecord& videoInfo,
                                             std::shared_ptr<IEssenceDescriptorSupport> support) const override {
        return std::make_shared<Family>(context, videoInfo, std::move(support));
    }
};

class DNxEssenceDescriptor final : public ClonableDescriptor<DNxEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
    bool Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const override;

private:
    struct FrameHeader;
    /// False when the first frame cannot be read or is none of this codec.
    bool ReadFrameHeader(FrameHeader& header);
    /// Corrects what the metadata said by what the frame says.
    void TakeFrameHeader(const FrameHeader& header);
};

class J2KEssenceDescriptor final : public ClonableDescriptor<J2KEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
    bool Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const override;

private:
    struct Codestream; ///< what the file says of the codestreams
    struct Picture;    ///< what the decoder must be told
    /// Interlaced pictures are decodable only when both fields lie in one packet.
    bool HasBothFieldsInFirstFrame();
    bool ReadSubDescriptor(Codestream& codestream) const;
    bool AnalyzeYCbCr(const MSDK::Pro::Metadata::Structural::CDCIEssenceDescriptor& cdci, Picture& picture);
    bool AnalyzeRGB(const MSDK::Pro::Metadata::Structural::RGBAEssenceDescriptor& rgba, const Codestream& codestream,
                    Picture& picture);
    /// For files without a pixel layout.
    static uint32_t GuessDepth(const MSDK::Pro::Metadata::Structural::RGBAEssenceDescriptor& rgba,
                               const Codestream& codestream, uint32_t componentCount);
    /// Gives the decoder the primaries of PQ material. True when the file is such.
    bool PassMasteringData();
};

class AVCIEssenceDescriptor final : public ClonableDescriptor<AVCIEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
    bool Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const override;

private:
    /// Settles range and pixel format between metadata, stream and the camera's log curve (a `SonyGamma`).
    void ChooseRangeAndFormat(uint32_t gamma);
    /// Adds what a P2 camera noted. True for its long-term formats, which are not handed out as they are.
    bool ReadPanasonicMetadata();
};

class AVCLongGopEssenceDescriptor final : public ClonableDescriptor<AVCLongGopEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
};

class ProResEssenceDescriptor final : public ClonableDescriptor<ProResEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;

private:
    using Header = Pakrill::ProResHeaderInfo;
    bool ReadHeader(Header& header);
    // Each settles between the first frame and the metadata; a difference ends `canPassThrough`.
    bool SettleAlpha(const Header& header, bool& canPassThrough);
    void SettleChroma(const Header& header, bool flavourIs444, bool hasAlpha, bool& canPassThrough);
    void DescribeFields(const Header& header, bool& canPassThrough);
    /// True for the matrix of Rec. 601.
    bool SettleMatrix(const Header& header, bool& canPassThrough);
    void OfferFormats(const Header& header, bool hasAlpha, bool isRec601);
};

class MPEG2_IFrameEssenceDescriptor final : public ClonableDescriptor<MPEG2_IFrameEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
};

/// What the two chroma formats of long-GOP MPEG-2 share.
class MPEG2LongGop_EssenceDescriptor : public EssenceDescriptor {
public:
    using EssenceDescriptor::EssenceDescriptor;

protected:
    bool AnalyzeLongGop(bool is422);

private:
    /// Name and subtype code of the format that the label tells.
    void DescribeLongGop(bool is422);
};

class MPEG2_420EssenceDescriptor final
    : public ClonableDescriptor<MPEG2_420EssenceDescriptor, MPEG2LongGop_EssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override { return AnalyzeLongGop(false); }
};

class MPEG2_422EssenceDescriptor final
    : public ClonableDescriptor<MPEG2_422EssenceDescriptor, MPEG2LongGop_EssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override { return AnalyzeLongGop(true); }
};

class IMXEssenceDescriptor final : public ClonableDescriptor<IMXEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;

private:
    void AdjustForStoredSize();
    /// From the metadata or else the stream. False when neither can be read.
    bool FindBitRate();
};

class HEVCIntra_EssenceDescriptor final : public ClonableDescriptor<HEVCIntra_EssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
};

class HEVCLongGop_EssenceDescriptor : public ClonableDescriptor<HEVCLongGop_EssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override { return AnalyzeLongGop(false); }

protected:
    bool AnalyzeLongGop(bool is422);
};

class HEVCLongGop_422EssenceDescriptor final
    : public ClonableDescriptor<HEVCLongGop_422EssenceDescriptor, HEVCLongGop_EssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override { return AnalyzeLongGop(true); }
};

class DVEssenceDescriptor final : public ClonableDescriptor<DVEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
    bool Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const override;
    uint64_t ScaleFrameCount(uint64_t count) const override { return mDVFieldPairs ? 2 * count : count; }

    bool mDVFieldPairs = false; ///< 720p: two edit units show one picture

private:
    /// Pixel format, aspect and name of the kind of DV that the label tells.
    void ReadFlavour();
    /// What the camera noted in the first frame: pulldown, progressive pictures, pairs of equal edit units.
    void ReadRecordingPacks(const CDVFrame& frame);
};

class MPEG4_SimpleEssenceDescriptor final : public ClonableDescriptor<MPEG4_SimpleEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
};

class ArriRawEssenceDescriptor final : public ClonableDescriptor<ArriRawEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
    bool Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const override;
    bool GetSourceColorSpace(std::span<const uint8_t> settings, host::ColorSpaceRecord& record) const override;
    bool GetWorkingColorSpace(std::span<const uint8_t> settings, host::ColorSpaceRecord& record) const override;

private:
    bool HasFirstFrame(uint64_t size) const;
    void ListColorSpaces();
};

class SonyXOCN_EssenceDescriptor final : public ClonableDescriptor<SonyXOCN_EssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
    bool GetSourceColorSpace(std::span<const uint8_t> settings, host::ColorSpaceRecord& record) const override;
    bool GetWorkingColorSpace(std::span<const uint8_t> settings, host::ColorSpaceRecord& record) const override;
};

/// Takes any picture and leaves its codec unnamed, when the debug flag "ZarquinEatsEverything" is on.
class OmnivorousEssenceDescriptor final : public ClonableDescriptor<OmnivorousEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
    bool Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const override;
};

} // namespace Zarquin
