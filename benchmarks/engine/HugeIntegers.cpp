/*
 * Times ModularExponentiation at 2,048 bits beside Python's pow on the same numbers. The operands
 * come from a generator with a fixed seed. They go to Python as hex together with the result, and
 * the program asserts that both results agree before it times its own.
 */
#include "Benchmark.h"
#include "services/GxMersenneTwister.h"
#include "services/GxModularArithmetic.h"
#include "support/Python.h"

namespace {

constexpr uint32_t kBits = 2048;

std::string Hex(const CGxHugeInteger& value) {
    uint8_t bytes[kBits / 8];
    CGxString text;
    text.SetBinary(bytes, value.nEncode(bytes, sizeof bytes, CGxHugeInteger::kUnsigned), true);
    return std::string(text);
}

void Run() {
    CGxMersenneTwister generator(1);
    const CGxHugeInteger base(generator, kBits), exponent(generator, kBits);
    CGxHugeInteger modulus(generator, kBits), power;
    // Sets the lowest and the highest bit, so the modulus is odd and has its full 2,048 bits
    // whatever was drawn.
    modulus.bSetBit(0);
    modulus.bSetBit(kBits - 1);
    const double ours = benchmark::Measure([&] { power = ModularExponentiation(base, exponent, modulus); });

    const char* const program = R"(
import sys, timeit
x, e, m, power = (int(line, 16) for line in sys.stdin)
assert pow(x, e, m) == power
print(1000 * min(timeit.repeat(lambda: pow(x, e, m), number=1, repeat=7)))
)";
    // The order must match the names that the program unpacks: x, e, m, power.
    const auto answer = test_support::PythonLines(program, {Hex(base), Hex(exponent), Hex(modulus), Hex(power)});
    benchmark::PrintRow("ModularExponentiation, 2,048 bits", ours, std::stod(answer.at(0)), "Python's pow");
}

const benchmark::Group group("engine.integers", Run);

} // namespace
