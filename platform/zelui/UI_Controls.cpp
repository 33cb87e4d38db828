/*
 * Keeps the values of popups and number fields valid and tells handlers about choices and entries.
 * Choose and Enter check first, throw on bad input with the old value untouched, and notify last;
 * SetRange and SetValue adjust the value silently.
 */
#include "zelui/UI_Controls.h"

#include <algorithm>
#include <sstream>
#include <stdexcept>

namespace zelui::controls {

// Both callers store the new value first, so even the mChanging handlers already see it.
void UI_ControlView::Notify() const {
    for (const Handler& handler : mChanging) handler();
    for (const Handler& handler : mChanged) handler();
}

void UI_Popup::Choose(int64_t place) {
    if (place < 0 || place >= std::ssize(mItems))
        throw std::invalid_argument(GetIdentifier() + " has no item " + std::to_string(place));
    const Item& item = mItems[static_cast<size_t>(place)];
    if (!item.isEnabled) throw std::invalid_argument("\"" + item.text + "\" of " + GetIdentifier() + " is disabled");
    mValue = place;
    Notify();
}

void UI_NumberControl::SetRange(double minimum, double maximum) {
    mMinimum = minimum;
    mMaximum = std::max(minimum, maximum);
    // Fits the current value into the new range: 50 becomes 10 when the range shrinks to 0 to 10.
    SetValue(mValue);
}

// NaN fails the comparison and becomes the minimum.
void UI_NumberControl::SetValue(double value) { mValue = value >= mMinimum ? std::min(value, mMaximum) : mMinimum; }

void UI_NumberControl::Enter(double value) {
    // Written as a negation so that NaN is refused too.
    if (!(value >= mMinimum && value <= mMaximum)) {
        std::ostringstream text;
        text << GetIdentifier() << " goes from " << mMinimum << " to " << mMaximum << ", not to " << value;
        throw std::invalid_argument(text.str());
    }
    mValue = value;
    Notify();
}

} // namespace zelui::controls
