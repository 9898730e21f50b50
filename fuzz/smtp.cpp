// What goes to mail servers: nothing in a message ends it, and nothing in an address ends a command.
#include <cstdlib>

#include "core/log/log_base.h"
#include "fuzz.h"
#include "mail/smtp/body_filter.h"
#include "mail/smtp/envelope.h"

using namespace tolvane;

static void require(bool ok) {
  if (!ok) abort();
}

// In pieces of any size, and back: as a server reads it.
FUZZ(smtp_body, const uint8_t* data, size_t size) {
  if (size == 0) return;
  const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
  std::string wire, expected, read;
  char block[300];
  BodyFilter filter(text);
  while (const size_t n = filter.read(block, BodyFilter::kSmallestBlock + data[0])) wire.append(block, n);
  require(filter.isAtEnd());

  for (size_t i = 0; i < text.size(); ++i) {
    const bool isCrLf = text.substr(i, 2) == "\r\n";
    const bool isEnd = text[i] == '\r' || text[i] == '\n';
    expected += isEnd ? "\r\n" : std::string(1, text[i]);
    i += isCrLf;
  }
  if (!expected.empty() && !expected.ends_with("\r\n")) expected += "\r\n";
  for (size_t at = 0, end; at < wire.size(); at = end) {
    end = wire.find("\r\n", at) + 2;
    require(end >= 2 && wire.compare(at, end - at, ".\r\n") != 0);
    read += wire.substr(at + (wire[at] == '.'), end - at - (wire[at] == '.'));
  }
  require(read == expected);
}

FUZZ(smtp_address, const uint8_t* data, size_t size) {
  LogNull log;
  std::string address;
  if (!envelopeAddress({reinterpret_cast<const char*>(data), size}, address, log)) return;
  // A server reads up to the first ">" that is not in quotes.
  bool isQuoted = false;
  for (size_t i = 0; i < address.size(); ++i) {
    const char c = address[i];
    require(uint8_t(c) >= ' ');
    if (isQuoted && c == '\\') {
      ++i;
    } else if (c == '"' && (i == 0 || isQuoted)) {
      isQuoted = !isQuoted;
    } else {
      require(isQuoted || (c != ' ' && c != '<' && c != '>'));
    }
  }
  require(!isQuoted);
}
