// Fills the signing time and the signer's certificates into the XAdES properties that a script has put into an Object.
// The script writes the structure; only the values of elements that exist are replaced.
#pragma once
#include "xml/signature/sig_plan.h"

namespace tolvane {

// An Object without QualifyingProperties is only made compact, where that is asked for.
void substituteXades(const SigPlan& plan, bool withTime, PlannedObject& object, LogBase& log);

// Writes the XML anew without the white space that only lays it out. It stays as it is when it holds no element, and
// when text stands beside elements, whose order a tree does not keep.
void makeXmlCompact(std::string& xml, bool withDeclaration);

}  // namespace tolvane
