/*
 * Films synthetic scenes with a model of the camera, has the importer develop them, and compares
 * the pixels with the same scene put through the colour formulas in doubles. Shoot goes backwards
 * from scene light to packed sensor codes, the fixture writes those as an MXF clip, and frames
 * come back through Get, a HostedPlayer or the zelhost program. The expected values come from the
 * curve functions, which share the scene and the AWG3 primaries with Shoot but none of its coding.
 * The frame cache, the host reports and the debug entries live outside the fixture, so tests purge
 * or clear them before they compare or count.
 */
#include "host/FfmpegObjects.h"
#include "host/FrameCache.h"
#include "host/HostReports.h"
#include "importer/support/HostedClip.h"
#include "mxf/testing/ArriRawTestClip.h"
#include "support/DebugEntry.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Strings.h"

#include <gtest/gtest.h>

#include <sys/wait.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fstream>
#include <sstream>

namespace ArriRawPicturesTest {
namespace {

using namespace mxf_testing;
using namespace test_support;

// ---- A camera and the published formulas, in doubles

using Color = std::array<double, 3>;
using Matrix = std::array<Color, 3>;
/// Exposure in AWG3 at a site of the stored picture; middle grey is 0.18.
using Scene = std::function<Color(int x, int y)>;

Color operator*(const Matrix& m, const Color& c) {
    Color product;
    for (int i = 0; i < 3; ++i) product[i] = m[i][0] * c[0] + m[i][1] * c[1] + m[i][2] * c[2];
    return product;
}

/// The colour that `m` takes to `wanted`. All matrices here are near enough to the identity.
Color Undo(const Matrix& m, const Color& wanted) {
    // Solves m * guess = wanted without an inverse: each round adds what is still missing. The
    // error is multiplied by (identity - m) each time, so this converges only while m stays close
    // to the identity, and a matrix far from it would diverge without notice.
    Color guess = wanted;
    for (int round = 0; round < 50; ++round) {
        const Color got = m * guess;
        for (int i = 0; i < 3; ++i) guess[i] += wanted[i] - got[i];
    }
    return guess;
}

// Green is the reference with gain 1. Shoot divides by these gains, so the importer has to
// multiply by them to get a neutral grey.
constexpr Color kGainsAt5600{1.64, 1, 1.37};
// Takes white-balanced sensor colour to AWG3. Each row adds up to 1 within rounding, so equal
// channels stay equal and grey tests do not depend on the matrix.
constexpr Matrix kSensorAt5600{
    {{1.176639, -0.119021, -0.057618}, {-0.019367, 1.060570, -0.041202}, {0.036749, -0.201922, 1.165172}}};
constexpr Matrix kAwg3ToRec709{
    {{1.617523, -0.537287, -0.080237}, {-0.070573, 1.334613, -0.264040}, {-0.021102, -0.226954, 1.248056}}};
// Both matrices to XYZ send {1, 1, 1} to the same white, about {0.9505, 1, 1.0891}, so grey is
// still grey after LogC4 has gone from one to the other.
constexpr Matrix kAwg3ToXyz{
    {{0.638008, 0.214704, 0.097744}, {0.291954, 0.823841, -0.115795}, {0.002798, -0.067034, 1.153294}}};
constexpr Matrix kAwg4ToXyz{{{0.704858, 0.129760, 0.115837}, {0.254524, 0.781478, -0.036002}, {0, 0, 1.089058}}};

// Linear 16-bit codes for one unit of scene light. At index 800 this is about 1820, so middle grey
// lies about 328 codes above black; a lower index gives more codes for the same light.
double CodesPerExposure(double exposureIndex) { return 65535.0 / 18 * 400 / exposureIndex; }

// Squeezes a linear 16-bit value into 12 bits. Below 1024 codes are kept as they are; above, each
// doubling gets 512 codes. For 3000, stop is 1, 3001 / 2 - 1025 is 475.5, half of that rounds to
// 238, and the code is 1024 + 512 + 238 = 1774. The value must not be negative, as the result is
// unsigned.
uint16_t ToCode(double value) {
    if (value < 1023.5) return static_cast<uint16_t>(std::lround(value));
    const int stop = static_cast<int>(std::log2((value + 1) / 1024));
    return static_cast<uint16_t>(
        std::min(1024 + 512 * stop + std::lround((std::ldexp(value + 1, -stop) - 1025) / 2), 4095L));
}

int ChannelAt(const std::string& layout, int x, int y) {
    // The layout names a 2 x 2 tile row by row, and the place in "RGB" is the channel index. For
    // "GRBG", site (1, 0) is letter 1, R, which gives 0. Coordinates must not be negative.
    return std::string_view("RGB").find(layout[y % 2 * 2 + x % 2]);
}

/// At 5600 K.
Bytes Shoot(const Scene& scene, const ArriRawOptions& camera) {
    // Only the first shot sets exposure and tint, and at() throws if the camera has none, so clips
    // without shots need their frame bytes made some other way.
    const ArriRawShot& shot = camera.shots.at(0);
    std::vector<uint16_t> codes;
    for (uint32_t y = 0; y < camera.height; ++y) {
        for (uint32_t x = 0; x < camera.width; ++x) {
            // Without a filter array each site records the scene's green alone, with neither
            // matrix nor gains.
            double light = scene(x, y)[1];
            if (camera.layout != "none") {
                const int c = ChannelAt(camera.layout, x, y);
                // The development in reverse: first the matrix is undone, then the white balance
                // gain of this site's channel. Green has no gain of its own and carries the tint
                // instead, as a factor of 2 to the power of tint / 16.
                light = Undo(kSensorAt5600, scene(x, y))[c] / (c == 1 ? std::exp2(shot.tint / 16) : kGainsAt5600[c]);
            }
            // Black sits at 256. Middle grey at index 800 on an untinted green site becomes 256 +
            // 327.7, stored as 584.
            codes.push_back(ToCode(256 + light * CodesPerExposure(shot.exposureIndex)));
        }
    }
    return PackArriRaw12(codes);
}

template <class Curve>
Color Each(Color color, Curve curve) {
    for (double& x : color) x = curve(x);
    return color;
}

// The first two are in the maker's table; it ends before 3200, where the curve gets a shoulder.
Color LogC3At160(Color scene) {
    return Each(scene, [](double x) {
        return x > 0.005561 ? 0.269036 * std::log10(5.555556 * x + 0.080216) + 0.381991 : 5.842037 * x + 0.092778;
    });
}
Color LogC3At800(Color scene) {
    return Each(scene, [](double x) {
        return x > 0.010591 ? 0.247190 * std::log10(5.555556 * x + 0.052272) + 0.385537 : 5.367655 * x + 0.092809;
    });
}
Color LogC3At3200(Color scene) {
    // The curve is a logarithm with a straight foot below 1/9. The slope is the logarithm's own at
    // 1/9 and foot makes the two meet there, so there is neither a step nor a kink.
    const double gain = (1 - 3 * 0.11 / 3) * 525 / 2046, slope = 9 / std::log(10),
                 foot = std::log10(1.0 / 9) - slope / 9;
    // Two conditions fix offset and black: no light gives 95/1023 and middle grey gives 400/1023.
    // Each depends on the other, so they are refined in turn. Offset comes last in a round, which
    // keeps middle grey exact and leaves the small remaining error at black.
    double offset = 400.0 / 1023, black = 0;
    for (int round = 0; round < 3; ++round) {
        black = ((95.0 / 1023 - offset) / gain - foot) / slope;
        offset = 400.0 / 1023 - std::log10(black + 1) * gain;
    }
    const auto plain = [&](double e) { return (e > 1.0 / 9 ? std::log10(e) : e * slope + foot) * gain + offset; };
    // How far the plain curve would overshoot 0.8 at the brightest exposure, about 0.25. It is the
    // length over which the shoulder bends.
    const double width = plain((1 - 16.0 / 4095) * 800 + black) - 0.8;
    return Each(scene, [&](double x) {
        // Above 0.8 a cubic runs from 0.8 at t = 0 to 1 at t = 1. It leaves with the plain curve's
        // slope, so the join is smooth. It starts near a scene value of 11, which the chart
        // reaches only when its light is raised.
        const double v = plain(x / 0.18 + black), t = (v - 0.8) / width;
        return v <= 0.8
                   ? v
                   : (0.8 * (1 + 2 * t) + width * t) * (1 - t) * (1 - t) + t * t * (3 - 2 * t - 0.04 / width * (1 - t));
    });
}
Color LogC4(Color scene) {
    // The scene is in AWG3 but this curve belongs to AWG4, so the colour goes through XYZ first.
    // The straight part takes over at -0.018057, where the logarithm reaches 0.
    return Each(Undo(kAwg4ToXyz, kAwg3ToXyz * scene), [](double x) {
        return x < -0.018057 ? (x + 0.018057) / 0.1135972
                             : (std::log2(262128 / 117.45 * x + 64) - 6) / 14 * 928 / 1023 + 95.0 / 1023;
    });
}
Color Rec709(Color scene) {
    // The clamp matters for the chart: its brighter patches exceed 1, and saturated ones can turn
    // negative in the smaller Rec. 709 primaries.
    return Each(kAwg3ToRec709 * scene,
                [](double x) { return std::clamp(x < 0.018 ? 4.5 * x : 1.099 * std::pow(x, 0.45) - 0.099, 0.0, 1.0); });
}

/// Four columns and two rows of them, each 16 x 16.
constexpr Color kPatches[] = {{0, 0, 0},        {0.18, 0.18, 0.18}, {0.9, 0.5, 0.4}, {0.5, 0.8, 0.45},
                              {0.45, 0.5, 0.9}, {1.2, 1, 0.4},      {3, 3, 3},       {6, 4.5, 5}};
// Dividing by 16 finds the patch and the clamps extend the outer ones past the chart. Site (40,
// 20) is column 2 of row 1, hence patch 6, {3, 3, 3}.
Color Chart(int x, int y) { return kPatches[std::clamp(y / 16, 0, 1) * 4 + std::clamp(x / 16, 0, 3)]; }

// ---- The importer

constexpr const char* kSoftware = "F33089E2-1EDE-47C1-8A9E-B232BB1CC1A4";
/// A kind of graphics processor that the CPU serves: frames then develop themselves.
constexpr const char* kVideoFrames = "CD99CFC1-BF65-4CB7-AB70-A8F5EA50E8F4";

Color PixelAt(const host::QPixReference& frame, int x, int y) {
    const host::Picture& picture = host::GetPicture(frame.get());
    // Rows are rowBytes apart, counted in bytes, so the row is added before the cast to float and
    // the column after it. Pixels are stored blue first; the result is turned round to red, green,
    // blue, and the fourth value is left out.
    const float* pixel = reinterpret_cast<const float*>(picture.pixels.get() + y * picture.rowBytes) + 4 * x;
    return {pixel[2], pixel[1], pixel[0]};
}

double Distance(const Color& a, const Color& b) {
    // The largest difference of the three channels, so a limit on it holds for each channel and
    // errors cannot average out.
    return std::max({std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2])});
}

