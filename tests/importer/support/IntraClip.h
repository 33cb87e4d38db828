/*
 * Builds by hand the chain of objects that decoding needs: an open file, its essence descriptor, a
 * container with one segment, and a decoder state on top. The constructor makes them in this
 * order, because each later one takes the earlier ones in, and throws when the file or the state
 * cannot be had. MakeRequest then makes decode requests on that state, and FindFrame looks for
 * their pictures in the host's cache under the object's importer ID. The frame rate is 25
 * throughout, whatever the file says.
 */
#pragma once

#include "Clips/ParentMediaContainer.h"
#include "Codecs/CodecFamilies.h"
#include "Decoding/DecoderStateMXF.h"
#include "Decoding/FrameDecodeRequest.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "HostFrames.h"
#include "HostSuiteCache.h"
#include "Quorbit/DecodeRequest.h"
#include "host/HostSuites.h"
#include "zelmediatypes/Time.h"

#include <atomic>
#include <memory>
#include <stdexcept>
#include <string>

namespace test_support {

/** A file of pictures that stand alone, open and described by hand, so that its frames can be asked for without the
 * rest of the importer. Each object has frames of its own in the host's cache. */
class IntraClip {
public:
    struct Description {
        uint32_t codec;            ///< of the decompressor
        VmPixelFormat pixelFormat; ///< the clip's own
        int32_t width, height;
        int64_t constantFrames = 0; ///< so many frames of one size, which lie at equal distances; 0: not known
        int32_t compressionID = 0;  ///< of DNx
        bool isDV = false;
        int64_t startPosition = 0; ///< of the file in its clip
    };

    IntraClip(const std::string& path, const Description& description) : mDescription(description) {
        using namespace Zarquin;
        // One counter serves the whole program, even though this constructor stands in a header,
        // so no two objects share an ID and thereby cached frames.
        static std::atomic<uint32_t> nextImporter = 5000;
        mImporterID = nextImporter++;
        // Done before the file and the decoder state are made, so that the host's suites are at
        // hand for them.
        RegisterSuiteProvider(host::GetBasicSuite());
        file = std::make_shared<MediaFileDescriptor>(HSX::FromSystemPath(path), description.startPosition);
        if (!file->OpenFile(false)) throw std::runtime_error("cannot open " + path);

        essence = std::make_shared<OmnivorousEssenceDescriptor>();
        essence->mCodec = description.codec;
        essence->mEditRate = {25, 1};
        essence->mPixelFormat = description.pixelFormat;
        // Adds to the flags already set instead of replacing them.
        if (description.isDV) essence->mStreamFlags |= EssenceDescriptor::kPassedThrough;
        VideoFormatInfo format;
        format.mFrameRateNum = 25;
        format.mWidth = description.width;
        format.mHeight = description.height;
        // Measures the distance from the first two frames, so the file needs at least two. With
        // offsets 4096 and 104096 the distance is 100000, even if a frame has only 98000 bytes and
        // filler follows. The second call overwrites `size`, which changes nothing as long as all
        // frames have one size.
        if (description.constantFrames > 0) {
            uint64_t size = 0, first = 0, second = 0;
            file->GetFrameInfo(0, size, first);
            file->GetFrameInfo(1, size, second);
            essence->mRawFrameIndex =
                std::make_shared<ConstantFrameIndex>(description.constantFrames, size, second - first, first);
        }
        // Descriptor and format share one index; it stays null when the number of constant frames
        // is not known.
        format.mRawFrameIndex = essence->mRawFrameIndex;
        file->SetVideoFormatInfo(format);

        auto segment = std::make_shared<MediaSegment>();
        segment->mVideoFile = file;
        container = std::make_shared<ParentMediaContainer>();
        container->mSegments.push_back(segment);
        container->mEssenceDescriptor.Set(essence);

        Pakrill::DecoderStateParameters stream;
        // Pixel format, size and codec repeat what the essence descriptor and the video format
        // were given above, so that all three agree.
        stream.mOutputPixelFormat = description.pixelFormat;
        stream.mWidth = description.width;
        stream.mHeight = description.height;
        stream.mPixelAspectNum = stream.mPixelAspectDen = 1;
        stream.mCodec = description.codec;
        stream.mCompressionID = description.compressionID;
        stream.mTicksPerFrame = kTicksPerFrame;
        // The container must be complete here, with segment and descriptor. The ID is the one that
        // FindFrame uses, so pictures and searches meet in the cache.
        state = DecoderStateMXF::Create(stream, kTicksPerFrame, 0, container, mImporterID);
        if (!state) throw std::runtime_error("no decoder state for " + path);
    }

    // A test can name a class of its own as `Request` if its constructor takes the same arguments.
    // `pixelFormat` may differ from the clip's own, while the size is always that of the
    // description. All requests of one object share its executor.
    template <class Request = Zarquin::FrameDecodeRequest>
    std::shared_ptr<Request> MakeRequest(int64_t frame, VmPixelFormat pixelFormat,
                                         std::shared_ptr<Zarquin::CustomPacketReader> packetReader = nullptr) const {
        return std::make_shared<Request>(mExecutor, zelcore::utility::Guid::CreateUnique(), frame, mDescription.width,
                                         mDescription.height, pixelFormat, state, std::move(packetReader),
                                         std::span<const uint8_t>(), VmSDKGuid(), Importer::HostFrames::kAnyColorCode);
    }
    /// Null when it did not arrive in the host's cache.
    host::QPixReference FindFrame(int64_t frame, VmPixelFormat pixelFormat) const {
        return Importer::HostFrames(mImporterID, nullptr, {}).Find(frame, {0, 0, pixelFormat});
    }

    // Belongs to the edit rate 25/1 and the frame rate 25 in the constructor; the three must
    // change together.
    static constexpr int64_t kTicksPerFrame = zelmediatypes::kTicksPerSecond / 25;
    std::shared_ptr<Zarquin::MediaFileDescriptor> file;
    std::shared_ptr<Zarquin::EssenceDescriptor> essence;
    std::shared_ptr<Zarquin::ParentMediaContainer> container;
    std::shared_ptr<Zarquin::DecoderStateMXF> state;

protected:
    const Description mDescription;
    // Declared behind the state and the container, so this object lets go of the executor before
    // it lets go of them.
    const std::shared_ptr<zelcore::threads::AsyncExecutor> mExecutor =
        zelcore::threads::CreateSubExecutor(zelcore::threads::CreateIOBoundExecutor(), 2);
    uint32_t mImporterID;
};

} // namespace test_support
