/*
 * Lets clients build paints, text paths, graphics and ports from handles, and draw the graphics
 * into an image. Objects refer to those they were made from: a drawing goes from the graphix port
 * through its raster port to the image. StartDrawingArea has to come before DrawGraphic, and
 * EndDrawing closes what it opened. A group has to be finalized before it is drawn or put into
 * another group. ServeRasterManager ties the functions to their interface methods.
 */
#include "Kestrel/raster_manager/RasterManager.h"

#include "Kestrel/component_layer/Registry.h"
#include "Kestrel/interfaces/QRMGraphicGroupInterface.h"
#include "Kestrel/interfaces/QRMGraphixPort.h"
#include "Kestrel/interfaces/QRMImageInterface.h"
#include "Kestrel/interfaces/QRMNewColorSpaceInterface.h"
#include "Kestrel/interfaces/QRMNewGraphicGroupInterface.h"
#include "Kestrel/interfaces/QRMNewGraphicInterface.h"
#include "Kestrel/interfaces/QRMNewGraphixRasterPortInterface.h"
#include "Kestrel/interfaces/QRMNewImageInterface.h"
#include "Kestrel/interfaces/QRMNewPaintInterface.h"
#include "Kestrel/interfaces/QRMNewPathInterface.h"
#include "Kestrel/interfaces/QRMNewRasterPortInterface.h"
#include "Kestrel/raster_manager/Artwork.h"

