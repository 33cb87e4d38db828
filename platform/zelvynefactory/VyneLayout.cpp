/*
 * Turns a JSON layout into a dialog with a flat list of controls. The root's widget name settles
 * the dialect, and with it the prefix that every widget below must carry. The reader then walks
 * the children depth first; rows and columns add only what lies inside them. Labels carry over
 * from one widget to the next, so the order of reading matters. A required key that is missing, or
 * an unknown widget, throws before any dialog is made.
 */
#include "zelvynefactory/VyneLayout.h"

#include "zelcore/Strings.h"

#include <nlohmann/json.hpp>

namespace zelvynefactory {

using namespace zelui::controls;
using Json = nlohmann::json;
using zelui::ui::UI_DialogView;

namespace {

constexpr std::string_view kCurrentPrefix = "zel_";

std::string Localize(const std::string& keyAndDefault) {
    return zelcore::string::UTF16ToUTF8String(zelcore::config::Localizer::Get().Lookup(keyAndDefault));
}

/// Collects the controls. Sizes, spacing and alignment mean nothing where nothing is drawn.
class ControlReader {
public:
    explicit ControlReader(std::string_view prefix) : mPrefix(prefix) {}

    void ReadChildren(const Json& parent) {
        for (const Json& child : parent.at("children")) Read(child);
    }

    std::vector<UI_DialogView::Control> controls;

private:
    void Read(const Json& widget) {
        static constexpr std::pair<std::string_view, void (ControlReader::*)(const Json&)> kWidgets[] = {
            {"row", &ControlReader::ReadChildren},
            {"column", &ControlReader::ReadChildren},
            {"static_text", &ControlReader::ReadLabel},
            {"button", &ControlReader::ReadButton},
            {"ok_cancel_row", &ControlReader::ReadOkCancelRow},
            {"popup", &ControlReader::ReadPopup},
            {"slider", &ControlReader::ReadNumber<UI_Slider>},
            {"hot_text_number", &ControlReader::ReadNumber<UI_HotTextNumber>},
        };
        const std::string kind = widget.at("widget");
        // The prefix is part of the match: under "zel_dialog" a "zel_slider" is found, but a bare
        // "slider" is unknown.
        for (const auto& [name, read] : kWidgets)
            if (kind == mPrefix + std::string(name)) return (this->*read)(widget);
        throw std::runtime_error("a layout has the unknown widget \"" + kind + "\"");
    }

    // The label stays until another name comes, even across rows and columns: a static text
    // "Radius" also names the slider after it, if that has no name.
    void ReadLabel(const Json& widget) {
        if (widget.contains("name")) mLabel = Localize(widget.at("name"));
    }

    /// A control without a name of its own goes by the one before it.
    template <class Control>
    Control& Add(const Json& widget) {
        ReadLabel(widget);
        const auto control = std::make_shared<Control>(widget.at("identifier").get<std::string>(), mLabel);
        controls.push_back(control);
        return *control;
    }

    void ReadButton(const Json& widget) { Add<UI_Button>(widget); }

    void ReadOkCancelRow(const Json&) {
        // These two have fixed identifiers and texts, and leave the carried label as it was.
        controls.push_back(std::make_shared<UI_Button>("okButton", "OK"));
        controls.push_back(std::make_shared<UI_Button>("cancelButton", "Cancel"));
    }

    void ReadPopup(const Json& widget) {
        UI_Popup& popup = Add<UI_Popup>(widget);
        // No value is read from the layout, so the popup starts at 0, the first item.
        for (const Json& item : widget.at("items")) popup.AddItem(Localize(item));
    }

    template <class Control>
    void ReadNumber(const Json& widget) {
        UI_NumberControl& number = Add<Control>(widget);
        // The range must come before the value. It starts as 0 to 0, and SetValue moves what lies
        // outside to the nearest end, so a value of 50 would become 0.
        number.SetRange(widget.at("minimum"), widget.at("maximum"));
        number.SetValue(widget.at("value"));
        number.SetIncrement(widget.value("increment", 1.0));
        number.SetDecimalPlaces(widget.value("decimal_places", 0));
    }

    const std::string mPrefix;
    std::string mLabel;
};

} // namespace

std::unique_ptr<UI_DialogView> ReadLayout(std::istream& script) {
    const Json dialog = Json::parse(script);
    const std::string kind = dialog.at("widget");
    // "zel_dialog" and "dialog" both leave "dialog" once their prefix is cut off; "zel_row" leaves
    // "row" and throws.
    const std::string_view prefix = kind.starts_with(kCurrentPrefix) ? kCurrentPrefix : "";
    if (kind.substr(prefix.size()) != "dialog") throw std::runtime_error("a layout does not begin with a dialog");
    ControlReader reader(prefix);
    reader.ReadChildren(dialog);
    return std::make_unique<UI_DialogView>(dialog.at("identifier").get<std::string>(), Localize(dialog.at("name")),
                                           std::move(reader.controls));
}

} // namespace zelvynefactory
