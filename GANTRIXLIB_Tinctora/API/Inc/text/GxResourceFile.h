#pragma once

#include "foundation/GxIndex.h"
#include "foundation/GxString.h"

#include <atomic>
#include <cstdint>

class CGxFont;
class CGxSimpleFrameBuffer;

/** A pack of fonts, images and other data under names that ignore case, as scripts/make-resource-pack writes it.
 *
 *  An image or a font is loaded when it is first asked for, and belongs to the pack. What fails to load gives null, and
 *  is tried again the next time. Look-ups take no lock: one thread uses a pack at a time. */
class CGxResourceFile {
public:
    /// Stands in for a font that the pack lacks.
    static constexpr char kDefaultFont[] = "DejaVuSans";

    /// Reads the index. A file that is no pack gives an empty one, and one that is cut off the records before the cut.
    explicit CGxResourceFile(const CGxString& path);
    ~CGxResourceFile();

    /** Makes that pack the one of the process, unless it is already. False when it holds nothing. Call it before the
     *  style manager is first used. What the pack before had loaded stays valid. Any thread may call it. */
    static bool bOpenGlobal(const CGxString& path);
    /// Null until a pack has been opened.
    static CGxResourceFile* poGetInstance() { return s_poInstance; }

    /// Four bytes a pixel. The image "name@2X", if there is one, is its high-density companion.
    CGxSimpleFrameBuffer* poLoadImage(const CGxString& name);
    /// The same, with "_notfound" in the place of one that fails.
    CGxSimpleFrameBuffer* poGetImage(const CGxString& name);
    /// The first font of the process starts the component set.
    CGxFont* poGetFont(const CGxString& name);

    /// Of other data: its first `size` bytes. False unless all of them came.
    bool bReadResource(void* buffer, uint32_t size, const CGxString& name) const;
    /// Of other data; 0 when there is none.
    uint32_t nGetResourceSize(const CGxString& name) const;

private:
    struct SResource;
    using Index = CGxDeletingIndex<SResource, 0>;

    bool bIsEmpty() const;
    bool bHasLoadedAnything() const;

    static inline std::atomic<CGxResourceFile*> s_poInstance = nullptr;

    const CGxString mPath;
    Index mFonts;
    Index mImages;
    Index mOthers;
};
