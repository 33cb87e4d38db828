#include "shaders/GxShaderManager.h"

#include "services/GxFile.h"
#include "services/GxFileFind.h"
#include "services/GxGlobalSettings.h"
#include "services/GxPaths.h"
#include "shaders/GxReplaceInIndex.h"
#include "shaders/GxShaderCipher.h"
#include "zelcore/FileSupport.h"

namespace filesupport = zelcore::filesupport;

namespace {

constexpr char kTemplateExtension[] = ".gxtp", kProgramExtension[] = ".afp", kProgramNameExtension[] = ".nfp";
/// What an enciphered file begins with.
constexpr std::string_view kTemplateTag = "GXTP", kProgramTag = "GXFP";
constexpr uint64_t kMaxFileSize = INT32_MAX;

CGxString sDecode(std::string_view bytes, std::string_view tag) {
    if (bytes.size() <= tag.size() || !bytes.starts_with(tag)) return CGxString(bytes);
    return GxDecipherShaderText(bytes.substr(tag.size())).value_or(CGxString());
}

/// Empty unless all of the bytes came.
template <class Read>
std::string ReadWhole(uint64_t size, Read read) {
    if (size > kMaxFileSize) return {};
    std::string bytes(size, '\0');
    return read(bytes.data()) == size ? std::move(bytes) : std::string();
}

CGxString sGetBareName(const CGxString& path) {
    CGxString name;
    GxSplitPath(path, nullptr, nullptr, &name, nullptr);
    return name;
}

} // namespace

CGxShaderLibraryFile::CGxShaderLibraryFile(const CGxString& path) : sName(sGetBareName(path)), sPath(path) {}

void CGxShaderLibraryFile::FlushText() {
    const CGxScopedLock lock(mLock);
    mText.Clear();
}

const CGxString& CGxShader::psGetText() {
    const CGxScopedLock lock(mLock);
    if (mText.bIsEmpty()) CGxShaderManager::LoadProgramFile(sPath, mText);
    // Another thread's next try would write the text while this caller reads it.
    return mText.bIsEmpty() ? CGxString::sEmpty() : mText;
}

CGxShaderTemplate::CGxShaderTemplate(const CGxString& path, bool legacy, bool base)
    : CGxShaderLibraryFile(path),
      sFolderName(sGxGetLastPathComponent(sGxGetFolderPart(path))),
      bLegacy(legacy),
      bBase(base) {}

const CGxString& CGxShaderTemplate::psGetText() {
    const CGxScopedLock lock(mLock);
    if (!mText.bIsEmpty()) return mText;
    if (const auto stream = filesupport::File(GxGetDiskPath(sPath)).OpenForReading()) {
        const uint64_t size = stream->Size();
        mText = sDecode(ReadWhole(size, [&](char* data) { return stream->ReadBlock(data, size); }), kTemplateTag);
    }
    return mText.bIsEmpty() ? CGxString::sEmpty() : mText;
}

CGxShaderManager* CGxShaderManager::poGetInstance(const CGxString& folder) {
    static auto* const manager = new CGxShaderManager(
        folder.bIsEmpty() ? Tinctora::CGxGlobalSettings::poGetInstance()->sGetEngineFolder() : folder);
    return manager;
}

CGxShaderManager::CGxShaderManager(const CGxString& folder) : mFolder(folder) { Rescan(); }

CGxShaderManager::~CGxShaderManager() = default;

void CGxShaderManager::DeleteAll() {
    mShaders.DeleteAll();
    mTemplates.DeleteAll();
}

void CGxShaderManager::Add(std::string_view extension, const CGxString& path, const CGxString& folderName) {
    const CGxString name = sGetBareName(path);
    if (extension == kTemplateExtension) {
        const bool legacy = bGxEqualNoCase(folderName, "Legacy") || bGxEqualNoCase(folderName, "Velmont Color");
        GxReplaceInIndex(mTemplates, name,
                         std::make_unique<CGxShaderTemplate>(path, legacy, bGxEqualNoCase(folderName, "Base")));
    } else if (extension == kProgramExtension) {
        GxReplaceInIndex(mShaders, name, std::make_unique<CGxShader>(path));
    } else if (extension == kProgramNameExtension && !mShaders.poFind(name)) {
        GxReplaceInIndex(mShaders, name,
                         std::make_unique<CGxShader>(sGxGetFolderPart(path) + name + kProgramExtension));
    }
}

void CGxShaderManager::Rescan() {
    const CGxScopedLock lock(mLock);
    DeleteAll();
    for (CGxFileFind folder(sGxJoinPath(mFolder, "*"), /*bIncludeHidden=*/true); folder.bFindNext();) {
        if (!folder.bIsFolder() || folder.bIsDots()) continue;
        for (const char* const extension : {kTemplateExtension, kProgramExtension, kProgramNameExtension})
            for (CGxFileFind file(sGxJoinPath(folder.sGetPath(), CGxString("*") + extension), true); file.bFindNext();)
                if (!file.bIsFolder()) Add(extension, file.sGetPath(), folder.sGetName());
    }
}

void CGxShaderManager::ScanFolder(const filesupport::Dir& root) {
    const CGxScopedLock lock(mLock);
    DeleteAll();
    for (const filesupport::Dir& folder : root.SubDirs())
        for (const filesupport::File& file : folder.Files())
            Add(file.Extension(), FromSystemPath(file.FullPath()), CGxString(folder.Name()));
}

CGxShaderTemplate* CGxShaderManager::poFindTemplate(const CGxString& name) {
    const CGxScopedLock lock(mLock);
    return mTemplates.poFind(name);
}

CGxShader* CGxShaderManager::poFindShader(const CGxString& name) {
    const CGxScopedLock lock(mLock);
    return mShaders.poFind(name);
}

void CGxShaderManager::FlushTexts() {
    const CGxScopedLock lock(mLock);
    for (const auto& entry : mTemplates) entry.poElement->FlushText();
    for (const auto& entry : mShaders) entry.poElement->FlushText();
}

void CGxShaderManager::LoadProgramFile(const CGxString& path, CGxString& text) {
    CGxFile file;
    if (!file.bOpen(path)) return;
    const uint64_t size = file.nGetSize();
    const std::string bytes = ReadWhole(size, [&](char* data) { return file.nRead(data, size); });
    DecodeProgramText(text, uint32_t(bytes.size()), bytes.data());
}

void CGxShaderManager::DecodeProgramText(CGxString& text, uint32_t size, const void* data) {
    text = sDecode({static_cast<const char*>(data), size}, kProgramTag);
}
