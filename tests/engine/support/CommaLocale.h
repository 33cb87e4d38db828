#pragma once

#include "support/TemporaryFolder.h"

#include <clocale>

namespace test_support {

/// While it lives, this thread's locale and the one that the environment names are German, in Latin-1: numbers have a
/// comma. The machine need not have that locale. Throws when it cannot be made.
class CommaLocale {
public:
    CommaLocale();
    ~CommaLocale();

private:
    TemporaryFolder mFolder;
    locale_t mLocale;
    locale_t mBefore;
};

} // namespace test_support
