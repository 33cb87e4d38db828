#pragma once

#include "ArriImageSdk/Transform.h"
#include "CameraRaw/ArriRawSourceSettings.h"
#include "zelcore/Threads.h"

namespace ArriRaw {

/** The transforms that develop the frames of one file: for HDE clips their decoder, then the raw decoder, and for
 *  Rec. 709 the converter. They are kept until size, settings or platform change. */
class ArriRawInitialize {
public:
    using Chain = std::vector<ArriImageSdk::Transform::InstancePtr>;

    /** All transforms in their order, or none. They stay usable when the next call builds others. `clip` is the same
     *  file's metadata every time. Any thread may call. The errors of MetaPath.h pass through. */
    Chain SetupProcessingChain(ArriImageSdk::Metadata::MetaElementPtr clip,
                               const Zarquin::ArriRawSourceSettings& settings, uint32_t width, uint32_t height,
                               const ArriImageSdk::Types::UUID& platform);

private:
    using Factories = std::vector<ArriImageSdk::Transform::FactoryPtr>;
    using Element = ArriImageSdk::Metadata::MetaElementPtr;
    using Settings = Zarquin::ArriRawSourceSettings;

    enum class DecoderMode : uint32_t { plain = 1, hde = 2 };
    struct ColorSpace {
        std::string primaries, whitePoint, transferCurve;
    };

    bool IsDecoderCurrent(uint32_t width, uint32_t height, const Settings& settings) const;
    bool IsChainCurrent(uint32_t width, uint32_t height, const Settings& settings,
                        const ArriImageSdk::Types::UUID& platform) const;

    /// None after a failure.
    Factories SetupFactories(Element metadata, uint32_t width, uint32_t height, const Settings& settings);
    bool CreateHdeDecoderFactory(const Element& clip);
    bool SetupDecoder(Element clip, uint32_t width, uint32_t height, const Settings& settings);
    static ArriImageSdk::Transform::FactoryPtr SetupConverter(const Element& input);
    static std::optional<ColorSpace> FindColorSpaceOutput(const ArriImageSdk::Transform::ITransformFactory& converter,
                                                          std::string_view primaries);
    /// One for each factory, or none at all.
    void CreateTransformInstances(const Factories& factories);

    uint32_t mWidth = 0, mHeight = 0;
    ArriImageSdk::Transform::FactoryPtr mDecoderFactory, mHdeDecoderFactory; ///< only while they are good
    Chain mInstances;
    uint32_t mColorSpace = 0;
    int32_t mExposureIndex = 0;
    double mTint = 0, mWhiteBalance = 0;
    zelcore::threads::RecursiveMutex mMutex;
    ArriImageSdk::Types::UUID mPlatform;
    DecoderMode mDecoderMode = DecoderMode::plain;
};

} // namespace ArriRaw
