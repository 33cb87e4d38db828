#pragma once

#include "foundation/GxIndex.h"
#include "foundation/GxSharedObject.h"
#include "shaders/GxCompDataProvider.h"

#include <memory>
#include <vector>

class CGxPropertyList;
class IGxFrameCache;
struct CGxFrameCacheEntry;

/** The inputs of one render or of a batch: the caller fills it, then engines only read it. It has no lock.
 *
 *  Names ignore case, except a LUT's name that is a path. It holds a reference to gradings, masks, windows and the
 *  framing; frames, LUTs and video frames must outlive its use. */
class CGxSimpleCompDataProvider : public IGxCompDataProvider {
public:
    /// The cache is not owned, and may be null.
    explicit CGxSimpleCompDataProvider(IGxFrameCache* frameCache = nullptr);
    CGxSimpleCompDataProvider(const CGxSimpleCompDataProvider&) = delete;
    CGxSimpleCompDataProvider& operator=(const CGxSimpleCompDataProvider&) = delete;
    ~CGxSimpleCompDataProvider() override;

    /** Replaces the frame of that name; null removes it. With a frame cache the frame goes there instead, and when it
     *  is delivered only later, `properties` are merged into it then. Always true. */
    bool bSetFrameBuffer(const CGxString& name, const CGxFrameBuffer* frame);
    bool bSetFrameBuffer(const CGxString& name, const CGxFrameBuffer* frame,
                         std::unique_ptr<CGxPropertyList> properties);

    /// These add an object unless the name is taken, or with null remove the one that is there. False when neither.
    bool bSetGradingStorage(const CGxString& name, Tinctora::CGxGradingParamStorage* grading);
    bool bSetShadingMask(const CGxString& name, Tinctora::CGxShadingMask* mask);
    bool bSetFloatingWindow(const CGxString& name, CGxFloatingWindow* window);
    bool bSetVideoFrame(const CGxString& name, VideoFrameRef* frame);
    void SetLUT(const CGxString& name, Tinctora::CGx3DLUT* lut);
    /// Under its file path, which layers carry, and under its name.
    void AddLUT(Tinctora::CGx3DLUT& lut);

    /// The suffix serves both eyes, and is appended without a separator.
    void SetOperatorList(const CGxString& operators, const CGxString& suffix, uint8_t eye);
    void SetFraming(CGxFraming* framing);

    bool bIsValid() const override { return true; }
    CGxFraming* poGetFraming() const override { return mFraming.poGet(); }
    bool bGetFlag() const override { return false; }
    /// The right eye without a list of its own has the left one's.
    CGxString sGetOperatorList(bool withSuffix, uint8_t eye) const override;
    bool bQuery() const override { return false; }
    /// The frames of the cache do not count.
    bool bHasMarkedFrameBuffer() const override;
    const CGxFrameBuffer* poGetFrameBuffer(const CGxString& name) const override;
    Tinctora::CGx3DLUT* poGetLUT(const CGxString& name) const override;
    Tinctora::CGxGradingParamStorage* poGetGradingStorage(const CGxString& name) const override;
    Tinctora::CGxShadingMask* poGetShadingMask(const CGxString& name) const override;
    CGxFloatingWindow* poGetFloatingWindow(const CGxString& name) const override;
    /// It holds none.
    CGxComplexTransformation* poGetComplexTransformation(const CGxString&) const override { return nullptr; }
    bool bHasGradingStorage(const Tinctora::CGxGradingParamStorage* grading) const override;
    VideoFrameRef* poGetVideoFrame(const CGxString& name) const override;
    /// Without a limit.
    void ResolvePendingFrames() override;

private:
    void KeepCacheEntry(const CGxString& name, const CGxFrameCacheEntry* entry);

    CGxString mOperatorLists[2];
    CGxString mOperatorSuffix;
    CGxIndex<const CGxFrameBuffer, 0> mFrames;
    CGxIndex<const CGxFrameCacheEntry, 0> mCacheEntries;
    CGxIndex<Tinctora::CGx3DLUT, 0> mLUTsByName;
    CGxIndex<Tinctora::CGx3DLUT, 1> mLUTsByPath;
    CGxIndex<Tinctora::CGxGradingParamStorage, 0> mGradings;
    CGxIndex<Tinctora::CGxShadingMask, 0> mMasks;
    CGxIndex<CGxFloatingWindow, 0> mWindows;
    CGxIndex<VideoFrameRef, 0> mVideoFrames;
    IGxFrameCache* const mFrameCache;
    std::vector<CGxString> mPendingNames;
    CGxDeletingIndex<CGxPropertyList, 0> mPendingProperties;
    Tinctora::CGxRef<CGxFraming> mFraming;
};
