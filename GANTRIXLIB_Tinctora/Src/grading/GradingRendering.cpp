// A document becomes an operator string, a picture or a baked table. This calls upward, into the CPU engine.

#include "grading/GradingRules.h"

#include "cpu_compositing/GxBakeGradingLUT.h"
#include "cpu_compositing/GxCPUCompositingEngine.h"
#include "frame_buffers/GxFrameBuffer.h"
#include "grading/GxGradingRules.h"
#include "masks/GxShadingMask.h"
#include "shaders/GxChangeQueue.h"
#include "shaders/GxMaskRasterMutex.h"
#include "shaders/GxSimpleCompDataProvider.h"

#include <atomic>
#include <charconv>

namespace Tinctora {

namespace {

using Key = CGxGradingParamStorage;

// The operator string and the provider must use the same name for the picture, or the engine would
// not find it.
constexpr char kFrame[] = "frame";

CGxRef<Key> poCopy(const Key& key) { return CGxRef<Key>::Adopt(new Key(key)); }

/// Binds the grading, and answers its token.
CGxString sBind(CGxSimpleCompDataProvider& provider, Key& grading) {
    // The token is the grading's name behind a bar; by that name the provider finds the grading
    // again when the string is carried out.
    provider.bSetGradingStorage(grading.sGetName(), &grading);
    return "|" + grading.sGetName();
}

/// The key as the view shows it: itself, its substitute, or a copy where something must change for this render.
CGxRef<Key> poShow(Key& key, bool isLeft, double time, const SGxEditingView& view) {
    Key& source = &key == view.poReplaced && view.poSubstitute ? *view.poSubstitute : key;
    const bool isSubstitute = &source == view.poSubstitute;
    // The layer to gray out may be named by the key itself or by the key that the substitute
    // stands in for.
    const bool graysOut = &source == view.poEdited || (isSubstitute && view.poEdited == view.poReplaced);
    const bool hasSolo = isLeft && view.nSoloLayer != SGxEditingView::kNoSolo;
    // Sharing spares a copy and keeps the address the same from one frame to the next, which
    // CSplitKeys::bStandsFor needs to go on using its parts.
    if (!graysOut && !hasSolo && !(isLeft && isSubstitute) && !source.bHasAnimatedMask())
        return CGxRef<Key>::Share(&source);

    const CGxRef<Key> copy = poCopy(source);
    // Layers are counted from the last one of the colour group, so with a group that ends before
    // 12, number 1 is layer 12. For an end of 0 the subtraction wraps and the addition wraps back:
    // number 1 is layer 0.
    const uint32_t beforeFirst = copy->nGetColorGroupEnd() - 1, solo = beforeFirst + view.nSoloLayer;
    // Alone, the solo layer is the only one active. With bSoloThrough all layers before it stay on
    // too, the colour group included.
    for (uint32_t i = 0; hasSolo && i < copy->nGetLayerCount(); ++i)
        copy->SetLayerActive(i, i == solo || (view.bSoloThrough && i < solo));
    // The caller follows one key by its address, which has to move to the copy because that is
    // what gets rendered.
    if (view.ppoFollowed && *view.ppoFollowed == &source) *view.ppoFollowed = copy.poGet();
    copy->SetMaskTime(time);
    if (Key::Layer* layer = graysOut ? copy->poGetWritableLayer(beforeFirst + view.nGrayOutLayer) : nullptr) {
        layer->SetDouble(kGxGrayOut, view.nGrayOut, "");
        layer->SetDouble("NeutralGray", view.fNeutralGray, "");
    }
    return copy;
}

bool bRenderInPlace(CGxCPUCompositingEngine& engine, const CGxString& operators, CGxSimpleCompDataProvider& provider,
                    CGxFrameBuffer& frame, double scale, uint32_t version) {
    // The same buffer is source and target, so the result replaces the picture.
    provider.bSetFrameBuffer(kFrame, &frame);
    const GxPoint size = {int32_t(frame.nGetWidth()), int32_t(frame.nGetHeight())}, origin = {};
    return engine.bRender(operators, &provider, size, size, &origin, &frame, /*reserved=*/0,
                          SGxEditingView::kNeutralGray, /*eye=*/0, /*bank=*/0, /*useReadout=*/false, scale, version);
}

// The string is taken by value because it is used up token by token. Tokens that name no grading,
// such as the picture, are passed over.
bool bNamesBadTexture(CGxString operators, const CGxSimpleCompDataProvider& provider) {
    for (CGxString token; operators.bExtractToken("|", token);)
        if (Key* grading = provider.poGetGradingStorage(token); grading && std::atomic_ref(grading->nBadTexture))
            return true;
    return false;
}

// The caller owns the table, and gets null when nothing could be baked.
std::unique_ptr<float[]> pfBake(const Key& grading, uint32_t size, const CGxList<CGx3DLUT>* luts) {
    CGxCPUCompositingEngine engine;
    return std::unique_ptr<float[]>(
        pfGxBakeGradingLUT(&engine, grading, /*is3D=*/true, size, nullptr, GxAxisOrder::kRGB, "", luts));
}

} // namespace

/** Two keys, parted into the colour group that they have in common and what each has behind it. Kept from one render to
 *  the next, so that engines need not build their layers again for every frame of a blend. */
class CGrading::CSplitKeys {
public:
    CSplitKeys(const Key& left, const Key& right)
        : poGroup(left.poExtractColorGroup()), poLeft(poCopy(left)), poRight(poCopy(right)), mSources{&left, &right} {
        // The group is applied once, before the blend, so neither side may hold it again.
        poLeft->RemoveColorGroup();
        poRight->RemoveColorGroup();
        // The originals are watched, not the copies, and with them their layers and masks, since a
        // change in any of these makes the copies outdated.
        for (const Key* key : mSources) {
            mChanges.Watch(key);
            for (const Layer* layer : key->GetLayers()) {
                mChanges.Watch(layer);
                if (const CGxShadingMask* mask = layer->poFindShadingMask()) mChanges.Watch(mask);
            }
        }
    }

