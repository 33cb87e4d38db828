#pragma once

#include "foundation/GxIndex.h"

/// Hands `element` to the index's owner, and deletes the one that had its name.
template <class Element>
void GxReplaceInIndex(CGxIndex<Element, 0>& index, std::string_view name, std::unique_ptr<Element> element) {
    const Element* const earlier = index.poFind(name);
    index.bSet(name, element.get());
    element.release();
    delete earlier;
}
