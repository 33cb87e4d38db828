#include "TextPrintVisitor.h"

#include "zelcore/Debug.h"

namespace MXFUtils {

using namespace MSDK::Pro;

namespace {

/// Each type has a function, and so a trace site, of its own.
template <class T>
void Print(const char* type, const T& value) {
    ZEL_TRACE("MXFUtils", 5, "\t\t<" << type << " " << Utils::wstringToString(value.toString()) << "/>");
}

/// Bytes that nobody can interpret are not shown.
void Print(const char* type, const Types::Unknown&) { ZEL_TRACE("MXFUtils", 5, "\t\t<" << type << " />"); }

} // namespace

void TextPrintVisitor::visit(const Types::StrongReference& value) { Print("StrongReference", value); }
void TextPrintVisitor::visit(const Types::WeakReference& value) { Print("WeakReference", value); }
void TextPrintVisitor::visit(const Types::Unknown& value) { Print("Unknown", value); }
void TextPrintVisitor::visit(const Types::UUID& value) { Print("UUID", value); }
void TextPrintVisitor::visit(const Types::UTF8String& value) { Print("UTF8String", value); }
void TextPrintVisitor::visit(const Types::UTF16String& value) { Print("UTF16String", value); }
void TextPrintVisitor::visit(const Types::UTF16& value) { Print("UTF16", value); }
void TextPrintVisitor::visit(const Types::UniversalLabel& value) { Print("UniversalLabel", value); }
void TextPrintVisitor::visit(const Types::UMID64& value) { Print("UMID64", value); }
void TextPrintVisitor::visit(const Types::UMID32& value) { Print("UMID32", value); }
void TextPrintVisitor::visit(const Types::UInt8& value) { Print("UInt8", value); }
void TextPrintVisitor::visit(const Types::UInt64& value) { Print("UInt64", value); }
void TextPrintVisitor::visit(const Types::UInt32& value) { Print("UInt32", value); }
void TextPrintVisitor::visit(const Types::UInt16& value) { Print("UInt16", value); }
void TextPrintVisitor::visit(const Types::SignalStandard& value) { Print("SignalStandard", value); }
void TextPrintVisitor::visit(const Types::Rational& value) { Print("Rational", value); }
void TextPrintVisitor::visit(const Types::Position& value) { Print("Position", value); }
void TextPrintVisitor::visit(const Types::Orientation& value) { Print("Orientation", value); }
void TextPrintVisitor::visit(const Types::LocalTag& value) { Print("LocalTag", value); }
void TextPrintVisitor::visit(const Types::Length& value) { Print("Length", value); }
void TextPrintVisitor::visit(const Types::ISO8String& value) { Print("ISO8String", value); }
void TextPrintVisitor::visit(const Types::ISO7String& value) { Print("ISO7String", value); }
void TextPrintVisitor::visit(const Types::Int8& value) { Print("Int8", value); }
void TextPrintVisitor::visit(const Types::Int64& value) { Print("Int64", value); }
void TextPrintVisitor::visit(const Types::Int32& value) { Print("Int32", value); }
void TextPrintVisitor::visit(const Types::Int16& value) { Print("Int16", value); }
void TextPrintVisitor::visit(const Types::Boolean& value) { Print("Boolean", value); }
void TextPrintVisitor::visit(const Types::AUID& value) { Print("AUID", value); }

} // namespace MXFUtils
