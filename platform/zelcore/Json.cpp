#include "zelcore/Json.h"

#include <istream>
#include <streambuf>

namespace zelcore::serialization {

namespace {

/// Lets a stream read bytes where they lie.
class MemoryBuffer : public std::streambuf {
public:
    MemoryBuffer(const char* text, size_t length) {
        char* start = const_cast<char*>(text); // a get area is only read
        setg(start, start, start + length);
    }
};

} // namespace

UTF8String GetJSONUTF8String(const Variant& value, bool pretty) {
    constexpr int kCompact = -1, kIndent = 2;
    return value.dump(pretty ? kIndent : kCompact, ' ', false, Variant::error_handler_t::replace);
}

UTF16String GetJSONString(const Variant& value, bool pretty) {
    return string::Std8ToUTF16String(GetJSONUTF8String(value, pretty));
}

Variant JSONParse(const char* text, size_t length) {
    // Only the stream operator accepts text behind the value.
    MemoryBuffer buffer(text, length);
    std::istream stream(&buffer);
    Variant value;
    try {
        stream >> value;
    } catch (const std::exception&) {
        return nullptr;
    }
    return value;
}

bool ObjectHasProperty(const Variant& object, std::string_view key) { return object.contains(key); }

const Variant& GetVariantInObject(const Variant& object, std::string_view key) {
    static const Variant missing;
    const auto found = object.find(key);
    return found == object.end() ? missing : *found;
}

} // namespace zelcore::serialization
