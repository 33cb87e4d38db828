/*
 * Checks masks built of contours: writing and reading as XML, undo, the walk over keys and their
 * retiming, point and feather editing, and the transformation widget. A contour holds point sets,
 * each with a start time, and SetTime chooses which shape the following calls see and edit. Tests
 * therefore set the time, edit, then compare positions or controls with worked numbers, with a
 * copy taken before the edit or with a mask read from the written text. KeysOf shows the keys in
 * compact form for the tests of timing. The widget is driven by drags and by actions alike.
 */
#include "Masks.h"
#include "masks/GxTypedNotify.h"
#include "masks/GxWidgetShapes.h"
#include "services/GxStorageXMLFile.h"
#include "support/Python.h"

#include <numbers>
#include <random>

namespace MaskEditingTest {
using namespace test_masks;

namespace {

using Widget = CGxTransformationWidget;

const Places kSquare = {{0, 0}, {100, 0}, {100, 100}, {0, 100}};

struct SCountingEditor : IGxKeyframeEditor {
    void OnChanged() override { ++calls; }
    int calls = 0;
};

/// Every key as an editor walks them: "time/kind".
std::string KeysOf(const Mask& mask) {
    std::string keys;
    uint32_t kind = 0;
    // The walk ends when the next time is no longer greater than the last one, so fGetNextKeyTime
    // must return a time that is not later when no key follows. The argument saves the present
    // time before the call. Times are cut to whole numbers in the text.
    for (double time = mask.fGetFirstKeyTime(kind), before = -DBL_MAX; time > before;
         time = mask.fGetNextKeyTime(before = time, kind))
        keys += (keys.empty() ? "" : " ") + std::to_string(int(time)) + "/" + std::to_string(kind);
    return keys;
}

/// The square, whose x is the time at each of these keys.
void MakeMovingSquare(Contour& contour, std::initializer_list<double> times) {
    AddCorners(contour, kSquare);
    for (const double time : times) {
        contour.SetTime(time);
        // The offset is what is missing to x = time, since the contour at a new time already
        // stands where the keys before it leave it. For keys at 5 and 9 the second step moves by
        // 4.
        contour.Translate({time - Positions(contour)[0].x, 0}, false, true);
    }
}

TEST(MaskDocuments, AnimatedMaskComesBackWithItsOutlineAtEveryTime) {
    Mask mask(Mask::kFeatheredEllipse);
    mask.UpdateShape(640, 360);
    mask.SetStoredName("the \"sky\"");
    Contour& contour = First(mask);
    for (const double time : {5, 12}) {
        mask.SetTime(time);
        contour.Rotate(time / 10, false, true);
        contour.AdjustFalloff(1 / time, 0.3, false, true);
    }
    contour.ToggleKey(false);
    mask.SetTime(20);
    // The ellipse and the circle both have four points, so they share one point set; the triangle
    // at 30 begins a second one. That is why the tags below show a single nextset.
    contour.SetShape(Mask::kCircle, {300, 200});
    mask.SetTime(30);
    contour.SetShape(Mask::kFree, {});
    AddCorners(contour, {{1, 2}, {50, 3}, {20, 70}});
    contour.SetPositive(false);

    const std::string text = TextOf(mask);
    const MaskRef again = Read(text.c_str());
    EXPECT_EQ(TextOf(*again), text);
    EXPECT_EQ(again->sGetStoredName(), "the \"sky\"");
    for (double time = -2; time < 35; time += 0.5) {
        mask.SetTime(time);
        again->SetTime(time);
        EXPECT_TRUE(AreNear(Controls(First(*again)), Controls(contour))) << time;
        EXPECT_NEAR(First(*again).GetOutline()[0].fExponent, contour.GetOutline()[0].fExponent, 1e-9);
    }

    CGxString element;
    mask.WriteXML(element, 0);
    EXPECT_EQ(test_support::Python("import sys, xml.etree.ElementTree as E\n"
                                   "m = E.fromstring(sys.stdin.read())\n"
                                   "print(*(e.tag for e in [m, *m, *m.find('contour'), *m.find('contour/point')]))",
                                   element.pcGetText()),
              "Mask name activecontour width height contour positive point point point point nextset point point point "
              "inner innerprevtangent innernexttangent falloffexponent falloffweight detached outer outerprevtangent "
              "outernexttangent spline smooth\n");

    // Without animation the text holds the shape of the present time, 30, as one key at 0. A
    // freshly read mask must then show the same controls without a call of SetTime.
    const std::string present = TextOf(mask, false);
    EXPECT_NE(present.find("\n      <inner>\"catmull-rom,value:50,3@0\"</inner>\n"), std::string::npos);
    EXPECT_NE(present.find("<detached>linear,value:0@0</detached>"), std::string::npos);
    EXPECT_TRUE(AreNear(Controls(First(*Read(present.c_str()))), Controls(contour)));
}

TEST(MaskDocuments, MotionThatANewShapeCutsInTwoComesBackAsItWasShown) {
    Mask mask(Mask::kCircle);
    mask.UpdateShape(640, 360);
    for (const double time : {2, 4, 8, 10}) {
        mask.SetTime(time);
        First(mask).Translate({time * time, 0}, false, true);
    }
    mask.SetTime(6);
    // The empty shape cuts the motion between the keys at 4 and 8. With finite differences the
    // tangent at 4 depends on the key at 8 and the other way round, so the text has to preserve
    // the motion at 3 and 9 although the halves are now separate.
    First(mask).SetShape(Mask::kFree, {});

    const MaskRef again = Read(TextOf(mask).c_str());
    for (const double time : {3, 9}) {
        mask.SetTime(time);
        again->SetTime(time);
        EXPECT_TRUE(AreNear(Controls(First(*again)), Controls(First(mask)))) << time;
    }
}

TEST(MaskDocuments, JumpsComeBackAtTheirVeryFrames) {
    for (int frame = 30; frame < 60; ++frame) {
        Mask mask(Mask::kCircle);
        mask.UpdateShape(640, 360);
        // Thirtieths such as 31 / 30 have no exact decimal form. If a start were written rounded
        // up, the reader would still show the earlier shape at the very time where the mask has
        // already jumped, so the times compared below are the jumps themselves.
        const double held = frame / 30.0, triangle = (frame + 70) / 30.0, nothing = triangle + 0.3;
        mask.SetTime(triangle);
        First(mask).SetShape(Mask::kFree, {});
        AddCorners(First(mask), {{1, 2}, {50, 3}, {20, 70}});
        mask.SetTime(nothing);
        First(mask).SetShape(Mask::kFree, {});
        for (const double time : {held, triangle - 0.5}) {
            mask.SetTime(time);
            First(mask).Translate({50, 0}, false, true);
            First(mask).ToggleKey(false);
        }

        const MaskRef again = Read(TextOf(mask).c_str());
        for (const double time : {held, triangle - 0.5, triangle, nothing}) {
            mask.SetTime(time);
            again->SetTime(time);
            EXPECT_TRUE(AreNear(Controls(First(*again)), Controls(First(mask)))) << frame << " " << time;
        }
    }
}

TEST(MaskDocuments, ReaderKeepsWhatIsSound) {
    for (const char* nothing : {"", "<name>a</name>", "<contour></contour>"}) EXPECT_FALSE(Read(nothing)) << nothing;
    EXPECT_EQ(TextOf(*Read("<Feather>12.5</Feather><midpoint>x</midpoint>")),
              "  <name>\"\"</name>\n  <midpoint>\"50\"</midpoint>\n  <roundness>\"0\"</roundness>\n"
              "  <feather>\"12.5\"</feather>\n");

    // The reader mends what it can and goes on. The active contour 7 becomes the last one, the
    // nextset 5 after 10 is put a frame later at 11, and the outer position, absent from the text,
    // is that of the inner one. The two incomplete points become one error with another nested in
    // it.
    std::unique_ptr<CGxError> error;
    const MaskRef mask = Read("<midpoint>1</midpoint><activecontour>7</activecontour>"
                              "<contour><point><INNER>1,2@0;5,6@12</INNER><a><b>1</b></a><detached>1</detached>"
                              "<falloff>-0.3</falloff><spline>no</spline></point>"
                              "<point><inner>1,x</inner></point><nextset>10</nextset><nextset>5</nextset></contour>"
                              "<contour><point><outer>1,2</outer></point></contour>",
                              &error);
    ASSERT_TRUE(mask && error);
    EXPECT_EQ(error->sGetText(), "Incomplete mask point definition");
    EXPECT_EQ(error->nGetNestedCount(), 1u);
    EXPECT_EQ(mask->GetData().poActiveContour, mask->GetData().poGetAt(1));
    mask->SetActiveContour(0);
    EXPECT_EQ(KeysOf(*mask), "0/2 10/2 11/2");
    EXPECT_TRUE(AreNear(Positions(First(*mask), false), {{1, 2}}));
    EXPECT_EQ(First(*mask).GetEditSet().points[0].fFalloffExponent, 0.3);
    EXPECT_EQ(First(*mask).GetEditSet().points[0].fFalloffWeight, 1);

    EXPECT_THROW(Read("<contour><point><inner>1,2</inner></point><point>"), CGxXMLParseError);
}

TEST(MaskUndo, SnapshotOutlivesEditsAndEditorAndListenersHearOfThem) {
    struct SListener : CGxTypedNotify {
        void OnObjectChanged(CGxRunTimeTypeInfo* object) override { changed = poGxCast<Mask>(object); }
        Mask* changed = nullptr;
    } listener;
    SCountingEditor editor;
    Mask mask;
    EXPECT_TRUE(mask.bIsEmpty());
    MakeMovingSquare(First(mask), {5, 9});
    mask.GetData().Add(new Contour);
    mask.SetEditor(&editor);
    const std::string before = TextOf(mask);
    const auto snapshot = Tinctora::CGxRef<CGxUndoData>::Adopt(mask.poGetUndoData());

    GxGetMaskDistributor().AddListener(&listener);
    mask.DeleteKey(5);
    GxGetMaskDistributor().RemoveListener(&listener);
    EXPECT_EQ(listener.changed, &mask);
    EXPECT_EQ(KeysOf(mask), "0/2 9/0");
    First(mask).Translate({1, 1}, false, true);
    EXPECT_EQ(editor.calls, 1);

    mask.poSetUndoData(snapshot.poGet());
    mask.SetActiveContour(1);
    EXPECT_EQ(mask.GetData().poActiveContour, mask.GetData().poGetAt(1));
    mask.SetActiveContour(2);
    mask.MoveKey(5, 6);
    EXPECT_EQ(KeysOf(mask).find(' '), std::string::npos);
    mask.Reset();
    mask.poSetUndoData(&mask);
    EXPECT_TRUE(mask.bIsEmpty());
    // The snapshot serves a second time, after the mask it was restored to has been emptied, so
    // clearing the mask must not clear the snapshot.
    mask.poSetUndoData(snapshot.poGet());
    EXPECT_EQ(TextOf(Mask(mask)), before);
}

TEST(MaskKeys, MoveAndGoWithinTheirSets) {
    Mask mask;
    Contour& contour = First(mask);
    MakeMovingSquare(contour, {5, 10, 20, 30});
    mask.SetTime(15);
    // With keys of the square still to come, a new shape lasts one frame: the empty set starts at
    // 15 and the square goes on from 16, so its keys at 20 and 30 stay in force.
    contour.SetShape(Mask::kFree, {});
    EXPECT_EQ(KeysOf(mask), "0/2 5/0 10/0 15/2 16/2 20/0 30/0");
    EXPECT_EQ(contour.fGetNextSetStart(), 16);
    // A moved key stops one frame short of its neighbours and never changes places with them. So
    // 15 to 2 stops at 11, after the key at 10; 5 to -7 stops at 1, after the start at 0; and 16
    // to 99 stops at 19, before the key at 20.
    mask.MoveKey(15, 2);
    mask.MoveKey(5, -7);
    mask.MoveKey(16, 99);
    EXPECT_EQ(KeysOf(mask), "0/2 1/0 10/0 11/2 19/2 20/0 30/0");
    mask.DeleteKey(11);
    // With the start at 0 gone, the set begins at its next key, 1, which still has the x of 5 that
    // it had before it was moved.
    mask.DeleteKey(0);
    EXPECT_EQ(KeysOf(mask), "1/2 10/0 19/2 20/0 30/0");
    mask.SetTime(1);
    EXPECT_EQ(Positions(contour)[0].x, 5);

    contour.CopyKey(30, 4, 0);
    mask.SetTime(4);
    EXPECT_EQ(Positions(contour)[0].x, 30);
    contour.ToggleKey(false);
    mask.SetTime(7);
    contour.SelectNearest(Positions(contour)[1], 1, Contour::kReplace, Mask::kInner);
    // Only the selected point is toggled here. With a point of the first set selected, the walk
    // reports kind 0 rather than 2 at the start of that set, and 4 and 3 for the set from 19.
    contour.ToggleKey(true);
    EXPECT_EQ(KeysOf(mask), "1/0 4/1 7/0 10/0 19/4 20/3 30/3");

    const Places shape = Positions(contour);
    contour.RemoveAnimation(false);
    // Nothing moves any longer, so the shift leaves the key at 0, and the shape of time 7 is shown
    // at 25 as well.
    mask.ShiftKeyTimes(3, true);
    mask.SetTime(25);
    EXPECT_FALSE(mask.bIsAnimated());
    EXPECT_TRUE(AreNear(Positions(contour), shape));
    EXPECT_EQ(KeysOf(mask), "0/0");
    contour.DeleteKey(0, false);
    EXPECT_TRUE(mask.bIsEmpty());
}

TEST(MaskKeys, ReductionKeepsTheMotionAndLaterEditsFindTheirKeysByTime) {
    Mask mask;
    Contour& contour = First(mask);
    MakeMovingSquare(contour, {5, 10, 15});
    contour.Adjust(7, false, true);
    contour.ReduceKeys(0, 15, 0.01);
    EXPECT_EQ(KeysOf(mask), "0/2 15/0");
    // The last key goes to 30 and by the shift back to 15, where the contour still stands. It
    // therefore shows that key, with x 15 and the outer corner 7 further out.
    mask.MoveKey(15, 30);
    mask.ShiftKeyTimes(-15, false);
    EXPECT_TRUE(AreNear({Positions(contour)[0], Positions(contour, false)[0]}, {{15, 0}, {8, -7}}));
}

TEST(MaskKeys, AFeatherThatAloneMovesGoesOnAfterReductionAndIsNotLost) {
    Mask mask(Mask::kCircle);
    mask.UpdateShape(640, 360);
    Contour& contour = First(mask);
    for (const double time : {4, 8, 12}) {
        mask.SetTime(time);
        contour.Adjust(time, false, true);
    }
    const auto shapes = [](Mask& of) {
        std::vector<Places> at;
        for (double time = 0; time < 14; time += 0.5) {
            of.SetTime(time);
            at.push_back(Controls(First(of)));
        }
        return at;
    };
    const std::vector<Places> moving = shapes(mask);
    contour.ReduceKeys(0, 12, 0.01);
    // The walk follows the inner outline, which stands still and loses its keys, while the feather
    // keeps its own; bIsAnimated has to count those as well.
    EXPECT_EQ(KeysOf(mask), "0/2");
    EXPECT_TRUE(mask.bIsAnimated());
    const MaskRef again = Read(TextOf(mask).c_str());
    EXPECT_TRUE(again->bIsAnimated());
    for (Mask* of : {&mask, again.poGet()}) {
        const std::vector<Places> now = shapes(*of);
        for (size_t i = 0; i < now.size(); ++i) EXPECT_TRUE(AreNear(now[i], moving[i])) << i;
    }

    // A clip that moves takes it along, and a new shape ends it only for as long as that shape lasts.
    mask.ShiftKeyTimes(2, true);
    // The samples are half a unit apart, so after the shift by 2, time 8 shows what sample 12, old
    // time 6, showed, and time 14 shows sample 24, old time 12.
    mask.SetTime(8);
    EXPECT_TRUE(AreNear(Controls(contour), moving[12]));
    contour.SetShape(Mask::kFree, {});
    mask.SetTime(14);
    EXPECT_TRUE(AreNear(Controls(contour), moving[24]));
}

TEST(MaskKeys, ANewShapeLeavesOneThatFollowsWithinAFrameAlone) {
    Mask mask(Mask::kCircle);
    mask.UpdateShape(640, 360);
    Contour& contour = First(mask);
    const Places triangle = {{1, 2}, {50, 3}, {20, 70}};
    contour.SetTime(5.5);
    contour.SetShape(Mask::kFree, {});
    AddCorners(contour, triangle);
    contour.SetTime(5.2);
    contour.Translate({9, 9}, false, true);
    contour.SetTime(5);
    // This shape would last from 5 to 6, yet the triangle already begins at 5.5. It has to end
    // there, and nothing may resume at 6, or the triangle would give way to the circle.
    contour.SetShape(Mask::kFree, {});
    for (const double time : {5.5, 6.0, 9.0}) {
        contour.SetTime(time);
        EXPECT_TRUE(AreNear(Positions(contour), triangle)) << time;
    }
}

TEST(MaskKeys, ShapesThatFollowEachOtherMoveWithTheirKeys) {
    const struct : IGxTimeMapping {
        double fMapTime(double time) const override { return 2 * time; }
        double fMapTimeBack(double time) const override { return time / 2; }
    } halfSpeed;
    struct Case {
        const char* name;
        // An outline seen at some time before the retiming is expected at factor * time + offset
        // after it.
        double factor, offset;
        std::function<void(Mask&)> retime;
    };
    const Case cases[] = {
        {"later", 1, 100, [](Mask& mask) { mask.ShiftKeyTimes(100, true); }},
        {"all but the last before 0", 1, -60, [](Mask& mask) { mask.ShiftKeyTimes(-60, true); }},
        {"at half speed", 2, 0, [&](Mask& mask) { mask.RemapKeyTimes(halfSpeed, true, true); }},
        {"and back", 0.5, 0, [&](Mask& mask) { mask.RemapKeyTimes(halfSpeed, false, true); }},
    };
    for (const bool moves : {false, true})
        for (const Case& c : cases) {
            SCOPED_TRACE(c.name);
            Mask mask(Mask::kCircle);
            mask.UpdateShape(640, 360);
            mask.SetTime(50);
            First(mask).SetShape(Mask::kFree, {});
            AddCorners(First(mask), {{1, 2}, {50, 3}, {20, 70}});
            mask.SetTime(70);
            First(mask).SetShape(Mask::kSquare, {300, 200});
            for (const double time : {30, 56, 75}) {
                mask.SetTime(time);
                if (moves) First(mask).Translate({time, 0}, false, true);
            }
            Mask before(mask);
            c.retime(mask);
            const MaskRef again = Read(TextOf(mask).c_str());
            for (double time = -10; time < 90; time += 0.5) {
                const double now = c.factor * time + c.offset;
                before.SetTime(time);
                for (Mask* of : {&mask, again.poGet()}) {
                    of->SetTime(now);
                    ASSERT_TRUE(AreNear(Controls(First(*of)), Controls(First(before)), 1e-6)) << time;
                }
            }
        }
}

TEST(MaskKeys, AnEditBeforeTheFirstShapeIsAKeyLikeOthers) {
    Mask mask;
    Contour& contour = First(mask);
    MakeMovingSquare(contour, {5});
    mask.ShiftKeyTimes(100, true);
    EXPECT_EQ(KeysOf(mask), "100/2 105/0");
    mask.SetTime(50);
    // An edit before the first start moves that start to 50 and leaves the old one as a held key
    // at 100.
    contour.Translate({7, 0}, false, true);
    EXPECT_EQ(KeysOf(mask), "50/2 100/1 105/0");
    mask.SetTime(40);
    contour.SetShape(Mask::kFree, {});
    mask.SetTime(20);
    EXPECT_EQ(Positions(contour)[0].x, 7);
}

TEST(MaskKeys, CopiedShapeBlendsWithOneOfAsManyPoints) {
    Contour contour, other;
    AddCorners(contour, kSquare);
    other.MakeShape(Mask::kSquare, {400, 400});
    contour.SetTime(10);
    contour.CopyShape(other);
    EXPECT_EQ(contour.GetPointSets().size(), 1u);
    // The copy is held at first; the toggle makes it interpolated, so time 5 is halfway between
    // the corner (0, 0) and (100, 300), the first corner of the square made in 400 by 400.
    contour.ToggleKey(false);
    contour.SetTime(5);
    EXPECT_TRUE(AreNear({Positions(contour)[0]}, {{50, 150}}));
}

TEST(MaskEditing, InsertedPointLeavesTheCurveAtEveryKeyTime) {
    Contour contour;
    contour.MakeShape(Mask::kFeatheredEllipse, {640, 360});
    const std::pair<double, int> keys[] = {{4, 0}, {7, 1}, {11, 0}, {16, 1}};
    for (const auto& [time, point] : keys) {
        contour.SetTime(time);
        contour.SelectNearest(Positions(contour)[point], 1, Contour::kReplace, Mask::kInner);
        contour.Rotate(time / 30, true, true);
    }
    const auto at = [](const Contour& of, int segment, double t) {
        // Each point takes six controls: previous handle, position and next handle of the inner
        // side, then the same of the outer side. A segment of a side thus uses i + 1, i + 2, i + 6
        // and i + 7 as its cubic Bezier points. There is no wrap to the first point, so the
        // closing segment cannot be asked for.
        const Places c = Controls(of);
        Places places;
        for (const int i : {6 * segment, 6 * segment + 3})
            places.push_back(c[i + 1] * std::pow(1 - t, 3) + c[i + 2] * (3 * (1 - t) * (1 - t) * t) +
                             c[i + 6] * (3 * (1 - t) * t * t) + c[i + 7] * std::pow(t, 3));
        return places;
    };
    Contour before(contour);
    contour.poInsertPoint(0, 0.3);
    for (const double time : {0, 4, 7, 11, 16}) {
        before.SetTime(time);
        contour.SetTime(time);
        for (const double t : {0.0, 0.2, 0.7, 1.0}) {
            // A cubic cut at 0.3 gives two cubics: the first covers 0 to 0.3, the second the rest,
            // so t = 0.2 on the second is 0.44 on the whole.
            EXPECT_TRUE(AreNear(at(contour, 0, t), at(before, 0, 0.3 * t))) << time;
            EXPECT_TRUE(AreNear(at(contour, 1, t), at(before, 0, 0.3 + 0.7 * t))) << time;
        }
    }
}

TEST(MaskEditing, InsertedPointMovesAsItsNeighboursDo) {
    // The letters tell of each key whether it is held, glides, or is there for the feather alone.
    for (const std::string keys : {"hhh", "ggg", "ghg", "hgh", "fff"}) {
        Contour contour;
        contour.MakeShape(Mask::kFeatheredEllipse, {640, 360});
        for (size_t i = 0; i < keys.size(); ++i) {
            contour.SetTime(5.0 * (i + 1));
            contour.Adjust(7.0 - 9 * i, false, true);
            if (keys[i] != 'f') contour.Rotate(0.3 + i, false, true);
            if (keys[i] == 'h') contour.ToggleKey(false);
        }
        contour.ReduceKeys(0, 15, 0.01);
        Contour before(contour);
        // The later segment is cut first; its new point comes after point 3 and leaves the numbers
        // of points 1 and 2 alone. The new point of the second cut is then number 2, whose
        // controls begin at 12.
        contour.poInsertPoint(3, 0.4);
        contour.poInsertPoint(1, 0.5);
        for (double time = -1; time < 18; time += 0.5) {
            before.SetTime(time);
            contour.SetTime(time);
            const Places whole = Controls(before), cut = Controls(contour);
            for (const int side : {0, 3}) {
                const auto middle = [&](const Places& c, int a, int b) {
                    return (c[a + 1] + (c[a + 2] + c[b]) * 3 + c[b + 1]) * (1.0 / 8);
                };
                EXPECT_TRUE(AreNear({cut[12 + side + 1]}, {middle(whole, 6 + side, 12 + side)})) << keys << " " << time;
            }
        }
    }
}

TEST(MaskEditing, PointsAreAddedOnTheNearerOutlineAndDeleted) {
    for (const Places& corners : {kSquare, Places(kSquare.rbegin(), kSquare.rend())}) {
        Mask mask;
        Contour& contour = First(mask);
        AddCorners(contour, corners);
        contour.Adjust(10, false, true);
        Places widened;
        for (const CGx2Vector corner : corners) widened.push_back(corner * 1.2 - CGx2Vector{10, 10});
        EXPECT_TRUE(AreNear(Positions(contour, false), widened));

        const struct {
            uint32_t side;
            double reach, y;
        } snaps[] = {{Mask::kInner, 9, 0}, {Mask::kOuter, 9, -10}, {Mask::kBothSides, 9, -10}, {Mask::kInner, 5, -6}};
        for (const auto& snap : snaps) {
            CGx2Vector hit;
            // The point lies 6 from the inner edge and 4 from the outer one. For both sides the
            // nearer wins, and a reach of 5 misses the inner edge, so the point stays at -6.
            mask.SnapToContour(hit, {20, -6}, snap.reach, snap.side);
            EXPECT_TRUE(AreNear({hit}, {{20, snap.y}}));
        }
        contour.AddPoint({20, -6}, 9, Mask::kBothSides);
        EXPECT_TRUE(contour.bHitPoint({25, 0}, 1e-6, Mask::kInner, true));
        EXPECT_NEAR(contour.fGetArea(), 10000, 1e-3);
        // The rectangle is given from its lower right corner and takes in just the outer places of
        // the two corners at y = 100. Deletion removes the added point entirely, but of those two
        // corners only the feather, which is why the outer outline at (110, 110) is gone and the
        // inner corners are not.
        contour.SelectInRect({120, 120}, {-20, 105}, Contour::kAdd, Mask::kOuter);
        contour.DeleteSelectedPoints(true);
        EXPECT_TRUE(AreNear(Positions(contour), corners));
        EXPECT_FALSE(contour.bHitPoint({110, 110}, 5, Mask::kOuter, false));
        EXPECT_TRUE(contour.bHitPoint({110, -10}, 5, Mask::kOuter, false));
    }
}

TEST(MaskEditing, PointTypesTangentsAndFalloff) {
    Contour contour;
    AddCorners(contour, {{-100, 0}, {0, 0}, {0, 30}});
    const auto tangents = [&] {
        const auto& side = contour.GetEditSet().points[1].outer;
        return Places{side.previous, side.next};
    };
    contour.SelectNearest({0, 0}, 1, Contour::kReplace, Mask::kInner);
    contour.SetPointType(true, false, true);
    // A handle points to its neighbour with a length of 20, or half the way where that is less: 15
    // towards the point 30 away.
    EXPECT_TRUE(AreNear(tangents(), {{-20, 0}, {0, 15}}));
    contour.SetPointType(true, true, true);
    // Smoothing puts both handles on the line of their difference, (20, 15), and keeps their
    // lengths: 20 and 15 times (0.8, 0.6).
    EXPECT_TRUE(AreNear(tangents(), {{-16, -12}, {12, 9}}));
    ASSERT_TRUE(contour.bGrabTangent({12, 10}, 2, Mask::kBothSides));
    contour.MoveTangent({-12, 0}, false);
    // The grab at (12, 10) is 1 away from the handle at (12, 9). Moving that handle to (0, 9)
    // turns the opposite one to keep the line straight, with its length of 20.
    EXPECT_TRUE(AreNear(tangents(), {{0, -20}, {0, 9}}));

    contour.AdjustFalloff(0.4, 0.9, true, true);
    contour.AdjustFalloff(0.9, 0.5, false, true);
    double exponent, weight;
    bool isMixed;
    contour.GetAverageFalloff(exponent, weight, isMixed, false);
    EXPECT_NEAR(exponent, (1 + 0.5 + 1) / 3, 1e-12);
    EXPECT_TRUE(isMixed);

    contour.DeleteSelectedPoints(true);
    const Places left = Controls(contour);
    // The grabbed tangent belonged to the deleted point, so this move must change nothing.
    contour.MoveTangent({5, 5}, true);
    EXPECT_TRUE(AreNear(Controls(contour), left));
    contour.SetAllPointTypes(true, false, true);
    contour.SetAllPointTypes(false, false, true);
    EXPECT_TRUE(AreNear(Controls(contour), left));
}

TEST(MaskEditing, TheFeatherOfACurvedShapeIsEvenlyWideHoweverNearItsPointsAre) {
    for (const bool isSmooth : {false, true})
        for (const int points : {4, 6, 10, 16}) {
            Contour contour;
            for (int i = 0; i < points; ++i) {
                const double angle = 2 * std::numbers::pi * (i + 0.05 * (i % 3)) / points, radius = 80 + i % 2;
                AddCorners(contour, {CGx2Vector{std::cos(angle), std::sin(angle)} * radius});
            }
            contour.SetAllPointTypes(true, isSmooth, true);
            contour.Adjust(10, false, true);
            for (const Contour::SVertexPair& sample : contour.GetOutline())
                EXPECT_NEAR(sample.outer.fGetLength() - sample.inner.fGetLength(), 12, 6) << points << " " << isSmooth;
        }
    const std::vector<CGx2Vector> eye = {{-20, -20}, {30, -20}, {20, 20}, {-30, 20}}; // the handles of its points cross
    // Repeating the first point closes the shape with a segment of no length, which has no
    // direction for the feather to follow.
    for (const std::vector<CGx2Vector>& closedTwice : {std::vector<CGx2Vector>(), {eye.front()}}) {
        Contour small;
        AddCorners(small, eye);
        AddCorners(small, closedTwice);
        small.SetAllPointTypes(true, true, true);
        small.Adjust(10, false, true);
        for (const Contour::SVertexPair& sample : small.GetOutline())
            EXPECT_GT(sample.outer.fGetLength() - sample.inner.fGetLength(), 2) << closedTwice.size();
    }
    Contour crescent; // its points run the other way round than its curve
    AddCorners(crescent, {{-100, 0}, {100, 0}, {0, -30}});
    crescent.SetAllPointTypes(true, false, true);
    // The handles end 60 above the tips, so the curve between them reaches 6 * -60 / 8 = -45 in
    // its middle and passes over the point at -30. That point is then on the underside, and
    // outward is towards greater y.
    for (const auto& [tip, handle] : {std::pair(CGx2Vector{-100, 0}, CGx2Vector{-80, -60}), {{100, 0}, {80, -60}}}) {
        const CGx2Vector towardsOtherTip = tip * -0.2;
        ASSERT_TRUE(crescent.bGrabTangent(tip + towardsOtherTip, 1, Mask::kInner));
        crescent.MoveTangent(handle - tip - towardsOtherTip, true);
    }
    crescent.Adjust(8, false, true);
    EXPECT_GT(Positions(crescent, false)[2].y, -30);
}

TEST(MaskEditing, ACurveThatArchesOverTheOtherPointsIsFeatheredOutward) {
    Contour moon; // one curve is its back
    AddCorners(moon, {{-100, 0}, {0, -40}, {100, 0}});
    moon.SetAllPointTypes(true, false, true);
    for (const double x : {-80, 80}) {
        ASSERT_TRUE(moon.bGrabTangent({x, 0}, 1, Mask::kInner));
        // Both handles go up by 80, so the closing curve peaks at 6 * -80 / 8 = -60, beyond the
        // middle point at -40, whose outer side is therefore below it.
        moon.MoveTangent({0, -80}, true);
    }
    moon.Adjust(10, false, true);
    EXPECT_GT(Positions(moon, false)[1].y, -35);
}

TEST(MaskEditing, AFeatherStaysOutsideWhereTheShapesEndLiesPastItsStart) {
    Contour contour;
    for (int i = 0; i <= 8; ++i) {
        const double angle = i * 380 / 8 * std::numbers::pi / 180, radius = 85 + i * 0.75;
        // A reach of -1 finds no outline, so the point is appended. The nine points cover 380
        // degrees, and the last lies 20 degrees past the first and 6 units further out.
        contour.AddPoint(CGx2Vector{std::cos(angle), std::sin(angle)} * radius, -1, Mask::kInner);
    }
    contour.SetAllPointTypes(true, true, true);
    contour.Adjust(20, false, true);
    for (size_t i = 2; i < 7; ++i) { // away from the crossing
        const auto& point = contour.GetEditSet().points[i];
        EXPECT_GT(point.outer.position.fGetLength(), point.inner.position.fGetLength() + 10) << i;
    }
}

TEST(MaskEditing, ACornerBetweenNearSmoothPointsHasAnEvenFeather) {
    Contour contour;
    for (int i = 0; i < 24; ++i) {
        const double angle = i * std::numbers::pi / 12;
        contour.AddPoint(CGx2Vector{std::cos(angle), std::sin(angle)} * 100, -1, Mask::kInner);
    }
    contour.SetAllPointTypes(true, true, true);
    contour.SelectNearest({100, 0}, 2, 0, Mask::kInner);
    contour.SetPointType(false, false, true);
    contour.Adjust(10, false, true);
    EXPECT_NEAR(contour.GetEditSet().points[0].outer.position.x, 110, 1); // it was 151
}

TEST(MaskEditing, TheCornersUnderAWideArchHaveAnEvenFeather) {
    Contour dome;
    AddCorners(dome, {{-100, 0}, {0, -100}, {100, 0}});
    dome.SelectNearest({0, -100}, 1, 0, Mask::kInner);
    dome.SetPointType(true, true, true);
    const CGx2Vector handle = dome.GetEditSet().points[1].inner.next;
    ASSERT_TRUE(dome.bGrabTangent(CGx2Vector{0, -100} + handle, 1, Mask::kInner));
    // The offset is measured from the handle as it is, so the handle ends at (75, 0) whatever
    // length it had. The curve then comes down steeply on the corner at (100, 0).
    dome.MoveTangent(CGx2Vector{75, 0} - handle, true);
    dome.Adjust(10, false, true);
    EXPECT_LT(Positions(dome, false)[2].x, 110); // a mitre along the straight line between the points ends at 124
}

TEST(MaskEditing, AFeatherHasNoSpikeWhereTheLastPointLiesBesideTheFirst) {
    Contour contour;
    AddCorners(contour, {{-100, 0}, {0, -100}, {100, 0}, {0, 100}, {-102, -2}});
    // The last point is less than 3 from the first, and the short segment between them doubles
    // straight back on the edge before it; extending the edges to a sharp corner there would give
    // a long spike.
    contour.Adjust(10, false, true);
    for (const auto& point : contour.GetEditSet().points)
        EXPECT_LT((point.outer.position - point.inner.position).fGetLength(), 25);
}

TEST(MaskEditing, OnlyKeyedPointsChangeUnlessKeysAreSet) {
    SCountingEditor editor;
    Contour contour;
    AddCorners(contour, kSquare);
    contour.SetEditor(&editor);
    // The place is 3 away from the corner, and a reach of 3 does not include that distance;
    // nothing is selected and the editor is not called. The next call, with a reach of 4, selects
    // the outer side.
    contour.SelectNearest({0, 3}, 3, Contour::kAdd, Mask::kBothSides);
    EXPECT_EQ(editor.calls, 0);
    contour.SelectNearest({0, 3}, 4, Contour::kToggle, Mask::kOuter);
    contour.SetTime(3);
    EXPECT_FALSE(contour.bIsWidgetActive());
    // No point has a key at 3, so this move is dropped: the expected outer corner has y -5 but
    // still x 0.
    contour.MoveSelection({-5, 0}, false);
    contour.MoveSelection({0, -5}, true);
    EXPECT_EQ(editor.calls, 2);
    EXPECT_TRUE(AreNear(Positions(contour), kSquare));
    EXPECT_TRUE(AreNear(Positions(contour, false), {{0, -5}, {100, 0}, {100, 100}, {0, 100}}));
}

TEST(MaskEditing, FiveSelectionsRememberTheirPlacements) {
    for (const int others : {4, 5}) {
        Contour contour;
        AddCorners(contour, kSquare);
        const auto selectTop = [&] { contour.SelectInRect({0, 0}, {100, 0}, Contour::kReplace, Mask::kInner); };
        selectTop();
        contour.UpdateSelection(true);
        EXPECT_TRUE(AreNear({contour.GetWidget().GetCentre()}, {{50, 0}}));
        for (int i = 0; i < others; ++i) {
            // The fifth choice, away from the points, leaves the selection empty, and that counts
            // as a selection too. With the top pair it makes six, one more than is remembered, so
            // the pair returns with the angle 1 in force and not with its own 0.
            contour.SelectNearest(i < 4 ? kSquare[i] : CGx2Vector{-9, -9}, 1, Contour::kReplace, Mask::kInner);
            contour.GetWidget().SetPosition({7, 7}, 1);
        }
        selectTop();
        EXPECT_EQ(contour.GetWidget().fGetAngle(), others == 4 ? 0 : 1);
    }
}

TEST(MaskEditing, RandomEditsKeepTheSetsInOrderAndTheMaskReadable) {
    // The fixed seed makes each run of the same build take the same edits, so a failure can be
    // repeated; run and step in the message tell where.
    std::mt19937 random(16);
    const auto below = [&](unsigned limit) { return unsigned(random() % limit); };
    const auto place = [&] { return CGx2Vector{double(below(200)), double(below(200))}; };
    const auto time = [&] { return below(40) / 4.0; };
    const std::function<void(Contour&)> edits[] = {
        [&](Contour& c) { c.SetTime(time()); },
        [&](Contour& c) { c.AddPoint(place(), 20, below(3)); },
        [&](Contour& c) { c.SelectInRect(place(), place(), below(4), below(3)); },
        [&](Contour& c) {
            c.SetShape(below(5), {200, 150});
        },
        [&](Contour& c) { c.ToggleKey(below(2)); },
        [&](Contour& c) { c.DeleteKeyAtCurrentTime(below(2)); },
        [&](Contour& c) { c.MoveKey(c.fGetTime(), time(), below(2)); },
        [&](Contour& c) { c.CopyKey(c.fGetTime(), time(), 1); },
        [&](Contour& c) { c.ReduceKeys(c.fGetTime(), c.fGetTime(), 5); },
        [&](Contour& c) { c.DeleteSelectedPoints(below(2)); },
        [&](Contour& c) { c.SetPointType(below(2), below(2), below(2)); },
        [&](Contour& c) { c.Adjust(3, below(2), below(2)); },
        [&](Contour& c) { c.bGrabTangent(place(), 99, below(3)); },
        [&](Contour& c) {
            c.MoveTangent({3, 4}, true);
        },
        [&](Contour& c) { c.AdjustFalloff(0.5, 0.2, below(2), true); },
    };
    for (int run = 0; run < 40; ++run) {
        Mask mask;
        for (int step = 0; step < 60; ++step) {
            edits[below(std::size(edits))](First(mask));
            const auto& sets = First(mask).GetPointSets();
            // Starts must rise strictly, as two sets with one start would leave it open which of
            // them is shown.
            for (size_t i = 1; i < sets.size(); ++i)
                ASSERT_LT(sets[i - 1].fStart, sets[i].fStart) << run << " " << step;
            ASSERT_TRUE(std::isfinite(First(mask).fGetArea()));
        }
        ASSERT_EQ(First(*Read(TextOf(mask).c_str())).GetPointSets().size(), First(mask).GetPointSets().size());
    }
}

TEST(MaskWidget, ShapesFillTheirPlaces) {
    const struct {
        size_t triangles;
        CGx2Vector least, greatest;
    } tables[] = {{20, {-0.5, -0.354}, {0.354, 0.5}},  {12, {-0.65, 0}, {0.15, 2}},      {6, {0, 0.35}, {1.25, 1.25}},
                  {17, {-1, -0.707}, {-0.354, 0.863}}, {4, {-0.05, 1.25}, {1.75, 1.75}}, {7, {-1, 0}, {-0.5, 1.366}}};
    ASSERT_EQ(GxGetWidgetShapes().handles.size(), std::size(tables));
    for (size_t i = 0; i < std::size(tables); ++i) {
        CGx2Vector least{9, 9}, greatest{-9, -9};
        for (const auto& triangle : GxGetWidgetShapes().handles[i].triangles)
            for (const CGx2Vector p : triangle) {
                least = {std::min(least.x, p.x), std::min(least.y, p.y)};
                greatest = {std::max(greatest.x, p.x), std::max(greatest.y, p.y)};
            }
        EXPECT_EQ(GxGetWidgetShapes().handles[i].triangles.size(), tables[i].triangles);
        EXPECT_TRUE(AreNear({least, greatest}, {tables[i].least, tables[i].greatest}, 0.001)) << i;
    }
    EXPECT_EQ(GxGetWidgetShapes().outline.size(), 43u);
    // The place (0.8, 1.6) lies only within the bounds of the fifth shape and (-0.9, 1.2) only
    // within those of the sixth; with that handle switched off, nothing is found there.
    EXPECT_EQ(Widget(true, true, false).nGetHandle(0.8, 1.6), Widget::kNoHandle);
    EXPECT_EQ(Widget(true, false, true).nGetHandle(-0.9, 1.2), Widget::kNoHandle);
}

TEST(MaskWidget, EveryHandleAndActionDoesItsWorkAndIsTakenBack) {
    // In pixels from the centre, y down. The corner (50, 50) is watched; damping is 100 and a unit has 25 pixels.
    const double diagonal = 40 / std::numbers::sqrt2, factor = (2 * diagonal + 100) / (diagonal + 100);
    const struct {
        CGx2Vector grab, release;
        uint32_t action;
        CGx2Vector value;
        uint32_t reset;
        CGx2Vector corner;
    } cases[] = {
        {{2, -3}, {12, 17}, Widget::kMove, {10, 20}, Widget::kResetPosition, {60, 70}},
        {{40, 1}, {180, 9}, Widget::kScale, {101, 0}, Widget::kResetScale, {100, 50}},
        {{1, -40}, {9, 30}, Widget::kScale, {0, -101}, Widget::kResetScale, {50, 25}},
        {{19, -21},
         {40, -40},
         Widget::kScale,
         CGx2Vector{101, 101} * std::log2(factor),
         Widget::kResetScale,
         CGx2Vector{50, 50} * factor},
        {{-20, -1}, {-1, 20}, Widget::kRotate, {90, 0}, Widget::kResetRotation, {50, -50}},
        {{20, -40},
         CGx2Vector{20, -40} + CGx2Vector{101, -101} * (1 / std::numbers::sqrt2),
         Widget::kAdjust,
         {101, 0},
         Widget::kResetAdjust,
         {60, 60}},
        {{30, 22}, {80.5, 0}, Widget::kShift, {50.5, 3}, Widget::kResetShift, {75, 50}},
        {{-22, -30}, {0, -80.5}, Widget::kShift, {3, 50.5}, Widget::kResetShift, {50, 75}},
    };
    for (const double angle : {0.0, 2.5})
        for (const auto& c : cases)
            for (const bool byDrag : {true, false}) {
                SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", angle " << angle << ", drag " << byDrag);
                Contour contour;
                contour.MakeShape(Mask::kSquare, {200, 200});
                Widget& widget = contour.GetWidget();
                widget.ApplyAction(Widget::kRotate, {angle * 180 / std::numbers::pi, 0}, false, false, false);
                // The angle counts anticlockwise as seen, and y runs down, hence the negative
                // sine.
                const auto turned = [&](CGx2Vector v) { return v.Turned(std::cos(angle), -std::sin(angle)); };
                const CGx2Vector centre{100, 100};
                const Places before = Controls(contour);

                if (byDrag) {
                    widget.BeginDrag(centre + turned(c.grab), {1, 1});
                    widget.Drag(centre + turned(c.release), false, false, false);
                } else {
                    // Only the value of a move is in the coordinates of the mask; the others are
                    // along the widget's own axes and must not be turned.
                    widget.ApplyAction(c.action, c.action == Widget::kMove ? turned(c.value) : c.value, false, false,
                                       false);
                }
                EXPECT_TRUE(AreNear({Positions(contour, false)[1]}, {centre + turned(c.corner)}));
                widget.ApplyAction(c.reset, {1, 1}, false, false, false);
                // This reset takes away the starting angle too, so that angle is applied once more
                // before the comparison.
                if (c.reset == Widget::kResetRotation)
                    widget.ApplyAction(Widget::kRotate, {angle * 180 / std::numbers::pi, 0}, false, false, false);
                EXPECT_TRUE(AreNear(Controls(contour), before));
            }
}

TEST(MaskWidget, PreviewsAndImpossibleFactorsLeaveThePoints) {
    Contour contour;
    contour.MakeShape(Mask::kCircle, {200, 200});
    const Places before = Controls(contour);
    Widget& widget = contour.GetWidget();
    widget.BeginDrag({140, 101}, {1, 1});
    // The grab is 40 from the centre and this place is at -100, which gives the factor (100 - 100)
    // / 140 = 0. A shape scaled to nothing could not be scaled back.
    widget.Drag({0, 100}, false, false, true);
    widget.Drag({150, 100}, false, false, true);
    for (uint32_t action = Widget::kMove; action <= Widget::kAdjust; ++action)
        widget.ApplyAction(action, {90, 5}, true, false, true);
    EXPECT_TRUE(AreNear(Controls(contour), before));
    // The move of (90, 5) has taken the widget's centre to (190, 105), although the points stayed;
    // the angle below comes from the rotation by 90 degrees.
    EXPECT_TRUE(widget.bHitTest({190, 105 - 20}, {2, 2}));
    EXPECT_DOUBLE_EQ(widget.fGetAngle(), std::numbers::pi / 2);

    // It is the polygon of the controls that moves out by 10; the middle of a quarter circle follows by 9.27.
    widget.ApplyAction(Widget::kAdjust, {101, 0}, false, false, true);
    for (const Contour::SVertexPair& sample : contour.GetOutline())
        EXPECT_NEAR((sample.outer - CGx2Vector{100, 100}).fGetLength(), 60, 0.75);
}

TEST(MaskWidget, SensitivityIsClampedAndSetsTheDamping) {
    // Both values are outside the accepted range. The higher sensitivity gives the smaller
    // damping, and thus a stronger effect for the same drag.
    for (const auto& [sensitivity, damping] : {std::pair(1.5, 10), std::pair(-1.0, 1000)}) {
        CGxString text;
        CGxStorageXMLFile store(&text, "Settings", false);
        store.SetDouble("Application.TransformationWidget.Sensitivity", sensitivity);
        EXPECT_DOUBLE_EQ(Widget::SSettings(store).fDamping, damping);
    }
}

} // namespace
} // namespace MaskEditingTest
