#pragma once

#include "mxf/Types.h"

namespace MXFUtils {

/** Brings the values of all types that are shown in traces to one operation, with the name of their type. */
class PrintedValueVisitor : public MSDK::Pro::Types::Visitors::Visitor {
public:
    using Visitor::visit;
    void visit(const MSDK::Pro::Types::StrongReference&) override;
    void visit(const MSDK::Pro::Types::WeakReference&) override;
    void visit(const MSDK::Pro::Types::Unknown&) override;
    void visit(const MSDK::Pro::Types::UUID&) override;
    void visit(const MSDK::Pro::Types::UTF8String&) override;
    void visit(const MSDK::Pro::Types::UTF16String&) override;
    void visit(const MSDK::Pro::Types::UTF16&) override;
    void visit(const MSDK::Pro::Types::UniversalLabel&) override;
    void visit(const MSDK::Pro::Types::UMID64&) override;
    void visit(const MSDK::Pro::Types::UMID32&) override;
    void visit(const MSDK::Pro::Types::UInt8&) override;
    void visit(const MSDK::Pro::Types::UInt64&) override;
    void visit(const MSDK::Pro::Types::UInt32&) override;
    void visit(const MSDK::Pro::Types::UInt16&) override;
    void visit(const MSDK::Pro::Types::SignalStandard&) override;
    void visit(const MSDK::Pro::Types::Rational&) override;
    void visit(const MSDK::Pro::Types::Position&) override;
    void visit(const MSDK::Pro::Types::Orientation&) override;
    void visit(const MSDK::Pro::Types::LocalTag&) override;
    void visit(const MSDK::Pro::Types::Length&) override;
    void visit(const MSDK::Pro::Types::ISO8String&) override;
    void visit(const MSDK::Pro::Types::ISO7String&) override;
    void visit(const MSDK::Pro::Types::Int8&) override;
    void visit(const MSDK::Pro::Types::Int64&) override;
    void visit(const MSDK::Pro::Types::Int32&) override;
    void visit(const MSDK::Pro::Types::Int16&) override;
    void visit(const MSDK::Pro::Types::Boolean&) override;
    void visit(const MSDK::Pro::Types::AUID&) override;

protected:
    virtual void VisitValue(std::string_view type, const MSDK::Pro::Types::SimpleDataType& value) = 0;
};

/// As in "<UInt32 4096/>". Bytes that nobody can interpret are not shown.
std::string DescribeValue(std::string_view type, const MSDK::Pro::Types::SimpleDataType& value);

/** Traces one metadata value, its type and its content, in the category "MXFUtils" at level 5. Hand it to the value's
 *  `accept`. Costs nothing while the category is silent. */
class TextPrintVisitor final : public PrintedValueVisitor {
    void VisitValue(std::string_view type, const MSDK::Pro::Types::SimpleDataType& value) override;
};

} // namespace MXFUtils
