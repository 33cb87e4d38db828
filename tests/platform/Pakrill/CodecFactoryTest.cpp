/*
 * Decodes test clips through CodecFactory and compares the sample codes with those that FFmpeg
 * gives for the same bytes. Open makes a decompressor ready for use, Decode and DecodeCodes run
 * one frame through it, and TakeRows cuts the expected rows out of a reference picture. Encode
 * makes single-colour JPEG 2000 frames for the colour and size checks. The last two tests use the
 * asynchronous calls, where results arrive in a callback and a gate makes the test wait for them.
 */
#include "Pakrill/CodecFactory.h"

#include "Quorbit/Quorbit.h"
#include "host/FfmpegObjects.h"
#include "support/FfmpegPictures.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"
#include "zelcore/Threads.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstring>
#include <mutex>
#include <stdexcept>

namespace CodecFactoryTest {
using namespace Pakrill;
using test_support::PictureCodes;
using zelcore::allocator::RecycledMemory;
using zelcore::proplist::PropList;

namespace {

using Bytes = std::vector<uint8_t>;

// The array of five takes exactly four characters and the final zero, so a name of another length
// doesn't compile.
zelmediatypes::PixelFormat Format(const char (&name)[5]) { return QB::SDKToBEPixelFormat(MakePixelFormatName(name)); }

// Throws if there is no decompressor or session, so the test fails with a message instead of using
// a null pointer.
std::shared_ptr<DecompressorBase> Open(const char (&codec)[5], const PropList& properties = {},
                                       const Bytes& parameterSets = {}) {
    std::shared_ptr<DecompressorBase> decompressor;
    CodecFactory::MakeDecompressor(MakeCodecType(codec), decompressor, 5);
    if (!decompressor) throw std::runtime_error("no decompressor");
    // Parameter sets must be handed over before the session opens. A decompressor that doesn't
    // want them gets none, without an error.
    if (decompressor->WantsPrivateData() && !parameterSets.empty()) {
        auto data = RecycledMemory::Create(parameterSets.size());
        std::ranges::copy(parameterSets, data->GetData());
        decompressor->SetPrivateData(data);
    }
    if (decompressor->Open(0, 0, 0, MakeDNxHDCodecParams(0, 0, 4, 0), properties) != 0) {
        throw std::runtime_error("no session");
    }
    return decompressor;
}

/// The picture, or one without pixels.
host::Picture Decode(DecompressorBase& decompressor, const Bytes& frame, int width, int height,
                     zelmediatypes::PixelFormat format) {
    QPixHandle picture = nullptr;
    if (decompressor.Decode(frame.data(), frame.size(), width, height, format, &picture, nullptr) != 0) return {};
    // Gives up the reference when the function returns, after the result has been built.
    const host::QPixReference reference(picture);
    return host::GetPicture(picture);
}

PictureCodes DecodeCodes(DecompressorBase& decompressor, const Bytes& frame, int width, int height,
                         zelmediatypes::PixelFormat format) {
    const host::Picture picture = Decode(decompressor, frame, width, height, format);
    // A failed decode gives empty codes, which equal no real picture.
    return picture.pixels ? test_support::GetCodes(picture) : PictureCodes();
}

/// Rows of a 4:2:2 picture, luma and chroma alike.
PictureCodes TakeRows(const PictureCodes& picture, int first, int step, int count) {
    PictureCodes taken{picture.width, count, {}};
    size_t plane = 0;
    // The codes hold three planes one after the other. In 4:2:2 chroma has half the width but the
    // full height, so the same row numbers fit all planes.
    for (const int width : {picture.width, picture.width / 2, picture.width / 2}) {
        for (int row = 0; row < count; ++row) {
            // With first 1 and step 2 this takes rows 1, 3, 5 and so on. The caller must keep
            // first + (count - 1) * step below the picture's height.
            const auto start = picture.codes.begin() + plane + static_cast<ptrdiff_t>(first + row * step) * width;
            taken.codes.insert(taken.codes.end(), start, start + width);
        }
        plane += static_cast<size_t>(width) * picture.height;
    }
    return taken;
}

/// One JPEG 2000 frame of a single colour.
Bytes Encode(AVPixelFormat format, const std::array<uint16_t, 3>& color) {
    const AVCodec* codec = avcodec_find_encoder_by_name("libopenjpeg");
    const ffmpeg::Owned<AVCodecContext> encoder(avcodec_alloc_context3(codec));
    encoder->width = encoder->height = 64;
    encoder->pix_fmt = format;
    encoder->time_base = {1, 25};
    EXPECT_EQ(avcodec_open2(encoder.get(), codec, nullptr), 0);
    const ffmpeg::Owned<AVFrame> frame(av_frame_alloc());
    frame->width = frame->height = 64;
    frame->format = format;
    av_frame_get_buffer(frame.get(), 0);
    for (int row = 0; row < frame->height; ++row) {
        // Both formats in use hold three 16-bit samples per pixel side by side in one plane. Rows
        // may be padded, so each start comes from linesize.
        auto* samples = reinterpret_cast<uint16_t*>(frame->data[0] + row * frame->linesize[0]);
        for (int i = 0; i < 3 * frame->width; ++i) samples[i] = color[i % 3];
    }
    const ffmpeg::Owned<AVPacket> packet(av_packet_alloc());
    avcodec_send_frame(encoder.get(), frame.get());
    // The empty frame ends the stream, so the encoder gives out the packet without waiting for
    // more input.
    avcodec_send_frame(encoder.get(), nullptr);
    EXPECT_EQ(avcodec_receive_packet(encoder.get(), packet.get()), 0);
    return {packet->data, packet->data + packet->size};
}

std::array<float, 3> GetFirstPixel(const host::Picture& picture) { // of "BGra"
    // No colour used here is negative, so -1 shows that there was no picture. The pixel holds
    // floats in the order blue, green, red; the fourth is left out.
    std::array<float, 3> pixel{-1, -1, -1};
    if (picture.pixels) std::memcpy(pixel.data(), picture.pixels.get(), sizeof(pixel));
    return pixel;
}

} // namespace

TEST(Decompressor, PicturesHoldTheCodesThatFfmpegDecodes) {
    struct Case {
        const char* clip;
        char codec[5], format[5];
    };
    constexpr Case kCases[] = {
        {"dnxhd.mxf", "dnhd", "uyv7"},        {"dnxhr-hq.mxf", "dnhd", "yuy3"}, {"prores.mxf", "apch", "v211"},
        {"prores.mxf", "apch", "y210"},       {"avci100.mxf", "avci", "v211"},  {"mpeg2-closed.mxf", "mp2i", "yv17"},
        {"mpeg2-closed.mxf", "mp2i", "nv12"}, {"jpeg2000.mxf", "kaka", "uyv7"}, {"hevc.hevc", "hvci", "y210"},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(std::string(c.clip) + " " + c.format);
        const auto clip = test_support::DecodeWithFfmpeg(test_support::Clip(c.clip), 1);
        const auto& [bytes, picture] = clip.units[0];
        // The comparison is exact: a single differing code fails it.
        EXPECT_TRUE(DecodeCodes(*Open(c.codec), bytes, picture.width, picture.height, Format(c.format)) == picture);
    }
}

TEST(Decompressor, PicturesComeAtAnySize) {
    // Neither side is a multiple of 16: 634 is 39 times 16 and 10 more, 358 is 22 times 16 and 6
    // more.
    const auto clip = test_support::DecodeWithFfmpeg(test_support::Clip("dnxhr-hq.mxf"), 1, 634, 358);
    EXPECT_TRUE(DecodeCodes(*Open("dnhd"), clip.units[0].bytes, 634, 358, Format("uyv7")) == clip.units[0].picture);
}

TEST(Decompressor, AVCIntraNeedsNoParameterSetsInTheFrame) {
    constexpr size_t kHeaders = 512;
    const auto clip = test_support::DecodeWithFfmpeg(test_support::Clip("avci100.mxf"), 1);
    const auto& [bytes, picture] = clip.units[0];
    // The frame loses its first 512 bytes, where its parameter sets are. They then come from the
    // table index, from the private data or from nowhere, and the last case must give no picture.
    const Bytes headless(bytes.begin() + kHeaders, bytes.end()), headers(bytes.begin(), bytes.begin() + kHeaders);

    PropList properties;
    properties.SetValue("DecoderParameter_MainConceptSPSTableIndex", 17); // class 100, 1080/50i
    EXPECT_TRUE(DecodeCodes(*Open("avci", properties), headless, 1920, 1080, Format("v211")) == picture);
    EXPECT_TRUE(DecodeCodes(*Open("avci", {}, headers), headless, 1920, 1080, Format("v211")) == picture);
    EXPECT_TRUE(DecodeCodes(*Open("avci"), headless, 1920, 1080, Format("v211")).codes.empty());
}

TEST(Decompressor, RubbishBehindThePaddingOfAFrameIsNoDamage) {
    const auto clip = test_support::DecodeWithFfmpeg(test_support::Clip("h264-intra.h264"), 1);
    auto [bytes, picture] = clip.units[0];
    bytes.insert(bytes.end(), 100, 0);
    // The zeros are padding that may follow a frame. What comes after them must neither fail the
    // decode nor change the picture.
    bytes.insert(bytes.end(), 100, 0xCD);
    EXPECT_TRUE(DecodeCodes(*Open("avci"), bytes, picture.width, picture.height, Format("yv17")) == picture);
}

TEST(Decompressor, MessagesFullOfZerosAreNoDamageAndCostNoTime) {
    const auto clip = test_support::DecodeWithFfmpeg(test_support::Clip("h264-intra.h264"), 1);
    const auto& [bytes, picture] = clip.units[0];
    // A start code and type 6, a message (SEI) in H.264. With 20,000 runs of 40 zeros and 0xFF it
    // grows to 820,004 bytes before the real frame begins. A search that goes back over the zeros
    // again and again would take too long.
    Bytes frame = {0, 0, 1, 6};
    for (int run = 0; run < 20000; ++run) {
        frame.insert(frame.end(), 40, 0);
        frame.push_back(0xFF);
    }
    frame.insert(frame.end(), bytes.begin(), bytes.end());
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(DecodeCodes(*Open("avci"), frame, picture.width, picture.height, Format("yv17")) == picture);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

TEST(Decompressor, RowsThatFillTheLastMacroblocksAreCutOff) {
    const auto clip = test_support::DecodeWithFfmpeg(test_support::Clip("mpeg2-open.mxf"), 1);
    const auto& [bytes, picture] = clip.units[0];
    const auto decompressor = Open("mp2i");
    // Opens the session again, now with a size. The picture must be its upper 1,072 rows, not a
    // scaled one.
    ASSERT_EQ(decompressor->Open(1920, 1072, 0, {}, {}), 0);
    EXPECT_TRUE(DecodeCodes(*decompressor, bytes, 1920, 1072, Format("yuy2")) == TakeRows(picture, 0, 1, 1072));
}

TEST(Decompressor, LinesAboveTheD10PictureAreCutOff) {
    const auto clip = test_support::DecodeWithFfmpeg(test_support::Clip("imx50.mxf"), 1);
    const auto& [bytes, picture] = clip.units[0];
    ASSERT_EQ(picture.height, 608);
    const auto decompressor = Open("mp2i");
    ASSERT_EQ(decompressor->Open(720, 576, 0, {}, {}), 0);
    // Here the cut is at the top: rows 32 to 607 remain, since 608 - 32 = 576. Opened at the full
    // 608 rows, the same session must keep them all.
    EXPECT_TRUE(DecodeCodes(*decompressor, bytes, 720, 576, Format("yuy2")) == TakeRows(picture, 32, 1, 576));
    ASSERT_EQ(decompressor->Open(720, 608, 0, {}, {}), 0);
    EXPECT_TRUE(DecodeCodes(*decompressor, bytes, 720, 608, Format("yuy2")) == picture);
}

TEST(Decompressor, DamagedFramesLeaveTheHolderAsItWas) {
    struct Case {
        const char* clip;
        char codec[5];
        bool noticesMissingEnd; // other decoders show what is there
    };
    constexpr Case kCases[] = {{"dnxhd.mxf", "dnhd", true},
                               {"prores.mxf", "apch", true},
                               {"jpeg2000.mxf", "kaka", true},
                               {"avci100.mxf", "avci", true},
                               {"imx50.mxf", "mp2i", false}};
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.clip);
        const auto clip = test_support::DecodeWithFfmpeg(test_support::Clip(c.clip), 1);
        const auto& [bytes, picture] = clip.units[0];
        const auto decompressor = Open(c.codec);
        // No bytes, too few for a header, and a sixteenth of the frame. For the decoder that
        // doesn't notice a missing end, the last size is 0 again.
        for (const size_t size : {size_t{0}, size_t{20}, c.noticesMissingEnd ? bytes.size() / 16 : 0}) {
            QPixHandle holder = nullptr;
            EXPECT_NE(decompressor->Decode(bytes.data(), size, picture.width, picture.height, Format("v211"), &holder,
                                           nullptr),
                      0)
                << size;
            EXPECT_EQ(holder, nullptr);
        }
        // A failure mustn't spoil the session: the complete frame still decodes.
        EXPECT_TRUE(Decode(*decompressor, bytes, picture.width, picture.height, Format("v211")).pixels) << "afterwards";
        // A width of zero and an unknown format are refused even with a sound frame.
        EXPECT_FALSE(Decode(*decompressor, bytes, 0, 100, Format("v211")).pixels);
        EXPECT_FALSE(Decode(*decompressor, bytes, 100, 100, Format("badf")).pixels);
    }
}

