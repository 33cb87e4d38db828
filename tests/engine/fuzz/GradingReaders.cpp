/*
 * Drives the readers of LUTs, gradings, keyframes, framings and metadata, and then uses what they
 * return, so that odd values meet the later code as well as the parser. Three rows share the work.
 * The L row loads a LUT from raw memory, the g row walks the top elements of an XML text and picks
 * a reader by name, and the l row hands one text to several readers in turn. The Use functions and
 * UseFraming hold the follow-up steps, and kLayers supplies the same layers to samples of the g
 * and l rows.
 */
#include "FuzzTarget.h"

#include "grading/Gx3DLUT.h"
#include "grading/GxFraming.h"
#include "grading/GxGradingAnimation.h"
#include "services/GxError.h"
#include "services/GxXMLFile.h"

using namespace Tinctora;
using namespace std::string_literals;

namespace {

using Samples = std::vector<std::string>;

void Use(const CGx3DLUT& lut) {
    // Two of the coordinates lie far outside 0 to 1, so Apply has to bring them into range before
    // they can serve as positions in the table.
    float point[4] = {0.3f, -9, 1e30f, 1};
    lut.Apply(point);
}

void ReadLUT(std::string_view bytes) {
    // An endless script is stopped, but only after seconds of the fuzzer's time. The scripts have a row of their own.
    const bool mayLoop = CGxString(bytes).nFind("while", 0, /*bCaseSensitive=*/false) >= 0;
    // The copy has exactly the input's length, so a read past the end leaves the allocation, where
    // a memory checker can see it.
    const std::vector<char> exact(bytes.begin(), bytes.end());
    CGx3DLUT lut;
    // An odd length asks for upsampling. The last argument is false for a text with \"while\" in
    // upper or lower case, which keeps loops out of this row.
    lut.bLoadFromMemory(exact.data(), exact.size(), /*upsample=*/bytes.size() % 2, CGx3DLUT::kAnyKind, !mayLoop);
    // The result of the load is not checked: a LUT must be usable after a failed load too.
    Use(lut);
}

// Calls itself until the count is 0, so the count must not be negative. Repeated(\"ab\", 2) gives
// \"abab\".
std::string Repeated(const std::string& text, int count) { return count == 0 ? "" : text + Repeated(text, count - 1); }

const fuzz::Reader kLUTs('L', ReadLUT, [] {
    std::string packed(808 + 8 * 4, '\0');
    packed.replace(0, 6, "TUL3\x28\x03").replace(660, 4, "\xFF\xFF\xFF\xFF");
    // The number of data rows follows from the sizes in each header: size 2 needs 2 * 2 * 2 = 8
    // rows, the four grid values of the mesh need 4 * 4 * 4 = 64, and width 3 needs 27.
    return Samples{
        "TITLE \"a\"\nLUT_3D_SIZE 2\nDOMAIN_MIN 0 -1 0\nLUT_3D_INPUT_RANGE 0 2\n" + Repeated("0 .5 1e-50\n", 8),
        "3DMESH\nMesh 2 12\n0 9 99 1023\n" + Repeated("1 2 3\n", 64),
        "# entries = 1\n# LUT_SIZE : 2 2 2\n" + Repeated("1 2 3\n", 8),
        "# Truelight Cube v2\n# iDims 3\n# oDims 3\n# width 3 3 3\n# lutLength 3\n# InputLUT\n" +
            Repeated("0 1 0\n", 3) + "# Cube\n" + Repeated("1 0 1\n", 27),
        "<?xml ?><look><LUT><size>2</size><domainmax>2</domainmax><data>" + Repeated("0000803F", 24) +
            "</data></LUT></look>",
        "ZTX3\4\0\0\0\1\0\0\0\1\0\0\0"s + Repeated("data", 18),
        packed,
        "<a>red = in * 2;</GANTRIXScript>",
        "GammaLog = 2\nSoftClip 20\nReferenceBlack 9\nBypassLUT 0",
        "LUT: 2 2\n1\n2\n3\n400",
        "Lookup(a, CSplineV(x, 1, 0@0, 1@1), Hermite(3, (0,9,9)@0, (1,0,150)@.5), Linear(4, 1@0, 2@.1), Step(2, 0@0))",
        "0 1 2\n3 4 5000"};
});

// Writes the grading first, while it is still as it was read, and only then changes its layers.
void Use(CGxGradingParamStorage& grading) {
    CGxString text;
    grading.WriteXML(text, 0);
    for (CGxShaderParamStorage* layer : grading.GetLayers()) layer->bIsBypassed(false);
    // The copied layers are a temporary that lives to the end of this statement, so the grading
    // must not depend on them afterwards.
    grading.InsertLayers(0, *grading.poCopyMarkedLayers(), "group", true, false);
    grading.RemoveColorGroup();
    grading.RemoveMarkedLayers();
}

void UseFraming(const CGxFraming& framing) {
    CGx2DTransformation transformation;
    framing.BuildTransformation({1920, 1080}, transformation, nullptr);
    // Each size is computed from the one before it: the resampled size goes into the pixel aspect
    // step, and that result into the output size and the rectangles.
    const CGxFraming::Size size = framing.GetPixelAspectSize(framing.GetResampledSize({1920, 1080}), nullptr);
    CGxRect content, canvas, window;
    framing.GetOutputRects(size, size, framing.GetOutputSize(size), content, canvas, window);
}

/// Each element at the top goes to the reader of its name.
void ReadElements(std::string_view text) try {
    CGxXMLFile reader;
    reader.bOpen(CGxString(text), /*isFile=*/false);
    // One animation serves the whole text, so several keyframe elements are read into the same
    // object.
    CGxGradingAnimation animation;
    std::unique_ptr<CGxError> error;
    while (reader.bReadChild()) {
        if (reader.bIsTag("keyframe")) {
            animation.bReadKeyframeXML(reader, error);
            animation.GetData().SetTime(1);
            CGxString written;
            animation.WriteAnimationXML(written, 0);
        } else if (reader.bIsTag("lut")) {
            // A null result means that the element gave no LUT, and the walk goes on with the next
            // one.
            if (const auto lut = CGx3DLUT::poReadXML(reader)) Use(*lut);
        } else if (reader.bIsTag("framing")) {
            // An element with any name other than the three tested here ends up with the grading
            // reader.
            if (const auto framing = CGxFraming::poReadXML(reader, error)) UseFraming(*framing);
        } else if (const auto grading = CGxGradingParamStorage::poReadGradingXML(reader)) {
            Use(*grading);
        }
    }
} catch (const CGxXMLParseError&) {
}

const std::string kLayers =
    "<shader><name>__GroupBegin</name><parameters><__VmColor>1</__VmColor></parameters></shader>"
    "<shader><name>Linearize</name><opacity>.5</opacity><mask>1</mask><shadermask><feather>9</feather></shadermask>"
    "<parameters><Gamma>D2</Gamma><a.r>N1</a.r></parameters></shader><shader><name>a</name><linked>1</linked></shader>";

const fuzz::Reader kElements('g', ReadElements, [] {
    const std::string row = "<size>2</size><min>0,0,0</min><is3d>0</is3d><data>" + Repeated("0000803F", 8) + "</data>";
    return Samples{"<Grading><selectedlayer>1</selectedlayer>" + kLayers + "</Grading>",
                   "<keyframe><time>2</time><tween>1</tween><easein>2</easein>" + kLayers + "</keyframe>",
                   "<lut>" + row + "<sublut>" + row + "</sublut></lut>",
                   "<framing><enable>1</enable><crop>l10% 16:9</crop><resample>fit W9</resample>"
                   "<pixelaspect>2,1</pixelaspect><outputfit>2</outputfit><outputsize>9 9</outputsize></framing>"};
});

/// The readers of whole texts.
void ReadTexts(std::string_view bytes) {
    const CGxString text(bytes);
    CGxGradingParamStorage grading;
    // Only a look that was read is used further, unlike the LUT in ReadLUT.
    if (uint32_t size = 0; grading.bReadLookXML(text, size, true)) Use(grading);
    CGxShaderParamStorage::poImportCDL(text + " "); // with the blank it names no file
    if (const auto values = CGxMetaDataStorage::poFromString(text)) values->sToString();
}

const fuzz::Reader kTexts('l', ReadTexts, [] {
    return Samples{"<look><mask><midpoint>1</midpoint></mask><shaders>" + kLayers +
                       "</shaders><LUT><size>2</size></LUT></look>",
                   "<ColorCorrection id=\"a\"><SOPNode><Slope>1 2 "
                   "3</Slope></SOPNode><SatNode><Saturation>2</Saturation></SatNode></ColorCorrection>",
                   "a$$_b=\"c$$';\";d=1"};
});

} // namespace
