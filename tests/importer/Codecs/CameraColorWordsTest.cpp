/*
 * Checks how words and text from cameras become colour codes. Both functions fill codes still at
 * 2, the value for unspecified, and return status 0 on success or 3 when something stays open.
 */
#include "Codecs/CameraColorWords.h"

#include <gtest/gtest.h>

namespace CameraColorWordsTest {
using namespace Zarquin;

TEST(CameraColorWords, FillWhatIsNotKnownYet) {
    // A gamma word alone can supply all three codes, but primaries already known as 9 are kept.
    // Words match by case, so S-Log3 finds nothing. Status 3 can still come with a partial result,
    // as s-gamut3 shows.
    const struct {
        const char *primariesWord, *gammaWord, *matrixWord;
        uint32_t knownPrimaries;
        uint32_t status, primaries, transfer, matrix;
    } cases[] = {
        {"", "s-log3", "", 2, 0, 1011, 1001, 1},
        {"", "s-log3", "", 9, 0, 9, 1001, 1},
        {"", "S-Log3", "", 2, 3, 2, 2, 2},
        {"s-gamut3", "", "", 2, 3, 1011, 2, 2},
        {"rec2020", "util5", "rec2020ncl", 2, 0, 9, 1001, 9},
    };
    for (const auto& c : cases) {
        uint32_t primaries = c.knownPrimaries, transfer = 2, matrix = 2;
        bool resolved = false;
        EXPECT_EQ(
            LookupCameraColorCodes(c.primariesWord, c.gammaWord, c.matrixWord, primaries, transfer, matrix, resolved),
            c.status);
        EXPECT_EQ(resolved, c.status == 0);
        EXPECT_EQ(primaries, c.primaries);
        EXPECT_EQ(transfer, c.transfer);
        EXPECT_EQ(matrix, c.matrix);
    }
}

TEST(CameraColorWords, FindPanasonicsLogInLines) {
    // An empty line between the two names is passed over, but one at the start ends the search
    // with nothing set.
    const struct {
        const char* text;
        uint32_t status, primaries, transfer;
    } cases[] = {
        {"Gamma: V-Log\n\nGamut: V-Gamut", 0, 1020, 1010},
        {"V-Log", 3, 2, 1010},
        {"\nV-Log\nV-Gamut", 3, 2, 2},
        {"", 3, 2, 2},
    };
    for (const auto& c : cases) {
        uint32_t primaries = 2, transfer = 2, matrix = 2;
        bool resolved = false;
        EXPECT_EQ(DetectPanasonicVLog(c.text, primaries, transfer, matrix, resolved), c.status);
        EXPECT_EQ(primaries, c.primaries);
        EXPECT_EQ(transfer, c.transfer);
    }
}
} // namespace CameraColorWordsTest
