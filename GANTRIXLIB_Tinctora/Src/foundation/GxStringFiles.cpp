#include "foundation/GxString.h"

#include "HSX/File.h"
#include "HSX/WholeFile.h"
#include "services/GxPaths.h"

namespace {

std::u16string PlatformPath(const CGxString& path) { return HSX::FromSystemPath(GxGetDiskPath(path)); }

} // namespace

bool CGxString::bReadFile(CGxString path, bool bBinary) {
    std::vector<uint8_t> bytes;
    if (HSX::ReadWholeFile(PlatformPath(path), kAll - 1, bytes) < 0) return false;
    Set(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    if (!bBinary) ConvertLineEndings(kCollapseDoubleCR);
    return true;
}

bool CGxString::bWriteFile(CGxString path, bool bBinary) const {
    if (bBinary) return HSX::WriteWholeFile(PlatformPath(path), pcGetText(), mLength) >= 0;
    CGxString text(*this);
    text.bReplace("\n", "\r\n");
    return text.bWriteFile(std::move(path), true);
}
