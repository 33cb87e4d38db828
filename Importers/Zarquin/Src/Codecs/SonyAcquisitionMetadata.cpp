/*
 * Finds out which gamma and colour labels a camera wrote into the first packet of the data track.
 * GetAcquisitionLabels reads that packet once, keeps the three tags of interest and caches them in
 * the descriptor. CheckForSLOGColorSpace and GetSonyColorSpace both draw on that cache, the first
 * to match a gamma against kGammas, the second to turn labels into colour codes. Both check
 * mSupport first, because GetAcquisitionLabels uses it unchecked.
 */
#include "Codecs/SonyAcquisitionMetadata.h"

#include "Codecs/EssenceDescriptor.h"
#include "Codecs/IEssenceDescriptorSupport.h"
#include "Codecs/PictureCodingLabels.h"
#include "FileModel/ColorLabelCodes.h"
#include "mxf/Exceptions.h"
#include "mxf/Klv.h"
#include "zelcore/Debug.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <iterator>

namespace Zarquin {

namespace KLV = MSDK::Pro::KLV;
using MSDK::Pro::Exceptions::BaseException;
using MSDK::Pro::Types::UniversalLabel;

namespace {

constexpr KLV::Key kAcquisitionMetadataSet{"06.0e.2b.34.02.53.01.01.0c.02.01.01.02.01.00.00"};
constexpr uint16_t kCaptureGammaTag = 0x3210, kColorPrimariesTag = 0x3219, kCodingEquationsTag = 0x321A;

struct Gamma {
    uint8_t label[2]; ///< the last two bytes of the label that names it
    SonyGamma gamma;
    const char* description;
};
constexpr Gamma kGammas[] = {
    {{0x05, 0x01}, kSLog, "$$$/Halvorn/Importers/Zarquin/GammaDescriptionSLog=Gamma: S-Gamut/S-Log^n"},
    {{0x05, 0x02}, kFSLog, "$$$/Halvorn/Importers/Zarquin/GammaDescriptionFSLog=Gamma: FS-Log^n"},
    {{0x05, 0x06}, kCineLog, "$$$/Halvorn/Importers/Zarquin/GammaDescriptionCineLog=Gamma: S-Gamut3.Cine/S-Log3^n"},
    {{0x05, 0x08}, kSLog2, "$$$/Halvorn/Importers/Zarquin/GammaDescriptionSLog2=Gamma: S-Gamut/S-Log2^n"},
    {{0x05, 0x09}, kACES, "$$$/Halvorn/Importers/Zarquin/GammaDescriptionACES=Gamma: ACES^n"},
    {{0x06, 0x04}, kSLog3, "$$$/Halvorn/Importers/Zarquin/GammaDescriptionSLog3=Gamma: S-Gamut3/S-Log3^n"},
    {{0x06, 0x05}, kSLog3Cine, "$$$/Halvorn/Importers/Zarquin/GammaDescriptionSLog3Cine=Gamma: S-Log3 Cine^n"},
};

} // namespace

std::u16string GetGammaDescription(uint32_t gamma) {
    const auto found = std::ranges::find(kGammas, gamma, &Gamma::gamma);
    return found == std::end(kGammas) ? std::u16string() : zelcore::config::Localizer::Get().Lookup(found->description);
}

// Walks the packets nested in the value of the given one and returns the first whose label
// matches. Null input, no match and a parse error all give null, so callers need only one check.
// The search consumes the outer value, so a second call on the same packet would not start at the
// beginning.
std::unique_ptr<KLV::Packet> ParsePacketForKey(KLV::Packet* packet, const KLV::Key& key) {
    if (!packet) return {};
    try {
        KLV::Reader reader(packet->value());
        while (!packet->value().endOfStream()) {
            auto inner = reader.nextKLV();
            if (inner->key().label() == key.label()) return inner;
            // The value has to be skipped, or the reader would not stand at the next key.
            inner->value().discard();
        }
    } catch (const BaseException& e) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught the following exception during ParsePacketForKey(): " << e.what());
    }
    return {};
}

struct EssenceDescriptor::AcquisitionLabel {
    uint16_t tag;
    UniversalLabel label;
};

const std::vector<EssenceDescriptor::AcquisitionLabel>& EssenceDescriptor::GetAcquisitionLabels(const char* caller) {
    if (mAcquisitionLabels) return *mAcquisitionLabels;
    std::vector<AcquisitionLabel> labels;
    const auto packet = mSupport->ReadDataTrackPacket(0);
    const auto set = ParsePacketForKey(packet.get(), kAcquisitionMetadataSet);
    // Labels read before a parse error are kept. The result is cached even when it is empty, so a
    // file without the set is not searched again on the next call.
    try {
        while (set && !set->value().endOfStream()) {
            KLV::LocalElement element(set->value());
            const uint16_t tag = element.tag().value();
            if (tag == kCaptureGammaTag || tag == kColorPrimariesTag || tag == kCodingEquationsTag)
                labels.push_back({tag, UniversalLabel(element.value())});
        }
    } catch (const BaseException& e) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught the following exception during " << caller << "(): " << e.what());
    }
    mAcquisitionLabels = std::make_shared<const std::vector<AcquisitionLabel>>(std::move(labels));
    return *mAcquisitionLabels;
}

uint32_t EssenceDescriptor::CheckForSLOGColorSpace() {
    if (!mSupport || (mSupport->IsGrowing() && !IsSonyFile(*mFileContext))) return kNoSonyGamma;
    uint32_t code = kNoSonyGamma;
    for (const auto& [tag, label] : GetAcquisitionLabels("CheckForSLOGColorSpace")) {
        // The prefix covers the first 14 of the label's 16 bytes, and the table supplies the last
        // two. An ending of 05 08, for instance, gives kSLog2.
        if (tag != kCaptureGammaTag || !LabelStartsWith(label, "06.0e.2b.34.04.01.01.06.0e.06.04.01.01.01")) continue;
        const auto found = std::ranges::find_if(
            kGammas, [&](const Gamma& gamma) { return std::equal(gamma.label, gamma.label + 2, label.data() + 14); });
        // A later gamma label replaces an earlier one, even when the later one is not in the
        // table.
        code = found == std::end(kGammas) ? kNoSonyGamma : found->gamma;
    }
    if (code != kNoSonyGamma && mCodec != "avci"_codec && mCodec != "avc "_codec)
        mDecoderParameters.SetValue("DecoderParameter_DecodeToFullRange", true);
    return code;
}

void EssenceDescriptor::GetSonyColorSpace(uint32_t& primaries, uint32_t& transfer, uint32_t& matrix) {
    // The arguments are left as they came in when the file does not qualify, and a tag that is
    // absent leaves its argument alone, so callers must set defaults beforehand.
    if (!mSupport || !mFileContext || !IsSonyFile(*mFileContext)) return;
    for (const auto& [tag, label] : GetAcquisitionLabels("GetSonyColorSpace")) {
        const std::u16string text = label.toString();
        if (tag == kColorPrimariesTag) primaries = static_cast<uint32_t>(GetColorPrimariesCode(text));
        if (tag == kCaptureGammaTag) transfer = static_cast<uint32_t>(GetTransferCharacteristicCode(text));
        if (tag == kCodingEquationsTag) matrix = static_cast<uint32_t>(GetCodingEquationsCode(text));
    }
}

} // namespace Zarquin
