/*
 * Connects the client's sinks and filters to the component set's filter chains. Each New function
 * hands over the client's pointer with a set of callbacks, through which the component set later
 * writes, closes and finally deletes it. CKUBFilter keeps the reference count of any filter, the
 * client's or not.
 */
#include "component_layer/KUBFilter.h"

#include "component_layer/Callback.h"
#include "tables/KUBFilterInterface.h"

namespace KUB_T_MT {

namespace {

using I = KUBFilterInterface;

// Written against the base class and used for all three kinds of client; virtual dispatch reaches
// the override. The same holds for kDelete.
constexpr auto kWrite = Callback<&KUBClientDataSink::Write, Guard::kValue>();
constexpr auto kClose = Callback<&KUBClientFilter::Close, Guard::kNotification>();
constexpr auto kGetPostScriptFilter = Callback<&KUBClientFilter::GetPostScriptFilter, Guard::kNotification>();
constexpr auto kDelete = &DeleteCallback<KUBClientDataSink>;

} // namespace

CKUBFilter::CKUBFilter(Handle filter, bool adopt) : mFilter(filter) {
    // An adopted handle already brings the reference that the destructor gives back; any other
    // needs one added. Null is accepted and never counted.
    if (filter && !adopt) Call(I::AddRef, filter);
}

CKUBFilter::~CKUBFilter() {
    if (mFilter) CallIfFilled(I::Release, mFilter);
}

Handle NewClientDataSink(std::unique_ptr<KUBClientDataSink> client) {
    // Checked before the release below, so that the unique_ptr still deletes the client when the
    // interface is absent.
    if (!StaticTable<I>::Init()) return nullptr;
    return Call(I::NewClientDataSink, kOut, client.release(), kWrite, kDelete);
}

Handle NewClientFilter(std::unique_ptr<KUBClientFilter> client, const CKUBFilter& target) {
    if (!StaticTable<I>::Init()) return nullptr;
    return Call(I::NewClientFilter, kOut, target, client.release(), kWrite, kClose, kGetPostScriptFilter, kDelete);
}

Handle NewClientJPEGFilter(std::unique_ptr<KUBClientJPEGFilter> client, const CKUBFilter& target) {
    if (!StaticTable<I>::Init()) return nullptr;
    return Call(I::NewFilterJPEG, kOut, target, client.release(), kWrite, kClose, kGetPostScriptFilter, kDelete,
                Callback<&KUBClientJPEGFilter::SetImageParameters, Guard::kNotification>(),
                Callback<&KUBClientJPEGFilter::SetCompressionParameters, Guard::kNotification>());
}

// The target is borrowed from the filter, so the result adds its own reference and may outlive the
// filter's hold on it.
CKUBFilter PeekFilterTarget(const CKUBFilter& filter) { return {CallIfAvailable(I::PeekTarget, filter), kCounted}; }

} // namespace KUB_T_MT
