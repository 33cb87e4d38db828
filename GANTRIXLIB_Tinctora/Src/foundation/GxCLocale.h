#pragma once

#include <clocale>

/// The C locale as an object, whatever locale the host or the thread has chosen.
inline locale_t GxCLocale() {
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
}
