#pragma once

#include <array>
#include <cstdint>

/** Lets an object be asked whether it is of a class.
 *
 *  Every constructor of every class of a chain calls `AddClassId<ThatClass>()`, also a copying one: the ids are never
 *  copied, because the original may be of a class that the copy is not. Ids differ from run to run. */
class CGxRunTimeTypeInfo {
public:
    static constexpr uint32_t kMaxClassIds = 8;

    CGxRunTimeTypeInfo() { AddClassId<CGxRunTimeTypeInfo>(); }
    CGxRunTimeTypeInfo(const CGxRunTimeTypeInfo&) = delete;
    CGxRunTimeTypeInfo& operator=(const CGxRunTimeTypeInfo&) { return *this; }
    virtual ~CGxRunTimeTypeInfo() = default;

    /// The id of class `C`, drawn on first use from a counter that starts at 1.
    template <class C>
    static uint32_t nGetClassIdOf() {
        static const uint32_t id = nDrawClassId();
        return id;
    }

    bool bHasClassId(uint32_t id) const;
    uint32_t nGetClassIdCount() const { return mClassIdCount; }

    /// Whether this object is a `C`, or of a class derived from it.
    template <class C>
    bool bIsA() const {
        return bHasClassId(nGetClassIdOf<C>());
    }

protected:
    /// Throws std::length_error for a chain of more than `kMaxClassIds` classes.
    template <class C>
    void AddClassId() {
        AppendClassId(nGetClassIdOf<C>());
    }

private:
    static uint32_t nDrawClassId();
    void AppendClassId(uint32_t id);

    std::array<uint32_t, kMaxClassIds> mClassIds{};
    uint32_t mClassIdCount = 0;
};

/// `object` as a `C`; null when it is null or no `C`.
template <class C>
C* poGxCast(CGxRunTimeTypeInfo* object) {
    return object && object->bIsA<C>() ? static_cast<C*>(object) : nullptr;
}

template <class C>
const C* poGxCast(const CGxRunTimeTypeInfo* object) {
    return object && object->bIsA<C>() ? static_cast<const C*>(object) : nullptr;
}
