/*
 * Answers the C interface for ARRIRAW files in MXF. arrimxf_open first looks at the partition pack
 * alone to learn the kind of essence; just for a known raw container does it go on to the header
 * metadata and the frame index. The later calls answer from the clip description and the frame
 * locator that were made then. Work that may throw runs inside Guarded, so that callers see result
 * codes.
 */
#include "ArriMxf/ArriMxf.h"

#include "ArriMxf/CallbackSource.h"
#include "ArriMxf/FrameLocator.h"
#include "mxf/Exceptions.h"
#include "mxf/GenericContainer.h"

#include <atomic>

using namespace MSDK::Pro;
using Types::UniversalLabel;

// The caller owns it from arrimxf_open to arrimxf_close. The defaults describe a file of other
// essence, for which ReadClip never runs.
struct arrimxf_file_t {
    arrimxf_video_t video = ARRIMXF_VIDEO_OTHER;
    arrimxf_audio_t audio = ARRIMXF_AUDIO_NONE;
    arrimxf_variant_t variant = ARRIMXF_VARIANT_NONE;
    ArriMxf::ClipDescription clip;
    std::optional<ArriMxf::FrameLocator> frames; ///< empty for other essence
};

namespace {

// Atomic, since several threads may count at once. arrimxf_open refuses to work unless it is above
// 0.
std::atomic<int> gUsers{0};

// A container label that is not in this table leaves the video as ARRIMXF_VIDEO_OTHER, and the
// file then opens without frames.
constexpr struct {
    UniversalLabel label;
    arrimxf_video_t video;
    arrimxf_variant_t variant;
} kContainers[] = {
    {UniversalLabel("06.0e.2b.34.04.01.01.0d.0f.01.02.01.01.01.01.00"), ARRIMXF_VIDEO_RAW,
     ARRIMXF_VARIANT_FRAME_HEADER},
    {UniversalLabel("06.0e.2b.34.04.01.01.0d.0d.01.03.01.02.22.01.00"), ARRIMXF_VIDEO_RAW, ARRIMXF_VARIANT_SMPTE},
    {UniversalLabel("06.0e.2b.34.04.01.01.0d.0d.01.03.01.02.22.02.00"), ARRIMXF_VIDEO_HDE, ARRIMXF_VARIANT_SMPTE},
};

/// Turns what `call` throws into a result.
template <class Call>
int32_t Guarded(Call call) {
    try {
        return call();
    } catch (const Exceptions::IOError&) {
        // Kept apart from the general case below, so that a failed callback is not reported as a
        // bad file.
        return ARRIMXF_READ_ERROR;
    } catch (const std::exception&) {
        return ARRIMXF_INVALID_FILE;
    }
}

/// From the essence containers that the header partition pack lists. Every file that the importer opens comes here.
void ReadEssenceTypes(const arrimxf_callbacks_t& callbacks, arrimxf_file_t& file) {
    constexpr uint64_t kBeforeContainers = 80;
    uint8_t bytes[1024];
    // The source holds just the bytes that arrived, so a file shorter than the buffer does not
    // expose what was never filled.
    DataIO::Memory::MemoryDataSource start(bytes, ArriMxf::ReadAt(callbacks, 0, bytes, sizeof bytes));
    if (!Packs::isPartitionPack(KLV::readHeader(start).key)) throw Exceptions::InvalidFormat("no partition pack");
    start.skip(kBeforeContainers);
    // The list begins with the count of its labels and the size of one. The size is skipped, as
    // labels are read at their fixed length.
    uint64_t count = DataIO::readNumber(start, sizeof(uint32_t));
    start.skip(sizeof(uint32_t));
    // The count comes from the file and may promise more than the buffer holds; labels beyond the
    // buffer are not looked at.
    for (; count > 0 && start.remaining() >= UniversalLabel::kSize; --count) {
        const UniversalLabel label(start);
        const int32_t kind = GenericContainer::essenceContainerInfo(label).kind;
        if (kind == GenericContainer::bwf || kind == GenericContainer::aes3) file.audio = ARRIMXF_AUDIO_PCM;
        for (const auto& container : kContainers)
            if (sameLabel(label, container.label)) {
                file.video = container.video;
                file.variant = container.variant;
            }
    }
}

int32_t ReadClip(const arrimxf_callbacks_t& callbacks, arrimxf_file_t& file) {
    const auto reader =
        std::make_shared<MXFIO::Reader>(std::make_shared<ArriMxf::CallbackSource>(callbacks), nullptr, 0);
    MXFIO::Partition* const header = reader->headerPartition();
    if (!header) return ARRIMXF_INVALID_FILE;
    // The header is read first, so that a picture descriptor in the later partition replaces the
    // earlier one.
    file.clip.Read(*header);
    if (auto* const last = reader->backwardFirstPartitionWithFinalMetadata(); last != header) file.clip.Read(*last);
    // Joins what separate sets told, so it has to follow both reads and come before the locator is
    // made from the clip.
    file.clip.Complete();
    file.frames.emplace(reader, file.clip);
    // ARRIMXF_NEEDS_RECOVERY is positive: arrimxf_open still hands out the file, and the caller
    // can go on with arrimxf_attempt_recovery.
    return file.frames->UseIndex(file.clip.duration) ? ARRIMXF_OK : ARRIMXF_NEEDS_RECOVERY;
}

int32_t HandOut(const std::optional<ArriMxf::Span>& span, uint64_t* offset, uint64_t* size) {
    // An empty span counts as not found, and the caller's two numbers then stay as they were.
    if (!span || span->size == 0) return ARRIMXF_NOT_FOUND;
    *offset = span->offset;
    *size = span->size;
    return ARRIMXF_OK;
}

} // namespace

