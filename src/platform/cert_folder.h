// Where this system keeps certificates: folders of the user and of the machine, and one bundle of roots. The module
// only reads there. Any thread.
//
// Whoever can write into the folder "root" decides whom the user trusts. So a folder or a file counts only when it
// belongs to the user or to root and nobody else may write to it.
#pragma once
#include <functional>
#include <string>
#include <string_view>

namespace tolvane {

// Where the families of Linux keep it: Debian, Red Hat, SUSE. One system has one of them.
inline constexpr const char* kSystemCaBundles[] = {"/etc/ssl/certs/ca-certificates.crt",
                                                   "/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem",
                                                   "/etc/ssl/ca-bundle.pem"};

// $XDG_DATA_HOME/tolvane/certs/NAME, by default below ~/.local/share; empty for a user without a home.
std::string userCertFolder(std::string_view name);
std::string machineCertFolder(std::string_view name);

struct CertFile {
  std::string path;
  const char* problem = nullptr;  // why the file, or the whole folder, does not count
  std::string_view bytes = {};    // wiped after the visit
  bool secret = false;            // nobody but its owner may read it
};

// Visits the files in the order of their names. A folder that does not exist is empty.
void readCertFolder(const std::string& folder, const std::function<void(const CertFile&)>& visit);

// Appends bytes that change whenever the file, or the folder or a file in it, does: in content, owner or permissions.
void appendChangeStamp(const std::string& path, std::string& out);

}  // namespace tolvane
