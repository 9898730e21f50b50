// The XML that lists the headers of a Tar archive. One thread at a time may add to a text.
#pragma once
#include "archive/tar/tar_header.h"

namespace tolvane {

class DataSource;
class ProgressMonitor;

constexpr std::string_view kTarListingBegin = "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\r\n<tar>\r\n";
constexpr std::string_view kTarListingEnd = "</tar>\r\n";

void appendTarListingEntry(std::string& xml, const TarHeader& header, std::string_view recordText = {});

// Every header as it lies in the archive: records are entries of their own, and change nothing in the next one.
bool listTar(DataSource& source, int64_t size, const std::string& charset, std::string& xml, ProgressMonitor* monitor,
             LogBase& log);

}  // namespace tolvane
