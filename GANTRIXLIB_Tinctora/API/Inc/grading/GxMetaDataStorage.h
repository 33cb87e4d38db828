#pragma once

#include "foundation/GxIndex.h"
#include "foundation/GxUndoableObject.h"
#include "foundation/GxUniqueObject.h"
#include "services/GxValue.h"

#include <memory>

namespace Tinctora {

/** Values under names that ignore case, in the order of the names' hashes.
 *
 *  They lie in a block that copies and undo snapshots share until one of them writes. A pointer to a value holds until
 *  the next operation that writes. Any thread may take and release snapshots; one at a time changes the values. */
class CGxMetaDataStorage : public CGxUniqueObject, public CGxUndoableObject, public CGxRunTimeTypeInfo {
public:
    /// Owns its values.
    class CData : public CGxIndex<CGxValue, 0>, public CGxUndoData {
    public:
        CData();
        CData(const CData& other);
        ~CData() override;

        virtual CGxRef<CData> poClone() const;
        /// Each holder counts its share.
        uint32_t nGetUndoSize() const override;
        /// Under its own name, in place of the value that was there.
        CGxValue* poStore(std::unique_ptr<CGxValue> value);
    };

    CGxMetaDataStorage();
    explicit CGxMetaDataStorage(CGxRef<CData> data);
    /// Shares the other's values.
    CGxMetaDataStorage(const CGxMetaDataStorage& other);
    CGxMetaDataStorage& operator=(const CGxMetaDataStorage&) = delete;

    /// The default travels with the value, and tells whether it has been changed. One that begins with "N" says that
    /// the value never counts as changed; an empty one, that it always does.
    virtual void SetDouble(const CGxString& name, double value, const CGxString& defaultText);
    virtual void SetString(const CGxString& name, const CGxString& text, const CGxString& defaultText);
    /// As CGxString::bMatchWildcards takes them: "__*;Tab?".
    virtual void RemoveValues(const CGxString& patterns);

    /// Null when there is none.
    virtual const CGxValue* poGetValue(const CGxString& name) const;
    virtual const CGxValue* poGetValueAt(uint32_t index) const;
    /// A missing value is copied from `defaults`, when that is given and has it.
    virtual CGxValue* poGetWritableValue(const CGxString& name, const CGxMetaDataStorage* defaults);
    virtual CGxValue* poGetWritableValueAt(uint32_t index);

    /// Read the value, or store the caller's when there is none. A text that is no number reads as 0.
    virtual void GetDouble(const CGxString& name, double& value, const CGxString& defaultText);
    virtual void GetString(const CGxString& name, CGxString& text, const CGxString& defaultText);

    /// An empty block of the class that this storage holds. poSetUndoData with it starts the storage afresh.
    virtual CGxRef<CData> poCreateData() const;

    uint32_t nGetValueCount() const { return mData->nGetCount(); }
    void MakeDataUnique();

    CGxUndoData* poGetUndoData() override;
    void poSetUndoData(CGxUndoData* data) override;

    /// One line without the defaults: gamma="1.2";my$$_name="a $$'quoted$$' word";
    CGxString sToString() const;
    /// Null when the text holds no value.
    static std::unique_ptr<CGxMetaDataStorage> poFromString(const CGxString& text);

protected:
    CGxRef<CData> mData;
};

} // namespace Tinctora