namespace kestrel {
namespace {

// The range test is negated as a whole so that NaN, for which both comparisons are false, fails as
// well.
float Fraction(float value) {
    if (!(value >= 0 && value <= 1)) throw Failure("not between 0 and 1");
    return value;
}

// Images

void NewBaseColorSpace(Handle* result, U32 family, U32 flags) {
    RefuseIfSet(family != ColorSpace::kFamily, flags != ColorSpace::kFlags);
    HandOutNew<ColorSpace>(result);
}

void NewImage(Handle* result, Handle colorSpace, const Box* bounds, U32 bitsPerPixel, Buffer pixels, U32 k5, U32 k6,
              Word x7, Word x8, Handle h9, Word x10) {
    // The handle is only looked up here; the image keeps no reference to its color space.
    As<ColorSpace>(colorSpace);
    RefuseIfSet(bitsPerPixel != Image::kBitsPerPixel, k5, k6, x7, x8, h9, x10);
    HandOutNew<Image>(result, Required(bounds), Required(pixels));
}

void InitBuffer(Handle image, Byte value) { As<Image>(image).Fill(value); }

// Artwork

void NewConstantServer(Handle* result, Handle colorSpace, const float* values) {
    As<ColorSpace>(colorSpace);
    // Just the first of the values is read, and it becomes the paint's strength.
    HandOutNew<Paint>(result, Fraction(Required(values)));
}

void NewTextPath(Handle* result, Handle texts, U32 k2, Word x3, Word x4, U32 flags, U32, Handle h7) {
    RefuseIfSet(k2, x3, x4, flags, h7);
    HandOutNew<TextPath>(result, As<TextList>(texts));
}

void NewFullGraphicLeaf(Handle* result, Handle path, Word x2, Handle paint, Word x4, float alpha, Flag b6, Handle h7,
                        Word x8, Flag b9, Flag b10, Flag b11, Flag b12, U32 k13, U32 k14, Handle h15, Handle h16,
                        Handle h17, Handle h18, U32 count) {
    // A leaf holds one path, so a count other than 1 is refused together with the arguments that
    // must stay unset.
    RefuseIfSet(x2, x4, b6, h7, x8, b9, b10, b11, b12, k13, k14, h15, h16, h17, h18, count != 1);
    HandOutNew<Leaf>(result, As<TextPath>(path), As<Paint>(paint), Fraction(alpha));
}

void NewGroup(Handle* result, Word x1, Word x2, U32 k3, Word x4, Word x5, Word x6, Word x7, Handle h8) {
    RefuseIfSet(x1, x2, k3, x4, x5, x6, x7, h8);
    HandOutNew<Group>(result);
}

Graphic& CompleteGraphic(Handle handle) {
    Graphic& graphic = As<Graphic>(handle);
    if (!graphic.IsComplete()) throw Failure("group not finalized");
    return graphic;
}

void AppendGraphic(Handle handle, Handle graphic) {
    Group& group = As<Group>(handle);
    // A group can't be added to itself: while it is open CompleteGraphic refuses it as a member,
    // and once finalized it is refused here as the receiver.
    if (group.finalized) throw Failure("group already finalized");
    group.members.emplace_back(CompleteGraphic(graphic));
}

// Nothing sets the flag back, so a finalized group stays closed. Finalizing it again changes
// nothing.
void FinalizeGroup(Handle group) { As<Group>(group).finalized = true; }

// Ports

Handle NewImagePort(Handle image, Error*) { return new RasterPort(As<Image>(image)); }

void NewGraphixPort(Handle* result, Handle raster) { HandOutNew<GraphixPort>(result, As<RasterPort>(raster)); }

// DrawGraphic and EndDrawing both come through here, so a second EndDrawing without a new start
// fails too.
GraphixPort& DrawingPort(Handle handle) {
    GraphixPort& port = As<GraphixPort>(handle);
    if (!port.drawing) throw Failure("drawing not started");
    return port;
}

void StartDrawingArea(Handle port, Flag* go, Word area, U32, Handle h4, Flag, Handle h6) {
    RefuseIfSet(area, h4, h6);
    // The answer's place is resolved before the port changes, so a failure here leaves the port's
    // drawing state as it was.
    Flag& answer = Required(go);
    answer = As<GraphixPort>(port).drawing = true;
}

/// Drawing is always smooth, whatever is asked for.
void PortOptions(Handle port, U32, U32, Flag) { As<GraphixPort>(port); }

// The graphic is checked before the port. Drawing adds to what the image already holds: where
// coverages of 100 and 200 overlap at full strength, the pixel ends at 255.
void DrawGraphic(Handle port, Handle graphic) { CompleteGraphic(graphic).Draw(*DrawingPort(port).raster->image); }

void EndDrawing(Handle port, U32) { DrawingPort(port).drawing = false; }

// For interfaces with a single served method. The body comes first among the template parameters
// because it has to be named, while the other two are deduced from the method.
template <auto body, class Interface, class Signature>
void ServeOnly(Method<Interface, Signature> method) {
    Serve<Interface>().template With<body>(method);
}

} // namespace

void ServeRasterManager() {
    ServeOnly<NewBaseColorSpace>(QRMNewColorSpaceInterface::NewBaseColorSpace);
    ServeOnly<NewImage>(QRMNewImageInterface::NewImage);
    ServeOnly<InitBuffer>(QRMImageInterface::InitBuffer);
    ServeOnly<NewConstantServer>(QRMNewPaintInterface::NewConstantServer);
    ServeOnly<NewTextPath>(QRMNewPathInterface::NewTextPath);
    ServeOnly<NewFullGraphicLeaf>(QRMNewGraphicInterface::NewQRMFullGraphicLeaf);
    ServeOnly<NewGroup>(QRMNewGraphicGroupInterface::NewGroup);
    ServeOnly<NewImagePort>(QRMNewRasterPortInterface::NewImagePort);
    ServeOnly<NewGraphixPort>(QRMNewGraphixRasterPortInterface::NewPort);
    Serve<QRMGraphicGroupInterface>()
        .With<AppendGraphic>(QRMGraphicGroupInterface::AppendGraphic)
        .With<FinalizeGroup>(QRMGraphicGroupInterface::FinalizeGroup);
    // This is the signature that the objects from NewGraphixPort carry.
    Serve<QRMGraphixPort>(GraphixPort::kSignature)
        .With<StartDrawingArea>(QRMGraphixPort::StartDrawingArea)
        .With<PortOptions>(QRMGraphixPort::PortOptions)
        .With<DrawGraphic>(QRMGraphixPort::DrawGraphic)
        .With<EndDrawing>(QRMGraphixPort::EndDrawing);
}

} // namespace kestrel
