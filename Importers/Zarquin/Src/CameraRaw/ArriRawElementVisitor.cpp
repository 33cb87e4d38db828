/*
 * Copies single metadata values into an ArriRawPictureEssenceDescriptor. One constexpr table ties
 * an element name and its expected SDK type to the setter that takes the value, and both entry
 * points search it through FindField. VisitValue works on the element whose name is in
 * mElementName, while applyElementByName takes a parsed metadata element together with its name. A
 * name that the table lacks, or a value of another type, leaves the descriptor as it was and
 * raises no error.
 */
#include "CameraRaw/ArriRawElementVisitor.h"

#include "CameraRaw/ArriRawMetaDataHelper.h"
#include "zelcore/Trace.h"

#include <algorithm>

using namespace MSDK::Pro;
using namespace Types;
using Descriptor = ArriRawPictureEssenceDescriptor;

namespace {

/// An element that the descriptor knows.
struct Field {
    std::string_view name;
    // The type as spelled in the FIELD entry. applyElementByName compares this text, so renaming a
    // type in the table also affects that test.
    std::string_view type;
    bool (*isOfType)(const SimpleDataType&);
    // Casts without a check, so it may only be called after isOfType has returned true for the
    // same value. For "Instance UID" and "Linked Track ID" the statement is empty: they count as
    // known but store nothing.
    void (*store)(Descriptor&, const SimpleDataType&);
};

// `statement` stores `value` in `to`.
#define FIELD(name, Type, statement)                                                                                   \
    {                                                                                                                  \
        name, #Type, [](const SimpleDataType& any) { return dynamic_cast<const Type*>(&any) != nullptr; },             \
            [](Descriptor& to, const SimpleDataType& any) {                                                            \
                [[maybe_unused]] const Type& value = static_cast<const Type&>(any);                                    \
                statement;                                                                                             \
            }                                                                                                          \
    }

/// The names are the dictionary's, with and without blanks.
constexpr Field kFields[] = {
    FIELD("Instance UID", UUID, ),
    FIELD("Linked Track ID", UInt32, ),
    FIELD("SampleRate", Rational, to.sampleRate(&value)),
    FIELD("Container Duration", Length, to.containerDuration(&value)),
    FIELD("Essence Container", UniversalLabel, to.essenceContainer(&value)),
    FIELD("Picture Essence Coding", UniversalLabel, to.pictureEssenceCoding(&value)),
    FIELD("Stored Width", UInt32, to.storedWidth(&value)),
    FIELD("Stored Height", UInt32, to.storedHeight(&value)),
    FIELD("StoredF2Offset", Int32, to.storedF2Offset(&value)),
    FIELD("SampledWidth", UInt32, to.sampledWidth(&value)),
    FIELD("Sampled Height", UInt32, to.sampledHeight(&value)),
    FIELD("SampledXOffset", Int32, to.sampledXOffset(&value)),
    FIELD("SampledYOffset", Int32, to.sampledYOffset(&value)),
    FIELD("DisplayWidth", UInt32, to.displayWidth(&value)),
    FIELD("DisplayHeight", UInt32, to.displayHeight(&value)),
    FIELD("DisplayXOffset", Int32, to.displayXOffset(&value)),
    FIELD("DisplayYOffset", Int32, to.displayYOffset(&value)),
    FIELD("DisplayF2Offset", Int32, to.displayF2Offset(&value)),
    FIELD("Aspect Ratio", Rational, to.aspectRatio(&value)),
    FIELD("Image Start Offset", UInt32, to.imageStartOffset(&value)),
    FIELD("Image End Offset", UInt32, to.imageEndOffset(&value)),
    FIELD("Bayer Pattern", UInt32, to.bayerPattern(value)),
    FIELD("Component Depth", UInt32, to.componentDepth(value)),
    FIELD("PaddingBits", Int16, to.paddingBits(value)),
    FIELD("ScanningDirection", Orientation, to.scanningDirection(value)),
};

#undef FIELD

// Compares the whole name, blanks and case included: "Sampled Height" is found, "SampledHeight" is
// not. A known name whose value has another dynamic type also gives null, which is what makes the
// static_cast in store valid.
const Field* FindField(std::string_view name, const SimpleDataType& value) {
    const Field* field = std::ranges::find(kFields, name, &Field::name);
    return field != std::end(kFields) && field->isOfType(value) ? field : nullptr;
}

} // namespace

// Traces the value before the lookup, so elements that the table does not know show up in the
// trace too. mElementName has to name the current element by then.
void ArriRawElementVisitor::VisitValue(std::string_view type, const SimpleDataType& value) {
    ZEL_TRACE("Zarquin", 8, "<Name " << mElementName << "/>");
    ZEL_TRACE("Zarquin", 8, MXFUtils::DescribeValue(type, value));
    if (const Field* field = FindField(mElementName, value)) field->store(*mTarget, value);
}

void ArriRawMetaDataHelper::applyElementByName(std::shared_ptr<Descriptor> target, const Metadata::Element& element,
                                               std::u16string name) {
    // Elements that are not simple, and simple ones without a value, end up as a null field and
    // are ignored.
    const auto* simple = dynamic_cast<const Metadata::SimpleElement*>(&element);
    const SimpleDataType* value = simple ? simple->value() : nullptr;
    // The converted name is a temporary, which is enough because the result points into kFields
    // and not into the name.
    const Field* field = value ? FindField(Utils::wstringToString(name), *value) : nullptr;
    if (!field) return;
    // Labels are traced here but not stored, so this path leaves essenceContainer and
    // pictureEssenceCoding of the target alone. VisitValue does store them.
    if (field->type != "UniversalLabel") field->store(*target, *value);
    ZEL_TRACE("Zarquin", 8, "\t\t" << MXFUtils::DescribeValue(field->type, *value));
}
