'use strict';
// WebSocket as scripts use it: with the server of the package "ws", and with one that breaks the rules.
const test = require('node:test');
const assert = require('node:assert');
const path = require('node:path');
const { tolvane, must, freePort, serve, playServer, untilWaiting } = require('../../support');
const { Rest, WebSocket, BinData, StringBuilder } = tolvane;

const port = freePort();
test.before(() => serve(null, [process.execPath, path.join(__dirname, 'web_socket_server.js'), port], { port }));

function handshake(port, url = '/') {
  const rest = new Rest();
  const socket = Object.assign(new WebSocket(), { IdleTimeoutMs: 5000 });
  must(rest, 'Connect', '127.0.0.1', port, false, false);
  must(socket, 'UseConnection', rest);
  must(socket, 'AddClientHeaders');
  rest.FullRequestNoBody('GET', url);
  return socket;
}
function connected(url) {
  const socket = handshake(port, url);
  must(socket, 'ValidateServerHandshake');
  return socket;
}
function readMessage(socket) {
  do must(socket, 'ReadFrame'); while (!socket.FinalFrame);
  return socket.GetFrameData();
}
function ask(socket, text) {
  must(socket, 'SendFrame', text, true);
  return readMessage(socket);
}
const finished = (task) => new Promise((resolve) => assert.ok(task.Run(resolve)));

test('messages of all lengths come back', () => {
  const socket = connected('/early');
  assert.strictEqual(readMessage(socket), 'early');
  for (const length of [0, 1, 125, 126, 3000, 65535, 65536, 3000003]) {
    const text = 'ab\u00E9'.repeat(length).slice(0, length);
    assert.ok(ask(socket, text) === text, `${length} characters`);
    assert.strictEqual(socket.FrameOpcode, 'Text');
    const bytes = new BinData();
    bytes.AppendBinary(Buffer.alloc(length, 'xyz\xFF'));
    must(socket, 'SendFrameBd', bytes, true);
    must(socket, 'ReadFrame');
    assert.deepStrictEqual([socket.FrameOpcode, socket.FrameDataLen], ['Binary', bytes.NumBytes]);
    const back = new BinData();
    must(socket, 'GetFrameDataBd', back);
    assert.ok(back.ContentsEqual(bytes), `${length} bytes`);
  }
});

test('forgotten messages do not pile up', { skip: process.env.LD_PRELOAD && 'a sanitizer keeps freed memory' }, () => {
  const before = process.memoryUsage().rss;
  for (let i = 0; i < 100; ++i) {
    const socket = connected();
    must(socket, 'SendFrame', 'large', true);
    must(socket, 'ReadFrame');
  }
  assert.ok(process.memoryUsage().rss - before < 300e6);
});

test('fragments both ways, with control frames between them', () => {
  const socket = connected();
  const seen = [];
  must(socket, 'SendFrame', 'parts', true);
  do {
    must(socket, 'ReadFrame');
    seen.push(socket.FrameOpcode, socket.PongConsumed);
  } while (!socket.FinalFrame);
  assert.deepStrictEqual(seen, ['Text', false, 'Continuation', false, 'Continuation', true]);
  const text = new StringBuilder();
  text.Append('> ');
  must(socket, 'GetFrameDataSb', text);
  assert.strictEqual(text.GetAsString(), '> Gr\u00FC\u00DFe');

  must(socket, 'SendFrame', 'parts', true);
  const pieces = [0, 1, 2].map(() => {
    must(socket, 'ReadFrame');
    return socket.GetFrameData();
  });
  assert.deepStrictEqual(pieces, ['Gr', '\u00FC', '\u00DFe']);

  must(socket, 'SendFrame', 'one ', false);
  must(socket, 'SendPing', 'p'.repeat(200));
  must(socket, 'SendFrame', 'two ', false);
  assert.strictEqual(ask(socket, 'three'), 'one two three');
  assert.deepStrictEqual(JSON.parse(ask(socket, 'heard')), ['pong p1', 'pong p1', `ping ${'p'.repeat(125)}`]);
});

