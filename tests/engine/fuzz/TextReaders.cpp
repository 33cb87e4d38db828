/*
 * Runs arbitrary bytes through the text parsers of the services, one reader for each kind of text.
 * Where a parsed value can be written again, the reader writes it, parses the result and requires
 * the same value; elsewhere it calls the parser and the functions that use its result, so that
 * crashes and bad bounds show. Input that a parser rejects ends the run quietly, while a broken
 * requirement aborts the process.
 */
#include "FuzzTarget.h"

#include "services/GxCropSpecification.h"
#include "services/GxError.h"
#include "services/GxLocalizationDictionary.h"
#include "services/GxPropertyList.h"
#include "services/GxResampleSpecification.h"
#include "services/GxValue.h"
#include "services/GxVariableExpander.h"
#include "services/GxXMLFile.h"

#include <cstdlib>

namespace {

using Samples = std::vector<std::string>;
using namespace std::string_literals;

// Aborts instead of using assert, so the check also holds in builds that define NDEBUG.
void Require(bool condition) {
    if (!condition) std::abort();
}

/// A list that was read is written, and must come back the same.
void CheckWrittenForm(const CGxPropertyList& list) {
    // WriteXML gives child elements without a parent, so they are wrapped in one here; bReadChild
    // then steps to its first child before the list is read.
    CGxString text = "<p>";
    list.WriteXML(text, 0);
    CGxXMLFile reader;
    std::unique_ptr<CGxError> error;
    Require(reader.bOpen(text + "</p>", false) && reader.bReadChild());
    const auto again = CGxPropertyList::poReadXML(reader, error);
    Require(again && again->nGetChecksum("") == list.nGetChecksum(""));
}

void ReadTags(std::string_view bytes) {
    CGxXMLFile reader;
    reader.bOpen(CGxString(bytes), false);
    for (;;) {
        std::unique_ptr<CGxPropertyList> list;
        std::unique_ptr<CGxError> error;
        try {
            const bool isStartTag = reader.bReadChild();
            // The loop ends here or at a parse error. The position moves on through bReadChild,
            // and also through bSkipElement and poReadXML, which consume whole elements.
            if (reader.bIsEndOfText()) return;
            reader.sGetValue();
            if (isStartTag && reader.bIsTag("skip")) reader.bSkipElement();
            if (isStartTag && reader.nGetTagCRC() == nGxHashName("properties"))
                list = CGxPropertyList::poReadXML(reader, error);
        } catch (const CGxXMLParseError&) {
            return;
        }
        if (list) CheckWrittenForm(*list);
        if (error) error->sGetHTMLText();
    }
}

const fuzz::Reader kTags('x', ReadTags, [] {
    return Samples{"<?xml ?>\r\n<a><!-- c --><skip><b> 1 </b></skip><properties><property><name>\"a&amp;\"</name>"
                   "<value>1</value><weak>on</weak></property></properties></a>"};
});

void ReadDictionary(std::string_view bytes) {
    CGxLocalizationDictionary dictionary;
    dictionary.bLoad(fuzz::AsFile(bytes).c_str());
    dictionary.sLocalize("$$$/A=%d% of %5s");
    CGxString markup(bytes);
    dictionary.LocalizeQuotedKeys(markup);
}

const fuzz::Reader kDictionaries('d', ReadDictionary, [] {
    return Samples{"\xEF\xBB\xBF$$$/A=%d\\x41\\n\r\n\"$$$/B=\\\"%s\\\"\"", "\xFF\xFE$\0$\0$\0/\0=\0\x3C\xD8\xAC\xDF"s,
                   "\xFE\xFF\0$\0$\0$\0/\0="s, "\xFF\xFE\0\0$\0\0\0"s, "\0\0\xFE\xFF\0\0\0$"s};
});

/// The first line is the value of the properties, and the frame rate.
void ReadVariables(std::string_view bytes) {
    struct : CGxVariableExpander {
        void AdjustVariable(const CGxString&, CGxString&) override {}
    } expander;
    CGxString text(bytes), value;
    // For the first sample this takes "25" out of the text: all three properties then hold 25, and
    // the same text read as a number gives a frame rate of 25.
    text.bExtractToken("\n", value);
    CGxPropertyList values;
    for (const char* name : {"Src.FrameIndex", "Src.TimeCode", "TimeLine.Position"})
        values.AddValue(std::make_unique<CGxValue>(name, value));
    expander.ExpandVariables(text, values, value.fGetDouble());
    CGxVariableExpander::RemoveVariables(text);
}

const fuzz::Reader kVariables('v', ReadVariables, [] {
    return Samples{"25\na{Src.FrameIndexPadded.6}{TimeLine.TimeCode + 3}{TimeLine.FrameRate}{__All}",
                   "01:02:03:04 (25 fps)\n{Src.TimeCodeFrames-1}{General.RenderStartDateDay}{"};
});

void ReadColor(std::string_view bytes) {
    uint32_t color = 0, again = 0;
    // Colours are compared as numbers, not as text, because several spellings can mean one colour:
    // 16744448 is FF8000 in decimal.
    if (CGxString(bytes).bGetColor(color)) Require(CGxString(CGxColor{color}).bGetColor(again) && again == color);
}

const fuzz::Reader kColors('c', ReadColor, [] {
    return Samples{"255,128,0", "1.0, 0.5, 0x00, 64", "FF8000", "16744448", "transparent light blue"};
});

void ReadBinary(std::string_view bytes) {
    const CGxString text(bytes);
    std::vector<uint8_t> data(text.nGetBinarySize()); // exactly, so that the sanitizer sees a byte too many
    if (!text.bGetBinary(data.data(), data.size())) return;
    // Both written forms must give back the same bytes, whichever form the input had.
    for (const bool asHex : {false, true}) {
        CGxString written;
        written.SetBinary(data.data(), data.size(), asHex);
        std::vector<uint8_t> again(written.nGetBinarySize());
        Require(written.bGetBinary(again.data(), again.size()) && again == data);
    }
}

const fuzz::Reader kBinaryTexts('b', ReadBinary, [] {
    Samples samples = {"01abFF"};
    // Lengths 3, 4 and 5 leave the remainders 0, 1 and 2 on division by three, which matters to a
    // text form that packs bytes in threes.
    for (const unsigned size : {3, 4, 5}) {
        CGxString text;
        text.SetBinary("bytes", size, false);
        samples.emplace_back(text.View());
    }
    return samples;
});

/// The sizes have no meaning but to reach the ends of every division and sum.
constexpr uint32_t kSizes[] = {0, 1, 1080, INT32_MAX, UINT32_MAX};

void ReadCrop(std::string_view bytes) {
    CGxString text(bytes), message;
    uint32_t position;
    const auto crop = CGxCropSpecification::poParse(text, position, message);
    if (!crop) return;
    crop->Format();
    // The copy is made before the assignment, so it keeps the old next pointer and the chain gains
    // one link instead of becoming a loop.
    crop->next = std::make_shared<CGxCropSpecification>(*crop);
    for (const uint32_t width : kSizes) {
        CGxRect kept;
        crop->Resolve(width, 1080, kept, true);
        crop->Resolve(width, 1080, kept, false);
        // The width is widened to 64 bits because UINT32_MAX does not fit a signed 32-bit number.
        Require(kept.left >= 0 && kept.top >= 0 && kept.right <= int64_t{width} && kept.bottom <= 1080);
    }
}

const fuzz::Reader kCrops('r', ReadCrop, [] {
    return Samples{"l10% t5 r1e3 b.5 w16:h9", "10 20 30% 40 -next", "16:9"};
});

void ReadScale(std::string_view bytes) {
    CGxString text(bytes), message;
    uint32_t position, width, height;
    const auto scale = CGxResampleSpecification::poParse(text, position, message);
    if (!scale) return;
    scale->Format();
    for (const uint32_t sourceWidth : kSizes) scale->Resolve(sourceWidth, 1080, width, height);
}

const fuzz::Reader kScales('z', ReadScale, [] { return Samples{"fit W50% H1e3", "0 540 -next"}; });

} // namespace
