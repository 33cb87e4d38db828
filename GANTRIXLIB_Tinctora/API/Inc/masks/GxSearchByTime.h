#pragma once

#include "foundation/GxSortedSearch.h"

#include <cstdint>

/** The position that `mode` asks for, with the time of `element`, among `count` pointers whose times ascend; -1 when
 *  there is none. `timeOf(pointer)` gives a time. Times compare exactly, and of a run of equal ones "equal" is the one
 *  that the bisection meets first. */
template <class Element, class Pointers, class TimeOf>
int nGxSearchByTime(const Element* element, Pointers elements, uint32_t count, EGxSearchMode mode, TimeOf timeOf) {
    if (count == 0) return -1;
    const double wanted = timeOf(element);
    const auto at = [&](int position) -> double { return timeOf(elements[position]); };

    int position = 0;
    for (int low = 0, high = int(count) - 1;;) {
        position = low + (high - low) / 2;
        if (low == high) break;
        if (at(position) > wanted)
            high = std::max(position - 1, low);
        else if (at(position) < wanted)
            low = position + 1;
        else
            break;
    }

    const auto walk = [&](int step, auto fits) {
        while (position >= 0 && position < int(count) && !fits(at(position))) position += step;
        return position < int(count) ? position : -1;
    };
    switch (mode) {
    case EGxSearchMode::kEqual:
        return at(position) == wanted ? position : -1;
    case EGxSearchMode::kFirstGreater:
        return walk(1, [&](double time) { return time > wanted; });
    case EGxSearchMode::kEqualOrFirstGreater:
        return walk(1, [&](double time) { return time >= wanted; });
    case EGxSearchMode::kLastSmaller:
        return walk(-1, [&](double time) { return time < wanted; });
    case EGxSearchMode::kEqualOrLastSmaller:
        return walk(-1, [&](double time) { return time <= wanted; });
    }
    return -1;
}
