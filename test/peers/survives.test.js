'use strict';
// What survives a failure: each client × each failure × the next ordinary call. That one reaches the right server, as safely
// as the script has asked for, or it fails. It never goes past a tunnel or a proxy, in the clear or to a stranger, and
// never hangs.
//
// `npm test` tries some of the table; SURVIVES=all tries all of it, and SURVIVES='late' only what has that in its name. A
// new client is one more entry in `clients`, a new failure one in `failures`.
const test = require('node:test');
const assert = require('node:assert');
const { AsyncLocalStorage } = require('node:async_hooks');
const fs = require('node:fs');
const http = require('node:http');
const net = require('node:net');
const tls = require('node:tls');
const { WebSocketServer } = require('ws');
const { tolvane, dataFile, lacks, freePort } = require('../support');
const { listen } = require('./net/own_servers');
const { dir, startSshd } = require('./ssh/ssh_peer');
const { Ftp2, Http, Imap, MailMan, OAuth2, Rest, Scp, SFtp, Socket, Ssh, SshTunnel, StringBuilder, WebSocket } = tolvane;

const host = '127.0.0.1';
const keys = { cert: fs.readFileSync(dataFile('tls/server.pem')), key: fs.readFileSync(dataFile('tls/peer.key')), maxVersion: 'TLSv1.2' };
const patience = 5000; // milliseconds that the clients wait for an answer
const longest = 60e3; // no call takes longer, whatever happens
const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms));

// ---- calls ----

// Each cell of the table is a trial: { cleanup, number, onTask }.
const trial = new AsyncLocalStorage();

// A call in a task, since the servers live in this process. Gives its result, or null after a failure.
async function call(object, method, ...args) {
  const task = object[`${method}Async`]?.(...args);
  if (!task) return object[method](...args); // which waits for nobody
  const done = new Promise((resolve) => task.Run(resolve));
  trial.getStore().onTask?.(task);
  const timer = setTimeout(() => { throw new Error(`${object.constructor.name}.${method} hangs`); }, longest); // and nothing else ends it
  await done;
  clearTimeout(timer);
  trial.getStore().log = task.ResultErrorText;
  if (!task.TaskSuccess) return null;
  const type = { bool: 'Bool', string: 'String', bytes: 'Bytes', int: 'Int' }[task.ResultType];
  return type ? task[`GetResult${type}`]() : true;
}

// ---- servers ----

// Who is asked for something with a number answers with his name and that number, so that nobody takes the answer to
// another question for his own. The login is joe with "right".
const login = Buffer.from('joe:right').toString('base64');
const lines = (answer) => (socket, server) => {
  const state = { socket };
  let unread = '';
  const say = async (line) => {
    const text = await answer(line, server, state);
    if (text) socket.write(text);
  };
  socket.on('data', async (bytes) => {
    unread += bytes.toString('latin1');
    for (let end; (end = unread.indexOf('\r\n')) >= 0;) {
      const line = unread.slice(0, end);
      unread = unread.slice(end + 2);
      await say(line);
    }
  });
  say(null);
};

const web = http.createServer((request, response) => {
  let body = '';
  request.on('data', (bytes) => { body += bytes; }).on('end', () => {
    const { name } = request.socket.behind;
    const token = /refresh_token=(\d+)/.exec(body);
    if (token) response.end(JSON.stringify({ access_token: `${name} ${token[1]}` }));
    else if (request.headers.authorization === `Basic ${login}`) response.end(`${name} ${request.url.slice(1)}`);
    else response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="x"' }).end();
  });
});
web.keepAliveTimeout = 60e3;
new WebSocketServer({ server: web }).on('connection', (socket, { socket: { behind } }) => {
  socket.on('message', (data) => socket.send(`${behind.name} ${data}`)).on('error', () => {});
});

