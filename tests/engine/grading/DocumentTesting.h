/*
 * Builds grading documents for tests from short lists of parameters and texts, and reads them
 * back. `Document` creates one and passes its settings to `Set`, which picks the setter by the
 * parameter's kind. `AddKey` and `AddCorrection` then change the animation directly and notify the
 * document, which other direct edits through `KeyOf` have to do themselves. `Store` stands in for
 * the host's storage of embedded LUTs, and `Files` gives each test a folder for the files that
 * settings name.
 */
#pragma once

#include "GradingTesting.h"
#include "LUTTesting.h"
#include "grading/Grading.h"
#include "masks/GxAnimation.h"
#include "support/TemporaryFolder.h"

namespace document_testing {

using namespace grading_testing;
using namespace Tinctora::GxParameter;
using lut_testing::Color;

/// A parameter and its value as text: a number, "x,y,z", a curve's keys or a path.
using Setting = std::pair<uint32_t, std::string>;
using Settings = std::vector<Setting>;

// Applies the settings in the order given, which matters where one edit builds on another. A text
// that is refused fails the test.
inline void Set(CGrading& document, const Settings& settings) {
    for (const auto& [index, value] : settings) {
        const CGxString text(value);
        const EKind kind = CGrading::nGetParameterKind(index);
        CGxAnimation curve;
        if (kind == kSwitch) {
            document.SetBoolParameter(index, text.bIsTrue());
        } else if (kind == kNumber) {
            document.SetParameter(index, text.fGetDouble());
        } else if (kind == kText) {
            EXPECT_TRUE(document.bSetStringParameter(index, text, true)) << value;
        } else if (double v[3]; text.bGetDoubleTriple(v)) {
            document.SetVectorParameter(index, v[0], v[1], v[2]);
        } else {
            // Parses into the parameter's present curve, so what the text leaves open comes from
            // there.
            document.nGetCurveParameter(index, curve);
            curve.bParse(text);
            document.SetCurveParameter(index, curve);
        }
    }
}

inline std::unique_ptr<CGrading> Document(const Settings& settings, uint32_t version = 3, bool hdr = false) {
    auto document = CGrading::poCreate(version);
    document->SetHDR(hdr);
    Set(*document, settings);
    return document;
}

// Gives write access even through a const document. The key must exist, since the pointer is not
// checked.
inline Grading& KeyOf(const CGrading& document, uint32_t index = 0) {
    return *document.GetAnimation().GetData().poGetKey(index);
}

/// A tweening copy of the key before.
inline void AddKey(CGrading& document, double time) {
    // The time comes first, because the key is made at the current one.
    document.GetAnimation().GetData().SetTime(time);
    document.GetAnimation().ToggleKey();
    document.NotifyChanged();
}

/// Behind all others, a layer that multiplies by `slope`.
inline void AddCorrection(CGrading& document, uint32_t key, double slope) {
    auto layer = std::make_unique<Layer>("ASC-Combined");
    for (const char* name : {"slope.x", "slope.y", "slope.z"}) layer->SetDouble(name, slope, "1");
    KeyOf(document, key).nAppendLayer(std::move(layer));
    document.NotifyChanged();
}

inline std::unique_ptr<CGrading> Read(std::string_view text, IGxEmbeddedLUTStore* store = nullptr) {
    // An exact copy without a terminating zero, so the reader has to go by the size.
    const std::vector<char> exact(text.begin(), text.end());
    return CGrading::poReadDocument(exact.data(), uint32_t(exact.size()), store);
}

struct Store : IGxEmbeddedLUTStore {
    void GetBlock(const void*& data, uint32_t& size) override { data = block.data(), size = uint32_t(block.size()); }
    // The store takes the block over and releases it with std::free, so it must come from malloc.
    // `handed` counts the calls, empty blocks included.
    void SetBlock(void* data, uint32_t size) override {
        block.assign(static_cast<char*>(data), static_cast<char*>(data) + size);
        std::free(data);
        ++handed;
    }
    std::vector<char> block;
    int handed = 0;
};

inline constexpr char kCDL[] = "<ColorCorrection><SOPNode><Slope>1.2 0.9 0.8</Slope><Offset>0.02 0 0.1</Offset><Power>"
                               "1.1 1 0.7</Power></SOPNode><SatNode><Saturation>0.8</Saturation></SatNode>"
                               "</ColorCorrection>";

/// Of two layers, which halve the signal and then add 0.25.
inline constexpr char kLook[] =
    "<look><shaders><shader><name>ASC-Combined</name><parameters><slope.x>0.5</slope.x><slope.y>0.5</slope.y><slope.z>"
    "0.5</slope.z></parameters></shader><shader><name>ASC-Combined</name><parameters><offset.x>0.25</offset.x>"
    "<offset.y>0.25</offset.y><offset.z>0.25</offset.z></parameters></shader></shaders></look>";

class Files : public testing::Test {
protected:
    // Writes the bytes and returns the path in the form that the text parameters take.
    std::string File(const std::string& name, const std::string& bytes) {
        return lut_testing::Write(mFolder / name, bytes).pcGetText();
    }
    std::string Cube(const std::string& name, const lut_testing::Formula& formula = lut_testing::Bent, int size = 5) {
        return File(name, lut_testing::CubeFile(formula, size));
    }
    // Empties the folder but keeps it, so later files can still be written.
    void RemoveFiles() {
        for (const auto& entry : std::filesystem::directory_iterator(mFolder.Path())) std::filesystem::remove(entry);
    }

    test_support::TemporaryFolder mFolder;
};

} // namespace document_testing
