#pragma once

#include "foundation/GxRunTimeTypeInfo.h"
#include "services/GxTimeCode.h"
#include "services/GxValue.h"

#include <memory>

class CGxPropertyList;
class IGxXMLObject;

/** A store of settings under dotted keys, such as "ColorTransforms.LUTPath1". Keys ignore case and keep the spelling
 *  that added them. The text forms of the values are those of `CGxValue`.
 *
 *  The typed operations, `bLoad` and `bSave` may be called from any thread. All that follow them take no lock, and the
 *  pointers they give out are valid until their entry is removed or loaded anew. */
class CGxStorage : public CGxRunTimeTypeInfo {
public:
    CGxStorage(const CGxStorage&) = delete;
    CGxStorage& operator=(const CGxStorage&) = delete;

    // The getters answer the fallback when the key is absent or its text does not parse.
    virtual uint32_t nGetUInt(const CGxString& key, uint32_t fallback) const = 0;
    virtual int32_t nGetInt(const CGxString& key, int32_t fallback) const = 0;
    virtual uint8_t nGetByte(const CGxString& key, uint8_t fallback) const = 0;
    virtual double dGetDouble(const CGxString& key, double fallback) const = 0;
    virtual bool bGetBool(const CGxString& key, bool fallback) const = 0;
    virtual uint64_t nGetUInt64(const CGxString& key, uint64_t fallback) const = 0;
    virtual uint32_t nGetColor(const CGxString& key, uint32_t fallback) const = 0;
    virtual CGxString sGetString(const CGxString& key, const CGxString& fallback) const = 0;
    virtual GxIntPair GetIntPair(const CGxString& key, const GxIntPair& fallback) const = 0;
    virtual GxIntQuad GetIntQuad(const CGxString& key, const GxIntQuad& fallback) const = 0;
    virtual CGxTimeCode GetTimeCode(const CGxString& key, const CGxTimeCode& fallback) const = 0;

    // These also store the fallback then. A double is always read from its five-decimal text, a pair or quad that
    // parses in part is stored as far as it did, and a timecode is read at 24 fps where nothing names a rate.
    virtual uint32_t nGetOrAddUInt(const CGxString& key, uint32_t fallback) = 0;
    virtual int32_t nGetOrAddInt(const CGxString& key, int32_t fallback) = 0;
    virtual uint8_t nGetOrAddByte(const CGxString& key, uint8_t fallback) = 0;
    virtual double dGetOrAddDouble(const CGxString& key, double fallback) = 0;
    virtual bool bGetOrAddBool(const CGxString& key, bool fallback) = 0;
    virtual uint64_t nGetOrAddUInt64(const CGxString& key, uint64_t fallback) = 0;
    virtual uint32_t nGetOrAddColor(const CGxString& key, uint32_t fallback) = 0;
    virtual CGxString sGetOrAddString(const CGxString& key, const CGxString& fallback) = 0;
    virtual GxIntPair GetOrAddIntPair(const CGxString& key, const GxIntPair& fallback) = 0;
    virtual GxIntQuad GetOrAddIntQuad(const CGxString& key, const GxIntQuad& fallback) = 0;
    virtual CGxTimeCode GetOrAddTimeCode(const CGxString& key, const CGxTimeCode& fallback) = 0;

    /** 0 for an absent key. */
    virtual uint32_t nGetBinarySize(const CGxString& key) const = 0;
    /** As `CGxValue::bGetBinary`. An absent key leaves the buffer filled, and is no failure. */
    virtual bool bGetBinary(const CGxString& key, void* buffer, uint32_t size, uint8_t fill) const = 0;

    virtual void SetTimeCode(const CGxString& key, const CGxTimeCode& value) = 0;
    virtual void SetIntQuad(const CGxString& key, const GxIntQuad& value) = 0;
    virtual void SetIntPair(const CGxString& key, const GxIntPair& value) = 0;
    virtual void SetBinary(const CGxString& key, const void* data, uint32_t size) = 0;
    /** A new entry takes the default and the weak flag too, a present one only the text or number. */
    virtual void SetValue(const CGxString& key, const CGxValue& value) = 0;
    virtual void SetString(const CGxString& key, const char* value);
    virtual void SetString(const CGxString& key, const CGxString& value) = 0;
    virtual void SetUInt64(const CGxString& key, uint64_t value) = 0;
    virtual void SetBool(const CGxString& key, bool value) = 0;
    virtual void SetDouble(const CGxString& key, double value) = 0;
    virtual void SetByte(const CGxString& key, uint8_t value) = 0;
    virtual void SetInt(const CGxString& key, int32_t value) = 0;
    virtual void SetUInt(const CGxString& key, uint32_t value) = 0;
    virtual void SetColor(const CGxString& key, uint32_t value) = 0;

    /** Replaces the values by the stored ones. After a failure they are as before. */
    virtual bool bLoad() = 0;
    /** Writes the keys sorted by name, or in the order of their hashes. */
    virtual bool bSave(bool sorted) = 0;

    // Positions follow the hashes of the keys, and shift when an entry comes or goes. Null means that there is none.
    virtual uint32_t nGetCount() const;
    virtual const CGxValue* poFindValue(const CGxString& key) const;
    virtual CGxValue* poFindValue(const CGxString& key);
    virtual const CGxValue* poGetValueAt(uint32_t position) const;
    virtual CGxValue* poGetValueAt(uint32_t position);
    /** Removes the entry and hands its value over. */
    virtual std::unique_ptr<CGxValue> poDetachValueAt(uint32_t position);
    /** Removes the values. The objects stay. */
    virtual void RemoveAll();
    virtual const CGxString* psGetKeyAt(uint32_t position) const;

    virtual const IGxXMLObject* poFindXMLObject(const CGxString& key) const;
    virtual IGxXMLObject* poFindXMLObject(const CGxString& key);
    /** The store releases the object when it ends. An earlier object of the key is dropped without being released;
     *  null only does that. */
    virtual bool RegisterXMLObject(const CGxString& key, IGxXMLObject* object);
    /** The caller takes the object back. */
    virtual IGxXMLObject* poUnregisterXMLObject(const CGxString& key);

    /** Removes the values whose keys start with `prefix`, to which no dot is added. */
    void RemoveBranch(const CGxString& prefix);
    /** Copies "<sourcePrefix>.X" to "<destinationPrefix>.X", also within one store. False when there was nothing. */
    bool bCopyBranch(CGxStorage& destination, CGxString sourcePrefix, const CGxString& destinationPrefix) const;
    /** Copies "<sourcePrefix>.X" to "<destinationPrefix>X", without a dot. False when there was nothing. */
    bool bCopyBranchToPropertyList(CGxPropertyList& destination, CGxString sourcePrefix,
                                   const CGxString& destinationPrefix) const;
    /** Stores each entry named "<filter>X" under "<destinationPrefix>X". An empty filter matches only an empty name. */
    void ImportPropertyList(const CGxPropertyList& source, CGxString destinationPrefix, const CGxString& filter);

protected:
    CGxStorage();
};
