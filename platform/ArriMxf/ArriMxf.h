#pragma once

#include "mxf/Types.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/** Stands for the camera maker's library for ARRIRAW files: tells where the frames of a clip lie and what the camera
 *  said of them. It reads only through the caller's callback and throws nothing.
 *
 *  Calls answer 0 or one of the results below. Those that take a file that is not const may read, and one thread at a
 *  time makes them. No span that they hand out reaches outside the file as it was when it was opened. */

enum arrimxf_result_t : int32_t {
    ARRIMXF_OK = 0,
    ARRIMXF_NEEDS_RECOVERY = 1, ///< the clip is open, but its index does not tell where the frames are
    ARRIMXF_NOT_INITIALIZED = -1,
    ARRIMXF_READ_ERROR = -2,
    ARRIMXF_INVALID_FILE = -3,
    ARRIMXF_NOT_FOUND = -4,
    ARRIMXF_NO_FRAMES = -15,
};

/// Sizes and counts of the library's buffers. This one allocates as it goes: they have no effect.
struct arrimxf_config_t {
    uint32_t values[6];
};

/// Files open between the two. The calls are counted.
void arrimxf_init(const arrimxf_config_t* configuration);
void arrimxf_release();

// Reading

struct arrimxf_buffer_t {
    uint64_t size;
    uint8_t* data;
};

struct arrimxf_position_t {
    int64_t offset;
    uint32_t fromEnd; ///< 1: the offset counts back from the end of the file
};

/// Reads up to `count` bytes to `buffer->data + offsetInBuffer`. Answers how many, 0 at the end, negative for an error.
using arrimxf_read_t = int64_t (*)(const arrimxf_buffer_t* buffer, uint64_t offsetInBuffer,
                                   const arrimxf_position_t* position, uint64_t count, void* user);

struct arrimxf_callbacks_t {
    arrimxf_read_t read;
    void* unused[9];
    void* user;
    void* reserved;
};
static_assert(sizeof(arrimxf_callbacks_t) == 12 * sizeof(void*));

// Files

struct arrimxf_file_t;

/// Null with a negative result. An MXF file of other essence opens after one small read, and tells only that.
arrimxf_file_t* arrimxf_open(const arrimxf_callbacks_t* callbacks, uint32_t flags, int32_t* result);
void arrimxf_close(arrimxf_file_t* file);

struct arrimxf_recovery_t {
    uint64_t frames;
    uint64_t reserved[4];
};
/// Finds the frames by a walk over the packets, up to the first that is damaged or cut off.
int32_t arrimxf_attempt_recovery(arrimxf_file_t* file, arrimxf_recovery_t* report);

enum arrimxf_video_t : uint32_t { ARRIMXF_VIDEO_OTHER = 0, ARRIMXF_VIDEO_RAW = 1, ARRIMXF_VIDEO_HDE = 2 };
enum arrimxf_audio_t : uint32_t { ARRIMXF_AUDIO_NONE = 0, ARRIMXF_AUDIO_PCM = 1 };
int32_t arrimxf_get_essence_types(const arrimxf_file_t* file, arrimxf_video_t* video, arrimxf_audio_t* audio);

/// Stored frames: those before the origin of the picture track count too, here and in every frame number.
int32_t arrimxf_get_duration(const arrimxf_file_t* file, uint64_t* frames);
/// The picture alone, without the bytes around it in its element.
int32_t arrimxf_get_video_frame_span(arrimxf_file_t* file, uint64_t frame, uint64_t* offset, uint64_t* size);

// Metadata of the clip

enum arrimxf_variant_t : uint32_t {
    ARRIMXF_VARIANT_NONE = 0,
    ARRIMXF_VARIANT_FRAME_HEADER = 1, ///< the older container
    ARRIMXF_VARIANT_SMPTE = 3,
};
int32_t arrimxf_metadata_variants_get(const arrimxf_file_t* file, arrimxf_variant_t* ofClip,
                                      arrimxf_variant_t* ofFrames);

/// In the terms of the SMPTE container, also for the older one. A label that the file does not give is empty.
struct arrimxf_picture_descriptor_t {
    using Label = MSDK::Pro::Types::UniversalLabel;

    struct Raw {
        Label colorFilterArrayLayout, imageProcessingModel, colorimetricDataSet;
        std::optional<uint8_t> flip, flop;
        std::optional<std::vector<uint8_t>> unitCalibrationData;
    };
    struct Texture {
        bool temporalProcessingApplied = false;
        uint8_t noiseReductionMode = 0;
        std::optional<float> noiseReductionStrength;
        float imageSharpness = 0, imageDetail = 0;
        std::vector<uint8_t> textureData;
    };

    uint32_t storedWidth = 0, storedHeight = 0;
    uint32_t sampledXOffset = 0, sampledYOffset = 0, sampledWidth = 0, sampledHeight = 0;
    uint32_t displayXOffset = 0, displayYOffset = 0, displayWidth = 0, displayHeight = 0;
    MSDK::Pro::Types::Rational aspectRatio;
    Label pictureEssenceCoding, colorPrimaries, transferCharacteristic;
    /// Never given: the item that holds it is not published.
    std::optional<std::u16string> minimumRequiredImageProcessingVersion;
    std::optional<Raw> raw;
    std::optional<Texture> texture;
};
int32_t arrimxf_picture_essence_descriptor_get(const arrimxf_file_t* file, arrimxf_picture_descriptor_t* descriptor);

// Metadata of a frame

struct arrimxf_dyn_metadata_t {
    uint8_t unused[468];
    uint32_t exposureIndex;
    uint16_t ndFilterIndex; ///< always 0: the item that holds it is not published
    uint16_t colorTemperature;
    float tint;
    uint32_t frameRateNumerator, frameRateDenominator; ///< the edit rate
    uint8_t unusedTail[128];
};
static_assert(sizeof(arrimxf_dyn_metadata_t) == 616 && offsetof(arrimxf_dyn_metadata_t, frameRateDenominator) == 484);

/// Where the bytes for arrimxf_dyn_metadata lie. In the older container all frames have the same.
int32_t arrimxf_get_cp_metadata_offset(arrimxf_file_t* file, uint64_t frame, uint64_t* offset, uint64_t* size);
/// Fills in what the bytes tell, also when they are damaged further on.
int32_t arrimxf_dyn_metadata(const arrimxf_file_t* file, const void* bytes, uint64_t size,
                             arrimxf_dyn_metadata_t* metadata);
