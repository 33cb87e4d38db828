#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewDataSourceInterface.h"

namespace KUB_T_MT {

/// Makes the data of sampled functions and meshes. The caller adopts a new handle; it is null when the interface is
/// missing.
class CQRMNewDataSource {
    using I = QRMNewDataSourceInterface;

public:
    static Handle NewSampleFunctionDataSource(HandleArgument h1, U32 k2) {
        return Create(I::NewSampleFunctionDataSource, h1, k2);
    }
    static Handle NewStreamMeshDataSource(HandleArgument h1, U32 k2, Word x3, U32 k4, Word x5, U32 k6, U32 k7) {
        return Create(I::NewStreamMeshDataSource, h1, k2, x3, k4, x5, k6, k7);
    }
    static Handle NewFloatStreamMeshDataSource(HandleArgument h1) {
        return Create(I::NewFloatStreamMeshDataSource, h1);
    }
    static Handle NewFloatArrayMeshDataSource(HandleArgument h1) { return Create(I::NewFloatArrayMeshDataSource, h1); }
    static Handle NewBitArrayMeshDataSource(HandleArgument h1, U32 k2, Word x3, U32 k4, Word x5, U32 k6, U32 k7) {
        return Create(I::NewBitArrayMeshDataSource, h1, k2, x3, k4, x5, k6, k7);
    }
};

} // namespace KUB_T_MT
