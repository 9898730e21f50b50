/*
 * Checks canonical XML in three ways: against the output of xmllint, against forms written out
 * here, and by the messages of texts that must fail. Most tests go through one helper that returns
 * either the canonical form or the log of the failure, so a wrong result shows its reason in the
 * same comparison. The last tests turn to the layers beneath, the event parser with its offsets
 * and the reader of document type declarations.
 */
#include "xml/canon/xml_canon.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>

#include "core/log/logger.h"
#include "core/string/string_buffer.h"
#include "xml/canon/canon_text.h"
#include "xml/canon/xml_dtd.h"
#include "xml/canon/xml_sax.h"

namespace tolvane {
namespace {

XmlCanon canonWith(XmlCanon::Method method, bool withComments = false) {
  XmlCanon canon;
  canon.method = method;
  canon.withComments = withComments;
  return canon;
}

// The canonical form, or the log of the failure.
std::string formOf(const XmlCanon& canon, std::string_view text, const char* id = nullptr, size_t offset = 0) {
  _qxLogger log;
  StringBuffer out;
  LogContextExitor context(log, "test");
  if (canon.xmlCanonicalize(text, id, offset, out, log)) return std::string(out.view());
  out.setString("failed: ");
  log.getText(out);
  return std::string(out.view());
}

std::string repeated(const std::string& text, int count) {
  std::string result;
  while (count--) result += text;
  return result;
}

std::string xmllint(const std::string& option, const std::string& text) {
  // The process id keeps test programs that run side by side from overwriting each other's file.
  const std::string path = testing::TempDir() + "canon" + std::to_string(getpid()) + ".xml";
  // Binary mode matters, because the carriage returns in the texts are part of what is tested.
  std::ofstream(path, std::ios::binary) << text;
  FILE* pipe = popen(("xmllint --nowarning " + option + " " + path).c_str(), "r");
  std::string output;
  // The character is held in an int so that the byte 0xFF is not taken for EOF.
  for (int c; (c = fgetc(pipe)) != EOF;) output += char(c);
  EXPECT_EQ(pclose(pipe), 0);
  std::remove(path.c_str());
  return output;
}

TEST(XmlCanon, EqualsXmllint) {
  // In the document with a DTD, the entity t is stored as a, a line feed, b, > and &#60;, since
  // character references are resolved when it is declared. The last of these becomes a literal <
  // only on use, and so it is text and not markup.
  const std::string documents[] = {
      "\xEF\xBB\xBF<?xml\tversion='1.0'?>\r\n<?a   b\r\n c ?><!-- 1 -->\n<d>x<?in?><!-->\r--></d >\n<?z  ?> <!--2-->\n",
      "<d  z = 'a\"b>'\r\n "
      "a=\"1\r\n2\t3\r4&#10;&#x9;&#13;&lt;&gt;&apos;&quot;&amp;\"><e/>a\r\nb\rc&#13;&#x1F600;>&quot;"
      "<![CDATA[<a>&\r\n]]]>&#60;\xC3\xA9</d>",
      "<d xmlns='u:d' xmlns:b='u:a' xmlns:a='u:b' xmlns:no='u:n'><e a:x='1' b:y='2' z='3' xml:lang='en'/>"
      "<f xmlns=''><g xmlns=''><a:h xmlns:a='u:b'><a:i xmlns:a='u:c'/></a:h></g></f><b:j><k/></b:j></d>",
      "<a:d xmlns:a='u:a' xmlns='u:d' xmlns:xml='http://www.w3.org/XML/1998/namespace'><e xmlns=''/><e/></a:d>",
      "<!DOCTYPE d [<!-- ]> --><?p ]> ?><!ELEMENT d ANY><!ENTITY t \"a&#10;b>&#38;#60;\"><!ENTITY m \"<e k='&t;'/>x\">"
      "<!NOTATION n SYSTEM 'a>b'><!ATTLIST e id ID #IMPLIED c (a|b) \"a\" f CDATA #FIXED \" 1&lt; \" xmlns CDATA "
      "\"u:e\">"
      "] ><d v='&t;'>&t;&m;<e id='  x&#32; ' c=' b '/></d>",
      "<d>" + repeated("<e a='&amp;'>text</e>", 3000) + std::string(40000, 'x') + "</d>",
  };
  for (const std::string& text : documents) {
    // Comments are kept here because xmllint keeps them with both options.
    EXPECT_EQ(formOf(canonWith(XmlCanon::kInclusive, true), text), xmllint("--c14n", text));
    EXPECT_EQ(formOf(canonWith(XmlCanon::kExclusive, true), text), xmllint("--exc-c14n", text));
  }
}

// The same element is chosen by id, by offset and by path, and each way must give the same form.
// The path names only its ancestors, so xml:space on the sibling x may not be inherited.
TEST(XmlCanon, SubsetsInheritWhatTheirMethodSays) {
  const std::string text =
      "<r xmlns='u:d' xmlns:a='u:a' xmlns:b='u:b' xml:lang='en' xml:id='r' xml:base='http://h/a/b'><x xml:space='a'/>"
      "<m xml:lang='de' xml:base='../c/'><a:e a:ID='k'><!--c--></a:e></m><e id='k'/></r>";
  XmlCanon listed;
  listed.setPrefixList(" b  #default ");
  const std::pair<XmlCanon, const char*> cases[] = {
      {XmlCanon(), R"(<a:e xmlns:a="u:a" a:ID="k"></a:e>)"},
      {listed, R"(<a:e xmlns="u:d" xmlns:a="u:a" xmlns:b="u:b" a:ID="k"></a:e>)"},
      {canonWith(XmlCanon::kInclusive, true), R"(<a:e xmlns="u:d" xmlns:a="u:a" xmlns:b="u:b" xml:base="../c/" )"
                                              R"(xml:id="r" xml:lang="de" a:ID="k"><!--c--></a:e>)"},
      {canonWith(XmlCanon::kInclusive11),
       R"(<a:e xmlns="u:d" xmlns:a="u:a" xmlns:b="u:b" xml:base="http://h/c/" xml:lang="de" a:ID="k"></a:e>)"},
  };
  for (const auto& [canon, expected] : cases) {
    // The blanks around the id are ignored, and a:ID counts as an id attribute. Two elements carry
    // k, and the first one in the text is taken.
    EXPECT_EQ(formOf(canon, text, " k "), expected);
    // The offset points at the > just before the element, so the next start tag from there on is
    // the one chosen.
    EXPECT_EQ(formOf(canon, text, nullptr, text.find("<a:e") - 1), expected);
    const size_t path[] = {0, text.find("<m"), text.find("<a:e")};
    std::string out;
    LogNull log;
    EXPECT_TRUE(canon.canonicalizeElement(
        text, path, [&](std::string_view piece) { return out += piece, true; }, log));
    EXPECT_EQ(out, expected);
  }
}

TEST(XmlCanon, JoinsBases) {
  // A ".." that cannot be resolved stays: ../a/ with ../../b gives ../../b. A base that ends in
  // ".." counts as a directory, so a/.. with b gives b. An empty reference gives the base without
  // its fragment.
  const char* const cases[][3] = {{"http://h", "a", "http://h/a"},   {"http://h/a/b?q", "/c/./d", "http://h/c/d"},
                                  {"../a/", "../../b", "../../b"},   {"a/..", "b", "b"},
                                  {"http://h/a", "//g", "http://g"}, {"a/b?q#f", "", "a/b?q"}};
  for (const auto& [base, reference, joined] : cases) EXPECT_EQ(joinXmlBase(base, reference), joined);
}

TEST(XmlCanon, Settings) {
  const std::string text = "<?p?><r xmlns:a='u:z' xmlns:b='u:y' a:k='' b:k=''>1<s><t/></s>2<s/>3</r>";
  XmlCanon canon = canonWith(XmlCanon::kInclusive);
  canon.emitPIs = canon.emitInclusiveNs = false;
  // By namespace b:k would come first, since u:y sorts before u:z. By qualified name a:k does.
  canon.sortAttrsByQName = true;
  // Each pair is an offset and a length. The range of <t/> lies inside that of <s>, so ranges may
  // nest.
  canon.leftOut = {{text.find("<s>"), 11}, {text.find("<t/>"), 4}, {text.find("<s/>"), 4}};
  EXPECT_EQ(formOf(canon, text), R"(<r a:k="" b:k="">123</r>)");
}

TEST(XmlCanon, SaysWhyItFails) {
  std::string chain = "<!DOCTYPE d [";
  // Each entity refers to the next one, so the limit on depth has to strike before the undeclared
  // e200 is reached.
  for (int i = 0; i < 200; ++i) chain += "<!ENTITY e" + std::to_string(i) + " \"&e" + std::to_string(i + 1) + ";\">";
  const std::string large(1 << 20, 'x');
  // The three large cases reach the limit by different routes: 65 copies of 1 MB come from an
  // entity, from a default attribute and from a namespace that each sibling must declare anew.
  const std::pair<std::string, const char*> cases[] = {
      {"<d>&amp</d>", "Non-terminated entity."},
      {"<d a='&#xD800;'/>", "No entity definition found"},
      {"<d a=b/>", "Attribute or namespace value missing quotes."},
      {"<d><!-- </d>", "Unterminated XML comment."},
      {"<!DOCTYPE d [<!ENTITY e SYSTEM \"/etc/passwd\">]><d>&e;</d>", "No entity definition found"},
      {"<!DOCTYPE d SYSTEM 'x>' [<!ENTITY e \"1\">]><d>&e;</d>", "No entity definition found"},
      {"<!DOCTYPE d [<!ENTITY a \"&b;\"><!ENTITY b \"&a;\">]><d>&a;</d>", "Recursive entity reference."},
      {"<!DOCTYPE d [<!ENTITY a \"</d>\">]><d>&a;</d>", "do not end in it"},
      {chain + "]><d>&e0;</d>", "nested too deeply"},
      {"<!DOCTYPE d [<!ENTITY a \"" + large + "\">]><d>" + repeated("&a;", 65) + "</d>", "more than 64 MB"},
      {"<!DOCTYPE d [<!ATTLIST e a CDATA \"" + large + "\">]><d>" + repeated("<e/>", 65) + "</d>", "more than 64 MB"},
      {"<d xmlns:a='" + large + "'><e id='k'>" + repeated("<a:e/>", 65) + "</e></d>", "more than 64 MB"},
      {"<d/>", "Fragment Id was not found."},
  };
  for (const auto& [text, message] : cases) {
    // Only the last text is meant to fail for want of the id. The other texts without k must
    // report their damage and not the missing id.
    const std::string result = formOf(XmlCanon(), text, text == "<d a='&#xD800;'/>" ? nullptr : "k");
    EXPECT_NE(result.find(message), result.npos) << message << " " << result.substr(0, 300);
  }
}

TEST(XmlCanon, AMillionLevels) {
  // The seven million bytes nest so deeply that one stack frame for each level would exhaust an
  // ordinary stack. The result is compared outside the macro's operands, so a failure does not
  // print it.
  const std::string text = repeated("<a>", 1000000) + repeated("</a>", 1000000);
  EXPECT_TRUE(formOf(XmlCanon(), text) == text);
}

// Writes the events into one string, with name@offset for a start and )name with first-last for an
// end. Returning false at an element named stop is how the handler breaks off the parse.
struct Recorder : _qxXmlSax {
  bool startElement(size_t offset, const XmlStartTag& tag, LogBase&) override {
    events << tag.name << '@' << offset;
    for (const auto& [name, value] : tag.attributes) events << ' ' << name << '=' << value;
    events << '(';
    return tag.name != "stop";
  }
  bool endElement(size_t offset, size_t last, std::string_view name, LogBase&) override {
    events << ')' << name << offset << '-' << last;
    return true;
  }
  // The conversion gives the state of the stream, which is true as long as writing works, so the
  // parse goes on.
  bool emptyElementEnd(size_t, size_t last, LogBase&) override { return bool(events << ')' << last); }
  bool charData(size_t, std::string_view text, LogBase&) override { return bool(events << text); }
  std::ostringstream events;
};

TEST(XmlSax, TellsOffsets) {
  // In the first text the mark takes bytes 0 to 2, so a starts at 3. Its tag is 11 bytes long,
  // which puts b at 14 and its last byte at 17. A stop by the handler is no failure, but it does
  // leave readEverything false.
  const struct {
    const char *text, *events;
    bool result, readEverything;
  } cases[] = {
      {"\xEF\xBB\xBF<a k = 'v'><b/><?p <x>?><!--<y>--><![CDATA[<]]></a >", "a@3 k=v(b@14()17<![CDATA[<]]>)a50-54", true,
       true},
      {"<a><stop/><b/></a>", "a@0(stop@3(", true, false},
      {"<a>&amp</a>", "a@0(", true, false},
      {"<a>x", "a@0(x", true, false},
      {"<!x><a/>", "", false, false},
  };
  for (const auto& c : cases) {
    Recorder recorder;
    _qxXmlDtd dtd;
    LogNull log;
    EXPECT_EQ(recorder.saxParse(c.text, dtd, log), c.result) << c.text;
    EXPECT_EQ(recorder.readEverything(), c.readEverything) << c.text;
    EXPECT_EQ(recorder.events.str(), c.events);
  }
}

TEST(XmlDtd, KnowsWhatCanHideContent) {
  // Default attributes, entities and parameter references can bring in content that the document
  // itself does not show. Plain element declarations, comments and attributes without a default
  // cannot.
  const std::pair<const char*, bool> cases[] = {
      {"<!DOCTYPE d SYSTEM 'x'>", false},
      {"<!DOCTYPE d [<!ELEMENT d ANY><!-- c --><!ATTLIST d Id ID #IMPLIED>]>", false},
      {"<!DOCTYPE d [<!ATTLIST d a CDATA 'x'>]>", true},
      {"<!DOCTYPE d SYSTEM 'x' [<!ENTITY e \"x\">]>", true},
      {"<!DOCTYPE d [%p;]>", true},
  };
  for (const auto& [text, hides] : cases) {
    _qxXmlDtd dtd;
    LogNull log;
    // The result points just behind the declaration, here the end of the text.
    EXPECT_EQ(dtd.loadDtd(text, log), text + strlen(text));
    EXPECT_EQ(dtd.mayHideContent(), hides) << text;
  }
}

}  // namespace
}  // namespace tolvane
