#pragma once

#include "mxf/Forward.h"

#include <memory>

namespace MXFUtils {

enum DictionaryVariant { kDefaultDictionary = 0, kAS11Dictionary = 1 };

/** The definitions of metadata sets and properties, read once from the files beside the host's libraries.
 *  Throws what the loading throws, and tries again at the next call. Any thread may call. */
std::shared_ptr<const MSDK::Pro::MetaMetadata::Dictionary> GetDictionary(int variant = kDefaultDictionary);
/// Readers keep the dictionary that they have.
void ReleaseDictionaries();

} // namespace MXFUtils
