/*
 * Tests Sony RAW playback from the colour tables up to whole clips in a hosted importer. A test
 * shoots random sensor codes, Clip writes them to a file and asks for frames either directly (Get)
 * or through the player and the frame cache (Play), and IsDeveloped compares the picture with the
 * same codes developed here in doubles. RecordingDevice stands in for a graphics processor and
 * records what it is given instead of developing. The last tests cover how clips share decoders
 * and how repeated triggers are merged.
 */
#include "CameraRaw/RDControlColor.h"
#include "CameraRaw/SonyRawDevelopment.h"
#include "CameraRaw/SonyRawInstanceManager.h"
#include "HostSuiteCache.h"
#include "Pakrill/SonyRawDecode.h"
#include "Plexon/HardwareResidentVideoFrame.h"
#include "host/FrameCache.h"
#include "host/HostReports.h"
#include "importer/support/HostedClip.h"
#include "importer/support/SonyRawClip.h"
#include "support/DebugEntry.h"
#include "support/TemporaryFolder.h"
#include "zelcore/Memory.h"
#include "zelcore/QueueOnlyOnce.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <future>
#include <random>

namespace SonyRawTest {
namespace {

using namespace test_support;
using namespace std::chrono_literals;
using Frame = SonyRawClip::Frame;

// ---- The published curves and primaries, in doubles

using Color = std::array<double, 3>;
using Matrix = std::array<Color, 3>;

Color Times(const Matrix& m, const Color& c) {
    Color product;
    for (int i = 0; i < 3; ++i) product[i] = m[i][0] * c[0] + m[i][1] * c[1] + m[i][2] * c[2];
    return product;
}

/// The colour that `m` takes to `wanted`, by Cramer's rule.
Color Solve(const Matrix& m, const Color& wanted) {
    // The indices run cyclically, so the three terms are all added without alternating signs. For
    // i = 1 the term is a[0][1] * (a[1][2] * a[2][0] - a[1][0] * a[2][2]), which already has the
    // sign that the cofactor needs.
    const auto determinant = [](const Matrix& a) {
        double sum = 0;
        for (int i = 0; i < 3; ++i)
            sum += a[0][i] * (a[1][(i + 1) % 3] * a[2][(i + 2) % 3] - a[1][(i + 2) % 3] * a[2][(i + 1) % 3]);
        return sum;
    };
    Color solution;
    for (int column = 0; column < 3; ++column) {
        // Each component is the determinant with one column replaced by `wanted`, divided by that
        // of `m`. The matrix must therefore be invertible; a determinant of zero would give
        // infinities or NaN.
        Matrix replaced = m;
        for (int row = 0; row < 3; ++row) replaced[row][column] = wanted[row];
        solution[column] = determinant(replaced) / determinant(m);
    }
    return solution;
}

// Builds the matrix from linear RGB to XYZ out of the chromaticities of red, green and blue, with
// z as 1 - x - y. The columns are then scaled so that RGB (1, 1, 1) gives the D65 white point with
// a Y of 1. Without the weights the primaries would have the right hue but the wrong share in
// white.
Matrix ToXyz(const Color& x, const Color& y) {
    Matrix m{x, y, {1 - x[0] - y[0], 1 - x[1] - y[1], 1 - x[2] - y[2]}};
    const Color weights = Solve(m, {0.3127 / 0.3290, 1, (1 - 0.3127 - 0.3290) / 0.3290});
    for (Color& row : m)
        for (int i = 0; i < 3; ++i) row[i] *= weights[i];
    return m;
}

const Matrix kSGamut = ToXyz({0.730, 0.140, 0.100}, {0.280, 0.855, -0.050});
const Matrix kSGamutCine = ToXyz({0.766, 0.225, 0.089}, {0.275, 0.800, -0.087});
const Matrix kRec709 = ToXyz({0.64, 0.30, 0.15}, {0.33, 0.60, 0.06});
// Each row of this matrix and the next sums to 1 within rounding, so a neutral grey stays neutral.
constexpr Matrix kDaylight{
    {{2.0859458, -1.0157042, -0.0702418}, {-0.1071594, 1.3208394, -0.2136801}, {0.0284, -0.2718698, 1.2434697}}};
constexpr Matrix kTungsten{
    {{2.39195, -1.3997527, 0.007803}, {-0.1067144, 1.3589851, -0.2522706}, {0.0234232, -0.2508866, 1.2274634}}};

// Gives the table value for a code, with 512 as black and 5472 as white. Code 1504 gives x = 992 /
// 4960 = 0.2 and a reflectance of 0.18, which in the last formula makes the logarithm zero and the
// result 420 / 1023. Choices 2 and 3 share that formula and differ only in the matrix applied
// before. Only choice 0 is limited to 0 to 1; the logarithmic curves may leave that range.
double Curve(uint32_t choice, double code) {
    const double x = (std::clamp(code, 0.0, 65535.0) - 512) / 4960, reflectance = 0.9 * x;
    if (choice == 0) return std::clamp(x < 0.018 ? 4.5 * x : 1.099 * std::pow(x, 0.45) - 0.099, 0.0, 1.0);
    if (choice == 1)
        return (64 + 876 * (x < 0 ? 3.538812785 * x + 0.030001223
                                  : 0.432699 * std::log10(x * 155 / 219 + 0.037584) + 0.646596)) /
               1024;
    return (reflectance < 0.01125 ? 95 + reflectance * 76.2102946929 / 0.01125
                                  : 420 + 261.5 * std::log10((reflectance + 0.01) / 0.19)) /
           1023;
}

/// What a pixel develops to when its place in the table is off by `steps`.
Color Develop(const SonyRawClip& camera, uint32_t choice, const uint16_t* codes, double steps) {
    Color light;
    // The factor 1.0 comes before the gain so that the ratio is not cut to an integer: a gain of
    // 500 over a base of 800 must scale by 0.625 and not by 0.
    for (int c = 0; c < 3; ++c) light[c] = (codes[c] - camera.black) * 1.0 * camera.gainValue / camera.gainBase;
    if (choice == 0) light = Times(camera.kelvin < 5000 ? kTungsten : kDaylight, light);
    // S-Gamut goes to XYZ first, and solving against the other gamut's matrix brings it back to
    // RGB without an explicit inverse.
    if (choice == 3) light = Solve(kSGamutCine, Times(kSGamut, light));
    // Light is counted in codes above black, so black is added again before the curve is looked
    // up. The curve keeps its own 512 and 5472 even if the camera has other levels.
    for (double& x : light) x = Curve(choice, camera.black + x + steps);
    return light;
}

/// Codes of all sizes, also below black and at both ends.
Frame Shoot(const SonyRawClip& camera, uint32_t seed = 1) {
    std::minstd_rand random(seed);
    Frame codes(camera.width * camera.height * 4);
    // The shift count is i / 4 % 7, so all four codes of a pixel share one range, which grows from
    // 1024 for the first pixel to 65536 for the seventh and then starts again. Dark values are
    // thus as common as bright ones.
    for (size_t i = 0; i < codes.size(); ++i) codes[i] = static_cast<uint16_t>(random() % (1024u << i / 4 % 7));
    // The inner call sets the first pixel to 0 and returns the position behind it, where the outer
    // one sets the second pixel to 65535.
    std::fill_n(std::fill_n(codes.begin(), 4, 0), 4, 65535);
    return codes;
}

// Averages blocks of two by two pixels, channel by channel and rounded to nearest: codes 1, 2, 2
// and 2 give (7 + 2) / 4 = 2. Width and height must be even, as the loop reads the pixel to the
// right and the row below without a check. Averaging happens on the codes, before any curve.
Frame Halve(const Frame& codes, const SonyRawClip& camera) {
    Frame half;
    const size_t row = camera.width * 4;
    for (size_t y = 0; y < camera.height; y += 2)
        for (size_t x = 0; x < camera.width; x += 2)
            for (size_t i = y * row + x * 4; i < y * row + x * 4 + 4; ++i)
                half.push_back((codes[i] + codes[i + 4] + codes[i + row] + codes[i + row + 4] + 2) / 4);
    return half;
}

// ---- Pictures against them

constexpr char kFormats[][5] = {"bgra", "bgrx", "Bgra", "Bgrx", "BGra", "BGrx", "argb",
                                "xrgb", "Argb", "Xrgb", "ARgb", "XRgb", "VUYA"};

/// The value that a slot must have, between the developed colours `low` and `high`; `slot` is a letter of the format.
std::pair<double, double> Expect(char slot, const Color& low, const Color& high) {
    const auto luma = [](const Color& c) { return 0.2126 * c[0] + 0.7152 * c[1] + 0.0722 * c[2]; };
    // A colour difference is smallest when its channel is low and the luma high, and largest the
    // other way round. Crossing the bounds like this keeps the range wide enough for any mix of
    // table steps. The spans are 2 * (1 - 0.0722) and 2 * (1 - 0.2126), so the result stays within
    // 16 to 240 of 255.
    const auto chroma = [&](int c, double span) {
        return std::pair((128 + 224 * (low[c] - luma(high)) / span) / 255,
                         (128 + 224 * (high[c] - luma(low)) / span) / 255);
    };
    if (slot == 'y') return {(16 + 219 * luma(low)) / 255, (16 + 219 * luma(high)) / 255};
    if (slot == 'u') return chroma(2, 1.8556);
    if (slot == 'v') return chroma(0, 1.5748);
    if (slot == 'a') return {1, 1};
    const size_t c = std::string_view("rgb").find(slot);
    return {low[c], high[c]};
}

/// Within one step of the table and one code of the format.
testing::AssertionResult IsDeveloped(QPixHandle handle, const char (&format)[5], const Frame& codes,
                                     const SonyRawClip& camera, uint32_t choice) {
    if (!handle) return testing::AssertionFailure() << "no picture";
    const host::Picture& picture = host::GetPicture(handle);
    const size_t width = picture.bounds.GetWidth();
    if (static_cast<VmPixelFormat>(picture.pixelFormat) != MakePixelFormatName(format) ||
        width * picture.bounds.GetHeight() * 4 != codes.size())
        return testing::AssertionFailure() << "another format or size";
    // The number of capitals tells the depth: two mean floats, one means 16-bit values with 32767
    // as full scale, and none, or the four of VUYA, mean bytes.
    const auto capitals = std::count_if(format, format + 4, isupper);
    const double code = capitals == 2 ? 1e-6 : capitals == 1 ? 1 / 32767.0 : 1 / 255.0;
    for (size_t i = 0; i < codes.size(); ++i) {
        const char slot = static_cast<char>(tolower(format[i % 4]));
        if (slot == 'x') continue;
        // `i` counts channel values over the whole picture: i / 4 / width is the row and i % (4 *
        // width) the place in it. Rows are found through rowBytes, so padding behind them does no
        // harm.
        const uint8_t* row = picture.pixels.get() + i / 4 / width * picture.rowBytes;
        const size_t at = i % (4 * width);
        const double found = capitals == 2   ? reinterpret_cast<const float*>(row)[at]
                             : capitals == 1 ? reinterpret_cast<const uint16_t*>(row)[at] * code
                                             : row[at] * code;
        const uint16_t* pixel = &codes[i / 4 * 4];
        // The curves rise with the code, so developing one table step lower and one higher gives
        // the bounds for a table lookup that rounds either way.
        auto [low, high] = Expect(slot, Develop(camera, choice, pixel, -1), Develop(camera, choice, pixel, 1));
        // Integer formats cannot hold values outside 0 to 1, whereas float pictures must keep
        // them.
        if (capitals != 2) low = std::clamp(low, 0.0, 1.0), high = std::clamp(high, 0.0, 1.0);
        const double slack = slot == 'a' ? 1e-9 : code;
        // Written as a negated range test so that a NaN, for which every comparison is false,
        // fails as well.
        if (!(found >= low - slack && found <= high + slack))
            return testing::AssertionFailure()
                   << slot << " of pixel " << i / 4 << " is " << found << ", not " << low << " to " << high;
    }
    return testing::AssertionSuccess();
}

/// A clip in the plug-in, asked for with source settings.
class Clip {
public:
    static constexpr uint32_t kNoChoice = 0xFFFFFFFF;

