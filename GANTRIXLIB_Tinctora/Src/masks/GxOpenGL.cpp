/*
 * Helpers for the current OpenGL context: extension lookup, error clearing, a known starting
 * state, format mapping and access to entry points.
 */
#include "masks/GxOpenGL.h"

#include <EGL/egl.h>

#include <algorithm>
#include <mutex>
#include <set>
#include <string>
#include <utility>

bool bGxHasGLExtension(std::string_view name) {
    struct SExtensions {
        std::mutex mutex;
        std::set<std::string, std::less<>> names;
    };
    // Deliberately not destroyed, so it can still be used while other statics are torn down at
    // exit.
    static auto& extensions = *new SExtensions;

    const std::scoped_lock lock(extensions.mutex);
    // Filled once for the whole process. Without a current context glGetString gives null, the set
    // stays empty and the next call tries again.
    if (extensions.names.empty()) {
        const auto* text = reinterpret_cast<const char*>(glGetString(GL_EXTENSIONS));
        for (std::string_view rest = text ? text : ""; !rest.empty();) {
            const std::string_view word = rest.substr(0, rest.find(' '));
            if (!word.empty()) extensions.names.emplace(word);
            rest.remove_prefix(std::min(word.size() + 1, rest.size()));
        }
    }
    return extensions.names.contains(name);
}

void GxClearGLErrors() {
    // There is one note for each kind of error, but a lost context reports itself for ever.
    constexpr int kMostErrors = 64;
    for (int i = 0; i < kMostErrors && glGetError() != GL_NO_ERROR; ++i) {
    }
}

void GxSetDefaultGLState() {
    glClearColor(0, 0, 0, 0);
    glClearDepth(0);
    glDepthRange(0.5, 1);
    glFogi(GL_FOG_COORDINATE_SOURCE, GL_FOG_COORDINATE);
    glPixelZoom(1, 1);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
    glPixelStorei(GL_PACK_ALIGNMENT, 4);
    glMatrixMode(GL_MODELVIEW);
    glLoadIdentity();
    // Leaves the projection matrix selected for the caller, with its contents untouched.
    glMatrixMode(GL_PROJECTION);
    // Expects colours already multiplied by their alpha.
    glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
}

uint32_t nGxGetAlphaFormat(uint32_t format) {
    constexpr std::pair<uint32_t, uint32_t> kWithAlpha[] = {
        {GL_RGB, GL_RGBA}, {GL_RGB8, GL_RGBA8}, {GL_RGB32F, GL_RGBA32F}, {GL_RGB16F, GL_RGBA16F}};
    for (const auto& [without, with] : kWithAlpha)
        if (format == without) return with;
    // Formats that have alpha, or aren't listed, come back unchanged.
    return format;
}

SGxGLEntryPoints::Address SGxGLEntryPoints::pFetch(const char* name, const char* extension) {
    // The extension must be checked first, because eglGetProcAddress may return an address even
    // for a function the context doesn't support.
    return extension && !bGxHasGLExtension(extension) ? nullptr : eglGetProcAddress(name);
}

const SGxGLEntryPoints& GxLoadGLEntryPoints() {
    static const SGxGLEntryPoints entryPoints;
    return entryPoints;
}
