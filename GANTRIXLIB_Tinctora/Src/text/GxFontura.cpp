#include "text/GxFontState.h"

#include "Kestrel/Initializer.h"
#include "component_layer/Callback.h"
#include "component_layer/KUBDataStore.h"

#include <cstdlib>
#include <new>

using namespace KUB_T_MT;

namespace {

struct FreeBytes {
    void operator()(void* bytes) const { std::free(bytes); }
};
using FontBytes = std::unique_ptr<void, FreeBytes>;

/// The bytes of a font file, for as long as the font engine holds the store.
class MemDataStore : public KUBDataStoreImpl {
public:
    MemDataStore(FontBytes data, size_t size) : pData(std::move(data)), nSize(pData ? size : 0) {}

    SharedDataBlock GetBlock(U64 position) override {
        SharedDataBlock block{reinterpret_cast<Word>(this), [](Word, Flag) {}};
        if (position < nSize) {
            block.data = static_cast<const Byte*>(pData.get()) + position;
            block.size = nSize - position;
        }
        return block;
    }

private:
    const FontBytes pData;
    const size_t nSize;
};

void KestrelAtExit() noexcept {
    GuardNotification(TerminateKUBClientLayer);
    zelkestrelinitializer::TerminateKestrelComponents(false);
}

} // namespace

CGxFontura::CGxFontura() {
    InitKUBClientLayer(zelkestrelinitializer::InitKestrelComponents(nullptr, zelkestrelinitializer::kTextSubsystems));
    std::atexit(KestrelAtExit);
}

CGxFontura& CGxFontura::oGetInstance() {
    static CGxFontura instance;
    return instance;
}

CGxFont* CGxFontura::poFromBuffer(void* data, size_t size) {
    FontBytes bytes(data);
    if (!IsClientLayerReady()) return nullptr;

    const CKUBDataStore store(std::make_unique<MemDataStore>(std::move(bytes), size));
    const FNFontSet fontSet(Call(FNFontSetInterface::NewProc, kOut, 1), kCounted);
    const FNFontDict font(FNFontDict::NewFont(store.GetHandle(), fontSet, nullptr, 0, 0, {}), kCounted);
    if (!font) {
        GX_FONT_FAILED("CGxFontura::poFromBuffer", "false", "Font not found");
        return nullptr;
    }
    CGxFont* const fontPtr = new (std::nothrow) CGxFont(font);
    if (!fontPtr) GX_FONT_FAILED("CGxFontura::poFromBuffer", "fontPtr != NULL", "Memory allocation failed");
    return fontPtr;
}
