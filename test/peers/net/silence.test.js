'use strict';
// Servers that fall silent, or break off, after any number of bytes: no client waits much longer than its time-out, and
// none takes a part for the whole.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const http = require('node:http');
const net = require('node:net');
const tls = require('node:tls');
const { WebSocketServer } = require('ws');
const { tolvane, dataFile, lacks } = require('../../support');
const { call, lines, listen } = require('./own_servers');
const { Ftp2, Http, Imap, MailMan, Rest, SFtp, Socket, Ssh, SshTunnel, WebSocket } = tolvane;

const positions = 20;
const longestMs = 15e3; // the time-outs are of a second; some calls try again, or say goodbye
const text = 'The quick brown fox jumps over the lazy dog.\r\n'.repeat(5);
const mime = `Subject: fox\r\n\r\n${text}`;
const keys = { cert: fs.readFileSync(dataFile('tls/server.pem')), key: fs.readFileSync(dataFile('tls/peer.key')) };

// Passes on what the server at `port` says, until the budget is spent.
function relay(port, budget, cleanup) {
  return listen(net.createServer({ noDelay: true }, (client) => {
    const server = net.connect({ port, host: '127.0.0.1', noDelay: true }).on('error', () => client.destroy());
    client.on('data', (bytes) => server.write(bytes)).on('close', () => server.destroy());
    server.on('data', (bytes) => {
      const part = bytes.subarray(0, budget.left);
      budget.left -= part.length;
      budget.passed += part.length;
      if (part.length) client.write(part);
      if (part.length < bytes.length && budget.cuts) client.end();
    }).on('end', () => budget.left > 0 && client.end());
  }), cleanup);
}

const smtp = (line, state) => {
  if (/^DATA/.test(line)) state.isMail = true;
  else if (line === '.') state.isMail = false;
  else if (state.isMail) return '';
  return { '': '220 hi\r\n', EHLO: '250-mx\r\n250 AUTH PLAIN\r\n', AUTH: '235 in\r\n', DATA: '354 go\r\n' }[line.slice(0, 4)] || '250 ok\r\n';
};
const pop3 = (line) => ({ UIDL: '+OK\r\n1 one\r\n.\r\n', LIST: `+OK 1 ${mime.length}\r\n`, RETR: `+OK\r\n${mime}.\r\n` }[line.slice(0, 4)] || '+OK\r\n');
const imap = (line) => {
  const [tag, command] = line.split(' ');
  const before = { SELECT: '* 1 EXISTS\r\n* OK [UIDVALIDITY 1] x\r\n', CAPABILITY: '* CAPABILITY IMAP4rev1\r\n', FETCH: `* 1 FETCH (BODY[] {${mime.length}}\r\n${mime})\r\n` };
  return line ? `${before[command] || ''}${tag} OK done\r\n` : '* OK hi\r\n';
};
const ftp = (budget, cleanup) => async (line) => {
  if (line === 'PASV') {
    const data = await listen(net.createServer((socket) => { budget.data = socket; }), cleanup);
    const port = await relay(data, budget, cleanup);
    return `227 (127,0,0,1,${port >> 8},${port & 255})\r\n`;
  }
  if (/^RETR/.test(line)) {
    while (!budget.data) await new Promise((resolve) => setTimeout(resolve, 5));
    budget.data.end(text);
    return '150 here\r\n226 done\r\n';
  }
  return { '': '220 hi\r\n', USER: '331 ?\r\n', PASS: '230 in\r\n' }[line.slice(0, 4)] || '200 ok\r\n';
};