std::string Bytes8(const host::QPixReference& frame) {
    const host::Picture& picture = host::GetPicture(frame.get());
    // The length is given explicitly because pixel data contains zero bytes, which would otherwise
    // end the string.
    return {reinterpret_cast<const char*>(picture.pixels.get()), picture.byteSize};
}

// Members are destroyed in reverse order, so the importer goes before the folder that holds its
// clips.
class ArriRawPictures : public testing::Test {
protected:
    // The reports are one object for the whole process. Events left by an earlier test would upset
    // those that expect none or exactly one.
    ArriRawPictures() { host::HostReports::Instance().Clear(); }

    std::string Write(const std::vector<Bytes>& frames, const ArriRawOptions& options) {
        // The counter gives each clip of a test its own file, starting with clip1.mxf, so that a
        // clip still open is not overwritten.
        const std::string path = mFolder / ("clip" + std::to_string(++mClips) + ".mxf");
        WriteArriRaw(path, frames, options);
        return path;
    }

    /// Selector 47, with the clip's own settings unless others are given.
    static host::QPixReference Get(const HostedClip& clip, int64_t frame, uint32_t width, uint32_t height,
                                   const std::optional<host::ArriRawSourceSettings>& settings = {}) {
        const host::FrameFormat format{width, height, MakePixelFormatName("bgra")};
        // Declared out here and not in the if below, because record keeps only the address and the
        // blob has to last until the call returns.
        host::SourceSettingsRecord blob{4, 0x41525249, 48, {}};
        QPixHandle picture = nullptr;
        host::SourceVideoRecord record = clip.MakeRequest(frame, format);
        record.frame = &picture;
        if (settings) {
            // Copies as many bytes as the payload holds, so ArriRawSourceSettings must not be
            // smaller than that.
            std::memcpy(blob.payload, &*settings, sizeof(blob.payload));
            record.settings = &blob;
            record.settingsSize = sizeof(blob);
        }
        const int32_t result = clip.importer.Call(47, nullptr, &record);
        // Status and picture must agree: 0 with a picture, 5 without. A refusal comes back as an
        // empty reference, and the caller decides whether that was wanted.
        EXPECT_EQ(result, picture ? 0 : 5);
        return host::QPixReference(picture);
    }

