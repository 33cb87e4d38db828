#pragma once

#include <functional>

namespace test_support {

/// Runs the rest of a case in a new process, where nothing is started. The case does nothing before it.
void InProcessOfItsOwn(const std::function<void()>& body);

} // namespace test_support
