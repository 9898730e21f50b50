'use strict';
// One WebSocket and its Rest object: messages, closes, lost connections and interrupted waits, and the next connection. The
// server sends back what it gets, in order, and what is due is what must come.
const tolvane = require('../..');
const { literal } = require('./machine');
const { cancelled } = require('./web_servers');
const record = require('./recorder');

async function echoServer() {
  const crypto = require('node:crypto');
  const http = require('node:http');
  const frame = (opcode, data) => Buffer.concat([Buffer.from(data.length < 126 ? [0x80 | opcode, data.length] : [0x80 | opcode, 126, data.length >> 8, data.length & 255]), data]);
  const server = http.createServer((request, response) => response.end(`page for ${Object.keys(request.headers).sort()}`));
  server.on('upgrade', (request, socket) => {
    const accept = crypto.createHash('sha1').update(`${request.headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`).digest('base64');
    if (request.url === '/refused') return socket.end('HTTP/1.1 403 Forbidden\r\nContent-Length: 2\r\n\r\nno');
    socket.write(`HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accept}\r\n\r\n`);
    let waiting = Buffer.alloc(0);
    let last = Promise.resolve();
    const send = (data, ms = 0) => (last = last.then(() => ms && new Promise((resolve) => setTimeout(resolve, ms))).then(() => socket.write(data)));
    socket.on('error', () => {}).on('end', () => socket.end()).on('data', (data) => {
      waiting = Buffer.concat([waiting, data]);
      for (;;) {
        const isLong = (waiting[1] & 127) === 126;
        const begin = isLong ? 8 : 6;
        if (waiting.length < begin) return;
        const size = isLong ? waiting.readUInt16BE(2) : waiting[1] & 127;
        if (waiting.length < begin + size) return;
        const opcode = waiting[0] & 15;
        const body = Buffer.from(waiting.subarray(begin, begin + size).map((byte, i) => byte ^ waiting[begin - 4 + i % 4]));
        waiting = waiting.subarray(begin + size);
        if (opcode === 8) return socket.end(frame(8, body));
        if (opcode === 9) send(frame(10, body));
        else if (`${body}` === 'close') socket.end(frame(8, Buffer.from([3, 0xE8])));
        else if (`${body}` === 'cut') socket.destroy();
        else if (`${body}` === 'half') {
          const whole = frame(1, Buffer.from('both halves'));
          send(whole.subarray(0, 5));
          send(whole.subarray(5), 20);
        }
        else if (opcode !== 10) send(frame(opcode, body));
      }
    });
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  return server.address().port;
}

const texts = ['a', '', 'größe', 'x'.repeat(3000)];
const open = { when: (view) => view.isOpen };
const closed = { when: (view) => !view.isOpen };
const ends = (view) => { view.isOpen = false; view.due = []; };

const steps = {
  connect: {
    weight: 4, ...closed,
    make: (random) => ({ text: `connect(${random.chance(0.5)})`, then: (view) => { view.isOpen = true; } }),
  },
  'connect anew': { make: (random) => ({ text: `connect(${random.chance(0.5)})`, then: (view) => { ends(view); view.isOpen = true; } }) },
  'a refused handshake': { ...closed, make: () => ({ text: "connect(true, '/refused')" }) },
  'an ordinary request': { ...closed, make: () => ({ text: "(r.Connect('127.0.0.1', port, false, true), r.FullRequestNoBody('GET', '/'))" }) },
  'a text': {
    weight: 4, ...open,
    make: (random) => {
      const text = random.pick(texts);
      return { text: `w.SendFrame(${literal(text)}, true)`, then: (view) => view.due.push(text) };
    },
  },
  'a text in two parts': { ...open, make: () => ({ text: "(w.SendFrame('a', false), w.SendFrame('b', true))", then: (view) => view.due.push('a', 'b') }) },
  'a frame that comes in halves': { ...open, make: () => ({ text: "w.SendFrame('half', true)", then: (view) => view.due.push('both halves') }) },
  'a ping': { ...open, make: () => ({ text: "w.SendPing('p')" }) },
  read: { weight: 3, when: (view) => view.isOpen && view.due.length, make: () => ({ text: 'read()', then: (view) => view.due.shift() }) },
  'a wait that is too short': { when: (view) => view.isOpen && !view.due.length, make: () => ({ text: '(w.IdleTimeoutMs = 30, w.ReadFrame(), w.IdleTimeoutMs = 3000)' }) },
  'a wait that is interrupted': { when: (view) => view.isOpen && !view.due.length, make: () => ({ text: 'cancelled(w.ReadFrameAsync())' }) },
  'the server closes': { ...open, make: () => ({ text: "(w.SendFrame('close', true), readToEnd())", then: ends }) },
  'the connection is lost': { ...open, make: () => ({ text: "(w.SendFrame('cut', true), readToEnd())", then: ends }) },
  close: { ...open, make: () => ({ text: "(w.SendClose(true, 1000, 'bye'), readToEnd())", then: ends }) },
  hangUp: { ...open, make: () => ({ text: 'w.CloseConnection()', then: ends }) },
};

module.exports = {
  async open() {
    const server = await record(echoServer);
    return { port: server.place, close: server.close };
  },
  steps,
  async begin({ port }) {
    const names = { r: Object.assign(new tolvane.Rest(), { IdleTimeoutMs: 3000 }), w: Object.assign(new tolvane.WebSocket(), { IdleTimeoutMs: 3000 }), port, cancelled };
    const { r, w } = names;
    names.connect = (reconnects, path = '/') => [r.Connect('127.0.0.1', port, false, reconnects), w.UseConnection(r), w.AddClientHeaders(),
      r.FullRequestNoBody('GET', path), w.ValidateServerHandshake()];
    names.read = () => (w.ReadFrame() ? w.GetFrameData() : `nothing: ${w.ReadFrameFailReason}`);
    names.readToEnd = () => { while (w.ReadFrame() && !w.CloseReceived); };
    return { names, view: { isOpen: false, due: [] } };
  },
  // Whatever has happened, all that is due comes, and then an answer.
  async judge({ names, view }) {
    if (!view.isOpen) {
      const done = names.connect(true);
      if (done.at(-1) !== true) return ['a new connection'];
    }
    names.w.SendFrame('the last', true);
    const came = [...view.due, 'the last'].map(names.read);
    if (came.join('|') !== [...view.due, 'the last'].join('|')) return ['messages'];
    names.w.CloseConnection();
    names.r.Connect('127.0.0.1', names.port, false, true);
    const page = names.r.FullRequestNoBody('GET', '/');
    return page === 'page for host' ? [] : ['an ordinary request afterwards'];
  },
};