    /// The exit status; what it said is in mSaid.
    int Zelhost(const std::string& arguments) {
        // The command goes through the shell and paths are not quoted, so none may contain spaces.
        // Both output streams go to "said", which is replaced by the next call.
        const int status =
            std::system((BuildFolder() + "/zelhost " + arguments + " >" + mFolder / "said" + " 2>&1").c_str());
        mSaid = ReadFile("said");
        return WEXITSTATUS(status);
    }
    std::string ReadFile(const std::string& name) const {
        // A file that cannot be opened reads as an empty string, so callers check a size or a text
        // and not an error.
        return (std::ostringstream() << std::ifstream(mFolder / name).rdbuf()).str();
    }

    const TemporaryFolder mFolder;
    const HostedImporter mImporter;
    int mClips = 0;
    std::string mSaid;
};

host::ArriRawSourceSettings Settings(uint32_t colorSpace, int32_t exposureIndex, double kelvin = 5600,
                                     double tint = 0) {
    // Filled by position, so the order must follow the struct. In these tests colour space 0 is
    // expected to give Rec. 709 and 2 to give LogC3.
    return {11, colorSpace, 0, exposureIndex, tint, kelvin, 160, 3200, 0, {}};
}

TEST_F(ArriRawPictures, PatchesDevelopToThePublishedFormulasOnBothRoads) {
    // Each case differs from a plain clip in a few properties. In "settings before the file" the
    // clip is shot at 160 but developed at 800, so the same codes mean 800 / 160 = 5 times the
    // light.
    const struct {
        const char* name;
        ArriRawOptions camera;
        Color (*expected)(Color);
        std::optional<host::ArriRawSourceSettings> settings{};
        // Multiplies the whole chart. The 3200 case uses 20, which gives the same sensor codes as
        // 160 does with 1 and lifts the bright patches into the shoulder.
        double light = 1;
    } kCases[] = {{"160", {.shots = {{160}}}, LogC3At160},
                  {"800", {}, LogC3At800},
                  {"3200", {.shots = {{3200}}}, LogC3At3200, {}, 20},
                  {"LogC4", {.primaries = arri::kAWG4, .curve = arri::kLogC4, .generation = 3}, LogC4},
                  {"Rec. 709", {.shots = {{160}}}, Rec709, Settings(0, 160)},
                  {"Rec. 709 of LogC4",
                   {.primaries = arri::kAWG4, .curve = arri::kLogC4, .shots = {{160}}},
                   Rec709,
                   Settings(0, 160)},
                  {"Rec. 709 by its label", {.primaries = arri::kRec709, .shots = {{160}}}, Rec709},
                  {"tint", {.shots = {{800, 5600, -6}}}, LogC3At800},
                  {"settings before the file",
                   {.shots = {{160, 3200}}},
                   [](Color c) { return LogC3At800(Each(c, [](double x) { return 5 * x; })); },
                   Settings(2, 800)},
                  {"older container", {.container = ArriRawContainer::older, .shots = {{160}}}, LogC3At160},
                  {"bytes around the picture", {.imageStartOffset = 76, .imageEndOffset = 20}, LogC3At800},
                  {"GBRG", {.layout = "GBRG"}, LogC3At800},
                  {"BGGR", {.container = ArriRawContainer::older, .layout = "BGGR"}, LogC3At800},
                  {"RGGB", {.layout = "RGGB"}, LogC3At800},
                  {"no filter array",
                   {.layout = "none"},
                   [](Color c) {
                       // The sites recorded green only, so the result is grey at the level of
                       // green. The NaN white balance must not matter here: if it were applied, it
                       // would spoil the pixels or have the frame refused.
                       return LogC3At800({c[1], c[1], c[1]});
                   },
                   Settings(2, 800, NAN, NAN)},
                  {"odd window", {.width = 83, .height = 48, .display = {13, 9, 64, 32}}, LogC3At800},
                  {"older window",
                   {.container = ArriRawContainer::older, .width = 80, .height = 48, .display = {12, 9, 64, 32}},
                   LogC3At800},
                  {"flip", {.flip = true}, LogC3At800},
                  {"flop", {.width = 80, .display = {13, 0, 64, 32}, .flop = true}, LogC3At800},
                  {"squeeze", {.squeeze = 2}, LogC3At800}};

    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        const auto lit = [&](int x, int y) { return Each(Chart(x, y), [&](double light) { return light * c.light; }); };
        // Works on stored sites. Those outside the display window get a strong magenta, so a
        // window that is off by a site, or a filter that reaches past its edge, shows up in the
        // edge pixels checked below.
        const Scene scene = [&](int x, int y) {
            x -= c.camera.display.left, y -= c.camera.display.top;
            if (x < 0 || x >= 64 || y < 0 || y >= 32) return Color{2, 0.5, 2};
            // The scene is stored mirrored, so that a picture the importer flips or flops
            // correctly matches the upright chart again.
            return lit(c.camera.flop ? 63 - x : x, c.camera.flip ? 31 - y : y);
        };
        const DescribedClip clip(mImporter, Write({Shoot(scene, c.camera)}, c.camera));
        EXPECT_EQ(clip.GetOwnFormat().width, 64u);
        EXPECT_EQ(clip.GetOwnFormat().height, 32u);
        // Full, half and quarter size, and one that is no whole fraction: 48 x 20 shrinks by 4/3
        // across and 1.6 down.
        for (const auto& [width, height] : {std::pair(64, 32), {32, 16}, {48, 20}, {16, 8}}) {
            const auto picture = Get(clip, 0, width, height, c.settings);
            ASSERT_TRUE(picture);
            const auto aspect = host::GetPicture(picture.get()).pixelAspectRatio;
            EXPECT_TRUE(aspect == zelmediatypes::PixelAspectRatio(static_cast<uint32_t>(c.camera.squeeze), 1));
            // The middle of each patch, and the picture's very edges.
            for (const int y : {0, height / 4, 3 * height / 4, height - 1})
                for (const int x : {0, width / 8, 3 * width / 8, 5 * width / 8, 7 * width / 8, width - 1})
                    EXPECT_LT(Distance(PixelAt(picture, x, y), c.expected(lit(x * 64 / width, y * 32 / height))), 0.001)
                        << x << ", " << y << " of " << width;

            // Without this the next request would be answered with the picture just made, and the
            // other road would not be tried.
            host::FrameCache::Instance().PurgeImporter(clip.importerID);
            const DebugEntry device("host.RenderDevice", kVideoFrames);
            const auto other = Get(clip, 0, width, height, c.settings);
            ASSERT_TRUE(other);
            // Equality to the byte, not within a tolerance: a viewer must not be able to tell
            // which road a frame took.
            EXPECT_TRUE(Bytes8(other) == Bytes8(picture));
            // The same address proves a cache hit, because other is still held and its memory
            // cannot have been given to a new frame.
            EXPECT_EQ(Get(clip, 0, width, height, c.settings).get(), other.get()) << "from the cache";
        }
    }
    EXPECT_TRUE(host::HostReports::Instance().GetEvents().empty());
}

