'use strict';
// WebSocket beside the client of the package "ws", both with the server of that package.
const { WebSocket: Theirs, WebSocketServer } = require('ws');
const { tolvane, must, freePort, serve } = require('../test/support');
const { compareAsync } = require('./bench');

const bytes = 1 << 28;

function server(port) {
  const large = Buffer.alloc(bytes, 'tolvane');
  new WebSocketServer({ port, host: '127.0.0.1', perMessageDeflate: false, maxPayload: 2 ** 30 }).on('connection', (socket) => {
    socket.on('message', (data, isBinary) => {
      if (data.length === bytes) socket.send('got it');
      else socket.send(isBinary ? large : data.toString());
    });
  });
}

async function client() {
  const port = freePort(), calls = 5000;
  const peer = await serve(null, [process.execPath, __filename, port], { port });

  const rest = new tolvane.Rest(), ours = new tolvane.WebSocket();
  must(rest, 'Connect', '127.0.0.1', port, false, false);
  must(ours, 'UseConnection', rest);
  must(ours, 'AddClientHeaders');
  rest.FullRequestNoBody('GET', '/');
  must(ours, 'ValidateServerHandshake');

  const theirs = new Theirs(`ws://127.0.0.1:${port}`, { perMessageDeflate: false, maxPayload: 2 ** 30 });
  await new Promise((resolve) => theirs.once('open', resolve));
  const ask = (data) => new Promise((resolve) => {
    theirs.once('message', resolve);
    theirs.send(data);
  });

  await compareAsync('Echo of 11 bytes / ws', { calls }, () => {
    for (let i = 0; i < calls; i++) {
      must(ours, 'SendFrame', 'hello world', true);
      must(ours, 'ReadFrame');
      ours.GetFrameData();
    }
  }, async () => {
    for (let i = 0; i < calls; i++) await ask('hello world');
  });

  const small = new tolvane.BinData(), large = new tolvane.BinData(), received = new tolvane.BinData();
  const content = Buffer.alloc(bytes, 'tolvane');
  small.AppendByte(1);
  large.AppendBinary(content);
  await compareAsync('Receive 256 MB / ws', { bytes }, () => {
    must(ours, 'SendFrameBd', small, true);
    must(ours, 'ReadFrame');
    received.Clear();
    must(ours, 'GetFrameDataBd', received);
    if (received.NumBytes !== bytes) throw new Error('not all came');
  }, () => ask(Buffer.of(1)));
  await compareAsync('Send 256 MB / ws', { bytes }, () => {
    must(ours, 'SendFrameBd', large, true);
    must(ours, 'ReadFrame');
    if (ours.GetFrameData() !== 'got it') throw new Error('not all arrived');
  }, () => ask(content));
  theirs.terminate();
  await peer.stop();
}

if (process.argv[2] > 0) server(process.argv[2]);
else client();
