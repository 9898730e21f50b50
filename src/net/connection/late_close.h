// Closes connections whose last holder has gone. That may be the thread of a script, which collects objects when it
// likes, and must not wait for their peers. Any thread.
#pragma once

namespace tolvane {

class TolvaneSocket;

// Takes the connection, if there is one, and ends our side. What the peer still sends is read and dropped for a moment,
// or he could lose what he has not read yet.
void closeLater(TolvaneSocket& socket);

}  // namespace tolvane