TEST_F(ArriRawPictures, AFullSensorIsWhiteWithThePublishedCode) {
    // With all bits set each site reads 4095, however the codes are packed. White balance alone
    // would then make red 1.64 times green; the test wants neutral white, up to 1.0 from index
    // 1600 on.
    const DescribedClip clip(mImporter, Write({Bytes(64 * 32 * 3 / 2, 0xFF)}, {}));
    for (const auto& [index, code] : {std::pair(160, 0.8128), {400, 0.8968}, {800, 0.9539}, {1600, 1.0}, {3200, 1.0}})
        EXPECT_LT(Distance(PixelAt(Get(clip, 0, 64, 32, Settings(2, index)), 9, 9), {code, code, code}), 2e-4) << index;
}

TEST_F(ArriRawPictures, DetailIsNearerToTheSceneThanFfmpegsAndLampsHaveNoDarkRing) {
    constexpr int kSide = 96;
    // The rings get finer with distance from the corner, and the colour drifts slowly across them,
    // so detail is tested in all three channels.
    const Scene rings = [](int x, int y) {
        const double light = 0.5 + 0.35 * std::sin((x * x + y * y) / 200.0);
        return Color{light * (0.7 + x / 200.0), light, light * (1.1 - y / 200.0)};
    };
    // One block of 5 x 5 sites, 45 to 49 each way, about 167 times as bright as its surroundings.
    const Scene lamp = [](int x, int y) {
        return x / 5 == 9 && y / 5 == 9 ? Color{30, 30, 30} : Color{0.18, 0.18, 0.18};
    };
    const ArriRawOptions camera{.width = kSide, .height = kSide};
    const DescribedClip clip(mImporter, Write({Shoot(rings, camera), Shoot(lamp, camera)}, camera));

    // Scales linear light into 16 bits. The brightest ring is near 1, so the values stay well
    // below 65535.
    constexpr double kUnit = 40000;
    std::vector<uint16_t> sites, rgb(3 * kSide * kSide + 64);
    // ffmpeg gets the balanced sensor colour, without gains, black level or 12-bit coding, so only
    // its interpolation between sites is measured.
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide; ++x)
            sites.push_back(kUnit * Undo(kSensorAt5600, rings(x, y))[ChannelAt("GRBG", x, y)]);
    const ffmpeg::Owned<SwsContext> scaler(sws_getContext(kSide, kSide, AV_PIX_FMT_BAYER_GRBG16LE, kSide, kSide,
                                                          AV_PIX_FMT_RGB48LE, SWS_BICUBIC, nullptr, nullptr, nullptr));
    const uint8_t* from[4] = {reinterpret_cast<const uint8_t*>(sites.data())};
    uint8_t* to[4] = {reinterpret_cast<uint8_t*>(rgb.data())};
    // Strides are in bytes: two for a site, six for an RGB pixel.
    const int fromStrides[4] = {2 * kSide}, toStrides[4] = {6 * kSide};
    ASSERT_EQ(sws_scale(scaler.get(), from, fromStrides, 0, kSide, to, toStrides), kSide);

    const auto detail = Get(clip, 0, kSide, kSide), night = Get(clip, 1, kSide, kSide);
    ASSERT_TRUE(detail && night);
    double ours = 0, ffmpegs = 0, darkest = 1;
    // Two pixels along the border are left out, where both methods lack neighbours.
    for (int y = 2; y < kSide - 2; ++y) {
        for (int x = 2; x < kSide - 2; ++x) {
            const uint16_t* pixel = &rgb[3 * (y * kSide + x)];
            const Color truth = LogC3At800(rings(x, y));
            ours += Distance(PixelAt(detail, x, y), truth);
            ffmpegs += Distance(LogC3At800(kSensorAt5600 * Color{pixel[0] / kUnit, pixel[1] / kUnit, pixel[2] / kUnit}),
                                truth);
            // Takes the brightest channel of each pixel and keeps the lowest, so a ring counts
            // only if all three channels dip.
            darkest = std::min(darkest, std::ranges::max(PixelAt(night, x, y)));
        }
    }
    EXPECT_LT(ours, 0.7 * ffmpegs);
    // Guards the comparison above: a wrongly set up scaler would have a huge error and be easy to
    // beat.
    EXPECT_LT(ffmpegs / (kSide * kSide), 0.05) << "or ffmpeg was not asked properly";
    // The grey around the lamp is 0.3910 in LogC3, which leaves about 0.002 for ringing.
    EXPECT_GT(darkest, 0.389);
}

