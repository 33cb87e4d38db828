// The way of a text through the font engine and the graphics manager into an image.
#include "text/GxFontState.h"

#include "font_engine/FNNewText.h"
#include "font_engine/FNNewTextList.h"
#include "font_engine/FNTextList.h"
#include "graphics_manager/QRMNewColorSpace.h"
#include "graphics_manager/QRMNewGraphic.h"
#include "graphics_manager/QRMNewGraphicGroup.h"
#include "graphics_manager/QRMNewGraphixRasterPort.h"
#include "graphics_manager/QRMNewImage.h"
#include "graphics_manager/QRMNewPaint.h"
#include "graphics_manager/QRMNewPath.h"
#include "graphics_manager/QRMNewRasterPort.h"
#include "tables/QRMGraphicGroupInterface.h"
#include "tables/QRMGraphixPort.h"
#include "tables/QRMImageInterface.h"
#include "zelcore/Memory.h"

#include <algorithm>

using namespace KUB_T_MT;
using zelcore::allocator::RecycledMemory;

namespace {

// What the graphics manager needs to hear for smooth coverage in an image of 32 bits.
constexpr U32 kColorFamily = 1;
constexpr U32 kBitsPerPixel = kGxGlyphPixelBytes * 8;
constexpr float kPaint[] = {1.0f, 0.5f, 0.5f, 0.5f};
constexpr U32 kTextPathOptions = 0x40000000;
constexpr U32 kDrawingOptions = 10;
constexpr U32 kPortOptions = 1;
constexpr U32 kPortOptionsMask = 0x8000003;

ContainerRef Adopt(Handle handle) { return {handle, kAdopted}; }

ContainerRef NewColorSpace() {
    return Adopt(CQRMNewColorSpace::NewBaseColorSpace(kColorFamily, true, true, false, false, false));
}

FNText NewText(const FNFontDict& font, std::string_view text, float size) {
    const SharedBufferRef bytes(NewSharedBuffer(text.size()), kAdopted);
    std::copy(text.begin(), text.end(), static_cast<char*>(bytes.GetData()));
    const Matrix matrix{size, 0, 0, size, 0, 0};
    const Handle handle = FNNewText::NewCPText(font, &matrix, bytes, 0, nullptr, false, 0, 0, 0, {}, {});
    if (!handle) ThrowInvalidContainer();
    return FNText(handle);
}

ContainerRef NewClearedImage(const Box& box, const RecycledMemory& memory, size_t bytes) {
    const SharedBufferRef pixels(NewSharedBuffer(bytes, memory.GetData()), kAdopted);
    ContainerRef image =
        Adopt(CQRMNewImage::NewImage(NewColorSpace(), &box, kBitsPerPixel, pixels, 0, 0, 0, 0, nullptr, 0));
    if (image) Call(QRMImageInterface::InitBuffer, image, 0);
    return image;
}

ContainerRef NewGroupOf(const ContainerRef& graphic) {
    ContainerRef group = Adopt(CQRMNewGraphicGroup::NewGroup(0, 0, 0));
    Call(QRMGraphicGroupInterface::AppendGraphic, group, graphic);
    Call(QRMGraphicGroupInterface::FinalizeGroup, group);
    return group;
}

void Draw(const ContainerRef& group, const ContainerRef& image) {
    using I = QRMGraphixPort;
    const ContainerRef raster = Adopt(CQRMNewRasterPort::NewImagePort(image));
    const ContainerRef port = Adopt(CQRMNewGraphixRasterPort::NewPort(raster));
    const ProcEntry* const table = ObjectTable<I>::Of(port.GetHandle());

    const Flag go = CallThrough(table, I::StartDrawingArea, port, kOut, 0, kDrawingOptions, nullptr, true, nullptr);
    if (!go) return;
    CallThrough(table, I::PortOptions, port, kPortOptions, kPortOptionsMask, go);
    CallThrough(table, I::DrawGraphic, port, group);
    CallThrough(table, I::EndDrawing, port, 0);
}

template <class Make>
auto NullWithoutMemory(Make make, const char* message) -> decltype(make()) try {
    return make();
} catch (const std::bad_alloc&) {
    GX_FONT_FAILED("CGxFont::psGetGlyph", "false", message);
    return nullptr;
}

uint32_t Distance(int32_t a, int32_t b) { return uint32_t(std::abs(int64_t(b) - a)); }

} // namespace

ContainerRef CGxFont::SState::MakeTextGraphic(const FNText& text) {
    const FNTextList texts(FNNewTextList::NewTextList(text));
    const ContainerRef paint = Adopt(CQRMNewPaint::NewConstantServer(NewColorSpace(), kPaint));
    const ContainerRef path = Adopt(CQRMNewPath::NewTextPath(texts, 0, 0, 0, false, false, kTextPathOptions, nullptr));
    return Adopt(CQRMNewGraphic::NewQRMFullGraphicLeaf(path, 0, paint, 0, 1.0f, false, nullptr, 0, false, false, false,
                                                       false, 0, 0, nullptr, nullptr, nullptr, nullptr, 1));
}

std::shared_ptr<CGxFont::SGlyph> CGxFont::SState::psRender(std::string_view utf8, float size) const {
    const FNText text = NewText(hFont, utf8, size);
    const Box box = text.GetBoundingBox({1, 0, 0, 1, 0, 0});
    SGlyph glyph{box.x0, box.y0, Distance(box.x0, box.x1), Distance(box.y0, box.y1), nullptr};

    if (const size_t bytes = size_t(glyph.nWidth) * glyph.nHeight * kGxGlyphPixelBytes) {
        glyph.spImage =
            NullWithoutMemory([&] { return RecycledMemory::Create(bytes); }, "Failed to allocate memory for buffer");
        if (!glyph.spImage) return nullptr;
        const ContainerRef image = NewClearedImage(box, *glyph.spImage, bytes);
        Draw(NewGroupOf(MakeTextGraphic(text)), image);
    }
    return NullWithoutMemory([&] { return std::make_shared<SGlyph>(std::move(glyph)); }, "Memory allocation failed");
}
