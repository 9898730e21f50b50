// Switches on a sleeping machine of the local network. Any thread.
#pragma once

namespace tolvane {

class LogBase;
class XString;

// The hardware address is 12 hexadecimal digits, the password of its network card none, 8 or 12. The packet goes to all
// machines behind the broadcast address.
bool sendWakeOnLan(const XString& macHex, int port, const XString& broadcastIp, const XString& passwordHex,
                   LogBase& log);

}  // namespace tolvane