TEST_F(ArriRawPictures, AGreySlopeIsGreyAtEverySizeAndInEveryLayout) {
    constexpr int kSide = 64;
    // A slope reveals channels taken from different places. At a light of 0.5, one site across
    // changes LogC3 by about 0.002, twice the limit below.
    const Scene slope = [](int x, int y) {
        const double light = 0.1 + 0.01 * x + 0.005 * y;
        return Color{light, light, light};
    };
    for (const char* layout : {"GRBG", "GBRG", "BGGR", "RGGB"}) {
        const ArriRawOptions camera{.width = kSide, .height = kSide, .layout = layout};
        const DescribedClip clip(mImporter, Write({Shoot(slope, camera)}, camera));
        for (const int side : {kSide, kSide / 2, kSide / 4}) {
            const auto picture = Get(clip, 0, side, side);
            ASSERT_TRUE(picture);
            double most = 0;
            for (int y = 2; y < side - 2; ++y)
                for (int x = 2; x < side - 2; ++x) {
                    // Given a temporary, ranges::minmax returns values and not references, so the
                    // bindings outlast the colour.
                    const auto [least, greatest] = std::ranges::minmax(PixelAt(picture, x, y));
                    most = std::max(most, greatest - least);
                }
            EXPECT_LT(most, 0.001) << layout << " at " << side;
        }
    }
}

