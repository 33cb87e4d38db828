/*
 * Checks the font engine wrappers against recorded function tables: which version of a table
 * receives a call, how the arguments are rearranged, and who owns what comes back. Each test sets
 * replies, calls a wrapper, then compares the recorded arguments and the reference counts. Where a
 * table is withheld, the same wrapper must fall back to an older table, return something empty or
 * throw. Outputs filled by an earlier call are often reused on purpose, to show whether a later
 * result or failure replaces them.
 */
#include "RecordingSet.h"

#include "font_engine/FNFamily.h"
#include "font_engine/FNNewText.h"
#include "font_engine/FNTextList.h"
#include "tables/FNNewTextInterfaceV2.h"
#include "tables/KUBStringInterface.h"

namespace recording {
namespace FontEngineWrappersTest {
namespace {

using V1 = FNFontDictInterface;
using V2 = FNFontDictInterfaceV2;

class FontEngineWrappers : public RecordingTest {
protected:
    const FNFontDict font{NewCounted(), kCounted};
    /// What the engine keeps, and lends.
    const ContainerRef lent{NewCounted()};
};

TEST_F(FontEngineWrappers, AFoundFontAndItsNameAreAdopted) {
    using I = FNFontSetInterface;
    const FNFontSet set(NewCounted(), kCounted);
    // Taken outside the inner scope, so that the name is destroyed before the atoms are counted
    // again.
    const Census before = TakeCensus();
    {
        StringAtomRef name("earlier");
        AnswerWithError(I::FindFont);
        EXPECT_EQ(MessageOf([&] { set.FindFont(1, 2, 3, 4, 5, 6, 7, name, 8, 9, 10, 11); }), "refused");
        // The caller's second argument travels behind the 9. After the refusal the name must keep
        // its old text.
        EXPECT_TRUE(Called(I::FindFont, kAny, set, 1, 3, 4, 5, 6, 7, kAny, 8, 9, 2, 10, 11));
        EXPECT_STREQ(name.GetCString(), "earlier");

        Answer(I::FindFontSimple, [](Handle, Word, Handle* found, Atom* atom, auto...) {
            *found = NewAdopted();
            *atom = Call(KUBStringInterface::NewStringAtom, "matched");
            return nullptr;
        });
        // A count of 1 shows that the new font was adopted; taking another reference would give 2
        // and leak the object.
        EXPECT_EQ(ReferenceCount(set.FindFontSimple(1, name, 2, 3, 4, 5).GetHandle()), 1);
        EXPECT_TRUE(Called(I::FindFontSimple, set, 1, kAny, kAny, 2, 3, 4, 5));
        EXPECT_STREQ(name.GetCString(), "matched");

        AnswerWith(I::FindFont, NewAdopted());
        EXPECT_TRUE(set.FindFont(1, 2, 3, 4, 5, 6, 7, name, 8, 9, 10, 11));
        // This answer supplies a font but no atom, so the name must lose "matched" and become
        // empty.
        EXPECT_FALSE(name);

        Withhold<V1>();
        // Without the first font table the found font cannot be wrapped. The engine has still
        // delivered an atom by then, and the census at the end requires it to be released.
        EXPECT_THROW(set.FindFontSimple(1, name, 2, 3, 4, 5), CKUBError);
        EXPECT_FALSE(name);
    }
    EXPECT_EQ(TakeCensus().atomReferences, before.atomReferences);
}

TEST_F(FontEngineWrappers, ALentFontIsRetainedOrElseNull) {
    const FNFamily family(NewCounted(), kCounted);
    Answer(FNFamilyInterface::GetNthFont, [&](Handle, const U64* n, Handle* found) {
        // The index arrives by pointer. For others than 3 the output stays null, which must give
        // an empty font and no exception.
        if (*n == 3) *found = lent.GetHandle();
        return nullptr;
    });
    EXPECT_FALSE(family.GetNthFont(2));
    const FNFontDict third = family.GetNthFont(3);
    // One reference belongs to the fixture and one to the returned font.
    EXPECT_EQ(ReferenceCount(lent.GetHandle()), 2);

    Withhold<FNBaseInterface>();
    // A font that cannot be retained must not be handed out, so the result is empty even though
    // the engine found one.
    EXPECT_FALSE(family.GetNthFont(3));
    // The failed fill has cleared the entry through which the wrappers above are released.
    StopWithholding();
    GetFNBaseProcs();
}

TEST_F(FontEngineWrappers, EachVersionGetsItsOwnArguments) {
    using T1 = FNNewTextInterface;
    using T2 = FNNewTextInterfaceV2;
    const FNFontInstance instance(NewCounted(), kCounted);
    const Matrix matrix{};
    // Run once with the newer tables and once without them, so both rounds start from identical
    // arguments.
    const auto callAll = [&] {
        FNFontDict::NewSizedStreamFont(font, lent, nullptr, 4, 5, instance, {7, -8, 9});
        FNNewText::NewText(font, &matrix, {}, 4, nullptr, 6, 7, 8, 9, {10, 11, 12}, {13, 14, 15});
        FNNewText::NewFontInstText(instance, &matrix, {}, 4, nullptr, 6, 7, 8, 9, {10, 11, 12}, {13, 14, 15});
        FNNewText::NewFontInstCPText(instance, &matrix, {}, 4, nullptr, 6, 7, 8, 9, {10, 11, 12}, {13, 14, 15});
        return std::pair{font.GetFullName(1, 2, 3, 4, 5), font.GetStyleName(1, 2, 3, 4, 5)};
    };
    // The pack carries 13, 14 and 15 for the newer table and is empty for the older one, whose
    // methods do not take them.
    const auto expectTexts = [&]<class T>(T, auto... extra) {
        for (const auto& [method, source] : {std::pair(T::NewText, font.GetHandle()),
                                             {T::NewFontInstText, instance.GetHandle()},
                                             {T::NewFontInstCPText, instance.GetHandle()}})
            EXPECT_TRUE(Called(method, source, &matrix, nullptr, 4, nullptr, 6, 7, 8, 9, 10, 11, 12, extra..., kAny));
    };
    // Non-zero only above the low byte, and it must still count as true. The error set for the
    // style name must read as false.
    AnswerWith(V2::GetFullName, Flag{0x100});
    AnswerWithError(V2::GetStyleName);
    EXPECT_EQ(callAll(), std::pair(true, false));
    EXPECT_TRUE(Called(V2::NewSizedStreamFont, kAny, font, lent, nullptr, 4, 5, instance, 7, -8, 9));
    expectTexts(T2{}, 13, 14, 15);
    EXPECT_TRUE(Called(V2::GetFullName, font, kAny, 1, 2, 3, 4, 5));
    EXPECT_TRUE(Called(V2::GetStyleName, font, kAny, 1, 2, 3, 4, 5));

    Withhold<V2>();
    Withhold<T2>();
    AnswerWith(V1::GetFullName, Flag{0});
    AnswerWith(V1::GetStyleName, Flag{1});
    EXPECT_EQ(callAll(), std::pair(false, true));
    // The older method ends at the instance; 7, -8 and 9 are dropped, just as the name getters
    // lose their 4 and 5.
    EXPECT_TRUE(Called(V1::NewSizedStreamFont, kAny, font, lent, nullptr, 4, 5, instance));
    expectTexts(T1{});
    EXPECT_TRUE(Called(V1::GetFullName, font, kAny, 1, 2, 3));
    EXPECT_TRUE(Called(V1::GetStyleName, font, kAny, 1, 2, 3));
    // The weight has no counterpart to fall back on in the older table, so the call throws.
    EXPECT_THROW(font.GetFontWeight(), CKUBError);
}

TEST_F(FontEngineWrappers, PresetsAndUnpackedRecordsReachTheEngine) {
    font.StreamForSWF(lent);
    EXPECT_TRUE(Called(V1::StreamForSWF, font, lent, 2, 0, 0, 0, 0, 0));

    const U32 elements[10] = {};
    const float points[2] = {};
    const StringAtomRef glyph("A");
    FNFontDict(font).SVGFontInfoAddGlyph(glyph, {elements, elements + 10, points}, 1, 2, 3, 4, 5, 6, 7);
    // The path is unpacked into a count and two pointers, and the first four numbers arrive as
    // floating point while the last three stay integers.
    EXPECT_TRUE(Called(V1::SVGFontInfoAddGlyph, font, kAny, glyph, 10, &points, &elements, 1., 2., 3., 4., 5, 6, 7));

    AnswerWith(V2::GetFontWeight, U32{700});
    EXPECT_EQ(font.GetFontWeight(), 700u);
    // No answer is set for the contrast, and the value expected then is this one and not 0.
    EXPECT_EQ(font.GetFontContrast(), 0x40000000u);
}

TEST_F(FontEngineWrappers, AFontTableLivesAsLongAsItsReference) {
    char bytes[] = "table";
    // The release callback is a plain function pointer and cannot capture, so the counter is
    // static. It is reset below in case the test is run repeatedly in one process.
    static int sReleases;
    sReleases = 0;
    Answer(V2::GetFontTable, [&](Handle, U32 tag, Buffer* data, Flag* found) -> Error {
        if (tag == 2) return NewTestError();
        // The assignment in the condition is intended: tag 0 reports a missing table and makes no
        // buffer, tag 1 makes one.
        if ((*found = tag)) *data = NewSharedBuffer(sizeof bytes, bytes, [](Bytes) { ++sReleases; });
        return nullptr;
    });
    SharedBufferRef table;
    EXPECT_TRUE(font.GetFontTable(1, table));
    // A failing call must leave the earlier table in place, with its bytes not yet released.
    EXPECT_THROW(font.GetFontTable(2, table), CKUBError);
    EXPECT_EQ(table.GetData(), bytes);
    EXPECT_EQ(table.GetSize(), sizeof bytes);
    EXPECT_EQ(sReleases, 0);

    // A table that is not found clears the reference, and dropping the last one runs the release
    // callback once.
    EXPECT_FALSE(font.GetFontTable(0, table));
    EXPECT_FALSE(table);
    EXPECT_EQ(sReleases, 1);
}

TEST_F(FontEngineWrappers, GlyphDescriptionsAreLent) {
    using T = _t_FNTextInterface;
    const StringAtomRef glyph("A");
    // Both outputs are lent, so the wrappers have to take references of their own: one more for
    // the atom and a second for the list.
    Answer(V1::Type3FontInfoGetNthGlyphInfo, [&](Handle, U64, Atom* atom, Word, Word, Handle* list, Word) {
        *atom = glyph.GetHandle();
        *list = lent.GetHandle();
        return nullptr;
    });
    StringAtomRef name;
    CQRMDisplayList description;
    const Census before = TakeCensus();
    font.Type3FontInfoGetNthGlyphInfo(1, name, 2, 3, description, 4);
    EXPECT_EQ(TakeCensus().atomReferences, before.atomReferences + 1);
    EXPECT_TRUE(Called(V1::Type3FontInfoGetNthGlyphInfo, font, 1, kAny, 2, 3, kAny, 4));
    EXPECT_STREQ(name.GetCString(), "A");
    EXPECT_EQ(ReferenceCount(lent.GetHandle()), 2);

    const FNText text(NewCounted());
    U32 count = 0;
    AnswerWith(T::GetNthType3GlyphDescV2, U32{5});
    text.GetNthType3GlyphDescV2(description, 1, 2, &count);
    EXPECT_TRUE(Called(T::GetNthType3GlyphDescV2, text, 1, 2, kAny, kAny));
    // Only the count was answered. The description from the previous call must be cleared, or it
    // would pass for the glyph asked for.
    EXPECT_FALSE(description);
    AnswerWithError(T::GetNthType3GlyphDesc);
    EXPECT_THROW(text.GetNthType3GlyphDesc(description, 1, 2, 3, 4, &count), CKUBError);
    EXPECT_TRUE(Called(T::GetNthType3GlyphDesc, text, 1, 2, 3, 4, kAny, kAny));
    // The refused call must leave the 5 from the call before it.
    EXPECT_EQ(count, 5u);

    AnswerWith(T::GetNthType3GlyphDesc, lent.GetHandle());
    text.GetNthType3GlyphDesc(description, 1, 2, 3, 4, &count);
    // Back at 2: the earlier description gave up its reference, and the new one took exactly one.
    EXPECT_EQ(ReferenceCount(lent.GetHandle()), 2);
}

TEST_F(FontEngineWrappers, TheImageOfATextComesFromAListThatIsGoneAfterwards) {
    using L = _t_FNTextListInterface;
    const FNText text(NewCounted());
    Handle list = nullptr;
    Answer(FNNewTextListInterface::NewTextList, [&](Handle, Handle* made) {
        *made = list = NewCounted();
        return nullptr;
    });
    Answer(L::GetTextImage, [&](Handle, Word, Word, U32, Handle* picture, Flag* flag, Word) {
        *picture = lent.GetHandle();
        *flag = 0x100;
        return nullptr;
    });
    CQRMImage image;
    bool drawn = false;
    // Captures its outputs by reference, so the later failing calls work on the image and flag
    // that the first one filled.
    const auto draw = [&] { FNTextList::GetTextImage(text, image, 1, 2, 3, drawn, 4); };
    draw();
    EXPECT_TRUE(Called(FNNewTextListInterface::NewTextList, text, kAny));
    EXPECT_TRUE(Called(L::GetTextImage, list, 1, 2, 3, kAny, kAny, 4));

    AnswerWithError(L::GetTextImage);
    EXPECT_EQ(MessageOf(draw), "refused");
    Withhold<L>();
    // A list is still created, but without its table it cannot be wrapped.
    EXPECT_EQ(MessageOf(draw), "invalid container");
    // Neither failure may touch the results of the first call.
    EXPECT_TRUE(drawn);
    EXPECT_EQ(image.GetHandle(), lent.GetHandle());
}

} // namespace
} // namespace FontEngineWrappersTest
} // namespace recording
