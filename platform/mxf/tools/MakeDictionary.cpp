// Turns the tables of metadata sets into what the MXF library needs of them:
//   MakeDictionary DATA-FOLDER HEADER DICTIONARY...
// the C++ header "StructuralProperties.h" and the dictionary file, under each of the names given.
//
// A dictionary file is big-endian: the mark "MXFDICT1"; a count (u32) of elements, each with its label (16 bytes), type
// and item type (u8 each, item type 0 for a simple element) and name; a count (u32) of sets, each with its key (16),
// name and a count (u16) of attributes, each with its label (16), local tag (u16, 0 when the primer pack gives it) and
// whether the set must have it (u8); a CRC-32 of all before it. A name is its length (u16) and UTF-8 text.

#include <algorithm>
#include <cctype>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <map>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "mxf/Crc32.h"

namespace {

struct Type {
    const char* word; ///< in the tables
    int id;           ///< in the dictionary
    const char* className;
};

constexpr int kArray = 40;
constexpr int kBatch = 41;

constexpr Type kTypes[] = {
    {"versiontype", 1, "VersionType"},
    {"timestamp", 2, "Timestamp"},
    {"threecolorprimaries", 3, "ThreeColorPrimaries"},
    {"stream", 4, "Stream"},
    {"strongref", 5, "StrongReference"},
    {"weakref", 6, "WeakReference"},
    {"datavalue", 8, "DataValue"},
    {"raw", 8, "DataValue"},
    {"riffchunkid", 8, "DataValue"},
    {"j2kextendedcapabilities", 8, "DataValue"},
    {"aes3fixeddata", 8, "DataValue"},
    {"uuid", 9, "UUID"},
    {"utf16string", 11, "UTF16String"},
    {"ul", 13, "UniversalLabel"},
    {"umid", 15, "UMID32"},
    {"packageid", 15, "UMID32"},
    {"uint8", 16, "UInt8"},
    {"uint32", 18, "UInt32"},
    {"uint16", 19, "UInt16"},
    {"j2kcomponentsizing", 20, "J2KComponentSizing"},
    {"signalstandard", 21, "SignalStandard"},
    {"rgbalayout", 22, "RGBALayout"},
    {"rational", 23, "Rational"},
    {"productversion", 24, "ProductVersion"},
    {"position", 25, "Position"},
    {"orientation", 26, "Orientation"},
    {"length", 28, "Length"},
    {"iso7string", 30, "ISO7String"},
    {"int8", 31, "Int8"},
    {"int32", 33, "Int32"},
    {"int16", 34, "Int16"},
    {"indirect", 35, "Indirect"},
    {"boolean", 36, "Boolean"},
    {"colorprimary", 37, "ColorPrimary"},
    {"auid", 38, "AUID"},
    {"codedcontenttype", 39, "CodedContentType"},
};

struct Property {
    std::string name;        ///< in the tables
    std::string elementName; ///< in the dictionary
    std::string label;
    int tag;
    const Type* type; ///< of the items when there are several
    int collection;   ///< `kArray`, `kBatch` or 0
    bool required;

