/*
 * Asks the system's resolver library for mail server and text records, and getaddrinfo for a
 * host's canonical name. Each query sets up its own resolver state, receives the raw answer in one
 * buffer and hands it to parseDnsAnswer, which walks it record by record and keeps those of the
 * wanted type. Library errors, damaged answers and empty results are then folded into one
 * DnsStatus.
 */
#include "platform/dns_query.h"

#include <arpa/inet.h>
#include <arpa/nameser.h>
#include <netdb.h>
#include <resolv.h>
#include <unistd.h>

#include <algorithm>

namespace tolvane {

namespace {

struct Resolver {
  // Has to be declared before ready, whose initialiser fills it.
  struct __res_state state = {};
  const bool ready = res_ninit(&state) == 0;
  Resolver() = default;
  Resolver(const Resolver&) = delete;
  Resolver& operator=(const Resolver&) = delete;
  ~Resolver() {
    if (ready) res_nclose(&state);
  }
};

class AnswerReader {
 public:
  AnswerReader(const uint8_t* answer, size_t size) : m_begin(answer), m_at(answer), m_end(answer + size) {}

  bool skip(size_t n) {
    if (size_t(m_end - m_at) < n) return false;
    m_at += n;
    return true;
  }
  bool number16(uint16_t& out) {
    if (!skip(2)) return false;
    // Numbers arrive with the high byte first: 0x01 0x2C becomes 300.
    out = uint16_t(m_at[-2] << 8 | m_at[-1]);
    return true;
  }
  bool skipName() {
    const int n = dn_skipname(m_at, m_end);
    return n >= 0 && skip(size_t(n));
  }
  // Leaves the position where it is. The start of the answer is needed because a compressed name
  // may point back to earlier parts of it.
  bool name(std::string& out) const {
    char text[NS_MAXDNAME];
    if (dn_expand(m_begin, m_end, m_at, text, sizeof text) < 0) return false;
    out = text;
    return true;
  }
  // The strings up to there, one after the other.
  bool strings(size_t n, std::string& out) {
    // The caller must have checked n with has(). Each string follows a length byte, so the ten
    // bytes 5 "hello" 3 "abc" give "helloabc".
    for (const uint8_t* const end = m_at + n; m_at < end;) {
      const size_t length = *m_at++;
      if (length > size_t(end - m_at)) return false;
      out.append(reinterpret_cast<const char*>(m_at), length);
      m_at += length;
    }
    return true;
  }
  bool has(size_t n) const { return size_t(m_end - m_at) >= n; }
  const uint8_t* position() const { return m_at; }
  void goTo(const uint8_t* position) { m_at = position; }

 private:
  const uint8_t *const m_begin, *m_at, *const m_end;
};

}  // namespace

bool parseDnsAnswer(const uint8_t* answer, size_t size, DnsType type, std::vector<DnsRecord>& records) {
  AnswerReader reader(answer, size);
  uint16_t questions, answers;
  // The header has twelve bytes: id and flags, the two counts read here, and two more counts for
  // sections that are not parsed.
  if (!reader.skip(4) || !reader.number16(questions) || !reader.number16(answers) || !reader.skip(4)) return false;
  for (; questions > 0; --questions)
    if (!reader.skipName() || !reader.skip(4)) return false;
  for (; answers > 0; --answers) {
    uint16_t itsType, length;
    if (!reader.skipName() || !reader.number16(itsType) || !reader.skip(6) || !reader.number16(length) ||
        !reader.has(length))
      return false;
    // Kept because name() does not advance and records of other types, such as an alias, are
    // jumped over whole.
    const uint8_t* const next = reader.position() + length;
    if (itsType == uint16_t(type)) {
      DnsRecord record;
      if (!(type == DnsType::Txt ? reader.strings(length, record.text)
                                 : length > 2 && reader.number16(record.preference) && reader.name(record.text)))
        return false;
      records.push_back(std::move(record));
    }
    reader.goTo(next);
  }
  return true;
}

DnsStatus queryDns(const std::string& name, DnsType type, std::vector<DnsRecord>& records) {
  Resolver resolver;
  if (!resolver.ready) return kDnsServerFailure;
  resolver.state.retrans = resolver.state.retry = 2;
  if (const uint16_t port = testDnsPort) {
    resolver.state.nscount = 1;
    resolver.state.nsaddr_list[0] = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
  }
  std::vector<uint8_t> answer(65536);
  const int size = res_nquery(&resolver.state, name.c_str(), ns_c_in, int(type), answer.data(), int(answer.size()));
  if (size < 0) {
    switch (resolver.state.res_h_errno) {
      case HOST_NOT_FOUND:
        return kDnsNoName;
      case NO_DATA:
        return kDnsNoRecords;
      case TRY_AGAIN:
        return kDnsTimedOut;
    }
    return kDnsServerFailure;
  }
  // The library may report the full length of an answer that did not fit, so the size is capped at
  // the buffer.
  if (!parseDnsAnswer(answer.data(), std::min(size_t(size), answer.size()), type, records)) return kDnsServerFailure;
  // Counts what the vector held before as well, so it should come in empty.
  return records.empty() ? kDnsNoRecords : kDnsOk;
}

std::string officialHostName(const std::string& name) {
  addrinfo hints = {};
  // Without a socket type the system would list each address once per type.
  hints.ai_socktype = SOCK_STREAM;
  hints.ai_flags = AI_CANONNAME;
  addrinfo* found = nullptr;
  if (getaddrinfo(name.c_str(), nullptr, &hints, &found) != 0) return {};
  const std::string official = found->ai_canonname ? found->ai_canonname : "";
  freeaddrinfo(found);
  return official;
}

}  // namespace tolvane