TEST(Decompressor, AStreamIsNotMuchLargerThanItsClip) {
    Bytes frame = Encode(AV_PIX_FMT_RGB48LE, {1000, 2000, 3000});
    constexpr uint8_t kSizeMarker[] = {0xFF, 0x51};
    // Behind the marker come two bytes of length and two of capabilities, so the sizes start at 6.
    // Picture width and height are at 0 and 4 from there, tile width and height at 16 and 20.
    const auto size = std::ranges::search(frame, kSizeMarker).begin() + 6;
    // Sizes are 32-bit numbers with the high byte first, so the third byte counts 256s: 00 00 00
    // 40 becomes 00 00 14 40.
    for (const int side : {0, 4, 16, 20}) size[side + 2] = 0x14; // of picture and tile, 5,184 in place of 64
    EXPECT_FALSE(Decode(*Open("kaka"), frame, 64, 64, Format("BGra")).pixels);
}

TEST(Decompressor, JPEG2000FieldsAreWoven) {
    const auto clip = test_support::DecodeWithFfmpeg(test_support::Clip("jpeg2000.mxf"), 2);
    const auto& [first, upper] = clip.units[0];
    const auto& [second, lower] = clip.units[1];
    // Both fields lie in one frame, each a complete picture of 360 rows; woven they give 720.
    Bytes frame = first;
    frame.insert(frame.end(), second.begin(), second.end());
    for (const int fieldType : {1, 2}) {
        PropList properties;
        properties.SetValue("KakaduFieldType", fieldType);
        const PictureCodes woven = DecodeCodes(*Open("kaka", properties), frame, 640, 720, Format("uyv7"));
        ASSERT_FALSE(woven.codes.empty());
        // Type 1 puts the first field on rows 0, 2, 4 and the second on 1, 3, 5. Type 2 swaps
        // them, so the first starts at row 1 and the second at row 0.
        EXPECT_TRUE(TakeRows(woven, fieldType - 1, 2, 360) == upper);
        EXPECT_TRUE(TakeRows(woven, 2 - fieldType, 2, 360) == lower);
    }
}