TEST_F(ArriRawPictures, WhatCannotBeDevelopedIsRefusedWithOneMessage) {
    const Bytes frame(64 * 32 * 3 / 2, 0x44);
    const struct {
        ArriRawOptions camera;
        size_t length;
        const char* reason;
        std::optional<host::ArriRawSourceSettings> settings{};
    } kCases[] = {
        {{.packing = ArriRawPacking::reversed12}, frame.size(), "12bit Reverse cannot be decoded here"},
        {{.container = ArriRawContainer::older, .packing = ArriRawPacking::reversed12}, frame.size(), "12bit Reverse"},
        {{.packing = ArriRawPacking::bits13}, 64 * 32 * 13 / 8, "13bit cannot be decoded here"},
        {{.container = ArriRawContainer::smpteHde}, frame.size(), "HDE"},
        {{}, frame.size() - 12, "length"},
        {{}, frame.size() + 12, "length"},
        {{.shots = {}}, frame.size(), "exposure index"},
        {{}, frame.size(), "exposure index", Settings(2, -800)},
        {{}, frame.size(), "white balance", Settings(2, 800, INFINITY)},
        {{}, frame.size(), "white balance", Settings(2, 800, 5600, 1e300)}};
    auto& reports = host::HostReports::Instance();
    for (const char* road : {kSoftware, kVideoFrames}) {
        const DebugEntry device("host.RenderDevice", road);
        for (const auto& c : kCases) {
            SCOPED_TRACE(std::to_string(&c - kCases) + " on " + road);
            // The constructor clears only once per test, while the counts below are for a single
            // case.
            reports.Clear();
            ArriRawOptions camera = c.camera;
            // Adds sound, so the last check can show that a clip whose pictures are refused is
            // still heard.
            camera.sound = {{}};
            const DescribedClip clip(mImporter, Write({2, Bytes(c.length, 0x44)}, camera));
            for (const int64_t number : {0, 1}) EXPECT_FALSE(Get(clip, number, 64, 32, c.settings));
            EXPECT_EQ(reports.GetFrameErrors().size(), 2u);
            // Two frames failed but the user is told once. This is an ASSERT because the next line
            // takes the first event.
            ASSERT_EQ(reports.GetEvents().size(), 1u);
            const std::string message = zelcore::string::UTF16ToUTF8String(reports.GetEvents()[0].description);
            EXPECT_NE(message.find(c.reason), std::string::npos) << message;
            EXPECT_EQ(clip.ReadSound(0, 2001)[2000] * 32768, 2000);
        }
    }
}