test('a script can answer pings itself', () => {
  const socket = Object.assign(connected(), { PingAutoRespond: false, PongAutoConsume: false });
  must(socket, 'SendFrame', 'parts', true);
  const seen = [];
  for (let i = 0; i < 5; ++i) {
    must(socket, 'ReadFrame');
    seen.push(socket.FrameOpcode);
  }
  assert.deepStrictEqual(seen, ['Text', 'Ping', 'Continuation', 'Pong', 'Continuation']);
  assert.strictEqual(socket.NeedSendPong, true);
  must(socket, 'SendPong');
  assert.strictEqual(socket.NeedSendPong, false);
  socket.GetFrameData();
  assert.deepStrictEqual(JSON.parse(ask(socket, 'heard')), ['pong p1']);
  socket.AbortCheck = () => true;
  assert.deepStrictEqual([socket.ReadFrame(), socket.ReadFrameFailReason], [false, 2]);
});

test('either side closes', () => {
  let socket = connected('/1');
  must(socket, 'SendFrame', 'close', true);
  must(socket, 'ReadFrame');
  assert.deepStrictEqual([socket.FrameOpcode, socket.CloseReceived, socket.CloseStatusCode, socket.CloseReason, socket.IsConnected],
    ['Close', true, 4001, 'b\u00FCe', false]);
  assert.strictEqual(socket.SendFrame('late', true), false);

  socket = connected('/2');
  assert.deepStrictEqual(JSON.parse(ask(socket, '/1')), ['close 4001 ']);
  must(socket, 'SendClose', true, 1000, `${'x'.repeat(122)}\u00E9 and more`); // only half of the last character fits
  assert.strictEqual(socket.SendClose(true, 1000, ''), false);
  assert.strictEqual(socket.SendFrame('late', true), false);
  must(socket, 'ReadFrame');
  assert.deepStrictEqual([socket.FrameOpcode, socket.CloseStatusCode, socket.IsConnected], ['Close', 1000, false]);

  socket = connected();
  assert.deepStrictEqual(JSON.parse(ask(socket, '/2')), [`close 1000 ${'x'.repeat(122)}`]);
  must(socket, 'SendFrame', 'cut', true);
  assert.strictEqual(socket.ReadFrame(), false);
  assert.strictEqual(socket.ReadFrameFailReason, 3);
});

test('a script sends while a task receives, and CloseConnection ends the wait', async () => {
  const socket = connected();
  const reading = finished(socket.ReadFrameAsync());
  must(socket, 'SendFrame', 'hello', true);
  await reading;
  assert.strictEqual(socket.GetFrameData(), 'hello');

  // Frames of two threads don't mix.
  const large = new BinData();
  large.AppendBinary(Buffer.alloc(20e6, 7));
  const tasks = [finished(socket.SendFrameBdAsync(large, true)), finished(socket.SendFrameBdAsync(large, true))];
  for (let i = 0; i < 20; ++i) must(socket, 'SendPing', `${i}`);
  for (let i = 0; i < 2; ++i) {
    must(socket, 'ReadFrame');
    const back = new BinData();
    socket.GetFrameDataBd(back);
    assert.ok(back.ContentsEqual(large));
  }
  await Promise.all(tasks);

  const task = socket.ReadFrameAsync(), waiting = finished(task);
  await untilWaiting(task);
  const begin = Date.now();
  must(socket, 'CloseConnection');
  await waiting;
  assert.ok(Date.now() - begin < 2000);
  assert.deepStrictEqual([socket.ReadFrameFailReason, socket.IsConnected], [2, false]);
});

// --- A server that sends what it likes ---

// Answers the handshake. The URL can ask for a change in the answer.
const accept = async (peer) => {
  const [, url, key] = await peer.expect(/^GET \/(\S*)[^]*Sec-WebSocket-Key: (\S+)\r\n[^]*\r\n\r\n/);
  const hash = require('node:crypto').createHash('sha1').update(`${key}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`).digest('base64');
  const answer = `HTTP/1.1 101 X\r\nUpgrade: WebSocket\r\nConnection: keep-alive\r\nConnection: upgrade\r\nContent-Length: 0\r\nSec-WebSocket-Accept: ${hash}\r\n\r\n`;
  peer.send(answer.replace(...(url ? JSON.parse(decodeURIComponent(url)) : ['', ''])));
};
const frame = (...bytes) => Buffer.concat(bytes.map((part) => Buffer.from(typeof part === 'number' ? [part] : part)));

