/*
 * Finds a kernel by the hash of its name. There is one table for each of two instruction sets,
 * filled from the lists of all the families, and it maps a hash together with a form to a kernel.
 * A lookup takes the table that suits the context's row width, then chooses between the plain,
 * aware and encoding forms by the context's colour state and a script variable. Both tables are
 * built at the first call and then only read.
 */
#include "cpu_kernels/KernelTable.h"

#include "foundation/GxCRC32CheckSum.h"
#include "services/GxScriptParser.h"
#include "zelcore/Trace.h"

#include <map>

// Each is a file of this folder, with its formulas in `formulas/`.
// clang-format off
#define GX_KERNEL_FAMILIES(Do)                                                                                         \
    Do(BasicCorrectionKernels)                                                                                         \
    Do(ColorSpaceKernels)                                                                                              \
    Do(ConvolutionKernels)                                                                                             \
    Do(CurveKernels)                                                                                                   \
    Do(EffectKernels)                                                                                                  \
    Do(FillKernels)                                                                                                    \
    Do(KeyKernels)                                                                                                     \
    Do(LookKernels)                                                                                                    \
    Do(PrimaryKernels)                                                                                                 \
    Do(RangeKernels)                                                                                                   \
    Do(RawKernels)                                                                                                     \
    Do(RepairKernels)                                                                                                  \
    Do(StepKernels)                                                                                                    \
    Do(StylingKernels)                                                                                                 \
    /* end */
// clang-format on

#define GX_DECLARE_LISTS(Family) extern const SGxKernelList kGx##Family##SSE2, kGx##Family##AVX2FMA;
// A family needs a list for both instruction sets, which GX_KERNEL_LIST defines in its source; if
// one is absent, the program does not link.
GX_KERNEL_FAMILIES(GX_DECLARE_LISTS)

namespace {

using Form = SGxKernel::Form;

// Owns no kernels: both containers point into the constant arrays behind the lists.
class CKernelTable {
public:
    explicit CKernelTable(bool bWideRows) {
#define GX_ADD_LIST(Family) Add(bWideRows ? kGx##Family##AVX2FMA : kGx##Family##SSE2);
        GX_KERNEL_FAMILIES(GX_ADD_LIST)
    }

    static const CKernelTable& Get(bool bWideRows) {
        // The tables are never freed, so lookups still work while other static objects are being
        // destroyed. Building the wide one needs no AVX2, as it only stores pointers. The language
        // guards this initialisation, so first calls may come from several threads.
        static const CKernelTable &narrow = *new CKernelTable(false), &wide = *new CKernelTable(true);
        return bWideRows ? wide : narrow;
    }

    const SGxKernel* poFind(uint32_t nKey, Form eForm) const {
        const auto found = mByKey.find({nKey, eForm});
        return found == mByKey.end() ? nullptr : found->second;
    }

    const std::vector<const SGxKernel*>& All() const { return mAll; }

private:
    // Up to three keys lead to one kernel, and an nKey of 0 means there is no third. If a key and
    // form come twice, the later kernel silently takes the entry, while mAll keeps both.
    void Add(const SGxKernelList& list) {
        for (const SGxKernel* poKernel = list.pBegin; poKernel != list.pEnd; ++poKernel) {
            mAll.push_back(poKernel);
            mByKey[{nGxHashName(poKernel->pcName), poKernel->eForm}] = poKernel;
            if (poKernel->pcAlias) mByKey[{nGxHashName(poKernel->pcAlias), poKernel->eForm}] = poKernel;
            if (poKernel->nKey) mByKey[{poKernel->nKey, poKernel->eForm}] = poKernel;
        }
    }

    std::vector<const SGxKernel*> mAll;
    // With the form in the key, the forms of a kernel can share one name.
    std::map<std::pair<uint32_t, Form>, const SGxKernel*> mByKey;
};

// Without a script the value is 0, which does not ask; only a value above 0 does.
bool bAsksForDecoding(const SGxKernel& kernel, const CGxScriptParser* poScript) {
    const double fValue = poScript ? poScript->fGetVariable(kernel.pcName, 0) : 0;
    ZEL_TRACE("GANTRIX", 10, "CPU " << kernel.pcName << ' ' << fValue);
    return fValue > 0;
}

} // namespace

const std::vector<const SGxKernel*>& GxGetKernels(bool bWideRows) { return CKernelTable::Get(bWideRows).All(); }

const SGxKernel* poGxFindKernel(std::string_view name, const CGxCPUShaderContext& context) {
    const CKernelTable& table = CKernelTable::Get(context.bWideRows);
    const uint32_t nKey = nGxHashName(name);
    // A kernel without an aware form falls back to its plain one even in a colour-aware context.
    // Its encoding form is then not looked for, so an AwareEncoding entry needs an Aware entry
    // with the same key.
    const SGxKernel* const poAware = context.bColorAware ? table.poFind(nKey, Form::Aware) : nullptr;
    if (!poAware) return table.poFind(nKey, Form::Plain);
    const SGxKernel* const poEncoding = table.poFind(nKey, Form::AwareEncoding);
    // For a kernel with all three forms, a variable of 1 gives Aware, while 0, -1 or no script
    // gives AwareEncoding.
    return poEncoding && !bAsksForDecoding(*poAware, context.poScriptParser) ? poEncoding : poAware;
}
