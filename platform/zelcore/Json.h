#pragma once

#include "zelcore/Strings.h"

#include <nlohmann/json.hpp>

#include <type_traits>
#include <typeinfo>
#include <utility>

namespace zelcore::serialization {

/// A JSON value. Objects keep the order in which keys were added; integers are exact up to 64 bits.
using Variant = nlohmann::ordered_json;

/// Adds or replaces a property. A null value becomes an object first. UTF-16 texts are stored as UTF-8.
template <class T>
void AddToObject(Variant& object, std::string_view key, T&& value) {
    if constexpr (std::is_convertible_v<T, std::u16string_view>) {
        object[std::string(key)] = string::UTF16ToUTF8String(value);
    } else {
        object[std::string(key)] = std::forward<T>(value);
    }
}

/// Never throws: text in a value that is no UTF-8 is replaced by U+FFFD.
UTF8String GetJSONUTF8String(const Variant& value, bool pretty);
UTF16String GetJSONString(const Variant& value, bool pretty);

/// The first value in the text; what follows it is ignored. Null when there is none. Never throws.
Variant JSONParse(const char* text, size_t length);

/// Both take any value: one that is no object has no properties.
bool ObjectHasProperty(const Variant& object, std::string_view key);
/// A null value when the property is missing.
const Variant& GetVariantInObject(const Variant& object, std::string_view key);

/// The value as bool, number or text. Throws std::bad_cast when it has another type, or is an integer that T cannot
/// hold. Numbers and the texts "true" and "false" count as bools too, because other writers store them so.
template <class T>
T GetAs(const Variant& value) {
    if constexpr (std::is_same_v<T, bool>) {
        if (value.is_boolean()) return value.get<bool>();
        if (value.is_number()) return value.get<double>() != 0;
        if (value == "true" || value == "false") return value == "true";
    } else if constexpr (std::is_integral_v<T>) {
        if (value.is_number_unsigned() && std::in_range<T>(value.get<uint64_t>())) return value.get<T>();
        if (value.is_number_integer() && !value.is_number_unsigned() && std::in_range<T>(value.get<int64_t>()))
            return value.get<T>();
    } else if constexpr (std::is_floating_point_v<T>) {
        if (value.is_number()) return value.get<T>();
    } else if constexpr (std::is_same_v<T, UTF16String>) {
        if (value.is_string()) return string::Std8ToUTF16String(value.get_ref<const std::string&>());
    } else {
        static_assert(std::is_same_v<T, UTF8String>);
        if (value.is_string()) return value.get<UTF8String>();
    }
    throw std::bad_cast();
}

} // namespace zelcore::serialization
