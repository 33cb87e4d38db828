/*
 * Sends a decoded frame to Rec. 709 by replacing the gamut and the curve in its Development. It
 * has to come after the ARRIRAW decoder, whose step fills in all the other fields.
 */
#include "ArriImageSdk/CpuTransform.h"
#include "ArriImageSdk/Development.h"

namespace ArriImageSdk::Transform::ColorSpaceConverter {
namespace {

using namespace Metadata::Structural;

class Factory final : public CpuTransformFactory {
public:
    Factory()
        : CpuTransformFactory("8b52e0c7-41f9-4a36-b1d8-07c6a3f5e202", Elements::rgbPictureTrackDescriptor(),
                              Elements::colorSpace()) {}

    Result setParameters(Metadata::MetaElementPtr colors) override {
        // Primaries left out are accepted, so resetParameters(), which passes an empty element
        // through here, succeeds. Null goes on to the base class, which refuses it.
        const auto primaries = colors ? colors->get<std::string>(Properties::colorPrimaries()) : std::nullopt;
        if (primaries && primaries != ColorPrimaries::rec709())
            return {Result::kUnsupported, "There is no conversion to " + *primaries};
        return CpuTransformFactory::setParameters(std::move(colors));
    }

private:
    void describeOutput(Metadata::MetaElement& picture) const override {
        // A size that the metadata lacks is left unset in the output as well.
        for (const std::string_view side : {Properties::displayWidth(), Properties::displayHeight()})
            if (const auto* length = mMetadata->property(side)) picture.setProperty(side, *length);
        Metadata::MetaElement& colors = picture.makeSubElement(Elements::colorSpace());
        colors.set(Properties::colorPrimaries(), ColorPrimaries::rec709());
        colors.set(Properties::transferCurve(), TransferCurve::bt1886());
    }

    // The log picture is never made, so nothing is lost on the way through it.
    Step makeStep() const override {
        return [](const Sample& sample, Development& development) -> Result {
            // For such a sample push() hands over an empty Development, without sizes or kernels,
            // and two new fields would not make it usable.
            if (!sample.development) return {Result::kInvalidArgument, "The ARRIRAW frame is not decoded"};
            development.gamut = Gamut::rec709;
            development.curve = rec709Curve();
            return {};
        };
    }
};

} // namespace

FactoryPtr makeFactory() { return std::make_shared<Factory>(); }

} // namespace ArriImageSdk::Transform::ColorSpaceConverter
