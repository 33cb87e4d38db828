/*
 * Runs the zelgrade program on pictures of one to three pixels and compares the raw samples, or
 * the message, that come back. MakePng has ffmpeg turn samples into in.png, Grade runs the program
 * and decodes out.png, and Shell does the rest in the test's own folder. Shell returns the
 * standard output and the errors together, so an exact match also shows that nothing else was
 * printed. Each call replaces mExitCode, which must be looked at before the next one.
 */
#include "Zelgrade.h"

namespace ZelgradeTest {
namespace {

TEST_F(Zelgrade, KeepsDepthAndAlphaAndWithoutOptionsEveryBit) {
    // The darker column halves colour and leaves alpha: 0xC8 becomes 0x64, 0x7F stays. In 16 bits
    // 0xC802 becomes 0x6401, whose low byte would be lost on the way through 8 bits. Grey with
    // alpha comes out as four channels. The samples are C strings, so none may be zero.
    const struct {
        const char *format, *samples, *plain, *darker;
    } cases[] = {
        {"rgba", "\xC8\x64\x10\x7F", "\xC8\x64\x10\x7F", "\x64\x32\x08\x7F"},
        {"rgb48be", "\xC8\x02\x64\x06\x10\x0A", "\xC8\x02\x64\x06\x10\x0A", "\x64\x01\x32\x03\x08\x05"},
        {"ya8", "\xC8\x21", "\xC8\xC8\xC8\x21", "\x64\x64\x64\x21"},
    };
    File("half.cube", lut_testing::CubeFile([](auto c) { return decltype(c){c[0] / 2, c[1] / 2, c[2] / 2}; }, 2));
    for (const auto& row : cases) {
        MakePng(row.format, row.samples, 1);
        EXPECT_EQ(Grade(""), row.plain) << row.format;
        EXPECT_EQ(Grade("--lut half.cube"), row.darker) << row.format;
    }
}

TEST_F(Zelgrade, WhatItSavesAndExportsGivesThePictureAgain) {
    MakePng("rgb24", "\x20\x30\x40\x80\x60\x50\x10\x10\x10", 3);
    // Names are taken in any case. The samples double, 0x20 to 0x40, and 0x80 would reach 0x100,
    // so it is held at 0xFF.
    EXPECT_EQ(Grade("--set BASIC.exposure=2.4 --set hdr=1"), "\x40\x60\x80\xFF\xC0\xA0\x20\x20\x20");
    EXPECT_GT(uint8_t(Grade("--auto-tone")[3]), 0x90);

    Cube("film.cube", lut_testing::Mixed);
    const std::string graded =
        Grade("--set look.Preset=film.cube --set 'tone.ToneCurvesRed=0@0;0.6@0.5;1@1' --set "
              "wheels.Highlights=0,0.1,0 --save-look a.xml --export-cube a.cube && rm film.cube");
    ASSERT_EQ(graded.size(), 9u) << graded;
    EXPECT_EQ(Grade("--look a.xml"), graded);
    // The exported cube is interpolated between its points, so it may be one step off, while the
    // look must give the same bytes.
    const std::string baked = Grade("--lut a.cube");
    for (size_t i = 0; i < graded.size(); ++i) EXPECT_NEAR(uint8_t(baked[i]), uint8_t(graded[i]), 1);

    File("b.look", document_testing::kLook);
    // Here the look gives half of each sample plus 0x40: 0x20 becomes 0x50. An empty preset takes
    // that away again, and the pixel comes back as it was.
    EXPECT_EQ(Grade("--look b.look").substr(0, 3), "\x50\x58\x60");
    EXPECT_EQ(Grade("--look b.look --set look.Preset=").substr(0, 3), "\x20\x30\x40");
    EXPECT_NE(Shell("zelgrade --parameters").find("basic.Exposure           a number from -7 to 7"), std::string::npos);
    // Every write to /dev/full fails; the message is still seen because it goes to the error
    // output.
    EXPECT_EQ(Shell("zelgrade --parameters >/dev/full"), "zelgrade: cannot write to the standard output\n");
    EXPECT_TRUE(Shell("zelgrade --help").starts_with("usage: zelgrade IN.png OUT.png") && mExitCode == 0);
}

TEST_F(Zelgrade, ATableThatIsGoneServesALookButNobodyWhoNamesIt) {
    MakePng("rgb24", "abc", 1);
    // The test's folder serves as the configuration folder, in which a table is found by its bare
    // name.
    const std::string folder = "XDG_CONFIG_HOME=$PWD", name = "Halvorn/Common/LUTs/film.cube";
    Shell("mkdir -p Halvorn/Common/LUTs");
    for (const std::string option : {"--lut film.cube", "--set look.Preset=film.cube"}) {
        // Made anew in each round, since the round before has removed it.
        Cube(name);
        const auto grade = [&](const std::string& options) {
            return Shell(folder + " zelgrade in.png out.png " + options + " && md5sum <out.png");
        };
        const std::string graded = grade(option + " --save-look a.xml");
        EXPECT_EQ(grade("--look a.xml " + option), graded);
        Shell("rm " + name);
        EXPECT_EQ(grade("--look a.xml"), graded);
        // The look still has the table inside, as the line above shows, but a table that is named
        // has to be there.
        EXPECT_EQ(grade("--look a.xml " + option), "zelgrade: cannot read film.cube\n");
    }
}

TEST_F(Zelgrade, AHueCurveGoesRoundTheCircle) {
    MakePng("rgb24", "\xC0\x40\x42\xC0\x42\x40\x40\xC0\xC0", 3); // either side of red, and cyan
    // A point is a value at a hue, so saturation falls to -1 at red and is untouched from 0.15 to
    // 0.85. The first pixel lies just below hue 1 and the second just above 0: only if the curve
    // runs on from 0.85 to the point at 0 do both turn grey. Cyan, at 0.5, keeps its bytes.
    const std::string graded = Grade("--set hsl.HueSatEnabled=1 --set 'hsl.HueSatCurve=-1@0;0@0.15;0@0.85'");
    ASSERT_EQ(graded.size(), 9u) << graded;
    for (const int pixel : {0, 3}) EXPECT_NEAR(uint8_t(graded[pixel]), uint8_t(graded[pixel + 1]), 8) << pixel;
    EXPECT_EQ(graded.substr(6), "\x40\xC0\xC0");
}

TEST_F(Zelgrade, WritesUnderTheVeryNameThatItIsGiven) {
    MakePng("rgb24", "abc", 1);
    // Through the link, folder/../up means far/up; shortening the path as text would give up in
    // this folder.
    Shell("mkdir -p far/folder && ln -s far/folder folder && ln -s far/target link && mkfifo pipe && "
          "touch far/target protected && chmod 600 far/target && chmod 444 protected");
    const std::string decode = "ffmpeg -v error -i - -f rawvideo -pix_fmt rgb24 -";
    // A pipe blocks whoever opens it until the other end is open, so the program writes to it in
    // the background while cat reads.
    for (const std::string output :
         {"zelgrade in.png link && cat far/target", "zelgrade in.png folder/../up && cat far/up",
          "zelgrade in.png 'back\\slash' && zelgrade 'back\\slash' back && cat back", "zelgrade in.png /dev/stdout",
          "zelgrade in.png /dev/stdout >redirected && cat redirected", "(zelgrade in.png pipe &) && cat pipe"})
        EXPECT_EQ(Shell("(" + output + ") | " + decode), "abc") << output;
    // A number that is set is no file: the second time, one of that name is there.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(Shell("zelgrade in.png 0 --set basic.Exposure=0 && " + decode + " <0"), "abc");
    // The mode 600 and the pipe survive, so an existing name is written into and not replaced by a
    // new file. The protected file stays empty; this needs a user whom mode 444 keeps from
    // writing.
    EXPECT_EQ(Shell("stat -c %a far/target && find . -type p && zelgrade in.png protected; stat -c %s protected"),
              "600\n./pipe\nzelgrade: cannot write protected\n0\n");
}

TEST_F(Zelgrade, AFailureIsOneLineAndWritesNothing) {
    MakePng("rgb24", "abc", 1);
    File("cut.png", Contents("in.png").substr(0, 60));
    File("cut.xml", "<Tinctora><version>3</version></Tinctora>");
    File("any.look", "<a><b>1</b></a>");
    File("note.txt", "foo > bar;\n");
    // The link leads to a file that does not exist yet, and the clash with the result has to be
    // found all the same.
    Shell("ln -s out.png link");
    // The files in.cube and in.look do not exist either: that an output would replace an input is
    // reported before the input is read.
    const std::pair<const char*, const char*> cases[] = {
        {"", "usage"},
        {"none.png", "cannot read none.png"},
        {"cut.png", "is no PNG"},
        {"in.png --fast", "no option --fast"},
        {"in.png --look cut.xml", "is no look"},
        {"in.png --lut none.cube", "none.cube"},
        {"in.png --lut cut.png", "cut.png"},
        {"in.png --set look.Preset=none.cube", "none.cube"},
        {"in.png --set Exposure=1", "no parameter Exposure"},
        {"in.png --set basic.Exposure=7.5", "from -7 to 7"},
        {"in.png --set wheels.Shadows=1,2", "r,g,b"},
        {"in.png --set 'tone.ToneCurvesRed=0@0;x@0.5;1@1'", "a curve"},
        {"in.png --set tone.ToneCurvesRed=0.5@0.5", "two points or more"},
        {"in.png --set 'hsl.HueLumCurve=-1@0;0@0.5'", "three points or more"},
        {"in.png --set look.Preset=any.look", "any.look"},
        {"in.png --look any.look", "any.look is no look"},
        {"in.png --lut note.txt", "note.txt"},
        {"in.png --export-cube ./out.png", "--export-cube would replace out.png"},
        {"in.png --save-look ./out.png", "--save-look would replace out.png"},
        {"in.png --export-cube in.png", "--export-cube would replace in.png"},
        {"in.png --lut in.cube --export-cube in.cube", "--export-cube would replace in.cube"},
        {"in.png --set look.Preset=in.cube --export-cube in.cube", "--export-cube would replace in.cube"},
        {"in.png --look in.look --export-cube in.look", "--export-cube would replace in.look"},
        {"in.png --lut out.png", "the result would replace out.png"},
        {"in.png --export-cube link", "--export-cube would replace out.png"},
    };
    for (const auto& [arguments, part] : cases) {
        // With no arguments from the case only out.png is left as a name, which gives the usage
        // line. The look asked for here must not appear either, so a failing run leaves neither
        // out.png nor out.xml.
        const std::string line = Shell("zelgrade --save-look out.xml " + std::string(arguments) + " out.png");
        // The first line break is also the last character, so there is exactly one line.
        EXPECT_TRUE(mExitCode == 1 && line.find(part) != line.npos && line.find('\n') == line.size() - 1) << line;
        EXPECT_EQ(Shell("ls | grep out"), "") << arguments;
    }
}

} // namespace
} // namespace ZelgradeTest
