#include "services/GxRandomNumberGenerator.h"

#include <new>

uint8_t* CGxRandomNumberGenerator::pbGenerate(uint32_t size) {
    if (mBufferSize < size) {
        mBuffer.reset();
        mBuffer.reset(new (std::nothrow) uint8_t[size]);
        mBufferSize = mBuffer ? size : 0;
    }
    return mBuffer && bGenerate(mBuffer.get(), size) ? mBuffer.get() : nullptr;
}
