#pragma once

// The components of a script variable, by their number.

#include "services/GxScriptParser.h"

#include <initializer_list>
#include <string>
#include <string_view>

inline std::string sGxComponentName(std::string_view name, int component) {
    return std::string(name) + '.' + "xyzw"[component];
}

/// 0 for an unknown variable.
inline double fGxGetComponent(const CGxScriptParser& parser, std::string_view name, int component) {
    return parser.fGetVariable(sGxComponentName(name, component), 0);
}

/// From x on, as many as there are values.
inline void GxSetComponents(CGxScriptParser& parser, std::string_view name, std::initializer_list<double> values) {
    int component = 0;
    for (const double value : values) parser.SetVariable(sGxComponentName(name, component++), value);
}
