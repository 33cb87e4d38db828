#include "graphics_manager/RXExternalLineSegment.h"

namespace KUB_T_MT {

namespace {

using Segment = CRXExternalLineSegment;

template <auto member, Ownership ownership = Ownership::kHandedOver>
constexpr auto kProc = Callback<member, Guard::kReporting, Delivery::kReturned, ownership>();

/// What the next segment writes, whatever its error.
template <class Result>
Result AskNextSegment(Client client, Method<RXLineSegment, Error(Handle, Result*)> method) {
    const CRXLineSegment& next = static_cast<Segment*>(client)->GetNextSegment();
    Result answer{};
    IgnoreError(Invoke(next.GetTable<RXLineSegment>(), method, next, &answer));
    return answer;
}

Word GetOverPrint(Client client, Flag* output) {
    return RunReporting([&] { *output = AskNextSegment(client, RXLineSegment::GetOverPrint) != 0; });
}

template <const auto& method>
Word GetServer(Client client, Handle* paint) {
    return RunReporting([&] { *paint = AskNextSegment(client, method); });
}

template <auto member>
Word SetServer(Client client, Handle paint, Word word) {
    return kProc<member>(client, paint, true, word);
}

Word GetColorConvertOptions(Client client, Handle* options) {
    return RunReporting([&] { *options = static_cast<Segment*>(client)->GetColorConvertOptions().GetHandle(); });
}

} // namespace

RXClientPortTable& FillClientPortTable(RXClientPortTable& table) {
    return table.Fill(
        &DeleteCallback<Segment>, kProc<&Segment::Clone>, kProc<&Segment::SetNextSegment>,
        kProc<&Segment::OverridesMethod>, kProc<&Segment::GetNextSegmentForMethod, Ownership::kLent>,
        kProc<&Segment::Initialize>, &GetOverPrint, &GetServer<RXLineSegment::GetColorServer>,
        &GetServer<RXLineSegment::GetAlphaServer>, kProc<&Segment::NewPath>, kProc<&Segment::MoveTo>,
        kProc<&Segment::RMoveTo>, kProc<&Segment::LineTo>, kProc<&Segment::CurveTo>, kProc<&Segment::CurveToV>,
        kProc<&Segment::ClosePath>, kProc<&Segment::Rect>, kProc<&Segment::Clip>, kProc<&Segment::EOClip>,
        kProc<&Segment::ClipPath>, kProc<&Segment::PortOperation20>, kProc<&Segment::PortOperation21>,
        kProc<&Segment::SetAlpha>, &SetServer<&Segment::SetAlphaServer>, kProc<&Segment::RemoveAlphaServer>,
        kProc<&Segment::StartTransparencyGroup>, kProc<&Segment::EndTransparencyGroup>, kProc<&Segment::SetOverPrint>,
        kProc<&Segment::SetBlendingMode>, kProc<&Segment::GSave>, kProc<&Segment::GRestore>, kProc<&Segment::Translate>,
        kProc<&Segment::Scale>, kProc<&Segment::Concat>, kProc<&Segment::Rotate>, kProc<&Segment::SetLineWidth>,
        kProc<&Segment::SetLineDash>, kProc<&Segment::SetLineCap>, kProc<&Segment::SetLineJoin>,
        kProc<&Segment::SetMiterLimit>, kProc<&Segment::SetStrokeAdjust>, &SetServer<&Segment::SetColorServer>,
        kProc<&Segment::Fill>, kProc<&Segment::EOFill>, kProc<&Segment::FillPath>, kProc<&Segment::Stroke>,
        kProc<&Segment::StrokePath>, kProc<&Segment::Image>, kProc<&Segment::Show>, kProc<&Segment::ShowNoList>,
        kProc<&Segment::TextClip>, kProc<&Segment::TextClipNoList>, kProc<&Segment::ShadingFill>,
        kProc<&Segment::BeginGroup>, kProc<&Segment::EndGroup>, kProc<&Segment::SetColorConvertOptions>,
        &GetColorConvertOptions, kProc<&Segment::SetOverPrintMode>, kProc<&Segment::SetRenderIntent>);
}

} // namespace KUB_T_MT
