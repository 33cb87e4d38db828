/*
 * Throws exNullPointer with a message that ends in the given type name.
 */
#include "zelcore/Exceptions.h"

#include <string>

namespace zelcore::config {

void DoThrowNullPtrException(std::string_view typeName) {
    throw exNullPointer("null pointer: " + std::string(typeName));
}

} // namespace zelcore::config
