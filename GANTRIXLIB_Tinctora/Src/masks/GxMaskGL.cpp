// All that masks and their widget draw. A file of its own, so that a program that draws none links no OpenGL.
#include "masks/GxMaskContour.h"
#include "masks/GxOpenGL.h"
#include "masks/GxWidgetShapes.h"

namespace {

using CContour = Tinctora::CGxShadingMask::CContour;
using CPointPair = Tinctora::CGxShadingMask::CPointPair;

struct SColor {
    float r, g, b, a;

    void Use(float alphaFactor = 1) const { glColor4f(r, g, b, a * alphaFactor); }
};
constexpr SColor kActiveContour{0, 1, 0, 0.75f}, kInactiveContour{1, 1, 1, 0.25f}, kPointWithoutKey{1, 0, 0, 0.75f};
constexpr SColor kHighlightedWidget{0.5f, 1, 0.5f, 1}, kPlainWidget{1, 0.5f, 0.5f, 1}, kWidgetOutline{0, 0, 0, 0.4f};
/// Half the side of a square, in pixels.
constexpr double kSelectedMark = 4, kPointMark = 3, kSmallMark = 2;

/// Blends and smooths lines to the end of the scope.
struct SOverlayState {
    SOverlayState() {
        glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
        glEnable(GL_LINE_SMOOTH);
        glEnable(GL_BLEND);
    }
    ~SOverlayState() {
        glDisable(GL_LINE_SMOOTH);
        glDisable(GL_BLEND);
    }
};

struct SMapping {
    CGx2Vector scale;
    CGx2Vector offset;

    CGx2Vector operator()(CGx2Vector place) const { return place * scale + offset; }
};

CGx2Vector OriginOf(const CGxRect& rect) { return {double(rect.left), double(rect.top)}; }
CGx2Vector SizeOf(const CGxRect& rect) { return {double(rect.nGetWidth()), double(rect.nGetHeight())}; }

/// From a contour's coordinates, by way of a frame that is `scale` times as large and of which `from` is a part.
SMapping MappingOnto(const CGxRect& to, const CGxRect& from, CGx2Vector scale) {
    const CGx2Vector zoom = SizeOf(to) / SizeOf(from);
    return {zoom * scale, OriginOf(to) - OriginOf(from) * zoom};
}

void Vertex(CGx2Vector place) { glVertex2d(place.x, place.y); }

void DrawLine(CGx2Vector from, CGx2Vector to) {
    glBegin(GL_LINES);
    Vertex(from);
    Vertex(to);
    glEnd();
}

void DrawMark(CGx2Vector centre, double half) {
    glRectd(centre.x - half, centre.y - half, centre.x + half, centre.y + half);
}

void DrawOutline(const std::vector<CContour::SVertexPair>& outline, const SMapping& toScreen, SColor color) {
    for (size_t i = 0; i < outline.size(); ++i) {
        const CContour::SVertexPair &a = outline[i], &b = outline[(i + 1) % outline.size()];
        color.Use();
        DrawLine(toScreen(a.inner), toScreen(b.inner));
        color.Use(0.5f);
        if (a.bHasBand || b.bHasBand) DrawLine(toScreen(a.outer), toScreen(b.outer));
    }
}

void DrawTangents(const CPointPair::SSide& side, const SMapping& toScreen) {
    for (const CGx2Vector tangent : {side.previous, side.next}) {
        DrawLine(toScreen(side.position), toScreen(side.position + tangent));
        DrawMark(toScreen(side.position + tangent), kSmallMark);
    }
}

void DrawPoint(const CPointPair& point, const SMapping& toScreen) {
    DrawMark(toScreen(point.inner.position), point.bSelected ? kSelectedMark : kPointMark);
    if (point.bSpline) DrawTangents(point.inner, toScreen);
    if (point.bSpline && point.bDetached) DrawTangents(point.outer, toScreen);
    if (point.bDetached || point.bOuterSelected)
        DrawMark(toScreen(point.outer.position), point.bOuterSelected ? kSelectedMark : kSmallMark);
}

/// It fades towards the outside.
float fAdjustHandleAlpha(CGx2Vector place) { return float((1.75 - place.y) * 0.5 + 0.05); }

} // namespace

