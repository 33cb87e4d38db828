#pragma once

#include "component_layer/References.h"

namespace KUB_T_MT {

/// The procs of a segment that the client implements, as the graphics manager is handed them.
template <size_t count>
struct TRXClientProcTable {
    /// Of the whole table, in bytes.
    U32 size;
    EntryPoint procs[count];

    /// Takes the procs in the graphics manager's order.
    template <class... Signatures>
    TRXClientProcTable& Fill(Signatures*... functions) {
        static_assert(sizeof...(functions) == count);
        return *this = {sizeof(*this), {Method<void, Signatures>::ToEntryPoint(functions)...}};
    }
};

using RXClientPortTable = TRXClientProcTable<59>;
using RXClientColorConvTable = TRXClientProcTable<11>;
static_assert(sizeof(RXClientPortTable) == 480 && offsetof(RXClientPortTable, procs) == 8);
static_assert(sizeof(RXClientColorConvTable) == 96 && offsetof(RXClientColorConvTable, procs) == 8);

} // namespace KUB_T_MT
