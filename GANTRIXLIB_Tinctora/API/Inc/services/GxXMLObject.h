#pragma once

#include <cstdint>

class CGxString;
class CGxXMLFile;

/** An object that a settings store can hold and save: a grading, a mask. */
class IGxXMLObject {
public:
    virtual ~IGxXMLObject() = default;
    /** Appends the object's element to `out`, `indent` blanks in. */
    virtual void WriteXML(CGxString& out, uint32_t indent) const = 0;
    /** A copy, which the caller releases. */
    virtual IGxXMLObject* Clone() const = 0;
    /** Gives up one hold on the object. */
    virtual void Release() = 0;
};

/** Makes such objects again from what they wrote. */
class IGxXMLObjectFactory {
public:
    /** A new object, which the caller releases, or null. */
    virtual IGxXMLObject* poReadXML(CGxXMLFile& reader) = 0;

protected:
    ~IGxXMLObjectFactory() = default;
};