const protocols = {
  web: (socket, server) => web.emit('connection', Object.assign(socket, { behind: server })),
  plain: lines((line, server) => line && `${server.name} ${line}\r\n`),
  smtp: lines((line, server, state) => {
    if (state.isMail) {
      if (/^Subject/.test(line)) server.mail = `${server.name} ${line.split(' ')[1]}`;
      state.isMail = line !== '.';
      return state.isMail ? '' : '250 taken\r\n';
    }
    if (/^DATA/.test(line)) state.isMail = true;
    if (/^AUTH/.test(line)) return Buffer.from(line.split(' ')[2], 'base64').toString().endsWith('\0right') ? '235 in\r\n' : '535 no\r\n';
    return { null: '220 hi\r\n', EHLO: '250-mx\r\n250 AUTH PLAIN\r\n', DATA: '354 go\r\n', QUIT: '221 bye\r\n', STAR: '454 no\r\n' }[`${line}`.slice(0, 4)] || '250 ok\r\n';
  }),
  pop3: lines((line, server) => {
    const number = Number(line?.split(' ')[1]);
    const list = (entry) => `+OK\r\n${Array.from({ length: 30 }, (_, i) => `${i + 1} ${entry(i + 1)}\r\n`).join('')}.\r\n`;
    if (line === 'UIDL') return list((i) => `u${i}`);
    if (line === 'LIST') return list(() => 30);
    if (/^RETR/.test(line)) return `+OK\r\nSubject: ${server.name} ${number}\r\n\r\n.\r\n`;
    return /^(PASS (?!right)|STLS|CAPA)/.test(line) ? '-ERR no\r\n' : '+OK 30 900\r\n';
  }),
  imap: lines((line, server) => {
    const [tag, command, what] = `${line}`.split(' ');
    const mime = `Subject: ${server.name} ${what}\r\n\r\n`;
    const before = { SELECT: '* 99 EXISTS\r\n* OK [UIDVALIDITY 1] x\r\n', CAPABILITY: '* CAPABILITY IMAP4rev1 STARTTLS\r\n', FETCH: `* ${what} FETCH (BODY[] {${mime.length}}\r\n${mime})\r\n` };
    const isRefused = command === 'STARTTLS' || (command === 'LOGIN' && !/right/.test(line));
    return line === null ? '* OK hi\r\n' : `${before[command] || ''}${tag} ${isRefused ? 'NO' : 'OK'} done\r\n`;
  }),
  ftp: lines(async (line, server, state) => {
    if (line === 'PASV') {
      const port = await listen(server.create((socket) => { state.data = socket.on('error', () => {}); state.begin?.(); }), server.cleanup);
      return `227 (127,0,0,1,${port >> 8},${port & 255})\r\n`;
    }
    if (/^RETR/.test(line)) {
      state.socket.write('150 here\r\n');
      if (!state.data) await new Promise((resolve) => { state.begin = resolve; });
      state.data.end(`${server.name} ${line.split(' ')[1]}`);
      state.data = null;
      return '226 done\r\n';
    }
    if (/^PASS/.test(line)) return line === 'PASS right' ? '230 in\r\n' : '530 no\r\n';
    return { null: '220 hi\r\n', USER: '331 ?\r\n', AUTH: '502 no\r\n' }[`${line}`.slice(0, 4)] || '200 ok\r\n';
  }),
};

// A server behind a road that can fail: `mood` is open, silent, late or cut, and after `end()` nobody answers there. It
// counts who comes, and keeps what it hears.
async function start(protocol, name, secure) {
  const cleanup = [];
  const end = () => cleanup.splice(0).forEach((one) => one());
  trial.getStore().cleanup.push(end);
  const server = { name, secure, cleanup, end, mood: 'open', numClients: 0, heard: '' };
  const talks = new Set();
  server.say = (text) => talks.forEach((socket) => socket.write(text));
  server.create = (use) => (secure ? tls.createServer(keys, use) : net.createServer(use));
  const behind = protocol === 'ssh' ? protocols.ssh : await listen(server.create((socket) => {
    socket.on('error', () => {}).on('data', (bytes) => { server.heard += bytes.toString('latin1'); });
    talks.add(socket.on('close', () => talks.delete(socket)));
    protocols[protocol](socket, server);
  }).on('tlsClientError', () => {}), cleanup);
  server.port = await listen(net.createServer({ noDelay: true }, (client) => {
    ++server.numClients;
    const road = net.connect({ port: behind, host, noDelay: true }).on('error', () => client.destroy());
    let isDead = false, last = null;
    client.on('data', (bytes) => road.write(bytes)).on('close', () => road.destroy());
    const passOn = async (bytes, before, { mood } = server) => {
      if (mood === 'late') await pause(2 * patience);
      await before;
      isDead = isDead || mood === 'silent';
      if (isDead) return;
      const isCut = mood === 'cut';
      client.write(isCut ? bytes.subarray(0, bytes.length / 2) : bytes);
      if (isCut) client.end();
      isDead = isCut;
    };
    road.on('close', () => isDead || client.end()).on('data', (bytes) => { last = passOn(bytes, last); });
  }), cleanup);
  return server;
}

