/*
 * Backs the function tables through which pictures are read, made and cached, each entry answering
 * with a result code. The reading entries follow a handle to its picture and fill the caller's
 * out-parameters. The making entries differ in the allocation they pass to `Create`, which turns a
 * picture without pixels or a `std::bad_alloc` into `kNoBuffer`. The cache entries go to the one
 * `FrameCache`: adding runs through `Keep`, finding ends in `Found`, which reports a null handle
 * as `kOperationFailed`. A handle that was made or found carries a reference, which its receiver
 * gives back through `Dispose`.
 */
#include "host/FrameCache.h"
#include "host/QPix.h"
#include "host/SuiteTables.h"
#include "zelcore/ResultCodes.h"

#include "Quorbit/Quorbit.h"

#include <new>

namespace host {
namespace {

// ---- Pictures that exist

int32_t Dispose(QPixHandle handle) {
    DisposeQPix(handle);
    return kNoError;
}

// The pointer still belongs to the picture and is good only while the caller holds a reference to
// the handle. The second argument is ignored.
int32_t GetPixels(QPixHandle handle, int32_t, void** pixels) {
    *pixels = GetPicture(handle).pixels.get();
    return kNoError;
}

int32_t GetBounds(QPixHandle handle, HostRect* bounds) {
    const zelmediatypes::Rect& rect = GetPicture(handle).bounds;
    *bounds = {rect.left, rect.top, rect.right, rect.bottom};
    return kNoError;
}

// Raw buffers and custom frames give 0 here, because `AllocateBytes` leaves the row length unset.
int32_t GetRowBytes(QPixHandle handle, int32_t* rowBytes) {
    *rowBytes = GetPicture(handle).rowBytes;
    return kNoError;
}

int32_t GetPixelFormat(QPixHandle handle, uint32_t* pixelFormat) {
    *pixelFormat = static_cast<uint32_t>(GetPicture(handle).pixelFormat);
    return kNoError;
}

// Counts the bytes that were asked for, without the spare and alignment bytes that
// `AllocatePixels` adds.
int32_t GetSize(QPixHandle handle, uint64_t* bytes) {
    *bytes = GetPicture(handle).byteSize;
    return kNoError;
}

// ---- New pictures

/// Gives out the picture that `allocate` makes; `kNoBuffer` and null when there is no memory or no such picture.
template <class Allocate>
int32_t Create(QPixHandle* frame, uint32_t aspectNum, uint32_t aspectDen, Allocate allocate) {
    *frame = nullptr;
    try {
        Picture picture = allocate();
        // `AllocatePicture` refuses a format or a side by returning a picture without pixels.
        if (!picture.pixels) return kNoBuffer;
        picture.pixelAspectRatio = {aspectNum, aspectDen};
        *frame = NewQPix(std::move(picture));
        return kNoError;
    } catch (const std::bad_alloc&) {
        return kNoBuffer;
    }
}

int32_t NewFrameWithBounds(QPixHandle* frame, int32_t, uint32_t pixelFormat, const HostRect* bounds) {
    return Create(frame, 1, 1, [&] {
        // The sides are differences: a rectangle from (10, 20) to (110, 70) gives 100 by 50. An
        // empty one gives a side of 0, which `AllocatePicture` refuses.
        Picture picture = AllocatePicture(QB::SDKToBEPixelFormat(pixelFormat), bounds->right - bounds->left,
                                          bounds->bottom - bounds->top);
        // Replaces the bounds starting at (0, 0) that the allocation set, so that the picture
        // keeps the caller's origin.
        picture.bounds = {bounds->left, bounds->top, bounds->right, bounds->bottom};
        return picture;
    });
}

int32_t NewFrame(QPixHandle* frame, int32_t, uint32_t pixelFormat, uint32_t width, uint32_t height, bool, int32_t,
                 uint32_t aspectNum, uint32_t aspectDen) {
    return Create(frame, aspectNum, aspectDen,
                  [&] { return AllocatePicture(QB::SDKToBEPixelFormat(pixelFormat), width, height); });
}

// The bytes travel as a 1 by 1 picture of invalid format, so `byteSize` is the field that tells
// their length.
int32_t NewRawBuffer(QPixHandle* frame, int32_t, uint32_t length, uint32_t alignment) {
    return Create(frame, 1, 1, [&] { return AllocateBytes(kInvalidPixelFormat, 1, 1, length, alignment); });
}

// The byte count comes from the caller instead of being worked out from format and sides, which
// only describe the content here.
int32_t NewCustomFrame(QPixHandle* frame, int32_t, uint32_t pixelFormat, uint32_t width, uint32_t height,
                       uint32_t aspectNum, uint32_t aspectDen, uint64_t bytes) {
    return Create(frame, aspectNum, aspectDen,
                  [&] { return AllocateBytes(QB::SDKToBEPixelFormat(pixelFormat), width, height, bytes); });
}

int32_t NewAlignedFrame(QPixHandle* frame, uint32_t pixelFormat, uint32_t width, uint32_t height, uint32_t aspectNum,
                        uint32_t aspectDen, uint32_t alignment, uint32_t, uint32_t) {
    return Create(frame, aspectNum, aspectDen,
                  [&] { return AllocatePicture(QB::SDKToBEPixelFormat(pixelFormat), width, height, alignment); });
}

// ---- Pictures in the cache

FrameKey MakeKey(uint32_t importerId, int32_t stream, uint32_t frame, const void* key, uint32_t keySize) {
    // `keySize` counts only together with a key: a null `key` gives an empty one, whatever size
    // comes with it.
    return {importerId, stream, frame, {static_cast<const uint8_t*>(key), key ? keySize : 0}, std::nullopt};
}

FrameKey MakeKey(uint32_t importerId, int32_t stream, uint32_t frame, const void* key, uint32_t keySize,
                 uint32_t colorCode, const VmSDKGuid* colorSpace) {
    FrameKey frameKey = MakeKey(importerId, stream, frame, key, keySize);
    // The color part is set even when `colorSpace` is null, with a value-initialized GUID in its
    // place. Keys from the shorter overload have no color part at all.
    frameKey.color = FrameColor{colorCode, colorSpace ? *colorSpace : VmSDKGuid()};
    return frameKey;
}

/// A full memory costs the frame its place in the cache, nothing else.
template <class AddTo>
int32_t Keep(AddTo addTo) {
    try {
        addTo(FrameCache::Instance());
        return kNoError;
    } catch (const std::bad_alloc&) {
        return kNoBuffer;
    }
}

// A miss is written too, so `*found` is null whenever the result is `kOperationFailed`.
int32_t Found(QPixHandle* found, QPixHandle handle) {
    *found = handle;
    return handle ? kNoError : kOperationFailed;
}

int32_t FindFirst(const FrameKey& key, int32_t formatCount, const FrameFormat* formats, QPixHandle* found) {
    QPixHandle handle = nullptr;
    // Formats are tried in the caller's order and the first hit ends the loop, so one call takes
    // at most one reference. With three formats of which the last two are cached, i = 0 misses, i
    // = 1 hits and the third is not looked up. A count of 0 looks up nothing and ends as a miss.
    for (int32_t i = 0; i < formatCount && !handle; ++i)
        handle = FrameCache::Instance().Find(key, {formats[i].width, formats[i].height, formats[i].pixelFormat});
    return Found(found, handle);
}

int32_t Add(uint32_t importerId, int32_t stream, QPixHandle picture, uint32_t frame, const void* key,
            uint32_t keySize) {
    return Keep([&](FrameCache& cache) { cache.Add(MakeKey(importerId, stream, frame, key, keySize), picture); });
}

int32_t Find(uint32_t importerId, int32_t stream, uint32_t frame, int32_t formatCount, const FrameFormat* formats,
             QPixHandle* found, const void* key, uint32_t keySize) {
    return FindFirst(MakeKey(importerId, stream, frame, key, keySize), formatCount, formats, found);
}

int32_t AddWithColor(uint32_t importerId, int32_t stream, QPixHandle picture, uint32_t frame, uint32_t colorCode,
                     const void* key, uint32_t keySize, const VmSDKGuid* colorSpace) {
    return Keep([&](FrameCache& cache) {
        cache.Add(MakeKey(importerId, stream, frame, key, keySize, colorCode, colorSpace), picture);
    });
}

int32_t FindWithColor(uint32_t importerId, int32_t stream, uint32_t frame, int32_t formatCount,
                      const FrameFormat* formats, QPixHandle* found, uint32_t colorCode, const void* key,
                      uint32_t keySize, const VmSDKGuid* colorSpace) {
    return FindFirst(MakeKey(importerId, stream, frame, key, keySize, colorCode, colorSpace), formatCount, formats,
                     found);
}

int32_t AddRaw(uint32_t importerId, QPixHandle bytes, uint32_t frame) {
    // The suite passes the bytes before the frame number, the cache takes them after it.
    return Keep([&](FrameCache& cache) { cache.AddRaw(importerId, frame, bytes); });
}

int32_t FindRaw(uint32_t importerId, uint32_t frame, QPixHandle* found) {
    return Found(found, FrameCache::Instance().FindRaw(importerId, frame));
}

int32_t AddByKey(const char* key, QPixHandle bytes) {
    return Keep([&](FrameCache& cache) { cache.AddByKey(key, bytes); });
}

int32_t FindByKey(const char* key, QPixHandle* found) { return Found(found, FrameCache::Instance().FindByKey(key)); }

} // namespace

// Entries match the suite's fields by position; the null holds the place between row bytes and
// pixel format.
const QPixSuite kQPixSuite{Dispose, GetPixels, GetBounds, GetRowBytes, nullptr, GetPixelFormat};
const QPix2Suite kQPix2Suite{GetSize};
const QPixCreatorSuite kQPixCreatorSuite{NewFrameWithBounds};
const QPixCreator2Suite kQPixCreator2Suite{NewFrame, NewRawBuffer, NewCustomFrame, NewAlignedFrame};
// The braced null holds a place too: without it the two color entries would move up.
const QPixCacheSuite kQPixCacheSuite{Add,       Find,      AddRaw,       FindRaw,      AddByKey,
                                     FindByKey, {nullptr}, AddWithColor, FindWithColor};

} // namespace host
