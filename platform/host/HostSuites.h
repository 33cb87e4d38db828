#pragma once

#include "host/HostRecords.h"

/** The services that the host offers a plug-in: tables of functions, asked for by exact name and version.
 *
 *  A function answers 0 or a code, negative for a failure, unless its comment says otherwise. Any thread may call.
 *  A QPix handle that a function gives out is a reference of its own, to be disposed of. */

namespace host {

struct BasicSuite {
    /// 1 for a suite that the host doesn't have.
    int32_t (*AcquireSuite)(const char* name, int32_t version, const void** suite);
    int32_t (*ReleaseSuite)(const char* name, int32_t version);
};

/// The `access` that the suites of pictures take.
constexpr int32_t kReadOnly = 0, kReadWrite = 2;

struct QPixSuite {
    static constexpr const char* kName = "Velmont QPix Suite";
    static constexpr int32_t kVersion = 1;

    int32_t (*Dispose)(QPixHandle);
    int32_t (*GetPixels)(QPixHandle, int32_t access, void** pixels); ///< writable with every access (0, 1, 2)
    int32_t (*GetBounds)(QPixHandle, HostRect* bounds);
    int32_t (*GetRowBytes)(QPixHandle, int32_t* rowBytes);
    void* reserved4;
    int32_t (*GetPixelFormat)(QPixHandle, uint32_t* pixelFormat);
};

struct QPix2Suite {
    static constexpr const char* kName = "Velmont QPix 2 Suite";
    static constexpr int32_t kVersion = 3;

    int32_t (*GetSize)(QPixHandle, uint64_t* bytes);
};

struct QPixCreatorSuite {
    static constexpr const char* kName = "Velmont QPix Creator Suite";
    static constexpr int32_t kVersion = 1;

    int32_t (*NewFrame)(QPixHandle* frame, int32_t access, uint32_t pixelFormat, const HostRect* bounds);
};

struct QPixCreator2Suite {
    static constexpr const char* kName = "Velmont QPix Creator 2 Suite";
    static constexpr int32_t kVersion = 4;

    int32_t (*NewFrame)(QPixHandle* frame, int32_t access, uint32_t pixelFormat, uint32_t width, uint32_t height,
                        bool fields, int32_t fieldType, uint32_t aspectNum, uint32_t aspectDen);
    int32_t (*NewRawBuffer)(QPixHandle* frame, int32_t access, uint32_t length, uint32_t alignment);
    int32_t (*NewCustomFrame)(QPixHandle* frame, int32_t access, uint32_t pixelFormat, uint32_t width, uint32_t height,
                              uint32_t aspectNum, uint32_t aspectDen, uint64_t bytes);
    int32_t (*NewAlignedFrame)(QPixHandle* frame, uint32_t pixelFormat, uint32_t width, uint32_t height,
                               uint32_t aspectNum, uint32_t aspectDen, uint32_t alignment, uint32_t sizeAlignment,
                               uint32_t flags);
};

/** The host's frame cache. Adding keeps a reference of its own. `key` is the clip's source settings, which may be
 *  null with a size of 0. A look-up that finds nothing answers a negative code and null. */
struct QPixCacheSuite {
    static constexpr const char* kName = "Velmont QPix Cache Suite";
    static constexpr int32_t kVersion = 8;

    int32_t (*Add)(uint32_t importerId, int32_t stream, QPixHandle, uint32_t frame, const void* key, uint32_t keySize);
    int32_t (*Find)(uint32_t importerId, int32_t stream, uint32_t frame, int32_t formatCount,
                    const FrameFormat* formats, QPixHandle* found, const void* key, uint32_t keySize);
    int32_t (*AddRaw)(uint32_t importerId, QPixHandle, uint32_t frame);
    int32_t (*FindRaw)(uint32_t importerId, uint32_t frame, QPixHandle* found);
    int32_t (*AddByKey)(const char* key, QPixHandle); ///< 36 characters and a zero
    int32_t (*FindByKey)(const char* key, QPixHandle* found);
    void* reserved6[8];
    int32_t (*AddWithColor)(uint32_t importerId, int32_t stream, QPixHandle, uint32_t frame, uint32_t colorCode,
                            const void* key, uint32_t keySize, const VmSDKGuid* colorSpace);
    int32_t (*FindWithColor)(uint32_t importerId, int32_t stream, uint32_t frame, int32_t formatCount,
                             const FrameFormat* formats, QPixHandle* found, uint32_t colorCode, const void* key,
                             uint32_t keySize, const VmSDKGuid* colorSpace);
};
static_assert(offsetof(QPixCacheSuite, AddWithColor) == 14 * sizeof(void*));

/** Files that an importer makes to open a media file quicker the next time. A media file has two identifiers of 36
 *  characters: `a` from its path, `b` from its path, size and modification time. Paths hold 4096 units. */
struct MediaAcceleratorSuite {
    static constexpr const char* kName = "Velmont Media Accelerator Suite";
    static constexpr int32_t kVersion = 4;

