/*
 * Runs a dialog by handing it to the function of the thread's current ScopedFrontEnd. Each guard
 * remembers the one before it and puts it back, so nested guards must end in reverse order.
 */
#include "zelui/UI_DialogView.h"

#include <algorithm>
#include <utility>

namespace zelui::ui {

namespace {

thread_local const ScopedFrontEnd* tFrontEnd = nullptr;

} // namespace

UI_DialogView::Control UI_DialogView::Find(std::string_view identifier) const {
    const auto found = std::ranges::find(mControls, identifier, &controls::UI_ControlView::GetIdentifier);
    return found == mControls.end() ? nullptr : *found;
}

bool UI_DialogView::Respond(int response) {
    // Closes before the callback runs, so that RunModal does not cancel a dialog that has been
    // answered.
    Close();
    return mOnResponse && mOnResponse(response);
}

void UI_DialogView::RunModal() {
    mIsOpen = true;
    if (tFrontEnd) tFrontEnd->mUser(*this);
    if (mIsOpen) Respond(kCancelResponse);
}

ScopedFrontEnd::ScopedFrontEnd(std::function<void(UI_DialogView&)> user)
    : mUser(std::move(user)), mBefore(std::exchange(tFrontEnd, this)) {}

ScopedFrontEnd::~ScopedFrontEnd() { tFrontEnd = mBefore; }

} // namespace zelui::ui
