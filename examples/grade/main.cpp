// Grades one picture through the engine's public headers.

#include "Failure.h"
#include "Gpu.h"
#include "HSX/File.h"
#include "HSX/WholeFile.h"
#include "Parameters.h"
#include "Png.h"
#include "cpu_compositing/GxCPUCompositingEngine.h"
#include "frame_buffers/GxFastFrameBuffer.h"
#include "grading/GxCameraLook.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

using namespace Tinctora;

namespace {

// Printed for --help, and thrown as the error when there are not exactly two pictures.
constexpr char kUsage[] =
    "usage: zelgrade IN.png OUT.png [--look FILE] [--lut FILE] [--set NAME=VALUE]... [--auto-tone] "
    "[--save-look FILE] [--export-cube FILE] [--gpu], or zelgrade --parameters";
// The render and the exported cube must use the same time to show the same grading.
constexpr double kTime = 0;
constexpr uint32_t kCubePoints = 65;

// After parsing, pictures holds the input and then the output. An empty file name means that the
// option was not given, which works because ParseOptions refuses empty values.
struct Options {
    std::vector<std::string> pictures, settings;
    std::string look, lut, saveLook, exportCube;
    bool autoTone = false, gpu = false;
};

/// The file that would be written, behind all links.
std::filesystem::path FindTarget(std::filesystem::path path) {
    constexpr int kMostLinks = 40;
    std::error_code ignored;
    // Links are followed by hand because weakly_canonical does not resolve one whose target does
    // not exist yet, though writing to it would create that target. A relative target counts from
    // the link's own folder. The bound ends a circle of links.
    for (int i = 0; i < kMostLinks && std::filesystem::is_symlink(path, ignored); ++i)
        path = path.parent_path() / std::filesystem::read_symlink(path, ignored);
    return std::filesystem::weakly_canonical(std::filesystem::absolute(path), ignored);
}

/// Only a picture may take the place of the picture that it was made from, and a saved look that of the given one.
void RequireOneUseOfEachFile(const Options& options) {
    // Starts with the files that are read. Each output joins the list after its check, so two
    // outputs cannot share a file either.
    std::vector<std::string> taken{options.pictures.front(), options.look, options.lut};
    for (const std::string& setting : options.settings) taken.push_back(FindFileOf(setting));
    const struct {
        const char* name;
        std::string file, mayReplace;
    } outputs[] = {{"the result", options.pictures.back(), options.pictures.front()},
                   {"--save-look", options.saveLook, options.look},
                   {"--export-cube", options.exportCube, {}}};
    for (const auto& [name, file, mayReplace] : outputs) {
        std::error_code ignored;
        // Devices such as /dev/null may be named more than once, as nothing in them is replaced.
        if (file.empty() || std::filesystem::is_character_file(file, ignored)) continue;
        // With --look a.look, --save-look a.look is allowed, but --export-cube a.look is refused.
        // Targets are compared, not names, so another spelling or a link to the same file is
        // noticed.
        for (const std::string& other : taken)
            Require(other.empty() || other == mayReplace || FindTarget(file) != FindTarget(other),
                    std::string(name) + " would replace " + other);
        taken.push_back(file);
    }
}

Options ParseOptions(const std::vector<std::string>& words) {
    Options options;
    // Pointers into options let one branch below serve each option that takes a file. If such an
    // option is repeated, the last value wins, whereas --set collects its values.
    const std::pair<const char*, std::string*> files[] = {{"--look", &options.look},
                                                          {"--lut", &options.lut},
                                                          {"--save-look", &options.saveLook},
                                                          {"--export-cube", &options.exportCube}};
    for (size_t i = 0; i < words.size(); ++i) {
        const std::string& word = words[i];
        // Moves i on to the value, so the loop does not read it again as an option. The value may
        // itself start with two dashes.
        const auto value = [&] {
            Require(i + 1 < words.size() && !words[i + 1].empty(), word + " needs a value");
            return words[++i];
        };
        const auto file =
            std::find_if(std::begin(files), std::end(files), [&](auto& row) { return word == row.first; });
        if (file != std::end(files)) {
            *file->second = value();
        } else if (word == "--set") {
            options.settings.push_back(value());
        } else if (word == "--auto-tone") {
            options.autoTone = true;
        } else if (word == "--gpu") {
            options.gpu = true;
        } else {
            // Only two dashes mark an option; a name with a single dash is taken as a picture.
            Require(!word.starts_with("--"), "there is no option " + word);
            options.pictures.push_back(word);
        }
    }
    Require(options.pictures.size() == 2, kUsage);
    // Done before anything is read or written, so a clash costs no file.
    RequireOneUseOfEachFile(options);
    return options;
}

/// This and `WriteFile` take the very name that the user gave: the engine's form of a path cannot hold each of them.
std::string ReadFile(const std::string& path) {
    std::vector<uint8_t> bytes;
    // The limit also lets the sizes fit the uint32_t in ReadLook and the int in DecodePng.
    Require(HSX::ReadWholeFile(HSX::FromSystemPath(path), INT32_MAX, bytes) >= 0, "cannot read " + path);
    return {bytes.begin(), bytes.end()};
}

void WriteFile(const std::string& path, std::string_view bytes) {
    Require(HSX::WriteWholeFile(HSX::FromSystemPath(path), bytes.data(), bytes.size()) >= 0, "cannot write " + path);
}

// Tries the bytes as a document first and as look text second; only when both fail is the file
// refused. The path goes along with the text in the engine's form.
std::unique_ptr<CGrading> ReadLook(const std::string& path) {
    const std::string bytes = ReadFile(path);
    const auto size = uint32_t(bytes.size());
    // The engine makes an empty document of a reference that leads nowhere.
    Require(!bIsLookReference(bytes.data(), size) || poLoadLookReferenceLUT(bytes.data()),
            "cannot read the look that " + path + " refers to");
    std::unique_ptr<CGrading> document = CGrading::poReadDocument(bytes.data(), size);
    if (!document) document = CGrading::poCreateFromLookText(CGxString(bytes), ToEnginePath(path));
    Require(document != nullptr, path + " is no look");
    return document;
}

void AutoTone(CGrading& document, const CGxComplexFrameBuffer& frame) {
    // The analysis gets an 8-bit copy, so the float frame keeps its full precision for the render.
    const auto bytes = frame.poCreateConvertedCopy({GxFormat::kRGBA, GxFormat::k8Bit, GxFormat::kOrderRGB});
    CGxFastFrameBuffer copy;
    Require(bytes && copy.bCopyFromFrameBuffer(*bytes), "the picture is too large for --auto-tone");
    document.AutoTone(copy);
}

void RenderOnCpu(const CGrading& document, CGxComplexFrameBuffer& frame) {
    CGxCPUCompositingEngine engine;
    const bool rendered = document.bRenderCPU(engine, frame, kTime);
    // Asked before the general failure, so that a missing template gets its own message even if
    // the render reports success.
    Require(engine.eGetLastError() != engine.kUnknownTemplate, "the look has a layer for which there is no template");
    Require(rendered, "the render failed with error " + std::to_string(engine.eGetLastError()));
}

void RequireAllLUTs(const CGrading& document) {
    const std::string lut = ToSystemPath(document.sGetStringParameter(GxParameter::kLUT));
    // Grade calls this after the render and before the first write, so an unreadable LUT leaves no
    // output behind.
    for (const auto& key : document.GetAnimation().GetData().GetKeys())
        Require(!key->nBadTexture,
                "cannot read a LUT of this grading" + (lut.empty() ? "" : "; its input LUT is " + lut));
}

void Grade(const Options& options) {
    // The frame inside is rendered in place: it holds the source up to the render and the result
    // after it.
    const Picture picture = DecodePng(ReadFile(options.pictures[0]));
    Require(picture.frame != nullptr, options.pictures[0] + " is no PNG picture");

    // The order decides what wins: --lut replaces the LUT of the look, auto tone works on that
    // document, and the --set values come last, in the order given, so they override the rest.
    const auto document = options.look.empty() ? CGrading::poCreate(CGrading::kCurrentVersion) : ReadLook(options.look);
    if (!options.lut.empty()) SetFile(*document, GxParameter::kLUT, options.lut);
    if (options.autoTone) AutoTone(*document, *picture.frame);
    for (const std::string& setting : options.settings) SetParameter(*document, setting);
    std::string device;
    if (options.gpu)
        device = RenderOnGpu(*document, *picture.frame, kTime);
    else
        RenderOnCpu(*document, *picture.frame);
    RequireAllLUTs(*document);

    // The cube is made before the first file is written, so a grading that cannot be baked leaves
    // the outputs untouched.
    const CGxString cube = options.exportCube.empty() ? CGxString() : document->sExportCube(kCubePoints, kTime);
    Require(options.exportCube.empty() || !cube.bIsEmpty(), "this grading cannot be baked into a cube");
    // A failed write throws, so later files are not written, while earlier ones stay.
    WriteFile(options.pictures[1], EncodePng(picture));
    if (!options.saveLook.empty()) WriteFile(options.saveLook, document->GetSaveText());
    if (!options.exportCube.empty()) WriteFile(options.exportCube, cube);
    // Goes to the error stream, so it does not mix with a picture written to the standard output.
    if (options.gpu) std::fprintf(stderr, "rendered on %s\n", device.c_str());
}

} // namespace

// The try spans the whole body, so each failure thrown below ends as one line on the error stream
// and exit code 1.
int main(int argc, char** argv) try {
    const std::vector<std::string> words(argv + 1, argv + argc);
    // Wins wherever it stands, even among wrong options, since nothing has been parsed yet.
    if (std::ranges::find(words, "--help") != words.end())
        std::printf("%s\n", kUsage);
    else if (words.size() == 1 && words[0] == "--parameters")
        PrintParameters();
    else
        Grade(ParseOptions(words));
    // printf only fills a buffer, so an error such as a full disk may not show before the flush.
    Require(std::fflush(stdout) == 0 && !std::ferror(stdout), "cannot write to the standard output");
    return 0;
} catch (const std::exception& failure) {
    std::fprintf(stderr, "zelgrade: %s\n", failure.what());
    return 1;
}
