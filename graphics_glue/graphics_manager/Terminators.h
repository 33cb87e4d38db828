#pragma once

#include "tables/OIMDictionary.h"
#include "tables/QRMEPSContainer.h"
#include "tables/QRMGStatePort.h"
#include "tables/QRMGraphixPort.h"
#include "tables/QRMPort.h"
#include "tables/QRMPrintDeviceController.h"
#include "tables/QRMPrintPSResInfo.h"
#include "tables/QRMVirtualImageIteratorContainer.h"
#include "tables/QRMVirtualImageTile.h"
#include "tables/RXColorConvSegment.h"
#include "tables/RXLineSegment.h"
#include "tables/const_OIMDictionary.h"

namespace KUB_T_MT {

/// A producer of virtual images has the methods of a tile, and a cache of its own.
struct QRMVirtualImageProducer : QRMVirtualImageTile {};

// The one instance of each is `ObjectTable<Interface>::sCache`: a cache that empties itself when the layer ends.
using CQRMGraphixPortTerminate = TDelVTabList<QRMGraphixPort>;
using CQRMEPSClientTerminate = TDelVTabList<QRMEPSContainer>;
using CQRMPrintPSResInfoClientTerminate = TDelVTabList<QRMPrintPSResInfo>;
using CQRMPrintDeviceControllerTerminate = TDelVTabList<QRMPrintDeviceController>;
using CQRMPortTerminate = TDelVTabList<QRMPort>;
using CQRMVirtualImageTileTerminate = TDelVTabList<QRMVirtualImageTile>;
using CQRMVirtualImageIteratorTerminate = TDelVTabList<QRMVirtualImageIteratorContainer>;
using CQRMVirtualImageProducerTerminate = TDelVTabList<QRMVirtualImageProducer>;
using CQRMGStatePortTerminate = TDelVTabList<QRMGStatePort>;
using RXLineSegmentTerminate = TDelVTabList<RXLineSegment>;
using RXColorConvSegmentTerminate = TDelVTabList<RXColorConvSegment>;

} // namespace KUB_T_MT
