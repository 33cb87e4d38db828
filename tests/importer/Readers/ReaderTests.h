#pragma once

#include "FileModel/CustomReader.h"
#include "mxf/EssenceReaders.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

/** What the tests of element readers share. */
namespace reader_tests {

using Bytes = std::vector<uint8_t>;

/// A file with its random index pack, as the file model gives it to element readers.
std::shared_ptr<Zarquin::CustomReader> Open(const std::string& path);

/// What ffmpeg reads of one stream, packet by packet.
std::vector<Bytes> PacketsOf(const std::string& path, int stream);

/// The value of the next packet; empty when there is none.
Bytes Next(MSDK::Pro::MXFIO::ElementReader& reader);

/// Reads everything in order and at random and compares it. Behind the last edit unit nothing may come.
void ExpectEditUnits(MSDK::Pro::MXFIO::ElementReader& reader, const std::vector<Bytes>& expected);

} // namespace reader_tests
