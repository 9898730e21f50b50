// What the sources of ClsXml share. The lock of the object always comes before that of its document.
#pragma once
#include "core/call/light_frame.h"
#include "xml/cls_xml.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

// Begins a property or an operation for engines, and leads to the element.
class ClsXml::Lock {
 public:
  explicit Lock(ClsXml& xml) : m_object(&xml), m_xml(xml), m_node(*xml.m_node), m_document(m_node) {}
  ~Lock() {
    if (m_xml.m_answers && m_xml.m_node.get() == &m_node) m_xml.countBytes();
  }
  TreeNode* operator->() const { return &m_node; }
  TreeNode& operator*() const { return m_node; }

 private:
  CritSecExitor m_object;
  ClsXml& m_xml;
  TreeNode& m_node;
  TreeLock m_document;
};

// Begins a public method that works on one document: both locks and a new log.
class ClsXml::XmlFrame : public LightFrame {
 public:
  XmlFrame(ClsXml& xml, const char* method)
      : LightFrame(xml, method), m_xml(xml), m_node(xml.m_node.get()), m_document(*xml.m_node) {}
  ~XmlFrame() {
    if (m_xml.m_answers && m_xml.m_node.get() == m_node) m_xml.countBytes();
  }

 private:
  ClsXml& m_xml;
  const TreeNode* const m_node;
  TreeLock m_document;
};

struct ClsXml::ParentAndKey {
  TreeNode* parent;  // null when the path leads nowhere
  std::string_view key;
};

// "12.50" and 1 give "13.50": the decimals stay.
std::string sumOf(const StringBuffer& number, int64_t amount);

}  // namespace tolvane