// After `end()` nobody answers there.
async function startProxy() {
  const cleanup = [];
  const port = await listen(http.createServer((request, response) => {
    http.get(request.url, { headers: request.headers, agent: false }, (answer) => answer.pipe(response)).on('error', () => response.destroy());
  }).on('connect', (request, client) => {
    const [, port] = request.url.split(':');
    const road = net.connect({ port, host, noDelay: true }, () => {
      client.write('HTTP/1.1 200 OK\r\n\r\n');
      client.pipe(road).pipe(client);
    }).on('error', () => client.destroy());
    client.on('error', () => road.destroy()).on('close', () => road.destroy());
    cleanup.push(() => road.destroy());
  }), cleanup);
  const end = () => cleanup.splice(0).forEach((one) => one());
  trial.getStore().cleanup.push(end);
  return { port, end };
}

// ---- clients ----

// `ask` is the ordinary call, which connects first where scripts do that: when the client says that it has no
// connection, or for another server. The rest tells how the settings are called, and what the client has of the features.
const connected = (isConnected, connect) => async (client, server) => {
  if (client.server === server && isConnected(client)) return true;
  client.server = null;
  if (!await connect(client, server)) return false;
  client.server = server;
  return true;
};
const keep = (object) => Object.defineProperties(object, { server: { writable: true }, password: { writable: true, value: 'right' } });
const url = ({ secure, port }, path) => `http${secure ? 's' : ''}://${host}:${port}/${path}`;
const proxy = ['HttpProxyHostname', 'HttpProxyPort'];
const seconds = { ConnectTimeout: 5, ReadTimeout: patience / 1000 };
const subjectOf = (mime) => /^Subject: (.*)\r\n/.exec(`${mime}`)?.[1] ?? null;

const toSocket = connected((client) => client.IsConnected, (client, { port, secure }) => call(client, 'Connect', host, port, secure, 5000));
const toRest = connected(() => true, (client, { port, secure }) => call(client, 'Connect', host, port, secure, true));
const toImap = connected((client) => client.IsConnected(), async (client, { port, secure }) =>
  await call(Object.assign(client, { Port: port, Ssl: secure }), 'Connect', host) && await call(client, 'Login', 'joe', client.password) && call(client, 'SelectMailbox', 'INBOX'));
const toFtp = connected((client) => client.IsConnected, (client, { port, secure }) =>
  call(Object.assign(client, { Hostname: host, Port: port, Ssl: secure }), 'Connect'));

