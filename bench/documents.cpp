// JSON, XML and CSV beside the fastest libraries: bench_documents [json | xml | csv]
// A peer that was missing when this was built is passed over. Both sides get a text in the form that they take without
// a copy, make a tree, and drop it. JSON_FILE and XML_FILE name documents of your own. As on a processor without
// AVX-512: CPU=avx2 SIMDJSON_FORCE_IMPLEMENTATION=haswell bench_documents
#include <malloc.h>

#include <cstring>
#include <fstream>
#include <iterator>
#include <string>

#include "bench.h"
#include "core/bytes/cpu.h"
#include "core/log/log_base.h"
#include "docs/csv/csv_grid.h"
#include "docs/json/json_doc.h"
#include "docs/json/json_parser.h"
#include "docs/json/json_writer.h"
#include "xml/tree/tree_node.h"

#if __has_include(<simdjson.h>)
#include <simdjson.h>
#endif
#if __has_include(<rapidjson/document.h>)
#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>
#endif
#if __has_include(<pugixml.hpp>)
#include <pugixml.hpp>
#endif
#if __has_include(<libfccp/csv.h>)
#pragma GCC diagnostic ignored "-Wstringop-truncation"
#include <libfccp/csv.h>
#endif

using namespace tolvane;

namespace {

// Times this library's JSON, XML and CSV code against other libraries, on texts held in memory.
// main() settles the heap and the processor mask first, then runs the parts that the argument
// names. These build their text, or take a JSON or XML file, and give the bench helpers two
// callables, this library's first and the peer's second. The lambdas share buffers by reference,
// and prepare refills the one that a parser reads. A peer's block is compiled only if its header
// has defined its macro, so without it the lambdas stay unused.
constexpr int kTurns = 60;

// Joins one(0) to one(count - 1). The callback gets the index so that it can leave out the comma
// before item 0.
std::string repeat(int count, auto one) {
  std::string text;
  for (int i = 0; i < count; ++i) text += one(i);
  return text;
}

// An unset variable and a file that can't be opened both give an empty string, which callers take
// as the sign to use the built text.
std::string fileNamed(const char* variable) {
  const char* path = getenv(variable);
  if (!path) return {};
  std::ifstream in(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(in), {}};
}

// Reserves the text and 64 bytes more before it appends, so that readers which look a little past
// the end still find room there.
void makeFresh(const std::string& text, DataBuffer& fresh) {
  constexpr size_t kRoomForReaders = 64;
  fresh.clear();
  fresh.ensureBuffer(text.size() + kRoomForReaders);
  fresh.append(text);
}

// ---- JSON ----

std::string record(int i, const char* city, const char* line, const char* space) {
  // The value must be JSON text already, so strings bring their own quotes. With line and space
  // empty, member("id", "7") gives "id":7; with a line break in line, each member starts a line of
  // its own.
  const auto member = [&](const char* name, const std::string& value) {
    return std::string(line) + '"' + name + "\":" + space + value;
  };
  const std::string n = std::to_string(i);
  // All records but number 0 start with a comma, which makes the joined text a valid array. The
  // quotes in the street are escaped, so decoding has real work there: record 7 holds "7 \"Long\"
  // Road".
  return (i ? "," : "") + std::string(line) + "{" + member("id", n) + "," +
         member("name", "\"Customer number " + n + "\"") + "," + member("active", i % 3 ? "false" : "true") + "," +
         member("balance", std::to_string(i * 79.19)) + "," +
         member("address", "{" + member("street", "\"" + n + " \\\"Long\\\" Road\"") + "," +
                               member("city", "\"" + std::string(city) + "\"") + "}") +
         "," + member("tags", "[\"alpha\"," + std::string(space) + "\"beta\"]") + "," + member("note", "null") + line +
         "}";
}

// Walks the whole tree and adds up lengths, so that every value has to be decoded. One scratch
// buffer serves all levels of the recursion, which works because only the size is taken before the
// next value reuses it.
int64_t readAll(const JsonNode& top, StringBuffer& scratch) {
  int64_t total = 0;
  for (uint32_t i = 0; i < top.size(); ++i) {
    // Only objects have names; the items of an array are reached by index alone.
    if (top.isObject()) total += int64_t(top.name(i).stored().size());
    const JsonValue& item = top.value(i);
    if (item.node()) {
      total += readAll(*item.node(), scratch);
    } else {
      total += int64_t(item.decoded(scratch).size());
    }
  }
  return total;
}

#ifdef SIMDJSON_VERSION
// The same walk for simdjson. The type is asked first because a cast to the wrong type throws. The
// total need not equal that of the other readAll: a number adds its value here, so 3.9 adds 3, and
// there the size of its decoded text.
int64_t readAll(simdjson::dom::element item) {
  using simdjson::dom::element_type;
  int64_t total = 0;
  switch (item.type()) {
    case element_type::OBJECT:
      for (const auto member : simdjson::dom::object(item)) total += int64_t(member.key.size()) + readAll(member.value);
      return total;
    case element_type::ARRAY:
      for (const auto element : simdjson::dom::array(item)) total += readAll(element);
      return total;
    case element_type::STRING:
      return int64_t(std::string_view(item).size());
    case element_type::DOUBLE:
      return int64_t(double(item));
    case element_type::INT64:
      return int64_t(item);
    // Booleans, nulls and integers too large for int64_t come here and count as 1.
    default:
      return 1;
  }
}
#endif

void compareJson([[maybe_unused]] const std::string& name, const std::string& text) {
  [[maybe_unused]] const double size = double(text.size());
  DataBuffer fresh;
  [[maybe_unused]] const auto prepare = [&] { makeFresh(text, fresh); };
  // Parses what lies in fresh, so prepare must have run before. The root takes over the result,
  // and the tree goes when doc does.
  [[maybe_unused]] const auto load = [&](JsonDoc& doc) { doc.root().adopt(parseJsonDoc(fresh)); };
  [[maybe_unused]] const auto read = [&] {
    JsonDoc doc;
    load(doc);
  };
  StringBuffer scratch, out;
  // Parses again and then visits the values, so the figure covers both steps; the simdjson side
  // does the same.
  [[maybe_unused]] const auto readValues = [&] {
    JsonDoc doc;
    load(doc);
    bench::keep(readAll(doc.root(), scratch));
  };
  JsonDoc doc;
  // This tree is made once, outside the timing, and has to outlive every call of write, which
  // reads it through a reference.
  prepare();
  load(doc);
  [[maybe_unused]] const auto write = [&] {
    out.clearKeepCapacity();
    emitJson(doc.root(), {}, out);
  };
#ifdef SIMDJSON_VERSION
  // simdjson reads in wide steps past the end and needs padding there. It leaves the input
  // unchanged, so one padded copy serves all turns.
  const simdjson::padded_string padded(text);
  simdjson::dom::parser parser;  // made once, as its authors advise: it keeps its memory
  bench::compareFresh((name + ", read / simdjson").c_str(), size, prepare, read,
                      [&] { bench::keep(parser.parse(padded).error()); }, kTurns);
  // The elements point into the parser's memory and hold only until its next parse, so they are
  // read within the same turn.
  bench::compareFresh((name + ", all values / simdjson").c_str(), size, prepare, readValues,
                      [&] { bench::keep(readAll(parser.parse(padded).value())); }, kTurns);
#endif
#ifdef RAPIDJSON_DOCUMENT_H_
  // Parse with a pointer and a length leaves the text as it is, unlike parsing in place, so this
  // side reads text itself and not fresh.
  bench::compareFresh((name + ", read / RapidJSON").c_str(), size, prepare, read,
                      [&] {
                        rapidjson::Document peer;
                        peer.Parse(text.data(), text.size());
                      },
                      kTurns);
  rapidjson::Document peer;
  peer.Parse(text.data(), text.size());
  rapidjson::StringBuffer buffer;
  // Writing leaves the tree unchanged, so nothing has to be prepared between turns.
  bench::compare((name + ", write / RapidJSON").c_str(), size, write,
                 [&] {
                   // Clear keeps the memory of the buffer, as clearKeepCapacity does on the other
                   // side, so later turns need not grow it again.
                   buffer.Clear();
                   rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
                   peer.Accept(writer);
                 },
                 kTurns);
#endif
}

void compareAllJson() {
  const auto records = [](const char* city, const char* line, const char* space) {
    return "{\"customers\":[" + repeat(10'000, [&](int i) { return record(i, city, line, space); }) + "]}";
  };
  // A document of your own takes the place of all four built ones.
  if (const std::string own = fileNamed("JSON_FILE"); !own.empty()) return compareJson("JSON_FILE", own);
  compareJson("records", records("Springfield", "", ""));
  compareJson("indented", records("Zürich 東京", "\n      ", " "));
  // Pairs of a fraction and a negative integer: item 1 is ",[0.142857,-1]".
  compareJson("numbers", "{\"points\":[" + repeat(60'000, [](int i) {
                           return (i ? ",[" : "[") + std::to_string(i / 7.0) + "," + std::to_string(-i) + "]";
                         }) + "]}");
  // Long strings with little to decode: 30 times 32 plain characters, then one escaped line break
  // at the end.
  compareJson("texts", "{\"pages\":[" + repeat(3'000, [](int i) {
                         return (i ? ",\"" : "\"") + std::to_string(i) +
                                repeat(30, [](int) { return " Some words of a text, and more."; }) + "\\n\"";
                       }) + "]}");
}

