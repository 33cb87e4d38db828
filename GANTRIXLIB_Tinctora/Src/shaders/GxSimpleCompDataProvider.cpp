#include "shaders/GxSimpleCompDataProvider.h"

#include "frame_buffers/GxFrameBuffer.h"
#include "grading/Gx3DLUT.h"
#include "grading/GxFraming.h"
#include "grading/GxGradingParamStorage.h"
#include "masks/GxFloatingWindow.h"
#include "masks/GxShadingMask.h"
#include "shaders/GxFrameCache.h"

#include <algorithm>
#include <chrono>
#include <thread>

using namespace Tinctora;

namespace {

constexpr uint32_t kDeliveryTimeoutMs = 0x7FFFFFFF;

template <class T, int K>
bool bAddOnceOrRemove(CGxIndex<T, K>& index, const CGxString& name, T* object) {
    return !object != !index.poFind(name) && index.bSet(name, object);
}

template <class T>
bool bAddOnceOrRemoveCounted(CGxIndex<T, 0>& index, const CGxString& name, T* object) {
    const CGxSharedObject* const before = index.poFind(name);
    if (!bAddOnceOrRemove(index, name, object)) return false;
    object ? object->AddRef() : before->Release();
    return true;
}

template <class T>
void ReleaseAll(const CGxIndex<T, 0>& index) {
    for (const auto& entry : index) entry.poElement->Release();
}

bool bIsPath(const CGxString& name) { return name.nFindOneOf("\\/") >= 0; }

void MergeLateProperties(CGxFrameBuffer& frame, const CGxPropertyList& properties) {
    frame.oProperties.Merge(properties, true);
    if (CGxValue* const aspect = frame.oProperties.poFind("Internal.AspectRatioCorrection")) {
        aspect->SetWeak(true);
        frame.UpdateAspectRatioCorrection();
    }
    if (CGxValue* const size = frame.oProperties.poFind("Internal.RenderSize")) size->SetWeak(true);
}

/// A document keeps one LUT for all the layers whose paths lead to its file, however they are spelt.
CGxString sNormalized(CGxString path) {
    path.NormalizePath();
    return path;
}

} // namespace

CGxSimpleCompDataProvider::CGxSimpleCompDataProvider(IGxFrameCache* frameCache) : mFrameCache(frameCache) {}

CGxSimpleCompDataProvider::~CGxSimpleCompDataProvider() {
    for (const auto& entry : mCacheEntries) mFrameCache->Release(entry.poElement);
    ReleaseAll(mGradings);
    ReleaseAll(mMasks);
    ReleaseAll(mWindows);
}

bool CGxSimpleCompDataProvider::bSetFrameBuffer(const CGxString& name, const CGxFrameBuffer* frame) {
    return bSetFrameBuffer(name, frame, nullptr);
}

bool CGxSimpleCompDataProvider::bSetFrameBuffer(const CGxString& name, const CGxFrameBuffer* frame,
                                                std::unique_ptr<CGxPropertyList> properties) {
    if (!mFrameCache) return mFrames.bSet(name, frame);

    if (const CGxFrameCacheEntry* const entry = mFrameCache->poRegister(name, frame, properties.get())) {
        KeepCacheEntry(name, entry);
        return true;
    }
    mPendingNames.push_back(name);
    if (properties) {
        const CGxPropertyList* const earlier = mPendingProperties.poFind(name);
        mPendingProperties.bSet(name, properties.release());
        delete earlier;
    }
    return true;
}

void CGxSimpleCompDataProvider::KeepCacheEntry(const CGxString& name, const CGxFrameCacheEntry* entry) {
    const CGxFrameCacheEntry* const earlier = mCacheEntries.poFind(name);
    mCacheEntries.bSet(name, entry);
    if (earlier) mFrameCache->Release(earlier);
}

