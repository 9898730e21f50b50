/*
 * Speaks the scp protocol on a ScpChannel: it builds and parses the lines for files and
 * directories and exchanges the answers of one byte. In a download, receiveFileInfo delivers an
 * entry, which the caller then accepts, skips or receives. An upload sends an entry, waits for the
 * server's consent, then sends the contents. m_isInStep tells a failure that concerns one file
 * from one after which the two sides no longer agree on what comes next; once it is false, it
 * stays so.
 */
#include "ssh/scp/scp_protocol.h"

#include <algorithm>
#include <charconv>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/data_source.h"
#include "io/staged_file.h"
#include "net/files/remote_name.h"

namespace tolvane {

using std::string_view;

bool appendShellWord(string_view path, std::string& command) {
  if (path.empty()) return false;
  std::string word(path);
  if (word[0] == '-') word.insert(0, "./");  // else it would be an option
  const bool isPlain = std::all_of(word.begin(), word.end(), [](char c) {
    return isAsciiAlnum(c) || string_view("_./:,+=@-").find(c) != string_view::npos;
  });
  if (isPlain) {
    command += word;
    return true;
  }
  // Between single quotes the shell leaves every byte alone but the quote itself, which therefore
  // closes the text, stands escaped, and opens it again: it's becomes 'it'\''s'.
  command += '\'';
  for (const char c : word) c == '\'' ? command += "'\\''" : command += c;
  command += '\'';
  return true;
}

bool appendPathWord(string_view path, uint32_t codePage, std::string& command, LogBase& log) {
  std::string word(path);
  if (word.starts_with("~/")) word[0] = '.';  // that, too, is the home directory, and needs no shell to expand it
  DataBuffer bytes;
  return encodeRemoteName(word, codePage, bytes, log) && appendShellWord(bytes.view(), command);
}

bool ScpProtocol::refuseLine(const char* why, string_view line) {
  m_isInStep = false;
  m_log.LogDataQP("responseLine", line.data(), line.size());
  return refuse(why, m_log);
}

// 0 is consent, 1 an error that concerns this step only, 2 the end of the transfer. With 1 the
// result is false but m_isInStep stays true, so a caller can go on with the next file.
bool ScpProtocol::readReadyResponse() {
  uint8_t byte = 0;
  if (!m_channel.readByte(byte, m_sp, m_log))
    return failed() || refuse("Failed to read SCP ready-to-receive response.", m_log);
  if (byte == 0) return true;
  std::string message;
  if (byte == 1 || byte == 2 || isAsciiAlnum(char(byte))) m_channel.readLine(message, m_sp, m_log);
  if (byte == 1 && message.find("set times:") != message.npos) {
    m_log.LogInfo("Ignoring error that date/time could not be set...");
    return true;
  }
  // A byte above 2 is no status but the beginning of some text, and goes back in front of it for
  // the log.
  if (byte > 2) message.insert(0, 1, char(byte));
  m_log.LogData(byte > 2 ? "serverMessage" : "scpError", message.c_str());
  if (byte == 1) return false;
  return failed() || refuse("Received unexpected byte for SCP ready-to-receive.", "statusByte", byte, m_log);
}

void ScpProtocol::abortRemainder() { m_channel.send("\2abort\n", m_sp, m_log); }

// --- Downloads ------------------------------------------------------------------------------------------------------

bool ScpProtocol::receiveFileInfo(ScpFileInfo& entry) {
  entry = {};
  std::string line;
  if (!m_channel.readLine(line, m_sp, m_log)) {
    m_isInStep = false;
    return line.empty() ? refuse("The server has ended the transfer too early.", m_log)
                        : refuseLine("The server has ended the transfer too early.", line);
  }
  // Times come on a line before the entry, such as "T1700000000 0 1700000100 0", and the server
  // waits for an answer before it sends the entry. The sscanf count is 2, as the skipped fields
  // don't count.
  if (line.starts_with('T')) {
    long long modified = 0, accessed = 0;
    entry.hasTimes = sscanf(line.c_str(), "T%lld %*d %lld %*d", &modified, &accessed) == 2;
    entry.lastModified = modified;
    entry.lastAccess = accessed;
    if (!entry.hasTimes) m_log.LogInfo("Failed to parse last-mod/last-access date/times");
    if (!sendReady() || !m_channel.readLine(line, m_sp, m_log)) return failed();
  }
  switch (line.empty() ? 0 : line[0]) {
    case 'E':
      entry.isEndOfDirectory = true;
      return true;
    case 'C':
    case 'D':
      return parseEntry(line, entry);
    // The server goes on to its next line by itself, so the caller must not answer this one.
    case 1:
      entry.complaint = line.substr(1);
      m_log.LogData("errorResponse", entry.complaint.c_str());
      return true;
    case 2:
      m_log.LogData("errorResponse", line.c_str() + 1);
      return failed();
    default:
      return refuseLine("Unrecognized response", line);
  }
}

// "C0644 1234 a b.txt" gives the rights 0644, the size 1234 and the name "a b.txt": only the first
// two spaces separate. The size must fill its field, since it decides how many bytes are read as
// contents.
bool ScpProtocol::parseEntry(string_view line, ScpFileInfo& entry) {
  entry.isDirectory = line[0] == 'D';
  const char* const end = line.data() + line.size();
  entry.permissions = 0;
  std::from_chars(line.data() + 1, end, entry.permissions, 8);
  const size_t first = line.find(' ');
  if (first == line.npos) return refuseLine("Error parsing response line (1)", line);
  const size_t second = line.find(' ', first + 1);
  if (second == line.npos) return refuseLine("Error parsing response line (2)", line);
  const auto [stop, error] = std::from_chars(line.data() + first + 1, end, entry.size);
  if (error != std::errc() || stop != line.data() + second || entry.size < 0)
    return refuseLine("The size of the file is not a number.", line);
  entry.name = decodeRemoteName(line.substr(second + 1), m_codePage);
  return true;
}

bool ScpProtocol::receiveFileData(_qxOutput& out, const ScpFileInfo& entry) {
  out.m_progressByBytes = true;
  bool isWritten = false;
  if (!m_channel.readTo(out, entry.size, isWritten, m_sp, m_log))
    return failed() || refuse("Failed to stream file data from SSH server to local file.", m_log);
  const bool isWhole = readReadyResponse();  // the server tells whether it could read all of the file
  // The answer goes out even if the file failed, as the server waits for it before its next entry.
  return sendReady() && isWhole && (isWritten || refuse("The data could not be written.", m_log));
}

bool ScpProtocol::streamToFile(const XString& localPath, const ScpFileInfo& entry) {
  StagedFile file;
  // The local file is opened before the ready byte goes out, because a skip can decline the file
  // only until then.
  if (!file.beginArriving(localPath, {.mode = entry.permissions & 0777}, m_log)) {
    sendSkip();
    return refuse("Failed to open local file.", m_log);
  }
  if (!sendReady() || !receiveFileData(file, entry)) return false;
  if (entry.hasTimes) file.setFileTimes(entry.lastAccess, entry.lastModified, m_log);
  return file.commit(m_log);
}

// --- Uploads --------------------------------------------------------------------------------------------------------

bool openedFileInfo(FileDataSource& source, uint32_t permissions, ScpFileInfo& entry, LogBase& log) {
  int64_t created = 0;
  source.m_progressByBytes = true;
  entry.size = source.getFileSize64(log);
  entry.permissions = permissions ? permissions : source.getPosixMode();
  entry.hasTimes = source.getFileTimes(created, entry.lastAccess, entry.lastModified);
  return entry.size >= 0 && entry.hasTimes;
}

// The server writes the whole of a file or waits for ever.
static bool fillUp(ScpChannel& channel, int64_t n, SocketParams& sp, LogBase& log) {
  // For n = 70000 the first round sends 65536 zeros and the second 4464.
  const std::string zeros(size_t(std::min<int64_t>(n, 65536)), '\0');
  for (; n > 0; n -= int64_t(zeros.size()))
    if (!channel.send(string_view(zeros).substr(0, size_t(std::min<int64_t>(n, int64_t(zeros.size())))), sp, log))
      return false;
  return true;
}

static std::string entryLine(char type, uint32_t permissions, int64_t size, string_view name) {
  char start[48];
  snprintf(start, sizeof start, "%c%04o %lld ", type, permissions & 0777, static_cast<long long>(size));
  return start + std::string(name) + "\n";
}

bool ScpProtocol::sendEntry(const std::string& start, char type, uint32_t permissions, int64_t size, string_view name) {
  DataBuffer bytes;
  if (!encodeRemoteName(name, m_codePage, bytes, m_log)) return false;
  // The line break would end the entry, and the rest of the name would be taken for the next line.
  if (name.find('\n') != name.npos) return refuse("SCP has no form for a name with a line break.", m_log);
  return m_channel.send(start + entryLine(type, permissions, size, bytes.view()), m_sp, m_log) || failed();
}

bool ScpProtocol::sendFile(DataSource& source, const ScpFileInfo& entry) {
  char times[64];
  snprintf(times, sizeof times, "T%lld 0 %lld 0\n", std::max(0LL, static_cast<long long>(entry.lastModified)),
           std::max(0LL, static_cast<long long>(entry.lastAccess)));
  // The lines for the times and for the file go out together, and each gets its own answer.
  if (!sendEntry(times, 'C', entry.permissions, entry.size, entry.name) || !readReadyResponse() || !readReadyResponse())
    return false;
  int64_t left = entry.size;
  if (m_channel.sendFrom(source, left, m_sp, m_log)) return (sendReady() || failed()) && readReadyResponse();
  // If a file of 1000 bytes yields only 600, left is 400: that many zeros complete the announced
  // size, and an error line in place of the zero byte marks the file as bad. The result is false,
  // but the next file can follow.
  if (left == 0 || m_sp.hasAnyError() || !fillUp(m_channel, left, m_sp, m_log)) return failed();
  m_channel.send("\1The file became shorter.\n", m_sp, m_log);
  readReadyResponse();
  return false;
}

bool ScpProtocol::sendDirInfo(uint32_t permissions, string_view name) {
  return sendEntry("", 'D', permissions, 0, name) && readReadyResponse();
}

}  // namespace tolvane
