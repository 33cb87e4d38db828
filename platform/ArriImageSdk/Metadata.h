#pragma once

#include "ArriImageSdk/Names.h"
#include "ArriImageSdk/Types.h"

#include <map>
#include <optional>
#include <span>
#include <utility>
#include <variant>
#include <vector>

namespace ArriImageSdk::Metadata {

using Blob = std::vector<uint8_t>;
using PropertyValue = std::variant<bool, uint8_t, uint16_t, uint32_t, float, std::string, Blob, Types::Rational>;

template <class T>
PropertyValue makePropertyValue(T value) {
    if constexpr (std::is_convertible_v<T, std::string_view>) {
        return std::string(value);
    } else {
        return PropertyValue(std::in_place_type<T>, std::move(value));
    }
}

/// Empty for null and for a value of another type. Unsigned numbers cast to every unsigned type that holds them.
template <class T>
std::optional<T> propertyCast(const PropertyValue* value) {
    const auto cast = []<class Held>(const Held& held) -> std::optional<T> {
        if constexpr (std::is_same_v<Held, T>) {
            return held;
        } else if constexpr (std::is_unsigned_v<Held> && std::is_unsigned_v<T> && !std::is_same_v<Held, bool> &&
                             !std::is_same_v<T, bool>) {
            if (std::in_range<T>(held)) return static_cast<T>(held);
        }
        return std::nullopt;
    };
    return value ? std::visit(cast, *value) : std::nullopt;
}

/** A named set of properties and of further elements. It takes any name: Reflect tells which are allowed.
 *
 *  Any number of threads may read one that nobody changes. */
class MetaElement {
public:
    explicit MetaElement(std::string_view name) : mName(name) {}

    const std::string& name() const { return mName; }
    /// Shares nothing with this one.
    SharedPtr<MetaElement> clone() const { return std::make_shared<MetaElement>(*this); }

    /// Null when it is not set.
    const PropertyValue* property(std::string_view name) const;
    template <class T>
    std::optional<T> get(std::string_view name) const {
        return propertyCast<T>(property(name));
    }
    void setProperty(std::string_view name, PropertyValue value);
    template <class T>
    void set(std::string_view name, T value) {
        setProperty(name, makePropertyValue(std::move(value)));
    }

    /// Null when there is none such. Valid until a sub-element is added to this one.
    const MetaElement* subElement(std::string_view name) const;
    const MetaElement* subElement(size_t index) const;
    MetaElement* subElement(size_t index);
    /// The one of this name, which is added when there is none.
    MetaElement& makeSubElement(std::string_view name);

private:
    std::string mName;
    std::map<std::string, PropertyValue, std::less<>> mProperties;
    std::vector<MetaElement> mSubElements;
};

using MetaElementPtr = SharedPtr<MetaElement>;

MetaElementPtr makeMetaElement(std::string_view name);

namespace Reflect {

/// What is allowed under the name of an element or property. Descriptors live as long as the process.
struct MetaDescriptor {
    struct NumericRange {
        uint32_t lower, upper;
    };

    std::string_view tag;
    const MetaDescriptor* members = nullptr;
    size_t memberCount = 0;
    /// The values that a user should be offered.
    std::optional<NumericRange> numericRange{};

    /// Of a property or sub-element; null for a name that is not allowed here.
    const MetaDescriptor* constraint(std::string_view name) const;
};

/// Null for a name that is no element's.
const MetaDescriptor* metaDescriptor(std::string_view elementName);

} // namespace Reflect

} // namespace ArriImageSdk::Metadata
