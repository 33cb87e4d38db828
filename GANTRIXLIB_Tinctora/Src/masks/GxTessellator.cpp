/*
 * Splits a polygon into triangle primitives with the GLU tessellator, loaded at run time so that
 * the program also starts without it. GxTessellate passes the polygon in as one contour, and the
 * callbacks gather primitives and added vertices in an SCollector on its stack. Without the
 * library, or with coordinates out of range, the result is empty; running out of memory in a
 * callback throws once the library has returned.
 */
#include "masks/GxTessellator.h"

#include <GL/glu.h>
#include <dlfcn.h>

#include <algorithm>
#include <deque>
#include <new>

namespace Tinctora {
namespace {

struct SGLU {
    void* library = dlopen("libGLU.so.1", RTLD_NOW | RTLD_LOCAL);
    // Members are initialised in order of declaration, so this and `library` must stand before the
    // entries, whose pFetch calls use both.
    bool isComplete = true;

    void* pFetch(const char* name) {
        void* address = library ? dlsym(library, name) : nullptr;
        isComplete &= address != nullptr;
        return address;
    }
#define GX_GLU_ENTRY(name) decltype(&::name) name = reinterpret_cast<decltype(&::name)>(pFetch(#name))
    GX_GLU_ENTRY(gluNewTess);
    GX_GLU_ENTRY(gluDeleteTess);
    GX_GLU_ENTRY(gluTessProperty);
    GX_GLU_ENTRY(gluTessCallback);
    GX_GLU_ENTRY(gluTessBeginPolygon);
    GX_GLU_ENTRY(gluTessBeginContour);
    GX_GLU_ENTRY(gluTessVertex);
    GX_GLU_ENTRY(gluTessEndContour);
    GX_GLU_ENTRY(gluTessEndPolygon);
#undef GX_GLU_ENTRY
};

/// What the callbacks fill.
struct SCollector {
    SGxTessellation result;
    // A deque moves no elements when it grows at the end; a vector would leave the library with
    // dangling pointers.
    std::deque<CGx2Vector> combined; ///< the library keeps their addresses
    bool isOutOfMemory = false;

    /// No exception may pass through the library.
    template <class Work>
    void Guard(Work work) {
        try {
            // After one failure the later callbacks do nothing, so OnVertex can't append to a
            // primitive that OnBegin failed to add.
            if (!isOutOfMemory) work();
        } catch (const std::bad_alloc&) {
            isOutOfMemory = true;
        }
    }
};

void OnBegin(GLenum type, SCollector* collector) {
    collector->Guard([&] { collector->result.primitives.push_back({type, {}}); });
}

void OnVertex(const CGx2Vector* vertex, SCollector* collector) {
    collector->Guard([&] { collector->result.primitives.back().vertices.push_back(*vertex); });
}

void OnCombine(const GLdouble* place, void**, const GLfloat*, void** vertex, SCollector* collector) {
    // Called where edges cross or vertices coincide. The new vertex is handed back to the library,
    // which later passes it to OnVertex like those of the polygon.
    collector->Guard([&] { *vertex = &collector->combined.emplace_back(CGx2Vector{place[0], place[1]}); });
}

bool bIsInRange(CGx2Vector vertex) {
    // False for NaN as well, since comparisons with it fail.
    return std::abs(vertex.x) < GLU_TESS_MAX_COORD && std::abs(vertex.y) < GLU_TESS_MAX_COORD;
}

} // namespace

SGxTessellation GxTessellate(std::span<const CGx2Vector> polygon) {
    static const SGLU glu;
    if (!glu.isComplete || !std::all_of(polygon.begin(), polygon.end(), bIsInRange)) return {};
    const std::unique_ptr<GLUtesselator, decltype(glu.gluDeleteTess)> owner(glu.gluNewTess(), glu.gluDeleteTess);
    GLUtesselator* const tessellator = owner.get();
    if (!tessellator) return {};

    glu.gluTessProperty(tessellator, GLU_TESS_WINDING_RULE, GLU_TESS_WINDING_NONZERO);
    // No edge flag callback is set, so the library may emit fans and strips besides separate
    // triangles; users of the result must heed the type.
    glu.gluTessCallback(tessellator, GLU_TESS_BEGIN_DATA, reinterpret_cast<_GLUfuncptr>(OnBegin));
    glu.gluTessCallback(tessellator, GLU_TESS_VERTEX_DATA, reinterpret_cast<_GLUfuncptr>(OnVertex));
    glu.gluTessCallback(tessellator, GLU_TESS_COMBINE_DATA, reinterpret_cast<_GLUfuncptr>(OnCombine));

    SCollector collector;
    glu.gluTessBeginPolygon(tessellator, &collector);
    glu.gluTessBeginContour(tessellator);
    for (const CGx2Vector& vertex : polygon) {
        GLdouble place[] = {vertex.x, vertex.y, 0};
        // The last argument is what OnVertex gets back, so it points into the caller's polygon,
        // which has to stay in place until gluTessEndPolygon.
        glu.gluTessVertex(tessellator, place, const_cast<CGx2Vector*>(&vertex));
    }
    glu.gluTessEndContour(tessellator);
    glu.gluTessEndPolygon(tessellator);

    if (collector.isOutOfMemory) throw std::bad_alloc();
    collector.result.nCombinedVertices = uint32_t(collector.combined.size());
    // A member isn't moved by a plain return, so without std::move the vectors would be copied.
    return std::move(collector.result);
}

} // namespace Tinctora
