/*
 * Checks that lookup tables in many text and binary formats load as the colours they were made
 * from, and that damaged ones are refused. Helpers turn formulas into file contents, CGx3DLUT
 * loads them, and the result is compared with the formula or with what ffmpeg makes of the same
 * file. Builders such as On, OnGrid and Cineon work out separately what a domain, an uneven grid
 * or a log curve must do. Further tests measure memory through process-wide allocation hooks, find
 * files through the global settings, and apply tables, scripts and curves through
 * CGxColorTransformation.
 */
#include "LUTTesting.h"

#include "../support/CommaLocale.h"
#include "grading/GxColorTransformation.h"
#include "services/GxAlignedAlloc.h"
#include "services/GxError.h"
#include "services/GxGlobalSettings.h"
#include "services/GxMersenneTwister.h"
#include "services/GxRijndaelBlockCipher.h"
#include "support/FfmpegFilter.h"
#include "support/TemporaryFolder.h"

#include <algorithm>

namespace LUTFilesTest {
using namespace lut_testing;
using namespace std::string_literals;

namespace {

std::string Replaced(const std::string& text, std::string_view find, std::string_view with) {
    CGxString edited(text.c_str());
    edited.bReplace(find, with);
    return edited.pcGetText();
}

// The search starts before the final line break, so it finds the one that ends the line before: of
// two lines the first stays, with its break. With a single line nothing is found, and npos + 1 = 0
// leaves an empty text.
std::string WithoutLastLine(const std::string& text) { return text.substr(0, text.rfind('\n', text.size() - 2) + 1); }

template <class Number>
std::string Bytes(Number number, bool bigEndian = false) {
    // Takes the bytes in the order of the machine and turns them round for big-endian, which
    // presumes a little-endian machine.
    std::string bytes(reinterpret_cast<const char*>(&number), sizeof number);
    if (bigEndian) std::reverse(bytes.begin(), bytes.end());
    return bytes;
}

std::string Floats(const std::vector<Color>& entries) {
    std::string bytes;
    for (const Color& entry : entries)
        for (const double value : entry) bytes += Bytes(float(value));
    return bytes;
}

// Sixteen bytes: four of magic and three numbers. In the intact ZTX2 and ZTX3 blobs a domain of
// six floats comes next, while in GXTX the entries follow at once.
std::string BlobHeader(const char* magic, uint32_t size, uint32_t dimensions, uint32_t flag = 0) {
    return magic + Bytes(size) + Bytes(dimensions) + Bytes(flag);
}

const std::string kUnitDomain = Floats({{0, 0, 0}, {1, 1, 1}});

std::string Enciphered(std::string bytes) {
    uint8_t key[32], *const data = reinterpret_cast<uint8_t*>(bytes.data());
    // The seed is fixed, so each call makes the same key. The bytes are enciphered in place; the
    // 216 entries of a cube of six points take 2592 of them, or 162 times 16.
    CGxMersenneTwister(0x5A545833).bGenerate(key, sizeof key);
    CGxRijndaelBlockCipher cipher;
    cipher.bSetKey(CGxBlockCipher::kEncipher, key, sizeof key);
    EXPECT_TRUE(cipher.bProcess(data, nullptr, data, uint32_t(bytes.size())));
    return bytes;
}

/// Of 17 points, whatever `bits` claims.
std::string PackedCube(bool bigEndian, uint16_t bits = 4, uint32_t offset = 1025) {
    std::string bytes = (bigEndian ? "3LUT" : "TUL3") + Bytes(offset, bigEndian);
    // Growing the string fills the header with zeros up to byte 1025, where the entries start.
    // Another `offset` is written into the header but not obeyed here, which makes a file whose
    // header does not fit its contents.
    bytes.resize(1025);
    // The four bytes at 660 are all the same and need no byte order. The two at 768 give the
    // number of points as a power of two: 4 stands for 2^4 + 1 = 17.
    bytes.replace(660, 4, Bytes(~0u)).replace(768, 2, Bytes(bits, bigEndian));
    for (const Color& entry : Entries(Mixed, 17, Order::BlueFastest)) {
        uint32_t word = 0;
        // Each channel takes ten bits, the first ending up highest, and the top two bits stay
        // zero: three full channels give 0x3FFFFFFF.
        for (const double value : entry) word = word << 10 | std::lround(value * 1023);
        bytes += Bytes(word, bigEndian);
    }
    return bytes;
}

std::string Look(const std::string& children, const std::string& floats) {
    CGxString digits;
    digits.SetBinary(floats.data(), unsigned(floats.size()), true);
    // The size of 9 in the shaders section must not be taken for that of the table. Blanks and
    // breaks are strewn into the digits, and as 3F is sought in the text and not in the bytes,
    // they may even part the two digits of one byte.
    return "\n<?XML version=\"1.0\" ?>\n<look><shaders><size>9</size></shaders><LUT>" + children + "<data>\"\n " +
           Replaced(digits.pcGetText(), "3F", " 3F\n") + "\"</data></LUT></look>";
}

const std::string kEvenGrid = "0 64 128 192 256 320 384 448 512 576 640 704 768 832 896 960 1023\n";
const std::string kCommentedHeader = "# Truelight Cube v2.0\n#\n# iDims 3\n# oDims 3\n";
const std::string kCommentedCube = "# Cube\n" + Lines(Mixed, 5, Order::RedFastest) + "# end\nno more";

/// `formula` on a domain of its own for each channel.
Formula On(Formula formula, Color low, Color high) {
    // For a domain from -0.5 to 2, an input of 0.75 lands at 1.25 / 2.5 = 0.5. Inputs outside the
    // domain are held at its edge.
    return [=](Color in) {
        for (int c = 0; c < 3; ++c) in[c] = std::clamp((in[c] - low[c]) / (high[c] - low[c]), 0.0, 1.0);
        return formula(in);
    };
}

Formula EachChannel(std::function<double(double)> curve) {
    return [=](Color in) { return Color{curve(in[0]), curve(in[1]), curve(in[2])}; };
}

Color Squared(Color in) { return {in[0] * in[0], in[1] * in[1], in[2] * in[2]}; }

Color Dark(Color in) { return {0.4 * in[0], 0.4 * in[1], 0.4 * in[2]}; }

// `Squared` in steps of a grid of five points, whose places run from 0 to 4; divided by 4 it is
// `Squared` again.
Color InStepsOf5(Color in) { return {4 * in[0] * in[0], 4 * in[1] * in[1], 4 * in[2] * in[2]}; }

/// `Mixed` on a grid whose points lie at these ten-bit codes.
Formula OnGrid(std::vector<double> codes) {
    return [place = EachChannel([=](double in) {
                // Adds up how far the code has come through each interval, each share lying
                // between 0 and 1. With the codes 0, 100 and 1023, code 100 fills the first
                // interval and none of the second, and 1 / 2 puts it in the middle of the grid.
                // The codes must rise, as equal neighbours would divide by zero.
                double point = 0;
                for (size_t i = 1; i < codes.size(); ++i)
                    point += std::clamp((in * 1023 - codes[i - 1]) / (codes[i] - codes[i - 1]), 0.0, 1.0);
                return point / double(codes.size() - 1);
            })](Color in) { return Mixed(place(in)); };
}

Formula Cineon(double gamma, double black, double white, double softClip) {
    return EachChannel([=](double in) {
        // The gain makes black come out as 0 and white as 1: at white the power is 1 and gain -
        // gain + 1 = 1, while at black the power times the gain is gain - 1. Black and white must
        // differ, or the gain would divide by zero.
        const double gain = 1 / (1 - std::pow(10, (black - white) * gamma / 300)), code = in * 1023;
        const double level = std::pow(10, (std::min(code, white - softClip) - white) * gamma / 300) * gain - gain + 1;
        // With a soft clip the level is held from white - softClip on and the shoulder takes over.
        // For white 685 and a soft clip of 80 it starts at code 605 and is full at 605 + 5 * 80 =
        // 1005, where the output reaches 1.
        const double shoulder = softClip > 0 ? std::max(code - white + softClip, 0.0) / (5 * softClip) : 0;
        return std::clamp(level + (shoulder > 0 ? std::pow(shoulder, softClip / 100) * (1 - level) : 0), 0.0, 1.0);
    });
}

std::string Column(int channel, int size, int white) {
    std::string text;
    for (const Color& entry : Entries(Scaled, size, Order::Row))
        text += std::to_string(std::lround(entry[channel] * white)) + " # one\n";
    return text;
}

TEST(LUTFiles, GiveWhatFfmpegMakesOfThem) {
    // The third table gets more tolerance because its entries are rounded to twelve bits, which
    // alone puts them off by up to 0.5 / 4095, or 1.2e-4.
    const struct {
        const char *name, *filter;
        std::string text;
        float tolerance;
    } cases[] = {
        {"a.cube", "lut3d=interp=trilinear", CubeFile(Bent, 9), 1e-5f},
        {"b.cube", "lut1d=interp=linear", "LUT_1D_SIZE 200\n" + Lines(Curved, 200, Order::Row), 1e-5f},
        {"c.3dl", "lut3d=interp=trilinear", kEvenGrid + Lines(Bent, 17, Order::BlueFastest, 4095), 5e-4f},
    };
    const test_support::TemporaryFolder folder;
    for (const auto& file : cases) {
        CGx3DLUT lut;
        ASSERT_TRUE(lut.bLoadFile(Write(folder / file.name, file.text), false)) << file.name;
        EXPECT_EQ(lut.sGetName(), CGxString(file.name, 1));
        std::vector<float> ours = Colors(64 * 32);
        // This has to come before Apply, which overwrites the pixels of `ours` in place.
        const std::vector<float> theirs =
            test_support::FfmpegFilter(file.filter + ":file="s + folder / file.name, ours, 64, 32).Result();
        lut.Apply(ours.data(), ours.size() / 4);
        for (size_t i = 0; i < ours.size(); i += 4) {
            for (size_t c = i; c < i + 3; ++c) ASSERT_NEAR(ours[c], theirs[c], file.tolerance) << file.name << ' ' << c;
        }
    }
}

TEST(LUTFiles, LoadAlikeHoweverTheyAreSpelled) {
    const test_support::CommaLocale locale;
    const std::string cube = "LUT_3D_SIZE 2\n0 0 0\n0.5 0 0.001\n0 1 0\n1 1 0\n0 0 1\n1 0 1\n0 1 1\n1 1 -2\n";
    for (const std::string& plain : {cube, "0 341 682 1023\n" + Lines(Mixed, 4, Order::BlueFastest, 1023)}) {
        CGx3DLUT expected, lut;
        ASSERT_TRUE(Load(expected, plain));
        // None of these spellings may alter the table. The added comments look like a size, a date
        // or an entry, though a comment such as "# LUT_SIZE : 5 5 5" does count in other files.
        // 1e-50 is below the smallest float and becomes 0, and a DOMAIN_MAX after the last entry
        // comes too late to matter.
        for (const std::string& text :
             {"# LUT_1D_SIZE 7\n#\n# 01 05 2024\n" + Replaced(plain, "\n", "\n  # 1 2 3\n"),
              Replaced(plain, "\n", " \r\n\r\n\t"), Replaced(plain, "\n", "\r"), Replaced(plain, " ", "\t "),
              "\xEF\xBB\xBF" + plain, plain.substr(0, plain.size() - 1),
              Replaced(plain, "0.5 0 0.001", "+.5 1e-50 1E-3 # a remark"), plain + "DOMAIN_MAX 2 2 2\n"}) {
            EXPECT_TRUE(Load(lut, text)) << text;
            EXPECT_EQ(lut.sGetHashText(), expected.sGetHashText()) << text;
        }
    }
    CGx3DLUT titled;
    ASSERT_TRUE(Load(titled, "TITLE  \"Day 1 # A\"\ntitle none\n" + cube));
    EXPECT_EQ(titled.sGetName(), "Day 1 # A");
}

TEST(LUTFiles, GiveTheFormulaThatMadeThem) {
    const std::string cube = Lines(Mixed, 5, Order::RedFastest), row = Lines(Scaled, 50, Order::Row);
    const std::string grid10 = Lines(Mixed, 5, Order::BlueFastest, 1023),
                      grid16 = Lines(Mixed, 5, Order::BlueFastest, 65535),
                      grid3 = Lines(Mixed, 3, Order::BlueFastest, 4095);
    const std::string floats = Floats(Entries(Mixed, 6, Order::RedFastest));
    const Color low = {-0.5, -0.25, 0}, high = {2, 1.5, 0.75};
    // `size` belongs to a plain load and `upsampled` to one with upsampling, where many cubes of
    // 3, 5 and 17 points grow to 4, 8 and 32. Rows of 50 and 17 entries come out at 150 and 136,
    // the smallest multiples not below 128. The first number of a Mesh line gives 2^n + 1 points,
    // so 2 means five; the second gives the bits, so ten-bit entries under a 12 are divided by
    // 4095 and look dark.
    const struct {
        const char* what;
        std::string bytes;
        Formula expected;
        uint32_t size, upsampled;
        double tolerance = 3e-6;
    } cases[] = {
        {"domain", "DOMAIN_MIN -.5 -.25 0\nLUT_3D_SIZE 5\nDOMAIN_max 2 1.5 .75\n" + cube, On(Mixed, low, high), 5, 5},
        {"3D range", "LUT_3D_SIZE 5\nLUT_3D_INPUT_RANGE -1.0 3.0\n" + cube, On(Mixed, {-1, -1, -1}, {3, 3, 3}), 5, 5},
        {"1D range", "LUT_1D_INPUT_RANGE 0 .5\nLUT_1D_SIZE 50\n" + row, On(Scaled, {}, {.5, .5, .5}), 150, 150},
        {"mesh", "3DMESH\nMesh 2 16\n0 256 512 768 1023\n" + grid16 + "LUT8\ngamma 1.0\n", Mixed, 5, 8, 2e-5},
        {"mesh of a dark table", "3DMESHHW\nMesh 2 12\n" + grid10,
         [](Color in) { return EachChannel([](double x) { return x * 1023 / 4095; })(Mixed(in)); }, 5, 8, 2e-4},
        {"mesh of three", "3DMESH\nMesh 1 12\n0 512 1023\n" + grid3, Mixed, 3, 4, 2e-4},
        {"mesh of three without codes", "3DMESH\nMesh 1 12\n" + grid3 + "LUT8\n", Mixed, 3, 4, 2e-4},
        {"mesh of three, uneven", "Mesh 1 12\r\n# codes\r\n0\t100\t1023\r\n" + grid3, OnGrid({0, 100, 1023}), 3, 4,
         2e-4},
        {"mesh of two", "3DMESH\nMesh 0 12\n0 1023\n" + Lines(Mixed, 2, Order::BlueFastest, 4095), Mixed, 2, 2, 2e-4},
        {"dark grid of 12 bits", kEvenGrid + Lines(Dark, 17, Order::BlueFastest, 4095), Dark, 17, 32, 2e-4},
        {"size in a comment", "# LUT_SIZE : 5 5 5\n" + grid10, Mixed, 5, 8, 5e-4},
        {"entries in a comment", "# 4 you\n#entries=4\n" + grid10, Mixed, 5, 8, 5e-4},
        {"grid in a comment", "# 0 256 512 768 1024\n" + grid16, Mixed, 5, 8, 2e-5},
        {"dense shadows", "0 16 64 256 1023\n" + grid16, OnGrid({0, 16, 64, 256, 1023}), 5, 8, 2e-5},
        {"dense highlights", "0 900 1000 1010 1023\n" + grid16, OnGrid({0, 900, 1000, 1010, 1023}), 5, 8, 2e-5},
        {"legal range", "64 283 502 721 940\n" + grid16, OnGrid({64, 283, 502, 721, 940}), 5, 8, 2e-5},
        {"iDims", kCommentedHeader + "# width 5 5 5\n" + kCommentedCube, Mixed, 5, 8},
        {"iDims with shaper",
         kCommentedHeader + "# width 5 5 5\n# lutLength 500\n# InputLUT\n" + Lines(Squared, 500, Order::Row) +
             kCommentedCube,
         [](Color in) { return Mixed(Squared(in)); }, 5, 8, 1e-5},
        {"iDims with shaper in grid steps",
         kCommentedHeader + "# lutLength 500\n# width 5 5 5\n# InputLUT\n" + Lines(InStepsOf5, 500, Order::Row) +
             kCommentedCube,
         [](Color in) { return Mixed(Squared(in)); }, 5, 8, 1e-5},
        {"iDims row", kCommentedHeader + "# lutLength 50\n# inputlut\n" + row, Scaled, 150, 128},
        {"look", Look("<size>6</size>", floats), Mixed, 6, 6},
        {"look with domain",
         Look("<domainmin>-.5,-.25,0</domainmin><size>6</size><domainmax>\"2,1.5,.75\"</domainmax>", floats),
         On(Mixed, low, high), 6, 6},
        {"big-endian", PackedCube(true), Mixed, 17, 32, 7e-4},
        {"little-endian", PackedCube(false), Mixed, 17, 32, 7e-4},
        {"GXTX", BlobHeader("GXTX", 6, 3) + floats, Mixed, 6, 6},
        {"ZTX2", BlobHeader("ZTX2", 17, 1) + Floats({low, high}) + Floats(Entries(Scaled, 17, Order::Row)),
         On(Scaled, low, high), 136, 136},
        {"enciphered", BlobHeader("ZTX3", 6, 3, 1) + kUnitDomain + Enciphered(floats), Mixed, 6, 6},
        {"script",
         "<GANTRIXScript>\nred = in / 2; green = 0.25 + (0.75 * in);\nif (in < 2) blue = 1 - in;\n</gantrixscript>",
         Scaled, 1024, 1024},
        {"log", "\xEF\xBB\xBFReferenceWhite 700", Cineon(1.7 / 2.2, 95, 700, 0), 1024, 1024, 1.1 / 255},
        {"soft clip", "gammalog = 2\r\nGammaDisplay=1.5\nReferenceBlack\t40\nSoftClip 80\nword",
         Cineon(0.75, 40, 685, 80), 1024, 1024, 1.1 / 255},
        {"bypass", "GammaLog 0\nBypassLUT yes", [](Color in) { return in; }, 1024, 1024},
        {"three channels",
         "# a\nLUT: 3 1024\n" + Column(0, 1024, 65535) + "# green\n" + Column(1, 1024, 65535) + Column(2, 1024, 65535),
         Scaled, 1024, 1024, 2e-5},
        {"one short channel", "LUT 1 256\n" + Column(1, 256, 1023),
         EachChannel([](double x) { return 0.25 + 0.75 * x; }), 1024, 1024, 6e-4},
        {"one entry", "LUT 1 1\n51",
         [](Color) {
             // The single entry 51 is taken as eight bits, 51 / 255 = 0.2, and holds for every
             // input.
             return Color{0.2, 0.2, 0.2};
         },
         1024, 1024},
        {"short channels of 12 bits",
         "LUT: 3 256\n" + Column(0, 256, 4095) + Column(1, 256, 4095) + Column(2, 256, 4095), Scaled, 1024, 1024, 2e-4},
        {"curves",
         "x = Lookup (in, Linear(4, 0@0, .25@.5), CSplineV(x, 1, .25@0, .625@.5),\n Hermite(0, (1,0,-50)@0, ( 0, -50, "
         "0 )@1), Step(0, 1@0));",
         Scaled, 1024, 1024},
        {"columns of 8 bits", Lines(Scaled, 18, Order::Row, 255), Scaled, 1024, 1024, 0.7 / 255},
        {"columns of 12 bits", Lines(Scaled, 4096, Order::Row, 4095), Scaled, 1024, 1024, 2e-4},
        {"columns of 14 bits", Lines(Scaled, 50, Order::Row, 16383), Scaled, 1024, 1024, 1e-4},
        {"columns of 10 bits", "0 0 0\n256 256 256", EachChannel([](double x) { return x * 256 / 1023; }), 1024, 1024},
    };
    // One LUT for all: nothing of a file may stay for the next.
    CGx3DLUT lut;
    for (const auto& file : cases) {
        for (const bool upsample : {false, true}) {
            SCOPED_TRACE(file.what + (upsample ? ", upsampled"s : ""));
            EXPECT_TRUE(Load(lut, file.bytes, upsample));
            EXPECT_EQ(lut.nGetSize(), upsample ? file.upsampled : file.size);
            EXPECT_LT(LargestError(Through(lut), file.expected), file.tolerance);
        }
    }
}

/// Counts what tables and file buffers take while it lives.
struct AllocatedBytes {
    // The hooks are functions without captures, so the count has to be static and two of these
    // objects must not live at once: the second would reset the count, and the first to end would
    // remove the hooks for both. Freed memory is not taken off, so the count is a sum and not a
    // peak.
    AllocatedBytes() {
        total = 0;
        GxSetAllocationHooks([](size_t size) { return total += size, std::malloc(size); }, std::free);
    }
    ~AllocatedBytes() { GxSetAllocationHooks(nullptr, nullptr); }
    static inline size_t total;
};

TEST(LUTFiles, ThatAreDamagedLeaveAnEmptyLUTAndClaimLittleMemory) {
    const std::string cube = CubeFile(Mixed, 3), row = "LUT_1D_SIZE 2\n0 0 0\n1 1 1\n";
    const std::string grid = Lines(Mixed, 5, Order::BlueFastest, 1023),
                      floats = Floats(Entries(Mixed, 3, Order::RedFastest));
    // The cube in 16-bit characters, low byte first, behind a byte order mark. It is tried with
    // and without the mark.
    std::string wide = "\xFF\xFE";
    for (const char c : cube) wide += {c, '\0'};
    // Some numbers are there to wrap: 4294967298 is 2^32 + 2 and would pass for 2 in 32 bits, 34
    // and 36 would act as 2 and 4 if a shift count wrapped at 32, and the offset 0xFFFFFFF0
    // overflows once the length of the table is added. Offset 1026 leaves the last entry one byte
    // short. ReferenceBlack 685 equals the white that holds when none is given, which leaves no
    // range to divide by.
    const std::string files[] = {"",
                                 "\n\n",
                                 "# nothing",
                                 wide,
                                 wide.substr(2),
                                 WithoutLastLine(cube),
                                 WithoutLastLine(cube) + "1 1 nothing here\n",
                                 row + cube,
                                 "LUT_1D_SIZE 2\n" + cube + "0 0 0\n1 1 1\n",
                                 "DOMAIN_MID 0 0 0\n" + cube,
                                 "LUT_3D_SIZE 1\n0 0 0\n",
                                 "LUT_1D_SIZE 0\n0 0 0\n",
                                 "LUT_3D_SIZE 256\n0",
                                 "LUT_3D_SIZE 4294967298\n" + grid,
                                 "Mesh 7 10\n0 0 0\n",
                                 "Mesh 34 10\n" + grid,
                                 "Mesh 2 0\n" + grid,
                                 "Mesh 2 32\n" + grid,
                                 "# entries = 3\n" + grid,
                                 "# LUT_SIZE : 5 5 4\n" + grid,
                                 "0 16 64 256 1023\n" + WithoutLastLine(grid),
                                 "0 2 1 256 1023\n" + grid,
                                 "0 2000 4000 6000 8000\n" + grid,
                                 "0 256 512 768 1023\n",
                                 "# iDims 2\n# width 5 5 5\n" + kCommentedCube,
                                 kCommentedHeader + "# width 6 6 6\n" + kCommentedCube,
                                 kCommentedHeader + "# width 256 256 256\n" + kCommentedCube,
                                 kCommentedHeader + kCommentedCube,
                                 kCommentedHeader + "# lutLength 1\n# InputLUT\n0 0 0\n",
                                 Look("", floats),
                                 Look("<size>3</size>", floats.substr(1)),
                                 Look("<size>3</size>", floats + "x"),
                                 Look("<size>256</size>", floats),
                                 Look("<size>3</size>", floats).substr(0, 300),
                                 "<?xml ?><look></look>",
                                 BlobHeader("GXTX", 256, 3) + "x",
                                 BlobHeader("GXTX", 3, 2) + floats,
                                 BlobHeader("GXTX", 1, 3) + floats,
                                 BlobHeader("ZTX3", 2, 1) + "short",
                                 BlobHeader("ZTX3", 3, 3) + kUnitDomain + floats.substr(1),
                                 BlobHeader("ZTX2", 2, 3, 1) + kUnitDomain + floats,
                                 BlobHeader("ZTX3", 3, 3, 1) + kUnitDomain + floats,
                                 PackedCube(true, 7),
                                 PackedCube(true, 36),
                                 PackedCube(false, 4, 1026),
                                 PackedCube(false, 4, 0xFFFFFFF0),
                                 PackedCube(false).replace(660, 1, "x"),
                                 "1 2 3",
                                 "1 2 3\n4 5 65536",
                                 "1 2 3\n4 5 6 7",
                                 "GammaDisplay 0",
                                 "ReferenceBlack 685",
                                 "SoftClip 1024",
                                 "Gamma 2",
                                 "LUT: 1 4096\n" + grid,
                                 "LUT: 2 2\n1\n2\n3",
                                 "Lookup(a, Bezier(0, 0@0), Step(0, 0@0), Step(0, 0@0), Step(0, 0@0))",
                                 "Lookup(a, Step(5, 0@0), Step(0, 0@0), Step(0, 0@0), Step(0, 0@0))",
                                 "Lookup(a, Step(0, 0@0), Step(0, 0@0), Step(0, 0@0))",
                                 "<s> red = ; </s>",
                                 "<s> while (1) {}",
                                 "<s> i = 0; while (i < 9999) i = i + 1;"};
    for (const std::string& bytes : files) {
        SCOPED_TRACE(testing::Message() << &bytes - files << ": " << bytes.substr(0, 60));
        CGx3DLUT lut;
        // An intact table is loaded first, so that the failed load has old contents to clear away.
        ASSERT_TRUE(Load(lut, "0 16 64 256 1023\n" + grid));
        // Made after the good load, so that only the failed one is counted. A size of 256 claims
        // 256^3, some 16.8 million entries, so the limit below holds only if a claim is checked
        // against the contents before memory is taken for it.
        const AllocatedBytes allocated;
        EXPECT_FALSE(Load(lut, bytes));
        EXPECT_LT(allocated.total, 20'000u);
        EXPECT_TRUE(lut.nGetSize() == 0 && !lut.pfGetTable() && !lut.poGetShaper());
    }
}

TEST(LUTFiles, OfTheOtherKindAreRefused) {
    const std::string cubes[] = {CubeFile(Mixed, 2), PackedCube(true),
                                 kCommentedHeader + "# width 5 5 5\n" + kCommentedCube,
                                 "3DMESH\nMesh 0 10\n" + Lines(Mixed, 2, Order::BlueFastest, 1023)};
    // The unit domain serves as the table itself here: GXTX has no domain, so its 24 bytes are two
    // entries, black and white.
    const std::string rows[] = {"LUT_1D_SIZE 2\n0 0 0\n1 1 1", BlobHeader("GXTX", 2, 1) + kUnitDomain, "BypassLUT 1"};
    CGx3DLUT lut;
    for (const int kind : {CGx3DLUT::kOnly1D, CGx3DLUT::kOnly3D}) {
        for (const std::string& cube : cubes)
            EXPECT_EQ(Load(lut, cube, false, kind), kind == CGx3DLUT::kOnly3D) << cube;
        for (const std::string& row : rows) EXPECT_EQ(Load(lut, row, false, kind), kind == CGx3DLUT::kOnly1D) << row;
    }
    // The same text loads as a row above, but only by way of the curves; without that fallback no
    // format is left for it.
    EXPECT_FALSE(lut.bLoadFromMemory("BypassLUT 1", 11, false, CGx3DLUT::kAnyKind, /*curveFallback=*/false));
}

TEST(LUTFiles, AreFoundByNameAndReadWithoutCopies) {
    const test_support::TemporaryFolder folder;
    const std::string text = CubeFile(Mixed, 33);
    const CGxString path = Write(folder / "Day.cube", text);
    Write(folder / "grid.3dl", "Mesh 1 10\n" + Lines(Mixed, 3, Order::BlueFastest, 1023));
    Tinctora::CGxGlobalSettings& settings = *Tinctora::CGxGlobalSettings::poGetInstance();
    settings.SetFirstLUTFolder(FromSystemPath(folder / ""));

    CGx3DLUT lut;
    const AllocatedBytes allocated;
    // Asked for without a folder and in other upper and lower case, the file has to be found in
    // the folder set above, on systems that tell the cases apart too. The path reported is that of
    // the file on disk and not the name asked for.
    ASSERT_TRUE(lut.bLoadFile("day.CUBE", false));
    EXPECT_LT(allocated.total, text.size() + 2 * lut.nGetEntryCount() * CGx3DLUT::kEntryBytes);
    EXPECT_EQ(lut.sGetFilePath(), path);

    // The setting overrides the false passed to the loader, so three points become four. The
    // settings are one instance for the whole process, so it has to be switched off again for
    // whatever loads next.
    settings.poGetUserSettings()->SetBool("ColorTransforms.AlwaysUpsampleToPoT", true);
    EXPECT_TRUE(lut.bLoadFile(FromSystemPath(folder / "grid.3dl"), false));
    EXPECT_EQ(lut.nGetSize(), 4u);
    settings.poGetUserSettings()->SetBool("ColorTransforms.AlwaysUpsampleToPoT", false);
    // A name without a file, an empty file and a folder all have to fail, and the table of four
    // points loaded before must be gone.
    for (const CGxString& missing :
         {CGxString("night.cube"), Write(folder / "empty.cube", ""), FromSystemPath(folder / "")})
        EXPECT_FALSE(lut.bLoadFile(missing, false) || lut.nGetSize() > 0);
}

TEST(ColorTransformation, AppliesCubesRowsScriptsAndCurves) {
    // Alpha goes in as 0.5. The tables leave it alone, the script makes it 0.5 + 1 = 1.5, and the
    // last curve, which runs from 0 at 0 to 2 at 1, makes it 1.
    const struct {
        std::string text;
        Formula expected;
        float alpha;
    } cases[] = {
        {CubeFile(Mixed, 3), Mixed, 0.5f},
        {"LUT_1D_SIZE 3\nDOMAIN_MAX 2 2 2\n" + Lines(Scaled, 3, Order::Row), On(Scaled, {}, {2, 2, 2}), 0.5f},
        {"<a> red = in * in; green = red; blue = red; alpha = in + 1;", Squared, 1.5f},
        {"Lookup(0, JSpline(0, 0@0, 0@1), Linear(2, 0@0, 1@2), Step(0, 3@0, 4@2), LinearV(v, 1, 0@0, 2@1))",
         [](Color in) {
             // Green rises from 0 at 0 to 1 at 2, hence the half, and blue is held at 3 until 2.
             // Results above 1 are not clipped.
             return Color{0, in[1] / 2, 3};
         },
         1},
    };
    const test_support::TemporaryFolder folder;
    CGxColorTransformation transformation;
    std::unique_ptr<CGxError> error;
    for (const auto& file : cases) {
        for (const bool fromMemory : {false, true}) {
            const CGxString source = fromMemory ? CGxString(file.text) : Write(folder / "a.txt", file.text);
            ASSERT_TRUE(transformation.bLoad(source, error, /*tryLUT=*/true, fromMemory)) << file.text;
            const auto apply = [&](Color in) {
                // The colour is the second of two pixels, so Apply also has to step on by four
                // floats.
                float pixels[8] = {0, 0, 0, 0, float(in[0]), float(in[1]), float(in[2]), 0.5f};
                transformation.Apply(pixels, 2);
                EXPECT_FLOAT_EQ(pixels[7], file.alpha);
                return Color{pixels[4], pixels[5], pixels[6]};
            };
            EXPECT_LT(LargestError(apply, file.expected), 1e-6) << file.text;
        }
    }

    // The percent signs in the name have to reach the message as they are, which they would not if
    // the name were used as a format.
    EXPECT_FALSE(transformation.bLoad("\\no\\100%s.lut", error, true, false));
    EXPECT_EQ(error->sGetText(), "Lookup table \"\\no\\100%s.lut\" could not be loaded: file not found.");
    EXPECT_FALSE(transformation.bLoad(CubeFile(Mixed, 2), error, /*tryLUT=*/false, true));
    EXPECT_EQ(error->sGetText(), "Lookup table \"\" could not be loaded: unknown format.");
    // After a failed load nothing of the earlier transformations may remain, so the pixel passes
    // through unchanged.
    CGx3DLUT::Float4 pixel = {1, 2, 3, 4};
    transformation.Apply(pixel.data(), 1);
    EXPECT_EQ(pixel, (CGx3DLUT::Float4{1, 2, 3, 4}));
}

} // namespace
} // namespace LUTFilesTest
