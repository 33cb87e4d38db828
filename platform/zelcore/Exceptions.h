#pragma once

#include <stdexcept>
#include <string_view>

namespace zelcore::config {

/// An interface was used that its object does not have.
class exNullPointer : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

[[noreturn]] void DoThrowNullPtrException(std::string_view typeName);

} // namespace zelcore::config
