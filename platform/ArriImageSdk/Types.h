#pragma once

#include "zelcore/Guid.h"

#include <cstdint>
#include <memory>
#include <stdexcept>
#include <string>

/** Develops ARRIRAW frames. It stands in for the camera maker's library and knows what is published of the format. */
namespace ArriImageSdk {

template <class T>
using SharedPtr = std::shared_ptr<T>;

/// Success, or an error code with a text that a user can read.
class Result {
public:
    enum Code : uint32_t { kSuccess, kFailed, kInvalidArgument, kUnsupported, kMissingMetadata = 8 };
    static const Result success;

    Result() = default;
    Result(Code code, std::string text) : mCode(code), mText(std::move(text)) {}

    explicit operator bool() const { return mCode == kSuccess; }
    bool operator==(const Result& other) const { return mCode == other.mCode; }
    uint32_t errorCode() const { return mCode; }
    const std::string& msg() const { return mText; }

private:
    Code mCode = kSuccess;
    std::string mText;
};

/// A failure as an exception. The library itself throws none: it is for its callers.
class Error : public std::runtime_error {
public:
    explicit Error(const std::string& text) : std::runtime_error(text) {}
    Result result() const { return {Result::kFailed, what()}; }
};

namespace Types {

using UUID = zelcore::utility::Guid;

/** A fraction in lowest terms, its denominator above 0. Whatever is divided by 0 is 0/1; a result whose terms outgrow
 *  64 bits loses its lowest bits. */
class Rational {
public:
    Rational() = default;
    Rational(int64_t numerator, int64_t denominator) : Rational(reduce(numerator, denominator)) {}

    int64_t numerator() const { return mNumerator; }
    int64_t denominator() const { return mDenominator; }
    /// Halves go away from 0.
    int64_t round() const;

    Rational operator*(const Rational& other) const;
    Rational operator/(const Rational& other) const;
    bool operator==(const Rational&) const = default;

private:
    static Rational reduce(__int128 numerator, __int128 denominator);

    int64_t mNumerator = 0, mDenominator = 1;
};

} // namespace Types

/// Base of the interfaces that callers may implement too.
class IInterfaceObject {
public:
    virtual ~IInterfaceObject();
    /// The same for all: it names the version of the interfaces.
    virtual const Types::UUID& GetInterfaceObjectId() const;
};

} // namespace ArriImageSdk
