#include "graphics_manager/QRMNewVirtualImage.h"

#include "component_layer/Callback.h"

namespace KUB_T_MT {

namespace {

using Iterator = CQRMVirtualImageIteratorData;
using Producer = CQRMVirtualImageProducerData;

/// The error that `body` returns or throws, with a reference for the manager.
template <class Body>
Error GuardResult(Body body) {
    Error returned = nullptr;
    const Error thrown = GuardValue([&] { returned = body().NewReference(); });
    return thrown ? thrown : returned;
}

template <class Class, class Wrapper, CKUBError (Class::*fill)(Wrapper&)>
Error HandOverFilled(Client client, Handle* output) {
    return GuardResult([&] {
        Wrapper wrapper;
        const CKUBError error = (static_cast<Class*>(client)->*fill)(wrapper);
        *output = wrapper.HandOver();
        return error;
    });
}

Error GetTile(Client client, Handle* tile) {
    *tile = nullptr;
    return HandOverFilled<Iterator, CQRMVirtualImageTile, &Iterator::GetTile>(client, tile);
}

Error Produce(Client client, Handle* image, U32 a, Word v1, Word v2, Word v3, Handle* iterator, Word v4, U32* n) {
    return GuardResult([&] {
        CQRMImage imageWrapper(*image, kCounted);
        CQRMVirtualImageIterator proxy;
        *n = 0;
        *image = *iterator = nullptr;
        const CKUBError error = static_cast<Producer*>(client)->Produce(imageWrapper, a, v1, v2, v3, proxy, v4, n);
        *image = imageWrapper.HandOver();
        *iterator = proxy.HandOver();
        return error;
    });
}

Error IsJPEGProgressive(Client client, Flag* output) {
    return GuardResult([&] {
        bool progressive = false;
        const CKUBError error = static_cast<Producer*>(client)->IsJPEGProgressive(progressive);
        *output = progressive;
        return error;
    });
}

constexpr auto kGetParams = &HandOverFilled<Producer, CQRMConstDictionary, &Producer::GetExistingCompressionParams>;
constexpr auto kGetStream = &HandOverFilled<Producer, CKUBSimpleStream, &Producer::GetExistingCompressionStream>;

} // namespace

Handle CQRMNewVirtualImage::NewVirtualImageIterator(std::unique_ptr<Iterator> client) {
    if (!StaticTable<I>::Init()) return nullptr;
    return Call(I::NewVirtualImageIterator, client.release(), &GetTile, &DeleteCallback<Iterator>);
}

Handle CQRMNewVirtualImage::NewVirtualImageProducer(std::unique_ptr<Producer> client) {
    if (!StaticTable<I>::Init()) return nullptr;
    return Call(I::NewVirtualImageProducer, client.release(), &Produce, kGetParams, kGetStream,
                &DeleteCallback<Producer>, &IsJPEGProgressive);
}

} // namespace KUB_T_MT
