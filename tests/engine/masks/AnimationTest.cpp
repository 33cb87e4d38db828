/*
 * Checks keyed curves and the parts beside them: search in a sorted array, the floating window
 * whose edges are such curves, change listeners and GUID text. Curves are made from text of the
 * form kind,mode:value@time, evaluated or edited, and compared with worked numbers, with a curve
 * written directly in its final form, or with a solution computed in Python. Curve and ReadWindow
 * turn text into objects, and TextOf turns a curve back. In the editing tests a call works on the
 * result of the one before, so their order is part of the expected value.
 */
#include "masks/GxAnimation.h"
#include "masks/GxFloatingWindow.h"
#include "masks/GxSearchByTime.h"
#include "masks/GxTypedNotify.h"
#include "services/GxGuidText.h"
#include "services/GxXMLFile.h"
#include "support/Python.h"

#include <gtest/gtest.h>

#include <cmath>
#include <sstream>
#include <thread>

namespace AnimationTest {
namespace {

CGxAnimation Curve(std::string_view text) {
    CGxAnimation curve;
    EXPECT_TRUE(curve.bParse(text)) << text;
    return curve;
}

std::string TextOf(const CGxAnimation& curve) {
    CGxString text;
    curve.Format(text);
    return text.pcGetText();
}

// Outside the keys the mode decides. With keys at 2 and 12, repeat folds time 16 back to 6 and
// gives 4, and -1 forward to 9 and gives 7. Mirror runs every second cycle backwards, so 12
// becomes 8. Offset adds the rise of each cycle: -14 is two cycles back and 6 in, or -20 + 6.
TEST(Animation, EveryKindAndModeFollowsItsFormula) {
    // In the middle of a Hermite segment of length d: the mean of the values, plus d / 8 times (out - in).
    const struct {
        const char* text;
        double time, value;
    } cases[] = {
        {"", 3, 0},
        {"7@2", -5, 7},
        {"linear,value:0@0;10@10", 4, 4},
        {"linear,value:0@0;10@10", -3, 0},
        {"linear,value:0@0;10@10", 15, 10},
        {"linear,value:0@0;10!@10", 9.9, 0},
        {"linear,repeat:0@2;10@12", 16, 4},
        {"linear,repeat:0@2;10@12", -1, 7},
        {"linear,mirror:0@0;10@10", 12, 8},
        {"linear,mirror:0@0;10@10", -23, 3},
        {"linear,mirror:0@0;10@10", 1e12 + 12, 8},
        {"linear,offset:0@0;10@10", -14, -14},
        {"step,offset:0@0;10@10", 15, 10},
        {"step,value:1@0;2@10", 9, 1},
        {"cubic,value:0@0;10@10", 3, 3},
        {"hermite,value:0/9|2@0;10/-1|9@10", 5, 5 + 1.25 * 3},
        {"hermite,slope:0/9|2@0;10/-1|9@10", -3, -6},
        {"hermite,slope:0/9|2@0;10/-1|9@10", 12, 8},
        {"hermite,slope:0/2e6|2@0;10/-1|2e6@10", 12, 10},
        {"finite-diff,value:0@0;10@10;0@20", 5, 5 + 1.25},
        {"finite-diff,value:0@0;10@10;0!@20", 5, 5},
        {"finite-diff,value:0@0;1@10;101@20", 5, 0.5 + 1.25 * (0.1 - 5.05)},
        {"non-overshoot,value:0@0;1@10;101@20", 5, 0.5 + 1.25 * (0.1 - 0.3)},
        {"non-over-const,value:0@0;-1@10;-101@20", 5, -0.5 - 1.25 * (0.1 - 0.3)},
        {"non-overshoot,value:0@0;10@10;9@20", 5, 5 + 1.25},
        {"keep-const,value:0@0;10@10;10@20", 15, 10},
        {"keep-const,value:0@0;1@10;101@20", 5, 0.5 + 1.25 * (0.1 - 5.05)},
    };
    // The middle key of 0, 1, 101 at steps of 10 gets the tangent (101 - 0) / 20 = 5.05 from
    // finite-diff, and non-overshoot caps it at three times the smaller slope, 0.3. A key marked !
    // is jumped to, so it does not shape the tangent of the key before it. Under slope, an outer
    // tangent of 2e6 on the last key holds the end value.
    for (const auto& c : cases) EXPECT_NEAR(Curve(c.text).fEvaluate(c.time), c.value, 1e-9) << c.text << " " << c.time;
}

TEST(Animation, CubicCurveSolvesItsEquationsAlsoAfterAChange) {
    CGxAnimation curve = Curve("cubic,value:1@0;4@1;-2@3.5;7@4;0@9;3@10");
    // This evaluation comes before the new key so that a solution kept from it would show up as
    // wrong values below.
    curve.fEvaluate(2);
    curve.nSetKey(5, 6);
    // Four coefficients for each segment, from the conditions of a natural spline, by dense elimination.
    std::istringstream expected(test_support::Python(R"(
from fractions import Fraction as F
t, v = [0, 1, F(7, 2), 4, 6, 9, 10], [1, 4, -2, 7, 5, 0, 3]
n = len(t) - 1
def row(i, x, d): return [0] * 4 * i + [[1, x, x * x, x ** 3], [0, 1, 2 * x, 3 * x * x], [0, 0, 2, 6 * x]][d] + [0] * 4 * (n - 1 - i)
m = [row(i, t[i + k], 0) + [v[i + k]] for i in range(n) for k in (0, 1)] + [row(0, t[0], 2) + [0], row(n - 1, t[n], 2) + [0]]
m += [[a - b for a, b in zip(row(i - 1, t[i], d), row(i, t[i], d))] + [0] for i in range(1, n) for d in (1, 2)]
for c in range(4 * n):
    p = next(r for r in range(c, 4 * n) if m[r][c])
    m[c], m[p] = m[p], m[c]
    m[c] = [F(x) / m[c][c] for x in m[c]]
    m = [r if i == c else [a - r[c] * b for a, b in zip(r, m[c])] for i, r in enumerate(m)]
for x in (F(k, 4) for k in range(40)):
    print(float(sum(a * r[-1] for a, r in zip(row(max(i for i in range(n) if t[i] <= x), x, 0), m))))
)"));
    // The count and the step of a quarter must match the script. If its output ends early, value
    // stays NAN and the comparison fails.
    for (int quarter = 0; quarter < 40; ++quarter) {
        double value = NAN;
        expected >> value;
        EXPECT_NEAR(curve.fEvaluate(quarter / 4.0), value, 1e-10);
    }
}

TEST(Animation, TextKeepsWhatParses) {
    const std::pair<const char*, const char*> cases[] = {
        {"0.5", "0.5"},
        {" Catmull-Rom , REPEAT :2@5;;1!@-1.25", "finite-diff,repeat:1!@-1.25;2@5"},
        {"hermite,nonsense:1/0.5|2@0;3/x|1@4", "hermite,value:1/0.5|2@0;3/0|0@4"},
        {"linear,value:1@0;2;x@3;4@2e9;inf@5;1,2@6;5@1e-10", "linear,value:5@0"},
    };
    // Each written form must also parse to itself. The cases show keys sorted by time, empty
    // entries dropped, an unknown mode taken as value, both tangents zeroed when one is
    // unreadable, and a key at 1e-10 replacing the one at 0.
    for (const auto& [text, written] : cases) {
        EXPECT_EQ(TextOf(Curve(text)), written);
        EXPECT_EQ(TextOf(Curve(written)), written);
    }
    CGxAnimation curve = Curve("1");
    EXPECT_FALSE(curve.bParse("a:b:1@0"));
    EXPECT_EQ(curve.nGetKeyCount(), 0u);

    CGxAnimation pair[2];
    CGxString text;
    // Commas divide a key's values among the curves of the array. The third value has no curve and
    // is dropped, and the second curve gets no key at 4. The text expected at the end also shows
    // that the failed bParseKeyed left the pair as it was.
    ASSERT_TRUE(CGxAnimation::bParse("step,value:1,2!,9@0;3@4", pair));
    EXPECT_FALSE(CGxAnimation::bParseKeyed("linear,value:1,x@0", pair));
    CGxAnimation::Format(text, pair);
    EXPECT_EQ(text, "step,value:1,2!@0;3@4");
}

TEST(Animation, EditedCurveEqualsOneThatWasMadeSo) {
    struct : IGxTimeMapping {
        double fMapTime(double time) const override { return time * 2; }
        double fMapTimeBack(double time) const override { return time / 2; }
    } const mapping;
    CGxAnimation curve = Curve("linear,value:0@0;5@2;1@4;8@6;2@8");
    curve.SetInterpolation(CGxAnimation::kFiniteDiff);
    curve.DeleteKey(1);
    EXPECT_EQ(curve.nMoveKey(1, 7), 2);
    curve.AddKeys(Curve("4@1;3@8"));
    curve.SetKeyFlag(2, 0);
    // The three time changes cancel: doubling, halving the distance from 2, then shifting by -1
    // takes a key at 8 to 16, to 9 and back to 8.
    curve.RemapTimes(mapping, true);
    curve.ScaleTimes(2, 0.5);
    curve.ShiftTimes(-1);
    const CGxAnimation made = Curve("0@0;4@1;8!@6;1@7;3@8");
    for (double time = 0; time < 8; time += 0.25) EXPECT_NEAR(curve.fEvaluate(time), made.fEvaluate(time), 1e-12);

    // Time 3.5 is 2.5 away from the keys at both 1 and 6; the earlier one wins.
    EXPECT_EQ(curve.nFindKey(3.5, CGxAnimation::kNearest), 1);
    EXPECT_EQ(curve.nFindKey(6, CGxAnimation::kAtOrAfter), 2);
    EXPECT_EQ(curve.nFindKey(9, CGxAnimation::kAtOrAfter), -1);
    EXPECT_EQ(curve.nFindKey(-1, CGxAnimation::kAtOrBefore), -1);
    curve.SetKeyTangents(0, 7, 7);
    curve.nMoveKey(0, -1);
    curve.RemoveKeysAfter(0);
    EXPECT_EQ(TextOf(curve), "hermite,value:0/7|7@-1");
}

TEST(Animation, ReductionFreesAStraightLineAndKeepsACorner) {
    const auto kept = [](const char* text, bool keepFlagged) {
        std::vector<double> errors;
        Curve(text).ComputeKeyReductionErrors(errors, 0.001, keepFlagged);
        std::string marks;
        // DBL_MAX marks a key that must stay; a smaller error means that it may be deleted.
        for (const double error : errors) marks += error == DBL_MAX ? 'K' : '.';
        return marks;
    };
    EXPECT_EQ(kept("0@0;1@10;2@20;3@30", false), "K..K");
    EXPECT_EQ(kept("linear,value:0@0;1@1;2@2;1@3;0@4", false), "K.K.K");
    EXPECT_EQ(kept("0@0;0@10;0.975@11;2@12;4@22", false), "KKKKK") << "it would bend the segments next to its own";
    EXPECT_EQ(kept("1@0;1!@5;1@9e8", true), "KK.");
    EXPECT_EQ(kept("1@0;1!@5;1@9e8", false), "K..");
}

TEST(Animation, ReductionKeepsItsToleranceWhereAStillCurveStartsToMove) {
    constexpr int kStill = 50, kEnd = 75;
    CGxAnimation curve;
    for (int t = 0; t <= kEnd; ++t) curve.nSetKey(2 * std::max(t - kStill, 0), t, 1);
    std::vector<double> errors;
    curve.ComputeKeyReductionErrors(errors, 1, true);
    // Deletion runs from the back so that the indices of the keys still to be visited stay right.
    for (size_t key = errors.size(); key-- > 0;)
        if (errors[key] < DBL_MAX) curve.DeleteKey(uint32_t(key));
    EXPECT_LT(curve.nGetKeyCount(), 10u);
    for (int t = 0; t <= kEnd; ++t) EXPECT_NEAR(curve.fEvaluate(t), 2 * std::max(t - kStill, 0), 1) << t;
}

TEST(SearchByTime, FindsWhatEachModeAsksFor) {
    const double times[] = {1, 2, 2, 3};
    const double* const elements[] = {times, times + 1, times + 2, times + 3};
    const std::pair<double, std::array<int, 5>> cases[] = {{0.5, {-1, 0, 0, -1, -1}}, {1.5, {-1, 1, 1, 0, 0}},
                                                           {2, {1, 3, 1, 0, 1}},      {2.5, {-1, 3, 3, 2, 2}},
                                                           {3, {3, -1, 3, 2, 3}},     {4, {-1, -1, -1, 3, 3}}};
    // The modes in order are exact, after, at or after, before, and at or before. Time 2 occurs
    // twice, and each mode that accepts an equal time finds the first of the two, index 1.
    for (const auto& [time, found] : cases)
        for (int mode = 0; mode < 5; ++mode)
            EXPECT_EQ(nGxSearchByTime(&time, elements, 4, EGxSearchMode(mode), [](auto* t) { return *t; }), found[mode])
                << time << " in mode " << mode;
}

Tinctora::CGxRef<CGxFloatingWindow> ReadWindow(const CGxString& children, bool straightEdges = false) {
    CGxXMLFile reader;
    reader.bOpen("<w>" + children + "</w>", false);
    reader.bReadChild();
    return CGxFloatingWindow::bReadXML(reader, straightEdges);
}

TEST(FloatingWindow, EdgesLieAtTheirShareOfTheWidth) {
    const char* const text = "<x><y>1</y></x><RightEye><left>10</left><top>5</top><right>20</right></RightEye>";
    const int32_t size[] = {1000, 120};
    double edges[4], factors[2];
    ReadWindow(text)->GetEdges(size, edges, factors, CGxFloatingWindow::kRightEye);
    // Edges are shares of the width 1000 less a half: 10 percent gives 99.5, the top value too is
    // 5 percent of the width, and right counts from the far side. Straight edges take the first of
    // each pair for both ends.
    EXPECT_EQ(std::vector(edges, edges + 4), (std::vector{99.5, 49.5, 799.5, 999.5}));
    EXPECT_NEAR(factors[0], 130.0 / 120, 1e-12);
    ReadWindow(text, true)->GetEdges(size, edges, factors, CGxFloatingWindow::kRightEye);
    EXPECT_EQ(std::vector(edges, edges + 4), (std::vector{99.5, 99.5, 799.5, 799.5}));
    ReadWindow(text)->GetEdges(size, edges, factors, CGxFloatingWindow::kLeftEye);
    EXPECT_EQ(std::vector(edges, edges + 4), (std::vector{-0.5, -0.5, 999.5, 999.5}));

    EXPECT_TRUE(ReadWindow(text)->bIsActive());
    EXPECT_FALSE(ReadWindow("")->bIsActive());
    EXPECT_FALSE(ReadWindow("<lefteye><topleft>ten</topleft></lefteye>"));
}

TEST(FloatingWindow, KeysAreFoundByTimeAndSurviveTextAndUndo) {
    CGxFloatingWindow window;
    window.SetTime(4);
    window.SetValue(2, 30); // this curve alone has a key here
    window.SetTime(10);
    window.ToggleKey();
    window.SetValue(0, 8);
    window.SetTime(5);
    double held = -1;
    // The key at 10 is still a held one, so time 5 shows the value 0 without a key of its own.
    // After the second toggle the segment is interpolated and has no such value.
    EXPECT_TRUE(window.bGetKeyValue(held) && held == 0);
    window.SetTime(10);
    window.ToggleKey();
    window.MoveKey(10, 20);
    EXPECT_FALSE(window.bHasKeyAtTime() || window.bGetKeyValue(held));
    uint32_t kind = 9;
    EXPECT_EQ(window.fGetNextKeyTime(0, kind), 20);
    EXPECT_EQ(kind, GxKeyKind::kInterpolated);

    const auto textOf = [](const CGxFloatingWindow& of) {
        CGxString text;
        of.WriteXML(text, 2);
        return text;
    };
    const CGxString text = textOf(window);
    EXPECT_EQ(textOf(*ReadWindow(text)), text);
    EXPECT_EQ(test_support::Python("import sys, xml.etree.ElementTree as E\n"
                                   "print(E.fromstring(sys.stdin.read()).find('lefteye/topright').text)",
                                   ("<w>" + text + "</w>").pcGetText()),
              "\"finite-diff,value:0!@0;30!@4;30@20\"\n");

    const auto snapshot = Tinctora::CGxRef<CGxUndoData>::Adopt(window.poGetUndoData());
    window.DeleteKey(20);
    EXPECT_EQ(TextOf(window.GetCurve(2)), "finite-diff,value:0!@0;30!@4");
    window.poSetUndoData(snapshot.poGet());
    EXPECT_EQ(textOf(window), text);
    {
        struct : IGxKeyframeEditor {
            void OnChanged() override {}
        } editor;
        window.SetEditor(&editor);
        // The snapshot is taken while an editor is set and restored after it is taken off; it must
        // not bring back a pointer to an object that is about to end.
        const auto whileItWasOpen = Tinctora::CGxRef<CGxUndoData>::Adopt(window.poGetUndoData());
        window.SetEditor(nullptr);
        window.poSetUndoData(whileItWasOpen.poGet());
        EXPECT_EQ(window.poGetEditor(), nullptr) << "it has closed";
    }
    window.ShiftKeyTimes(-10);
    // One key remains, at the time of the first, with the value at the current time: the shift has
    // put 8 at 10, where the window stands.
    window.RemoveAnimation();
    EXPECT_EQ(TextOf(window.GetCurve(0)), "finite-diff,value:8!@-10");
}

TEST(DistributorThreads, ListenersHearInOrderAndOneThatThrowsLeavesTheLocksFree) {
    std::string heard;
    struct SListener : CGxTypedNotify {
        SListener(std::string& heard, char name) : heard(heard), name(name) {}
        void OnObjectChanged(CGxRunTimeTypeInfo*) override { heard += name; }
        void OnObjectDestroyed(CGxRunTimeTypeInfo*) override { throw name; }
        std::string& heard;
        char name;
    } a(heard, 'a'), b(heard, 'b');
    CGxTypedNotifyDistributor distributor;
    distributor.AddListener(&a);
    distributor.AddListener(&b);
    distributor.BroadcastChanged(nullptr);
    distributor.OnObjectChangedExcept(nullptr, &b);
    EXPECT_THROW(distributor.BroadcastDestroyed(nullptr), char);
    // Another thread has to remove the listener: a lock left held by the throw would block it,
    // while the same thread might pass through a recursive lock.
    std::thread([&] { distributor.RemoveListener(&a); }).join();
    {
        const std::jthread other([&] { distributor.BroadcastChanged(nullptr); });
        distributor.BroadcastChanged(nullptr);
    }
    EXPECT_EQ(heard, "ababb");
}

TEST(GuidText, ComesBackInLowerCaseAndABadOneIsNew) {
    EXPECT_EQ(GxGuidToString(GxGuidFromString("0123ABCD-00EF-4567-89AB-CDEF01234567")),
              "0123abcd-00ef-4567-89ab-cdef01234567");
    EXPECT_EQ(GxGuidFromString(""), SGxGUID());
    // Unreadable text gets a fresh value at each call, so two results differ.
    EXPECT_NE(GxGuidFromString("nonsense"), GxGuidFromString("nonsense"));
}

} // namespace
} // namespace AnimationTest
