/*
 * Checks that a label in dotted text gives the right kind of operational pattern and the right
 * description, for known labels and an unknown one.
 */
#include "FileModel/OperationalPatterns.h"

#include <gtest/gtest.h>

namespace OperationalPatternsTest {
using namespace Zarquin;

TEST(OperationalPatterns, LabelsHaveKindAndDescription) {
    struct Case {
        const char16_t* label;
        uint32_t kind;
        const char16_t* description;
    };
    const Case cases[] = {
        {u"06.0e.2b.34.04.01.01.02.0d.01.02.01.10.00.00.00", kOpAtom, u"MXF-OP Atom (type: 1 Track 1 SourceClip)"},
        {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.09.00", kOp1a,
         u"MXF OP1a (type: SingleItem SinglePackage MultiTrack Stream Internal)"},
        {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.05.00", kOp1b,
         u"MXF OP1b (type: SingleItem GangedPackages UniTrack NonStream Internal)"},
        {u"06.0e.2b.34.04.01.01.01.0e.06.02.01.40.01.09.00", kProxyPattern, u"MXF PROXY (type: AV)"},
        // OP1a counts only in the first version of the register.
        {u"06.0e.2b.34.04.01.01.02.0d.01.02.01.01.01.09.00", kOtherPattern,
         u"Unknown MXF OP: 06.0e.2b.34.04.01.01.02.0d.01.02.01.01.01.09.00"},
    };
    // The second and the last label differ in the eighth byte alone, 01 against 02. That is enough
    // to turn kOp1a into kOtherPattern, whose description repeats the label. The OP-Atom label has
    // 02 there and is known all the same.
    for (const Case& test : cases) {
        EXPECT_EQ(GetOperationalPatternKind(test.label), test.kind);
        EXPECT_EQ(GetOperationalPatternDescription(test.label), test.description);
    }
}
} // namespace OperationalPatternsTest
