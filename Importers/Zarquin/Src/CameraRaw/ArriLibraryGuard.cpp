#include "ArriImageSdk/Platform.h"
#include "ArriMxf/ArriMxf.h"
#include "zelcore/Trace.h"

namespace {

/// After a failure the importer still starts: only developing ARRIRAW frames fails.
void InitializeArriImageSdk() {
    const ArriImageSdk::Result result = ArriImageSdk::initialize({}, {}, "");
    if (result) return;
    ArriImageSdk::uninitialize();
    ZEL_TRACE("Zarquin", 5, "Error initializing ArriImageSdk: " << result.msg());
}

/// Keeps the camera maker's two libraries ready for as long as the plug-in is loaded.
const struct ArriLibraryGuard {
    ArriLibraryGuard() {
        constexpr arrimxf_config_t kConfiguration{{33'554'432, 16'384, 2'097'152, 0, 2, 10'000}};
        arrimxf_init(&kConfiguration);
        InitializeArriImageSdk();
    }
    ~ArriLibraryGuard() {
        arrimxf_release();
        ArriImageSdk::uninitialize();
    }
} gArriLibraryGuard;

} // namespace
