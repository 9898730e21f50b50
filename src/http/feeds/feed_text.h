// How the classes of feeds write one.
#pragma once
#include "xml/cls_xml.h"

namespace tolvane {

inline bool writeFeed(ClsXml& feed, XString& out) {
  XString charset;
  feed.get_Encoding(charset);
  // Scripts write the text as UTF-8, in whatever charset the feed has come.
  if (!charset.isEmpty() && !charset.equalsIgnoreCaseUtf8("utf-8")) feed.put_Encoding(XString("utf-8"));
  const bool ok = feed.GetXml(out);
  out.getUtf8Sb_rw().removeControlChars();  // no reader takes a feed that has some
  return ok;
}

}  // namespace tolvane
