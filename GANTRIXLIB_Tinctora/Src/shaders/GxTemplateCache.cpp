/*
 * Finds the parsed form of a template by name, parsing it on the first request and keeping it in
 * one index shared by all threads. A miss is parsed outside the lock, so a slow parse holds nobody
 * up, and the index is then searched again before the record is stored. Names that start with two
 * underscores are refused.
 */
#include "shaders/GxTemplateCache.h"

#include "grading/GxShaderParamStorage.h"
#include "services/GxPaths.h"
#include "shaders/GxShaderManager.h"

namespace Tinctora {

using SCachedTemplate = CGxSimpleTemplateParser::SCachedTemplate;

namespace {

std::unique_ptr<SCachedTemplate> poProcess(const CGxString& name, double algorithmVersion, const char* pcBuiltInText) {
    // Built-in text goes before a file: with it no file is looked up, and the record's folder is
    // left unset.
    CGxShaderTemplate* const file = pcBuiltInText ? nullptr : CGxShaderManager::poGetInstance()->poFindTemplate(name);
    if (!file && !pcBuiltInText) return nullptr;

    auto record = std::make_unique<SCachedTemplate>();
    // Set before the parse, because a SHADER tag writes its own pass list over it.
    record->sPasses = name;
    if (file) record->sFolder = sGxGetFolderPart(file->sPath);
    record->oScript.bDeclareVariable("__PixelSize", nullptr, 1);
    record->oScript.bDeclareVariable("__AlgorithmVersion", nullptr, algorithmVersion);
    CGxShaderParamStorage parameters;
    CGxSimpleTemplateParser().ProcessTemplate(file ? file->psGetText() : pcBuiltInText, &parameters, &record->oTextures,
                                              &record->oLookupTables, &record->oScript, &record->sPasses,
                                              &record->fMinPixelSize);
    return record;
}

} // namespace

CGxDeletingIndex<SCachedTemplate, 0>* ptGxTemplateCache() {
    static auto* const cache = new CGxDeletingIndex<SCachedTemplate, 0>;
    return cache;
}

CGxMutex* ptGxTemplateCacheMutex() {
    static auto* const mutex = new CGxMutex;
    return mutex;
}

const SCachedTemplate* poGxGetCachedTemplate(const CGxString& name, double algorithmVersion,
                                             const char* pcBuiltInText) {
    if (name.bStartsWith("__")) return nullptr;
    auto& cache = *ptGxTemplateCache();
    if (const CGxScopedLock lock(*ptGxTemplateCacheMutex()); const SCachedTemplate* const cached = cache.poFind(name))
        return cached;

    auto record = poProcess(name, algorithmVersion, pcBuiltInText);
    const CGxScopedLock lock(*ptGxTemplateCacheMutex());
    // Another thread may have stored the same name during the parse. Its record wins and this one
    // is dropped, so pointers already handed out stay valid.
    if (const SCachedTemplate* const ofAnotherThread = cache.poFind(name)) return ofAnotherThread;
    // The index takes over the record, hence the release below.
    cache.bSet(name, record.get());
    return record.release();
}

} // namespace Tinctora
