/*
 * Creates the decoder state of a clip and keeps the states still in use in step with it.
 * EnsureDecoderState gathers the parameters from the first video file and the essence descriptor,
 * lets the helpers pick decoder, limit and HDR conversion, and remembers the new state in
 * mDecoderStatesInUse through a weak reference. UpdateDecoderStates walks these references, hands
 * states of a replaced clip the stream of the current one, and refreshes their timing and length.
 */
#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecoderStateMXF.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Module/Zarquin.h"
#include "zelcore/Debug.h"
#include "zelcore/Utility.h"
#include "zelmediatypes/PlaneLayout.h"

#include <algorithm>

namespace Zarquin {
namespace {

// Needs both the BT.2020 primaries and a transfer from the table. Primaries 9 with transfer 16
// give pq, while primaries 1 with transfer 16, or primaries 9 with an unlisted transfer, give
// none.
Pakrill::HDRConversion GetHDRConversion(const EssenceDescriptor& essence) {
    struct Conversion {
        uint32_t transfer;
        Pakrill::HDRConversion from;
    };
    constexpr uint32_t kBT2020 = 9;
    constexpr Conversion kConversions[] = {
        {1, Pakrill::HDRConversion::rec2020}, {16, Pakrill::HDRConversion::pq}, {18, Pakrill::HDRConversion::hlg}};

    uint32_t primaries = kColorUnspecified, transfer = kColorUnspecified, matrix = kColorUnspecified;
    essence.GetColorDescription(primaries, transfer, matrix);
    const auto* known = std::ranges::find(kConversions, transfer, &Conversion::transfer);
    return primaries == kBT2020 && known != std::end(kConversions) ? known->from : Pakrill::HDRConversion::none;
}

/// AVC-Intra of 4:2:0 has one pixel format, whether the rows that share their chroma belong to one field or not.
uint32_t GetFieldAttribute(const EssenceDescriptor& essence) {
    // The pixel attributes occupy the upper 32 bits of the picture format.
    const auto attributes = static_cast<uint32_t>(essence.GetPictureFormat() >> 32);
    const bool isShared = zelmediatypes::GetPlaneLayout(attributes, 2, 2).planes > 1;
    return isShared && essence.IsInterlaced() ? zelmediatypes::PixelAttribute::kInterlacedChroma : 0;
}

/// What decodes a codec, where that is not the codec's own name or where streams share their decompressors.
struct Decoder {
    uint32_t codec, decoder;
    bool isShared;
};
// Entries that map a codec to itself, such as avci, are there for the sharing flag. A codec that
// is not listed keeps its own name.
constexpr Decoder kDecoders[] = {{"mpg2"_codec, "mp2i"_codec, false}, {"avci"_codec, "avci"_codec, true},
                                 {"avc "_codec, "avci"_codec, true},  {"hvci"_codec, "hvci"_codec, true},
                                 {"hevc"_codec, "hvci"_codec, true},  {"sraw"_codec, "sraw"_codec, true}};

// Half the processors but at least 4: 16 processors give 8, and 4 give 4. For sraw the limit also
// stays within the processor count, so 2 processors give 2, unless a nonzero debug setting
// replaces it.
uint32_t GetDecoderLimit(uint32_t codec) {
    const uint32_t processors = zelcore::utility::CPUCount();
    const uint32_t limit = std::max(processors / 2, 4u);
    if (codec != "sraw"_codec) return limit;
    const int32_t wanted = zelcore::debug::DebugDatabase::Instance().GetInteger("Zarquin.SonyRawInstanceCount", 0);
    return wanted != 0 ? wanted : std::min(limit, processors);
}

// Expects mCodec to hold the codec of the clip and overwrites it with that of the decoder. The
// limit is therefore looked up by known->codec, which still names the original.
void ChooseDecoder(Pakrill::DecoderStateParameters& parameters) {
    const auto* known = std::ranges::find(kDecoders, parameters.mCodec, &Decoder::codec);
    if (known == std::end(kDecoders)) return;
    parameters.mCodec = known->decoder;
    parameters.mSharePool = known->isShared;
    if (known->isShared) parameters.mDecoderLimit = GetDecoderLimit(known->codec);
}

/// The metadata of a file that grows tell less than it holds.
int64_t CountFrames(const ParentMediaContainer& container, const MediaFileDescriptor& firstFile) {
    return std::max(Zarquin::GetClipDurationInFrames(container), firstFile.mVideoFormat->mDuration);
}

} // namespace

// Does nothing when a state exists, so it can be called before each use. The file and the essence
// are checked first; without them the answer is false even if a state was made earlier.
bool Zarquin::EnsureDecoderState() {
    zelcore::threads::ScopedLock lock(mMutex, "EnsureDecoderState");
    const auto file = GetFirstVideoFile();
    const auto essence = mContainer->mEssenceDescriptor.Get();
    if (!file || !essence) return false;
    if (mDecoderState) return true;

    const auto format = file->mVideoFormat.Get();
    Pakrill::DecoderStateParameters parameters;
    parameters.mOutputPixelFormat = essence->mPixelFormat;
    parameters.mWidth = format->mWidth;
    parameters.mHeight = format->mHeight;
    parameters.mPixelAspectNum = format->mPixelAspectNum;
    parameters.mPixelAspectDen = format->mPixelAspectDen;
    parameters.mCodec = format->mCodec;
    parameters.mCompressionID = static_cast<int32_t>(format->mDNxCompressionID);
    parameters.mProperties = essence->mDecoderParameters;
    parameters.mProperties.SetValue("DecoderParameter_CodeAttributes",
                                    static_cast<int32_t>(essence->GetCodeAttributes() | GetFieldAttribute(*essence)));
    parameters.mCodecPrivateData = essence->mDecoderSetupData.Get();
    parameters.mTicksPerFrame = mTicksPerFrame;
    parameters.mHardwareVendor = essence->mHardwareVendor;
    // Tests the clip's own codec, not the decoder's: a clip marked "avc " is also decoded by avci
    // but gets no HDR conversion here.
    if (format->mCodec == "avci"_codec) parameters.mHDRConversion = GetHDRConversion(*essence);
    ChooseDecoder(parameters);
    // The ARRI context is set up before the decoder state is created.
    if (format->mCodec == "arri"_codec) file->CreateArriRawContext();

    mDecoderState =
        DecoderStateMXF::Create(parameters, mTicksPerFrame, CountFrames(*mContainer, *file), mContainer, mImporterID);
    // Drops the references whose states are gone, so the list does not grow with each state
    // created. The references are weak and keep no state alive.
    std::erase_if(mDecoderStatesInUse, [](const auto& state) { return state.expired(); });
    mDecoderStatesInUse.push_back(mDecoderState);
    return mDecoderState != nullptr;
}

void Zarquin::UpdateDecoderStates() {
    // Loops over a copy, because EnsureDecoderState may erase from and append to the list, which
    // would invalidate the iterators of this loop.
    for (const auto& inUse : std::vector(mDecoderStatesInUse)) {
        const auto state = inUse.lock();
        if (!state) continue;
        const bool isOfReplacedClip = state->GetParentMediaContainer() != mContainer;
        // A state that still belongs to an earlier container takes over the stream of the current
        // state, which is created first if need be. Its users can thus go on with the object they
        // hold.
        if (isOfReplacedClip && EnsureDecoderState()) state->TakeStreamOf(*mDecoderState);
        state->UpdateStreamInfo(mTicksPerFrame, CountFrames(*mContainer, *GetFirstVideoFile()), mContainer);
    }
}

} // namespace Zarquin
