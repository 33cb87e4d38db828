#pragma once

#include "foundation/GxSortedSearch.h"
#include "grading/GxGradingParamStorage.h"
#include "masks/GxKeyframeEditorInterface.h"

#include <memory>
#include <span>
#include <vector>

class CGxError;

namespace Tinctora {

/** A grading that changes over time: whole gradings as keys. At any time the picture is that of the left key, blended
 *  towards that of the right one.
 *
 *  Times within 1e-9 are one time. Undo snapshots share the keys until the animation changes; it then goes on with
 *  copies. One thread at a time. GxGetGradingAnimationDistributor() hears NotifyChanged, and when an animation goes. */
class CGxGradingAnimation : public CGxKeyframeEditorInterface, public CGxUndoData {
public:
    using Key = CGxRef<CGxGradingParamStorage>;
    static constexpr uint32_t kNoKey = 0xFFFFFFFF;

    /// The keys in time order, and where the current time lies among them. Every operation keeps that up to date.
    class CData : public CGxUndoData {
    public:
        /// With one key, an empty grading unless one is given, at time 0.
        explicit CData(Key key = nullptr);
        /// Copies every key.
        CData(const CData& other);
        uint32_t nGetUndoSize() const override;

        // The current time

        void SetTime(double time);
        /// For whoever has changed a key's settings.
        void UpdateBlend();
        double dGetTime() const { return mTime; }
        /// The key at or before the time, else the first; null only without keys.
        CGxGradingParamStorage* poGetLeftKey() const { return poGetKey(mKeyIndex); }
        uint32_t nGetKeyIndex() const { return mKeyIndex; }
        /// Null, with a blend of 0, while the left key holds.
        CGxGradingParamStorage* poGetRightKey() const { return mBlends ? poGetKey(mKeyIndex + 1) : nullptr; }
        double dGetBlend() const { return mBlend; }
        bool bIsOnKey() const;

        // Finding keys

        uint32_t nGetKeyCount() const { return uint32_t(mKeys.size()); }
        std::span<const Key> GetKeys() const { return mKeys; }
        /// Null past the end.
        CGxGradingParamStorage* poGetKey(uint32_t index) const {
            return index < mKeys.size() ? mKeys[index].poGet() : nullptr;
        }
        /// Whatever the mode, a key at exactly that time is the answer.
        static uint32_t nSearchKey(double time, std::span<const Key> keys, EGxSearchMode mode);
        /// Of two that are equally near, the earlier.
        uint32_t nFindNearestKey(double time) const;
        /// `kNoKey` unless the nearest key lies at that time.
        uint32_t nFindKeyAt(double time) const;
        bool bFindKeyOfLayer(const CGxShaderParamStorage* layer, uint32_t* index = nullptr) const;
        bool bFindKeyOfMask(const CGxShadingMask* mask, uint32_t* index = nullptr) const;
        double dGetFirstKeyTime() const;
        /// `hold` tells that this key does not tween. Without a later key, `time - 1`.
        double dGetNextKeyTime(double time, bool& hold) const;
        bool bHasToAlpha() const;
        /// False for a lone key at time 0 whose masks stand still.
        bool bDependsOnTime() const;

        // Changing keys

        /// These two answer the index; -1 when memory runs out.
        int InsertKeySorted(Key key, bool afterEqual);
        int nAppendKey(Key key);
        /// Null past the end. The only way to a block without keys, which a reader then fills.
        Key poDetachKeyAt(uint32_t index);
        /// The key, or an empty grading for null, takes place and time of the one that is there. Past the end it is
        /// added at its own time.
        void SetKeyAt(uint32_t index, Key key);
        /// An empty grading takes the place of the last key that goes.
        void DeleteKey(uint32_t index);
        void DeleteKeyAt(double time);
        void MoveKey(double from, double to);

        CGxString sName;

    private:
        int nInsertKey(uint32_t index, Key key);

        std::vector<Key> mKeys;
        double mTime = 0;
        uint32_t mKeyIndex = 0;
        bool mBlends = false;
        double mBlend = 0;
    };

    explicit CGxGradingAnimation(Key key = nullptr);
    /// Copies of the keys, and the same time mapping; without an editor.
    CGxGradingAnimation(const CGxGradingAnimation& other);
    CGxGradingAnimation& operator=(const CGxGradingAnimation&) = delete;
    ~CGxGradingAnimation() override;

    /// Snapshots may share the block. Setting its time is no edit; before any other change, call MakeDataUnique.
    CData& GetData() { return *mData; }
    const CData& GetData() const { return *mData; }
    void MakeDataUnique();

    CGxUndoData* poGetUndoData() override;
    /// Tells nobody, and the editor stays.
    void poSetUndoData(CGxUndoData* data) override;
    uint32_t nGetUndoSize() const override;

    bool bIsAnimated() const override { return mData->nGetKeyCount() > 1; }
    double fGetFirstKeyTime(uint32_t& kind) const override;
    double fGetNextKeyTime(double time, uint32_t& kind) const override;
    /// These two tell nobody.
    void DeleteKey(double time) override;
    void MoveKey(double from, double to) override;
    /// Brings the blend up to date, then tells the editor and the listeners.
    void NotifyChanged() override;

    /// Leaves one empty grading.
    void ResetKeys();
    void DeleteCurrentKey();
    /// On a key, switches its tweening. Elsewhere adds a tweening copy of the left key.
    void ToggleKey();
    /// Move the keys of the masks too. Without `notify` they write in place, and nobody is told.
    void ShiftKeyTimes(double offset, bool onlyIfAnimated, bool notify);
    void RemapKeyTimes(const IGxTimeMapping& mapping, bool forward, bool onlyIfAnimated, bool notify);

    /// What key times pass through when they are written. It is not owned, and may be null.
    void SetTimeMapping(const IGxTimeMapping* mapping) { mTimeMapping = mapping; }
    const IGxTimeMapping* poGetTimeMapping() const { return mTimeMapping; }

    /// Appends a "name" element, and a "keyframe" element for each key.
    void WriteAnimationXML(CGxString& out, uint32_t indent) const;
    /** Reads a "keyframe" element, from behind its start tag; the key replaces one at the same time. False changes
     *  nothing, and sets `error` for an empty element and for the older format. The reader's exception passes. */
    bool bReadKeyframeXML(CGxXMLFile& reader, std::unique_ptr<CGxError>& error);

private:
    template <class Retime>
    void RetimeKeys(bool onlyIfAnimated, bool notify, Retime retime);

    CGxRef<CData> mData;
    const IGxTimeMapping* mTimeMapping = nullptr;
};

} // namespace Tinctora
