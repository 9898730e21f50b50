// Names and addresses of this machine, and what the text of an address tells. The text forms themselves stand in
// platform/ip_address.h. Any thread.
#pragma once
#include <string>

namespace tolvane {

class LogBase;
class SocketParams;

bool isUnroutableIpv4(const char* text);  // a private address, or 127.0.0.1: no other network can reach it

// The name that an alias stands for; empty when it is not known within 5 seconds.
std::string getOfficialHostname(const std::string& name, SocketParams& sp, LogBase& log);
// The address by which it reaches other networks; 127.0.0.1 when there are none.
std::string getMyIpAddress();

}  // namespace tolvane
