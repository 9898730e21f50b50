/*
 * Turns a message number into the name that the RFCs give it, for logs. The names are string
 * literals in a static table, so the pointer stays good for the life of the program, is never null
 * and needs no freeing.
 */
#include "ssh/transport/messages.h"

namespace tolvane {

// The number alone decides, so a message whose meaning depends on the method gets one fixed name:
// 31 reads as SSH_MSG_KEXDH_REPLY even when it carries the group of a group exchange.
const char* sshMessageName(uint32_t type) {
  static constexpr struct {
    uint8_t type;
    const char* name;
  } names[] = {
      {kSshDisconnect, "SSH_MSG_DISCONNECT"},
      {kSshIgnore, "SSH_MSG_IGNORE"},
      {kSshUnimplemented, "SSH_MSG_UNIMPLEMENTED"},
      {kSshDebug, "SSH_MSG_DEBUG"},
      {kSshServiceRequest, "SSH_MSG_SERVICE_REQUEST"},
      {kSshServiceAccept, "SSH_MSG_SERVICE_ACCEPT"},
      {kSshExtInfo, "SSH_MSG_EXT_INFO"},
      {kSshKexInit, "SSH_MSG_KEXINIT"},
      {kSshNewKeys, "SSH_MSG_NEWKEYS"},
      {kSshKexValue, "SSH_MSG_KEXDH_INIT"},
      {kSshKexReply, "SSH_MSG_KEXDH_REPLY"},
      {kSshGexValue, "SSH_MSG_KEX_DH_GEX_INIT"},
      {kSshGexReply, "SSH_MSG_KEX_DH_GEX_REPLY"},
      {kSshGexRequest, "SSH_MSG_KEX_DH_GEX_REQUEST"},
      {kSshUserauthRequest, "SSH_MSG_USERAUTH_REQUEST"},
      {kSshUserauthFailure, "SSH_MSG_USERAUTH_FAILURE"},
      {kSshUserauthSuccess, "SSH_MSG_USERAUTH_SUCCESS"},
      {kSshUserauthBanner, "SSH_MSG_USERAUTH_BANNER"},
      {kSshUserauthAnswer, "SSH_MSG_USERAUTH_INFO_REQUEST"},
      {kSshUserauthResponse, "SSH_MSG_USERAUTH_INFO_RESPONSE"},
      {kSshGlobalRequest, "SSH_MSG_GLOBAL_REQUEST"},
      {kSshRequestSuccess, "SSH_MSG_REQUEST_SUCCESS"},
      {kSshRequestFailure, "SSH_MSG_REQUEST_FAILURE"},
      {kSshChannelOpen, "SSH_MSG_CHANNEL_OPEN"},
      {kSshChannelOpened, "SSH_MSG_CHANNEL_OPEN_CONFIRMATION"},
      {kSshChannelOpenFailure, "SSH_MSG_CHANNEL_OPEN_FAILURE"},
      {kSshChannelWindow, "SSH_MSG_CHANNEL_WINDOW_ADJUST"},
      {kSshChannelData, "SSH_MSG_CHANNEL_DATA"},
      {kSshChannelExtended, "SSH_MSG_CHANNEL_EXTENDED_DATA"},
      {kSshChannelEof, "SSH_MSG_CHANNEL_EOF"},
      {kSshChannelClose, "SSH_MSG_CHANNEL_CLOSE"},
      {kSshChannelRequest, "SSH_MSG_CHANNEL_REQUEST"},
      {kSshChannelSuccess, "SSH_MSG_CHANNEL_SUCCESS"},
      {kSshChannelFailure, "SSH_MSG_CHANNEL_FAILURE"},
  };
  // The comparison is made in the wider type, so a value above 255 is not cut down to a byte: 276
  // is unknown and not taken for 20, SSH_MSG_KEXINIT.
  for (const auto& row : names)
    if (row.type == type) return row.name;
  return "SSH_MSG_UNKNOWN";
}

}  // namespace tolvane
