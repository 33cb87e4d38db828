/*
 * Translates the plain structs of the MXF library into metadata elements of the ARRI Image SDK,
 * one for a clip's picture track and one for a single frame. Universal labels are turned into SDK
 * names through constant tables, and a label without a row leaves its property unset. Everything
 * is written through MetaPath handles, and the finished element is handed back as the root of such
 * a path. The picture track is filled in a fixed order, because the texture step reads back the
 * image processing model that the raw step has written.
 */
#include "CameraRaw/ArriRawClipMetadata.h"

#include "ArriMxf/ArriMxf.h"
#include "CameraRaw/ArriRawHdeCodings.h"
#include "CameraRaw/MetaPath.h"

#include <cmath>

namespace ArriRaw::DataIO {

using namespace ArriImageSdk;
using namespace Metadata::Structural;
using Label = MSDK::Pro::Types::UniversalLabel;
using Picture = arrimxf_picture_descriptor_t;
namespace Names = Metadata::Structural::Properties;
namespace Uncompressed = Metadata::Structural::PictureEssenceCoding;
namespace Hde = ArriRaw::PictureEssenceCoding;

namespace {

// One row of a lookup table. The name is a view, and since the tables are constexpr its characters
// must have static storage.
struct NamedLabel {
    constexpr NamedLabel(std::string_view label, std::string_view name) : label(label), name(name) {}
    Label label;
    std::string_view name;
};

constexpr NamedLabel kLayouts[] = {
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.01.01.01.00.00", ColorFilterArrayLayout::grbg()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.01.01.02.00.00", ColorFilterArrayLayout::gbrg()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.01.01.03.00.00", ColorFilterArrayLayout::bggr()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.01.01.04.00.00", ColorFilterArrayLayout::rggb()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.01.01.05.00.00", ColorFilterArrayLayout::none()},
};

// The Hde rows share their label prefix with the uncompressed ones and differ in the last two
// bytes, so a comparison has to cover the whole label.
constexpr NamedLabel kCodings[] = {
    {"06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.01.01", Uncompressed::arriraw_uncompressed_12bit()},
    {"06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.01.02", Uncompressed::arriraw_uncompressed_12bit_reverse()},
    {"06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.01.03", Uncompressed::arriraw_uncompressed_13bit()},
    {"06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.02.01", Hde::arriraw_hde_12bit()},
    {"06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.02.03", Hde::arriraw_hde_12bit_reverse()},
    {"06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.02.02", Hde::arriraw_hde_13bit()},
};

constexpr NamedLabel kColorimetricDataSets[] = {
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.02.01.00.00", ColorimetricDataSet::a3_rev_b()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.02.02.00.00", ColorimetricDataSet::a3_rev_b_fsnd()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.02.03.00.00", ColorimetricDataSet::a3_rev_c()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.02.04.00.00", ColorimetricDataSet::a3_rev_c_fsnd()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.02.05.00.00", ColorimetricDataSet::a2_x()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.02.06.00.00", ColorimetricDataSet::a2_x_fsnd()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.02.07.00.00", ColorimetricDataSet::a3_x()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.02.08.00.00", ColorimetricDataSet::a4_rev_a()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.02.09.00.00", ColorimetricDataSet::a4_rev_a_fsnd()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.02.0a.00.00", ColorimetricDataSet::camera_specific()},
};

constexpr NamedLabel kProcessingModels[] = {
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.01.01.00.00", ImageProcessingModel::gen1()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.01.02.00.00", ImageProcessingModel::gen2()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.01.03.00.00", ImageProcessingModel::gen3()},
};

constexpr struct {
    NamedLabel primaries;
    std::string_view whitePoint;
} kPrimaries[] = {
    {{"06.0e.2b.34.04.01.01.0d.0e.17.01.02.03.01.00.00", ColorPrimaries::awg3()}, WhitePoint::d65()},
    {{"06.0e.2b.34.04.01.01.0d.0e.17.01.02.03.02.00.00", ColorPrimaries::awg4()}, WhitePoint::d65()},
    {{"06.0e.2b.34.04.01.01.06.04.01.01.01.03.03.00.00", ColorPrimaries::rec709()}, WhitePoint::d65()},
    {{"06.0e.2b.34.04.01.01.0d.04.01.01.01.03.04.00.00", ColorPrimaries::rec2020()}, WhitePoint::d65()},
    {{"06.0e.2b.34.04.01.01.0d.04.01.01.01.03.06.00.00", ColorPrimaries::p3()}, WhitePoint::d65()},
    {{"06.0e.2b.34.04.01.01.0d.04.01.01.01.03.09.00.00", ColorPrimaries::p3()}, WhitePoint::d60()},
    {{"06.0e.2b.34.04.01.01.0d.04.01.01.01.03.0a.00.00", ColorPrimaries::p3()}, WhitePoint::dci()},
};

// Two different labels lead to bt1886, so the mapping cannot be reversed from name to label.
constexpr NamedLabel kTransferCurves[] = {
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.04.01.00.00", TransferCurve::logc3()},
    {"06.0e.2b.34.04.01.01.0d.0e.17.01.02.04.02.00.00", TransferCurve::logc4()},
    {"06.0e.2b.34.04.01.01.01.04.01.01.01.01.02.00.00", TransferCurve::bt1886()},
    {"06.0e.2b.34.04.01.01.0e.04.01.01.01.01.09.00.00", TransferCurve::bt1886()},
    {"06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0b.00.00", TransferCurve::hlg()},
    {"06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0a.00.00", TransferCurve::pq()},
    {"06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0c.00.00", TransferCurve::dci()},
};

// Pairs each property name with a pointer to the struct member that feeds it, so one loop copies
// the whole geometry. A further uint32_t field needs just a row here.
constexpr std::pair<std::string_view, uint32_t Picture::*> kGeometry[] = {
    {Names::storedWidth(), &Picture::storedWidth},       {Names::storedHeight(), &Picture::storedHeight},
    {Names::sampledXOffset(), &Picture::sampledXOffset}, {Names::sampledYOffset(), &Picture::sampledYOffset},
    {Names::sampledWidth(), &Picture::sampledWidth},     {Names::sampledHeight(), &Picture::sampledHeight},
    {Names::displayXOffset(), &Picture::displayXOffset}, {Names::displayYOffset(), &Picture::displayYOffset},
    {Names::displayWidth(), &Picture::displayWidth},     {Names::displayHeight(), &Picture::displayHeight},
};

// Linear search in which the first matching row wins. An unknown label is no error: the property
// stays unset, and readers of the element have to cope with its absence.
void SetName(const MetaPath& element, std::string_view property, std::span<const NamedLabel> table,
             const Label& label) {
    for (const NamedLabel& row : table)
        if (row.label == label) return SetProperty(element, property, row.name);
}

void SetRawPart(const MetaPath& track, const Picture::Raw& raw) {
    SetName(track, Names::colorimetricDataSet(), kColorimetricDataSets, raw.colorimetricDataSet);
    SetName(track, Names::colorFilterArrayLayout(), kLayouts, raw.colorFilterArrayLayout);
    // Flip and flop are optional in the source. When absent they stay unset instead of being
    // written as zero, and ApplyDeflip later reads a missing value as "not mirrored".
    if (raw.flip) SetProperty(track, Names::flip(), *raw.flip);
    if (raw.flop) SetProperty(track, Names::flop(), *raw.flop);
    if (raw.unitCalibrationData) SetProperty(track, Names::unitCalibrationData(), *raw.unitCalibrationData);
    SetName(track, Names::imageProcessingModel(), kProcessingModels, raw.imageProcessingModel);
}

void SetTexture(const MetaPath& track, const Picture::Texture& texture) {
    // Reads the model from the element, not from the picture, so SetRawPart must have run before.
    // A gen3 model selects the textureGen2 element; other models, and a missing one, select
    // textureGen1.
    const bool isGen2 = track.mRoot->get<std::string>(Names::imageProcessingModel()) == ImageProcessingModel::gen3();
    const MetaPath element = EnterSubElement(track, isGen2 ? Elements::textureGen2() : Elements::textureGen1());
    SetProperty(element, Names::temporalProcessingApplied(), texture.temporalProcessingApplied);
    // The second texture generation carries its settings as one block of data, so the separate
    // noise and sharpness properties below belong to textureGen1 alone.
    if (isGen2) return SetProperty(element, Names::textureData(), texture.textureData);

    // Mode 1 is the one value mapped to anr1; any other number is written as off.
    SetProperty(element, Names::noiseReductionMode(),
                texture.noiseReductionMode == 1 ? NoiseReductionMode::anr1() : NoiseReductionMode::off());
    // The strength may be absent or NaN. Both leave the property unset, so that no NaN gets into
    // the metadata.
    if (texture.noiseReductionStrength && !std::isnan(*texture.noiseReductionStrength))
        SetProperty(element, Names::noiseReductionStrength(), *texture.noiseReductionStrength);
    SetProperty(element, Names::imageSharpness(), texture.imageSharpness);
    SetProperty(element, Names::imageDetail(), texture.imageDetail);
}

void SetColorSpace(const MetaPath& track, const Picture& picture) {
    const MetaPath element = FindColorSpaceConstraint(track);
    // The loop has no early exit, but the labels in the table are distinct, so at most one row
    // applies. With unknown primaries neither the primaries nor the white point is set.
    for (const auto& [primaries, whitePoint] : kPrimaries) {
        if (primaries.label != picture.colorPrimaries) continue;
        SetProperty(element, Names::colorPrimaries(), primaries.name);
        SetProperty(element, Names::whitePoint(), whitePoint);
    }
    SetName(element, Names::transferCurve(), kTransferCurves, picture.transferCharacteristic);
}

std::string GetRequiredVersion(const Picture& picture) {
    constexpr size_t kLongest = 256;
    // A file that states no minimum version is treated as asking for 2.10.0. The text is cut to
    // 256 UTF-16 units before conversion; substr accepts a shorter string as it is.
    const std::u16string version = picture.minimumRequiredImageProcessingVersion.value_or(u"2.10.0");
    return MSDK::Pro::Utils::wstringToString(version.substr(0, kLongest));
}

} // namespace

