/*
 * Turns metadata values into short tagged text for the debug trace. The visit overloads reduce
 * each value type to one call of VisitValue, with the type's name beside the value.
 * TextPrintVisitor's VisitValue has DescribeValue make the text and writes it to the trace;
 * DescribeValue itself keeps no state and does no tracing.
 */
#include "TextPrintVisitor.h"

#include "zelcore/Debug.h"

namespace MXFUtils {

using namespace MSDK::Pro;

// The name travels as text because VisitValue takes the value as a SimpleDataType, which no longer
// tells the static type. A further type therefore needs an overload of its own with the matching
// name.
void PrintedValueVisitor::visit(const Types::StrongReference& value) { VisitValue("StrongReference", value); }
void PrintedValueVisitor::visit(const Types::WeakReference& value) { VisitValue("WeakReference", value); }
// Passed on like the rest; it is DescribeValue that leaves out the content.
void PrintedValueVisitor::visit(const Types::Unknown& value) { VisitValue("Unknown", value); }
void PrintedValueVisitor::visit(const Types::UUID& value) { VisitValue("UUID", value); }
void PrintedValueVisitor::visit(const Types::UTF8String& value) { VisitValue("UTF8String", value); }
void PrintedValueVisitor::visit(const Types::UTF16String& value) { VisitValue("UTF16String", value); }
void PrintedValueVisitor::visit(const Types::UTF16& value) { VisitValue("UTF16", value); }
void PrintedValueVisitor::visit(const Types::UniversalLabel& value) { VisitValue("UniversalLabel", value); }
void PrintedValueVisitor::visit(const Types::UMID64& value) { VisitValue("UMID64", value); }
void PrintedValueVisitor::visit(const Types::UMID32& value) { VisitValue("UMID32", value); }
void PrintedValueVisitor::visit(const Types::UInt8& value) { VisitValue("UInt8", value); }
void PrintedValueVisitor::visit(const Types::UInt64& value) { VisitValue("UInt64", value); }
void PrintedValueVisitor::visit(const Types::UInt32& value) { VisitValue("UInt32", value); }
void PrintedValueVisitor::visit(const Types::UInt16& value) { VisitValue("UInt16", value); }
void PrintedValueVisitor::visit(const Types::SignalStandard& value) { VisitValue("SignalStandard", value); }
void PrintedValueVisitor::visit(const Types::Rational& value) { VisitValue("Rational", value); }
void PrintedValueVisitor::visit(const Types::Position& value) { VisitValue("Position", value); }
void PrintedValueVisitor::visit(const Types::Orientation& value) { VisitValue("Orientation", value); }
void PrintedValueVisitor::visit(const Types::LocalTag& value) { VisitValue("LocalTag", value); }
void PrintedValueVisitor::visit(const Types::Length& value) { VisitValue("Length", value); }
void PrintedValueVisitor::visit(const Types::ISO8String& value) { VisitValue("ISO8String", value); }
void PrintedValueVisitor::visit(const Types::ISO7String& value) { VisitValue("ISO7String", value); }
void PrintedValueVisitor::visit(const Types::Int8& value) { VisitValue("Int8", value); }
void PrintedValueVisitor::visit(const Types::Int64& value) { VisitValue("Int64", value); }
void PrintedValueVisitor::visit(const Types::Int32& value) { VisitValue("Int32", value); }
void PrintedValueVisitor::visit(const Types::Int16& value) { VisitValue("Int16", value); }
void PrintedValueVisitor::visit(const Types::Boolean& value) { VisitValue("Boolean", value); }
void PrintedValueVisitor::visit(const Types::AUID& value) { VisitValue("AUID", value); }

// A Boolean whose text is "true" comes out as its type name, a space and that text between the
// brackets. For an Unknown the space stays and nothing follows it.
std::string DescribeValue(std::string_view type, const Types::SimpleDataType& value) {
    // Goes by the object's dynamic type and not by the name passed in, so an Unknown under another
    // name is left blank too.
    const bool isShown = !dynamic_cast<const Types::Unknown*>(&value);
    return "<" + std::string(type) + " " + (isShown ? Utils::wstringToString(value.toString()) : "") + "/>";
}

// The two tabs set the value in from trace lines that start at the margin.
void TextPrintVisitor::VisitValue(std::string_view type, const Types::SimpleDataType& value) {
    ZEL_TRACE("MXFUtils", 5, "\t\t" << DescribeValue(type, value));
}

} // namespace MXFUtils