TEST(Decompressor, JPEG2000ColorsFollowTheFile) {
    const auto format = Format("BGra");
    PropList reversed; // blue is the first component
    reversed.SetValue("KakaduComponentOrder", 0x020100);
    // As parts of 65,535 these are 0.1, 0.5 and 0.8. With the order reversed, the first must come
    // out as blue.
    const Bytes frame = Encode(AV_PIX_FMT_RGB48LE, {6554, 32768, 52428});
    const auto [b, g, r] = GetFirstPixel(Decode(*Open("kaka", reversed), frame, 64, 64, format));
    EXPECT_NEAR(b, 0.1, 0.001);
    EXPECT_NEAR(g, 0.5, 0.001);
    EXPECT_NEAR(r, 0.8, 0.001);

    // Half the light of a D65 white, in digital cinema's curve of 2.6, shown with one of 2.2.
    const auto cinema = [](double light) {
        // The 12-bit code sits in the upper bits of 16, hence the shift. Light of 0.5 gives 0.766,
        // code 3,137 and sample 50,192.
        return static_cast<uint16_t>(std::lround(std::pow(light, 1 / 2.6) * 4095) << 4);
    };
    PropList xyz;
    xyz.SetValue("KakaduColorspace", 1);
    const Bytes grey = Encode(AV_PIX_FMT_XYZ12LE, {cinema(0.4752), cinema(0.5), cinema(0.5445)});
    // A grey has equal parts, so blue, green and red must all be near 0.73.
    for (const float value : GetFirstPixel(Decode(*Open("kaka", xyz), grey, 64, 64, format))) {
        EXPECT_NEAR(value, std::pow(0.5, 1 / 2.2), 0.005);
    }

    // SMPTE ST 2084 has 100 nits at this code; of a white of 300 nits, on the curve of BT.709.
    const auto code = static_cast<uint16_t>(std::lround(0.508078 * 65535));
    PropList pq;
    pq.SetValue("KakaduConvertFromPQ", true);
    const Bytes bright = Encode(AV_PIX_FMT_RGB48LE, {code, code, code});
    for (const float value : GetFirstPixel(Decode(*Open("kaka", pq), bright, 64, 64, format))) {
        // A third of the white gives about 0.571 on this curve.
        EXPECT_NEAR(value, 1.099 * std::pow(100.0 / 300, 0.45) - 0.099, 0.005);
    }
}

