#include "graphics_manager/RXExternalColorConvSegment.h"

namespace KUB_T_MT {

namespace {

using Segment = CRXExternalColorConvSegment;

/// A proc whose first argument is the output for the member's result.
template <auto member, class Result, class... Parameters>
constexpr auto kOutputFirst = +[](Client client, Result* output, Parameters... arguments) {
    return RunReporting([&] { *output = Callback<member, Guard::kNone>()(client, arguments...); });
};

template <auto member>
Word WillConvert(Client client, Handle* result, Handle subject, Flag a, Flag* optional) {
    return RunReporting([&] {
        bool flag = false;
        *result = Callback<member, Guard::kNone>()(client, subject, a, optional ? &flag : nullptr);
        if (optional) *optional = flag;
    });
}

} // namespace

RXClientColorConvTable& FillClientColorConvTable(RXClientColorConvTable& table) {
    return table.Fill(&DeleteCallback<Segment>, kOutputFirst<&Segment::ConvertPaint, Handle, Handle, Flag, Flag, Word>,
                      &WillConvert<&Segment::WillConvert>, &WillConvert<&Segment::WillConvertColorSpace>,
                      kOutputFirst<&Segment::UsesQRMColorConversion, Flag, Handle>,
                      Callback<&Segment::ConvertColors, Guard::kReporting>(),
                      Callback<&Segment::ConvertOneColor, Guard::kReporting>(),
                      kOutputFirst<&Segment::GetCurrentOverPrint, Flag>,
                      kOutputFirst<&Segment::GetCurrentOverPrintMode, U32>,
                      kOutputFirst<&Segment::CloneToNewCSPossible, Flag, Handle>,
                      kOutputFirst<&Segment::WillHandleAlphaChannels, Flag>);
}

} // namespace KUB_T_MT
