#pragma once

#include "foundation/GxIndex.h"

/// Hands `element` to the index's owner, and deletes the one that had its name.
template <class Element, int K>
Element& GxReplaceInIndex(CGxIndex<Element, K>& index, std::string_view name, std::unique_ptr<Element> element) {
    const Element* const earlier = index.poFind(name);
    index.bSet(name, element.get());
    delete earlier;
    return *element.release();
}

template <class Element, int K, class Predicate>
void GxDeleteFromIndexIf(CGxIndex<Element, K>& index, Predicate isStale) {
    for (uint32_t i = index.nGetCount(); i-- > 0;)
        if (isStale(*index.poGetAt(i))) delete index.poRemoveAt(i);
}