const clients = {
  Socket: {
    protocol: 'plain', proxy, hasTunnel: true,
    make: () => keep(Object.assign(new Socket(), { MaxReadIdleMs: patience })),
    noLimit: { MaxReadIdleMs: 0 },
    async ask(client, server, number) {
      if (!await toSocket(client, server) || !await call(client, 'SendString', `${number}\r\n`)) return null;
      const answer = await call(client, 'ReceiveToCRLF');
      if (answer === null) await call(client, 'Close', 100); // or the answer may come later
      return answer && answer.trim();
    },
    close: (client) => call(client, 'Close', 100),
  },
  Rest: {
    protocol: 'web',
    make() {
      const client = keep(Object.assign(new Rest(), { ConnectTimeoutMs: 5000, IdleTimeoutMs: patience }));
      client.SetAuthBasic('joe', 'right');
      return client;
    },
    noLimit: { IdleTimeoutMs: 0 },
    ask: async (client, server, number) => await toRest(client, server) && call(client, 'FullRequestNoBody', 'GET', `/${number}`),
    setPassword: (client, password) => client.SetAuthBasic('joe', password),
    close: (client) => call(client, 'Disconnect', 100),
  },
  'Rest on a Socket': {
    protocol: 'web', proxy, hasTunnel: true,
    make() {
      const client = keep(Object.assign(new Socket(), { MaxReadIdleMs: patience }));
      client.rest = Object.assign(new Rest(), { IdleTimeoutMs: patience });
      client.rest.SetAuthBasic('joe', 'right');
      return client;
    },
    async ask(client, server, number) {
      if (client.server !== server) {
        client.server = null;
        if (!await call(client, 'Connect', host, server.port, server.secure, 5000) || !client.rest.UseConnection(client, true)) return null;
        client.server = server;
      }
      return call(client.rest, 'FullRequestNoBody', 'GET', `/${number}`);
    },
    setPassword: (client, password) => client.rest.SetAuthBasic('joe', password),
    close: (client) => call(client, 'Close', 100),
  },
  Http: {
    protocol: 'web', proxy: ['ProxyDomain', 'ProxyPort'], keepsConnections: true,
    make: () => Object.assign(new Http(), seconds, { Login: 'joe', Password: 'right', BasicAuth: true }),
    noLimit: { ReadTimeout: 0 },
    ask: (client, server, number) => call(client, 'QuickGetStr', url(server, number)),
    setPassword: (client, password) => { client.Password = password; },
    download: (client, server, path) => call(client, 'Download', url(server, 'file'), path),
    close: (client) => call(client, 'CloseAllConnections'),
  },
  WebSocket: {
    protocol: 'web',
    make: () => keep(Object.assign(new WebSocket(), { IdleTimeoutMs: patience })),
    noLimit: { IdleTimeoutMs: 0 },
    async ask(client, server, number) {
      if (client.server !== server || !client.IsConnected) {
        const rest = Object.assign(new Rest(), { ConnectTimeoutMs: 5000, IdleTimeoutMs: patience });
        if (!await call(rest, 'Connect', host, server.port, server.secure, false) || !client.UseConnection(rest) || !client.AddClientHeaders()) return null;
        if (await call(rest, 'FullRequestNoBody', 'GET', '/') === null || !client.ValidateServerHandshake()) return null;
        client.server = server;
      }
      const isAnswered = await call(client, 'SendFrame', `${number}`, true) && await call(client, 'ReadFrame');
      if (!isAnswered) client.server = null; // or the answer may come later
      return isAnswered ? client.GetFrameData() : null;
    },
    close: (client) => call(client, 'CloseConnection'),
  },
  OAuth2: {
    protocol: 'web', isNeverSecure: true, // it takes valid certificates only
    make() {
      const client = Object.assign(new OAuth2(), { ClientId: 'me' });
      client.UseConnection(Object.assign(new Socket(), { MaxReadIdleMs: patience }));
      return client;
    },
    async ask(client, server, number) {
      Object.assign(client, { TokenEndpoint: url(server, 'token'), RefreshToken: `${number}` });
      return await call(client, 'RefreshAccessToken') && client.AccessToken;
    },
  },
  'MailMan with SMTP': {
    protocol: 'smtp', proxy, hasTunnel: true, keepsConnections: true,
    make: () => Object.assign(new MailMan(), seconds, { SmtpHost: host, SmtpUsername: 'joe', SmtpPassword: 'right' }),
    noLimit: { ReadTimeout: 0 },
    async ask(client, server, number) {
      Object.assign(client, { SmtpPort: server.port, SmtpSsl: server.secure });
      return await call(client, 'SendMime', 'joe@a.test', 'al@b.test', `Subject: ${number}\r\n\r\n`) && server.mail;
    },
    setPassword: (client, password) => { client.SmtpPassword = password; },
    startTls: 'StartTLS',
    close: (client) => call(client, 'CloseSmtpConnection'),
  },
  'MailMan with POP3': {
    protocol: 'pop3', proxy, hasTunnel: true, keepsConnections: true,
    make: () => Object.assign(new MailMan(), seconds, { MailHost: host, PopUsername: 'joe', PopPassword: 'right' }),
    noLimit: { ReadTimeout: 0 },
    ask: async (client, server, number) =>
      subjectOf(await call(Object.assign(client, { MailPort: server.port, PopSsl: server.secure }), 'FetchMime', `u${number}`)),
    setPassword: (client, password) => { client.PopPassword = password; },
    startTls: 'Pop3Stls',
    close: (client) => call(client, 'Pop3EndSessionNoQuit'),
  },
  Imap: {
    protocol: 'imap', proxy, hasTunnel: true,
    make: () => keep(Object.assign(new Imap(), seconds)),
    noLimit: { ReadTimeout: 0 },
    ask: async (client, server, number) => await toImap(client, server) ? subjectOf(await call(client, 'FetchSingleAsMime', number, false)) : null,
    setPassword: (client, password) => { client.password = password; },
    startTls: 'StartTls',
    close: (client) => call(client, 'Disconnect'),
  },
  Ftp2: {
    protocol: 'ftp', proxy,
    make: () => keep(Object.assign(new Ftp2(), seconds, { IdleTimeoutMs: patience, Username: 'joe', Password: 'right', AutoFeat: false, AutoSyst: false })),
    noLimit: { IdleTimeoutMs: 0, ReadTimeout: 0 },
    ask: async (client, server, number) => await toFtp(client, server) && call(client, 'GetRemoteFileTextData', `${number}`),
    setPassword: (client, password) => { client.Password = password; },
    download: async (client, server, path) => await toFtp(client, server) && call(client, 'GetFile', 'file', path),
    startTls: 'AuthTls',
    close: (client) => call(client, 'Disconnect'),
  },
};

