#include "masks/GxMaskContour.h"

#include <algorithm>

namespace Tinctora {

using CContour = CGxShadingMask::CContour;

CContour::CContour(const CContour& other)
    : mTime(other.mTime),
      mPositive(other.mPositive),
      mSets(other.mSets),
      mEditSet(other.mEditSet),
      mGrabbedInner(other.mGrabbedInner),
      mGrabbedNext(other.mGrabbedNext),
      mWidget(other.mWidget, *this) {
    UpdateSelection(false);
}

void CContour::CallEditor() const {
    if (mEditor) mEditor->OnChanged();
}

void CContour::SetKeys(CPointPair& point) {
    point.SetKeysAtTime(mTime);
    mSets[0].fStart = std::min(mSets[0].fStart, mTime);
}

void CContour::Commit(CPointPair& point) {
    SetKeys(point);
    mGeometryValid = false;
}

uint32_t CContour::nGetMemoryUsage() const {
    constexpr size_t kVector = 16, kSample = 64, kNode = 24, kListsOfContour = 6, kEdge = 40, kPrimitive = 40;
    constexpr size_t kSet = 80, kPlacement = 64;
    const size_t nodes = mSets.size() + kListsOfContour + mOutline.size() + mPrimitives.size() + mCombinedVertices;
    size_t bytes = kVector * mCombinedVertices + kSample * mOutline.size() + kNode * nodes + kEdge * mEdges.capacity() +
                   kPrimitive * mPrimitives.size();
    for (const SPointSet& set : mSets) {
        bytes += kSet + kPlacement * set.placements.size();
        for (const CPointPair& point : set.points) bytes += point.nGetMemoryUsage();
    }
    return uint32_t(bytes);
}

} // namespace Tinctora
