/*
 * Serves fonts, images and other data by name from one packed file. The constructor reads just the
 * header and the record table and sorts the records into three indexes of offsets and sizes. A
 * payload is read when it is asked for: the file is opened again by mPath and read from the stored
 * offset, so it has to stay in place unchanged. Fonts and images are then kept in their SResource
 * and handed out as borrowed pointers, while other data is copied into the caller's buffer.
 */
#include "text/GxResourceFile.h"

#include "foundation/GxMutex.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "services/GxFile.h"
#include "services/GxValue.h"
#include "text/GxFont.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>

struct CGxResourceFile::SResource {
    uint64_t nOffset = 0;
    uint32_t nSize = 0; ///< 0 unless all of it lies inside the file
    std::unique_ptr<CGxSimpleFrameBuffer> poImage;
    std::unique_ptr<CGxFont> poFont;
};

namespace {

struct SPackHeader {
    char acMagic[4];
    uint32_t nVersion;
    uint32_t nRecords;
};

/// A payload reaches to that of the next record, and the last one to the end of the file.
struct SRecord {
    char acKind[4];
    char acName[32];
    uint32_t nOffset;
};

/// The rows follow from the top down, each padded to four bytes. Blue comes first.
struct SImageHeader {
    uint32_t nWidth;
    uint32_t nHeight;
    uint8_t nBytesPerPixel; ///< anything but 4 means 3
    uint8_t unused[3];
};
static_assert(sizeof(SPackHeader) == 12 && offsetof(SRecord, nOffset) == 36 && sizeof(SRecord) == 40 &&
              offsetof(SImageHeader, nBytesPerPixel) == 8 && sizeof(SImageHeader) == 12);

constexpr uint32_t kVersion = 100;
// Skipped in front of the payload of every record that is neither a font nor an image: a payload
// at 300 with the next one at 350 gets nOffset 304 and nSize 46.
constexpr uint32_t kOtherDataPrefix = 4;
constexpr char kHighDensitySuffix[] = "@2X";

std::string_view Tag(const char (&characters)[4]) { return {characters, sizeof characters}; }

bool bOpenAt(CGxFile& file, const CGxString& path, uint64_t offset) {
    return file.bOpen(path) && offset <= file.nGetSize() && file.nSeek(offset, CGxFile::kFromStart) == offset;
}

bool bRead(CGxFile& file, void* data, uint64_t size) { return file.nRead(data, size) == size; }

/// From the right, so that no pixel is overwritten before it is read.
void AddOpaqueAlpha(uint8_t* row, size_t width) {
    for (size_t x = width; x-- > 0;) {
        // Source and target overlap for the first pixels, which memcpy does not allow: at x = 1,
        // bytes 3 to 5 move to 4 to 6.
        std::memmove(row + 4 * x, row + 3 * x, 3);
        row[4 * x + 3] = UINT8_MAX;
    }
}

std::unique_ptr<CGxSimpleFrameBuffer> poReadImage(CGxFile& file) {
    SImageHeader header;
    if (!bRead(file, &header, sizeof header) || header.nWidth == 0) return nullptr;
    const bool bHasAlpha = header.nBytesPerPixel == 4;
    // Rounds up to a multiple of four: 5 pixels of 3 bytes take 15 bytes, and (15 + 3) / 4 * 4 =
    // 16.
    const uint64_t rowBytes = (uint64_t{header.nWidth} * (bHasAlpha ? 4 : 3) + 3) / 4 * 4;
    // Dividing the bytes that are left avoids multiplying height by rowBytes, and a picture larger
    // than the file is refused before memory is taken for it.
    if (header.nHeight == 0 || header.nHeight > (file.nGetSize() - file.nGetPosition()) / rowBytes) return nullptr;

    auto image = CGxSimpleFrameBuffer::poCreate(header.nWidth, header.nHeight, 4, /*bottomUp=*/true);
    if (!image) return nullptr;
    for (uint32_t y = 0; y < header.nHeight; ++y) {
        uint8_t* const row = image->ppGetWritableRows()[y];
        // The padding never outgrows a row of four-byte pixels: for 5 pixels 16 bytes go into 20,
        // for one pixel 4 into 4.
        if (!bRead(file, row, rowBytes)) return nullptr;
        if (!bHasAlpha) AddOpaqueAlpha(row, header.nWidth);
    }
    image->SetChannelOrder(GxFormat::kOrderBGR);
    image->ConvertToRGBOrder();
    image->oProperties.AddValue(std::make_unique<CGxValue>("Internal.FromResources", true));
    return image;
}

} // namespace

