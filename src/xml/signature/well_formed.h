// The rules of XML that the scanner and the tree let pass, each in its own way. Where two readers forgive differently,
// one can be shown what the other does not see, so a signature only counts in a text that keeps them all. Any thread.
//
// Each check gives null, or what is wrong. Only the five predefined entities are known.
#pragma once
#include <string_view>
#include <vector>

#include "xml/canon/xml_dtd.h"
#include "xml/canon/xml_scan.h"

namespace tolvane::well_formed {

const char* checkCharacters(std::string_view document);
const char* checkCharset(std::string_view document);
const char* checkProlog(std::string_view text);  // all before the document element
const char* checkMisc(std::string_view text);    // comments, processing instructions and blanks
const char* checkCharData(std::string_view text);
// The tag lies in its text. `scratch` only saves memory from tag to tag.
const char* checkStartTag(const XmlStartTag& tag, std::vector<std::string_view>& scratch);
const char* checkDeclaredTypes(const XmlStartTag& tag, const _qxXmlDtd& dtd);

}  // namespace tolvane::well_formed
