#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

/** Tells in which order the pictures of an H.264 or HEVC stream are shown, from their headers alone.
 *
 *  It takes one picture after the other in stored order, from any key frame on. One thread at a time. */
class PictureOrder {
public:
    explicit PictureOrder(bool isHEVC);
    ~PictureOrder();
    PictureOrder(const PictureOrder&) = delete;
    PictureOrder& operator=(const PictureOrder&) = delete;

    /** A number for the next picture: those with lower numbers are shown before it. No value when the bytes lack its
     *  header; they need not reach to its end. Parameter sets are learnt from every call. */
    std::optional<int64_t> Read(std::span<const uint8_t> picture);

private:
    struct State;
    std::unique_ptr<State> mState;
};