// ---- XML ----

void compareXml() {
  std::string text = fileNamed("XML_FILE");
  if (text.empty()) {
    // Each title holds an &amp;, so the parser must resolve an entity in every book.
    text = "<books>\n" +
           repeat(8'000,
                  [](int i) {
                    const std::string n = std::to_string(i);
                    return "  <book id=\"" + n + "\" lang=\"en\">\n    <title>The title of book " + n +
                           ", in which A &amp; B meet</title>\n    <author>Author " + n +
                           "</author>\n    <price currency=\"EUR\">" + n +
                           ".95</price>\n    <summary>Some words on what happens in this book, and on who should read "
                           "it.</summary>\n  </book>\n";
                  }) +
           "</books>\n";
  }
#ifdef PUGIXML_VERSION
  DataBuffer fresh;
  [[maybe_unused]] const auto prepare = [&] { makeFresh(text, fresh); };
  [[maybe_unused]] const auto read = [&] { TreeNode::parseXmlDb(fresh, true); };
  [[maybe_unused]] const auto peer = [&] {
    pugi::xml_document doc;
    // Works in place: pugixml changes the bytes of fresh and its tree points into them. So fresh
    // must be filled anew before each parse and must outlive doc, which ends with this lambda.
    doc.load_buffer_inplace(fresh.getData(), fresh.getSize());
  };
  bench::compareFresh("XML, read / pugixml", double(text.size()), prepare, read, peer, kTurns);
  std::string dense;
  for (const char c : text) {
    // Drops line breaks only. The indentation stays, so the elements are the same but all lie on
    // one line.
    if (c != '\n') dense += c;
  }
  // prepare holds text by reference, so from here on it copies the dense form, and the size passed
  // below is the shorter one.
  std::swap(text, dense);
  bench::compareFresh("XML in one line, read / pugixml", double(text.size()), prepare, read, peer, kTurns);
#endif
}