    // Writes the file, opens it in the importer and has selector 46 fill in the player, whose
    // entry point Start and the destructor use. `cutOff` is the number of bytes to take off the
    // end of the file.
    Clip(const HostedImporter& importer, const SonyRawClip& camera, const std::vector<Frame>& frames, size_t cutOff = 0)
        : mCamera(camera), hosted(importer, Write(frames, cutOff)) {
        mPlayer.instance = hosted.instance;
        if (hosted.importer.Call(46, &mPlayer) != host::kNoError) throw std::runtime_error("cannot be played");
    }
    // Runs before the members are destroyed, so the player goes while the importer's clip and its
    // file still exist.
    ~Clip() { mPlayer.entry(kDelete, mPlayer.importer); }

    host::FrameFormat Format(const char (&name)[5], uint32_t divisor = 1) const {
        return {mCamera.width / divisor, mCamera.height / divisor, MakePixelFormatName(name)};
    }

    /// Selector 47.
    host::QPixReference Get(int64_t frame, const host::FrameFormat& format, uint32_t choice = kNoChoice) {
        QPixHandle picture = nullptr;
        host::SourceVideoRecord record = MakeRequest(frame, format, choice);
        record.frame = &picture;
        const int32_t answer = hosted.importer.Call(47, nullptr, &record);
        // The answer and the picture must agree: success without a picture is as wrong as failure
        // with one.
        EXPECT_EQ(answer, picture ? host::kNoError : host::kFailed);
        return host::QPixReference(picture);
    }

