// A program that serves on 127.0.0.1 for the length of a test, whatever happens to the test.
#pragma once
#include <arpa/inet.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

inline sockaddr_in loopbackAddress(uint16_t port) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

// Owns one child process. The constructor returns only once a connection to the port succeeds, and
// aborts the test program if none does. Copies are ruled out because two owners would kill and
// reap the same child.
class ServerProcess {
 public:
  // "PORT" in an argument stands for the port.
  explicit ServerProcess(const std::vector<std::string>& command) {
    m_port = freePort();
    std::vector<std::string> arguments = command;
    for (std::string& argument : arguments) {
      if (const size_t at = argument.find("PORT"); at != argument.npos) argument.replace(at, 4, std::to_string(m_port));
    }
    // These pointers lead into the strings of arguments, so that vector must not change before
    // execvp.
    std::vector<char*> argv;
    for (std::string& argument : arguments) argv.push_back(argument.data());
    argv.push_back(nullptr);
    int input[2];
    // Both ends close on exec, but the duplicate at descriptor 0 does not. The write end thus
    // stays with the parent, and the child's input stays open until the destructor.
    if (pipe2(input, O_CLOEXEC)) abort();
    m_process = fork();
    if (m_process == 0) {
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      dup2(input[0], 0);  // some servers quit when their input ends
      const int nowhere = open("/dev/null", O_WRONLY);
      dup2(nowhere, 1);
      if (!getenv("SHOW_SERVERS")) dup2(nowhere, 2);
      setenv("OPENSSL_CONF", "/dev/null", 1);  // the system's settings switch old versions off
      execvp(argv[0], argv.data());
      _exit(127);
    }
    close(input[0]);
    m_input = input[1];
    // With 10 ms between 6000 probes the wait lasts about a minute. waitpid gives 0 only while the
    // child runs, so one that exits early ends the loop at once.
    for (int i = 0; i < 6000 && !m_listens && waitpid(m_process, nullptr, WNOHANG) == 0; ++i) {
      const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
      const sockaddr_in address = loopbackAddress(m_port);
      m_listens = connect(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
      close(probe);
      if (!m_listens) usleep(10000);
    }
    if (m_listens) return;
    fprintf(stderr, "The server does not start: %s\n", command[0].c_str());
    abort();
  }
  ServerProcess(const ServerProcess&) = delete;
  ServerProcess& operator=(const ServerProcess&) = delete;
  ~ServerProcess() {
    kill(m_process, SIGKILL);
    // Reaps the killed child, which would otherwise remain as a zombie.
    waitpid(m_process, nullptr, 0);
    close(m_input);
  }

  uint16_t port() const { return m_port; }

 private:
  static uint16_t freePort() {
    const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = loopbackAddress(0);
    socklen_t size = sizeof address;
    // Port 0 lets the kernel choose a free port, which getsockname then reads back.
    if (bind(probe, reinterpret_cast<sockaddr*>(&address), size)) abort();
    getsockname(probe, reinterpret_cast<sockaddr*>(&address), &size);
    close(probe);
    return ntohs(address.sin_port);
  }

  uint16_t m_port = 0;
  pid_t m_process = -1;
  int m_input = -1;
  bool m_listens = false;
};
