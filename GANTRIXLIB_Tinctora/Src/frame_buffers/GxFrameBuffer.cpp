/*
 * Holds the state and default behaviour that frame buffers share: colour information, render size,
 * properties, pipeline history, aspect correction, row direction and channel order. Metadata can
 * be copied from one buffer to another or swapped between two, apart from the pixels. The aspect
 * correction is derived from a text property, so it follows a change of that property only after
 * UpdateAspectRatioCorrection is called.
 */
#include "frame_buffers/GxFrameBuffer.h"

#include "services/GxGlobalSettings.h"

#include <algorithm>
#include <utility>

namespace {

double ParseAspectFactor(CGxString text) {
    constexpr double kSmallest = 0.1, kLargest = 10.0;
    double factor = 1.0;
    text.Trim();
    // The result is ignored on purpose of the default: 1.0, no correction, stands when the call
    // stores nothing.
    text.bGetDouble(factor, kSmallest, kLargest);
    return factor;
}

} // namespace

CGxFrameBuffer::CGxFrameBuffer() { AddClassId<CGxFrameBuffer>(); }

CGxFrameBuffer::~CGxFrameBuffer() = default;

uint32_t CGxFrameBuffer::nGetImageSize() const { return nGetLineStride() * nGetHeight(); }

bool CGxFrameBuffer::bIsOnGPU() const { return false; }

bool CGxFrameBuffer::bIsBottomUp() const { return mBottomUp; }

uint32_t CGxFrameBuffer::nGetChannelOrder() const { return mChannelOrder; }

void CGxFrameBuffer::SetChannelOrder(uint32_t order) { mChannelOrder = order; }

void CGxFrameBuffer::ConvertToRGBOrder() { ConvertChannelOrder(GxFormat::kOrderRGB); }

void CGxFrameBuffer::AlignForFile(CGxFile*) {}

void CGxFrameBuffer::CopyMetadataFrom(const CGxFrameBuffer& other, bool withColorInfo) {
    // Without this test, clearing the path below would empty the very history that is to be
    // copied.
    if (&other == this) return;
    if (withColorInfo) oColorInfo = other.oColorInfo;
    oRenderSize = other.oRenderSize;
    oAspectRatioCorrection = other.oAspectRatioCorrection;
    oProperties.Merge(other.oProperties, true);
    // InsertStepsFrom adds to what is there, so the old steps must go first for the history to be
    // replaced.
    oPipelinePath.Clear();
    oPipelinePath.InsertStepsFrom(other.oPipelinePath);
}

void CGxFrameBuffer::UpdateAspectRatioCorrection() {
    const CGxString& text = oProperties.sGetString("Internal.AspectRatioCorrection");
    // Any text that is not empty makes the correction active, even if no factors can be read from
    // it. Assigning the whole struct also resets the factors of an earlier call.
    oAspectRatioCorrection = {.bActive = !text.bIsEmpty()};
    const int colon = text.nFindChar(':');
    // Without a colon, or with nothing before it, the default factors stay. For "1.0:0.9" the
    // colon is at 3, and the two parts give dX = 1.0 and dY = 0.9.
    if (colon <= 0) return;
    oAspectRatioCorrection.dX = ParseAspectFactor(text.sMid(0, colon));
    oAspectRatioCorrection.dY = ParseAspectFactor(text.sMid(colon + 1));
}

void CGxFrameBuffer::SetYUVMatrixFromSettings() {
    const auto matrix = Tinctora::CGxGlobalSettings::poGetInstance()->poCreateYUVToRGBMatrix();
    // The source is a flat array of three rows of four, so row 1 takes elements 4 to 7.
    for (int row = 0; row < 3; ++row) std::copy_n(&matrix[4 * row], 4, oColorInfo.fMatrix[row]);
    oColorInfo.bHasMatrix = true;
}

void CGxFrameBuffer::SwapBase(CGxFrameBuffer& other) {
    SwapObjectIds(other);
    std::swap(oColorInfo, other.oColorInfo);
    std::swap(oRenderSize, other.oRenderSize);
    oProperties.Swap(other.oProperties);
    oPipelinePath.Swap(other.oPipelinePath);
    std::swap(oAspectRatioCorrection, other.oAspectRatioCorrection);
    std::swap(mBottomUp, other.mBottomUp);
    std::swap(mChannelOrder, other.mChannelOrder);
}

CGxRect CGxFrameBuffer::CropRectangle(const CGxRect& rect, uint32_t width, uint32_t height) {
    const auto limit = [](int64_t edge, int64_t lowest, int64_t highest) {
        return int32_t(std::clamp(edge, lowest, highest));
    };
    // Swapped edges are put in order first. With a width of 100, left = 120 and right = -10 become
    // 0 and 100. A rectangle wholly beyond the right edge keeps the last column, 99 to 100. Width
    // and height must be at least 1, or the limits of std::clamp would cross.
    return {limit(std::min(rect.left, rect.right), 0, width - 1), limit(std::min(rect.top, rect.bottom), 0, height - 1),
            limit(std::max(rect.left, rect.right), 1, width), limit(std::max(rect.top, rect.bottom), 1, height)};
}
