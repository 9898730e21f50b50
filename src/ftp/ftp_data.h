// One transfer of an FTP session. Belongs to the call that makes it.
#pragma once
#include "ftp/ftp_engine.h"

namespace tolvane {

struct _qxFtp2::Transfer {
  Ref<Socket2> data;      // none before the server has called back
  Ref<Socket2> listener;  // for an active transfer
  bool begun = false;     // the server has agreed, so there will be a second reply
  bool refused = false;
  bool sends = false;
  int64_t announced = -1;  // the bytes that the server said it would send; -1: it did not say
  bool endsOddly = false;  // the data connection: perhaps the network has ended it, and not the server
};

}  // namespace tolvane