TEST(Decompressor, CodecsWithoutDecoderAreRefused) {
    std::shared_ptr<DecompressorBase> decompressor;
    EXPECT_NE(CodecFactory::MakeDecompressor(MakeCodecType("none"), decompressor, 5), 0);
    EXPECT_FALSE(decompressor);
    EXPECT_FALSE(CodecFactory::IsDecompressorAvailable(MakeCodecType("avci"), 0));
    // The answer depends on the second argument too: the same codec is refused with 0.
    EXPECT_TRUE(CodecFactory::IsDecompressorAvailable(MakeCodecType("avci"), 4));
}

TEST(DecompressorThreads, FramesComeBackOnceAndInOrder) {
    constexpr int kFrames = 4;
    const auto clip = test_support::DecodeWithFfmpeg(test_support::Clip("dnxhr-hq.mxf"), kFrames);
    std::vector<std::shared_ptr<RecycledMemory>> buffers;
    for (const auto& unit : clip.units) {
        buffers.push_back(RecycledMemory::Create(unit.bytes.size()));
        std::ranges::copy(unit.bytes, buffers.back()->GetData());
    }
    const auto format = Format("uyv7");
    const auto make = [&] { return host::NewQPix(host::AllocatePicture(format, 1280, 720)); };
    // The caller gives his references away; one frame isn't wanted.
    const std::vector<QPixHandle> given{make(), make(), nullptr, make()};

    std::mutex mutex;
    std::vector<PictureCodes> pictures;
    zelcore::threads::Gate isDone;
    // May run on a thread of the decompressor, so the lock guards the list that the calls share.
    const auto callback = [&](CodecErrorType result, QPix** picture) {
        const std::lock_guard lock(mutex);
        EXPECT_EQ(result, 0);
        if (pictures.size() < kFrames) {
            // The number of pictures so far is the index of the next one, so a frame that comes
            // twice or too early meets the wrong handle. The fifth frame was given no picture, so
            // there is nothing to compare it with.
            EXPECT_EQ(picture, given[pictures.size()]);
        }
        pictures.push_back(picture ? test_support::GetCodes(host::GetPicture(picture)) : PictureCodes());
        // Ends the reference given away with the call. It must come after the codes are copied,
        // because the pixels may go with it.
        host::DisposeQPix(picture);
        // Four frames of the list and the single one make five.
        if (pictures.size() == kFrames + 1) isDone.Open();
    };
    auto decompressor = Open("dnhd");
    ASSERT_EQ(decompressor->DecodeList(callback, buffers, 1280, 720, format, given, nullptr), 0);
    // The queued frames must hold the buffers themselves from here on.
    buffers.clear();
    {
        // Gone at the end of this block, perhaps before the frame is decoded, so DecodeAsync needs
        // bytes of its own.
        const Bytes copy = clip.units[0].bytes;
        ASSERT_EQ(decompressor->DecodeAsync(callback, copy.data(), copy.size(), 1280, 720, format, nullptr, nullptr),
                  0);
    }
    decompressor.reset(); // frames on their way keep it alive
    // The limit turns a lost frame into a failure instead of a test that hangs. Once the gate is
    // open, no further callback is expected and the list is read without the lock.
    ASSERT_TRUE(isDone.PassThroughUntil(std::chrono::steady_clock::now() + std::chrono::minutes(1)));
    for (int i = 0; i < kFrames; ++i) {
        EXPECT_TRUE(pictures[i] == (given[i] ? clip.units[i].picture : PictureCodes())) << i;
    }
    EXPECT_TRUE(pictures[kFrames] == clip.units[0].picture);
}

