#pragma once

#include "foundation/GxIndex.h"
#include "foundation/GxMutex.h"
#include "foundation/GxString.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

class CGxError;
class CGxTimeCode;
class CGxValue;
class CGxXMLFile;

/** Named values, such as the metadata of a frame. Names and prefixes compare without regard to case.
 *
 *  A weak value is a default: it gives way to a strong one when lists are merged. Entries come in the order of a
 *  CGxIndex. Every operation locks the list, so any thread may call it; a value or text that it hands out lives until
 *  its entry is replaced or removed. An empty list allocates nothing. */
class CGxPropertyList {
public:
    CGxPropertyList();
    virtual ~CGxPropertyList();
    CGxPropertyList(const CGxPropertyList&) = delete;
    CGxPropertyList& operator=(const CGxPropertyList&) = delete;

    /// Stores the value under its own name, in place of an earlier one.
    void AddValue(std::unique_ptr<CGxValue> value);
    void RemoveValue(const CGxString& name);
    /// Removes the values whose text is empty.
    void RemoveEmptyValues();
    /// Makes the values weak whose names begin with `prefix`; all of them for an empty one.
    void MarkWeak(const CGxString& prefix);

    /** Copies the values of `source` that are missing here or outrank ours: strong beats weak, and with `override` the
     *  source also wins among equals. A prefix keeps only the names that begin with it, or with `excludePrefix` only
     *  the others. It never holds both locks at once. */
    void Merge(const CGxPropertyList& source, bool override, const CGxString& prefix = CGxString(),
               bool excludePrefix = false);
    /// Merge for the names that both lists have. Holds both locks: two threads must not do it in both directions.
    void UpdateExisting(const CGxPropertyList& source, bool override);
    /// Exchanges the values of two lists. Locks as UpdateExisting does.
    void Swap(CGxPropertyList& other) {
        const CGxScopedLock ours(mMutex), theirs(other.mMutex);
        mEntries.Swap(other.mEntries);
        mChecksum = other.mChecksum = std::nullopt;
    }

    /// The value of a name, or null. Only its weak flag may be changed in place: the checksum would miss the rest.
    CGxValue* poFind(const CGxString& name) const;
    uint32_t nGetCount() const;
    /// Visits every value with the list locked. The visitor must not change the list.
    void ForEach(const std::function<void(const CGxValue&)>& visit) const;

    /// 0, an empty text or a timecode of all zeros when the name is missing or its value is nothing of the kind.
    int32_t nGetInt(const CGxString& name) const;
    uint32_t nGetUInt(const CGxString& name) const;
    const CGxString& sGetString(const CGxString& name) const;
    void GetTimeCode(CGxTimeCode& timeCode, const CGxString& name) const;

    /// The CRC register over the names that begin with `prefix` and their texts. It is kept until the list changes.
    uint32_t nGetChecksum(const CGxString& prefix) const;

    /// Appends a <property> element for each value. The caller writes the element around them.
    void WriteXML(CGxString& out, uint32_t indent) const;
    /** Reads the children of the element whose start tag was read last, and its end tag. A property without name or
     *  value is dropped. Null, with `error` set, at an unknown tag. The reader's CGxXMLParseError passes through. */
    static std::unique_ptr<CGxPropertyList> poReadXML(CGxXMLFile& reader, std::unique_ptr<CGxError>& error);

private:
    void CopyIfOutranking(const CGxValue& offered, bool override);

    CGxDeletingIndex<CGxValue, 0> mEntries;
    mutable std::optional<uint32_t> mChecksum;
    mutable CGxString mChecksumPrefix;
    mutable CGxMutex mMutex;
};
