#pragma once

#include "zelmediatypes/ColorSpace.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

/** The records that the host and an importer hand each other, named by the selector that carries them.
 *
 *  They are byte-packed, so most fields lie unaligned: copy a field out before its address or a reference to it is
 *  needed. `instance` always is the importer's own object, which the host only carries from call to call. Pointers
 *  in a record belong to the host, unless the field says otherwise, and hold for the call. Texts end with a zero. */

struct QPix;
using QPixHandle = QPix**;

namespace host {

struct BasicSuite;

struct FrameFormat {
    uint32_t width, height, pixelFormat;
};

struct HostRect {
    int32_t left, top, right, bottom;
};

/// One colour description. The codes are those of ITU-T H.273, and the host's own from 1000 up.
struct ColorSpaceEntry {
    uint32_t primaries, transfer, matrix;
    uint32_t bitsPerChannel;
    uint32_t range;       ///< 1 full, 2 legal, 0 unspecified
    uint32_t secondRange; ///< the same question, asked of the pixel format
    uint32_t isHDR;
};

/// A UTF-16 text inside a record, with room for `Units` - 1 code units and the zero behind them.
template <size_t Units>
struct [[gnu::packed]] RecordText {
    uint8_t bytes[2 * Units];

    /// Writes what fits.
    void Set(std::u16string_view text) {
        const size_t length = std::min(text.size(), Units - 1);
        std::memcpy(bytes, text.data(), 2 * length);
        bytes[2 * length] = bytes[2 * length + 1] = 0;
    }
    std::u16string Get() const {
        char16_t text[Units];
        std::memcpy(text, bytes, sizeof(text));
        return std::u16string(text, std::find(text, text + Units, u'\0'));
    }
    bool IsEmpty() const { return bytes[0] == 0 && bytes[1] == 0; }
};

/// A text that the host's string suite owns.
struct [[gnu::packed]] HostString {
    char16_t* text;
    uint64_t length; ///< in code units, without the zero behind them
};
static_assert(sizeof(HostString) == 16);

// ---- What every call carries ----

struct [[gnu::packed]] MemoryFunctions {
    void* (*Allocate)(size_t bytes);
    void (*Release)(void* block);
    size_t (*SizeOf)(const void* block); ///< 0 for null
};

struct [[gnu::packed]] UtilityFunctions {
    void* reserved[7];
    const BasicSuite* (*GetBasicSuite)();
};
static_assert(offsetof(UtilityFunctions, GetBasicSuite) == 7 * sizeof(void*));

struct [[gnu::packed]] HostSuitesRecord {
    uint8_t reserved0[4];
    const MemoryFunctions* memory;
    uint8_t reserved1[16];
    const UtilityFunctions* utilities;
};
static_assert(offsetof(HostSuitesRecord, memory) == 4);
static_assert(offsetof(HostSuitesRecord, utilities) == 28);
static_assert(sizeof(HostSuitesRecord) == 36);

/// The second argument of every call. Instances keep its address: it outlives them.
struct [[gnu::packed]] StandardParameters {
    uint8_t reserved0[12];
    const HostSuitesRecord* suites;
};
static_assert(offsetof(StandardParameters, suites) == 12);
static_assert(sizeof(StandardParameters) == 20);

// ---- Starting ----

/// Selector 0, parameter 1. What the importer claims to be able to do; the host names these words by their place.
struct [[gnu::packed]] ImportInformationRecord {
    uint8_t reserved0[0x24];
    uint32_t ability24;
    uint8_t reserved1[0x0c];
    uint32_t rank34;
    uint32_t ability38;
    uint8_t reserved2[0x0c];
    uint32_t ability48;
    uint8_t reserved3[0x08];
    uint32_t ability54, ability58, ability5c;
    uint8_t reserved4[0x04];
    uint32_t ability64, ability68;
    uint8_t reserved5[0x29];
    uint32_t ability95;
};
static_assert(offsetof(ImportInformationRecord, ability24) == 0x24);
static_assert(offsetof(ImportInformationRecord, rank34) == 0x34);
static_assert(offsetof(ImportInformationRecord, ability38) == 0x38);
static_assert(offsetof(ImportInformationRecord, ability48) == 0x48);
static_assert(offsetof(ImportInformationRecord, ability54) == 0x54);
static_assert(offsetof(ImportInformationRecord, ability58) == 0x58);
static_assert(offsetof(ImportInformationRecord, ability5c) == 0x5c);
static_assert(offsetof(ImportInformationRecord, ability64) == 0x64);
static_assert(offsetof(ImportInformationRecord, ability68) == 0x68);
static_assert(offsetof(ImportInformationRecord, ability95) == 0x95);
static_assert(sizeof(ImportInformationRecord) == 0x99);

// ---- Opening and describing ----

/// What an importer with its own file access writes into the file handle of selector 39 (parameter 1, 64 bits).
constexpr uint64_t kOwnFileAccess = 1;

/// Selector 39, parameter 2.
struct [[gnu::packed]] OpenFileRecord {
    uint64_t importId;
    uint8_t reserved0[4];
    const char16_t* path;
    uint8_t reserved1[0x10];
    void* instance; ///< made by the importer when it is null
    uint8_t reserved2[8];
    uint32_t importerId; ///< keys the frame cache and the decoder pools; never used again for another clip
    uint8_t reserved3[8];
    int32_t streamIndex;
};
static_assert(offsetof(OpenFileRecord, importId) == 0x00);
static_assert(offsetof(OpenFileRecord, path) == 0x0c);
static_assert(offsetof(OpenFileRecord, instance) == 0x24);
static_assert(offsetof(OpenFileRecord, importerId) == 0x34);
static_assert(offsetof(OpenFileRecord, streamIndex) == 0x40);
static_assert(sizeof(OpenFileRecord) == 0x44);

/// Selector 81, parameter 1.
struct [[gnu::packed]] FileAccessRecord {
    uint64_t importId;
    uint8_t reserved0[4];
    const char16_t* path;
};
static_assert(offsetof(FileAccessRecord, importId) == 0x00);
static_assert(offsetof(FileAccessRecord, path) == 0x0c);
static_assert(sizeof(FileAccessRecord) == 0x14);

/// The picture's part of the file information.
struct [[gnu::packed]] VideoInformationRecord {
    int32_t width, height;
    uint16_t pixelDepth;
    uint8_t reserved0[2];
    uint32_t subtypeCode; ///< four characters, the first in the most significant byte
    int8_t fieldType;     ///< 0 progressive, 1 upper field first, 2 lower field first
    uint8_t reserved1[3];
    uint8_t alpha; ///< 5 unknown, 1 has alpha
    uint8_t reserved2[3];
    uint8_t alphaDetail;
    uint8_t reserved3[3];
    uint8_t still;
    uint8_t isSingleFrame;
    uint8_t reserved4[2];
    uint32_t pixelAspectNum, pixelAspectDen;
    uint32_t isKnownCodec; ///< 1, and 0 for a picture that nothing can decode
    uint32_t isRendered;   ///< 1
    uint32_t hasPulldown;
    uint32_t pulldownPhase;
    uint32_t bitsPerComponent;
    uint8_t reserved5[0x24];
    uint32_t isColorManaged;
    uint8_t reserved6[0x3c];
};

/// Selector 81 (and 37), parameter 2.
struct [[gnu::packed]] FileInformationRecord {
    uint8_t hasVideo, hasAudio;
    VideoInformationRecord video;
    uint32_t frameRateNum, frameRateDen;
    uint8_t reserved0[4];
    uint32_t audioChannels;
    float audioSampleRate;
    uint32_t audioSampleType;
    int64_t audioDuration; ///< in sample frames
    uint32_t isArriRaw;    ///< sound is then read in sequence: every start but 0 goes on behind the last read
    void* instance;        ///< of the open clip; without it the importer makes an empty one, and answers 2
    void* privateData;     ///< a block of host memory that the importer allocates, and the host keeps and releases
    uint8_t reserved1[1];
    uint32_t streamIndex;
    uint8_t audioDetail;
    RecordText<259> clipName;
    RecordText<2048> path;
    uint8_t reserved2[1];
    uint8_t isGrowing;
    uint8_t dropGrowingStatus; ///< set by the host: take the file as complete
    RecordText<256> sourceSettingsKey;
    int64_t videoDuration; ///< in frames
    uint8_t reserved3[0x13];
    uint32_t capabilities, secondCapabilities;
    uint32_t descriptorCode;
};
static_assert(offsetof(FileInformationRecord, hasVideo) == 0x00);
static_assert(offsetof(FileInformationRecord, hasAudio) == 0x01);
static_assert(offsetof(FileInformationRecord, video.width) == 0x02);
static_assert(offsetof(FileInformationRecord, video.height) == 0x06);
static_assert(offsetof(FileInformationRecord, video.pixelDepth) == 0x0a);
static_assert(offsetof(FileInformationRecord, video.subtypeCode) == 0x0e);
static_assert(offsetof(FileInformationRecord, video.fieldType) == 0x12);
static_assert(offsetof(FileInformationRecord, video.alpha) == 0x16);
static_assert(offsetof(FileInformationRecord, video.alphaDetail) == 0x1a);
static_assert(offsetof(FileInformationRecord, video.still) == 0x1e);
static_assert(offsetof(FileInformationRecord, video.isSingleFrame) == 0x1f);
static_assert(offsetof(FileInformationRecord, video.pixelAspectNum) == 0x22);
static_assert(offsetof(FileInformationRecord, video.pixelAspectDen) == 0x26);
static_assert(offsetof(FileInformationRecord, video.isKnownCodec) == 0x2a);
static_assert(offsetof(FileInformationRecord, video.isRendered) == 0x2e);
static_assert(offsetof(FileInformationRecord, video.hasPulldown) == 0x32);
static_assert(offsetof(FileInformationRecord, video.pulldownPhase) == 0x36);
static_assert(offsetof(FileInformationRecord, video.bitsPerComponent) == 0x3a);
static_assert(offsetof(FileInformationRecord, video.isColorManaged) == 0x62);
static_assert(offsetof(FileInformationRecord, frameRateNum) == 0xa2);
static_assert(offsetof(FileInformationRecord, frameRateDen) == 0xa6);
static_assert(offsetof(FileInformationRecord, audioChannels) == 0xae);
static_assert(offsetof(FileInformationRecord, audioSampleRate) == 0xb2);
static_assert(offsetof(FileInformationRecord, audioSampleType) == 0xb6);
static_assert(offsetof(FileInformationRecord, audioDuration) == 0xba);
static_assert(offsetof(FileInformationRecord, isArriRaw) == 0xc2);
static_assert(offsetof(FileInformationRecord, instance) == 0xc6);
static_assert(offsetof(FileInformationRecord, privateData) == 0xce);
static_assert(offsetof(FileInformationRecord, streamIndex) == 0xd7);
static_assert(offsetof(FileInformationRecord, audioDetail) == 0xdb);
static_assert(offsetof(FileInformationRecord, clipName) == 0xdc);
static_assert(offsetof(FileInformationRecord, path) == 0x2e2);
static_assert(offsetof(FileInformationRecord, isGrowing) == 0x12e3);
static_assert(offsetof(FileInformationRecord, dropGrowingStatus) == 0x12e4);
static_assert(offsetof(FileInformationRecord, sourceSettingsKey) == 0x12e5);
static_assert(offsetof(FileInformationRecord, videoDuration) == 0x14e5);
static_assert(offsetof(FileInformationRecord, capabilities) == 0x1500);
static_assert(offsetof(FileInformationRecord, secondCapabilities) == 0x1504);
static_assert(offsetof(FileInformationRecord, descriptorCode) == 0x1508);
static_assert(sizeof(FileInformationRecord) == 0x150c);

/// Selector 80, parameter 1.
struct [[gnu::packed]] StreamCodecFlagsRecord {
    uint32_t flags;
    uint32_t mask, capabilities;
    uint32_t codec; ///< four characters, the first in the most significant byte
    uint32_t family;
};
static_assert(sizeof(StreamCodecFlagsRecord) == 20);

// ---- Small questions about a clip ----

/// The text of selector 12 fits into this many bytes, the zero included.
constexpr size_t kAnalysisTextCapacity = 8192;

/// Selector 12, parameter 2.
struct [[gnu::packed]] AnalysisRecord {
    void* instance;
    uint8_t reserved0[0x0c];
    char* text; ///< room for `kAnalysisTextCapacity` bytes of UTF-8
};
static_assert(offsetof(AnalysisRecord, instance) == 0x00);
static_assert(offsetof(AnalysisRecord, text) == 0x14);
static_assert(sizeof(AnalysisRecord) == 0x1c);

/// Selector 14, parameter 2.
struct [[gnu::packed]] FormatRecord {
    uint32_t fileType, flags;
    uint8_t reserved0[4];
    char name[256];
    uint8_t reserved1[0x20];
    char extensions[256]; ///< names with a zero behind each, ended by an empty name
};
static_assert(offsetof(FormatRecord, fileType) == 0x00);
static_assert(offsetof(FormatRecord, flags) == 0x04);
static_assert(offsetof(FormatRecord, name) == 0x0c);
static_assert(offsetof(FormatRecord, extensions) == 0x12c);
static_assert(sizeof(FormatRecord) == 0x22c);

/// Selector 27, parameter 2.
struct [[gnu::packed]] NativeFormatRecord {
    void* instance;
    uint32_t pixelFormat;
};
static_assert(offsetof(NativeFormatRecord, instance) == 0x00);
static_assert(offsetof(NativeFormatRecord, pixelFormat) == 0x08);
static_assert(sizeof(NativeFormatRecord) == 0x0c);

/// Selector 45, parameter 1.
struct [[gnu::packed]] FrameSizeRecord {
    void* instance;
    uint8_t reserved0[8];
    uint32_t pixelFormat, index;
    uint32_t width, height;
};
static_assert(offsetof(FrameSizeRecord, instance) == 0x00);
static_assert(offsetof(FrameSizeRecord, pixelFormat) == 0x10);
static_assert(offsetof(FrameSizeRecord, index) == 0x14);
static_assert(offsetof(FrameSizeRecord, width) == 0x18);
static_assert(offsetof(FrameSizeRecord, height) == 0x1c);
static_assert(sizeof(FrameSizeRecord) == 0x20);

/// Selector 52, parameter 2. Texts are UTF-8.
struct [[gnu::packed]] TimeInfoRecord {
    void* instance;
    uint8_t reserved0[8];
    char startTimecode[18];
    uint32_t rateNum, rateDen;
    uint8_t reserved1[0x12];
    uint32_t alternateRateNum, alternateRateDen;
    char tapeName[40], alternateTapeName[40];
};
static_assert(offsetof(TimeInfoRecord, instance) == 0x00);
static_assert(offsetof(TimeInfoRecord, startTimecode) == 0x10);
static_assert(offsetof(TimeInfoRecord, rateNum) == 0x22);
static_assert(offsetof(TimeInfoRecord, rateDen) == 0x26);
static_assert(offsetof(TimeInfoRecord, alternateRateNum) == 0x3c);
static_assert(offsetof(TimeInfoRecord, alternateRateDen) == 0x40);
static_assert(offsetof(TimeInfoRecord, tapeName) == 0x44);
static_assert(offsetof(TimeInfoRecord, alternateTapeName) == 0x6c);
static_assert(sizeof(TimeInfoRecord) == 0x94);

/// Selectors 73, 84, 85 and 86, parameter 2.
struct [[gnu::packed]] ColorSpaceRecord {
    void* instance;
    uint32_t kind;
    uint8_t reserved0[0x24];
    ColorSpaceEntry color;
};
static_assert(offsetof(ColorSpaceRecord, instance) == 0x00);
static_assert(offsetof(ColorSpaceRecord, kind) == 0x08);
static_assert(offsetof(ColorSpaceRecord, color) == 0x30);
static_assert(offsetof(ColorSpaceRecord, color.bitsPerChannel) == 0x3c);
static_assert(offsetof(ColorSpaceRecord, color.range) == 0x40);
static_assert(offsetof(ColorSpaceRecord, color.isHDR) == 0x48);
static_assert(sizeof(ColorSpaceRecord) == 0x4c);

/// Selector 83, parameter 2: in which form frames of the requested size are best decoded.
struct [[gnu::packed]] ClipFrameDescriptorRecord {
    uint8_t reserved0[8];
    uint32_t requestedFormat;
    int32_t requestedWidth, requestedHeight;
    uint8_t reserved1[8];
    int32_t fieldType;
    int32_t quality;
    uint32_t answerFormat; ///< holds the host's proposal on entry
    int32_t answerWidth, answerHeight;
    uint8_t reserved2[0x10];
    void* instance;
    uint32_t mode;
};
static_assert(offsetof(ClipFrameDescriptorRecord, requestedFormat) == 0x08);
static_assert(offsetof(ClipFrameDescriptorRecord, requestedWidth) == 0x0c);
static_assert(offsetof(ClipFrameDescriptorRecord, requestedHeight) == 0x10);
static_assert(offsetof(ClipFrameDescriptorRecord, fieldType) == 0x1c);
static_assert(offsetof(ClipFrameDescriptorRecord, quality) == 0x20);
static_assert(offsetof(ClipFrameDescriptorRecord, answerFormat) == 0x24);
static_assert(offsetof(ClipFrameDescriptorRecord, answerWidth) == 0x28);
static_assert(offsetof(ClipFrameDescriptorRecord, answerHeight) == 0x2c);
static_assert(offsetof(ClipFrameDescriptorRecord, instance) == 0x40);
static_assert(offsetof(ClipFrameDescriptorRecord, mode) == 0x48);
static_assert(sizeof(ClipFrameDescriptorRecord) == 0x4c);

// ---- Pictures ----

/// Values of `SourceVideoRecord::mode`; there are others.
enum SourceVideoMode : int32_t { kSingleFrame = 0, kPlayback = 3, kOtherPlayback = 4, kWithoutHardware = 6 };

/// Selector 47, parameter 2; also inside `AsyncEntryRecord`.
struct [[gnu::packed]] SourceVideoRecord {
    void* instance;
    uint8_t reserved0[4];
    int64_t time; ///< in host ticks
    const FrameFormat* formats;
    int32_t formatCount;
    uint8_t reserved1[4];
    QPixHandle* frame; ///< receives a reference that the host disposes of
    const void* settings;
    uint32_t settingsSize;
    uint8_t reserved2[0x10];
    uint32_t colorCode;
    int32_t mode; ///< a `SourceVideoMode`
    uint8_t reserved3[8];
    double rate; ///< negative: plays backwards
    VmSDKGuid colorSpace;
};
static_assert(offsetof(SourceVideoRecord, instance) == 0x00);
static_assert(offsetof(SourceVideoRecord, time) == 0x0c);
static_assert(offsetof(SourceVideoRecord, formats) == 0x14);
static_assert(offsetof(SourceVideoRecord, formatCount) == 0x1c);
static_assert(offsetof(SourceVideoRecord, frame) == 0x24);
static_assert(offsetof(SourceVideoRecord, settings) == 0x2c);
static_assert(offsetof(SourceVideoRecord, settingsSize) == 0x34);
static_assert(offsetof(SourceVideoRecord, colorCode) == 0x48);
static_assert(offsetof(SourceVideoRecord, mode) == 0x4c);
static_assert(offsetof(SourceVideoRecord, rate) == 0x58);
static_assert(offsetof(SourceVideoRecord, colorSpace) == 0x60);
static_assert(sizeof(SourceVideoRecord) == 0x70);

/// Selector 46, parameter 1.
struct [[gnu::packed]] AsyncImporterRecord {
    void* instance;
    void* hostData;
    int32_t (*entry)(int32_t selector, void* record); ///< out: what the host calls for its asynchronous requests
    void* importer;                                   ///< out: goes into every record of that entry
};
static_assert(offsetof(AsyncImporterRecord, entry) == 0x10);
static_assert(offsetof(AsyncImporterRecord, importer) == 0x18);
static_assert(sizeof(AsyncImporterRecord) == 0x20);

/// The asynchronous entry, selectors 0, 1, 3, 5 and 7.
struct [[gnu::packed]] AsyncEntryRecord {
    void* importer;
    uint8_t reserved0[4];
    SourceVideoRecord video;
};
static_assert(offsetof(AsyncEntryRecord, video) == 12);
static_assert(sizeof(AsyncEntryRecord) == 0x7c);

/// The asynchronous entry, selector 6.
struct [[gnu::packed]] AliasRecord {
    void* importer;
    uint8_t reserved0[0x0c];
    int64_t time; ///< in host ticks; the importer may replace it
    uint8_t reserved1[0x0c];
    double rate;
};
static_assert(offsetof(AliasRecord, time) == 0x14);
static_assert(offsetof(AliasRecord, rate) == 0x28);
static_assert(sizeof(AliasRecord) == 0x30);

/// The frame "@NFO".
struct [[gnu::packed]] FileInfoFrame {
    uint64_t reserved0;
    uint64_t maxEditUnitSize;
    uint64_t avcBitstreamType; ///< 0 not sensed, 1 Sony, 2 Panasonic
    uint64_t avcBitrateClass;
    int64_t width, height;
};
static_assert(offsetof(FileInfoFrame, maxEditUnitSize) == 8);
static_assert(offsetof(FileInfoFrame, avcBitstreamType) == 16);
static_assert(offsetof(FileInfoFrame, avcBitrateClass) == 24);
static_assert(offsetof(FileInfoFrame, width) == 32);
static_assert(offsetof(FileInfoFrame, height) == 40);
static_assert(sizeof(FileInfoFrame) == 48);

/// Begins the frames "@MIX" (a JSON text in UTF-16), "@ANC", "@VBI" and "@DVM" (the value of one packet).
struct [[gnu::packed]] DataFrameHeader {
    uint64_t size; ///< bytes that follow
};
static_assert(sizeof(DataFrameHeader) == 8);

/// Begins the frame "@AVC". Parameter sets may follow, in `kParameterSetBlockSize` bytes, and then the picture.
struct [[gnu::packed]] AvcFrameHeader {
    uint64_t mode; ///< 0 when `bitstreamType` is 0; else 1 with variable, 2 with constant edit units
    uint64_t bitstreamType, bitrateClass;
    uint8_t reserved0[24];
};
static_assert(offsetof(AvcFrameHeader, bitstreamType) == 8);
static_assert(offsetof(AvcFrameHeader, bitrateClass) == 16);
static_assert(sizeof(AvcFrameHeader) == 48);
constexpr size_t kParameterSetBlockSize = 512;

// ---- Sound ----

/// Selector 25, parameter 2.
struct [[gnu::packed]] AudioRequestRecord {
    int64_t start;  ///< in sample frames; negative: goes on where the last read ended
    uint32_t count; ///< sample frames
    float** channels;
    void* instance;
};
static_assert(offsetof(AudioRequestRecord, start) == 0x00);
static_assert(offsetof(AudioRequestRecord, count) == 0x08);
static_assert(offsetof(AudioRequestRecord, channels) == 0x0c);
static_assert(offsetof(AudioRequestRecord, instance) == 0x14);
static_assert(sizeof(AudioRequestRecord) == 0x1c);

constexpr uint32_t kMaximumAudioChannels = 256;

/// Selector 64, parameter 2.
struct [[gnu::packed]] ChannelLabelsRecord {
    void* instance;
    uint32_t labels[kMaximumAudioChannels]; ///< 100 left, 101 right, 0 none
};
static_assert(offsetof(ChannelLabelsRecord, labels) == 0x08);

// ---- Source settings of raw clips ----

constexpr uint32_t kSourceSettingsVersion = 4;
constexpr uint32_t kArriRawSettingsCode = 0x41525249; ///< "ARRI"
constexpr uint32_t kSonyRawSettingsCode = 0x584f434e; ///< "XOCN"
constexpr uint32_t kArriRawSettingsSize = 48;
constexpr uint32_t kSonyRawSettingsSize = 4;
constexpr size_t kSourceSettingsHeaderSize = 12;

/** The development settings that the host keeps for a raw clip and hands back with every request.
 *  The block ends after `payloadSize` bytes of payload: Sony RAW's is shorter than this record. */
struct [[gnu::packed]] SourceSettingsRecord {
    uint32_t version; ///< `kSourceSettingsVersion`; lower in old projects
    uint32_t codec;   ///< `kArriRawSettingsCode` or `kSonyRawSettingsCode`
    uint32_t payloadSize;
    uint8_t payload[kArriRawSettingsSize];
};
static_assert(offsetof(SourceSettingsRecord, payload) == kSourceSettingsHeaderSize);
static_assert(sizeof(SourceSettingsRecord) == 60);

/// The payload of ARRIRAW clips.
struct [[gnu::packed]] ArriRawSourceSettings {
    uint32_t mRecordVersion; ///< 11
    uint32_t mColorSpace;    ///< 0 Rec. 709, 2 log, 8 log of the wider gamut
    uint32_t mReserved;
    int32_t mExposureIndex;
    double mTint;
    double mWhiteBalance; ///< in kelvin
    int32_t mExposureIndexMin, mExposureIndexMax;
    uint8_t mRec709Only;
    uint8_t mTail[7];
};
static_assert(offsetof(ArriRawSourceSettings, mExposureIndex) == 12);
static_assert(offsetof(ArriRawSourceSettings, mTint) == 16);
static_assert(offsetof(ArriRawSourceSettings, mWhiteBalance) == 24);
static_assert(offsetof(ArriRawSourceSettings, mExposureIndexMin) == 32);
static_assert(offsetof(ArriRawSourceSettings, mExposureIndexMax) == 36);
static_assert(offsetof(ArriRawSourceSettings, mRec709Only) == 40);
static_assert(sizeof(ArriRawSourceSettings) == kArriRawSettingsSize);

/// Selector 66, parameter 2.
struct [[gnu::packed]] RefreshSettingsRecord {
    SourceSettingsRecord* settings;
    uint8_t reserved0[4];
    void* instance;
};
static_assert(offsetof(RefreshSettingsRecord, instance) == 0x0c);
static_assert(sizeof(RefreshSettingsRecord) == 0x14);

/// Selector 72, parameter 2.
struct [[gnu::packed]] SettingsDialogRecord {
    void* instance;
    SourceSettingsRecord* settings;
    uint8_t reserved0[4];
    uint8_t withoutDialog;
};
static_assert(offsetof(SettingsDialogRecord, settings) == 0x08);
static_assert(offsetof(SettingsDialogRecord, withoutDialog) == 0x14);
static_assert(sizeof(SettingsDialogRecord) == 0x15);

/// Selector 38, parameter 2.
struct [[gnu::packed]] Selector38Record {
    void* instance;
    uint32_t answer;
};
static_assert(offsetof(Selector38Record, answer) == 0x08);

// ---- Files of a clip ----

/// What selectors 51 and 56 have in common.
struct [[gnu::packed]] FileCopyRequest {
    void* instance;
    uint8_t reserved0[8];
    const char16_t* source;
    const char16_t* destination;
};
static_assert(offsetof(FileCopyRequest, instance) == 0x00);
static_assert(offsetof(FileCopyRequest, source) == 0x10);
static_assert(offsetof(FileCopyRequest, destination) == 0x18);
static_assert(sizeof(FileCopyRequest) == 0x20);

/// Selector 51, parameter 1. When it answers `kCopyFailed`, `errno` has the system's reason, or 0.
struct [[gnu::packed]] CopyRecord : FileCopyRequest {
    int32_t (*progress)(int32_t done, int32_t maximum, void* hostData); ///< anything but 0 stops the copy
    void* hostData;
};
static_assert(sizeof(CopyRecord) == 0x30);

/// Selector 56, parameter 1.
struct [[gnu::packed]] DestinationPathRecord : FileCopyRequest {
    char16_t* path; ///< out: a block of host memory, which the host releases
};
static_assert(sizeof(DestinationPathRecord) == 0x28);

/// Selector 57, parameter 1.
struct [[gnu::packed]] ContentStateRecord {
    const char16_t* path;
    char identifier[37];
};
static_assert(offsetof(ContentStateRecord, identifier) == 0x08);
static_assert(sizeof(ContentStateRecord) == 0x2d);

/// Selector 59, parameter 1.
struct [[gnu::packed]] InputFileListRecord {
    void* instance;
    uint8_t reserved0[8];
    HostString path;
    int32_t count; ///< 0: asks for the count
    HostString* paths;
};
static_assert(offsetof(InputFileListRecord, path) == 0x10);
static_assert(offsetof(InputFileListRecord, count) == 0x20);
static_assert(offsetof(InputFileListRecord, paths) == 0x24);
static_assert(sizeof(InputFileListRecord) == 0x2c);

// ---- Captions ----

/// Selectors 61 and 63, parameter 2; 63 has the first three fields only.
struct [[gnu::packed]] CaptionScanRecord {
    void* instance;
    uint64_t hostValue;
    void* reader; ///< made by 61, ended by 63
    int64_t frameRateNum, frameRateDen;
    int64_t duration; ///< in frames
};
static_assert(offsetof(CaptionScanRecord, reader) == 16);
static_assert(offsetof(CaptionScanRecord, frameRateNum) == 24);
static_assert(offsetof(CaptionScanRecord, frameRateDen) == 32);
static_assert(offsetof(CaptionScanRecord, duration) == 40);
static_assert(sizeof(CaptionScanRecord) == 48);

/// Selector 62, parameter 2: one edit unit's captions, at `position` x `rateDen` / `rateNum` seconds.
struct [[gnu::packed]] CaptionPacketRecord {
    void* instance;
    uint64_t hostValue;
    void* reader;
    float fraction; ///< how much of the track is read
    int64_t rateDen, rateNum;
    int64_t position;
    uint32_t format; ///< 608, 708, 1 (OP-47) or 0x54544d4c (TTML, in `text`)
    uint8_t* buffer;
    char text[512];
    uint64_t size; ///< capacity of `buffer` on entry, bytes written on return
};
static_assert(offsetof(CaptionPacketRecord, reader) == 16);
static_assert(offsetof(CaptionPacketRecord, fraction) == 24);
static_assert(offsetof(CaptionPacketRecord, rateDen) == 28);
static_assert(offsetof(CaptionPacketRecord, rateNum) == 36);
static_assert(offsetof(CaptionPacketRecord, position) == 44);
static_assert(offsetof(CaptionPacketRecord, format) == 52);
static_assert(offsetof(CaptionPacketRecord, buffer) == 56);
static_assert(offsetof(CaptionPacketRecord, text) == 64);
static_assert(offsetof(CaptionPacketRecord, size) == 576);
static_assert(sizeof(CaptionPacketRecord) == 584);

/// Selector 76, parameter 2.
struct [[gnu::packed]] CaptionDataRecord {
    void* instance;
    const char* format; ///< text of the format's identifier
    uint8_t* buffer;    ///< null: asks for the size
    uint32_t size;      ///< on entry the capacity of `buffer`, when it is not 0; out: the size, without a buffer
    uint64_t* sizeOut;  ///< receives the size with a buffer
    uint32_t isSizeOnly;
};
static_assert(offsetof(CaptionDataRecord, format) == 8);
static_assert(offsetof(CaptionDataRecord, buffer) == 16);
static_assert(offsetof(CaptionDataRecord, size) == 24);
static_assert(offsetof(CaptionDataRecord, sizeOut) == 28);
static_assert(offsetof(CaptionDataRecord, isSizeOnly) == 36);
static_assert(sizeof(CaptionDataRecord) == 40);

} // namespace host
