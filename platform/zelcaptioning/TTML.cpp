/*
 * Turns a TTML document into a list of cues with the SAX2 reader of Xerces. The parser calls the
 * handler for each tag and piece of text; a stack of time spans gives each open element its
 * absolute begin and end, and text is gathered while a paragraph is open. The cues reach the track
 * list only after the whole document has parsed, so a failure, thrown as std::runtime_error,
 * leaves the tracks as they were.
 */
#include "zelcaptioning/Captioning.h"

#include "zelcore/Strings.h"

#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/sax2/Attributes.hpp>
#include <xercesc/sax2/DefaultHandler.hpp>
#include <xercesc/sax2/SAX2XMLReader.hpp>
#include <xercesc/sax2/XMLReaderFactory.hpp>
#include <xercesc/util/PlatformUtils.hpp>

#include <cmath>
#include <cstdio>
#include <optional>
#include <stdexcept>

namespace zelcaptioning {
namespace {

using namespace xercesc;

std::string ToText(const XMLCh* text) {
    return text ? zelcore::string::UTF16ToUTF8String(std::u16string(text)) : std::string();
}

/// What the document's head says of frames and ticks.
struct Clock {
    double mFrameRate = 30;
    double mTickRate = 1;

    /// Seconds of "00:01:02.5", "00:01:02:12" (frames) or "12.5s", with h, m, ms, f and t as other units.
    std::optional<double> GetSeconds(const std::string& time) const {
        double hours, minutes, seconds, frames = 0;
        // At 30 frames a second "00:01:02:12" is 62 + 12 / 30 = 62.4. With three parts the frames
        // stay 0. Fewer parts, as in "12.5s", go on to the form with a unit.
        const int parts = std::sscanf(time.c_str(), "%lf:%lf:%lf:%lf", &hours, &minutes, &seconds, &frames);
        if (parts >= 3) return hours * 3600 + minutes * 60 + seconds + frames / mFrameRate;
        double value;
        char unit[3] = {};
        // An empty text, as from a missing attribute, ends here without a time, and so does a
        // number without a unit.
        if (std::sscanf(time.c_str(), "%lf%2s", &value, unit) != 2) return {};
        const std::pair<std::string_view, double> kUnits[] = {
            {"h", 3600}, {"m", 60}, {"s", 1}, {"ms", 0.001}, {"f", 1 / mFrameRate}, {"t", 1 / mTickRate}};
        // The whole unit is compared, so "ms" is not taken for "m".
        for (const auto& [name, length] : kUnits) {
            if (name == unit) return value * length;
        }
        return {};
    }
};

/** Collects the paragraphs. Times inside an element count from its own begin. */
class Reader : public DefaultHandler {
public:
    std::vector<Cue> TakeCues() { return std::move(mCues); }
    bool IsTTML() const { return mIsTTML; }

    void startElement(const XMLCh*, const XMLCh* name, const XMLCh*, const Attributes& attributes) override {
        const std::string element = ToText(name);
        // Must come first, so that times on this very element already use its rates.
        if (element == "tt") ReadHead(attributes);
        if (element == "br" && mText) *mText += '\n';
        Span span = mSpans.empty() ? Span() : mSpans.back();
        const double outer = span.mBegin;
        // In a parent that begins at 10 s, begin="2s" end="5s" gives 12 to 15 s. A duration counts
        // from the element's own begin and wins over an end: with dur="5s" the span is 12 to 17 s.
        if (const auto begin = GetTime(attributes, "begin")) span.mBegin = outer + *begin;
        if (const auto end = GetTime(attributes, "end")) span.mEnd = outer + *end;
        if (const auto duration = GetTime(attributes, "dur")) span.mEnd = span.mBegin + *duration;
        mSpans.push_back(span);
        if (element == "p") mText.emplace();
    }

    void endElement(const XMLCh*, const XMLCh* name, const XMLCh*) override {
        if (ToText(name) == "p" && mText) {
            const auto toTime = [](double seconds) {
                return zelmediatypes::TickTime{std::llround(seconds * zelmediatypes::kTicksPerSecond)};
            };
            // The spans of inner elements are popped by now, so the last one is the paragraph's
            // own.
            const Span& span = mSpans.back();
            // A paragraph of nothing but white space has left no text and gives no cue.
            if (!mText->empty()) mCues.push_back({toTime(span.mBegin), toTime(span.mEnd), *mText, 0});
            mText.reset();
        }
        // Every start pushed a span, whatever the element, so every end must pop one.
        mSpans.pop_back();
    }

