#pragma once

#include "ArriImageSdk/Transform.h"
#include "Pakrill/CodecFactory.h"
#include "Plexon/VideoFrames.h"
#include "host/HostRecords.h"

/** The host's two ways to develop an ARRIRAW frame. Both run the transforms of ArriImageSdk, and both tell the user why
 *  they refuse a frame, once for each clip. */
namespace Pakrill {

/// What the decompressor 'arri' needs beside the bytes of a frame: the data of its DecoderFrameBlock.
struct ArriRawFrameSettings {
    ArriImageSdk::Metadata::MetaElementPtr mClipMetadata;
    uint32_t mFrame = 0;
    uint32_t mDurationNumerator = 0, mDurationDenominator = 0;
    uint32_t mImporterID = 0; ///< names the clip in messages
    const host::ArriRawSourceSettings* mSourceSettings = nullptr;
    uint32_t mSourceSettingsSize = 0;
    bool mNoColorFilterArray = false;
};
static_assert(offsetof(ArriRawFrameSettings, mFrame) == 16 && offsetof(ArriRawFrameSettings, mSourceSettings) == 32 &&
              offsetof(ArriRawFrameSettings, mNoColorFilterArray) == 44 && sizeof(ArriRawFrameSettings) == 48);

/// What a frame of CreateArriRawVideoFrame takes through PX::IHardwareResidentVideoFrame.
struct ArriRawDecodeParams {
    uint32_t mWidth = 0, mHeight = 0;
    uint64_t mFrame = 0;
    /// As large as the sample's block, for a copy on its way to a graphics processor.
    std::shared_ptr<zelcore::allocator::RecycledMemory> mBuffer;
    ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IMemoryAllocator> mSampleAllocator, mDeviceAllocator;
    ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IComputeDevice> mDevice;
    uint32_t mDeviceIndex = 0;
    uint32_t mImporterID = 0; ///< names the clip in messages
    ArriImageSdk::Transform::SamplePtr mSample;
    std::vector<ArriImageSdk::Transform::InstancePtr> mTransforms; ///< in their order
    bool mNoColorFilterArray = false;
    bool mIsHdeContainer = false;
};
static_assert(offsetof(ArriRawDecodeParams, mDeviceIndex) == 80 && offsetof(ArriRawDecodeParams, mSample) == 88 &&
              offsetof(ArriRawDecodeParams, mNoColorFilterArray) == 128 && sizeof(ArriRawDecodeParams) == 136);

/// False for numbers that no picture can be made with. White balance and tint count only with a filter array.
bool AreArriRawSettingsUsable(const host::ArriRawSourceSettings& settings, bool noColorFilterArray);
/// The white balance without its fraction; 0 when it is no temperature.
uint32_t GetKelvin(const host::ArriRawSourceSettings& settings);

/// CodecFactory makes it.
std::shared_ptr<DecompressorBase> MakeArriRawDecompressor();

/// Negative, with `out` empty, where PX::CreateVideoFrame refuses. Every device type gets a frame in the host's memory.
int32_t CreateArriRawVideoFrame(PX::VideoFrameRef& out, zelmediatypes::PixelFormat format, uint32_t width,
                                uint32_t height, zelmediatypes::PixelAspectRatio pixelAspectRatio,
                                const zelmediatypes::color::ColorSpace& colorSpace,
                                const zelcore::utility::Guid& deviceType);

} // namespace Pakrill
