#pragma once

#include "host/QPix.h"

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

namespace host {

/** The colours a cached picture was made for. */
struct FrameColor {
    /** Matches every code, on either side. */
    static constexpr uint32_t kAnyCode = 0xFFFFFFFF;

    uint32_t code = kAnyCode;
    VmSDKGuid id; // all zero means Rec. 709
};

/** Which frame of which clip, under which settings of that clip. */
struct FrameKey {
    uint32_t importerId = 0;
    int32_t stream = 0;
    uint32_t frame = 0;
    std::span<const uint8_t> settings; // compared byte by byte; the cache keeps a copy
    std::optional<FrameColor> color;
};

/** What kind of picture a look-up accepts. */
struct FrameRequest {
    uint32_t width = 0; // 0 x 0: any size
    uint32_t height = 0;
    VmPixelFormat pixelFormat = kInvalidPixelFormat; // kInvalidPixelFormat: any format
};

/** Every decoded frame on its way from the importer to the host.
 *
 *  A look-up finds the newest picture whose importer, stream, frame, settings and pixel format are the asked ones;
 *  colour counts only when both sides name one. Raw frames and blocks under a text key are kept beside the pictures.
 *  All share one limit (integer key "host.FrameCacheMegabytes"; else the larger of 1 GiB and a quarter of the memory),
 *  and what was used longest ago leaves first. Adding takes a reference of its own; a found handle is a new reference
 *  that the caller disposes, null when there is none. Any thread may call everything. */
class FrameCache {
public:
    static FrameCache& Instance();

    /** The limit as it is now, in bytes. */
    static uint64_t GetLimit();

    FrameCache();
    ~FrameCache();

    /** Replaces the picture of the same key, size, pixel format and colour. */
    void Add(const FrameKey& key, QPixHandle picture);
    QPixHandle Find(const FrameKey& key, const FrameRequest& request);
    /** Find that waits for the frame to be added, until `deadline`. */
    QPixHandle WaitForFrame(const FrameKey& key, const FrameRequest& request,
                            std::chrono::steady_clock::time_point deadline);

    void AddRaw(uint32_t importerId, uint32_t frame, QPixHandle bytes);
    QPixHandle FindRaw(uint32_t importerId, uint32_t frame);

    void AddByKey(std::string_view key, QPixHandle bytes);
    QPixHandle FindByKey(std::string_view key);

    /** Forgets a frame that will not be shown again, in whatever size, format and colour it is there, so that later
     * ones use its memory. */
    void Forget(const FrameKey& key);
    /** Forgets the pictures and raw frames of an importer that is gone. Importer ids are never used again. */
    void PurgeImporter(uint32_t importerId);

private:
    class Store;
    std::unique_ptr<Store> mStore;
};

} // namespace host
