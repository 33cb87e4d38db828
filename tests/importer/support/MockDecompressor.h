/*
 * Puts a test's own decompressor in the place of a real one. AddedDecompressor registers a
 * function with CodecFactory under a codec and a vendor, and the factory can then hand out what it
 * makes, usually a MockDecompressor with the test's expectations.
 */
#pragma once

#include "Pakrill/CodecFactory.h"

#include <gmock/gmock.h>

#include <functional>
#include <memory>
#include <vector>

namespace test_support {

/// A decompressor that a test leads. Unless told otherwise everything succeeds, and pictures keep their content.
class MockDecompressor : public Pakrill::DecompressorBase {
public:
    using Error = Pakrill::CodecErrorType;
    using Format = zelmediatypes::PixelFormat;
    using Block = Pakrill::DecoderFrameBlock;
    using Buffers = std::vector<std::shared_ptr<zelcore::allocator::RecycledMemory>>;

    // Answers false unless a test sets something else, as gmock does for bool.
    MOCK_METHOD(bool, WantsPrivateData, (), (const, override));
    MOCK_METHOD(void, SetPrivateData, (std::shared_ptr<zelcore::allocator::RecycledMemory>), (override));
    MOCK_METHOD(Error, Open,
                (uint32_t, uint32_t, Format, const std::vector<uint8_t>&, const zelcore::proplist::PropList&),
                (override));
    MOCK_METHOD(Error, Decode, (const void*, uint64_t, uint32_t, uint32_t, Format, QPixHandle*, const Block*),
                (override));
    // The default action returns without calling the callback. A test that waits for completion
    // has to set an action that calls it; the same holds for DecodeList.
    MOCK_METHOD(Error, DecodeAsync,
                (Callback, const void*, uint64_t, uint32_t, uint32_t, Format, QPixHandle*, const Block*), (override));
    MOCK_METHOD(Error, DecodeList,
                (Callback, const Buffers&, uint32_t, uint32_t, Format, const std::vector<QPixHandle>&, const Block*),
                (override));
    MOCK_METHOD(void, Reset, (), (override));
    MOCK_METHOD(void, Close, (), (override));
};
using NiceDecompressor = testing::NiceMock<MockDecompressor>;

/// Lets the host's factory hand out a test's decompressors, for as long as it lives.
class AddedDecompressor {
public:
    // The function is kept for later calls, so whatever it captures by reference must outlive this
    // object.
    AddedDecompressor(Pakrill::CodecType codec, Pakrill::CodecVendor vendor,
                      std::function<std::shared_ptr<Pakrill::DecompressorBase>()> make)
        : mCodec(codec), mVendor(vendor) {
        Pakrill::CodecFactory::SetMaker(codec, vendor, std::move(make));
    }
    // Sets an empty function, not the one that was there before, so two objects for the same codec
    // and vendor must not overlap.
    ~AddedDecompressor() { Pakrill::CodecFactory::SetMaker(mCodec, mVendor, {}); }
    // A copy would end the registration with its own destructor, while the original still counts
    // on it.
    AddedDecompressor(const AddedDecompressor&) = delete;
    AddedDecompressor& operator=(const AddedDecompressor&) = delete;

private:
    const Pakrill::CodecType mCodec;
    const Pakrill::CodecVendor mVendor;
};

} // namespace test_support
