'use strict';
// The server of web_socket.test.js: node web_socket_server.js PORT. It sends back what it gets, but for some texts that
// ask for something else.
const { WebSocketServer } = require('ws');

const tricks = {
  // A message in three parts, cut within a character, with control frames between them.
  parts(socket) {
    const [first, second, third] = [Buffer.from('Gr\xC3', 'latin1'), Buffer.from('\xBC\xC3', 'latin1'), Buffer.from('\x9Fe', 'latin1')];
    socket.send(first, { binary: false, fin: false });
    socket.ping('p1');
    socket.send(second, { fin: false });
    socket.pong('p2');
    socket.send(third, { fin: true });
  },
  large: (socket) => socket.send(Buffer.alloc(4e6)),
  close: (socket) => socket.close(4001, 'b\u00FCe'),
  cut: (socket) => socket.terminate(),
  heard: (socket, heard) => socket.send(JSON.stringify(heard)),
};

const ends = {}; // by path: what was heard on the connection, and how it ended
new WebSocketServer({ port: process.argv[2], host: '127.0.0.1', perMessageDeflate: false, maxPayload: 2 ** 30 }).on('connection', (socket, request) => {
  if (request.url === '/early') socket.send('early');
  const heard = [];
  socket.on('message', async (data, isBinary) => {
    const name = data.length < 10 && data.toString();
    if (Object.hasOwn(ends, name)) socket.send(JSON.stringify(await ends[name]));
    else if (Object.hasOwn(tricks, name)) tricks[name](socket, heard);
    else socket.send(data, { binary: isBinary });
  });
  for (const event of ['ping', 'pong']) socket.on(event, (data) => heard.push(`${event} ${data}`));
  socket.on('error', (error) => heard.push(`error ${error.message}`));
  ends[request.url] = new Promise((resolve) => {
    socket.on('close', (code, reason) => resolve([...heard, `close ${code} ${reason}`]));
  });
});
