#pragma once

#include "TextPrintVisitor.h"

#include <memory>
#include <string>

class ArriRawPictureEssenceDescriptor;

/** Takes the value of one element into the descriptor, when it has a field of that name and type, and traces name and
 *  value at level 8. Hand it to the value's `accept`. */
class ArriRawElementVisitor final : public MXFUtils::PrintedValueVisitor {
public:
    ArriRawElementVisitor(std::shared_ptr<ArriRawPictureEssenceDescriptor> target, std::string elementName)
        : mTarget(std::move(target)), mElementName(std::move(elementName)) {}

private:
    void VisitValue(std::string_view type, const MSDK::Pro::Types::SimpleDataType& value) override;

    const std::shared_ptr<ArriRawPictureEssenceDescriptor> mTarget;
    const std::string mElementName;
};
