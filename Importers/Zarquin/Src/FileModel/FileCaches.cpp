/*
 * Keeps one table for each kind of data gathered from files, and applies forgetting and keeping to
 * all of them by path, so that they do not disagree about a file.
 */
#include "FileModel/FileCaches.h"

// The table is made at the first call and shared from then on.
template <class Table, class T>
std::shared_ptr<Table> FileCache<Table, T>::Instance() {
    static const std::shared_ptr<Table> table = std::make_shared<Table>();
    return table;
}

// The template's body is visible only here, so each table needs its instantiation in this list to
// link.
template class FileCache<MediaFileStatusTable, MediaFileStatus>;
template class FileCache<Zarquin::PartitionMetadataTable, MSDK::Pro::Metadata::PartitionMetadata>;
template class FileCache<Zarquin::ArriRawPictureEssenceDescriptorTable, ArriRawPictureEssenceDescriptor>;
template class FileCache<Zarquin::MetaIndexTable, Zarquin::IndexTable>;
template class FileCache<Zarquin::PartitionScannerTable, PartitionScanner>;
template class FileCache<Zarquin::WalkedUnitsTable, MSDK::Pro::MXFIO::WalkedUnits>;
template class FileCache<Zarquin::LinkedPackageTable, const std::u16string>;

namespace Zarquin {
namespace {

// A new table must be added here as well, or it keeps its entry when a file is forgotten.
void DoWithAllTables(const auto& operation) {
    operation(*PartitionMetadataTable::Instance());
    operation(*ArriRawPictureEssenceDescriptorTable::Instance());
    operation(*MetaIndexTable::Instance());
    operation(*PartitionScannerTable::Instance());
    operation(*WalkedUnitsTable::Instance());
    operation(*LinkedPackageTable::Instance());
    operation(*MediaFileStatusTable::Instance());
}

} // namespace

void ForgetFile(const std::u16string& path) {
    DoWithAllTables([&](auto& table) { table.Erase(path); });
}

void KeepFile(const std::u16string& path, const HSX::FileStamp& from, const HSX::FileStamp& to) {
    DoWithAllTables([&](auto& table) { table.Keep(path, from, to); });
}

} // namespace Zarquin
