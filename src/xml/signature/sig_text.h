// The text of a Signature element, piece by piece, in the layout that the plan asks for.
#pragma once
#include <span>

#include "xml/signature/sig_plan.h"

namespace tolvane {

// A reference as one signing call has worked it out: what is written is what was digested.
struct DigestedReference {
  const PlannedReference* planned;
  SigTransforms transforms = {};
  int hashId;
  std::string digest = {};
};

class SigText {
 public:
  struct Layout {
    std::string_view lineEnd;
    bool isIndented;
    bool inheritsPrefix;  // the document declares it
  };

  SigText(const SigPlan& plan, Layout layout);

  // In the order in which they stand.
  std::string startTag();
  std::string signedInfo(const CanonMethod& canon, SignatureMethod method,
                         std::span<const DigestedReference> references);
  std::string signatureValue(std::string_view bytes);
  std::optional<std::string> keyInfoToEndTag(LogBase& log);

 private:
  void writeReference(const DigestedReference& reference);
  void writeTransforms(const DigestedReference& reference);
  void writeSignatureXPath();
  void writeEbXmlXPath();
  void writeCanonMethod(int indent, std::string_view name, const CanonMethod& canon, std::string_view statedPrefixes);
  bool writeKeyInfo(LogBase& log);
  bool writeKeyInfoContent(std::string_view type, LogBase& log);
  bool writeKeyValue(const _qxPublicKey& key, LogBase& log);
  void writeX509Data(Certificate& cert, LogBase& log);
  void writeObject(const PlannedObject& object);

  // Markup. Elements get the prefix of the signature; an indent begins a new line where the layout has lines.
  static constexpr int kSameLine = -1;
  void line(int indent);
  void beginTag(int indent, std::string_view name);  // attributes may follow
  void attribute(std::string_view name, std::string_view value);
  void attributeUnlessEmpty(std::string_view name, std::string_view value);
  void declare(std::string_view prefix, std::string_view uri);
  void beginAlgorithm(int indent, std::string_view name, std::string_view uri);
  void endEmpty(std::string_view name);
  void open(int indent, std::string_view name);
  void close(int indent, std::string_view name);
  void leaf(int indent, std::string_view name, std::string_view markup);

  const SigPlan& m_plan;
  const Layout m_layout;
  const std::string m_prefix;  // with its colon
  std::string m_text;          // of the piece in hand
};

}  // namespace tolvane
