#pragma once

#include "foundation/GxIndex.h"
#include "services/GxValue.h"
#include "services/GxXMLObject.h"

#include <optional>

/// The XML in which a `CGxStorageXMLFile` is kept. The writer leaves out whatever the reader would refuse.
namespace GxSettingsText {

constexpr char kDeclaration[] = "<?xml version=\"1.0\" ?>\n\n";
/// The root element counts as one.
constexpr unsigned kMostLevels = 256;
/// Each key repeats the names of its groups: without a limit, a small file could fill the memory.
constexpr unsigned kLongestKey = 4096;

constexpr bool bStartsName(char c) { return bGxIsLetter(c) || c == '_'; }
constexpr bool bContinuesName(char c) { return bStartsName(c) || bGxIsDigit(c) || c == '-'; }

struct SReleaser {
    void operator()(IGxXMLObject* object) const { object->Release(); }
};

struct SObject {
    CGxString key;
    std::unique_ptr<IGxXMLObject, SReleaser> object; ///< null where the factory made none
};

struct SContent {
    CGxDeletingIndex<CGxValue, 0> values;
    std::vector<SObject> objects; ///< in the order of the text
};

/// What lies under the root element of that name. Nothing when the syntax is broken anywhere, and when the text holds
/// something else: whoever saves would destroy it.
std::optional<SContent> Read(const CGxString& text, const CGxString& rootName,
                             const CGxIndex<IGxXMLObjectFactory, 0>& factories);

struct SStyle {
    bool sorted;
    bool withEmptyValues;
};

CGxString sWrite(const CGxString& rootName, const CGxIndex<CGxValue, 0>& values,
                 const CGxIndex<IGxXMLObject, 0>& objects, SStyle style);

} // namespace GxSettingsText
