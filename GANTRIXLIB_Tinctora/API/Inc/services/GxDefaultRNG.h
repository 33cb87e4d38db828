#pragma once

#include "services/GxRandomNumberGenerator.h"

/** Draws from the operating system's cryptographic source. */
class CGxDefaultRNG : public CGxRandomNumberGenerator {
public:
    /** False where the system has no such source. */
    bool bIsReady() const override;
    bool bGenerate(void* buffer, uint32_t size) override;
};
