#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

/** The controls of a dialog. Nothing is drawn: a front end stands for the user, see UI_DialogView.h.
 *
 *  The program's own changes (`Set...`) notify nobody. The user's (`Press`, `Choose`, `Enter`) do, and throw
 *  std::invalid_argument, with a text for him, for what a control on a screen would not let him do. Texts are UTF-8. */
namespace zelui::controls {

class UI_ControlView {
public:
    using Handler = std::function<void()>;

    UI_ControlView(std::string identifier, std::string label)
        : mIdentifier(std::move(identifier)), mLabel(std::move(label)) {}
    virtual ~UI_ControlView() = default;

    const std::string& GetIdentifier() const { return mIdentifier; }
    const std::string& GetLabel() const { return mLabel; }

    /// When the user has made a change.
    void NotifyWhenChanged(Handler handler) { mChanged.push_back(std::move(handler)); }
    /// While he makes it, and so before the others.
    void NotifyWhenInteractivelyChanged(Handler handler) { mChanging.push_back(std::move(handler)); }

protected:
    void Notify() const;

private:
    std::string mIdentifier, mLabel;
    std::vector<Handler> mChanging, mChanged;
};

class UI_Button final : public UI_ControlView {
public:
    static constexpr const char* kInterfaceName = "UI_Button";
    using UI_ControlView::UI_ControlView;

    void Press() { Notify(); }
};

/// One of a list. Its value is the place of the item, from 0; the program may set one that has no item.
class UI_Popup final : public UI_ControlView {
public:
    static constexpr const char* kInterfaceName = "UI_Popup";
    struct Item {
        std::string text;
        bool isEnabled = true;
    };
    using UI_ControlView::UI_ControlView;

    void AddItem(std::string text) { mItems.push_back({std::move(text)}); }
    void EnableItem(size_t place, bool isEnabled) { mItems.at(place).isEnabled = isEnabled; }
    const std::vector<Item>& GetItems() const { return mItems; }

    int64_t GetValue() const { return mValue; }
    void SetValue(int64_t value) { mValue = value; }
    void Choose(int64_t place);

private:
    std::vector<Item> mItems;
    int64_t mValue = 0;
};

/// A number that stays within its range: what the program sets outside of it becomes the nearest end.
class UI_NumberControl : public UI_ControlView {
public:
    using UI_ControlView::UI_ControlView;

    void SetRange(double minimum, double maximum);
    double GetMinimum() const { return mMinimum; }
    double GetMaximum() const { return mMaximum; }
    /// What one press of an arrow key adds.
    void SetIncrement(double step) { mIncrement = step; }
    double GetIncrement() const { return mIncrement; }
    /// Those that are shown; the value may have more.
    void SetDecimalPlaces(int places) { mDecimalPlaces = places; }
    int GetDecimalPlaces() const { return mDecimalPlaces; }

    double GetValue() const { return mValue; }
    void SetValue(double value);
    void Enter(double value);

private:
    double mMinimum = 0, mMaximum = 0, mValue = 0, mIncrement = 1;
    int mDecimalPlaces = 0;
};

class UI_Slider final : public UI_NumberControl {
public:
    static constexpr const char* kInterfaceName = "UI_Slider";
    using UI_NumberControl::UI_NumberControl;

    /// The track is drawn over the full width, not only up to the knob.
    void SetFullWidthTrack(bool isFullWidth) { mHasFullWidthTrack = isFullWidth; }
    bool HasFullWidthTrack() const { return mHasFullWidthTrack; }

private:
    bool mHasFullWidthTrack = false;
};

/// A field to type a number into.
class UI_HotTextNumber final : public UI_NumberControl {
public:
    static constexpr const char* kInterfaceName = "UI_HotTextNumber";
    using UI_NumberControl::UI_NumberControl;
};

} // namespace zelui::controls
