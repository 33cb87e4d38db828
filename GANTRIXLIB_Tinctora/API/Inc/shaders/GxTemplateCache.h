#pragma once

#include "foundation/GxMutex.h"
#include "shaders/GxSimpleTemplateParser.h"

namespace Tinctora {

/// The processed templates of the process, which all engines share, under their names. A record is never changed,
/// replaced or removed, so only finding and adding need the mutex.
CGxDeletingIndex<CGxSimpleTemplateParser::SCachedTemplate, 0>* ptGxTemplateCache();
CGxMutex* ptGxTemplateCacheMutex();

/** The cache's record of that name. The first call makes it, outside the lock, from `pcBuiltInText` when that is given
 *  and else from the shader manager's template; its passes are `name` unless the text declares some.
 *  Its script may read "__PixelSize", which is 1, and "__AlgorithmVersion", which is the first caller's: a layer sets
 *  both in its copy.
 *  Null when the library has no such template, and for a marker: a name that begins with "__". Any thread may call. */
const CGxSimpleTemplateParser::SCachedTemplate* poGxGetCachedTemplate(const CGxString& name, double algorithmVersion,
                                                                      const char* pcBuiltInText = nullptr);

} // namespace Tinctora
