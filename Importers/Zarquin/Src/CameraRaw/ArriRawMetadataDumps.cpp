/*
 * Writes MXF metadata to the trace as tagged text, in two ways. displayMetadataSet starts from a
 * raw KLV packet: displayLocalSet cuts its value into local elements, and loadBaseType turns each
 * into a typed value by way of the primer and the dictionary. displayMetadataElements starts from
 * a set that is already parsed and sends each element to an ElementPrinter. Values that cannot be
 * decoded for one of the expected reasons are shown as unknown values, so one odd item does not
 * end the dump.
 */
#include "CameraRaw/ArriRawMetaDataHelper.h"
#include "TextPrintVisitor.h"
#include "mxf/Exceptions.h"
#include "zelcore/Trace.h"

#include <iomanip>

using namespace MSDK::Pro;
using Utils::wstringToString;

namespace {

// The dump's frame is traced at level 8, the ElementPrinter's lines and the load failures at level
// 5.
constexpr int kDumpLevel = 8, kPrinterLevel = 5;

// Has to remain usable as a single statement, because displaySetName puts it without braces
// between if and else. The same goes for PRINT in the visit of a simple element.
#define DUMP(text) ZEL_TRACE("Zarquin", kDumpLevel, text)
#define PRINT(text) ZEL_TRACE("Zarquin", kPrinterLevel, text)

/// Three lines, the text between two tags.
#define DUMP_BLOCK(tag, text)                                                                                          \
    DUMP("\t<" tag ">");                                                                                               \
    DUMP("\t\t" << text);                                                                                              \
    DUMP("\t</" tag ">")

// Accepts sets with two-byte tags and two-byte lengths, and class 13 or 14 sets whatever their
// field lengths.
bool CanBeWalked(const KLV::Key& key) {
    return (key.localTagFieldLength() == 2 && key.lengthFieldLength() == 2) || KLV::isClass13(key) ||
           KLV::isClass14(key);
}

/// The name of the exception that is being handled, if the value's bytes can be shown in spite of it. Else rethrows.
const char* NameLoadFailure() {
    // Throws the current exception again just to sort it by type, so this may only be called from
    // within a catch block. Without an active exception, throw ends the program.
    try {
        throw;
    } catch (const Exceptions::NotFoundInPrimer&) {
        return "NotFoundInPrimer";
    } catch (const Exceptions::LocalTagNotFound&) {
        return "LocalTagNotFound";
    } catch (const Exceptions::InvalidLocalTag&) {
        return "InvalidLocalTag";
    } catch (const Exceptions::UniversalLabelCollision&) {
        return "UniversalLabelCollision";
    } catch (const Exceptions::NoFactory&) {
        return "NoFactory";
    } catch (const Exceptions::InvalidLength&) {
        return "InvalidLength";
    }
}

// Collections need the type of their items as well as their own, hence the separate call.
std::unique_ptr<Types::BaseType> ReadValue(const MetaMetadata::MetaElement& definition, KLV::Value& value) {
    const auto& factory = Types::Factories::BaseTypeFactory::instance();
    if (const auto* collection = dynamic_cast<const MetaMetadata::MetaCollectionElement*>(&definition))
        return factory.create(value, definition.dataType(), collection->dataSubType());
    return factory.create(value, definition.dataType());
}

void PrintValue(const Types::BaseType& value) {
    MXFUtils::TextPrintVisitor printer;
    value.accept(printer);
}

} // namespace

// For references, batches and arrays only the kind is printed, not the content.
void ElementPrinter::visit(const Metadata::BatchReferenceElement&) { PRINT("\t<BatchReferenceElement/>"); }
void ElementPrinter::visit(const Metadata::ArrayReferenceElement&) { PRINT("\t<ArrayReferenceElement/>"); }
void ElementPrinter::visit(const Metadata::ReferenceElement&) { PRINT("\t<ReferenceElement/>"); }
void ElementPrinter::visit(const Metadata::BatchElement&) { PRINT("\t<BatchElement/>"); }
void ElementPrinter::visit(const Metadata::ArrayElement&) { PRINT("\t<ArrayElement/>"); }

void ElementPrinter::visit(const Metadata::SimpleElement& element) {
    PRINT("\t<SimpleElement>");
    if (element.value())
        PrintValue(*element.value());
    else
        PRINT("\t\t<NULL>");
    PRINT("\t</SimpleElement>");
}

// A failed attempt to decode may have read part of the value. Going back to its start makes all
// bytes available to the unknown value.
std::unique_ptr<Types::BaseType> MakeUnknownValue(KLV::Value& value) {
    value.rewind();
    return std::make_unique<Types::Unknown>(value);
}

