#include "foundation/GxString.h"
#include "foundation/GxTime.h"

namespace {

constexpr char kStyleSheet[] = "a:link { color: #0033BB; text-decoration: none }\n"
                               "a:visited { color: #4477EE; text-decoration: none }\n"
                               "a:active { color: #745733; text-decoration: none }\n"
                               "a:hover { color: #000000; text-decoration:underline }\n"
                               "\n"
                               "p, ul, ol, div, td, th, address, blockquote, nobr, b, i, td, table, tr "
                               "{ font-family: Arial, Helvetica, Geneva; font-size: 10pt }\n"
                               "h1 { font-family: Arial, Helvetica, Geneva; font-size: 20pt }\n"
                               "h2 { font-family: Arial, Helvetica, Geneva; font-size: 13pt }\n"
                               "h3 { font-family: Arial, Helvetica, Geneva; font-size: 12pt }\n"
                               "li { list-style-type:disc;font-size:10pt; }\n"
                               "\n"
                               "BODY {\n"
                               "\t\tscrollbar-arrow-color: #000000;\n"
                               "\t\tscrollbar-base-color: #FFFFFF;\n"
                               "\t\tscrollbar-darkshadow-color: #FFFFFF;\n"
                               "\t\tscrollbar-face-color: #FFFFFF;\n"
                               "\t\tscrollbar-highlight-color: #999999;\n"
                               "\t\tscrollbar-shadow-color: #999999;\n"
                               "\t\tscrollbar-track-color: #FFFFFF;\n"
                               "\t\tscrollbar-3dlight-color: #FFFFFF;\n"
                               "}\n";

} // namespace

void CGxString::ConvertToHTMLParagraphs() {
    CGxString escaped(*this), result;
    escaped.bReplace("&", "&amp;");
    escaped.bReplace("<", "&lt;");
    escaped.bReplace(">", "&gt;");
    char previous = '\n';
    for (const char c : escaped.View()) {
        if (previous == '\n') result += "<p>";
        c == '\n' ? result += "</p>" : result += c;
        previous = c;
    }
    result += "</p>";
    Swap(result);
}

CGxString CGxString::sHTMLHead(std::string_view title, std::string_view styleSheet) {
    CGxString head = "<HTML><HEAD><TITLE>" + CGxString(title) + "</TITLE>\n";
    if (!styleSheet.empty())
        head += "<link REL=\"stylesheet\" HREF=\"" + CGxString(styleSheet) + "\" TYPE=\"text/css\">\n";
    return head + "<body topmargin=\"20\" leftmargin=\"20\" bgcolor=\"#FFFFFF\">\n";
}

CGxString CGxString::sGetHTMLStyleSheet() { return kStyleSheet; }

CGxString CGxString::sGetTimeStamp() {
    const CGxTime now;
    CGxString stamp = "_d" + now.sGetLocaleDate() + "_t" + now.sGetLocaleTime();
    stamp.ReplaceNonNameChars('-');
    return stamp;
}