    int32_t (*GetMediaAcceleratorFolder)(const char16_t* mediaPath, uint32_t capacity, char16_t* folder);
    int32_t (*GetMediaAcceleratorKeys)(const char16_t* mediaPath, int32_t zero, char* a, char* b); ///< 37 bytes each
    int32_t (*RegisterMediaAccelerator)(const char* a, const char* b, const char16_t* filePath, const char16_t* label,
                                        const char16_t* mediaPath);
    int32_t (*FindMediaAccelerator)(uint32_t capacity, char16_t* filePath, const char* a, const char* b,
                                    const char16_t* label);
};

struct LegacySuite {
    static constexpr const char* kName = "Velmont Legacy Suite";
    static constexpr int32_t kVersion = 1;

    int64_t (*GetTicksPerFrame)(uint32_t rateNum, uint32_t rateDen); ///< at least 1
};

struct ImporterFileManagerSuite {
    static constexpr const char* kName = "Importer File Manager Suite";
    static constexpr int32_t kVersion = 4;

    void* reserved0[2];
    int32_t (*GetGrowingFileInterval)(int32_t* seconds); ///< how often to look at a file that is being written
    int32_t (*SetFileCount)(uint64_t importId, uint32_t count);
};

struct ErrorSuite {
    static constexpr const char* kName = "Velmont Error Suite";
    static constexpr int32_t kVersion = 3;

    int32_t (*ReportEvent)(uint32_t type, const char16_t* title, const char16_t* description);
};

struct ImporterErrorReportingSuite {
    static constexpr const char* kName = "Halvorn Importer Error Reporting Suite";
    static constexpr int32_t kVersion = 1;

    int32_t (*ReportFrameError)(uint32_t importerId, int32_t stream, int64_t ticks, const FrameFormat*, const void* key,
                                uint32_t keySize);
};

struct ImporterUsageReportingSuite {
    static constexpr const char* kName = "Halvorn Importer Usage Reporting Suite";
    static constexpr int32_t kVersion = 1;

    int32_t (*ReportNumber)(const char16_t* mediaPath, uint32_t value);
    int32_t (*ReportDetails)(const char16_t* mediaPath, const char16_t* text);
    int32_t (*ReportText)(const char16_t* mediaPath, const char16_t* text);
    int32_t (*ReportKey)(const char16_t* mediaPath, const char* key);
};

struct StringSuite {
    static constexpr const char* kName = "Halvorn StringSuite";
    static constexpr int32_t kVersion = 1;

    int32_t (*Dispose)(HostString*);
    void* reserved1[2];
    int32_t (*FromUTF16)(const char16_t* text, HostString* string); ///< `string` holds nothing before
    /// Without a buffer gives the length; else writes length + 1 units.
    int32_t (*ToUTF16)(const HostString*, char16_t* buffer, uint32_t* length);
};

struct RenderInvocationSuite {
    static constexpr const char* kName = "Halvorn Accelerated Render Invocation Suite";
    static constexpr int32_t kVersion = 4;

    int32_t (*GetRenderDevice)(char* identifier); ///< 36 characters and a zero
};

/** The editor's sequences. Both functions fail for one that is not in host/Sequences.h. */
struct SequenceInfoSuite {
    static constexpr const char* kName = "Halvorn Sequence Info Suite";
    static constexpr int32_t kVersion = 11;

    int32_t (*GetFrameRect)(int32_t sequenceId, HostRect* bounds);
    int32_t (*GetPixelAspectRatio)(int32_t sequenceId, uint32_t* numerator, uint32_t* denominator);
};

const BasicSuite* GetBasicSuite();

/** Which suites the host gives out, and how often it was asked. */
class SuiteRegistry {
public:
    /// Makes the host answer as if it hadn't the suite of that name.
    static void SetRefused(const char* name, bool refused);
    /// Times that a plug-in asked for the suite, refusals included.
    static uint32_t GetAcquireCount(const char* name);
};

} // namespace host
