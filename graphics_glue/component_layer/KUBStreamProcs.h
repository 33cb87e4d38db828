#pragma once

#include "component_layer/Wrapper.h"
#include "tables/KUBPositionableStream.h"
#include "tables/KUBRewindableStream.h"
#include "tables/KUBSimpleStream.h"

namespace KUB_T_MT {

using CKUBSimpleStreamTerminate = TDelVTabList<KUBSimpleStream>;
using CKUBRewindableStreamTerminate = TDelVTabList<KUBRewindableStream>;
using CKUBPositionableStreamTerminate = TDelVTabList<KUBPositionableStream>;

/// Each gives a wrapper the table of one kind of stream for the handle that it holds, or raises "invalid container".
template <class... Listed>
void GetSimpleStreamProcs(TWrapper<Listed...>& stream) {
    stream.template CompleteTable<KUBSimpleStream>();
}
template <class... Listed>
void GetRewindableStreamProcs(TWrapper<Listed...>& stream) {
    stream.template CompleteTable<KUBRewindableStream>();
}
template <class... Listed>
void GetPositionableStreamProcs(TWrapper<Listed...>& stream) {
    stream.template CompleteTable<KUBPositionableStream>();
}

} // namespace KUB_T_MT