    /// After false it is of no more use.
    bool bStandsFor(const Key& left, const Key& right) {
        return mSources[0] == &left && mSources[1] == &right && mChanges.TakeChanged().empty();
    }

    const CGxRef<Key> poGroup, poLeft, poRight;

private:
    const std::array<const Key*, 2> mSources;
    CGxChangeQueue mChanges;
};

// Sets the animation to `time`, and the right key and the blend are then read for that time. The
// callers hold mMutex, so that no other thread moves the time in between.
CGrading::Key& CGrading::GetLeftKeyAt(double time) const {
    CGxGradingAnimation::CData& keys = mAnimation->GetData();
    for (const CGxRef<Key>& key : keys.GetKeys()) {
        // Only a key with another version is changed and announced, so repeated calls do not make
        // engines rebuild it.
        if (key->nAlgorithmVersion == mVersion) continue;
        key->nAlgorithmVersion = mVersion;
        GxGetGradingDistributor().BroadcastChanged(key.poGet());
    }
    keys.SetTime(time);
    return *keys.poGetLeftKey();
}

void CGrading::AddLUTsTo(CGxSimpleCompDataProvider& provider) const {
    for (CGx3DLUT* lut : mLUTs) provider.AddLUT(*lut);
}

// Appends to `operators` and binds what it names in `provider`. At one key this is a single token.
// Between two keys with a colour group, a blend of 0.25 gives the group, then *push, left, *pop,
// right and *fade 0.25.
void CGrading::BuildOperatorString(CGxString& operators, CGxSimpleCompDataProvider& provider, double time,
                                   const SGxEditingView& view) const {
    // Taken before the mask mutex; any code that needs both has to keep this order.
    const CGxScopedLock lock(mMutex);
    // An engine on another thread may be building the shape of a mask that is read or copied here.
    const std::scoped_lock masks(GxGetMaskRasterMutex());
    AddLUTsTo(provider);
    CGxRef<Key> left = poShow(GetLeftKeyAt(time), /*isLeft=*/true, time, view);
    const CGxString leftToken = sBind(provider, *left);
    Key* const rightKey = mAnimation->GetData().poGetRightKey();
    // Without a right key the left one takes its place, so the code below needs no special case.
    CGxRef<Key> right = rightKey ? poShow(*rightKey, /*isLeft=*/false, time, view) : left;
    const CGxString rightToken = sBind(provider, *right);

    const double blend = mAnimation->GetData().dGetBlend();
    // Close to either end one key is enough, which spares the second render and the fade.
    if (blend < kGxGradingTolerance || blend > 1 - kGxGradingTolerance) {
        operators += blend < kGxGradingTolerance ? leftToken : rightToken;
        return;
    }
    if (left->bStartsWithColorGroup()) {
        // The parts are built again only when other keys are shown or something in them has
        // changed.
        if (!mSplitKeys || !mSplitKeys->bStandsFor(*left, *right))
            mSplitKeys = std::make_shared<CSplitKeys>(*left, *right);
        operators += sBind(provider, *mSplitKeys->poGroup);
        // The split copies take the place of the whole keys, whose group has already been written
        // to the string.
        left = mSplitKeys->poLeft;
        right = mSplitKeys->poRight;
    }
    constexpr unsigned kDecimals = 15;
    operators += "|*push" + sBind(provider, *left) + "|*pop" + sBind(provider, *right) + "|*fade " +
                 CGxString(blend, kDecimals, /*bNoLeadingZero=*/false, /*bTrimZeros=*/true);
}

void CGrading::NoteBadTextures(const CGxString& operators, const CGxSimpleCompDataProvider& provider,
                               double time) const {
    if (!bNamesBadTexture(operators, provider)) return;
    const CGxScopedLock lock(mMutex);
    // The flag may have been raised on a copy or a split key that was made for the render. Here it
    // reaches the key that the document keeps.
    std::atomic_ref(GetLeftKeyAt(time).nBadTexture) = 1;
}

bool CGrading::bRenderCPU(CGxCPUCompositingEngine& engine, CGxFrameBuffer& frame, double time, double scale) const {
    CGxSimpleCompDataProvider provider;
    CGxString operators = kFrame;
    BuildOperatorString(operators, provider, time);
    // No lock of the document is held while the engine runs, as BuildOperatorString has given it
    // back. The bad textures can only be asked for after this.
    const bool rendered = bRenderInPlace(engine, operators, provider, frame, scale, mVersion);
    NoteBadTextures(operators, provider, time);
    return rendered;
}

// Applies the input LUT without the rest of the grading. A missing or bypassed layer counts as
// success and leaves the picture as it is.
bool CGrading::bRenderInputLUT(CGxFrameBuffer& frame) const {
    const Layer* const layer = poFindLayer(GxParameter::kLUT);
    if (!layer || layer->bIsBypassed(/*ignoreGrayOut=*/true)) return true;
    // The layer is copied into a key of its own, so the flag for a bad texture tells of this layer
    // alone.
    const auto alone = CGxRef<Key>::Adopt(new Key);
    alone->nAppendLayer(std::make_unique<Layer>(*layer));
    CGxCPUCompositingEngine engine;
    CGxSimpleCompDataProvider provider;
    AddLUTsTo(provider);
    return bRenderInPlace(engine, kFrame + sBind(provider, *alone), provider, frame, /*scale=*/1, mVersion) &&
           !alone->nBadTexture;
}

// The text is empty when baking fails. Each line holds the three values of one entry, so a size of
// 2 gives 24 values on 8 lines.
CGxString CGrading::sExportCube(uint32_t size, double time) const {
    const CGxScopedLock lock(mMutex);
    const std::unique_ptr<float[]> baked = pfBake(GetLeftKeyAt(time), size, &mLUTs);
    if (!baked) return {};
    constexpr int kDecimals = 6;
    CGxString text = "LUT_3D_SIZE " + CGxString(size) + "\r\n";
    // Starting with size_t makes the whole product wide; in 32 bits it would overflow for sizes
    // above 1127.
    for (size_t i = 0; i < size_t{3} * size * size * size; ++i) {
        char digits[64]; // the largest float has 39 before the point
        // to_chars writes a point whatever the locale, which a stream or printf would not promise.
        const auto end = std::to_chars(digits, std::end(digits), baked[i], std::chars_format::fixed, kDecimals).ptr;
        text.Append(digits, unsigned(end - digits));
        text += i % 3 == 2 ? "\r\n" : " ";
    }
    return text;
}

// The text is kept and built again only when it is empty or the time differs. The reference is to
// the member, so a later call with another time changes what the caller sees.
const CGxString& CGrading::sGetLookText(double time) {
    constexpr uint32_t kLookLUTSize = 8;
    const CGxScopedLock lock(mMutex);
    if (mLookText.bIsEmpty() || time != mLookTime)
        poShow(GetLeftKeyAt(time), /*isLeft=*/true, time, {})->WriteLookXML(mLookText, nullptr, kLookLUTSize, &mLUTs);
    mLookTime = time;
    return mLookText;
}

bool Key::WriteLookXML(CGxString& out, CGxShadingMask* mask, uint32_t lutSize, const CGxList<CGx3DLUT>* luts) {
    // First without the table: this gives the selected layer its mask, which has a say in what is baked.
    WriteLookText(out, mask, 0, nullptr);
    // The second text replaces the first and needs no mask any more. If the size is 0 or baking
    // fails, the text without a table stands, and the answer is still true.
    if (const auto baked = lutSize > 0 ? pfBake(*this, lutSize, luts) : nullptr)
        WriteLookText(out, nullptr, lutSize, baked.get());
    return true;
}

} // namespace Tinctora
