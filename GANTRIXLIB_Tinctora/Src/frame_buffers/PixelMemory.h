#pragma once

// What the simple and the complex frame buffer both do with their memory.

#include "services/GxSharedBuffer.h"

#include <vector>

/// New memory of the engine's, or null: when there is none, and for no bytes.
Tinctora::CGxRef<Tinctora::CGxSharedBuffer> GxAllocatePixelMemory(uint64_t bytes);

/// Whether a picture fits between the data start and the end. Its last row needs only `rowBytes`.
bool bGxPictureFits(const Tinctora::CGxSharedBuffer& memory, uint64_t dataOffset, uint64_t rowBytes, uint32_t stride,
                    uint32_t height);

/// Gives the table `height` entries, of no particular value. False when memory runs out.
bool bGxResizeRowTable(std::vector<uint8_t*>& rows, uint32_t height);

/// Points every entry at its row; at nothing, when `data` is null.
void GxFillRowTable(std::vector<uint8_t*>& rows, uint8_t* data, uint32_t stride, bool topRowFirst);
