/*
 * Fills in the codec, pixel format and flags for two kinds of picture essence, each after
 * AnalyzePictureDescriptor has accepted the descriptor and set the size, rate and coding label.
 */
#include "Codecs/CodecFamilies.h"

#include "Codecs/DebugDatabaseFlag.h"
#include "Codecs/PictureCodingLabels.h"
#include "zelcore/Debug.h"
#include "zelcore/Strings.h"

namespace Zarquin {

bool MPEG4_SimpleEssenceDescriptor::Analyze() {
    if (!AnalyzePictureDescriptor()) return false;
    mVideoInfo.subtypeCode = "MPG4"_codec;
    mCodec = "mpg4"_codec;
    mHardwareVendor = kNoHardwareDecoder;
    mStreamFlags |= kLongGop | kProxy;
    mPixelFormat = "yuy2"_format;
    if (LabelTextEquals(mPictureCodingLabel, u"06.0e.2b.34.04.01.01.03.04.01.02.02.01.20.02.04"))
        mAnalysisText += zelcore::config::Localizer::Get().Lookup(
            "$$$/Halvorn/Importers/Zarquin/MPEG4_SimpleEssenceDescriptor/kMPEG4_RT_Simple=MPEG4 Simple^n");
    mChromaSubsampling = "4:2:2";
    return true;
}

// The label plays no part: a debug flag, false by default, alone makes this descriptor match.
bool OmnivorousEssenceDescriptor::Matches(const MSDK::Pro::Types::UniversalLabel&) const {
    return GetDebugDatabaseFlag(zelcore::debug::DebugDatabase::Instance(), "ZarquinEatsEverything", false);
}

bool OmnivorousEssenceDescriptor::Analyze() {
    if (!AnalyzePictureDescriptor()) return false;
    mCodec = "????"_codec;
    mPixelFormat = "bgrx"_format;
    // Takes back the 1 that AnalyzePictureDescriptor stored, so it must follow that call.
    mVideoInfo.isKnownCodec = 0;
    return true;
}

} // namespace Zarquin