TEST_F(ArriRawPictures, AHostThatManagesColorsFindsItsFrames) {
    const DebugEntry managed("QB::ColorSpaceUtils::IsArriRawColorManaged", "true");
    const DescribedClip clip(mImporter, Write({2, Shoot(Chart, {})}, {}));
    EXPECT_TRUE(Get(clip, 0, 64, 32));
    // Frame 1 is asked for on this road, since frame 0 may already be in the cache.
    const DebugEntry device("host.RenderDevice", kVideoFrames);
    EXPECT_TRUE(Get(clip, 1, 64, 32));
}

/// Each frame is flat, and brighter than the one before.
double LightOf(int frame) { return 0.1 * (frame + 1); }
std::vector<Bytes> ShootSunrise(int count, const ArriRawOptions& camera) {
    std::vector<Bytes> frames;
    // The steps are large enough to tell neighbours apart: even from 0.9 to 1.0, LogC3 at 800
    // moves by almost 3 of 255, against a tolerance of 0.8.
    for (int frame = 0; frame < count; ++frame)
        frames.push_back(Shoot([light = LightOf(frame)](int, int) { return Color{light, light, light}; }, camera));
    return frames;
}

using ArriRawPicturesThreads = ArriRawPictures;

TEST_F(ArriRawPicturesThreads, PlaybackBringsEveryFrameInTheFormatAskedFor) {
    // Two of the ten frames lie before the origin, so eight are played and frame 0 shows
    // LightOf(2).
    const ArriRawOptions camera{.clip = {.origin = 2}};
    const DescribedClip clip(mImporter, Write(ShootSunrise(10, camera), camera));
    const HostedPlayer player(clip);
    // The byte that is looked at, and what it is for black and for white.
    const struct {
        char name[5];
        size_t byte;
        double black, white;
    } kFormats[] = {{"bgra", 1, 0, 255}, {"VUYA", 2, 16, 235}, {"uyv7", 1, 16, 235}};
    for (const auto& format : kFormats) {
        host::FrameCache::Instance().PurgeImporter(clip.importerID);
        // All frames are started before any is waited for, so that several are under way together.
        for (int frame = 0; frame < 8; ++frame)
            ASSERT_EQ(player.Start(frame, {64, 32, MakePixelFormatName(format.name)}), 0);
        for (int frame = 0; frame < 8; ++frame) {
            const auto picture = player.WaitForPicture(frame);
            ASSERT_TRUE(picture) << format.name;
            const uint8_t* pixel = host::GetPicture(picture.get()).pixels.get();
            EXPECT_NEAR(pixel[format.byte],
                        std::lerp(format.black, format.white, LogC3At800({LightOf(frame + 2), 0, 0})[0]), 0.8)
                << format.name << " " << frame;
            // Only VUYA looks at byte 2, so this picks out that format; its alpha comes next and
            // must be opaque.
            if (format.byte == 2) {
                EXPECT_EQ(pixel[3], 255);
            }
        }
    }
}

