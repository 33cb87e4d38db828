#pragma once

#include "zelui/UI_Controls.h"

#include <memory>
#include <string_view>

namespace zelui::ui {

/// A modal dialog and its controls. Only the thread that runs it uses it.
class UI_DialogView {
public:
    using Control = std::shared_ptr<controls::UI_ControlView>;
    /// What the dialog's window reports when it is closed without one of the dialog's own buttons.
    static constexpr int kCancelResponse = 0, kAcceptResponse = 1;

    UI_DialogView(std::string identifier, std::string title, std::vector<Control> controls)
        : mIdentifier(std::move(identifier)), mTitle(std::move(title)), mControls(std::move(controls)) {}

    const std::string& GetIdentifier() const { return mIdentifier; }
    const std::string& GetTitle() const { return mTitle; }
    /// In the order of reading.
    const std::vector<Control>& GetControls() const { return mControls; }
    /// Empty when there is none.
    Control Find(std::string_view identifier) const;

    void SetResponseCallback(std::function<bool(const int& response)> callback) { mOnResponse = std::move(callback); }
    /// Closes it through its window. Answers what the callback does, false without one.
    bool Respond(int response);
    void Close() { mIsOpen = false; }
    bool IsOpen() const { return mIsOpen; }

    /// Hands the dialog to the front end. When that leaves it open, or there is none, it is cancelled.
    void RunModal();

private:
    std::string mIdentifier, mTitle;
    std::vector<Control> mControls;
    std::function<bool(const int&)> mOnResponse;
    bool mIsOpen = false;
};

/// While it lives, `user` works the dialogs that this thread opens.
class ScopedFrontEnd {
public:
    explicit ScopedFrontEnd(std::function<void(UI_DialogView&)> user);
    ~ScopedFrontEnd();
    ScopedFrontEnd(const ScopedFrontEnd&) = delete;
    ScopedFrontEnd& operator=(const ScopedFrontEnd&) = delete;

private:
    friend class UI_DialogView;
    const std::function<void(UI_DialogView&)> mUser;
    const ScopedFrontEnd* const mBefore;
};

} // namespace zelui::ui