test('frames that break the rules end the connection', async (t) => {
  const cases = {
    'reserved bit': frame(0xC1, 0),
    'opcode 3': frame(0x83, 0),
    'opcode 11': frame(0x8B, 1, 'x'),
    '4 GB': frame(0x82, 127, 0, 0, 0, 1, 0, 0, 0, 0),
    'negative length': frame(0x82, 127, 255, 255, 255, 255, 255, 255, 255, 255),
  };
  for (const [name, bytes] of Object.entries(cases)) {
    const peer = await playServer(t, [accept, bytes, Infinity]);
    const socket = handshake(peer.port);
    must(socket, 'ValidateServerHandshake');
    assert.strictEqual(socket.ReadFrame(), false, name);
    assert.strictEqual(socket.ReadFrameFailReason, 4, name);
    assert.strictEqual(socket.SendFrame('x', true), false, name);
    assert.match(socket.LastErrorText, /No connection exists/, name);
  }
});

test('a time-out in the middle of a frame loses nothing', async (t) => {
  const masked = frame(0x81, 0x85, 0x37, 0xfa, 0x21, 0x3d, 0x7f, 0x9f, 0x4d, 0x51, 0x58); // "Hello"
  const ping = /\x89\x80/;
  const peer = await playServer(t, [accept, frame(1, 3, 'abc', 0x80), ping, frame(126, 1), ping, frame(0, 'x'.repeat(200)), ping,
    frame('y'.repeat(56), masked), Infinity]);
  const socket = handshake(peer.port);
  must(socket, 'ValidateServerHandshake');
  must(socket, 'ReadFrame');
  for (let i = 0; i < 3; ++i) {
    socket.IdleTimeoutMs = 100;
    assert.strictEqual(socket.ReadFrame(), false);
    assert.deepStrictEqual([socket.ReadFrameFailReason, socket.FrameDataLen, socket.FinalFrame], [1, 3, false]);
    must(socket, 'SendPing', '');
  }
  socket.IdleTimeoutMs = 5000;
  must(socket, 'ReadFrame');
  assert.strictEqual(socket.GetFrameData(), `abc${'x'.repeat(200)}${'y'.repeat(56)}`);
  must(socket, 'ReadFrame');
  assert.strictEqual(socket.GetFrameData(), 'Hello');
});

test('after a refused handshake the next request is an ordinary one', async (t) => {
  const peer = await playServer(t, [/Upgrade: websocket\r\n[^]*\r\n\r\n/, 'HTTP/1.1 401 No\r\nContent-Length: 0\r\n\r\n', /\r\n\r\n/, 'HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok']);
  const rest = new Rest(), socket = new WebSocket();
  must(rest, 'Connect', '127.0.0.1', peer.port, false, false);
  must(socket, 'UseConnection', rest);
  must(socket, 'AddClientHeaders');
  must(rest, 'FullRequestNoBody', 'GET', '/');
  assert.strictEqual(socket.ValidateServerHandshake(), false);
  assert.strictEqual(must(rest, 'FullRequestNoBody', 'GET', '/token'), 'ok');
  assert.doesNotMatch((await peer.heard()).split('/token')[1], /websocket|upgrade/i);
});

test('a handshake is checked', async (t) => {
  const cases = [
    ['101 X', '200 OK', /code equal to 101/],
    ['Sec-WebSocket-Accept', 'X-Accept', /No Sec-WebSocket-Accept/],
    ['Accept: ', 'Accept: x', /did not contain the expected/],
    ['Upgrade: WebSocket', 'Upgrade: h2c', /no header field "Upgrade/],
    ['Connection: upgrade', 'Connection: close', /no header field "Connection/],
  ];
  for (const [from, to, complaint] of cases) {
    const peer = await playServer(t, [accept, Infinity]);
    const socket = handshake(peer.port, `/${encodeURIComponent(JSON.stringify([from, to]))}`);
    assert.strictEqual(socket.ValidateServerHandshake(), false);
    assert.match(socket.LastErrorText, complaint);
  }
  const socket = new WebSocket();
  assert.strictEqual(socket.AddClientHeaders(), false);
  assert.match(socket.LastErrorText, /No REST object has yet been provided/);
});
