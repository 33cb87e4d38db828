/*
 * Exceptions whose text is looked up in the localizer when they are built, so that what() is fixed
 * from then on, and the input check that throws one of them.
 */
#include "zelcore/Contracts.h"

#include "zelcore/Debug.h"
#include "zelcore/Strings.h"

namespace zelcore::utility {

Error::Error(std::string_view keyAndDefault, int level)
    : std::runtime_error(string::UTF16ToUTF8String(config::Localizer::Get().Lookup(keyAndDefault))), mLevel(level) {}

InputContractViolation::InputContractViolation()
    : Error("$$$/zelcore/utility/Error/Contract/InputContractViolation=An input contract violation has occurred!", 0) {}

InvalidTypeConversion::InvalidTypeConversion()
    : Error("$$$/zelcore/utility/Error/InvalidTypeConversion=Invalid type conversion.", 1) {}

void RequireInput(bool holds, const char* condition, std::source_location where) {
    if (holds) return;
    // Reported before the throw, while the caller's frames are still on the stack for a debugger.
    debug::ReportFailedCondition(where.file_name(), static_cast<int>(where.line()), where.function_name(), condition,
                                 {});
    throw InputContractViolation();
}

} // namespace zelcore::utility
