/*
 * Translates the operational pattern label of an MXF file, given as text, into a kind for the
 * program and a description for the user. Both public functions search the same constant table
 * through FindPattern(), so kind and description cannot disagree about whether a label is known. A
 * label that is not in the table is no error: it gets a kind and a text of its own. Nothing here
 * changes after start, apart from what the localizer may do.
 */
#include "FileModel/OperationalPatterns.h"

#include "zelcore/Strings.h"

#include <algorithm>
#include <iterator>
#include <string_view>

namespace Zarquin {

namespace {

// One row of the table. It only refers to its texts, which must therefore be literals or live as
// long as the program.
struct Pattern {
    // Compared character by character: two lower case hex digits per byte, with dots between. The
    // same label in upper case or without dots would not be found.
    std::u16string_view mLabel;
    OperationalPatternKind mKind;
    const char* mDescription; ///< key of the localised text
};

// There are no wildcards, so each variant of a pattern needs a row, even if only one byte differs.
// The Atom rows, for instance, have 02 as their eighth byte where the others have 01, and a label
// that differs just there counts as unknown. If a label stood here twice, the first row would win.
constexpr Pattern kPatterns[] = {
    {u"06.0e.2b.34.04.01.01.02.0d.01.02.01.10.00.00.00", kOpAtom,
     "$$$/Halvorn/Importers/Zarquin/DesckOP_ATOM_1TRACK_1CLIP=MXF-OP Atom (type: 1 Track 1 SourceClip)"},
    {u"06.0e.2b.34.04.01.01.02.0d.01.02.01.10.01.00.00", kOpAtom,
     "$$$/Halvorn/Importers/Zarquin/DesckOP_ATOM_1TRACK_NCLIP=MXF-OP Atom (type: 1 Track N SourceClips)"},
    {u"06.0e.2b.34.04.01.01.02.0d.01.02.01.10.02.00.00", kOpAtom,
     "$$$/Halvorn/Importers/Zarquin/DesckOP_ATOM_NTRACK_1CLIP=MXF-OP Atom (type: N Tracks 1 SourceClip)"},
    {u"06.0e.2b.34.04.01.01.02.0d.01.02.01.10.03.00.00", kOpAtom,
     "$$$/Halvorn/Importers/Zarquin/DesckOP_ATOM_NTRACK_NCLIP=MXF-OP Atom (type: N Tracks N SourceClips)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.00.00.00", kOp1a,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1A_SIAP=MXF OP1x (type: SingleItem AnyPackage)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.00.00", kOp1a,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1A_SISP=MXF OP1a (type: SingleItem SinglePackage)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.01.00", kOp1a,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1A_SISPUTSI=MXF OP1a (type: SingleItem SinglePackage UniTrack Stream "
     "Internal)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.03.00", kOp1a,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1A_SISPUTSE=MXF OP1a (type: SingleItem SinglePackage UniTrack Stream "
     "External)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.05.00", kOp1a,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1A_SISPUTNSI=MXF OP1a (type: SingleItem SinglePackage UniTrack NonStream "
     "Internal)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.07.00", kOp1a,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1A_SISPUTNSE=MXF OP1a (type: SingleItem SinglePackage UniTrack NonStream "
     "External)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.09.00", kOp1a,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1A_SISPMTSI=MXF OP1a (type: SingleItem SinglePackage MultiTrack Stream "
     "Internal)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.0b.00", kOp1a,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1A_SISPMTSE=MXF OP1a (type: SingleItem SinglePackage MultiTrack Stream "
     "External)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.0d.00", kOp1a,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1A_SISPMTNSI=MXF OP1a (type: SingleItem SinglePackage MultiTrack NonStream "
     "Internal)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.0f.00", kOp1a,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1A_SISPMTNSE=MXF OP1a (type: SingleItem SinglePackage MultiTrack NonStream "
     "External)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.00.00", kOp1b,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1B_SIGP=MXF OP1b (type: SingleItem GangedPackages)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.01.00", kOp1b,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1B_SIGPUTSI=MXF OP1b (type: SingleItem GangedPackages UniTrack Stream "
     "Internal)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.03.00", kOp1b,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1B_SIGPUTSE=MXF OP1b (type: SingleItem GangedPackages UniTrack Stream "
     "External)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.05.00", kOp1b,
     "$$$/Halvorn/Importers/Zarquin/Desc=MXF OP1b (type: SingleItem GangedPackages UniTrack NonStream Internal)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.07.00", kOp1b,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1B_SIGPUTNSE=MXF OP1b (type: SingleItem GangedPackages UniTrack NonStream "
     "External)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.09.00", kOp1b,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1B_SIGPMTSI=MXF OP1b (type: SingleItem GangedPackages MultiTrack Stream "
     "Internal)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.0b.00", kOp1b,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1B_SIGPMTSE=MXF OP1b (type: SingleItem GangedPackages MultiTrack Stream "
     "External)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.0d.00", kOp1b,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1B_SIGPMTNSI=MXF OP1b (type: SingleItem GangedPackages MultiTrack "
     "NonStream Internal)"},
    {u"06.0e.2b.34.04.01.01.01.0d.01.02.01.01.02.0f.00", kOp1b,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_1B_SIGPMTNSE=MXF OP1b (type: SingleItem GangedPackages MultiTrack "
     "NonStream External)"},
    {u"06.0e.2b.34.04.01.01.01.0e.06.02.01.40.01.09.00", kProxyPattern,
     "$$$/Halvorn/Importers/Zarquin/DescKOP_PDPROXY_UID=MXF PROXY (type: AV)"},
};

// Ends with a blank because the label itself is appended to the localised text.
constexpr const char* kUnknownDescription = "$$$/Halvorn/Importers/Zarquin/DesckOP_ATOM_Unknown=Unknown MXF OP: ";

// Returns null instead of the end of the table, so callers can test the pointer. A row that is
// found stays valid for good, since the table is constant.
const Pattern* FindPattern(const std::u16string& label) {
    const Pattern* pattern = std::ranges::find(kPatterns, label, &Pattern::mLabel);
    return pattern == std::end(kPatterns) ? nullptr : pattern;
}

} // namespace

// Labels outside the table, the empty one included, yield kOtherPattern. One that ends in
// 01.01.03.00.00 is such a case: the table has rows with 00, 01 and 02 in that place, but none
// with 03.
uint32_t GetOperationalPatternKind(const std::u16string& label) {
    const Pattern* pattern = FindPattern(label);
    return pattern ? pattern->mKind : kOtherPattern;
}

// For an unknown label the text ends with the label, so that the user can tell which pattern it
// was. The row holds only a key, and the lookup happens at each call, so nothing localised is
// stored here.
std::u16string GetOperationalPatternDescription(const std::u16string& label) {
    const auto& localizer = zelcore::config::Localizer::Get();
    const Pattern* pattern = FindPattern(label);
    return pattern ? localizer.Lookup(pattern->mDescription) : localizer.Lookup(kUnknownDescription) + label;
}

} // namespace Zarquin
