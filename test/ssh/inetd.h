// SSH servers that others wrote, one process for each connection, as inetd starts them: they find it at their standard
// input. test/servers.js unpacks them and gives them users of their own: joe, who has the password "Secret1" and all
// keys of the folder.
#pragma once
#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

inline std::string outputOf(const std::string& command) {
  std::string output;
  FILE* const pipe = popen(command.c_str(), "r");
  for (char block[4096]; const size_t n = fread(block, 1, sizeof block, pipe);) output.append(block, n);
  pclose(pipe);
  return output;
}

// A folder with a key of each kind: rsa, dsa, ecdsa256, ecdsa384, ecdsa521, ed25519.
inline const std::string& keyFolder() {
  static const struct Folder {
    Folder() {
      char name[] = "/tmp/tolvane-test-XXXXXX";
      path = std::string(mkdtemp(name)) + "/";
      outputOf("cd " + path + R"( && make() { ssh-keygen -q -N '' -f $1 -t $2 $3 $4; } && make rsa rsa -b 2048 &&
                make dsa dsa && make ed25519 ed25519 && for b in 256 384 521; do make ecdsa$b ecdsa -b $b; done &&
                cat *.pub >authorized && chmod 755 .)");
    }
    ~Folder() { std::filesystem::remove_all(path); }
    std::string path;
  } folder;
  return folder.path;
}

// The words that start a program of the package, before its arguments; none when it can't run here.
inline const std::vector<std::string>& placeOf(const std::string& package) {
  static std::vector<std::string> places[2];
  std::vector<std::string>& place = places[package == "sshd"];
  if (!place.empty()) return place;
  const std::string script = "const s = require('" TEST_DATA "/../servers.js'); if (!s.lacks('" + package +
                             "')) process.stdout.write(s.inside([], { from: '" + package +
                             "', users: { joe: 'Secret1' }, home: '" + keyFolder() + "' }).join('\\0') + '\\0')";
  const std::string words = outputOf("node -e \"" + script + "\"");
  for (size_t at = 0; at < words.size(); at += place.back().size() + 1) place.emplace_back(words.c_str() + at);
  return place;
}

class Inetd {
 public:
  Inetd(const std::string& package, const std::vector<std::string>& command) : m_command(placeOf(package)) {
    m_command.insert(m_command.end(), command.begin(), command.end());
    m_listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    EXPECT_EQ(0, bind(m_listener, reinterpret_cast<sockaddr*>(&address), size));
    EXPECT_EQ(0, listen(m_listener, 20));
    getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &size);
    m_port = ntohs(address.sin_port);
    m_thread = std::thread([this] { run(); });
  }
  Inetd(const Inetd&) = delete;
  Inetd& operator=(const Inetd&) = delete;
  ~Inetd() {
    m_ends = true;
    shutdown(m_listener, SHUT_RDWR);
    m_thread.join();
    close(m_listener);
    for (const pid_t process : m_processes) {
      kill(process, SIGKILL);
      waitpid(process, nullptr, 0);
    }
  }

  // OpenSSH with "Name=value" options.
  static Inetd sshd(const std::vector<std::string>& options, const std::string& hostKey = "rsa") {
    std::vector<std::string> command = {"/usr/sbin/sshd", "-i", "-e", "-f", "/dev/null", "-h", keyFolder() + hostKey};
    const auto set = [&](const std::string& option) { command.insert(command.end(), {"-o", option}); };
    for (const std::string& option : options) set(option);  // the first one counts
    for (const char* option : {"StrictModes=no", "UsePAM=no", "PubkeyAcceptedAlgorithms=+ssh-rsa,ssh-dss"}) set(option);
    set("AuthorizedKeysFile=" + keyFolder() + "authorized");
    return Inetd("sshd", command);
  }

  uint16_t port() const { return m_port; }

 private:
  void run() {
    std::vector<char*> argv;
    for (std::string& word : m_command) argv.push_back(word.data());
    argv.push_back(nullptr);
    while (!m_ends) {
      const int connection = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC);
      if (connection < 0) continue;
      const int on = 1;
      setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);  // as they do for connections of their own
      const pid_t process = fork();
      if (process == 0) {
        dup2(connection, 0), dup2(connection, 1);
        if (!getenv("SHOW_SERVERS")) dup2(open("/dev/null", O_WRONLY), 2);
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        execvp(argv[0], argv.data());
        _exit(127);
      }
      close(connection);
      m_processes.push_back(process);
    }
  }

  std::vector<std::string> m_command;
  int m_listener;
  uint16_t m_port;
  std::atomic<bool> m_ends{false};
  std::vector<pid_t> m_processes;  // of the thread, until it has ended
  std::thread m_thread;
};
