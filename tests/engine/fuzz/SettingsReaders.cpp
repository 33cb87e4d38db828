/*
 * Checks the readers of stored settings, time codes and GUIDs against rules about their results,
 * not just for crashes. Require turns a broken rule into an abort, which the fuzzer reports. The
 * settings go through a load, a save and a second load of the same text, and time codes and GUIDs
 * are written as text and read again, where they must give the same value.
 */
#include "FuzzTarget.h"

#include "services/GxGUID.h"
#include "services/GxStorageXMLFile.h"
#include "services/GxXMLFile.h"
#include "services/GxXMLObject.h"

#include <cstdlib>

namespace {

// Unlike assert, this check stays in builds that define NDEBUG.
void Require(bool condition) {
    if (!condition) std::abort();
}

/// Makes an object of any well-formed content, so that a leak or a second release shows.
class Thing final : public IGxXMLObject, public IGxXMLObjectFactory {
public:
    void WriteXML(CGxString&, uint32_t) const override {}
    IGxXMLObject* Clone() const override { return new Thing; }
    // Only objects from new may be released. The factory in ReadSettings is a local variable and
    // must never get this call.
    void Release() override { delete this; }

    IGxXMLObject* poReadXML(CGxXMLFile& reader) override {
        // An element without a child gives no object. Otherwise one child is skipped, whatever it
        // holds.
        if (!reader.bReadChild()) return nullptr;
        reader.bSkipElement();
        return Clone();
    }
};

void ReadAsEveryType(const CGxValue& value) {
    uint8_t bytes[8];
    value.bGetBinary(bytes, sizeof bytes, 0);
    value.nGetColor(0);
    value.nGetUInt64(0);
    value.dGetDouble(0);
    value.GetIntQuad({});
    value.GetTimeCode({});
}

void ReadSettings(std::string_view bytes) {
    CGxString text(bytes);
    Thing factory;
    // The store gets the address of the text, so bSave writes to it and the following bLoad reads
    // what was saved.
    CGxStorageXMLFile store(&text, "values", true);
    store.RegisterFactory("Thing", &factory);
    store.SetInt("Before", 1);
    // A failed load must leave the store as it was, with the one value that was set before.
    if (!store.bLoad()) return Require(store.nGetCount() == 1 && store.nGetInt("Before", 0) == 1);

    for (uint32_t i = 0; i < store.nGetCount(); ++i) ReadAsEveryType(*store.poGetValueAt(i));
    // The factory is taken out before the round trip, so the second load meets Thing elements with
    // no factory for them.
    store.RegisterFactory("Thing", nullptr);
    Require(store.bSave(bytes.size() % 2 != 0) && store.bLoad());
}

std::vector<std::string> GetSettings() {
    return {"<?xml version=\"1.0\" ?>\n\n<values>\n  <A>\n    <x10>\"1,2,3,4\"</x10>\n    <x9>01AB </X9 >\n  </A>\n"
            "<!-- note --><Start kind='a'>\"01:02:03:04 (25 fps) &quot;\"</Start>\n"
            "<Thing><a.b>\"1\"</a.b></Thing><Thing><c>2</c></Thing></values>\n"};
}

void ReadTimeCode(std::string_view bytes) {
    const CGxString text(bytes);
    const CGxTimeCode digits = CGxTimeCode::FromDigitText(text, 25, false);
    const CGxTimeCode decimal = CGxTimeCode::FromDecimalText(text, 30, true);
    CGxTimeCode read = CGxTimeCode::FromFormattedText(text, 0, false);
    // Only a time code without an error has to survive being written with its rate and read again.
    if (!read.bHasError())
        Require(CGxTimeCode::FromFormattedText(read.sFormat(CGxTimeCode::kWithRate), 0, false).nGetBCD() ==
                read.nGetBCD());

    CGxTimeCode::FromPackedFrames(((read + digits) - decimal).nGetPackedFrames());
    read.AddSeconds(static_cast<uint32_t>(decimal.nGetFrames()));
    // Takes off a whole day of frames at the time code's own rate, which leads the subtraction
    // across midnight.
    read -= CGxTimeCode::nGetFramesPerDay(read.dGetFPS(), read.bIsDropFrame());
}

std::vector<std::string> GetTimeCodes() {
    return {"-01:02:03:04 (30 fps, DropFrame)", "23:59:59:00 (33554432 fps)", "0:0:0:1 1e300fps", "+1020304"};
}

void ReadGUID(std::string_view bytes) {
    CGxGUID read, again;
    // A text that is no GUID must leave the value at its default, with no part of it filled in.
    if (!read.bParse(CGxString(bytes))) return Require(read.GetValue() == SGxGUID());
    Require(again.bParse(CGxGUID(read.GetValue()).sGetString()) && again.GetValue() == read.GetValue());
}

std::vector<std::string> GetGUIDs() { return {"6BA7B810-9dad-11d1-80b4-00c04fd430c8"}; }

const fuzz::Reader gSettings('S', ReadSettings, GetSettings);
const fuzz::Reader gTimeCode('T', ReadTimeCode, GetTimeCodes);
const fuzz::Reader gGUID('U', ReadGUID, GetGUIDs);

} // namespace