TEST_F(ArriRawPictures, WhatHasGrownIsDeveloped) {
    const ArriRawOptions camera{.sound = {{}}};
    const std::string path = Write(ShootSunrise(10, camera), camera);
    const std::string whole = (std::ostringstream() << std::ifstream(path).rdbuf()).str();
    // Finds where a picture begins by searching for its bytes, which works because each frame has
    // its own brightness.
    const auto findPicture = [&](int frame) {
        const Bytes picture = ShootSunrise(10, camera)[frame];
        return whole.find(std::string(picture.begin(), picture.end()));
    };
    // Cut just before picture 3, so that exactly three whole pictures remain.
    std::filesystem::resize_file(path, findPicture(3));
    DescribedClip clip(mImporter, path);
    ASSERT_EQ(clip.information->videoDuration, 3);
    const HostedPlayer player(clip);

    for (const int frames : {7, 10}) {
        const size_t size = std::filesystem::file_size(path), end = frames < 10 ? findPicture(frames) : whole.size();
        // Appends what lies between the present end and the start of the next missing picture. The
        // stream is a temporary and closes with this statement, so the bytes are in the file
        // before it is described again.
        std::ofstream(path, std::ios::app) << whole.substr(size, end - size);
        ASSERT_EQ(clip.DescribeAgain(), 0);
        ASSERT_EQ(clip.information->videoDuration, frames);
        // The last frame did not exist when the player was made, so this fails if an old length is
        // kept.
        ASSERT_EQ(player.Start(frames - 1, {64, 32, MakePixelFormatName("bgra")}), 0);
        const auto picture = player.WaitForPicture(frames - 1);
        ASSERT_TRUE(picture) << frames;
        EXPECT_NEAR(*host::GetPicture(picture.get()).pixels.get(), 255 * LogC3At800({LightOf(frames - 1), 0, 0})[0],
                    0.8);
    }
}

TEST_F(ArriRawPictures, TheHostProgramPlaysWholeFramesAndSaysWhatItRefuses) {
    for (const ArriRawContainer container : {ArriRawContainer::smpte, ArriRawContainer::older}) {
        const ArriRawOptions camera{.container = container, .sound = {{}}};
        const std::string path = Write(ShootSunrise(6, camera), camera), raw = " --raw " + mFolder / "raw";
        ASSERT_EQ(Zelhost("info " + path), 0) << mSaid;
        EXPECT_NE(mSaid.find("delivers   BGrx 64 x 32; BGrx 32 x 16;\n"), std::string::npos) << mSaid;
        EXPECT_EQ(Zelhost("frame " + path + " 5 --half " + mFolder / "5.png"), 0) << mSaid;
        EXPECT_EQ(Zelhost("audio " + path + " " + mFolder / "sound.wav"), 0) << mSaid;
        ASSERT_EQ(Zelhost("play " + path + " --half" + raw), 0) << mSaid;
        EXPECT_EQ(ReadFile("raw").size(), 6u * 32 * 16 * 4);

        // Inside the picture of the last frame.
        const std::string whole = (std::ostringstream() << std::ifstream(path).rdbuf()).str();
        const Bytes last = ShootSunrise(6, camera).back();
        // Leaves 100 bytes of the last picture, so five whole frames remain to be played and the
        // sixth must be dropped without an error.
        std::filesystem::resize_file(path, whole.find(std::string(last.begin(), last.end())) + 100);
        ASSERT_EQ(Zelhost("play " + path + raw), 0) << mSaid;
        const std::string pictures = ReadFile("raw");
        // An ASSERT, because the loop below indexes up to the start of the fifth frame, at 4 x
        // 8192 bytes.
        ASSERT_EQ(pictures.size(), 5u * 64 * 32 * 4);
        for (int frame = 0; frame < 5; ++frame)
            EXPECT_NEAR(static_cast<uint8_t>(pictures[frame * 64 * 32 * 4]),
                        255 * LogC3At800({LightOf(frame), 0, 0})[0], 0.8);
    }

    // Only the label says reversed; that is enough for refusal. The clip can still be described,
    // so info succeeds while play fails and gives the reason.
    const std::string refused = Write(ShootSunrise(3, {}), {.packing = ArriRawPacking::reversed12});
    EXPECT_EQ(Zelhost("info " + refused), 0);
    EXPECT_EQ(Zelhost("play " + refused), 1);
    EXPECT_NE(mSaid.find("12bit Reverse cannot be decoded here"), std::string::npos) << mSaid;
}

} // namespace
} // namespace ArriRawPicturesTest
