#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <variant>

namespace zelcore::proplist {

/// Named values of the types bool, int32_t and float, handed from the importer to a decoder.
class PropList {
public:
    void SetValue(std::string_view key, bool value) { Set(key, value); }
    void SetValue(std::string_view key, int32_t value) { Set(key, value); }
    void SetValue(std::string_view key, float value) { Set(key, value); }

    /// False, and `out` untouched, when there is no such key or its value has another type. An int32_t can also be
    /// read as uint32_t.
    template <class T>
    bool GetValue(std::string_view key, T& out) const;

private:
    using Value = std::variant<bool, int32_t, float>;
    void Set(std::string_view key, Value value);

    std::map<std::string, Value, std::less<>> mValues;
};

extern template bool PropList::GetValue(std::string_view, bool&) const;
extern template bool PropList::GetValue(std::string_view, int32_t&) const;
extern template bool PropList::GetValue(std::string_view, uint32_t&) const;
extern template bool PropList::GetValue(std::string_view, float&) const;

} // namespace zelcore::proplist
