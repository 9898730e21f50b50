// The file that the body of an HTTP response goes to. It is opened once there is a body for it, so that an error page
// or a dead server costs nobody his old file. With Mode::Whole only a body that came whole does. A packed body is
// unpacked on its way, so that a partial file is plain, and its size tells where to go on. One thread at a time.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "http/message/body_unpacker.h"
#include "io/staged_file.h"

namespace tolvane {

class HttpResponseHeader;

class HttpFile : public _qxOutput {
 public:
  enum class Mode : uint8_t { Replace, Append, Whole };
  HttpFile(const XString& path, Mode mode) : m_path(path.getUtf8()), m_mode(mode) {}

  void setMode(Mode mode) { m_mode = mode; }
  void setLimit(uint64_t bytes) { m_limit = bytes; }  // of what is written; 0: none
  bool staysPacked() const;                           // the file is to be a .gz file
  bool open(const HttpResponseHeader& response, LogBase& log);
  bool isOpen() const { return m_file.isOpen(); }
  // After all of the body, or a part. False when the packed data broke off.
  bool finish(bool isWhole, _qxIoParams& io, LogBase& log);
  int64_t bytesAdded() const { return m_added; }

  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override;

 private:
  // Behind the unpacker.
  struct Store : public _qxOutput {
    explicit Store(HttpFile& owner) : file(owner) {}
    bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override;
    HttpFile& file;
  };

  const std::string m_path;
  Mode m_mode;
  StagedFile m_file;
  uint64_t m_limit = 0;
  int64_t m_added = 0;
  Store m_store{*this};
  std::optional<BodyUnpacker> m_unpacker;
};

}  // namespace tolvane