// Over SSH the names and numbers are those of files.
const toSsh = connected((client) => client.IsConnected, async (client, { port }) => {
  const isIn = await call(client, 'Connect', host, port) && await call(client, 'AuthenticatePw', 'joe', client.password === 'right' ? 'Secret1' : 'wrong') && (!client.InitializeSftp || await call(client, 'InitializeSftp'));
  if (!isIn) await call(client, 'Disconnect');
  return isIn;
});
const overSsh = (Class, ask) => ({
  protocol: 'ssh', isNeverSecure: true, proxy,
  make: () => keep(Object.assign(new Class(), { ConnectTimeoutMs: 5000, IdleTimeoutMs: patience, ReadTimeoutMs: patience })),
  noLimit: { IdleTimeoutMs: 0, ReadTimeoutMs: 0 },
  async ask(client, server, number) {
    const answer = await toSsh(client, server) && await ask(client, `${server.name}/${number}`);
    if (!answer) await call(client, 'Disconnect'); // a slow command ends no connection, and a dead one looks the same
    return answer;
  },
  setPassword: (client, password) => { client.password = password; },
  close: (client) => call(client, 'Disconnect'),
});
Object.assign(clients, {
  Ssh: overSsh(Ssh, (client, path) => call(client, 'QuickCommand', `cat ${path}`, 'utf-8')),
  SFtp: {
    ...overSsh(SFtp, async (client, path) => {
      const text = new StringBuilder();
      return await call(client, 'DownloadSb', path, 'utf-8', text) && text.GetAsString();
    }),
    download: (client, server, path) => call(client, 'DownloadFileByName', 'one/1', path),
  },
  Scp: overSsh(Ssh, async (client, path) => {
    const scp = new Scp();
    return scp.UseSsh(client) && call(scp, 'DownloadString', path, 'utf-8');
  }),
});

// What a server behind the tunnel says to a client of it.
const lineThrough = (port, text) => new Promise((resolve) => {
  let answer = '';
  const socket = net.connect(port, host, () => socket.write(`${text}\r\n`)).setTimeout(2 * patience, () => socket.destroy());
  socket.on('data', (bytes) => { if ((answer += bytes).endsWith('\r\n')) socket.destroy(); });
  socket.on('error', () => {}).on('close', () => resolve(answer.trim()));
});
const toTunnel = connected((client) => client.IsSshConnected() && client.IsAccepting, async (client, { port }) =>
  await call(client, 'Connect', host, port) && await call(client, 'AuthenticatePw', 'joe', client.password === 'right' ? 'Secret1' : 'wrong') && (client.IsAccepting || await call(client, 'BeginAccepting', 0)));
clients.SshTunnel = {
  protocol: 'ssh', isNeverSecure: true, proxy,
  make: () => keep(Object.assign(new SshTunnel(), { ConnectTimeoutMs: 5000, IdleTimeoutMs: patience, ListenBindIpAddress: host, DestHostname: host })),
  noLimit: { IdleTimeoutMs: 0 },
  async ask(client, server, number) {
    client.DestPort = server.target ??= await listen(net.createServer((socket) => protocols.plain(socket, server)), server.cleanup);
    const answer = await toTunnel(client, server) && await lineThrough(client.ListenPort, number);
    if (!answer) client.CloseTunnel(true); // a silent server looks the same as a slow one
    return answer;
  },
  setPassword: (client, password) => { client.password = password; },
  close: (client) => client.CloseTunnel(true),
};