// ---- CSV ----

void compareCsv() {
  // Two of the six columns need real unquoting. Row 7 has "Name, number 7" with a comma inside the
  // quotes, and "say ""7""" with doubled quotes.
  const std::string text = "id,name,amount,text,quoted,date\n" + repeat(40'000, [](int i) {
                             const std::string n = std::to_string(i);
                             return n + ",\"Name, number " + n + "\"," + n +
                                    ".25,plain text of some length,\"say \"\"" + n + "\"\"\",2020-01-01\n";
                           });
  LogNull log;
  StringBuffer fresh;
  [[maybe_unused]] const auto prepare = [&] { fresh.setString(text); };
  [[maybe_unused]] const auto read = [&] {
    _qxGrid grid;
    // Must be set before loading, so that the first line is taken as names and not as a row.
    grid.hasColumnNames = true;
    grid.loadCsvSb(fresh, log);
    size_t total = 0;
    for (int32_t row = 0; row < grid.numRows(); ++row) {
      for (int32_t column = 0; column < 6; ++column) total += grid.getCell(row, column)->size();
    }
    bench::keep(total);
  };
#ifdef CSV_H
  [[maybe_unused]] const auto peer = [&] {
    io::CSVReader<6, io::trim_chars<>, io::double_quote_escape<',', '"'>> in("text", text.data(),
                                                                             text.data() + text.size());
    // Has to come before read_row: it consumes the first line and matches the columns by name.
    in.read_header(io::ignore_extra_column, "id", "name", "amount", "text", "quoted", "date");
    char* cells[6];
    size_t total = 0;
    // The cells point into the reader's own line buffer and hold only until the next row, so their
    // lengths are taken at once.
    while (in.read_row(cells[0], cells[1], cells[2], cells[3], cells[4], cells[5])) {
      for (const char* cell : cells) total += strlen(cell);
    }
    bench::keep(total);
  };
  bench::compareFresh("CSV, all cells / fast-cpp-csv", double(text.size()), prepare, read, peer, kTurns);
#endif
}

}  // namespace

int main(int argc, char** argv) {
  // Neither side shall pay for memory that went back to the system a moment ago.
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  // Blocks below 32 MB now come from the heap and not from mmap, and the free top of the heap is
  // given back only beyond 1 GB. So later turns find their pages still mapped.
  mallopt(M_TRIM_THRESHOLD, 1 << 30);
#if !defined(SIMDJSON_VERSION) || !defined(RAPIDJSON_DOCUMENT_H_) || !defined(PUGIXML_VERSION) || !defined(CSV_H)
  puts("for all peers: apt-get install libsimdjson-dev libpugixml-dev libfccp-dev rapidjson-dev");
#endif
  const char* cpu = getenv("CPU");
  // CPU=avx2 clears the AVX-512 bit alone; otherwise all bits stay set. The mask is a named object
  // so that it lasts through all the comparisons.
  const CpuMask mask(cpu && !strcmp(cpu, "avx2") ? ~uint32_t{kCpuAvx512} : ~0u);
  const std::string chosen = argc > 1 ? argv[1] : "";
  // No argument, or an empty one, runs all three; an unknown word runs none.
  if (chosen.empty() || chosen == "json") compareAllJson();
  if (chosen.empty() || chosen == "xml") compareXml();
  if (chosen.empty() || chosen == "csv") compareCsv();
}
