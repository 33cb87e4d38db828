#pragma once

#include "Codecs/EssenceDescriptor.h"

namespace Zarquin {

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
};

class J2KEssenceDescriptor final : public ClonableDescriptor<J2KEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
    bool Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const override;

private:
    /// How the components lie in the codestream, and what the decoder makes of them.
    struct Components {
        uint32_t bitDepth = 0;
        uint32_t order = 0; ///< byte i holds what component i is: blue 0, green 1, red 2, alpha 3
        bool isXYZ = false;
    };
    /// Interlaced pictures are decodable only when both fields lie in one packet.
    bool HasBothFieldsInFirstFrame();
    bool AnalyzeYCbCr(Components& components);
    bool AnalyzeRGB(Components& components);
};

class AVCIEssenceDescriptor final : public ClonableDescriptor<AVCIEssenceDescriptor> {
public:
    using ClonableDescriptor::ClonableDescriptor;
    bool Analyze() override;
    bool Matches(const MSDK::Pro::Types::UniversalLabel& pictureCoding) const override;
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