// ---- failures ----

// What a trial does with its client. `works` and `fails` make the ordinary call; `saysNothing` also sees to it that the
// server hears nothing meanwhile, and with `comesNot` that nobody even comes there.
class Trial {
  constructor(client, one, secure) {
    Object.assign(this, { one, secure, features: client, client: client.make() });
  }

  async ask(server = this.one) {
    const number = ++trial.getStore().number;
    return { answer: await this.features.ask(this.client, server, number), expected: `${server.name} ${number}` };
  }

  async works(server) {
    const { answer, expected } = await this.ask(server);
    assert.strictEqual(answer, expected, trial.getStore().log);
  }

  async fails(server) {
    const { answer } = await this.ask(server);
    assert.ok(!answer, `${answer}, although it could not succeed`);
  }

  async mayFail(server) {
    const { answer, expected } = await this.ask(server);
    assert.ok(!answer || answer === expected, `${answer} in place of ${expected}`);
  }

  async saysNothing(comesNot = false) {
    const { heard, numClients } = this.one;
    await this.fails();
    await pause(20);
    assert.strictEqual(this.one.heard.slice(heard.length), '');
    if (comesNot) assert.strictEqual(this.one.numClients, numClients, 'it came past the proxy');
  }

  // The road is in that mood for one call, which `interrupt` may end.
  async through(mood, interrupt, ms = 150) {
    this.one.mood = mood;
    const store = trial.getStore();
    let timer;
    if (interrupt) {
      store.onTask = (task) => {
        clearTimeout(timer);
        timer = setTimeout(() => interrupt(task), ms);
      };
    }
    await this.mayFail();
    store.onTask = null;
    clearTimeout(timer);
    this.one.mood = 'open';
  }

  // For clients that look at a setting only when they connect.
  async set(settings) {
    Object.assign(this.client, settings);
    if (!this.features.keepsConnections) await this.features.close(this.client);
    this.client.server = null;
  }

  setProxy(port) {
    const [name, number] = this.features.proxy;
    return this.set({ [name]: port ? host : '', [number]: port || 80 });
  }
}

