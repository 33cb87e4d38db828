#pragma once

#include "ArriImageSdk/Platform.h"

namespace ArriRaw::Platform {

/// Hands every request on to an allocator of the image library, but leaves no gaps between the rows of a picture.
class NonPitchedMemoryAllocator final : public ArriImageSdk::Platform::IMemoryAllocator {
public:
    using Result = ArriImageSdk::Result;
    using Block = ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IMemoryBlock>;

    explicit NonPitchedMemoryAllocator(ArriImageSdk::SharedPtr<IMemoryAllocator> wrapped)
        : mWrapped(std::move(wrapped)) {}

    uint32_t flags() const override { return mWrapped->flags(); }
    Result allocate(size_t size, Block& out) override { return mWrapped->allocate(size, out); }
    Result allocateAligned(size_t size, size_t alignment, Block& out) override {
        return mWrapped->allocateAligned(size, alignment, out);
    }
    Result allocatePitched(size_t rowBytes, size_t rows, size_t& pitch, Block& out) override {
        pitch = rowBytes;
        size_t size = 0;
        return mWrapped->allocate(__builtin_mul_overflow(rowBytes, rows, &size) ? SIZE_MAX : size, out);
    }
    /// The blocks go back to the allocator that made them.
    Result free(Block&) override { return {Result::kUnsupported, "free() will never be called."}; }
    size_t alignment() const override { return mWrapped->alignment(); }

private:
    const ArriImageSdk::SharedPtr<IMemoryAllocator> mWrapped;
};

inline ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IMemoryAllocator>
MakeNonPitchedMemoryAllocator(ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IMemoryAllocator> wrapped) {
    return std::make_shared<NonPitchedMemoryAllocator>(std::move(wrapped));
}

} // namespace ArriRaw::Platform
