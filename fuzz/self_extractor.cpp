// The archive behind a self-extracting program, unpacked into a folder that goes again. Nothing may appear beside it.
#include <cstdlib>

#include "../test/io/temp_dir.h"
#include "archive/zip/sfx_reader.h"
#include "core/log_base.h"
#include "core/xstring.h"
#include "fuzz.h"

using namespace tolvane;

FUZZ(self_extractor, const uint8_t* data, size_t size) {
  const TempDir dir;
  dir.write("program", std::string(data, data + size));
  LogNull log;
  extractExe(XString((dir / "program").c_str()), dir / "out", "p", nullptr, log);
  for (const auto& entry : std::filesystem::directory_iterator(dir.path))
    if (entry.path().filename() != "program" && entry.path().filename() != "out") abort();
}