const seconds = { ConnectTimeout: 1, ReadTimeout: 1 };
const host = '127.0.0.1';
// How to start each server, and a client with its result, which is the whole `expected` or nothing.
const cases = {
  HTTP: {
    serve: (budget, cleanup) => listen(http.createServer((request, response) => response.end(text)), cleanup),
    ask: (port) => call(Object.assign(new Http(), seconds), 'QuickGetStr', `http://${host}:${port}/`),
  },
  'HTTP in chunks': {
    serve: (budget, cleanup) => listen(http.createServer((request, response) => {
      response.write(text.slice(0, 100));
      response.end(text.slice(100));
    }), cleanup),
    ask: (port) => call(Object.assign(new Http(), seconds), 'QuickGetStr', `http://${host}:${port}/`),
  },
  TLS: {
    serve: (budget, cleanup) => listen(tls.createServer({ ...keys, maxVersion: 'TLSv1.2' }, (socket) => socket.on('error', () => {}).end(text)), cleanup),
    async ask(port) {
      const socket = Object.assign(new Socket(), { MaxReadIdleMs: 1000 });
      return await call(socket, 'Connect', host, port, true, 1000) && call(socket, 'ReceiveStringMaxN', text.length);
    },
    // What comes of a stream is all there is to it.
    isRight: (result) => text.startsWith(result),
  },
  SMTP: {
    serve: (budget, cleanup) => lines(smtp, cleanup), expected: true,
    ask: (port) => call(Object.assign(new MailMan(), seconds, { SmtpHost: host, SmtpPort: port, SmtpUsername: 'joe', SmtpPassword: 'x' }), 'SendMime', 'joe@a.test', 'al@b.test', mime),
  },
  POP3: {
    serve: (budget, cleanup) => lines(pop3, cleanup), expected: mime,
    ask: async (port) => {
      const bytes = await call(Object.assign(new MailMan(), seconds, { MailHost: host, MailPort: port, PopUsername: 'joe', PopPassword: 'x' }), 'FetchMime', 'one');
      return bytes?.length ? `${bytes}` : null;
    },
  },
  IMAP: {
    serve: (budget, cleanup) => lines(imap, cleanup), expected: mime,
    async ask(port) {
      const client = Object.assign(new Imap(), seconds, { Port: port });
      return await call(client, 'Connect', host) && await call(client, 'Login', 'joe', 'x') && await call(client, 'SelectMailbox', 'INBOX') &&
        call(client, 'FetchSingleAsMime', 1, false);
    },
  },
  FTP: {
    serve: (budget, cleanup) => lines(ftp(budget, cleanup), cleanup),
    async ask(port) {
      const client = Object.assign(new Ftp2(), seconds, { Hostname: host, Port: port, Username: 'joe', Password: 'x', IdleTimeoutMs: 1000, AutoFeat: false, AutoSyst: false });
      return await call(client, 'Connect') && call(client, 'GetRemoteFileTextData', 'a');
    },
  },
  WebSocket: {
    serve(budget, cleanup) {
      const server = http.createServer();
      new WebSocketServer({ server }).on('connection', (socket) => socket.on('error', () => {}).send(text));
      return listen(server, cleanup);
    },
    async ask(port) {
      const rest = Object.assign(new Rest(), { ConnectTimeoutMs: 1000, IdleTimeoutMs: 1000 });
      const socket = Object.assign(new WebSocket(), { IdleTimeoutMs: 1000 });
      if (!await call(rest, 'Connect', host, port, false, false) || !socket.UseConnection(rest) || !socket.AddClientHeaders()) return null;
      await call(rest, 'FullRequestNoBody', 'GET', '/');
      return socket.ValidateServerHandshake() && await call(socket, 'ReadFrame') && socket.FinalFrame ? socket.GetFrameData() : null;
    },
  },
};

// With `{ left, cuts }` the server is silent, or gone, after so many bytes.
async function attempt({ serve, ask }, budget) {
  const cleanup = [];
  try {
    const port = await relay(await serve(budget, cleanup), budget, cleanup);
    const start = Date.now();
    const result = await ask(port);
    return { result, ms: Date.now() - start };
  } finally {
    for (const end of cleanup) end();
  }
}

async function hold(t, name, one) {
  const whole = { left: Infinity, passed: 0 };
  const { expected = text, isRight = (result) => result === expected } = one;
  const { result } = await attempt(one, whole);
  assert.strictEqual(result, expected, `${name}\n${call.log}`);
  const tries = Array.from({ length: positions }, (_, i) => Math.floor(whole.passed * i / positions));
  await Promise.all([false, true].flatMap((cuts) => tries.map(async (left) => {
    const { result, ms } = await attempt(one, { left, passed: 0, cuts });
    const where = `${name}, ${cuts ? 'cut' : 'silent'} after ${left} of ${whole.passed} bytes: ${ms} ms, ${result}`;
    assert.ok(ms < longestMs, where);
    assert.ok(!result || isRight(result), where);
  })));
}

for (const [name, one] of Object.entries(cases)) test(name, (t) => hold(t, name, one));

test('SSH and SFTP', { skip: lacks('sshd') }, async (t) => {
  const { dir, startSshd } = require('../ssh/ssh_peer');
  dir('fox', 'fox');
  const { port: sshd } = await startSshd(t);
  const limits = { ConnectTimeoutMs: 1000, IdleTimeoutMs: 1000, ReadTimeoutMs: 1000 };
  const logIn = async (client, port) => await call(client, 'Connect', host, port) && call(client, 'AuthenticatePw', 'joe', 'Secret1');
  await hold(t, 'SSH', {
    serve: () => sshd, expected: 'fox\n',
    async ask(port) {
      const ssh = Object.assign(new Ssh(), limits);
      return await logIn(ssh, port) && call(ssh, 'QuickCommand', 'echo fox', 'utf-8');
    },
  });
  await hold(t, 'SSH tunnel', {
    serve: () => sshd, expected: true,
    ask: (port) => call(Object.assign(new SshTunnel(), { ConnectTimeoutMs: 1000 }), 'Connect', host, port),
  });
  await hold(t, 'SFTP', {
    serve: () => sshd, expected: 'fox',
    async ask(port) {
      const sftp = Object.assign(new SFtp(), limits);
      if (!await logIn(sftp, port) || !await call(sftp, 'InitializeSftp')) return null;
      const handle = await call(sftp, 'OpenFile', 'fox', 'readOnly', 'openExisting');
      return handle && call(sftp, 'ReadFileText', handle, 3, 'utf-8');
    },
  });
});