void CGxSimpleCompDataProvider::ResolvePendingFrames() {
    for (const CGxString& name : std::exchange(mPendingNames, {})) {
        const CGxFrameCacheEntry* entry;
        while (!(entry = mFrameCache->poDeliver(name, kDeliveryTimeoutMs)))
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        KeepCacheEntry(name, entry);

        const std::unique_ptr<CGxPropertyList> properties(mPendingProperties.poFind(name));
        mPendingProperties.bSet(name, nullptr);
        if (properties && entry->poFrameBuffer) MergeLateProperties(*entry->poFrameBuffer, *properties);
    }
}

bool CGxSimpleCompDataProvider::bSetGradingStorage(const CGxString& name, CGxGradingParamStorage* grading) {
    return bAddOnceOrRemoveCounted(mGradings, name, grading);
}

bool CGxSimpleCompDataProvider::bSetShadingMask(const CGxString& name, CGxShadingMask* mask) {
    return bAddOnceOrRemoveCounted(mMasks, name, mask);
}

bool CGxSimpleCompDataProvider::bSetFloatingWindow(const CGxString& name, CGxFloatingWindow* window) {
    return bAddOnceOrRemoveCounted(mWindows, name, window);
}

bool CGxSimpleCompDataProvider::bSetVideoFrame(const CGxString& name, VideoFrameRef* frame) {
    return bAddOnceOrRemove(mVideoFrames, name, frame);
}

void CGxSimpleCompDataProvider::SetLUT(const CGxString& name, CGx3DLUT* lut) {
    bIsPath(name) ? bAddOnceOrRemove(mLUTsByPath, sNormalized(name), lut) : bAddOnceOrRemove(mLUTsByName, name, lut);
}

void CGxSimpleCompDataProvider::AddLUT(CGx3DLUT& lut) {
    for (const CGxString* name : {&lut.sGetFilePath(), &lut.sGetName()})
        if (!name->bIsEmpty()) SetLUT(*name, &lut);
}

void CGxSimpleCompDataProvider::SetOperatorList(const CGxString& operators, const CGxString& suffix, uint8_t eye) {
    mOperatorLists[eye != 0] = operators;
    mOperatorSuffix = suffix;
}

void CGxSimpleCompDataProvider::SetFraming(CGxFraming* framing) { mFraming = CGxRef<CGxFraming>::Share(framing); }

CGxString CGxSimpleCompDataProvider::sGetOperatorList(bool withSuffix, uint8_t eye) const {
    const CGxString& list = mOperatorLists[eye != 0 && !mOperatorLists[1].bIsEmpty()];
    return withSuffix ? list + mOperatorSuffix : list;
}

bool CGxSimpleCompDataProvider::bHasMarkedFrameBuffer() const {
    return std::any_of(mFrames.begin(), mFrames.end(),
                       [](const auto& entry) { return entry.poElement->oColorInfo.bCameraLog; });
}

const CGxFrameBuffer* CGxSimpleCompDataProvider::poGetFrameBuffer(const CGxString& name) const {
    if (const CGxFrameBuffer* const frame = mFrames.poFind(name)) return frame;
    const CGxFrameCacheEntry* const entry = mCacheEntries.poFind(name);
    return entry ? entry->poFrameBuffer : nullptr;
}

CGx3DLUT* CGxSimpleCompDataProvider::poGetLUT(const CGxString& name) const {
    return bIsPath(name) ? mLUTsByPath.poFind(sNormalized(name)) : mLUTsByName.poFind(name);
}

CGxGradingParamStorage* CGxSimpleCompDataProvider::poGetGradingStorage(const CGxString& name) const {
    return mGradings.poFind(name);
}

CGxShadingMask* CGxSimpleCompDataProvider::poGetShadingMask(const CGxString& name) const { return mMasks.poFind(name); }

CGxFloatingWindow* CGxSimpleCompDataProvider::poGetFloatingWindow(const CGxString& name) const {
    return mWindows.poFind(name);
}

bool CGxSimpleCompDataProvider::bHasGradingStorage(const CGxGradingParamStorage* grading) const {
    return std::any_of(mGradings.begin(), mGradings.end(),
                       [grading](const auto& entry) { return entry.poElement == grading; });
}

IGxCompDataProvider::VideoFrameRef* CGxSimpleCompDataProvider::poGetVideoFrame(const CGxString& name) const {
    return mVideoFrames.poFind(name);
}