    // Only queues the frame. The picture arrives in the host's frame cache, where Wait finds it
    // under the same frame, format and choice, so both calls need equal arguments.
    void Start(int64_t frame, const host::FrameFormat& format, uint32_t choice = kNoChoice) {
        host::AsyncEntryRecord record{};
        record.importer = mPlayer.importer;
        record.video = MakeRequest(frame, format, choice);
        EXPECT_EQ(mPlayer.entry(kStart, &record), host::kNoError);
    }

    /// Null when the importer reports that the frame will not come.
    host::QPixReference Wait(int64_t frame, const host::FrameFormat& format, uint32_t choice = kNoChoice) {
        const host::FrameKey key{hosted.importerID, 0, static_cast<uint32_t>(frame), GetSettings(choice), {}};
        // Each try waits up to 5 ms for the frame and then looks for an error report, so a frame
        // that never comes ends the wait after about 20 seconds.
        for (int tries = 0; tries < 4000 && CountErrors(frame) == 0; ++tries)
            if (const QPixHandle found = host::FrameCache::Instance().WaitForFrame(
                    key, {format.width, format.height, format.pixelFormat}, std::chrono::steady_clock::now() + 5ms))
                return host::QPixReference(found);
        // Reached without a picture, this wants exactly one error. A timeout fails here with a
        // count of 0, and a frame that is refused twice within one set of reports fails with 2, so
        // tests play a frame that fails only once.
        EXPECT_EQ(CountErrors(frame), 1);
        return host::QPixReference(host::FrameCache::Instance().Find(key, {}));
    }

    host::QPixReference Play(int64_t frame, const host::FrameFormat& format, uint32_t choice = kNoChoice) {
        Start(frame, format, choice);
        return Wait(frame, format, choice);
    }

private:
    enum { kStart = 0, kDelete = 4 };

    std::string Write(const std::vector<Frame>& frames, size_t cutOff) const {
        const std::string path = mFolder / "clip.mxf";
        mCamera.Write(path, frames);
        std::filesystem::resize_file(path, std::filesystem::file_size(path) - cutOff);
        return path;
    }

