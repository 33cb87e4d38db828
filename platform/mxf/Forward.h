#pragma once

/** Names of the library's classes, for headers that only pass them on. */
namespace MSDK::Pro {

namespace DataIO {
class BoundedDataSource;
class DataSink;
class RandomAccessDataSource;
} // namespace DataIO

namespace KLV {
class Key;
class Packet;
class Reader;
class Value;
} // namespace KLV

namespace Packs {
class PartitionPack;
class PrimerPack;
class RandomIndexPack;
} // namespace Packs

namespace MXFIO {
class ContentStorageProfile;
class ContentStorageReader;
class ElementReader;
class EssenceReader;
class Partition;
class Reader;
class Reader2;
class WalkedUnits;
} // namespace MXFIO

namespace MetaMetadata {
class Dictionary;
class MetaMetadataSet;
} // namespace MetaMetadata

namespace Metadata {
class MetadataSet;
class PartitionDictionary;
class PartitionMetadata;
namespace Structural {
class CDCIEssenceDescriptor;
class ContentStorage;
class EssenceContainerData;
class GenericDataEssenceDescriptor;
class GenericDescriptor;
class GenericPackage;
class GenericPictureEssenceDescriptor;
class GenericSoundEssenceDescriptor;
class MaterialPackage;
class Preface;
class RGBAEssenceDescriptor;
class Sequence;
class SourcePackage;
class TimecodeComponent;
class TimelineTrack;
class Track;
} // namespace Structural
} // namespace Metadata

} // namespace MSDK::Pro