Metadata::MetaElementPtr makeArriRawPictureTrackDescriptor(const Picture& picture) {
    // Both parts are optional and are dereferenced below. Without either one the result is a null
    // element, which callers must check for.
    if (!picture.raw || !picture.texture) return {};
    const MetaPath track = FindElementConstraint(Metadata::makeMetaElement(Elements::arriRawPictureTrackDescriptor()));
    for (const auto& [name, field] : kGeometry) SetProperty(track, name, picture.*field);
    SetName(track, Names::pictureEssenceCoding(), kCodings, picture.pictureEssenceCoding);
    // Must stay ahead of SetTexture, which picks the texture element by the processing model
    // stored here.
    SetRawPart(track, *picture.raw);
    SetTexture(track, *picture.texture);
    SetProperty(track, Names::minimumRequiredImageProcessingVersion(), GetRequiredVersion(picture));
    SetColorSpace(track, picture);
    SetProperty(track, Names::aspectRatio(),
                Types::Rational(picture.aspectRatio.numerator(), picture.aspectRatio.denominator()));
    return track.mRoot;
}

// Returns the capture settings of one frame and passes its duration back through the reference
// parameter.
Metadata::MetaElementPtr makeArriRawFrameCaptureSet(const arrimxf_dyn_metadata_t& frame, Types::Rational& duration) {
    const MetaPath capture = FindElementConstraint(Metadata::makeMetaElement(Elements::arriRawFrameCaptureSet()));
    // A duration is the reciprocal of the rate, hence the swapped order: 24000/1001 frames per
    // second gives 1001/24000 of a second.
    duration = Types::Rational(frame.frameRateDenominator, frame.frameRateNumerator);
    SetProperty(capture, Names::exposureIndex(), frame.exposureIndex);
    // The braces allow widening to uint32_t but make the compiler reject a source type that could
    // lose values.
    SetProperty(capture, Names::colorTemperature(), uint32_t{frame.colorTemperature});
    SetProperty(capture, Names::tint(), frame.tint);
    SetProperty(capture, Names::ndFilterIndex(), frame.ndFilterIndex);
    return capture.mRoot;
}

} // namespace ArriRaw::DataIO