    // Returns the settings as the host stores them, or nothing when there is no choice. The words
    // live in a map with one entry per choice, whose nodes do not move when others are added, so
    // requests still in flight keep valid pointers while the clip lives.
    std::span<const uint8_t> GetSettings(uint32_t choice) {
        if (choice == kNoChoice) return {};
        const auto& words = mSettings[choice] = {4, host::kSonyRawSettingsCode, 4, choice};
        return {reinterpret_cast<const uint8_t*>(words.data()), sizeof(words)};
    }

    host::SourceVideoRecord MakeRequest(int64_t frame, const host::FrameFormat& format, uint32_t choice) {
        host::SourceVideoRecord record = hosted.MakeRequest(frame, format);
        const auto settings = GetSettings(choice);
        record.settings = settings.data();
        record.settingsSize = static_cast<uint32_t>(settings.size());
        return record;
    }

    // Errors are matched by importer and by time, the frame number times the ticks per frame, so
    // reports from other clips or frames do not count.
    ptrdiff_t CountErrors(int64_t frame) const {
        return std::ranges::count_if(host::HostReports::Instance().GetFrameErrors(), [&](const auto& error) {
            return error.importerId == hosted.importerID && error.ticks == frame * hosted.GetTicksPerFrame();
        });
    }

    // Members are initialised in the order of declaration. The folder and the camera must stand
    // before `hosted`, because Write uses both to make the file that `hosted` opens; in the
    // reverse order of destruction the clip closes before its folder goes.
    const TemporaryFolder mFolder;
    const SonyRawClip mCamera;
    std::map<uint32_t, std::array<uint32_t, 4>> mSettings;
    host::AsyncImporterRecord mPlayer{};

public: // after what its file is made from
    const DescribedClip hosted;
};

class SonyRaw : public testing::Test {
protected:
    // Declared before the importer, so the setting is in place when the importer is created.
    const DebugEntry mTestDecompressor{"Pakrill.SonyRawUncompressed", "true"};
    const HostedImporter mImporter;
};
using SonyRawThreads = SonyRaw;

// ---- Colour parameters

TEST(RDControlColor, TheTablesAreThePublishedCurves) {
    RDControlColor color;
    for (uint32_t mode = 0; mode < 4; ++mode) {
        ASSERT_TRUE(color.SetGammaAndGamut(mode, 0));
        for (uint32_t code = 0; code <= 65535; ++code) ASSERT_NEAR(color.mLut[code], Curve(mode, code), 1e-6) << code;
    }
    // Reflectances of 0, 18 and 90 %, as the maker's 10-bit codes.
    constexpr struct {
        uint32_t code;
        long log2, log3;
    } kPatches[] = {{512, 90, 95}, {1504, 347, 420}, {5472, 582, 598}};
    for (const auto& [code, log2, log3] : kPatches) {
        color.SetGammaAndGamut(1, 0);
        EXPECT_EQ(std::lround(color.mLut[code] * 1024), log2);
        color.SetGammaAndGamut(2, 1);
        EXPECT_EQ(std::lround(color.mLut[code] * 1023), log3);
    }
}

TEST(RDControlColor, ModesAndWhiteBalanceChooseTheMatrix) {
    const Color probe{0.3, 0.5, 0.9};
    // Only mode 0 with gamut 0 looks at the white balance: 4999 K takes the tungsten matrix and
    // 5000 K the daylight one. A tint of 255 counts like 0, but at 3200 K a tint of 7 leads to
    // daylight. Modes 1 and 2 need no matrix at all.
    const struct {
        uint32_t gamma, gamut, kelvin, tint;
        std::optional<Color> mixed;
    } cases[] = {
        {0, 1, 3200, 0, Solve(kRec709, Times(kSGamut, probe))},
        {0, 0, 4999, 0, Times(kTungsten, probe)},
        {0, 0, 3200, 255, Times(kTungsten, probe)},
        {0, 0, 5000, 0, Times(kDaylight, probe)},
        {0, 0, 3200, 7, Times(kDaylight, probe)},
        {1, 0, 3200, 0, {}},
        {2, 1, 3200, 0, {}},
        {3, 1, 3200, 0, Solve(kSGamutCine, Times(kSGamut, probe))},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        RDControlColor color;
        color.SetGammaAndGamut(test.gamma, test.gamut);
        color.SetWhiteBalance(test.kelvin, test.tint);
        const float* table = color.mLut;
        EXPECT_FALSE(color.SetGammaAndGamut(4, 0)); // and changes neither
        // The refused mode is still the one reported, while the table and the matrix remain those
        // of the mode before.
        EXPECT_EQ(color.GetGammaMode(), 4u);
        EXPECT_EQ(color.mLut, table);
        ASSERT_EQ(color.mMatrixEnabled, test.mixed.has_value());
        for (int row = 0; test.mixed && row < 3; ++row)
            EXPECT_NEAR(std::inner_product(probe.begin(), probe.end(), &color.mMatrix[3 * row], 0.0),
                        (*test.mixed)[row], 1e-6);
    }
}

TEST(RDControlColor, TheLevelScaleFollowsEachLevel) {
    RDControlColor color;
    // The scale is the code range in units of white minus black: -512 / 4960 = -0.1032 at the
    // bottom and (65535 - 512) / 4960 = 13.109 at the top.
    EXPECT_FLOAT_EQ(color.UpdateLevelScale().mLevelMin, -0.1032258f);
    EXPECT_FLOAT_EQ(color.mLevelMax, 13.109476f);
    color.SetWhiteLevel(1536);
    // Setting the same level again must not cancel the update that the first call made necessary.
    // The result is then -512 / 1024 = -0.5, and with black at 1024 it is -1024 / 512 = -2.
    color.SetWhiteLevel(1536);
    EXPECT_FLOAT_EQ(color.UpdateLevelScale().mLevelMin, -0.5f);
    color.SetBlackLevel(1024);
    EXPECT_FLOAT_EQ(color.UpdateLevelScale().mLevelMin, -2.0f);
}

// ---- Development

TEST_F(SonyRaw, EveryColorSpaceComesInEveryFormat) {
    // Rows that the engine can take as they lie; that only some formats have so; that it must copy.
    const SonyRawClip cameras[] = {
        {.width = 32},
        {.width = 24, .black = 400, .white = 4000, .gainValue = 1250, .kelvin = 3200},
        {.width = 10, .gainValue = 500},
    };
    for (const char* hasEngine : {"true", "false"}) {
        const DebugEntry engine("QB::LUTUtils::IsGANTRIXAvailable", hasEngine);
        for (const SonyRawClip& camera : cameras) {
            // The wanted codes are in frame 1 and other ones in frame 0, so a reader that always
            // takes the first frame fails.
            const Frame codes = Shoot(camera, 2), half = Halve(codes, camera);
            Clip clip(mImporter, camera, {Shoot(camera), codes});
            for (uint32_t choice = 0; choice < 4; ++choice) {
                for (const auto& name : kFormats) {
                    SCOPED_TRACE(testing::Message() << name << ", choice " << choice << ", width " << camera.width
                                                    << ", engine " << hasEngine);
                    const auto full = clip.Format(name), small = clip.Format(name, 2);
                    ASSERT_TRUE(IsDeveloped(clip.Get(1, full, choice).get(), name, codes, camera, choice));
                    ASSERT_TRUE(IsDeveloped(clip.Play(1, full, choice).get(), name, codes, camera, choice));
                    ASSERT_TRUE(IsDeveloped(clip.Play(1, small, choice).get(), name, half, camera, choice));
                }
            }
        }
    }
}

// Calls the engine's development directly, so that a format it declines shows up here, where
// playback could still succeed by other means. Source and target are filled with 0x5A first, which
// makes writes into the padding visible, and an unused byte in the 8-bit formats must come out as
// 0. The width of 7 covers rows that are odd and short.
TEST(SonyRawEngine, ItServesEveryFormatItselfAndKeepsToTheRows) {
    RDControlColor color;
    color.SetGammaAndGamut(3, 1);
    color.UpdateLevelScale();
    for (const uint32_t width : {32u, 7u}) {
        for (const int32_t padding : {0, 64}) {
            for (const auto& name : kFormats) {
                SCOPED_TRACE(testing::Message() << name << ", width " << width << ", padding " << padding);
                const SonyRawClip camera{.width = width};
                const Frame codes = Shoot(camera);
                const auto make = [&](VmPixelFormat format, int32_t pixelBytes) {
                    const int32_t rowBytes = width * pixelBytes + padding;
                    host::Picture picture = host::AllocateBytes(format, width, camera.height, rowBytes * camera.height);
                    picture.rowBytes = rowBytes;
                    std::fill_n(picture.pixels.get(), picture.byteSize, 0x5A);
                    return picture;
                };
                const auto capitals = std::count_if(name, name + 4, isupper);
                const host::Picture source = make(0, 8);
                // Pixels take 4, 8 or 16 bytes for zero, one or two capitals. VUYA has four
                // capitals but 4 bytes, so the shift must not be used for it.
                const host::Picture target = make(MakePixelFormatName(name), capitals == 4 ? 4 : 4 << capitals);
                for (uint32_t y = 0; y < camera.height; ++y)
                    std::memcpy(source.pixels.get() + y * source.rowBytes, &codes[y * width * 4], width * 8);
                ASSERT_EQ(Zarquin::DevelopSonyRawPixelsInEngine({reinterpret_cast<uint16_t*>(source.pixels.get()),
                                                                 source.rowBytes, target.pixels.get(), target.rowBytes,
                                                                 MakePixelFormatName(name), static_cast<int32_t>(width),
                                                                 static_cast<int32_t>(camera.height)},
                                                                800, 800, color),
                          Zarquin::Development::done);
                EXPECT_TRUE(IsDeveloped(host::QPixReference(host::NewQPix(target)).get(), name, codes, camera, 3));
                const uint8_t* const row = target.pixels.get();
                EXPECT_EQ(std::count(row + target.rowBytes - padding, row + target.rowBytes, 0x5A), padding);
                if (const char* unused = std::strchr(name, 'x'); unused && capitals == 0) {
                    EXPECT_EQ(row[unused - name], 0);
                }
            }
        }
    }
}

TEST_F(SonyRawThreads, RequestsInFlightTogetherEachGetTheirOwnColorSpace) {
    const SonyRawClip camera{.width = 64, .height = 32};
    // All frames hold the same codes, so a picture that does not match points to the colour space
    // and not to the frame.
    const std::vector<Frame> frames(12, Shoot(camera));
    Clip clip(mImporter, camera, frames);
    const auto format = clip.Format("Bgrx");
    // Without a choice, or with an unknown one, it is the camera's and not that of the request before.
    constexpr uint32_t kChoices[] = {0, Clip::kNoChoice, 1, 9, 2, 3};
    // All 72 requests are started before the first is waited for, with the choices alternating
    // within each frame, so a colour setting shared between requests would be overwritten by the
    // next one.
    for (size_t frame = 0; frame < frames.size(); ++frame)
        for (const uint32_t choice : kChoices) clip.Start(frame, format, choice);
    for (size_t frame = 0; frame < frames.size(); ++frame)
        for (const uint32_t choice : kChoices)
            EXPECT_TRUE(IsDeveloped(clip.Wait(frame, format, choice).get(), "Bgrx", frames[frame], camera,
                                    choice < 4 ? choice : SonyRawClip::kCameraGammaMode));
}

TEST_F(SonyRaw, WhatCannotBeDevelopedIsAnErrorAndOneMessage) {
    // Each case spoils one thing and leaves the rest at values that work. Levels fail both when
    // white equals black (512) and when it lies below (100). A format of 8 by 2 is neither the
    // full 32 by 6 nor half of it.
    const struct {
        std::u16string_view reason;
        SonyRawClip camera{};
        const char* isUncompressed = "true";
        size_t missingCodes = 0;
        host::FrameFormat format{32, 6, MakePixelFormatName("bgra")};
    } cases[] = {
        {.reason = u"Sony X-OCN pictures cannot be decoded here", .isUncompressed = "false"},
        {.reason = u"length", .missingCodes = 1},
        {.reason = u"colour metadata", .camera = {.hasColorMetadata = false}},
        {.reason = u"levels", .camera = {.white = 512}},
        {.reason = u"levels", .camera = {.white = 100}},
        {.reason = u"gain", .camera = {.gainBase = 0}},
        {.reason = u"half size", .format = {8, 2, MakePixelFormatName("bgra")}},
        {.reason = u"pixel format", .format = {32, 6, MakePixelFormatName("none")}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        const DebugEntry decompressor("Pakrill.SonyRawUncompressed", test.isUncompressed);
        Frame codes = Shoot(test.camera);
        codes.resize(codes.size() - test.missingCodes);
        Clip clip(mImporter, test.camera, {codes, codes});
        // Cleared after the clip is open, so the single event counted below comes from the
        // requests alone.
        host::HostReports::Instance().Clear();
        EXPECT_FALSE(clip.Get(0, test.format));
        EXPECT_FALSE(clip.Play(0, test.format));
        // Three requests over two frames fail, yet the user gets one message, while Wait still
        // sees an error for each frame that was played.
        EXPECT_FALSE(clip.Play(1, test.format));
        const auto events = host::HostReports::Instance().GetEvents();
        ASSERT_EQ(events.size(), 1u);
        EXPECT_NE((events[0].title + events[0].description).find(test.reason), std::u16string::npos);
        // The sound must go on although no picture can be shown.
        EXPECT_GT(clip.hosted.ReadSound(100, 1).at(0), 0);
    }
}

TEST_F(SonyRaw, AClipCutShortPlaysItsWholeFrames) {
    const SonyRawClip camera{.width = 128, .height = 64};
    std::vector<Frame> frames;
    for (uint32_t seed = 1; seed <= 40; ++seed) frames.push_back(Shoot(camera, seed));
    // The cut is the number of codes, and a code takes two bytes, so 32768 bytes go, half the size
    // of one picture. That leaves 39 whole frames, numbered 0 to 38, and the sound is shortened to
    // match them.
    Clip clip(mImporter, camera, frames, frames[0].size());
    ASSERT_EQ(clip.hosted.information->videoDuration, 39);
    EXPECT_EQ(clip.hosted.information->audioDuration, 39 * 1920);
    EXPECT_TRUE(IsDeveloped(clip.Play(38, clip.Format("bgra"), 2).get(), "bgra", frames[38], camera, 2));
    // The frame that is cut is not shown; at most the last whole one stands for it.
    const auto last = clip.Get(39, clip.Format("bgra"), 2);
    EXPECT_TRUE(!last || IsDeveloped(last.get(), "bgra", frames[38], camera, 2));
}

TEST_F(SonyRaw, FramesAreFoundInLaterPartitionsAndWithoutAConstantIndex) {
    using mxf_testing::IndexPlace;
    // With two frames to a partition, frame 4 lies in the third one. The other two clips have
    // their index behind the pictures or none at all. Frame 3 is asked for after frame 4, so
    // stepping back is covered too.
    for (const SonyRawClip& camera : {SonyRawClip{.framesPerPartition = 2}, SonyRawClip{.index = IndexPlace::following},
                                      SonyRawClip{.index = IndexPlace::none}}) {
        std::vector<Frame> frames;
        for (uint32_t seed = 1; seed <= 5; ++seed) frames.push_back(Shoot(camera, seed));
        Clip clip(mImporter, camera, frames);
        EXPECT_TRUE(IsDeveloped(clip.Play(4, clip.Format("bgra"), 2).get(), "bgra", frames[4], camera, 2));
        EXPECT_TRUE(IsDeveloped(clip.Get(3, clip.Format("bgra"), 2).get(), "bgra", frames[3], camera, 2));
    }
}

TEST_F(SonyRaw, RecordsAboutTheClipAreNotTakenForPictures) {
    Clip clip(mImporter, {}, {Shoot({})});
    // The player's request has a size of 0 by 0, as a record has no picture size, and must still
    // bring as many bytes as the direct one.
    const auto record = clip.Get(0, clip.Format("@NFO")), played = clip.Play(0, {0, 0, MakePixelFormatName("@NFO")});
    ASSERT_TRUE(record && played);
    EXPECT_EQ(host::GetPicture(played.get()).byteSize, host::GetPicture(record.get()).byteSize);
}

// ---- The graphics processor, of which there is only a recording frame

/// While it lives, the host has a graphics processor for Sony RAW.
struct RecordingDevice {
    // Installs a maker that captures this object, so the device must stay where it is until the
    // destructor takes the maker away. A resident frame gets a callback that copies the decode
    // parameters and returns `answer`; the other kinds are a frame without the callback and an
    // empty frame.
    RecordingDevice() {
        Pakrill::SetSonyRawVideoFrameMaker(
            [this](auto format, uint32_t width, uint32_t height, auto aspect, const auto& colorSpace) {
                const auto record = [this](const std::shared_ptr<void>& given, const host::Picture&) {
                    params.push_back(*static_cast<const Pakrill::SonyRawDecodeParams*>(given.get()));
                    return answer;
                };
                PX::VideoFrameRef frame;
                if (kind == resident)
                    PX::CreateHardwareResidentVideoFrame(frame, format, width, height, aspect, colorSpace, record);
                if (kind == plain) PX::CreateVideoFrame(frame, format, width, height, aspect, colorSpace);
                return frame;
            });
    }
    ~RecordingDevice() { Pakrill::SetSonyRawVideoFrameMaker({}); }

    enum Kind { resident, plain, none } kind = resident;
    int32_t answer = host::kNoError;
    std::vector<Pakrill::SonyRawDecodeParams> params;
};

// Meets every condition for development on the graphics processor: a device, both switches and
// enough decoders that no clip here is refused one. A test then takes away one of them or changes
// the device's answer.
class SonyRawOnGPU : public SonyRaw {
protected:
    RecordingDevice mDevice;
    const DebugEntry mAcceleration{"QB::IsGPUAccelerationAvailable", "true"};
    const DebugEntry mFeature{"EnableSonyRawGPUSupport", "true"};
    const DebugEntry mDecoders{"Pakrill.SonyRaw.Decimated.DecoderCount", "100"};
};

TEST_F(SonyRawOnGPU, TheFrameGetsTheBytesAndTheClipsColor) {
    const SonyRawClip camera{.black = 500, .white = 4500, .gainValue = 1600};
    const Frame codes = Shoot(camera, 2);
    Clip clip(mImporter, camera, {Shoot(camera), codes, codes});
    const auto half = clip.Format("Bgrx", 2);
    const auto picture = clip.Play(1, half, 2);
    // The plays run one after another, each waited for, which fixes the order of the recorded
    // parameters: frames 1 and 2 with choice 2, then frame 2 with choice 0.
    ASSERT_TRUE(picture && clip.Play(2, half, 2) && clip.Play(2, half, 0));
    EXPECT_EQ(host::GetPicture(picture.get()).pixelFormat, 0x0008032478726742u);
    ASSERT_EQ(mDevice.params.size(), 3u);

    const Pakrill::SonyRawDecodeParams &log = mDevice.params[0], &video = mDevice.params[2];
    // The picture is half size, but the parameters carry the full size of the camera's image.
    EXPECT_EQ(std::tuple(log.mImageWidth, log.mImageHeight, log.mCameraType, log.mGammaMode, log.mMatrixEnabled),
              std::tuple(camera.width, camera.height, SonyRawClip::kCameraType, 2u, 0));
    // With black at 500 and white at 4500 the scale runs from -500 / 4000 = -0.125 to (65535 -
    // 500) / 4000.
    EXPECT_EQ(std::tuple(log.mBlackLevel, log.mWhiteLevel, log.mGainValue, log.mGainBase, log.mLevelMin, log.mLevelMax),
              std::tuple(500.f, 4500.f, 1600.f, 800.f, -0.125f, 65035.f / 4000));
    EXPECT_NEAR(log.mLut[5472], 0.5844530, 1e-6);
    ASSERT_EQ(log.mCompressedFrame->GetSize(), codes.size() * 2);
    EXPECT_EQ(std::memcmp(log.mCompressedFrame->GetData(), codes.data(), codes.size() * 2), 0);
    // The ID goes with the development settings and not with the frame: two frames with one choice
    // share it, and another choice gets its own.
    EXPECT_EQ(log.mDevelopmentID, mDevice.params[1].mDevelopmentID);
    EXPECT_NE(log.mDevelopmentID, video.mDevelopmentID);
    EXPECT_TRUE(video.mMatrixEnabled);
    EXPECT_NEAR(video.mMatrix[1], kDaylight[0][1], 1e-6);
}

TEST_F(SonyRawOnGPU, AFrameThatFailsIsReportedAndNotCached) {
    Clip clip(mImporter, {}, {3, Shoot({})});
    mDevice.answer = host::kOperationFailed;
    // The kinds fail in different ways: the device returns an error, the frame cannot take the
    // parameters, or there is no frame. The kind also serves as the frame number, since Wait wants
    // exactly one error per frame.
    for (const auto kind : {RecordingDevice::resident, RecordingDevice::plain, RecordingDevice::none}) {
        mDevice.kind = kind;
        EXPECT_FALSE(clip.Play(kind, clip.Format("Bgrx")));
    }
}

TEST_F(SonyRawOnGPU, WithoutAnyOfItsConditionsTheCPUDevelops) {
    constexpr std::pair<const char*, const char*> kObstacles[] = {{"QB::IsGPUAccelerationAvailable", "false"},
                                                                  {"EnableSonyRawGPUSupport", "false"},
                                                                  {"Pakrill.SonyRaw.Decimated.DecoderCount", "0"}};
    auto& settings = zelcore::debug::DebugDatabase::Instance();
    for (const auto& [key, value] : kObstacles) {
        // Each obstacle is put back before the next round, so that each one is shown to be enough
        // by itself. The clip is opened after the change.
        const std::string before = settings.GetEntry(key, "");
        settings.SetEntry(key, value);
        Clip clip(mImporter, {}, {Shoot({})});
        EXPECT_TRUE(IsDeveloped(clip.Play(0, clip.Format("Bgrx"), 1).get(), "Bgrx", Shoot({}), {}, 1)) << key;
        settings.SetEntry(key, before);
    }
    EXPECT_TRUE(mDevice.params.empty());
}

// ---- Its decoders

TEST(SonyRawInstanceManager, ClipsKeepADecoderWhileTheyAskForIt) {
    // A letter is a clip that asks, a capital for a width of 1025 and else of 1024; ! before it: it is refused. A
    // point is a sweep.
    constexpr std::pair<const char*, std::string_view> kCases[] = {
        {"four small ones", "abcd!e!ea"},
        {"two large ones", "AB!CA"},
        {"a large decoder serves small pictures, and takes no small one", "Aabcde!f"},
        {"a small decoder serves no large pictures", "ABc!C"},
        {"asked for once, it goes with the next sweep", "AB.CD!A"},
        {"asked for again, it stays for one sweep", "AABB.!C.CD"},
        {"small pictures keep a large decoder", "AaB.C!D"},
        {"each sweep wants a new request", "aabbccdd.abc!e.e!f"},
    };
    // An interval so long that the only sweeps in a case are those its points ask for.
    constexpr uint32_t kNever = 3600'000;
    Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
    // This must come before the device is created, as it checks that nothing is lent without one.
    EXPECT_FALSE(SonyRawInstanceManager(kNever).Borrow(1024, 540, u"without a device"));
    const RecordingDevice device;
    for (const auto& [what, steps] : kCases) {
        SonyRawInstanceManager manager(kNever);
        for (size_t i = 0; i < steps.size(); ++i) {
            if (steps[i] == '.') manager.Sweep();
            if (!isalpha(steps[i])) continue;
            const std::u16string path(1, static_cast<char16_t>(tolower(steps[i])));
            // The first step has no character before it, so it is tested first and always expected
            // to succeed.
            EXPECT_EQ(manager.Borrow(isupper(steps[i]) ? 1025 : 1024, 540, path), i == 0 || steps[i - 1] != '!')
                << what << ", step " << i;
        }
    }
}

TEST(SonyRawInstanceManagerThreads, SweepsGoOnByThemselvesUntilADecoderIsFree) {
    Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
    const RecordingDevice device;
    // With a single decoder, b can only succeed once a has lost it. Nobody calls Sweep here, so
    // the manager's own timer must do it, and more than once, because a asked twice.
    const DebugEntry one("Pakrill.SonyRaw.Full.DecoderCount", "1");
    SonyRawInstanceManager manager(1);
    for (const char16_t* path : {u"a", u"b", u"c"}) {
        const auto deadline = std::chrono::steady_clock::now() + 20s;
        while (!manager.Borrow(4096, 2160, path)) {
            ASSERT_LT(std::chrono::steady_clock::now(), deadline);
            std::this_thread::sleep_for(1ms);
        }
        manager.Borrow(4096, 2160, path); // so that it takes two sweeps
    }
}

TEST(QueueOnlyOnceThreads, TriggersJoinAPendingRunAndCancellingWaitsForARunningOne) {
    using namespace zelcore::threads;
    const auto executor = CreatePreTerminationExecutor();
    std::promise<void> mayBegin, hasBegun;
    // Holds the executor until mayBegin is set, so that all five triggers find the first run still
    // pending and join it.
    executor->AsyncCall([&] { mayBegin.get_future().wait(); });
    std::atomic<int> runs = 0, ended = 0;
    const auto job = [&] {
        // The count is compared with exactly 2 because a promise can be set only once.
        if (++runs == 2) hasBegun.set_value();
        // The pause between the two counters is what makes an early return from Cancel visible:
        // `ended` would still be 1.
        std::this_thread::sleep_for(20ms);
        ++ended;
    };
    const auto queue = QueueOnlyOnce::Create(job, executor, 0);
    for (int i = 0; i < 5; ++i) {
        queue->Trigger();
        std::this_thread::sleep_for(1ms);
    }
    mayBegin.set_value();
    while (ended == 0) std::this_thread::sleep_for(1ms);
    // Waits for whatever else is queued, so that a surplus run would be counted before the check.
    executor->Flush();
    EXPECT_EQ(runs, 1);

    queue->Trigger();
    // Cancel is to meet a job that is already running, not one that is pending, so the test waits
    // until the second run has begun.
    hasBegun.get_future().wait();
    queue->Cancel();
    EXPECT_EQ(ended, 2);
    // After Cancel a trigger must have no effect. The flush gives a wrongly queued run the time to
    // show, and also ensures that none is left to touch these local variables.
    queue->Trigger();
    executor->Flush();
    EXPECT_EQ(runs, 2);
}

} // namespace
} // namespace SonyRawTest
