/*
 * Answers queries for preferences from the debug database, whose texts it turns into typed values.
 */
#include "Hollin/Hollin.h"

#include "zelcore/DebugDatabase.h"

#include <string>

namespace HL {

exSerializeableTypeMismatch::exSerializeableTypeMismatch() : std::runtime_error("value of another type") {}

Conversion::Result SerializeableValue<bool>::SetFromText(std::string_view text) {
    if (text != "true" && text != "false") return Conversion::Result::NotConvertible;
    mValue = text == "true";
    return Conversion::Result::Done;
}

std::unique_ptr<SerializeableValueBase> SerializeableValue<bool>::Clone() const {
    return std::make_unique<SerializeableValue>(mValue);
}

void SerializeableValue<bool>::Assign(const SerializeableValueBase& other) {
    // The tag has to be compared first, because the cast below checks nothing.
    if (other.GetTypeTag() != kTypeTag) throw exSerializeableTypeMismatch();
    mValue = static_cast<const SerializeableValue&>(other).mValue;
}

namespace {

// One object has both interfaces, so that a holder of `IBackend` can ask it for `IProperties`.
class Backend : public IBackend, public IProperties {
public:
    // An empty text counts as no value. Any other counts, even one such as "1" that `GetValue`
    // then refuses.
    bool HasValue(std::string_view key) const override { return !Find(key).empty(); }
    bool GetValue(std::string_view key, SerializeableValue<bool>& value) const override {
        return value.SetFromText(Find(key)) == Conversion::Result::Done;
    }

private:
    static std::string Find(std::string_view key) {
        return zelcore::debug::DebugDatabase::Instance().GetEntry(key, "");
    }
};

} // namespace

// Each call makes a new object. It has no fields, and all of them read the one database.
zelcore::classref::InterfaceRef<IBackend> GetBackend() { return std::make_shared<Backend>(); }

} // namespace HL
