// What the body of a request is made of, for the sources of ClsRest.
#pragma once
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/lists/pairs.h"
#include "core/object/ref.h"
#include "core/string/xstring.h"
#include "io/cls_stream.h"
#include "mail/mime/mime_header.h"

namespace tolvane {

// A part of a multipart body. Only the body of the kind that was set last is sent, and parts only below a multipart
// Content-Type.
struct RestRequestPart {
  enum Kind : uint8_t { kBytes, kText, kStream };

  RestRequestPart() { header.m_control.m_plainValues = true; }

  MimeHeader header;
  Kind kind = kBytes;
  DataBuffer bytes;
  XString text;
  Ref<ClsStream> stream;
  std::vector<std::unique_ptr<RestRequestPart>> parts;  // places that were never filled are null
};

// A body on its way: bytes, and streams that are read while they are sent.
struct RestBody {
  struct Piece {
    DataBuffer bytes;
    Ref<ClsStream> stream;    // none: the bytes
    int64_t length = 0;       // of the stream; -1: not known, and the body goes out in chunks
    std::string compression;  // "gzip", "deflate" or none, of a stream that goes out in chunks
  };

  void add(std::string_view bytes) {
    if (pieces.empty() || pieces.back().stream) pieces.emplace_back();
    if (!pieces.back().bytes.append(bytes)) failed = true;
  }
  void lend(const DataBuffer& bytes) {  // which outlive the body
    if (!bytes.isEmpty())
      pieces.emplace_back().bytes.borrowData(const_cast<uint8_t*>(bytes.getData()), bytes.getSize());
  }
  void addStream(ClsStream& stream, int64_t length, std::string compression) {
    Piece& piece = pieces.emplace_back();
    piece.stream = Ref(&stream);
    piece.length = length;
    piece.compression = std::move(compression);
  }
  uint64_t size() const {
    uint64_t sum = 0;
    for (const Piece& piece : pieces) sum += piece.stream ? uint64_t(piece.length) : piece.bytes.getSize();
    return sum;
  }

  std::deque<Piece> pieces;
  bool chunked = false;
  bool failed = false;  // for want of memory
};

// The bytes of a text, in the charset that goes with the header's Content-Type.
bool textBodyToBinary(const MimeHeader& header, const XString& text, DataBuffer& out, LogBase& log);
// Packs and encodes a body as the header's Content-Encoding and Content-Transfer-Encoding say.
bool encodeBody(const MimeHeader& header, DataBuffer& body, ProgressMonitor* monitor, LogBase& log);
void appendParamName(std::string_view name, StringBuffer& out);  // of a query or a form
void appendQueryParams(const _qxParamSet& params, StringBuffer& path);
// "gzip", "deflate" or nothing.
std::string bodyCompression(std::string_view contentEncoding, LogBase& log);

bool streamToDataBuffer(const RestBody::Piece& source, MaxWait maxWait, DataBuffer& out, SocketParams& sp,
                        LogBase& log);

}  // namespace tolvane
