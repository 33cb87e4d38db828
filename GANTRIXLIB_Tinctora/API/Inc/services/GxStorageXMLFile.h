#pragma once

#include "foundation/GxIndex.h"
#include "foundation/GxMutex.h"
#include "services/GxStorage.h"

class IGxXMLObjectFactory;

/** The store that holds its values, and keeps them as XML in a file or in a caller's text:
 *
 *      <values>
 *        <Timeline>
 *          <ProjectPath>"/media/day 1"</ProjectPath>
 *        </Timeline>
 *      </values>
 *
 *  Each dot of a key is one level. Only a double quote is escaped. What the form cannot hold is not saved: a key with a
 *  segment that is no element name (LUT.1), one of more than 255 segments or 4,096 bytes, and the value of a key that
 * is also a group of others. */
class CGxStorageXMLFile : public CGxStorage {
public:
    /** Over a file, which nothing touches before `bLoad` or `bSave`. */
    CGxStorageXMLFile(const CGxString& path, const CGxString& rootName, bool writeEmptyValues);
    /** Over a text, which must outlive the store. */
    CGxStorageXMLFile(CGxString* text, const CGxString& rootName, bool writeEmptyValues);
    ~CGxStorageXMLFile() override;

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

    /** False, with the values as they were, for a missing or empty file, for broken syntax, and for a text that is no
     *  store with this root name. */
    bool bLoad() override;
    /** The file is whole afterwards, or untouched and the answer false. */
    bool bSave(bool sorted) override;

    uint32_t nGetCount() const override;
    const CGxValue* poFindValue(const CGxString& key) const override;
    CGxValue* poFindValue(const CGxString& key) override;
    const CGxValue* poGetValueAt(uint32_t position) const override;
    CGxValue* poGetValueAt(uint32_t position) override;
    std::unique_ptr<CGxValue> poDetachValueAt(uint32_t position) override;
    void RemoveAll() override;
    const CGxString* psGetKeyAt(uint32_t position) const override;

    const IGxXMLObject* poFindXMLObject(const CGxString& key) const override;
    IGxXMLObject* poFindXMLObject(const CGxString& key) override;
    bool RegisterXMLObject(const CGxString& key, IGxXMLObject* object) override;
    IGxXMLObject* poUnregisterXMLObject(const CGxString& key) override;

    /** `bLoad` hands the content of each group of this name to the factory, and registers what it makes under the
     *  group's key, releasing the object that was there. The factory is not owned; null removes it. */
    void RegisterFactory(const CGxString& elementName, IGxXMLObjectFactory* factory);

protected:
    /** A setter has stored `value`. The lock is held. */
    virtual void OnValueSet(const CGxString& /*key*/, CGxValue& /*value*/) {}
    /** A get-or-add operation has stored its fallback. The lock is held. */
    virtual void OnFallbackStored(const CGxString& /*key*/, CGxValue& /*value*/) {}

    mutable CGxMutex mLock;

private:
    CGxValue& oAdd(const CGxString& key, std::unique_ptr<CGxValue> value);
    CGxValue& oFindOrAdd(const CGxString& key);
    template <class Result, class Getter>
    Result Get(const CGxString& key, Getter getter, const Result& fallback) const;
    template <class Result, class Setter>
    Result GetOrAdd(const CGxString& key, Result value, bool (*parse)(const CGxString&, Result&), Setter setter);
    template <class Setter, class... Arguments>
    void Set(const CGxString& key, Setter setter, const Arguments&... arguments);

    CGxString mPath;
    CGxString* mBoundText = nullptr;
    CGxString mRootName;
    bool mWriteEmptyValues;
    CGxDeletingIndex<CGxValue, 0> mValues;
    CGxIndex<IGxXMLObject, 0> mObjects;
    CGxIndex<IGxXMLObjectFactory, 0> mFactories;
};
