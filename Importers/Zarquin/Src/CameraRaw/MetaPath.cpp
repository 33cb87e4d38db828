/*
 * Addresses values in an SDK metadata tree with a cursor made of a constraint, a root element, a
 * path of steps and a property name. The finding functions return a new cursor and leave the given
 * one unchanged. Reading and writing walk the path from the root at each call; reading throws on a
 * missing step, while writing makes named sub elements on its way.
 */
#include "CameraRaw/MetaPath.h"

namespace ArriRaw {

using ArriImageSdk::Error;
using namespace ArriImageSdk::Metadata;

namespace {

template <class T>
T GetAt(const MetaPath& cursor, const std::string& typeName) {
    // The root must not be null, which FindElementConstraint ensures for the cursors it starts.
    const MetaElement* element = cursor.mRoot.get();
    for (const MetaPath::Step& step : cursor.mPath) {
        // A step holds a name or an index, and the visit picks the matching overload of
        // subElement.
        element = std::visit([element](const auto& which) { return element->subElement(which); }, step);
        if (!element)
            throw Error("Element '" + cursor.mRoot->name() + "' does not contain sub element '" +
                        FormatPath(cursor.mPath) + "'.");
    }
    const auto value = element->get<T>(cursor.mProperty);
    if (!value) throw Error("Property cannot be casted to '" + typeName + "'.");
    return *value;
}

} // namespace

// A descriptor from the caller wins over the lookup by element name. A null element throws in
// either case.
MetaPath FindElementConstraint(MetaElementPtr element, const Reflect::MetaDescriptor* descriptor) {
    const std::string name = element ? element->name() : "";
    if (!descriptor) descriptor = Reflect::metaDescriptor(name);
    if (!descriptor || !element) throw Error("Failed to find a constraint for element '" + name + "'.");
    return {descriptor, std::move(element), {}, {}};
}

// Only the property changes; the path stays, so the result names a property of the element where
// the path ends.
MetaPath FindSubElementConstraint(const MetaPath& cursor, std::string_view name) {
    const Reflect::MetaDescriptor* constraint = cursor.mConstraint->constraint(name);
    if (!constraint) throw Error("Could not find constraint for sub element '" + std::string(name) + "'.");
    return {constraint, cursor.mRoot, cursor.mPath, std::string(name)};
}

// Entering b from the path a gives the path a, b. The property is b as well until the next find
// replaces it.
MetaPath EnterSubElement(const MetaPath& cursor, std::string_view name) {
    MetaPath inner = FindSubElementConstraint(cursor, name);
    inner.mPath = AppendPathStep(std::move(inner.mPath), name);
    return inner;
}

MetaPath FindColorSpaceConstraint(const MetaPath& cursor) {
    return EnterSubElement(cursor, Structural::Elements::colorSpace());
}

MetaPath::Steps AppendPathStep(MetaPath::Steps path, std::string_view name) {
    path.emplace_back(std::string(name));
    return path;
}

std::string FormatPath(const MetaPath::Steps& path) {
    std::string text;
    for (const MetaPath::Step& step : path) {
        if (const auto* name = std::get_if<std::string>(&step)) {
            text += *name;
        } else {
            // Steps are joined without a separator, so a, 2, b reads a[2]b.
            text.append("[").append(std::to_string(std::get<size_t>(step))).append("]");
        }
    }
    return text;
}

uint32_t GetU32At(const MetaPath& cursor) { return GetAt<uint32_t>(cursor, "uint32"); }
std::string GetStringAt(const MetaPath& cursor) { return GetAt<std::string>(cursor, "string"); }

void SetValueAt(const MetaPath& cursor, PropertyValue value) {
    MetaElement* element = cursor.mRoot.get();
    for (const MetaPath::Step& step : cursor.mPath) {
        const auto* name = std::get_if<std::string>(&step);
        // A name can be made on the way, but an index can only pick a sub element that exists.
        // Elements made for earlier steps remain if a later step throws.
        element = name ? &element->makeSubElement(*name) : element->subElement(std::get<size_t>(step));
        if (!element)
            throw Error("Cannot create sub element as the sub element tag is missing in the path '" +
                        FormatPath(cursor.mPath) + "'.");
    }
    element->setProperty(cursor.mProperty, std::move(value));
}

void SetU32At(const MetaPath& cursor, uint32_t value) { SetValueAt(cursor, makePropertyValue(value)); }

} // namespace ArriRaw
