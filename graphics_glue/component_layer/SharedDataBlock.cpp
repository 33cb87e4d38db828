/*
 * Keeps shared bytes alive by a count in a heap record, whose address travels as the block's
 * `owner` word, so that `SharedDataBlockRefProc` finds its way back to it.
 */
#include "component_layer/SharedDataBlock.h"

#include "component_layer/KUBClientBase.h"

namespace KUB_T_MT {

namespace {

struct BlockRecord : CKUBClientBase {
    BlockAddress data;
    Word context;
    ReleaseDataProc release;
    std::atomic<int32_t> references{1};
};

} // namespace

SharedDataBlock MakeSharedDataBlock(BlockAddress data, Size size, Word context, ReleaseDataProc release) {
    return {reinterpret_cast<Word>(new BlockRecord{{}, data, context, release}), &SharedDataBlockRefProc, data, size};
}

void SharedDataBlockRefProc(Word block, Flag add) {
    BlockRecord* const record = reinterpret_cast<BlockRecord*>(block);
    if (add) {
        ++record->references;
    } else if (--record->references == 0) {
        // The data goes before the record, which holds both arguments of the call. Without a
        // `release` the bytes are left alone.
        if (record->release) record->release(record->context, record->data);
        delete record;
    }
}

} // namespace KUB_T_MT
