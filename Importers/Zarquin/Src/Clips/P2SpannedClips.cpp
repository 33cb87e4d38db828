#include "Clips/P2SpannedClips.h"

#include "Codecs/EssenceFileContext.h"
#include "FileModel/OperationalPatterns.h"
#include "mxf/StructuralMetadata.h"

namespace Zarquin {

bool IsP2File(const MSDK::Pro::Metadata::Structural::Preface& preface) {
    constexpr char16_t kGangedPackages[] = u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.09.00";
    const auto* writer = preface.identification(0);
    if (!writer) return false;
    if (ValueOr(writer->productName(), std::u16string()) == u"P2") return true;
    if (ValueOr(writer->companyName(), std::u16string()) != u"Quivra Systems Incorporated") return false;
    const auto* label = preface.operationalPattern();
    const std::u16string pattern = label ? label->toString() : std::u16string();
    return GetOperationalPatternKind(pattern) == kOpAtom || pattern == kGangedPackages;
}

} // namespace Zarquin
