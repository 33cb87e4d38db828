/*
 * Operates the importer's source-settings dialog in place of a user. RunDialog registers a front
 * end and calls the importer, which hands the open dialog to a callback. ChangeSettings has that
 * callback carry out the actions and press OK, while PrintSettings has it list the controls. An
 * error in the callback is kept as text and thrown once the importer has returned.
 */
#include "Settings.h"

#include "zelui/UI_DialogView.h"

#include <algorithm>
#include <charconv>
#include <iomanip>
#include <iostream>
#include <sstream>
#include <stdexcept>

using namespace zelui::controls;
using zelui::ui::UI_DialogView;

namespace {

constexpr int32_t kSettingsDialogSelector = 72;

/// Opens the clip's dialog for `user`. When he leaves it open, it is cancelled.
void RunDialog(const Clip& clip, const std::function<void(UI_DialogView&)>& user) {
    if (clip.GetInformation().sourceSettingsKey.IsEmpty())
        throw std::runtime_error(clip.GetPath() + ": has no source settings");
    // Set beforehand and cleared after the callback has succeeded: if the importer never opens a
    // dialog, this text is what gets thrown.
    std::string failure = "the dialog of its source settings doesn't open";
    // The importer would keep an exception to itself.
    const zelui::ui::ScopedFrontEnd frontEnd([&](UI_DialogView& dialog) {
        try {
            user(dialog);
            failure.clear();
        } catch (const std::exception& exception) {
            failure = exception.what();
        }
    });
    host::SettingsDialogRecord record{};
    record.instance = clip.GetInstance();
    // Points to the clip's own settings and not to a copy, so what the dialog changes there
    // reaches later requests.
    record.settings = static_cast<host::SourceSettingsRecord*>(clip.GetInformation().privateData);
    // A refusal by the importer is thrown here and goes before a failure in the callback.
    Check(clip.GetImporter().Call(kSettingsDialogSelector, nullptr, &record), kSettingsDialogSelector, clip.GetPath());
    if (!failure.empty()) throw std::runtime_error(clip.GetPath() + ": " + failure);
}

template <class Number>
Number Parse(const std::string& text, const std::string& complaint) {
    // The number must fill the whole text: "12x" stops early and is refused, as is "1.5" where an
    // integer is wanted. An empty text is refused too.
    Number number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) throw std::runtime_error(complaint);
    return number;
}

void Choose(UI_Popup& popup, const std::string& item) {
    const auto& items = popup.GetItems();
    // The text of an item goes before its number: with an item "800" in the list, 800 chooses that
    // one and not the item at index 800. Of equal texts the first is taken.
    const auto named = std::ranges::find(items, item, &UI_Popup::Item::text);
    popup.Choose(named != items.end() ? named - items.begin()
                                      : Parse<int64_t>(item, popup.GetIdentifier() + " has no item \"" + item + "\""));
}

void Act(UI_DialogView& dialog, const SettingsAction& action) {
    const std::string& name = action.identifier;
    // An earlier action may have pressed a button that closes the dialog.
    if (!dialog.IsOpen()) throw std::runtime_error("the dialog is closed before it comes to " + name);
    UI_ControlView* const control = dialog.Find(name).get();
    if (!control) throw std::runtime_error("its settings have no control \"" + name + "\"");

    auto* const button = dynamic_cast<UI_Button*>(control);
    // Refuses a button with a value and any other control without one. The uses of *action.value
    // below rely on this.
    if (action.value.has_value() == (button != nullptr))
        throw std::runtime_error(name + (button ? " is a button: use --press" : " is no button: use --set"));
    if (button) button->Press();
    if (auto* popup = dynamic_cast<UI_Popup*>(control)) Choose(*popup, *action.value);
    if (auto* number = dynamic_cast<UI_NumberControl*>(control))
        number->Enter(Parse<double>(*action.value, "\"" + *action.value + "\" is no number"));
}

std::string DescribeValue(const UI_ControlView& control) {
    std::ostringstream text;
    if (const auto* number = dynamic_cast<const UI_NumberControl*>(&control)) {
        // A slider shows no digits, and so rounds none away.
        if (dynamic_cast<const UI_HotTextNumber*>(number))
            text << std::fixed << std::setprecision(number->GetDecimalPlaces());
        text << number->GetValue() << "  (" << number->GetMinimum() << " to " << number->GetMaximum() << ")";
    } else if (const auto* popup = dynamic_cast<const UI_Popup*>(&control)) {
        const auto& items = popup->GetItems();
        // A negative value, cast to size_t, lies beyond the items and prints as "none".
        const auto chosen = static_cast<size_t>(popup->GetValue());
        text << (chosen < items.size() ? items[chosen].text : "none") << "  (";
        // With the first of two items chosen, this gives "Off  (0 Off, 1 On [disabled])". The
        // numbers are those that Choose accepts.
        for (size_t i = 0; i < items.size(); ++i)
            text << (i ? ", " : "") << i << " " << items[i].text << (items[i].isEnabled ? "" : " [disabled]");
        text << ")";
    } else {
        text << "(button)";
    }
    return text.str();
}

} // namespace

void ChangeSettings(const Clip& clip, const std::vector<SettingsAction>& actions) {
    RunDialog(clip, [&](UI_DialogView& dialog) {
        for (const SettingsAction& action : actions) Act(dialog, action);
        // OK goes through Act as well, so a dialog without that button is an error and not a
        // silent loss of the changes.
        if (dialog.IsOpen()) Act(dialog, {"okButton", std::nullopt});
    });
}

void PrintSettings(const Clip& clip) {
    constexpr int kIdentifierWidth = 27, kLabelWidth = 18;
    RunDialog(clip, [](UI_DialogView& dialog) {
        // std::left stays in force for the stream, while a width holds for one item and is set
        // again for each column.
        std::cout << dialog.GetTitle() << "\n" << std::left;
        for (const auto& control : dialog.GetControls())
            std::cout << std::setw(kIdentifierWidth) << control->GetIdentifier() << std::setw(kLabelWidth)
                      << control->GetLabel() << DescribeValue(*control) << "\n";
    });
}
