// Secrets of public objects, encrypted while they lie in memory. The owner keeps one key beside its secrets; a key that
// is empty is made when the first secret is stored.
#pragma once
#include "core/bytes/data_buffer.h"

namespace tolvane {

class LogBase;
class StringBuffer;
class XString;

class qxSecureData : public TolvaneObject {
 public:
  ~qxSecureData() override;
  bool setSecData(DataBuffer& key, const void* p, uint32_t n, LogBase& log);
  bool getSecData(DataBuffer& key, DataBuffer& out, LogBase& log) const;  // empties out first
  void secureClear();
  bool isEmpty() const { return m_encrypted.isEmpty(); }
  uint32_t getSize() const { return m_encrypted.getSize(); }  // as stored

 private:
  DataBuffer m_encrypted;
};

class qxSecureString : public TolvaneObject {
 public:
  bool setSecString(DataBuffer& key, const char* utf8, LogBase& log);
  bool getSecBytes(DataBuffer& key, DataBuffer& out, LogBase& log) const;  // no secret: out stays as it was
  bool getSecStringSb(DataBuffer& key, StringBuffer& out, LogBase& log) const;
  bool getSecString(DataBuffer& key, XString& out, LogBase& log) const;
  void secureClear() { m_data.secureClear(); }
  bool isEmpty() const { return m_data.isEmpty(); }
  uint32_t getSize() const { return m_data.getSize(); }

 private:
  qxSecureData m_data;
};

}  // namespace tolvane
