/*
 * Keeps named values as variants in a sorted map and reads one back only by the type it was stored
 * with, unsigned integers excepted.
 */
#include "zelcore/PropList.h"

#include <type_traits>

namespace zelcore::proplist {

void PropList::Set(std::string_view key, Value value) { mValues.insert_or_assign(std::string(key), value); }

template <class T>
bool PropList::GetValue(std::string_view key, T& out) const {
    using Stored = std::conditional_t<std::is_same_v<T, uint32_t>, int32_t, T>;
    const auto found = mValues.find(key);
    const Stored* value = found == mValues.end() ? nullptr : std::get_if<Stored>(&found->second);
    // A stored int32_t of -1 read as uint32_t comes out as 4294967295.
    if (value) out = static_cast<T>(*value);
    return value;
}
template bool PropList::GetValue(std::string_view, bool&) const;
template bool PropList::GetValue(std::string_view, int32_t&) const;
template bool PropList::GetValue(std::string_view, uint32_t&) const;
template bool PropList::GetValue(std::string_view, float&) const;

} // namespace zelcore::proplist
