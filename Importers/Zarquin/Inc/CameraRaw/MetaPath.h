#pragma once

#include "ArriImageSdk/Metadata.h"

#include <string>
#include <variant>
#include <vector>

namespace ArriRaw {

/** A place in an element of the image library's metadata, reached only by names that the library allows there.
 *
 *  The operations below throw ArriImageSdk::Error. */
struct MetaPath {
    /// The name or the index of a sub-element.
    using Step = std::variant<std::string, size_t>;
    using Steps = std::vector<Step>;

    const ArriImageSdk::Metadata::Reflect::MetaDescriptor* mConstraint; ///< allows the next name; never null
    ArriImageSdk::Metadata::MetaElementPtr mRoot;                       ///< never empty
    Steps mPath;
    std::string mProperty;
};

/// The element itself, under `descriptor` or else under the library's own for its name.
MetaPath FindElementConstraint(ArriImageSdk::Metadata::MetaElementPtr element,
                               const ArriImageSdk::Metadata::Reflect::MetaDescriptor* descriptor = nullptr);
/// Ends in the property `name`; the path stays.
MetaPath FindSubElementConstraint(const MetaPath& cursor, std::string_view name);
/// Goes into the sub-element `name`, which need not exist yet.
MetaPath EnterSubElement(const MetaPath& cursor, std::string_view name);
MetaPath FindColorSpaceConstraint(const MetaPath& cursor);

MetaPath::Steps AppendPathStep(MetaPath::Steps path, std::string_view name);
/// As in "[2]colorSpace".
std::string FormatPath(const MetaPath::Steps& path);

// Reading also throws for a property that is not set or has another type.

uint32_t GetU32At(const MetaPath& cursor);
std::string GetStringAt(const MetaPath& cursor);

// Writing makes the named sub-elements that are missing on the way.

void SetValueAt(const MetaPath& cursor, ArriImageSdk::Metadata::PropertyValue value);
void SetU32At(const MetaPath& cursor, uint32_t value);

/// Sets a property of the element that the cursor is in, if the library allows it there.
template <class T>
void SetProperty(const MetaPath& element, std::string_view name, T value) {
    SetValueAt(FindSubElementConstraint(element, name), ArriImageSdk::Metadata::makePropertyValue(std::move(value)));
}

} // namespace ArriRaw
