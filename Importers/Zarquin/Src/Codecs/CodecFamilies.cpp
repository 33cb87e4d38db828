/*
 * Holds the table of codec families and makes from it the prototypes against which a clip's
 * picture coding is tried. MakePrototypes builds one descriptor for each row and gives it the full
 * text of its labels. CreateEssenceDescriptorPrototypes then hands out those whose needs the host
 * and the installed decoders meet, keeping the order of the table. A new family needs a row in
 * kFamilies and, unless it matches by pattern, a label list.
 */
#include "Codecs/CodecFamilies.h"

#include "Codecs/EssenceDescriptorSelection.h"
#include "Pakrill/CodecFactory.h"
#include "zelcore/Strings.h"

#include <span>
#include <string_view>

namespace Zarquin {

namespace {

/// The coding labels of the families, by what follows their common start.
constexpr std::string_view kLabelStart = "06.0e.2b.34.04.01.01.";
// Each entry in these lists is the last nine bytes of a sixteen-byte label, without a leading dot
// because kLabelStart ends in one. This one becomes
// 06.0e.2b.34.04.01.01.01.0e.04.02.01.02.04.01.00.
constexpr std::string_view kDnx[] = {"01.0e.04.02.01.02.04.01.00"};
// The third byte from the end is 32 throughout this list and 31 throughout kAvcLongGop, so the two
// cannot claim the same label.
constexpr std::string_view kAvcIntra[] = {
    "0a.04.01.02.02.01.32.21.01", "0a.04.01.02.02.01.32.21.02", "0a.04.01.02.02.01.32.21.03",
    "0a.04.01.02.02.01.32.21.04", "0a.04.01.02.02.01.32.21.08", "0a.04.01.02.02.01.32.21.09",
    "0a.04.01.02.02.01.32.30.01", "0a.04.01.02.02.01.32.31.01", "0a.04.01.02.02.01.32.31.02",
    "0a.04.01.02.02.01.32.31.03", "0a.04.01.02.02.01.32.31.04", "0a.04.01.02.02.01.32.31.08",
    "0a.04.01.02.02.01.32.31.09", "0d.04.01.02.02.01.32.32.01", "0d.04.01.02.02.01.32.32.02",
    "0d.04.01.02.02.01.32.32.03", "0d.04.01.02.02.01.32.32.04", "0d.04.01.02.02.01.32.32.08",
    "0d.04.01.02.02.01.32.32.09", "0d.04.01.02.02.01.32.50.01"};
constexpr std::string_view kAvcLongGop[] = {"0d.04.01.02.02.01.31.11.01", "0d.04.01.02.02.01.31.40.01",
                                            "0d.04.01.02.02.01.31.50.01", "0d.04.01.02.02.01.31.60.01"};
constexpr std::string_view kProRes[] = {"0d.04.01.02.02.03.06.01.00", "0d.04.01.02.02.03.06.02.00",
                                        "0d.04.01.02.02.03.06.03.00", "0d.04.01.02.02.03.06.04.00",
                                        "0d.04.01.02.02.03.06.05.00", "0d.04.01.02.02.03.06.06.00"};
// Kept out of kMpeg2_422, which holds its neighbours ending in 04.00.00 and 04.03.00, so that this
// label leads to the I-frame descriptor.
constexpr std::string_view kMpeg2IFrame[] = {"03.04.01.02.02.01.04.02.00"};
constexpr std::string_view kMpeg2_420[] = {
    "03.04.01.02.02.01.01.11.00", "03.04.01.02.02.01.03.00.00", "03.04.01.02.02.01.03.02.00",
    "03.04.01.02.02.01.03.03.00", "03.0e.06.41.02.01.03.03.01", "03.0e.06.41.02.01.05.03.01",
    "08.04.01.02.02.01.05.00.00", "08.04.01.02.02.01.05.02.00", "08.04.01.02.02.01.05.03.00"};
constexpr std::string_view kMpeg2_422[] = {"03.04.01.02.02.01.02.03.00", "03.04.01.02.02.01.04.00.00",
                                           "03.04.01.02.02.01.04.03.00", "03.0e.06.41.02.01.04.03.01",
                                           "09.04.01.02.02.01.06.00.00", "09.04.01.02.02.01.06.02.00",
                                           "09.04.01.02.02.01.06.03.00", "09.04.01.02.02.01.07.00.00",
                                           "09.04.01.02.02.01.07.02.00", "09.04.01.02.02.01.07.03.00"};
constexpr std::string_view kImx[] = {"01.04.01.02.02.01.02.00.00", "01.04.01.02.02.01.02.01.01",
                                     "01.04.01.02.02.01.02.01.02", "01.04.01.02.02.01.02.01.03",
                                     "01.04.01.02.02.01.02.01.04", "01.04.01.02.02.01.02.01.05",
                                     "01.04.01.02.02.01.02.01.06", "03.04.01.02.02.01.02.02.00"};
constexpr std::string_view kHevcIntra[] = {
    "0d.04.01.02.02.01.44.10.01", "0d.04.01.02.02.01.44.20.01", "0d.04.01.02.02.01.44.30.01",
    "0d.04.01.02.02.01.45.20.01", "0d.04.01.02.02.01.45.30.01", "0d.04.01.02.02.01.46.10.01",
    "0d.04.01.02.02.01.46.20.01", "0d.04.01.02.02.01.46.30.01", "0d.04.01.02.02.01.46.50.01"};
constexpr std::string_view kHevcLongGop[] = {"0d.04.01.02.02.01.41.10.01", "0d.04.01.02.02.01.41.20.01",
                                             "0d.04.01.02.02.01.41.30.01"};
// The first three labels are those of kHevcLongGop as well. For them the order of kFamilies
// matters, where the plain long GOP family is tried before this one.
constexpr std::string_view kHevcLongGop422[] = {"0d.04.01.02.02.01.41.10.01", "0d.04.01.02.02.01.41.20.01",
                                                "0d.04.01.02.02.01.41.30.01", "0c.0e.15.00.05.00.01.30.00",
                                                "0d.04.01.02.02.01.42.20.01", "0d.04.01.02.02.01.42.30.01"};
constexpr std::string_view kDv[] = {"01.04.01.02.02.02.01.01.00", "01.04.01.02.02.02.01.02.00",
                                    "01.04.01.02.02.02.02.01.00", "01.04.01.02.02.02.02.02.00",
                                    "01.04.01.02.02.02.02.03.00", "01.04.01.02.02.02.02.04.00",
                                    "01.04.01.02.02.02.02.05.00", "01.04.01.02.02.02.02.06.00",
                                    "01.04.01.02.02.02.02.07.00", "01.04.01.02.02.02.02.08.00"};
constexpr std::string_view kMpeg4Simple[] = {"03.04.01.02.02.01.20.02.04"};
constexpr std::string_view kXocn[] = {"06.0e.06.04.01.02.06.05.01", "06.0e.06.04.01.02.06.06.01",
                                      "06.0e.06.04.01.02.06.07.01"};

/// When a family can be decoded.
enum class Needs { nothing, hostParameters, arriDecoder };

// The span does not own its labels; it points to the arrays above, which live as long as the
// program. Rows that name no need are offered to every host.
struct Family {
    std::shared_ptr<EssenceDescriptor> (*make)();
    std::span<const std::string_view> labels; ///< none for families that match patterns
    Needs needs = Needs::nothing;
};

// Gives the construction of each descriptor class the same signature, so that the table can hold
// plain function pointers and stay constexpr.
template <class Descriptor>
std::shared_ptr<EssenceDescriptor> Make() {
    return std::make_shared<Descriptor>();
}

/// In the order in which they are tried.
constexpr Family kFamilies[] = {
    {Make<DNxEssenceDescriptor>, kDnx},
    {Make<J2KEssenceDescriptor>, {}},
    {Make<AVCIEssenceDescriptor>, kAvcIntra},
    {Make<AVCLongGopEssenceDescriptor>, kAvcLongGop},
    {Make<ProResEssenceDescriptor>, kProRes},
    {Make<MPEG2_IFrameEssenceDescriptor>, kMpeg2IFrame, Needs::hostParameters},
    {Make<MPEG2_420EssenceDescriptor>, kMpeg2_420, Needs::hostParameters},
    {Make<MPEG2_422EssenceDescriptor>, kMpeg2_422, Needs::hostParameters},
    {Make<IMXEssenceDescriptor>, kImx, Needs::hostParameters},
    {Make<HEVCIntra_EssenceDescriptor>, kHevcIntra, Needs::hostParameters},
    {Make<HEVCLongGop_EssenceDescriptor>, kHevcLongGop, Needs::hostParameters},
    {Make<HEVCLongGop_422EssenceDescriptor>, kHevcLongGop422, Needs::hostParameters},
    {Make<DVEssenceDescriptor>, kDv},
    {Make<MPEG4_SimpleEssenceDescriptor>, kMpeg4Simple},
    {Make<ArriRawEssenceDescriptor>, {}, Needs::arriDecoder},
    {Make<SonyXOCN_EssenceDescriptor>, kXocn},
    {Make<OmnivorousEssenceDescriptor>, {}},
};

// Makes a prototype for every row, even one whose needs are not met. Position i in the result
// therefore belongs to kFamilies[i], which CreateEssenceDescriptorPrototypes relies on; skipping a
// row here would pair prototypes with the wrong needs.
EssenceDescriptorList MakePrototypes() {
    EssenceDescriptorList prototypes;
    for (const Family& family : kFamilies) {
        prototypes.push_back(family.make());
        for (const std::string_view label : family.labels)
            prototypes.back()->mAcceptedLabels.insert(
                zelcore::string::Std8ToUTF16String(std::string(kLabelStart).append(label)));
    }
    return prototypes;
}

} // namespace

// Each call returns a new list, but its entries point to the same shared descriptors as those of
// earlier calls. A change made to a prototype would show up for every later clip, so analysis has
// to work on separate objects.
EssenceDescriptorList CreateEssenceDescriptorPrototypes(const host::StandardParameters* standardParameters) {
    constexpr uint32_t kArriVendor = 5;
    // Made once: the texts of all labels would take a tenth of the time in which a clip opens.
    static const EssenceDescriptorList all = MakePrototypes();
    EssenceDescriptorList prototypes;
    for (size_t i = 0; i < all.size(); ++i) {
        // The needs are checked anew on every call, as they depend on the argument and on the
        // decoders available at that moment, whereas the prototypes do not.
        const Needs needs = kFamilies[i].needs;
        // Without host parameters the MPEG-2, IMX and HEVC families drop out, and a clip with one
        // of their labels can just be claimed by a family that remains.
        if (needs == Needs::hostParameters && !standardParameters) continue;
        // The factory is asked only on reaching the ARRIRAW row, the one row with this need.
        if (needs == Needs::arriDecoder && !Pakrill::CodecFactory::IsDecompressorAvailable("arri"_codec, kArriVendor))
            continue;
        prototypes.push_back(all[i]);
    }
    return prototypes;
}

} // namespace Zarquin