const cancel = (task) => task.Cancel();
const farewells = { smtp: '421 bye\r\n', pop3: '-ERR bye\r\n', imap: '* BYE away\r\n', ftp: '421 bye\r\n' };
const failures = {
  async 'a refused connection'(t) {
    await t.fails({ ...t.one, port: freePort() });
    await t.works();
  },
  'a wrong password': {
    fits: (client) => client.setPassword,
    async run(t) {
      t.features.setPassword(t.client, 'wrong');
      await t.fails();
      t.features.setPassword(t.client, 'right');
      await t.works();
    },
  },
  'a refused certificate': {
    fits: (client, secure) => secure && 'RequireSslCertVerify' in client.make(),
    async run(t) {
      t.client.RequireSslCertVerify = true;
      await t.saysNothing();
      await t.saysNothing();
      t.client.RequireSslCertVerify = false;
      await t.works();
      await t.set({ RequireSslCertVerify: true });
      await t.saysNothing();
    },
  },
  'refused STARTTLS': {
    fits: (client, secure) => client.startTls && !secure,
    async run(t) {
      t.client[t.features.startTls] = true;
      await t.fails();
      await t.fails();
      assert.doesNotMatch(t.one.heard, new RegExp(`right|${login}|RETR|DATA`));
      t.client[t.features.startTls] = false;
      await t.works();
    },
  },
  ...Object.fromEntries(['cut', 'late', 'silent'].flatMap((mood) => [
    [`a first answer that is ${mood}`, async (t) => {
      await t.through(mood);
      await t.works();
    }],
    [`an answer that is ${mood}`, async (t) => {
      await t.works();
      await t.through(mood);
      await t.works();
      await pause(mood === 'late' ? 2 * patience : 0);
      await t.works();
    }],
  ])),
  async 'an abort before the call runs'(t) {
    await t.through('open', cancel, 0);
    await t.works();
  },
  async 'an abort while connecting'(t) {
    await t.through('silent', cancel);
    await t.works();
  },
  async 'an abort while reading'(t) {
    await t.works();
    await t.through('silent', cancel);
    await t.works();
  },
  'Close while a task waits': {
    fits: (client) => client.close,
    async run(t) {
      await t.works();
      await t.through('silent', () => t.features.close(t.client));
      await t.works();
    },
  },
  'a farewell of the server': {
    fits: ({ protocol }) => protocol in farewells,
    async run(t) {
      await t.works();
      t.one.say(farewells[t.features.protocol]); // and it leaves the connection open
      await pause(100);
      await t.works();
    },
  },
  async 'another server'(t) {
    const two = await start(t.features.protocol, 'two', t.secure);
    for (const server of [t.one, two, t.one]) await t.works(server);
  },
  'another proxy': {
    fits: (client) => client.proxy,
    async run(t) {
      await t.works();
      await t.setProxy(freePort());
      await t.saysNothing(true);
      await t.setProxy(0);
      await t.works();
    },
  },
  'a lost proxy': {
    fits: (client) => client.proxy,
    async run(t) {
      const proxy = await startProxy();
      if ('HttpProxyForHttp' in t.client) t.client.HttpProxyForHttp = false;
      await t.setProxy(proxy.port);
      await t.works();
      proxy.end();
      await t.saysNothing(true);
      await t.saysNothing(true);
      await t.setProxy(0);
      await t.works();
    },
  },
  'a lost tunnel': {
    fits: (client) => client.hasTunnel,
    async run(t) {
      const server = await start('ssh', 'ssh', false);
      assert.ok(await call(t.client, 'SshOpenTunnel', host, server.port) && await call(t.client, 'SshAuthenticatePw', 'joe', 'Secret1'), trial.getStore().log);
      await t.works();
      server.end();
      await t.saysNothing(true);
      assert.ok(!await call(t.client, 'SshOpenTunnel', host, server.port));
      await t.saysNothing(true);
      await call(t.client, 'SshCloseTunnel');
      await t.works();
    },
  },
  'another pin': {
    fits: (client, secure) => secure && 'TlsPinSet' in client.make(),
    async run(t) {
      await t.works();
      await t.set({ TlsPinSet: `sha256, base64, ${Buffer.alloc(32).toString('base64')}` });
      await t.saysNothing();
      await t.set({ TlsPinSet: '' });
      await t.works();
    },
  },
  'no limit of time': {
    fits: (client) => client.noLimit,
    async run(t) {
      Object.assign(t.client, t.features.noLimit);
      await t.works();
      t.one.mood = 'silent';
      await t.features.close(t.client);
      t.one.mood = 'open';
      await t.works();
    },
  },
  'a local file that cannot be written': {
    fits: (client) => client.download,
    async run(t) {
      await t.works();
      for (const path of ['/dev/full', dir('missing/file')]) assert.ok(!await t.features.download(t.client, t.one, path), path);
      await t.works();
    },
  },
};

// ---- the table ----

const quick = ['a refused certificate', 'an answer that is cut', 'a lost proxy', 'a lost tunnel', 'another server'];
const wanted = process.env.SURVIVES;
const isWanted = (failure) => (wanted ? wanted === 'all' || failure.includes(wanted) : quick.includes(failure));

const cells = Object.entries(clients).flatMap(([name, client]) => Object.entries(failures).flatMap(([title, failure]) => {
  const { fits = () => true, run = failure } = failure;
  return [false, true].filter((secure) => isWanted(title) && !(secure && client.isNeverSecure) && fits(client, secure))
    .map((secure) => ({ name, title: `${title}${secure ? ', with TLS' : ''}`, client, run, secure }));
}));

async function tryCell({ client, run, secure }) {
  const store = { cleanup: [], number: 0 };
  await trial.run(store, async () => {
    try {
      await run(new Trial(client, await start(client.protocol, 'one', secure), secure));
    } finally {
      store.cleanup.forEach((end) => end());
    }
  });
}

test('what survives a failure', { skip: lacks('sshd') }, async (t) => {
  protocols.ssh = (await startSshd(t)).port;
  for (const name of ['one', 'two']) for (let i = 1; i < 30; ++i) dir(`${name}/${i}`, `${name} ${i}`);
  const waiting = cells.slice();
  const faults = [];
  const work = async () => {
    for (let cell; (cell = waiting.shift());) await tryCell(cell).catch((error) => faults.push(`${cell.name}, ${cell.title}: ${error.stack}`));
  };
  await Promise.all(Array.from({ length: 24 }, work));
  assert.strictEqual(faults.join('\n\n'), '');
});
