// What can be drawn, and the ports that draw it. All of these are adopted by whoever asks for a new one.
#pragma once

#include "Kestrel/raster_manager/Image.h"

namespace kestrel {

/// The only one: red, green, blue and alpha.
struct ColorSpace : Container {
    static constexpr Text kSignature = "kestrel.ColorSpace";
    static constexpr U32 kFamily = 1;
    static constexpr U32 kFlags = 3;

    ColorSpace() : Container(kSignature, FirstReference::kAdopted) {}
};

struct Paint : Container {
    static constexpr Text kSignature = "kestrel.Paint";
    explicit Paint(float strength) : Container(kSignature, FirstReference::kAdopted), strength(strength) {}

    const float strength;
};

struct TextPath : Container {
    static constexpr Text kSignature = "kestrel.TextPath";
    explicit TextPath(TextList& texts) : Container(kSignature, FirstReference::kAdopted), texts(texts) {}

    const Kept<TextList> texts;
};

struct Graphic : Container {
    static constexpr Text kSignature = "kestrel.Graphic";
    explicit Graphic(Text signature) : Container(signature, FirstReference::kAdopted) {}

    /// Only a complete graphic is drawn or put into a group, so no group can come to hold itself.
    virtual bool IsComplete() const = 0;
    virtual void Draw(Image& image) const = 0;
};

struct Leaf : Graphic {
    static constexpr Text kSignature = "kestrel.Leaf";
    Leaf(TextPath& path, Paint& paint, float alpha) : Graphic(kSignature), path(path), paint(paint), alpha(alpha) {}

    bool IsComplete() const override { return true; }
    void Draw(Image& image) const override { image.Add(*path->texts->text, paint->strength * alpha); }

    const Kept<TextPath> path;
    const Kept<Paint> paint;
    const float alpha;
};

struct Group : Graphic {
    static constexpr Text kSignature = "kestrel.Group";
    Group() : Graphic(kSignature) {}

    bool IsComplete() const override { return finalized; }
    void Draw(Image& image) const override {
        for (const Kept<Graphic>& member : members) member->Draw(image);
    }

    std::vector<Kept<Graphic>> members;
    bool finalized = false;
};

struct RasterPort : Container {
    static constexpr Text kSignature = "kestrel.RasterPort";
    explicit RasterPort(Image& image) : Container(kSignature, FirstReference::kAdopted), image(image) {}

    const Kept<Image> image;
};

struct GraphixPort : Container {
    static constexpr Text kSignature = "kestrel.GraphixPort";
    explicit GraphixPort(RasterPort& raster) : Container(kSignature, FirstReference::kAdopted), raster(raster) {}

    const Kept<RasterPort> raster;
    bool drawing = false;
};

} // namespace kestrel