CGxResourceFile::CGxResourceFile(const CGxString& path) : mPath(path) {
    CGxFile file;
    SPackHeader header;
    if (!file.bOpen(mPath) || !bRead(file, &header, sizeof header) || Tag(header.acMagic) != "GXRF" ||
        header.nVersion != kVersion)
        return;

    SResource* pending = nullptr;
    // A record's size is known only once the next offset is. Payloads at 100 and 250 in a file of
    // 400 bytes get 150 bytes each. An end before the start or past the file leaves nSize at 0.
    const auto endPendingAt = [&](uint64_t end) {
        if (pending && end >= pending->nOffset && end <= file.nGetSize())
            pending->nSize = uint32_t(std::min<uint64_t>(end - pending->nOffset, UINT32_MAX));
        pending = nullptr;
    };
    for (uint32_t i = 0; i < header.nRecords; ++i) {
        SRecord record;
        if (!bRead(file, &record, sizeof record)) return;
        // Comes before the duplicate check, because a record skipped for its name still marks
        // where the payload before it ends.
        endPendingAt(record.nOffset);

        const std::string_view kind = Tag(record.acKind);
        const CGxString name(record.acName, sizeof record.acName);
        Index& index = kind == "FONT" ? mFonts : kind == "JPEG" || kind == "SBMP" ? mImages : mOthers;
        if (index.poFind(name)) continue;
        auto resource = std::make_unique<SResource>();
        resource->nOffset = uint64_t{record.nOffset} + (&index == &mOthers ? kOtherDataPrefix : 0);
        index.bSet(name, resource.get());
        pending = resource.release();
    }
    endPendingAt(file.nGetSize());
}

CGxResourceFile::~CGxResourceFile() = default;

bool CGxResourceFile::bIsEmpty() const { return mFonts.bIsEmpty() && mImages.bIsEmpty() && mOthers.bIsEmpty(); }

bool CGxResourceFile::bHasLoadedAnything() const {
    const auto bIsLoaded = [](const Index::SEntry& entry) {
        return entry.poElement->poImage || entry.poElement->poFont;
    };
    return std::any_of(mFonts.begin(), mFonts.end(), bIsLoaded) ||
           std::any_of(mImages.begin(), mImages.end(), bIsLoaded);
}

bool CGxResourceFile::bOpenGlobal(const CGxString& path) {
    static CGxMutex s_oLock;
    // Never destroyed: the style manager and the renderers keep fonts and images for as long as they live.
    static auto& packs = *new std::vector<std::unique_ptr<CGxResourceFile>>;

    const CGxScopedLock lock(s_oLock);
    const CGxResourceFile* const open = s_poInstance;
    if (open && !open->bIsEmpty() && open->mPath.nCompare(path, CGxString::kComparePaths) == 0) return true;

    packs.push_back(std::make_unique<CGxResourceFile>(path));
    s_poInstance = packs.back().get();
    // The former pack sits just before the new one. It goes only if no font or image was loaded
    // from it, since pointers to those may still be in use.
    if (open && !open->bHasLoadedAnything()) packs.erase(packs.end() - 2);
    return !packs.back()->bIsEmpty();
}

CGxSimpleFrameBuffer* CGxResourceFile::poLoadImage(const CGxString& name) {
    SResource* const resource = mImages.poFind(name);
    if (!resource) return nullptr;
    if (CGxFile file; !resource->poImage && bOpenAt(file, mPath, resource->nOffset)) {
        auto image = poReadImage(file);
        if (!image) return nullptr;
        image->bDoubleResolution = name.bEndsWith(kHighDensitySuffix, /*bCaseSensitive=*/false);
        // The recursion ends after one step: "logo" asks for "logo@2X", whose suffix makes it a
        // double-resolution image. Without such a record the companion is null.
        if (!image->bDoubleResolution) image->poHighDensityCompanion = poLoadImage(name + kHighDensitySuffix);
        resource->poImage = std::move(image);
    }
    return resource->poImage.get();
}

CGxSimpleFrameBuffer* CGxResourceFile::poGetImage(const CGxString& name) {
    CGxSimpleFrameBuffer* const image = poLoadImage(name);
    return image ? image : poLoadImage("_notfound");
}

CGxFont* CGxResourceFile::poGetFont(const CGxString& name) {
    // Any thread's first grading makes the style manager, which takes fonts while the host may do so too.
    static std::mutex mutex;
    const std::scoped_lock lock(mutex);
    SResource* resource = mFonts.poFind(name);
    // The default font stands in for a name that is not in the index, but not for a record that
    // has no size or cannot be read.
    if (!resource) resource = mFonts.poFind(kDefaultFont);
    if (!resource || resource->nSize == 0) return nullptr;
    if (CGxFile file; !resource->poFont && bOpenAt(file, mPath, resource->nOffset)) {
        // Until release hands the buffer to poFromBuffer, the unique_ptr frees it, as when the
        // read comes up short.
        std::unique_ptr<void, decltype(&std::free)> bytes(std::malloc(resource->nSize), std::free);
        if (!bytes || !bRead(file, bytes.get(), resource->nSize)) return nullptr;
        resource->poFont.reset(CGxFontura::oGetInstance().poFromBuffer(bytes.release(), resource->nSize));
    }
    return resource->poFont.get();
}

// A size below nSize reads just the beginning. After a short read the result is false, though part
// of the buffer may have been written.
bool CGxResourceFile::bReadResource(void* buffer, uint32_t size, const CGxString& name) const {
    const SResource* const resource = mOthers.poFind(name);
    CGxFile file;
    return resource && size <= resource->nSize && bOpenAt(file, mPath, resource->nOffset) && bRead(file, buffer, size);
}

uint32_t CGxResourceFile::nGetResourceSize(const CGxString& name) const {
    const SResource* const resource = mOthers.poFind(name);
    return resource ? resource->nSize : 0;
}
