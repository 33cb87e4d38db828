#pragma once

#include "ArriImageSdk/Metadata.h"
#include "ArriImageSdk/Platform.h"

namespace ArriImageSdk::Transform {

struct Development;

/** One frame on its way through the transforms. It never changes, so any thread may read it.
 *
 *  The decoder and the converter only note in it what is to be done: readRows does it all in one pass. */
struct Sample {
    uint64_t frame = 0;
    Types::Rational duration;          ///< in seconds
    Metadata::MetaElementPtr metadata; ///< an `arriRawFrameCaptureSet`; may be empty
    SharedPtr<Platform::IMemoryBlock> block;
    SharedPtr<const Development> development; ///< empty until the decoder had it
};
using SamplePtr = SharedPtr<const Sample>;

/// Fails without a block.
Result makeSample(uint64_t frame, Types::Rational duration, Metadata::MetaElementPtr metadata,
                  SharedPtr<Platform::IMemoryBlock> block, SamplePtr& out);

/// Takes row `y`, counted from the top: its red, green and blue.
using RowSink = std::function<void(uint32_t y, const float* const* channels)>;
/// A band of rows begins at a multiple of this.
constexpr uint32_t kBandRows = 32;

/** Computes the picture of a decoded sample, in bands on several threads. Each band gets a sink of its own, and gives
 *  it its rows in order. Fails for a sample that is still raw, or has another size. */
Result readRows(const Sample& sample, uint32_t width, uint32_t height, const std::function<RowSink()>& makeSink);

/// A transform that is ready to run. Any number of threads may use it at once.
class ITransformInstance : public IInterfaceObject {
public:
    virtual Result push(SamplePtr sample, const SharedPtr<Platform::CommandQueue>& queue,
                        const SharedPtr<Platform::IMemoryAllocator>& sampleAllocator,
                        const SharedPtr<Platform::IMemoryAllocator>& deviceAllocator, SamplePtr& destination) = 0;
};
using InstancePtr = SharedPtr<ITransformInstance>;

/// A transform whose input and output are settled, but not yet the platform that it runs on.
class ITransformAbstraction : public IInterfaceObject {
public:
    virtual const Types::UUID& transformId() const = 0;
    /// Of the device's memory, beside input and output.
    virtual size_t scratchBytes() const = 0;
    virtual bool worksInPlace() const = 0;
    virtual size_t platformCount() const = 0;
    virtual Types::UUID platform(size_t index) const = 0;
    virtual bool supportsPlatform(const Types::UUID& platform) const = 0;
    virtual bool canTransferMemory(const Types::UUID& from, const Types::UUID& to) const = 0;
    /// How many samples should be on their way at once.
    virtual uint32_t queueDepth() const = 0;
    /// The platforms hold the input, do the work, and get the output. `flags` are 0.
    virtual Result createInstance(const Types::UUID& input, const Types::UUID& execution, const Types::UUID& output,
                                  uint32_t flags, InstancePtr& out) = 0;
    /// The same for one device of the platform.
    virtual Result createInstanceOn(const Types::UUID& input, const Types::UUID& execution, const Types::UUID& output,
                                    uint32_t flags, const SharedPtr<Platform::IComputeDevice>& device,
                                    InstancePtr& out) = 0;
};

/// Is told the input (the metadata) and the parameters, and then offers outputs. One thread at a time.
class ITransformFactory : public IInterfaceObject {
public:
    /// Null while there are none.
    virtual const Metadata::MetaElement* metadata() const = 0;
    virtual const Metadata::MetaElement* parameters() const = 0;
    virtual Result setMetadata(Metadata::MetaElementPtr metadata) = 0;
    /// What may be set; null where the transform does not tell.
    virtual const Metadata::Reflect::MetaDescriptor* metadataDescriptor() const = 0;
    virtual const Metadata::Reflect::MetaDescriptor* parameterDescriptor() const = 0;
    virtual Result setParameters(Metadata::MetaElementPtr parameters) = 0;
    /// Whether it has all that it needs.
    virtual Result validate() const = 0;
    virtual size_t outputCount() const = 0;
    virtual Result output(size_t index, Metadata::MetaElementPtr& out) const = 0;
    virtual Result createAbstraction(const Metadata::MetaElementPtr& output, SharedPtr<ITransformAbstraction>& out) = 0;
    /// Forgets the parameters.
    virtual Result resetParameters() = 0;
};
using FactoryPtr = SharedPtr<ITransformFactory>;

namespace ArriRawDecoder {
/** From an `arriRawPictureTrackDescriptor` to the camera's log colours; its parameters are `arriRawDecoderParameters`.
 *  It takes the metadata of every clip: what it cannot develop, it refuses frame by frame and says why. */
FactoryPtr makeFactory();
} // namespace ArriRawDecoder

namespace ColorSpaceConverter {
/// From the decoder's output to Rec. 709. Its parameters are the `colorSpace` of one of its outputs.
FactoryPtr makeFactory();
} // namespace ColorSpaceConverter

} // namespace ArriImageSdk::Transform
