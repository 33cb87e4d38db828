/*
 * Implements exact fractions for times and rates, and the common base of the interfaces. Products
 * and quotients are formed in 128 bits and all pass through Rational::reduce, which alone sets the
 * terms.
 */
#include "ArriImageSdk/Types.h"

#include <utility>

namespace ArriImageSdk {

const Result Result::success;

namespace Types {

Rational Rational::reduce(__int128 numerator, __int128 denominator) {
    // Division by the fraction 0/1 arrives here as a denominator of 0 and becomes 0/1.
    if (denominator == 0) return {};
    const bool isNegative = (numerator < 0) != (denominator < 0);
    if (numerator < 0) numerator = -numerator;
    if (denominator < 0) denominator = -denominator;
    __int128 divisor = denominator;
    // Euclid's algorithm: 6/-4 finds the divisor 2 and gives -3/2. For a numerator of 0 the
    // divisor stays the denominator, which gives 0/1.
    for (__int128 rest = numerator; rest != 0;) divisor = std::exchange(rest, divisor % rest);
    numerator /= divisor;
    denominator /= divisor;
    if (numerator > INT64_MAX || denominator > INT64_MAX)
        return reduce((isNegative ? -numerator : numerator) / 2, (denominator + 1) / 2);

    Rational reduced;
    reduced.mNumerator = static_cast<int64_t>(isNegative ? -numerator : numerator);
    reduced.mDenominator = static_cast<int64_t>(denominator);
    return reduced;
}

int64_t Rational::round() const {
    // The half takes the sign of the numerator because integer division cuts towards 0: -3/2
    // becomes (-6 - 2) / 4 = -2.
    const __int128 half = mNumerator < 0 ? -mDenominator : mDenominator;
    return static_cast<int64_t>((__int128{mNumerator} * 2 + half) / (__int128{mDenominator} * 2));
}

Rational Rational::operator*(const Rational& other) const {
    return reduce(__int128{mNumerator} * other.mNumerator, __int128{mDenominator} * other.mDenominator);
}

Rational Rational::operator/(const Rational& other) const {
    return reduce(__int128{mNumerator} * other.mDenominator, __int128{mDenominator} * other.mNumerator);
}

} // namespace Types

IInterfaceObject::~IInterfaceObject() = default;

const Types::UUID& IInterfaceObject::GetInterfaceObjectId() const {
    static const Types::UUID id("fffa5b46-3f06-4411-b4de-73e24992917a");
    return id;
}

} // namespace ArriImageSdk
