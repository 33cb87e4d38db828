/*
 * Sends arbitrary bytes through the shader template code. They become a .gxtp file, the text taken
 * from it is parsed into one SCachedTemplate record, and the passes in that record are then
 * resolved against the script stored beside them, so the parse has to come first. No result is
 * compared: a run fails by crashing or by tripping a check inside the called code. The samples are
 * starting inputs for the same reader.
 */
#include "FuzzTarget.h"

#include "shaders/GxShaderManager.h"
#include "shaders/GxSimpleTemplateParser.h"

namespace {

void Read(std::string_view bytes) {
    CGxShaderTemplate file(FromSystemPath(fuzz::AsFile(bytes, ".gxtp")), false, false);
    CGxSimpleTemplateParser::SCachedTemplate record;
    Tinctora::CGxMetaDataStorage storage;
    CGxSimpleTemplateParser().ProcessTemplate(file.psGetText(), &storage, &record.oTextures, &record.oLookupTables,
                                              &record.oScript, &record.sPasses, &record.fMinPixelSize);
    GxResolveConditionalText(record.sPasses, &record.oScript);
}

const fuzz::Reader kTemplates('#', Read, [] {
    return std::vector<std::string>{
        "<shader passes=\"a ? v.g ? A : B : C\" MinPixelSize=1><slider name=a default=2 noop=1><extern name=v "
        "default=1,2,3,4>"
        "<checkbox name=c default=on><GANTRIXSCRIPT>b = a * v.g;</GANTRIXSCRIPT>",
        "<texture name=t unit=2 type=rect wrapx=wrap><texturelist name=u unit=3 default=x><lut name=l unit=4>"
        "<lookup lut=l function=Fade variables=a,b,c,d swizzle=1r,1023g>",
        "<rangecontrol name=m.r range=r tolerance=t enable=e invert=i default=1,2,3><hwvector name=a,b.y,c>"
        "<curveeditor name=k min=0><tabbar tabs=A,B variables=a default=B><colorwheel name=w>",
        "<GANTRIXCRIPT>00112233445566778899AABBCCDDEEFF</GANTRIXCRIPT>", "GXTP0123456789abcdef"};
});

} // namespace
