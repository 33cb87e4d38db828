#pragma once

#include "services/GxRandomNumberGenerator.h"

#include <array>

/** The same bytes for the same seed, on every machine: the keys of enciphered files are drawn from it.
 *  Despite its name it is a multiply-with-carry generator, and it is no source of secrets. */
class CGxMersenneTwister : public CGxRandomNumberGenerator {
public:
    explicit CGxMersenneTwister(uint32_t seed);

    /** One step gives four bytes, and what a call leaves of its last step is lost. A null buffer only advances. */
    bool bGenerate(void* buffer, uint32_t size) override;

private:
    uint32_t nStep();

    std::array<uint32_t, 4> mHistory; ///< the newest output first
    uint32_t mCarry;
};
