'use strict';
// Sends texts to a WebSocket server, and prints the answer to each.
//
//   node web-socket.js https://example.com/chat hello 'how are you?'
const { Rest, Socket, Url, WebSocket } = require('tolvane');
const [address, ...texts] = process.argv.slice(2);

const url = new Url();
url.ParseUrl(address);
const connection = new Socket(), rest = new Rest(), socket = new WebSocket();
connection.RequireSslCertVerify = true;
if (!connection.Connect(url.Host, url.Port, url.Ssl, 10000)) throw new Error(`${url.Host} cannot be reached: ${connection.ConnectFailReason}`);

// The request that opens the WebSocket.
rest.UseConnection(connection, false);
socket.UseConnection(rest);
socket.AddClientHeaders();
rest.FullRequestNoBody('GET', url.PathWithQueryParams);
if (!socket.ValidateServerHandshake()) throw new Error(socket.LastErrorText);

for (const text of texts) {
  socket.SendFrame(text, true);
  do { // an answer may come in several frames
    if (!socket.ReadFrame()) throw new Error(socket.LastErrorText);
  } while (!socket.FinalFrame);
  if (socket.CloseReceived) break;
  console.log(socket.GetFrameData());
}
socket.SendClose(true, 1000, 'bye');
while (!socket.CloseReceived && socket.ReadFrame());
socket.CloseConnection();
