// What is saved of an e-mail, and an HTML body as files: nothing may appear beside the folder.
#include <cstdlib>

#include "../test/io/temp_dir.h"
#include "core/log/log_base.h"
#include "fuzz.h"
#include "io/file_sys.h"
#include "mail/message/cls_email.h"
#include "mail/mht/mht_unpack.h"

using namespace tolvane;

FUZZ(mail_files, const uint8_t* data, size_t size) {
  // The first byte holds the switches, so an empty input has nothing to choose with.
  if (size == 0) return;
  // One folder serves all runs of the process, so each run has to remove what it wrote.
  static const TempDir dir;
  const std::string folder = dir / "out";
  const XString target(folder.c_str());
  const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
  LogNull log;

  MhtmlUnpack unpack;
  unpack.m_unpackDir.setFromUtf8(folder.c_str());
  unpack.m_htmlFilename.setFromUtf8("page.html");
  if (data[0] & 1) unpack.m_partsDir.setFromUtf8("parts");
  unpack.m_rewriteHtml = data[0] & 2;
  unpack.m_keepWholeHtml = data[0] & 4;
  unpack.m_relativeUrlPaths = data[0] & 8;
  unpack.unpackMime(text, data[0] & 16, nullptr, log);

  const Ref<ClsEmail> email = Ref<ClsEmail>::adopt(ClsEmail::createNew());
  email->put_OverwriteExisting(data[0] & 32);
  DataBuffer bytes;
  bytes.append(text);
  email->SetFromMimeBytes(bytes);
  email->SaveAllAttachments(target);
  // At most five items are saved, which bounds the work of one run.
  for (int i = 0; i < email->get_NumRelatedItems() && i < 5; ++i) email->SaveRelatedItem(i, target);

  // Only "out" may exist here. If a part named "../x" were followed literally, "x" would appear
  // beside it and abort the run.
  for (const auto& entry : std::filesystem::directory_iterator(dir.path)) {
    if (entry.path() != folder) abort();
  }
  // The next run must start without files from this one, since dir outlives the call.
  FileSys::deleteTree(folder.c_str(), log);
}
