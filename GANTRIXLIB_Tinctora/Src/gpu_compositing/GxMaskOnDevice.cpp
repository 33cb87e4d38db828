/*
 * Rasterizes a shading mask into a GPU frame of float weights. A mask of one positive contour that
 * yields triangles goes to a kernel, which reads the triangles and their bins from two uploaded
 * tables. Other masks are scanned row by row on the CPU and written to the frame in one go.
 * Failures come back as negative results.
 */
#include "gpu_compositing/GxDeviceMemory.h"
#include "gpu_compositing/GxKernelLaunch.h"
#include "masks/GxMaskContour.h"

namespace Tinctora {
namespace {

using FrameRef = zelcore::classref::InterfaceRef<QB::IVideoFrame>;
using Area = std::array<int32_t, 4>;
using Size = std::array<uint32_t, 2>;
using GxArgument::Buffer;
/// weights, bins, triangles, width, the raster, the frame, the size to mirror in, tiles across, tiles, pages
using RasterLayout =
    SGxKernelLayout<0, Buffer, Buffer, Buffer, uint32_t, Area, Area, Size, uint32_t, uint32_t, uint32_t>;

/** One of a contour's two tables, on its way to the device and there. */
class CDeviceTable {
public:
    // Keeps a bare pointer to the entries, so the vector must stay alive and unchanged until
    // `nUpload` has run.
    template <class Entry>
    CDeviceTable(const ZV::DeviceRef& device, const std::vector<Entry>& entries)
        : mEntries(entries.data()), mBytes(entries.size() * sizeof(Entry)) {
        // An empty table allocates nothing. Its upload then counts as done, and the kernel gets a
        // null block.
        if (mBytes == 0) return;
        mStaging.emplace(device, mBytes, true);
        mBuffer.emplace(device, mBytes);
    }

    int32_t nUpload() { return mBytes ? mStaging->nUpload(mEntries, mBuffer->pvGetAllocation()) : host::kNoError; }
    /// Null for an empty table.
    void* pvGetBlock() const { return mBuffer ? mBuffer->pvGetAllocation() : nullptr; }

private:
    const void* const mEntries;
    const uint64_t mBytes;
    std::optional<CGxDeviceMemoryBlock> mStaging;
    std::optional<CGxDeviceBuffer> mBuffer;
};

int32_t nScanAndUpload(CGxShadingMask& mask, const ZV::DeviceRef& device, const FrameRef& frame, uint32_t width,
                       uint32_t height, CGx2Vector scale, CGx2Vector offset) {
    // Widened before the product, which could overflow 32 bits. Rows are packed without padding,
    // `width` floats each. The loop undoes scale and offset to reach the mask's own coordinates:
    // with scale 2 and offset 10, row 30 is scanned at (30 - 10) / 2 = 10. Neither scale may be 0.
    std::vector<float> weights(size_t(width) * height);
    for (uint32_t row = 0; row < height; ++row)
        mask.BuildRasterEdges((row - offset.y) / scale.y, -offset.x / scale.x, (width - offset.x) / scale.x, width, row,
                              weights.data(), false);
    return device->GetQueue()->Write(weights.data(), GetGPUVideoFrameMemoryAccess(frame), 0,
                                     weights.size() * sizeof(float));
}

} // namespace

int32_t CGxShadingMask::nRasterizeOnGPU(const ZV::DeviceRef& device, const FrameRef& frame, uint32_t width,
                                        uint32_t height, CGx2Vector scale, CGx2Vector offset, bool halfResolution) {
    if (!frame) return host::kNoBuffer;
    SetFrameRect({0, 0, int32_t(width), int32_t(height)}, false);
    // The triangles are one contour's and have no sign. Without GLU they lack the interior too.
    CContour* const poOnly = mData->nGetCount() == 1 ? mData->poGetAt(0) : nullptr;
    // The order of the tests matters: a missing contour must be caught before it is used, and
    // tessellation runs just for a contour that passed the rest. A vignette skips the question
    // whether it suits triangles.
    if (!poOnly || !poOnly->bIsPositive() || (nGetKind() != kVignette && !poOnly->bSuitsTriangles()) ||
        poOnly->Tessellate().empty())
        return nScanAndUpload(*this, device, frame, width, height, scale, offset);
    return poOnly->nRasterizeOnGPU(device, frame, width, height, scale, offset, halfResolution);
}

int32_t CGxShadingMask::CContour::nRasterizeOnGPU(const ZV::DeviceRef& device, const FrameRef& frame, uint32_t width,
                                                  uint32_t height, CGx2Vector scale, CGx2Vector offset,
                                                  bool halfResolution) {
    // Half resolution rounds up and adds one: 1920 becomes 961, 1081 becomes 542.
    const auto toRaster = [&](uint32_t side) { return halfResolution ? (side + 1) / 2 + 1 : side; };
    const uint32_t nAcross = toRaster(width), nDown = toRaster(height);
    // The bins are laid out for the raster's sides, not the frame's, and must match the grid
    // launched below.
    const CGxMaskTriangles& tables = BuildTriangleBins(nAcross, nDown, scale, offset);
    CDeviceTable bins(device, tables.GetBins()), triangles(device, tables.GetRecords());
    // Both tables must be uploaded before the launch, as the kernel reads them. The first failure
    // ends the call.
    for (CDeviceTable* table : {&bins, &triangles})
        if (const int32_t nResult = table->nUpload(); nResult < 0) return nResult;

    // The arguments must follow the order of `RasterLayout`. The grid covers the raster, while the
    // frame's full width and area go along as arguments. A size of zeros stands for full
    // resolution.
    return nGxRunKernel<RasterLayout>(
        device, "ShadingMask", "RasterizationKernel", nAcross, nDown, GetGPUVideoFrameMemoryAccess(frame),
        bins.pvGetBlock(), triangles.pvGetBlock(), width, Area{0, 0, int32_t(nAcross), int32_t(nDown)},
        Area{0, 0, int32_t(width), int32_t(height)}, halfResolution ? Size{width, height} : Size{},
        tables.nGetTilesAcross(), tables.nGetTilesAcross() * tables.nGetTilesDown(), tables.nGetPagesPerTile());
}

} // namespace Tinctora
