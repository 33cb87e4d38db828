#pragma once

#include "foundation/GxString.h"

class CGxPropertyList;

/** Fills in the variables of a text such as "Frame {Src.FrameNumberPadded.6}". Their names ignore case:
 *
 *      {Src.FrameIndex} {Src.FrameNumber} {TimeLine.Position}     numbers; an offset may follow: {Src.FrameIndex+1}
 *      {Src.TimeCodeFromFrameIndex} {Src.TimeCodeFromFrameNo} {TimeLine.TimeCode}    the same three as timecodes
 *      {Src.TimeCodeFrames}                                       Src.TimeCode as a number; also takes an offset
 *      {Src.FrameIndexPadded.N} {Src.FrameNumberPadded.N} {TimeLine.PositionPadded.N} {General.EditNumberPadded.N}
 *                                                                 with zeros in front, up to N = 9 characters
 *      {General.RenderStartDate}, the same with Year, Month or Day behind it,
 *      {General.RenderStartTime12hrs} {General.RenderStartTime24hrs}                 the present local time
 *      {TimeLine.FrameRate}
 *      {__All}                                                    a sorted listing, without the names "Internal.*"
 *
 *  Every other name gives the text of that property, or nothing. Braces without a name give "!! Missing } !!". */
class CGxVariableExpander {
public:
    /// Rewrites the text. Timecodes count `frameRate` frames a second, without dropping any.
    void ExpandVariables(CGxString& text, const CGxPropertyList& values, double frameRate);
    /// Leaves only the text around the variables.
    static void RemoveVariables(CGxString& text);

protected:
    ~CGxVariableExpander() = default;

    /// May rewrite a value before it is inserted. `key` is the name without offset or width, and empty for the time.
    virtual void AdjustVariable(const CGxString& key, CGxString& value) = 0;
};
