// The line that separates the parts of a multipart body. Any thread.
#pragma once
#include <string_view>

#include "core/string/finder.h"
#include "core/string/text_view.h"

namespace tolvane {

class StringBuffer;

// Replaces what out holds by a boundary that no message has yet.
void generateMimeBoundary(StringBuffer& out);

// Whether this line stands in a part of a tree. As the boundary around it, it would end that part early.
template <class Part>
bool holdsLine(const Part& enclosure, std::string_view line) {
  for (int i = 0; i < enclosure.getNumParts(); ++i) {
    const Part& part = *enclosure.getPart(i);
    const bool isAsReceived = part.received().isKnown() && !part.isModified();
    if (!isAsReceived && part.getNumParts() > 0) {
      if (holdsLine(part, line) || part.contentType().m_boundary.view() == line.substr(2)) return true;
    } else if (isAsReceived || !sameNoCase(part.getTransferEncoding(), "base64")) {
      const std::string_view text = isAsReceived ? part.received().text : part.getBodyRef().view();
      if (findText(text, line) != text.npos) return true;
    }
  }
  return false;
}

}  // namespace tolvane
