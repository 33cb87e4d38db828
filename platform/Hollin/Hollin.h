#pragma once

#include "zelcore/InterfaceRef.h"

#include <memory>
#include <stdexcept>
#include <string_view>

namespace HL {

/// Preference that lets AVC and HEVC files use hardware decoders.
constexpr const char* kPrefsEnableh264Acceleration = "HL::kPrefsEnableh264Acceleration";

namespace Conversion {
enum class Result { Done, NotConvertible };
} // namespace Conversion

/// A value was assigned to one of another type.
class exSerializeableTypeMismatch : public std::runtime_error {
public:
    exSerializeableTypeMismatch();
};

/// A preference's value with a number for its type.
class SerializeableValueBase {
public:
    virtual ~SerializeableValueBase() = default;
    virtual int GetTypeTag() const = 0;
    /// Leaves the value as it is when the text says none of its type.
    virtual Conversion::Result SetFromText(std::string_view text) = 0;
    virtual std::unique_ptr<SerializeableValueBase> Clone() const = 0;
    /// Throws exSerializeableTypeMismatch when the other has another type.
    virtual void Assign(const SerializeableValueBase& other) = 0;
};

template <class T>
class SerializeableValue;

/// Its texts are "true" and "false".
template <>
class SerializeableValue<bool> : public SerializeableValueBase {
public:
    static constexpr int kTypeTag = 12;

    explicit SerializeableValue(bool value = false) : mValue(value) {}
    bool Get() const { return mValue; }
    void Set(bool value) { mValue = value; }

    int GetTypeTag() const override { return kTypeTag; }
    Conversion::Result SetFromText(std::string_view text) override;
    std::unique_ptr<SerializeableValueBase> Clone() const override;
    void Assign(const SerializeableValueBase& other) override;

private:
    bool mValue;
};

/// What the user set. Preferences are entries of the debug database.
class IProperties {
public:
    static constexpr const char* kInterfaceName = "HL::IProperties";
    virtual ~IProperties() = default;

    virtual bool HasValue(std::string_view key) const = 0;
    /// False, and `value` untouched, when there is no such key or its text is no bool.
    virtual bool GetValue(std::string_view key, SerializeableValue<bool>& value) const = 0;
};

/// The application's back end; ask it for the interface you need.
class IBackend {
public:
    static constexpr const char* kInterfaceName = "HL::IBackend";
    virtual ~IBackend() = default;
};

zelcore::classref::InterfaceRef<IBackend> GetBackend();

} // namespace HL
