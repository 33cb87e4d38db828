/*
 * Builds a German locale in a temporary folder, points the environment at it and makes it the
 * calling thread's locale until the object is destroyed.
 */
#include "CommaLocale.h"

#include <cstdlib>
#include <stdexcept>

/// The C library never frees its copy of LOCPATH.
extern "C" const char* __lsan_default_suppressions() { return "leak:argz_add_sep\n"; }

namespace test_support {

CommaLocale::CommaLocale() {
    const std::string command = "localedef -i de_DE -f ISO-8859-1 '" + mFolder / "comma" + "'";
    if (std::system(command.c_str()) != 0) throw std::runtime_error("failed: " + command);
    setenv("LOCPATH", mFolder.Path().c_str(), true);
    setenv("LC_ALL", "comma", true);
    // The empty name makes newlocale read the environment, so both variables must be set first.
    mLocale = newlocale(LC_ALL_MASK, "", nullptr);
    if (!mLocale) throw std::runtime_error("the comma locale does not load");
    mBefore = uselocale(mLocale);
}

CommaLocale::~CommaLocale() {
    uselocale(mBefore);
    freelocale(mLocale);
    unsetenv("LC_ALL");
    unsetenv("LOCPATH");
}

} // namespace test_support