void CGxTransformationWidget::Draw(CGx2Vector pixelScale, CGx2Vector pixelOffset, bool highlight) const {
    const SGxWidgetShapes& shapes = GxGetWidgetShapes();
    const SSettings& settings = GetSettings();
    const SColor color = highlight ? kHighlightedWidget : kPlainWidget;
    const auto isShown = [this](SGxWidgetShapes::ENeeds needs) {
        return SGxWidgetShapes::bIsShown(needs, mOptions.hasShiftHandles, mOptions.hasAdjustHandle);
    };
    const auto drawBothWays = [&](GLenum type, const auto& corners, SColor tint, auto alphaAt) {
        glBegin(type);
        for (const bool isMirrored : {false, true})
            for (const CGx2Vector corner : corners) {
                const CGx2Vector down = isMirrored ? CGx2Vector{corner.y, -corner.x} : CGx2Vector{corner.x, -corner.y};
                tint.Use(alphaAt(corner) * settings.fOpacity);
                Vertex(mState.centre * pixelScale + pixelOffset + FromWidgetAxes(down) * settings.fScale);
            }
        glEnd();
    };

    const SOverlayState state;
    for (const SGxWidgetShapes::SHandle& handle : shapes.handles)
        if (isShown(handle.needs) && handle.alpha > 0)
            for (const auto& triangle : handle.triangles)
                drawBothWays(GL_TRIANGLES, triangle, color, [&](CGx2Vector) { return handle.alpha; });
    if (mOptions.hasAdjustHandle)
        for (const auto& quad : shapes.adjustFill) drawBothWays(GL_QUADS, quad, color, fAdjustHandleAlpha);
    for (const SGxWidgetShapes::SLine& line : shapes.outline)
        if (isShown(line.needs))
            drawBothWays(GL_LINES, std::array{line.from, line.to}, kWidgetOutline, [](CGx2Vector) { return 1.0f; });
}

namespace Tinctora {

void CContour::DrawOverlay(const CGxRect& screen, const CGxRect& image, CGx2Vector scale, bool isActive,
                           bool onlyKeyed) {
    if (Points().empty()) return;
    const SMapping toScreen = MappingOnto(screen, image, scale);
    const SOverlayState state;
    DrawOutline(GetOutline(), toScreen, isActive ? kActiveContour : kInactiveContour);
    if (!isActive) return;

    bool highlight = false;
    for (const CPointPair& point : Points()) {
        const bool isEditable = !onlyKeyed || point.bKeyAtTime;
        (isEditable ? kActiveContour : kPointWithoutKey).Use();
        DrawPoint(point, toScreen);
        highlight |= isEditable && point.bTakesPart(GetEditSet().bHasSelection);
    }
    if (Points().size() > 1) mWidget.Draw(toScreen.scale, toScreen.offset, highlight);
}

void CContour::DrawMaskGL(const CGxRect& destination, const CGxRect& source, CGx2Vector scale,
                          const std::array<CGxRect, 2>& textures, float depth, bool invert) {
    Tessellate();
    if (mOutline.size() < 3) return;
    const SGxGLEntryPoints& gl = GxLoadGLEntryPoints();
    const SMapping toScreen = MappingOnto(destination, source, scale);
    const SMapping toUnit0 = MappingOnto(textures[0], source, scale), toUnit1 = MappingOnto(textures[1], source, scale);
    const bool isInsideOn = mPositive != invert;
    const auto vertex = [&](CGx2Vector place, bool isOn, double exponent, double weight) {
        glColor4f(float(exponent), float(weight), !isOn, isOn);
        glTexCoord2d(toUnit0(place).x, toUnit0(place).y);
        gl.glMultiTexCoord2dARB(GL_TEXTURE1, toUnit1(place).x, toUnit1(place).y);
        glVertex3d(toScreen(place).x, toScreen(place).y, isOn ? depth : 0);
    };
    const auto bandVertex = [&](const SVertexPair& sample, bool isInner) {
        vertex(isInner ? sample.inner : sample.outer, isInner == isInsideOn, sample.fExponent,
               isInsideOn ? sample.fWeight : 1 - sample.fWeight);
    };

    gl.glFogCoordfEXT(depth);
    glBegin(GL_QUADS);
    for (size_t i = 0; i < mOutline.size(); ++i) {
        const SVertexPair &a = mOutline[i], &b = mOutline[(i + 1) % mOutline.size()];
        if (!a.bHasBand && !b.bHasBand) continue;
        bandVertex(a, true);
        bandVertex(b, true);
        bandVertex(b, false);
        bandVertex(a, false);
    }
    glEnd();
    for (const SPrimitive& primitive : mPrimitives) {
        glBegin(primitive.nType);
        for (const CGx2Vector place : primitive.vertices) vertex(place, isInsideOn, 0, 0);
        glEnd();
    }
}

void CGxShadingMask::DrawOverlay(const CGxRect& screen, const CGxRect& image, const GxPoint& frameSize,
                                 bool onlyKeyed) {
    const CGx2Vector scale = PrepareForFrame(frameSize);
    for (CContour* contour : *mData)
        contour->DrawOverlay(screen, image, scale, contour == mData->poActiveContour, onlyKeyed);
}

void CGxShadingMask::DrawMaskGL(const CGxRect& destination, const CGxRect& source, const GxPoint& frameSize,
                                const std::array<CGxRect, 2>& textures, float depth, bool invert) {
    const CGx2Vector scale = PrepareForFrame(frameSize);
    for (CContour* contour : *mData) contour->DrawMaskGL(destination, source, scale, textures, depth, invert);
}

} // namespace Tinctora
