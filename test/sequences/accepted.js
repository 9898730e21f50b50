'use strict';
// A client that our server has accepted. It says what the server tells it to, in the clear and, from some line on, under
// TLS, whose first message may come right behind that line. Whatever the server does in between, each line must come.
const fs = require('node:fs');
const path = require('node:path');
const tolvane = require('../..');
const { literal } = require('./machine');
const record = require('./recorder');

const data = (name) => fs.readFileSync(path.join(__dirname, '../data/pki/signers', name), 'latin1');

// As soon as one client has gone, the next one comes.
async function clients(hear, port) {
  const net = require('node:net');
  const tls = require('node:tls');
  const talk = (socket) => {
    let rest = '';
    const answer = (bytes) => {
      const lines = (rest + bytes).split('\n');
      rest = lines.pop();
      for (const line of lines) {
        socket.write(`${line}\n`);
        if (line !== 'TLS') continue;
        socket.off('data', answer);
        talk(tls.connect({ socket, rejectUnauthorized: false }));
      }
    };
    socket.on('error', () => {}).on('data', answer);
  };
  const come = () => talk(net.connect(port, '127.0.0.1').on('close', come));
  come();
}

const quiet = { when: (view) => !view.due.length };
const look = (text) => ({ make: () => ({ text }) });

module.exports = {
  async open() {
    const cert = new tolvane.Cert();
    cert.LoadPem(data('rsa.pem'));
    cert.SetPrivateKeyPem(data('rsa.key'));
    const server = new tolvane.Socket();
    server.BindAndListen(0, 5);
    const { close } = await record(clients, server.ListenPort);
    return { server, cert, close };
  },
  steps: {
    'ask for lines': {
      weight: 3,
      make: (random) => {
        const lines = Array.from({ length: 1 + random.below(3) }, () => random.pick(['a', 'größe', 'x'.repeat(5000)]));
        return { text: `a.SendString(${literal(`${lines.join('\n')}\n`)})`, then: (view) => view.due.push(...lines) };
      },
    },
    'read a line': {
      weight: 4, when: (view) => view.due.length,
      make: () => ({ text: 'a.ReceiveStringUntilByte(10)', then: (view, line) => { view.isWrong ||= line !== view.due.shift(); } }),
    },
    'TLS begins': {
      weight: 2, when: (view) => !view.due.length && !view.isSecure,
      make: (random) => {
        const before = random.pick(['', 'wait()', 'a.IsConnected', 'a.SelectForReading(1)', 'a.CheckWriteable(1)', 'tooShort()']);
        return { text: `beginTls(() => ${before || 'null'})`, then: (view, ok) => { view.isSecure = true; view.isWrong ||= ok !== true; } };
      },
    },
    'new keys': { when: (view) => view.isSecure, make: () => ({ text: 'a.TlsRenegotiate()', then: (view, ok) => { view.isWrong ||= !ok; } }) },
    'wait for something': { when: (view) => view.due.length, ...look('wait()') },
    'a look at the connection': look('a.IsConnected'),
    'a look at a set that is none': look('a.SelectForReading(1)'),
    'TLS once more': { when: (view) => view.isSecure, ...look('a.ConvertToSsl()') },
    'a wait that is too short': { ...quiet, ...look('tooShort()') },
  },
  async begin({ server, cert }) {
    const a = Object.assign(server.AcceptNextConnection(3000), { MaxReadIdleMs: 3000, MaxSendIdleMs: 3000, StringCharset: 'utf-8' });
    const wait = () => { while (!a.PollDataAvailable()) a.SleepMs(1); };
    const tooShort = () => {
      a.MaxReadIdleMs = 5;
      a.ReceiveUntilMatch('what never comes');
      a.MaxReadIdleMs = 3000;
    };
    const beginTls = (lookBefore) => {
      a.SendString('TLS\n');
      if (a.ReceiveStringUntilByte(10) !== 'TLS') return false;
      lookBefore();
      return a.InitSslServer(cert) && a.ConvertToSsl();
    };
    return { names: { a, wait, tooShort, beginTls }, view: { due: [], isSecure: false }, end: () => a.Close(0) };
  },
  judge({ names: { a }, view }) {
    return view.isWrong || view.due.some((line) => a.ReceiveStringUntilByte(10) !== line) ? ['lines'] : [];
  },
};