// Packets whose key is not that of a local set are ignored without a trace. The packet's value is
// read in the process, so its read position has moved afterwards.
void ArriRawMetaDataHelper::displayMetadataSet(const MetadataPtr& metadata, KLV::Packet& packet) {
    if (!KLV::isLocalSet(packet.key())) return;
    displayKey(metadata, packet);
    DUMP(" -- Display MetadataSet -- ");
    displayLocalSet(metadata, packet);
}

void ArriRawMetaDataHelper::displayKey(const MetadataPtr&, const KLV::Packet& packet) {
    DUMP("0x" << std::hex << packet.keyAbsoluteOffset() << " " << wstringToString(packet.key().toString()) << "\n");
}

void ArriRawMetaDataHelper::displaySetName(const MetadataPtr& metadata, const KLV::Key& key) {
    if (const auto definition = metadata->partitionDictionary()->dictionary()->findSet(key))
        DUMP("<Name: " << wstringToString(getElementName(*definition)) << "/>");
    else
        DUMP("<MetadataSet not in dictionary>");
}

void ArriRawMetaDataHelper::displayLocalSet(const MetadataPtr& metadata, KLV::Packet& packet) {
    displaySetName(metadata, packet.key());
    KLV::Value& value = packet.value();
    if (!CanBeWalked(packet.key())) {
        DUMP("ArriRawMetaDataHelper is unable to load these kind of KLV local sets. Skipping value.");
        // There is no return here. Discarding the value is what brings the stream to its end, so
        // that the loop below does not run.
        value.discard();
    }
    // Each LocalElement reads itself from the stream, which is how the loop advances. The number
    // goes up only after an element has been shown in full.
    for (uint32_t number = 0; !value.endOfStream();) {
        try {
            KLV::LocalElement element(value);
            DUMP("<LocalElement [" << number << "]>");
            DUMP_BLOCK("Tag", wstringToString(element.tag().toString()) << " : (0x" << std::hex << std::setfill('0')
                                                                        << std::setw(2) << element.length() << ") ");
            displayLocalValue(metadata, element);
            DUMP("</LocalElement [" << number << "]>");
            ++number;
        } catch (const Exceptions::InvalidLength&) {
            // Such an item has consumed the rest of the set.
            DUMP("ArriRawMetaDataHelper caught Invalid Length.");
        }
    }
}

void ArriRawMetaDataHelper::displayLocalValue(const MetadataPtr& metadata, KLV::LocalElement& element) {
    // Loaded before the opening tag is written, because loadBaseType traces label and name, which
    // belong in front of the value.
    const std::unique_ptr<Types::BaseType> value = loadBaseType(metadata, element);
    DUMP("\t<Value>");
    PrintValue(*value);
    DUMP("\t</Value>");
}

// Goes from local tag to label through the primer, then from label to definition through the
// dictionary. A label without a definition is no error: it ends in the unknown value at the
// bottom, just like the failures that NameLoadFailure knows.
std::unique_ptr<Types::BaseType> ArriRawMetaDataHelper::loadBaseType(const MetadataPtr& metadata,
                                                                     KLV::LocalElement& element) {
    try {
        const auto partition = metadata->partitionDictionary();
        const Types::UniversalLabel& label = partition->primer().find(element.tag());
        // Label and name are written before the value is read, so they appear even if reading
        // fails.
        DUMP_BLOCK("UL", wstringToString(label.toString()));
        DUMP_BLOCK("Name", wstringToString(getElementName(*metadata, label)));
        if (const auto definition = partition->dictionary()->findElement(label))
            return ReadValue(*definition, element.value());
    } catch (const Exceptions::BaseException&) {
        // Exceptions that NameLoadFailure does not list leave this method from here, and since
        // displayLocalSet catches only InvalidLength, they end the dump.
        const char* const failure = NameLoadFailure();
        PRINT("ArriRawMetaDataHelper caught " << failure << " exception during loadBaseType().");
    }
    return MakeUnknownValue(element.value());
}

void ArriRawMetaDataHelper::displayMetadataElements(const MetadataPtr& metadata, const Metadata::MetadataSet& set) {
    uint32_t number = 0;
    for (const auto& [label, element] : set) {
        DUMP("<Metadata Element[" << number << "]>");
        DUMP_BLOCK("Name", wstringToString(getElementName(*metadata, label)));
        DUMP_BLOCK("UL", wstringToString(label.toString()));
        // The element is dereferenced without a test, so the set must not hold null elements.
        displayElement(*element);
        DUMP("</Metadata Element[" << number << "]>");
        ++number;
    }
}

void ArriRawMetaDataHelper::displayElement(const Metadata::Element& element) {
    ElementPrinter printer;
    // accept picks the visit overload for the element's real type, so no casts are needed here.
    element.accept(printer);
}