void arrimxf_init(const arrimxf_config_t*) { ++gUsers; }
void arrimxf_release() { --gUsers; }

arrimxf_file_t* arrimxf_open(const arrimxf_callbacks_t* callbacks, uint32_t, int32_t* result) {
    // Lives outside the lambda, so that a failure halfway still frees the file, while any result
    // from 0 up passes it to the caller.
    std::unique_ptr<arrimxf_file_t> file;
    *result = Guarded([&]() -> int32_t {
        if (gUsers <= 0) return ARRIMXF_NOT_INITIALIZED;
        file = std::make_unique<arrimxf_file_t>();
        ReadEssenceTypes(*callbacks, *file);
        return file->video == ARRIMXF_VIDEO_OTHER ? ARRIMXF_OK : ReadClip(*callbacks, *file);
    });
    return *result < 0 ? nullptr : file.release();
}

void arrimxf_close(arrimxf_file_t* file) { delete file; }

int32_t arrimxf_attempt_recovery(arrimxf_file_t* file, arrimxf_recovery_t* report) {
    if (!file->frames) return ARRIMXF_NO_FRAMES;
    return Guarded([&] {
        // When the walk throws, the report is not written.
        file->frames->Walk();
        *report = {file->frames->GetCount(), {}};
        return report->frames != 0 ? ARRIMXF_OK : ARRIMXF_NO_FRAMES;
    });
}

int32_t arrimxf_get_essence_types(const arrimxf_file_t* file, arrimxf_video_t* video, arrimxf_audio_t* audio) {
    *video = file->video;
    *audio = file->audio;
    return ARRIMXF_OK;
}

int32_t arrimxf_get_duration(const arrimxf_file_t* file, uint64_t* frames) {
    *frames = file->frames ? file->frames->GetCount() : 0;
    // The count is written in both cases: with ARRIMXF_NO_FRAMES it is 0.
    return *frames != 0 ? ARRIMXF_OK : ARRIMXF_NO_FRAMES;
}

int32_t arrimxf_get_video_frame_span(arrimxf_file_t* file, uint64_t frame, uint64_t* offset, uint64_t* size) {
    if (!file->frames) return ARRIMXF_NO_FRAMES;
    return Guarded([&]() -> int32_t {
        // Our own reading of the two offsets: the picture is what they leave of the element.
        const uint64_t before = file->clip.imageStartOffset, around = before + file->clip.imageEndOffset;
        const std::optional<ArriMxf::Span> element = file->frames->Find(frame).picture;
        // Checked before the subtraction, which would wrap around for a short element. With 16
        // bytes before and 4 behind, an element of 500 bytes at 1000 gives 480 bytes at 1016.
        if (!element || element->size < around) return ARRIMXF_NOT_FOUND;
        return HandOut(ArriMxf::Span{element->offset + before, element->size - around}, offset, size);
    });
}

int32_t arrimxf_metadata_variants_get(const arrimxf_file_t* file, arrimxf_variant_t* ofClip,
                                      arrimxf_variant_t* ofFrames) {
    *ofClip = *ofFrames = file->variant;
    return ARRIMXF_OK;
}

int32_t arrimxf_picture_essence_descriptor_get(const arrimxf_file_t* file, arrimxf_picture_descriptor_t* descriptor) {
    if (!file->clip.picture) return ARRIMXF_NOT_FOUND;
    // The copy allocates memory for its vectors and may therefore throw.
    return Guarded([&] {
        *descriptor = *file->clip.picture;
        return ARRIMXF_OK;
    });
}

int32_t arrimxf_get_cp_metadata_offset(arrimxf_file_t* file, uint64_t frame, uint64_t* offset, uint64_t* size) {
    // The frame number is checked here because the older container answers the same span for every
    // frame and would not notice a bad one.
    if (!file->frames || frame >= file->frames->GetCount()) return ARRIMXF_NOT_FOUND;
    if (file->variant == ARRIMXF_VARIANT_FRAME_HEADER) return HandOut(file->clip.frameHeaderSpan, offset, size);
    return Guarded([&] { return HandOut(file->frames->Find(frame).metadata, offset, size); });
}

int32_t arrimxf_dyn_metadata(const arrimxf_file_t* file, const void* bytes, uint64_t size,
                             arrimxf_dyn_metadata_t* metadata) {
    // Without a usable rate, such as the 0/1 of a missing item, the caller's two fields stay
    // untouched.
    if (const Types::Rational& rate = file->clip.editRate; rate.numerator() > 0 && rate.denominator() > 0) {
        metadata->frameRateNumerator = static_cast<uint32_t>(rate.numerator());
        metadata->frameRateDenominator = static_cast<uint32_t>(rate.denominator());
    }
    const std::span block(static_cast<const uint8_t*>(bytes), size);
    if (file->variant == ARRIMXF_VARIANT_FRAME_HEADER)
        return ArriMxf::ReadShotFromFrameHeader(block, *metadata) ? ARRIMXF_OK : ARRIMXF_INVALID_FILE;
    // Damage further on throws and gives ARRIMXF_INVALID_FILE, but the values read before it are
    // already in `metadata`.
    return Guarded([&] {
        ArriMxf::ReadShotFromDataElement(block, *metadata);
        return ARRIMXF_OK;
    });
}
