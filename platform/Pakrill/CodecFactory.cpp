/*
 * Chooses the decompressor for a codec and a vendor. MakeDecompressor tries the sessions behind a
 * debug flag first, then the makers added with SetMaker, the camera raw makers and last the table
 * of intra codecs. Hardware vendors get nothing from the two built-in lists, so without the flag
 * they depend on an added maker. Added makers are shared by the whole process under a mutex. The
 * base class has defaults for its optional calls, so a decompressor has to bring only Open and
 * Decode.
 */
#include "Pakrill/CodecFactory.h"

#include "Pakrill/ArriRawDecode.h"
#include "Pakrill/JPEG2000Decompressor.h"
#include "Pakrill/SessionDecompressor.h"
#include "Pakrill/SonyRawDecode.h"
#include "zelcore/Debug.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <mutex>
#include <utility>

namespace Pakrill {
namespace {

/// Vendors below are makers of graphics hardware.
constexpr CodecVendor kFirstSoftwareVendor = 3;

// Entries are looked up by type, as several types share a decoder: 'avci' and 'h264' both name
// AV_CODEC_ID_H264 but differ in the number after it.
constexpr IntraCodec kCodecs[] = {
    {MakeCodecType("dnhd"), AV_CODEC_ID_DNXHD, 4, false, false, false},
    {MakeCodecType("avci"), AV_CODEC_ID_H264, 4, true, false, false},
    {MakeCodecType("h264"), AV_CODEC_ID_H264, 1, true, false, false},
    {MakeCodecType("hvci"), AV_CODEC_ID_HEVC, 1, true, false, false},
    {MakeCodecType("mp2i"), AV_CODEC_ID_MPEG2VIDEO, 1, true, false, true},
    {MakeCodecType("apch"), AV_CODEC_ID_PRORES, 4, false, true, false},
    {MakeCodecType("apcn"), AV_CODEC_ID_PRORES, 4, false, true, false},
    {MakeCodecType("apco"), AV_CODEC_ID_PRORES, 4, false, true, false},
    {MakeCodecType("apcs"), AV_CODEC_ID_PRORES, 4, false, true, false},
    {MakeCodecType("ap4h"), AV_CODEC_ID_PRORES, 4, false, true, false},
    {MakeCodecType("ap4x"), AV_CODEC_ID_PRORES, 4, false, true, false},
    {MakeCodecType("kaka"), AV_CODEC_ID_JPEG2000, 4, false, false, false},
};

const IntraCodec* FindCodec(CodecType type, CodecVendor vendor) {
    const auto found = std::ranges::find(kCodecs, type, &IntraCodec::mType);
    // A hardware vendor gets null even for a type in the table. Otherwise the pointer leads into
    // the constant table and stays valid.
    return vendor < kFirstSoftwareVendor || found == std::end(kCodecs) ? nullptr : found;
}

using Maker = std::function<std::shared_ptr<DecompressorBase>()>;

/// Decompressors of camera raw frames, which are not libavcodec's.
constexpr std::pair<CodecType, std::shared_ptr<DecompressorBase> (*)()> kRawCodecs[] = {
    {MakeCodecType("arri"), MakeArriRawDecompressor},
    {MakeCodecType("sraw"), MakeSonyRawDecompressor},
};

/// What SetMaker was given.
class AddedMakers {
public:
    static AddedMakers& Instance() {
        static AddedMakers& makers = *new AddedMakers; // frames are decoded until the process ends
        return makers;
    }
    void Set(CodecType codec, CodecVendor vendor, Maker make) {
        const std::lock_guard lock(mMutex);
        // A later maker for the same codec and vendor replaces the earlier one. An empty function
        // stays in the map, but it tests as false in FindMaker, so the built-in choices apply
        // again.
        mMakers[{codec, vendor}] = std::move(make);
    }
    /// Empty when there is none.
    Maker Find(CodecType codec, CodecVendor vendor) {
        const std::lock_guard lock(mMutex);
        const auto found = mMakers.find({codec, vendor});
        // The maker is returned as a copy and called after the lock is released, so a maker may
        // itself call SetMaker without a deadlock.
        return found == mMakers.end() ? Maker() : found->second;
    }

private:
    std::mutex mMutex;
    std::map<std::pair<CodecType, CodecVendor>, Maker> mMakers;
};

/// Empty for the codecs of kCodecs, and for unknown ones.
Maker FindMaker(CodecType codec, CodecVendor vendor) {
    // Added makers go first and for any vendor: one set for 'arri' and vendor 4 is used instead of
    // MakeArriRawDecompressor.
    if (Maker added = AddedMakers::Instance().Find(codec, vendor)) return added;
    for (const auto& [type, make] : kRawCodecs)
        if (type == codec && vendor >= kFirstSoftwareVendor) return make;
    return {};
}

/// Codecs that hardware decodes, with references between their frames or without.
AVCodecID FindSessionCodec(CodecType type, CodecVendor vendor) {
    constexpr std::pair<CodecType, AVCodecID> kSessionCodecs[] = {{MakeCodecType("avc "), AV_CODEC_ID_H264},
                                                                  {MakeCodecType("avci"), AV_CODEC_ID_H264},
                                                                  {MakeCodecType("hevc"), AV_CODEC_ID_HEVC},
                                                                  {MakeCodecType("hvci"), AV_CODEC_ID_HEVC}};
    // The vendor is compared first, so the debug database is asked only for hardware vendors.
    const bool isOffered = vendor < kFirstSoftwareVendor &&
                           zelcore::debug::DebugDatabase::Instance().GetFlag("Pakrill.SessionsInSoftware");
    const auto found = std::ranges::find(kSessionCodecs, type, &std::pair<CodecType, AVCodecID>::first);
    return isOffered && found != std::end(kSessionCodecs) ? found->second : AV_CODEC_ID_NONE;
}

} // namespace

DecompressorBase::~DecompressorBase() = default;
bool DecompressorBase::WantsPrivateData() const { return false; }
void DecompressorBase::SetPrivateData(std::shared_ptr<zelcore::allocator::RecycledMemory>) {}
CodecErrorType DecompressorBase::DecodeAsync(Callback, const void*, uint64_t, uint32_t, uint32_t,
                                             zelmediatypes::PixelFormat, QPixHandle*, const DecoderFrameBlock*) {
    // The callback is dropped uncalled, which is what a result other than 0 promises.
    // Decompressors without asynchronous decoding can keep this default.
    return kCodecFailed;
}
CodecErrorType DecompressorBase::DecodeList(Callback,
                                            const std::vector<std::shared_ptr<zelcore::allocator::RecycledMemory>>&,
                                            uint32_t, uint32_t, zelmediatypes::PixelFormat,
                                            const std::vector<QPixHandle>&, const DecoderFrameBlock*) {
    return kCodecFailed;
}
void DecompressorBase::Reset() {}
void DecompressorBase::Close() {}

CodecErrorType CodecFactory::MakeDecompressor(CodecType codec, std::shared_ptr<DecompressorBase>& out,
                                              CodecVendor vendor) {
    // Cleared first, so that a caller who reuses the pointer doesn't go on with an old
    // decompressor after a failure.
    out.reset();
    // With the debug flag on, a session wins even over an added maker for the same codec and
    // hardware vendor.
    if (const AVCodecID session = FindSessionCodec(codec, vendor); session != AV_CODEC_ID_NONE) {
        out = std::make_shared<SessionDecompressor>(session);
        return kCodecNoError;
    }
    if (const Maker make = FindMaker(codec, vendor)) {
        out = make();
        // A maker may return null. That counts as a failure, so success always comes with a
        // decompressor.
        return out ? kCodecNoError : kCodecFailed;
    }
    const IntraCodec* found = FindCodec(codec, vendor);
    if (!found) return kCodecFailed;
    // Of the table's entries only 'kaka' goes this way.
    if (found->mDecoder == AV_CODEC_ID_JPEG2000) {
        out = std::make_shared<JPEG2000Decompressor>(*found);
    } else {
        out = std::make_shared<IntraDecompressor>(*found);
    }
    return kCodecNoError;
}

bool CodecFactory::IsDecompressorAvailable(CodecType codec, CodecVendor vendor) {
    // Nothing is made here, so a maker that would return null still counts as available.
    return FindMaker(codec, vendor) || FindCodec(codec, vendor) != nullptr;
}

void CodecFactory::SetMaker(CodecType codec, CodecVendor vendor, Maker make) {
    AddedMakers::Instance().Set(codec, vendor, std::move(make));
}

} // namespace Pakrill
