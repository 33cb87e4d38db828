#pragma once

#include <algorithm>
#include <cstdint>

/// What a search in a sorted array looks for. Of a run of equal keys, any one counts as "equal".
enum class EGxSearchMode {
    kEqual = 0,
    kFirstGreater = 1,
    kEqualOrFirstGreater = 2,
    kLastSmaller = 3,
    kEqualOrLastSmaller = 4,
};

/// The first position whose member `field` is not below `key`, or `count`.
template <class Entry, class Key>
uint32_t nGxLowerBound(Key key, const Entry* entries, uint32_t count, Key Entry::*field) {
    if (count == 0) return 0;
    // Halving without a branch: on hashes, every second branch would be guessed wrong.
    const Entry* first = entries;
    while (count > 1) {
        const uint32_t half = count / 2;
        first += first[half - 1].*field < key ? half : 0;
        count -= half;
    }
    return uint32_t(first - entries) + (first->*field < key);
}

/// The position that `mode` asks for among `entries`, which ascend by their member `field`; -1 when there is none.
template <class Entry, class Key>
int nGxSearchSorted(Key key, const Entry* entries, uint32_t count, EGxSearchMode mode, Key Entry::*field) {
    const uint32_t smaller = nGxLowerBound(key, entries, count, field);
    const bool found = smaller < count && entries[smaller].*field == key;
    const auto inside = [count](uint32_t position) { return position < count ? int(position) : -1; };

    switch (mode) {
    case EGxSearchMode::kEqual:
        return found ? int(smaller) : -1;
    case EGxSearchMode::kFirstGreater: {
        const auto notGreater = [&](const Entry& entry) { return entry.*field <= key; };
        return inside(uint32_t(std::partition_point(entries + smaller, entries + count, notGreater) - entries));
    }
    case EGxSearchMode::kEqualOrFirstGreater:
        return inside(smaller);
    case EGxSearchMode::kLastSmaller:
        return int(smaller) - 1;
    case EGxSearchMode::kEqualOrLastSmaller:
        return found ? int(smaller) : int(smaller) - 1;
    }
    return -1;
}