    bool isReference() const { return std::string(type->className).ends_with("Reference"); }
};

struct Set {
    std::string name;
    std::string base;
    std::string key;
    std::vector<Property> properties; ///< its own
};

using Row = std::vector<std::string>;

std::vector<Row> ReadTable(const std::string& path, size_t columns) {
    std::ifstream file(path);
    std::vector<Row> rows;
    for (std::string line; std::getline(file, line);) {
        Row row;
        std::istringstream cells(line);
        for (std::string cell; std::getline(cells, cell, ',');) row.push_back(cell);
        if (row.size() != columns)
            throw std::runtime_error(path + ": not " + std::to_string(columns) + " cells: " + line);
        rows.push_back(row);
    }
    if (rows.empty()) throw std::runtime_error(path + ": no table");
    rows.erase(rows.begin()); // headings
    return rows;
}

/** What this system spells otherwise than the tables. */
class Overrides {
public:
    explicit Overrides(const std::string& path) {
        for (const Row& row : ReadTable(path, 3)) mTexts[{row[0], row[1]}] = row[2];
    }
    std::string operator()(const std::string& what, const std::string& name, const std::string& otherwise) const {
        const auto found = mTexts.find({what, name});
        return found == mTexts.end() ? otherwise : found->second;
    }

private:
    std::map<std::pair<std::string, std::string>, std::string> mTexts;
};

const Type* FindType(const std::string& word) {
    for (const Type& type : kTypes)
        if (word == type.word) return &type;
    throw std::runtime_error("unknown type " + word);
}

Property MakeProperty(const Row& row, const Overrides& overrides) {
    const std::string& name = row[1];
    std::string type = overrides("type", name, row[4]);
    int collection = 0;
    if (type.ends_with("array")) collection = kArray;
    if (type.ends_with("batch")) collection = kBatch;
    if (collection) type.resize(type.size() - 5);
    return {name,           overrides("name", name, name),
            row[2],         row[3] == "dynamic" ? 0 : std::stoi(row[3], nullptr, 16),
            FindType(type), collection,
            row[5] == "yes"};
}

std::vector<Set> ReadSets(const std::string& folder) {
    const Overrides overrides(folder + "/dictionary-overrides.csv");
    const auto className = [&](const std::string& name) { return overrides("class", name, name); };
    std::vector<Set> sets;
    for (const Row& row : ReadTable(folder + "/mxf-sets.csv", 3))
        sets.push_back({className(row[0]), className(row[1]), row[2], {}});
    for (const Row& row : ReadTable(folder + "/mxf-properties.csv", 6)) {
        const auto set = std::ranges::find(sets, className(row[0]), &Set::name);
        if (set == sets.end()) throw std::runtime_error("property of an unknown set: " + row[0]);
        set->properties.push_back(MakeProperty(row, overrides));
    }
    return sets;
}

// The dictionary file

void Put(std::string& out, uint64_t value, int bytes) {
    while (bytes-- > 0) out += static_cast<char>(value >> (8 * bytes));
}

void PutName(std::string& out, const std::string& name) {
    Put(out, name.size(), 2);
    out += name;
}

void PutLabel(std::string& out, const std::string& dotted) {
    std::istringstream bytes(dotted);
    for (std::string byte; std::getline(bytes, byte, '.');) out += static_cast<char>(std::stoi(byte, nullptr, 16));
}

/// Ancestors first.
std::vector<Property> AllProperties(const std::vector<Set>& sets, const Set& set) {
    std::vector<Property> all;
    const auto base = std::ranges::find(sets, set.base, &Set::name);
    if (base != sets.end()) all = AllProperties(sets, *base);
    all.insert(all.end(), set.properties.begin(), set.properties.end());
    return all;
}

std::string MakeDictionaryFile(const std::vector<Set>& sets) {
    std::map<std::string, Property> elements; // the first of a label: one label has two names in the tables
    for (const Set& set : sets)
        for (const Property& property : set.properties) elements.emplace(property.label, property);

    std::string out = "MXFDICT1";
    Put(out, elements.size(), 4);
    for (const auto& [label, element] : elements) {
        PutLabel(out, label);
        Put(out, element.collection ? element.collection : element.type->id, 1);
        Put(out, element.collection ? element.type->id : 0, 1);
        PutName(out, element.elementName);
    }
    Put(out, sets.size(), 4);
    for (const Set& set : sets) {
        const std::vector<Property> attributes = AllProperties(sets, set);
        PutLabel(out, set.key);
        PutName(out, set.name);
        Put(out, attributes.size(), 2);
        for (const Property& attribute : attributes) {
            PutLabel(out, attribute.label);
            Put(out, attribute.tag, 2);
            Put(out, attribute.required, 1);
        }
    }
    Put(out, MSDK::Pro::Utils::crc32(out), 4);
    return out;
}

// The header

/// "URLString" gives "urlString", "MPEG2VideoDescriptor" gives "mpeg2VideoDescriptor", "BodySID" gives "bodySID".
std::string LowerCamel(std::string name) {
    for (size_t i = 0; i < name.size() && std::isupper(static_cast<unsigned char>(name[i])); ++i) {
        if (i > 0 && i + 1 < name.size() && std::islower(static_cast<unsigned char>(name[i + 1]))) break;
        name[i] = static_cast<char>(std::tolower(static_cast<unsigned char>(name[i])));
    }
    return name;
}

void WriteAccessors(std::ostream& out, const Property& property) {
    const std::string name = LowerCamel(property.name);
    const std::string type = std::string("Types::") + property.type->className;
    const std::string label = "StructuralMetadataULs::" + name;
    if (property.collection) {
        const std::string one = name.ends_with('s') ? name.substr(0, name.size() - 1) : name;
        out << "    uint32_t " << name << "Count() const { return this->itemCount(" << label << "); }\n"
            << "    const " << type << "* " << one << "(uint32_t i) const { return this->template itemOf<" << type
            << ">(" << label << ", i); }\n";
    } else {
        out << "    const " << type << "* " << name << "() const { return this->template valueOf<" << type << ">("
            << label << "); }\n"
            << "    void " << name << "(const " << type << "* value) { this->setValue(" << label << ", value); }\n";
    }
}

void WriteHeader(std::ostream& out, const std::vector<Set>& sets) {
    out << "// Made from the tables in platform/mxf/data.\n#pragma once\n\n#include \"mxf/Klv.h\"\n"
           "#include \"mxf/Types.h\"\n\nnamespace MSDK::Pro::Metadata::Structural {\n";

    out << "\n/** Keys of the sets. */\nnamespace StructuralMetadataKeys {\n";
    for (const Set& set : sets)
        out << "inline constexpr KLV::Key " << LowerCamel(set.name) << "{\"" << set.key << "\"};\n";
    out << "} // namespace StructuralMetadataKeys\n";

    // "Name" and a few others stand in several sets under labels of their own: the packages' come first.
    std::map<std::string, const Property*> constants;
    for (const Set& set : sets)
        for (const Property& property : set.properties) constants.emplace(LowerCamel(property.name), &property);
    out << "\n/** Labels of their properties. */\nnamespace StructuralMetadataULs {\n";
    for (const auto& [name, property] : constants)
        out << "inline constexpr Types::UniversalLabel " << name << "{\"" << property->label << "\"};\n";
    out << "} // namespace StructuralMetadataULs\n";

    for (const Set& set : sets) {
        // What every set has belongs to `MetadataSet`; references have accessors of their own in the classes.
        if (set.base.empty() || std::ranges::all_of(set.properties, &Property::isReference)) continue;
        out << "\ntemplate <class Base>\nclass " << set.name
            << "Properties : public Base {\npublic:\n    using Base::Base;\n";
        for (const Property& property : set.properties)
            if (!property.isReference()) WriteAccessors(out, property);
        out << "};\n";
    }
    out << "\n} // namespace MSDK::Pro::Metadata::Structural\n";
}

void Save(const std::string& path, const std::string& content) {
    std::ofstream file(path, std::ios::binary);
    file << content;
    file.close();
    if (!file) throw std::runtime_error("cannot write " + path);
}

} // namespace

int main(int argc, char** argv) try {
    if (argc < 3) throw std::runtime_error("usage: MakeDictionary DATA-FOLDER HEADER DICTIONARY...");
    const std::vector<Set> sets = ReadSets(argv[1]);
    std::ostringstream header;
    WriteHeader(header, sets);
    Save(argv[2], header.str());
    for (int i = 3; i < argc; ++i) Save(argv[i], MakeDictionaryFile(sets));
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "MakeDictionary: %s\n", error.what());
    return 1;
}
