// Some servers ask from time to time for a sign of life, and drop a client that gives none. Calls answer while they run.
// Between them one thread of the process does: it only sends, so that whatever the server says waits for the next call.
// Any thread may call this.
#pragma once

namespace tolvane {

class SshTransport;

void watchIdle(SshTransport& transport);   // once it is connected
void forgetIdle(SshTransport& transport);  // before it goes

}  // namespace tolvane