TEST(DecompressorThreads, SessionsGivePicturesWithoutTheUnitsBehindThem) {
    auto& database = zelcore::debug::DebugDatabase::Instance();
    database.SetEntry("Pakrill.SessionsInSoftware", "true");
    std::shared_ptr<DecompressorBase> session;
    EXPECT_EQ(CodecFactory::MakeDecompressor(MakeCodecType("avc "), session, 1), 0);
    // The entry is needed only while the decompressor is made. It goes before the assertion, which
    // would otherwise leave it behind for other tests.
    database.RemoveEntry("Pakrill.SessionsInSoftware");
    ASSERT_TRUE(session);
    ASSERT_EQ(session->Open(640, 360, 0, {}, {}), 0);

    const auto clip = test_support::DecodeWithFfmpeg(test_support::Clip("h264-open.mxf"), 14);
    const host::Picture memory = host::AllocatePicture(Format("yvi7"), 640, 360);
    for (size_t unit = 0; unit < clip.units.size(); ++unit) {
        auto buffer = RecycledMemory::Create(clip.units[unit].bytes.size());
        std::ranges::copy(clip.units[unit].bytes, buffer->GetData());
        // Units 0, 3, 6 and so on ask for no picture, and the callback must then get null. They
        // still have to be decoded, since later units may refer to them. Unlike in the test above,
        // the reference stays with the test.
        const host::QPixReference picture(unit % 3 == 0 ? nullptr : host::NewQPix(memory));
        zelcore::threads::Gate isDone;
        const auto callback = [&](CodecErrorType result, QPix** decoded) {
            EXPECT_EQ(result, 0);
            EXPECT_EQ(decoded, picture.get());
            isDone.Open();
        };
        ASSERT_EQ(session->DecodeList(callback, {buffer}, 640, 360, 0, {picture.get()}, nullptr), 0);
        // The next unit is sent only after this one has come back. A session that held pictures
        // until later units arrive would run into the time limit.
        ASSERT_TRUE(isDone.PassThroughUntil(std::chrono::steady_clock::now() + std::chrono::minutes(1)));
        if (picture) {
            // One piece of memory serves the whole clip, so it must be compared before the next
            // unit overwrites it.
            EXPECT_TRUE(test_support::GetCodes(memory) == clip.units[unit].picture) << unit;
        }
    }
}
} // namespace CodecFactoryTest
