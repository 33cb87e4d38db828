#include "services/GxRijndaelBlockCipher.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

namespace {

// A word is one column of the state, with its top row in the lowest byte: a block is read from memory as it lies.
static_assert(std::endian::native == std::endian::little);
using Block = std::array<uint32_t, 4>;
using SBox = std::array<uint8_t, 256>;

/// The product in the field of 256 elements.
constexpr uint8_t Multiply(uint8_t a, uint8_t b) {
    uint8_t product = 0;
    for (; b != 0; b >>= 1) {
        if (b & 1) product ^= a;
        a = static_cast<uint8_t>(a << 1 ^ (a & 0x80 ? 0x1B : 0));
    }
    return product;
}

constexpr SBox MakeSBox() {
    constexpr uint8_t kGenerator = 3, kItsInverse = 0xF6, kOffset = 0x63;
    SBox box{kOffset};
    uint8_t element = 1, inverse = 1;
    do {
        box[element] = inverse ^ std::rotl(inverse, 1) ^ std::rotl(inverse, 2) ^ std::rotl(inverse, 3) ^
                       std::rotl(inverse, 4) ^ kOffset;
        element = Multiply(element, kGenerator);
        inverse = Multiply(inverse, kItsInverse);
    } while (element != 1);
    return box;
}

constexpr SBox Invert(const SBox& box) {
    SBox inverse{};
    for (size_t i = 0; i < box.size(); ++i) inverse[box[i]] = static_cast<uint8_t>(i);
    return inverse;
}

/// All that tells enciphering from deciphering.
struct Direction {
    constexpr Direction(const SBox& substitution, std::array<uint8_t, 4> mixing, int rowShift)
        : box(substitution), shift(rowShift) {
        for (size_t byte = 0; byte < box.size(); ++byte) {
            uint32_t column = 0;
            for (int row = 0; row < 4; ++row) column |= uint32_t{Multiply(box[byte], mixing[row])} << (8 * row);
            for (int row = 0; row < 4; ++row) mixed[row][byte] = std::rotl(column, 8 * row);
        }
    }

    uint32_t mixed[4][256] = {}; ///< what a byte of each row, substituted, adds to its column
    SBox box;
    int shift; ///< row r of a column comes from the column r × shift to its right
};

constexpr Direction kForward(MakeSBox(), {2, 1, 1, 3}, 1);
constexpr Direction kBackward(Invert(kForward.box), {14, 9, 13, 11}, 3);

constexpr uint8_t Row(uint32_t column, int row) { return static_cast<uint8_t>(column >> (8 * row)); }

template <const Direction& kWay>
uint32_t Substitute(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    const auto at = [](uint32_t column, int row) { return uint32_t{kWay.box[Row(column, row)]} << (8 * row); };
    return at(a, 0) | at(b, 1) | at(c, 2) | at(d, 3);
}

template <const Direction& kWay>
uint32_t SubstituteAndMix(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    return kWay.mixed[0][Row(a, 0)] ^ kWay.mixed[1][Row(b, 1)] ^ kWay.mixed[2][Row(c, 2)] ^ kWay.mixed[3][Row(d, 3)];
}

template <const Direction& kWay, auto kColumn>
[[gnu::always_inline]] inline Block Round(const Block& state, const uint32_t* key) {
    const auto column = [&](int i) {
        return key[i] ^ kColumn(state[i], state[(i + kWay.shift) % 4], state[(i + 2 * kWay.shift) % 4],
                                state[(i + 3 * kWay.shift) % 4]);
    };
    return {column(0), column(1), column(2), column(3)};
}

Block Xor(const Block& a, const uint32_t* b) { return {a[0] ^ b[0], a[1] ^ b[1], a[2] ^ b[2], a[3] ^ b[3]}; }

template <const Direction& kWay>
Block Transform(const Block& block, const uint32_t* schedule, uint32_t rounds) {
    Block state = Xor(block, schedule);
    for (size_t round = 1; round < rounds; ++round)
        state = Round<kWay, SubstituteAndMix<kWay>>(state, schedule + 4 * round);
    return Round<kWay, Substitute<kWay>>(state, schedule + 4 * rounds);
}

uint32_t SubstituteWord(uint32_t word) { return Substitute<kForward>(word, word, word, word); }

/// The schedule begins with the key.
void ExpandKey(std::span<uint32_t> schedule, size_t keyWords) {
    uint8_t roundConstant = 1;
    for (size_t i = keyWords; i < schedule.size(); ++i) {
        uint32_t word = schedule[i - 1];
        if (i % keyWords == 0) {
            word = SubstituteWord(std::rotr(word, 8)) ^ roundConstant;
            roundConstant = Multiply(roundConstant, 2);
        } else if (keyWords == 8 && i % keyWords == 4) {
            word = SubstituteWord(word);
        }
        schedule[i] = schedule[i - keyWords] ^ word;
    }
}

/// For the equivalent inverse cipher, whose rounds have the shape of the forward ones.
void InvertSchedule(std::span<uint32_t> schedule) {
    std::reverse(schedule.begin(), schedule.end());
    for (auto key = schedule.begin(); key != schedule.end(); key += 4) std::reverse(key, key + 4);
    for (uint32_t& word : schedule.subspan(4, schedule.size() - 8)) {
        const uint32_t substituted = SubstituteWord(word); // which the tables undo
        word = SubstituteAndMix<kBackward>(substituted, substituted, substituted, substituted);
    }
}

} // namespace

bool CGxRijndaelBlockCipher::bSetKey(uint32_t direction, const void* key, uint32_t keySize) {
    if (keySize != 16 && keySize != 24 && keySize != 32) return false;
    const uint32_t keyWords = keySize / sizeof(uint32_t);
    mDirection = direction;
    mRounds = keyWords + 6;

    const std::span<uint32_t> schedule(mSchedule.data(), 4 * (mRounds + 1));
    std::memcpy(schedule.data(), key, keySize);
    ExpandKey(schedule, keyWords);
    if (direction == kDecipher) InvertSchedule(schedule);
    return true;
}

bool CGxRijndaelBlockCipher::bProcess(uint8_t* destination, const uint8_t* vector, const uint8_t* source,
                                      uint32_t size) {
    if (mRounds == 0 || size % kBlockSize != 0) return false;

    Block chain{};
    if (vector) std::memcpy(chain.data(), vector, kBlockSize);
    for (size_t at = 0; at < size; at += kBlockSize) {
        Block in;
        std::memcpy(in.data(), source + at, kBlockSize);
        const Block out = mDirection == kDecipher
                              ? Xor(Transform<kBackward>(in, mSchedule.data(), mRounds), chain.data())
                              : Transform<kForward>(Xor(in, chain.data()), mSchedule.data(), mRounds);
        if (vector) chain = mDirection == kDecipher ? in : out;
        std::memcpy(destination + at, out.data(), kBlockSize);
    }
    return true;
}
