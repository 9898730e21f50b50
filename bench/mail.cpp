// Messages, parsed and with all bodies decoded, beside GMime.
#include <string>

#include "bench.h"
#include "core/log/log_base.h"
#include "mail/message/email2.h"
#include "mail/mime/mime_message.h"
#include "pki/certstore/system_certs.h"

using namespace tolvane;

namespace {

// What is called of GMime and GLib. Their objects are pointers to this program.
struct GMime {
  using Object = void*;
  // Function is a plain function type such as int(Object). It is written out by hand and nothing
  // compares it with the library, so it has to match the real signature exactly.
  template <class Function>
  static Function* get(const char* name) {
    return bench::peer<Function>("libgmime-3.0.so.0", name);
  }
  // The initializers below run before this body, so the pointers have all been looked up when
  // g_mime_init is called. GMime has to be initialized before the others are used.
  GMime() { get<void()>("g_mime_init")(); }

  Object (*memoryOf)(const char*, size_t) = get<Object(const char*, size_t)>("g_mime_stream_mem_new_with_buffer");
  Object (*newMemory)() = get<Object()>("g_mime_stream_mem_new");
  int (*rewind)(Object) = get<int(Object)>("g_mime_stream_reset");
  Object (*newParser)(Object) = get<Object(Object)>("g_mime_parser_new_with_stream");
  Object (*parse)(Object, void*) = get<Object(Object, void*)>("g_mime_parser_construct_message");
  Object (*newIterator)(Object) = get<Object(Object)>("g_mime_part_iter_new");
  int (*next)(Object) = get<int(Object)>("g_mime_part_iter_next");
  Object (*current)(Object) = get<Object(Object)>("g_mime_part_iter_get_current");
  void (*freeIterator)(Object) = get<void(Object)>("g_mime_part_iter_free");
  size_t (*partType)() = get<size_t()>("g_mime_part_get_type");
  Object (*content)(Object) = get<Object(Object)>("g_mime_part_get_content");
  ssize_t (*decode)(Object, Object) = get<ssize_t(Object, Object)>("g_mime_data_wrapper_write_to_stream");
  int (*isA)(Object, size_t) = get<int(Object, size_t)>("g_type_check_instance_is_a");
  void (*release)(Object) = get<void(Object)>("g_object_unref");

  // Parses the whole stream and decodes the body of each part into a memory stream that is then
  // dropped. The stream stays the caller's; it is rewound first because the turn before has read
  // it to its end.
  void read(Object stream) {
    rewind(stream);
    const Object parser = newParser(stream), message = parse(parser, nullptr), parts = newIterator(message);
    do {
      const Object part = current(parts);
      // Containers such as multiparts have no body of their own. In a do loop, continue jumps to
      // the condition, so next is still called.
      if (!isA(part, partType())) continue;
      const Object out = newMemory();
      // The content belongs to its part, so it is not released here. Writing it to a stream undoes
      // the transfer encoding.
      decode(content(part), out);
      release(out);
    } while (next(parts));
    // The iterator is not a GObject, so g_object_unref would be wrong for it.
    freeIterator(parts);
    release(message);
    release(parser);
  }
};

// Writes the message out once and has both sides read that same text, on our side first as a bare
// MIME message and then as an e-mail.
void compare(const char* name, MimeMessage2& built) {
  // Static, so that the lookups and g_mime_init happen once for both mails.
  static GMime gmime;
  LogNull log;
  DataBuffer text;
  built.getMimeTextDb(text, false, log);
  const GMime::Object stream = gmime.memoryOf(text.view().data(), text.getSize());
  // Ten attachments of 7,500,000 bytes put the large mail far above the limit, so its size is
  // passed on; the small one passes 0.
  bench::compare(
      name, text.getSize() > 100000 ? text.getSize() : 0,
      [&] {
        MimeMessage2 message;
        message.loadMimeCompleteDb(text, log);
        bench::keep(message);
      },
      [&] { gmime.read(stream); });
  // Made outside the measured function, so its cost is not counted, while a new _qxEmailCommon is
  // part of each turn.
  const Ref<SystemCerts> certs(new SystemCerts);
  bench::compare(
      "  the same as an e-mail", text.getSize() > 100000 ? text.getSize() : 0,
      [&] {
        const Ref<_qxEmailCommon> common(new _qxEmailCommon);
        bench::keep(Email2::createFromMimeDb(*common, text.view(), true, false, *certs, log));
      },
      [&] { gmime.read(stream); });
  // Both comparisons read from this stream, so it can go only now.
  gmime.release(stream);
}

void addPart(MimeMessage2& message, const char* type, const char* encoding, std::string_view body) {
  LogNull log;
  auto part = std::make_unique<MimeMessage2>();
  part->setContentType(type, true, log);
  part->setTransferEncoding(encoding, log);
  // Types that begin with t, here text/plain and text/html, get no file name; application/x-test
  // does.
  if (type[0] != 't') part->setFilename("file.dat", log);
  part->setBodyRaw(body.data(), body.size());
  message.addPart(std::move(part));
}

void addHeader(MimeMessage2& message) {
  LogNull log;
  const char* const fields[][2] = {
      {"Return-Path", "<joe@a.test>"},
      {"Received",
       "from mx.a.test (mx.a.test [192.0.2.1]) by b.test with ESMTPS id 123 for <jim@b.test>; Mon, 1 Jan 2024 10:00:00 "
       "+0000"},
      {"Received", "from [192.0.2.7] by mx.a.test with ESMTPSA id 456; Mon, 1 Jan 2024 09:59:58 +0000"},
      {"Message-ID", "<1234567890.abcdef@a.test>"},
      {"Date", "Mon, 1 Jan 2024 10:59:57 +0100"},
      {"MIME-Version", "1.0"},
      {"User-Agent", "Some Mail/1.0"},
      {"From", "Jürgen <joe@a.test>"},
      {"To", "Jim Doe <jim@b.test>, \"Doe, Jane\" <jane@b.test>"},
      {"Subject", "Grüße aus Köln"}};
  // Received occurs twice, so the fields are a list of pairs and not a map.
  for (const auto& [name, value] : fields) message.addHeaderField(name, value, log);
}

}  // namespace

int main() {
  LogNull log;
  std::string random(7500000, 0), text;
  uint32_t state = 1;
  // The unsigned product wraps at 32 bits, and the top byte is taken because the low bits of such
  // a generator repeat soon. The first state is 1664525 + 1013904223 = 1015568748, which gives the
  // byte 60. The fixed start makes the data the same in every run.
  for (char& c : random) c = char((state = state * 1664525 + 1013904223) >> 24);
  while (text.size() < 1500) text += "Ein Satz mit Umlauten wie ä, ö und ü, und noch ein Wort mehr als sonst.\r\n";

  MimeMessage2 large, small;
  large.newMultipartMixed(log);
  addHeader(large);
  addPart(large, "text/plain", "quoted-printable", text);
  for (int i = 0; i < 10; ++i) addPart(large, "application/x-test", "base64", random);
  compare("a mail with ten attachments", large);

  small.newMultipartAlternative(log);
  addHeader(small);
  addPart(small, "text/plain", "quoted-printable", text);
  addPart(small, "text/html", "quoted-printable", "<html><body><p>" + text);
  compare("a mail of 4 KB", small);
}
