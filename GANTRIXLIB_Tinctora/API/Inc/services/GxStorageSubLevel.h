#pragma once

#include "services/GxStorage.h"

/** A view of one branch of another store: with the prefix Look, the key Gain is the parent's Look.Gain.
 *  It holds nothing, and has no count and no positions. The parent must outlive it. */
class CGxStorageSubLevel : public CGxStorage {
public:
    /** A dot is appended to the prefix, whatever it ends in. */
    CGxStorageSubLevel(CGxStorage* parent, const CGxString& prefix);

    uint32_t nGetUInt(const CGxString& key, uint32_t fallback) const override;
    int32_t nGetInt(const CGxString& key, int32_t fallback) const override;
    uint8_t nGetByte(const CGxString& key, uint8_t fallback) const override;
    double dGetDouble(const CGxString& key, double fallback) const override;
    bool bGetBool(const CGxString& key, bool fallback) const override;
    uint64_t nGetUInt64(const CGxString& key, uint64_t fallback) const override;
    uint32_t nGetColor(const CGxString& key, uint32_t fallback) const override;
    CGxString sGetString(const CGxString& key, const CGxString& fallback) const override;
    GxIntPair GetIntPair(const CGxString& key, const GxIntPair& fallback) const override;
    GxIntQuad GetIntQuad(const CGxString& key, const GxIntQuad& fallback) const override;
    CGxTimeCode GetTimeCode(const CGxString& key, const CGxTimeCode& fallback) const override;

    uint32_t nGetOrAddUInt(const CGxString& key, uint32_t fallback) override;
    int32_t nGetOrAddInt(const CGxString& key, int32_t fallback) override;
    uint8_t nGetOrAddByte(const CGxString& key, uint8_t fallback) override;
    double dGetOrAddDouble(const CGxString& key, double fallback) override;
    bool bGetOrAddBool(const CGxString& key, bool fallback) override;
    uint64_t nGetOrAddUInt64(const CGxString& key, uint64_t fallback) override;
    uint32_t nGetOrAddColor(const CGxString& key, uint32_t fallback) override;
    CGxString sGetOrAddString(const CGxString& key, const CGxString& fallback) override;
    GxIntPair GetOrAddIntPair(const CGxString& key, const GxIntPair& fallback) override;
    GxIntQuad GetOrAddIntQuad(const CGxString& key, const GxIntQuad& fallback) override;
    CGxTimeCode GetOrAddTimeCode(const CGxString& key, const CGxTimeCode& fallback) override;

    uint32_t nGetBinarySize(const CGxString& key) const override;
    bool bGetBinary(const CGxString& key, void* buffer, uint32_t size, uint8_t fill) const override;

    using CGxStorage::SetString;
    void SetTimeCode(const CGxString& key, const CGxTimeCode& value) override;
    void SetIntQuad(const CGxString& key, const GxIntQuad& value) override;
    void SetIntPair(const CGxString& key, const GxIntPair& value) override;
    void SetBinary(const CGxString& key, const void* data, uint32_t size) override;
    void SetValue(const CGxString& key, const CGxValue& value) override;
    void SetString(const CGxString& key, const CGxString& value) override;
    void SetUInt64(const CGxString& key, uint64_t value) override;
    void SetBool(const CGxString& key, bool value) override;
    void SetDouble(const CGxString& key, double value) override;
    void SetByte(const CGxString& key, uint8_t value) override;
    void SetInt(const CGxString& key, int32_t value) override;
    void SetUInt(const CGxString& key, uint32_t value) override;
    void SetColor(const CGxString& key, uint32_t value) override;

    /** Loads the whole parent. */
    bool bLoad() override;
    /** Saves the whole parent, never sorted. */
    bool bSave(bool sorted) override;

    const CGxValue* poFindValue(const CGxString& key) const override;
    CGxValue* poFindValue(const CGxString& key) override;
    /** Removes the branch from the parent; nothing when the parent is a view too. */
    void RemoveAll() override;

    const IGxXMLObject* poFindXMLObject(const CGxString& key) const override;
    IGxXMLObject* poFindXMLObject(const CGxString& key) override;
    bool RegisterXMLObject(const CGxString& key, IGxXMLObject* object) override;
    IGxXMLObject* poUnregisterXMLObject(const CGxString& key) override;

private:
    CGxStorage& mParent;
    CGxString mPrefix;
};
