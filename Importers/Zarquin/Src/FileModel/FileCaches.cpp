#include "FileModel/FileCaches.h"

template <class Table, class T>
std::shared_ptr<Table> FileCache<Table, T>::Instance() {
    static const std::shared_ptr<Table> table = std::make_shared<Table>();
    return table;
}

template class FileCache<MediaFileStatusTable, MediaFileStatus>;
template class FileCache<Zarquin::PartitionMetadataTable, MSDK::Pro::Metadata::PartitionMetadata>;
template class FileCache<Zarquin::ArriRawPictureEssenceDescriptorTable, ArriRawPictureEssenceDescriptor>;
template class FileCache<Zarquin::MetaIndexTable, Zarquin::IndexTable>;
template class FileCache<Zarquin::PartitionScannerTable, PartitionScanner>;
template class FileCache<Zarquin::LinkedPackageTable, const std::u16string>;

void Zarquin::ForgetFile(const std::u16string& path) {
    PartitionMetadataTable::Instance()->Erase(path);
    ArriRawPictureEssenceDescriptorTable::Instance()->Erase(path);
    MetaIndexTable::Instance()->Erase(path);
    PartitionScannerTable::Instance()->Erase(path);
    LinkedPackageTable::Instance()->Erase(path);
    MediaFileStatusTable::Instance()->Erase(path);
}