    /// White space counts as one blank, and as none at the start of a line.
    void characters(const XMLCh* characters, const XMLSize_t length) override {
        if (!mText) return;
        // The parser may deliver one text in several pieces; looking at the end of mText carries
        // the blank rule across them. Bytes of longer UTF-8 characters never equal these blanks.
        // "a \n b" becomes "a b".
        for (const char c : zelcore::string::UTF16ToUTF8String(std::u16string(characters, length))) {
            const bool isSpace = c == ' ' || c == '\n' || c == '\r' || c == '\t';
            const bool isFirst = mText->empty() || mText->back() == '\n' || mText->back() == ' ';
            if (!isSpace) {
                *mText += c;
            } else if (!isFirst) {
                *mText += ' ';
            }
        }
    }

    /// Entities could read other files or grow without end; TTML has no use for them.
    void startDTD(const XMLCh*, const XMLCh*, const XMLCh*) override {
        throw std::runtime_error("TTML with a document type");
    }
    void fatalError(const SAXParseException& error) override { throw std::runtime_error(ToText(error.getMessage())); }

private:
    struct Span {
        double mBegin = 0;
        double mEnd = 0;
    };

    static std::string GetValue(const Attributes& attributes, std::string_view name) {
        for (XMLSize_t i = 0; i < attributes.getLength(); ++i) {
            if (ToText(attributes.getLocalName(i)) == name) return ToText(attributes.getValue(i));
        }
        return {};
    }
    std::optional<double> GetTime(const Attributes& attributes, std::string_view name) const {
        return mClock.GetSeconds(GetValue(attributes, name));
    }

    // The frame rate must be read before its multiplier, which scales it: 30 with "1000 1001"
    // gives about 29.97. Values that are missing or not above 0 leave the clock as it is, so no
    // time is divided by zero.
    void ReadHead(const Attributes& attributes) {
        mIsTTML = true;
        double rate, numerator, denominator;
        if (std::sscanf(GetValue(attributes, "frameRate").c_str(), "%lf", &rate) == 1 && rate > 0)
            mClock.mFrameRate = rate;
        if (std::sscanf(GetValue(attributes, "frameRateMultiplier").c_str(), "%lf %lf", &numerator, &denominator) ==
                2 &&
            numerator > 0 && denominator > 0) {
            mClock.mFrameRate *= numerator / denominator;
        }
        if (std::sscanf(GetValue(attributes, "tickRate").c_str(), "%lf", &rate) == 1 && rate > 0)
            mClock.mTickRate = rate;
    }

    Clock mClock;
    bool mIsTTML = false;
    std::vector<Span> mSpans; ///< of the elements that are open
    std::optional<std::string> mText;
    std::vector<Cue> mCues;
};

} // namespace

void SerializeInFromString(const std::string& text, CaptionTrackList& tracks, const zelmediatypes::TimeDisplay&,
                           int32_t, int32_t) {
    // Xerces must be initialized before its other calls; the static does this once, even when
    // threads arrive together.
    static const bool isReady = (XMLPlatformUtils::Initialize(), true);
    (void)isReady;
    const std::unique_ptr<SAX2XMLReader> parser(XMLReaderFactory::createXMLReader());
    Reader reader;
    parser->setContentHandler(&reader);
    parser->setErrorHandler(&reader);
    // Without this startDTD would not be called.
    parser->setLexicalHandler(&reader);
    parser->setFeature(XMLUni::fgXercesLoadExternalDTD, false);
    // Reads the text in place, so the text must outlive the parse.
    const MemBufInputSource source(reinterpret_cast<const XMLByte*>(text.data()), text.size(), "TTML");
    try {
        parser->parse(source);
    } catch (const XMLException& error) {
        throw std::runtime_error(ToText(error.getMessage()));
    }
    if (!reader.IsTTML()) throw std::runtime_error("no TTML");
    tracks.SetCaptionTrack(StreamFormat::kCEA608, std::make_shared<CaptionList>(reader.TakeCues()));
}

} // namespace zelcaptioning
