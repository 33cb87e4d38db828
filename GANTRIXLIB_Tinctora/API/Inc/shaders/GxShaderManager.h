#pragma once

#include "foundation/GxIndex.h"
#include "foundation/GxMutex.h"
#include "foundation/GxString.h"

#include <cstdint>

namespace zelcore::filesupport {
class Dir;
}

/** A file of the shader library, whose text is read, and deciphered if need be, when it is first asked for.
 *
 *  The text ends at its first zero byte. It is empty when the file is missing or damaged, and then the next call tries
 *  again. Any thread may ask for it; it holds until it is flushed. */
class CGxShaderLibraryFile {
public:
    void FlushText();

    const CGxString sName; ///< without folder and extension
    const CGxString sPath;

protected:
    explicit CGxShaderLibraryFile(const CGxString& path);

    CGxString mText;
    CGxMutex mLock;
};

/** A program for the GPU: an ".afp" file. */
class CGxShader : public CGxShaderLibraryFile {
public:
    explicit CGxShader(const CGxString& path) : CGxShaderLibraryFile(path) {}
    const CGxString& psGetText();
};

/** What `CGxSimpleTemplateParser` reads: a ".gxtp" file. */
class CGxShaderTemplate : public CGxShaderLibraryFile {
public:
    CGxShaderTemplate(const CGxString& path, bool legacy, bool base);
    const CGxString& psGetText();

    const CGxString sFolderName; ///< the last component of its folder
    const bool bLegacy;          ///< it lies in "Legacy" or "Velmont Color"
    const bool bBase;            ///< it lies in "Base"
};

/** The catalogue of the templates and programs that lie directly in the sub-folders of a library folder.
 *
 *  Names ignore case, and of two files of one name that in the later sub-folder counts. An ".nfp" file announces a
 *  program that need not exist. Any thread may call every operation but `DeleteAll`; what a look-up gives holds until
 *  the next scan. */
class CGxShaderManager {
public:
    /// The catalogue of the process. Only the first call's folder counts; an empty one means the engine folder.
    static CGxShaderManager* poGetInstance(const CGxString& folder = CGxString());

    explicit CGxShaderManager(const CGxString& folder);
    /// Takes no lock.
    virtual void DeleteAll();
    virtual ~CGxShaderManager();

    void Rescan();
    /// Catalogues another folder, with extensions in lower case only. `Rescan` goes back to the library folder.
    void ScanFolder(const zelcore::filesupport::Dir& root);

    /// Null when there is none.
    CGxShaderTemplate* poFindTemplate(const CGxString& name);
    CGxShader* poFindShader(const CGxString& name);
    /// Has every text read again on its next use. Nobody may be using one.
    void FlushTexts();

    /// A file that cannot be opened leaves `text` as it was.
    static void LoadProgramFile(const CGxString& path, CGxString& text);
    /// Makes a program's text of the `size` bytes at `data`, which may be `text`'s own buffer.
    static void DecodeProgramText(CGxString& text, uint32_t size, const void* data);

private:
    void Add(std::string_view extension, const CGxString& path, const CGxString& folderName);

    CGxMutex mLock;
    CGxDeletingIndex<CGxShader, 0> mShaders;
    CGxDeletingIndex<CGxShaderTemplate, 0> mTemplates;
    const CGxString mFolder;
};
