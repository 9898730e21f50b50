/*
 * Builds twelve dashes, then twelve pairs of "0" and a random digit: 36 characters.
 */
#include "mail/mime/mime_boundary.h"

#include "core/string/string_buffer.h"
#include "crypto/random/random.h"

namespace tolvane {

void generateMimeBoundary(StringBuffer& out) {
  out.setString("------------");
  for (int i = 0; i < 12; ++i) out.appendChar2('0', char('0' + globalRandomIntInRange(0, 9)));
}

}  // namespace tolvane
