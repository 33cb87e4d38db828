/*
 * Keeps a readable history of what happened to a frame buffer, as a list of steps that each hold a
 * text. Steps are added as free text or as the description of a pixel format, and whole histories
 * can be put in front of one another by cloning. All additions pass through Insert, which limits
 * the length and quietly drops a step when memory runs out. Losing history is thus accepted, and
 * rendering does not fail over it.
 */
#include "frame_buffers/GxPipelinePath.h"

#include <new>

namespace {

constexpr uint32_t kGrowth = 128;

/// A buffer that is rendered into again and again would copy an ever longer history each time.
constexpr uint32_t kMostSteps = 512;

constexpr const char* kPrecisionNames[GxFormat::kPrecisionCount] = {
    "8 bits", "10 bits", "10+2 bits", "16 bit int", "16 bit float", "32 bit int", "32 bit float"};

const char* TypeName(uint32_t type) {
    switch (type) {
    case GxFormat::kRGBA:
        return "RGBA";
    case GxFormat::kRGB:
        return "RGB";
    case GxFormat::kIntensity:
        return "Intensity";
    default:
        return "Invalid";
    }
}

const char* OrderName(uint32_t order) {
    switch (order) {
    case GxFormat::kOrderBGR:
        return " BGR(A)";
    case GxFormat::kOrderRGB:
        return " RGB(A)";
    case GxFormat::kOrderNone:
        return " None (error)";
    default:
        return " Invalid";
    }
}

CGxString Describe(const SGxFrameBufferFormat& format) {
    CGxString text = CGxString("Format: Type = ") + TypeName(format.nType) + ", Precision = ";
    text += format.nPrecision < GxFormat::kPrecisionCount ? kPrecisionNames[format.nPrecision] : "Invalid";
    if (format.nType != GxFormat::kIntensity) text += CGxString(", Channel order = ") + OrderName(format.nChannelOrder);
    // Byte order is left out for 8 bits, which is precision 0, and through the signed cast for
    // values with the top bit set.
    if (int32_t(format.nPrecision) > 0) text += format.bBigEndian ? ", Big Endian" : ", Little Endian";
    text += format.bTopToBottom ? ", Top to bottom" : ", Bottom to top";
    if (format.nBufferSize != 0) text += ", Buffer size = " + CGxString(format.nBufferSize);
    if (format.nLineStride != 0) text += ", Line stride = " + CGxString(format.nLineStride);
    return text;
}

/// Null when memory runs out.
template <class Make>
std::unique_ptr<CGxPipelineStep> TryToMake(Make make) {
    // The object is created inside the try block, so a bad_alloc from building its text is caught
    // as well.
    try {
        return std::unique_ptr<CGxPipelineStep>(make());
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

} // namespace

CGxPipelineStep::CGxPipelineStep(CGxString text) : mText(std::move(text)) { AddClassId<CGxPipelineStep>(); }

CGxPipelinePath::CStringStep::CStringStep(const CGxString& text) : CGxPipelineStep(text) { AddClassId<CStringStep>(); }

std::unique_ptr<CGxPipelineStep> CGxPipelinePath::CStringStep::poClone() const {
    return TryToMake([this] { return new CStringStep(mText); });
}

void CGxPipelinePath::CStringStep::AppendDescription(CGxString& description) const { description += mText; }

namespace Tinctora {

CGxFrameBufferFormatStep::CGxFrameBufferFormatStep(const SGxFrameBufferFormat& format)
    : CGxFrameBufferFormatStep(Describe(format)) {}

CGxFrameBufferFormatStep::CGxFrameBufferFormatStep(const CGxString& text) : CGxPipelineStep(text) {
    AddClassId<CGxFrameBufferFormatStep>();
}

std::unique_ptr<CGxPipelineStep> CGxFrameBufferFormatStep::poClone() const {
    // The finished text is copied through the string constructor, so the clone needs no format to
    // describe again.
    return TryToMake([this] { return new CGxFrameBufferFormatStep(mText); });
}

void CGxFrameBufferFormatStep::AppendDescription(CGxString& description) const { description += mText; }

} // namespace Tinctora

bool CGxPipelinePath::bGrow() {
    try {
        // Adds at least one whole block of 128: a capacity of 0 becomes 128, 128 becomes 256, and
        // 100 becomes 256 too.
        Reserve(((nGetCapacity() + kGrowth - 1) / kGrowth + 1) * kGrowth);
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

void CGxPipelinePath::Insert(uint32_t position, std::unique_ptr<CGxPipelineStep> step) {
    // A null step is what TryToMake returns without memory, so callers can pass its result on
    // unchecked.
    if (!step || nGetCount() >= kMostSteps) return;
    // Ownership is released only once there is room. If growing fails, the unique_ptr still holds
    // the step and deletes it.
    if (nGetCount() < nGetCapacity() || bGrow()) InsertAt(position, step.release());
}

void CGxPipelinePath::AppendStep(std::unique_ptr<CGxPipelineStep> step) { Insert(nGetCount(), std::move(step)); }

void CGxPipelinePath::AppendText(const CGxString& text) {
    AppendStep(TryToMake([&] { return new CStringStep(text); }));
}

void CGxPipelinePath::AppendFormat(const SGxFrameBufferFormat& format) {
    AppendStep(TryToMake([&] { return new Tinctora::CGxFrameBufferFormatStep(format); }));
}

void CGxPipelinePath::InsertStepsFrom(const CGxPipelinePath& other) {
    // Counted from the end, where a path that is inserted into itself does not change.
    const uint32_t count = other.nGetCount();
    // Going from last to first and inserting at the front keeps the order: A, B put before X gives
    // B X, then A B X. If the limit is reached on the way, the oldest steps of the other path are
    // the ones left out.
    for (uint32_t fromEnd = 1; fromEnd <= count; ++fromEnd)
        Insert(0, other.poGetAt(other.nGetCount() - fromEnd)->poClone());
}

void CGxPipelinePath::GetDescription(CGxString& description) const {
    // Old text is discarded first, because the steps only append. Each step ends with a line
    // break, the last one included.
    description.Clear();
    for (const CGxPipelineStep* step : *this) {
        step->AppendDescription(description);
        description += '\n';
    }
}
