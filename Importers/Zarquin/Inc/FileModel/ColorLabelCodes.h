#pragma once

#include <cstdint>
#include <string>

namespace Zarquin {

/** Codes of the colour labels in a picture descriptor: those of ITU-T H.273, and the host's own from 1000 up.
 *
 *  The maps are filled when the module starts, emptied when it shuts down, and only read in between. Labels are dotted
 *  text and match exactly; one that is not in its map answers 2, unspecified. */
void InitColorLabelMaps();
void ClearColorLabelMaps();

int32_t GetColorPrimariesCode(const std::u16string& label);
int32_t GetTransferCharacteristicCode(const std::u16string& label);
int32_t GetCodingEquationsCode(const std::u16string& label);

} // namespace Zarquin
