'use strict';
// Two web servers that keep what they hear, for the sequences of clients. The second one speaks TLS, the first one is a
// proxy, too.
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { isDeepStrictEqual } = require('node:util');
const tolvane = require('../..');
const { evaluate } = require('./machine');
const record = require('./recorder');

async function twoServers(hear, tls) {
  const crypto = require('node:crypto');
  const http = require('node:http');
  const https = require('node:https');
  const net = require('node:net');
  const zlib = require('node:zlib');
  const hosts = ['http://localhost', 'https://127.0.0.1']; // cookies don't tell ports apart
  const ports = [];
  const file = Buffer.from(Array.from({ length: 2000 }, (_, i) => `line ${i}\n`).join(''));
  const md5 = (text) => crypto.createHash('md5').update(text).digest('hex');

  function isDigestRight({ method, headers }) {
    const get = (name) => headers.authorization.match(new RegExp(`[ ,]${name}="?([^",]*)`))?.[1];
    const secrets = { ann: 'secret@object', joe: 'secret@url' };
    return get('response') === md5([md5(`${get('username')}:x:${secrets[get('username')]}`), get('nonce'), get('nc'), get('cnonce'), 'auth',
      md5(`${method}:${get('uri')}`)].join(':'));
  }
  // What is another one each time says only whether it is right.
  function loginOf(request) {
    const value = request.headers.authorization ?? '';
    if (value.startsWith('Digest')) return `Digest ${isDigestRight(request)}`;
    return value.startsWith('OAuth') ? `OAuth ${value.match(/oauth_\w+/g)}` : value.replace(/Signature=.*/, '');
  }
  const withoutNumbers = (text) => text.replace(/(oauth_(nonce|timestamp|signature)=)[^&]*/g, '$1').replace(/-{12}\d{24}|-{27}[0-9A-F]{16}/g, "boundary");
  const redirect = (status, target) => (q, r, here, there) => r.writeHead(status, { Location: target(there) }).end('moved');

  const answers = {
    '/text': (q, r) => r.end(`text for ${q.method}`),
    '/empty': (q, r) => r.end(),
    '/latin': (q, r) => r.setHeader('Content-Type', 'text/plain; charset=iso-8859-1').end(Buffer.from('gr\xfc\xdfe', 'latin1')),
    '/gzip': (q, r) => r.setHeader('Content-Encoding', 'gzip').end(zlib.gzipSync('packed text')),
    '/stored.gz': (q, r) => r.setHeader('Content-Type', 'application/gzip').end(zlib.gzipSync('a stored file')),
    '/missing': (q, r) => r.writeHead(404).end('there is no such page'),
    '/busy': (q, r) => r.writeHead(503).end('busy'),
    '/none': (q, r) => r.writeHead(204).end(),
    '/cut': (q, r) => { r.writeHead(200, { 'Content-Length': 100 }).write('only the beg'); setTimeout(() => r.destroy(), 20); },
    '/close': (q, r) => r.setHeader('Connection', 'close').end('the last answer'),
    '/gone': (q, r) => r.end('nobody is there any more', () => q.socket.destroy()), // without a word
    '/tired': (q, r) => r.end('the first answer'),
    '/chunks': (q, r) => { r.write('one '); r.end('two'); },
    '/slow': (q, r) => { r.write('one '); setTimeout(() => r.end('two'), 100); },
    '/here': redirect(302, () => '/text'),
    '/there': redirect(302, (there) => `${there}/text`),
    '/there307': redirect(307, (there) => `${there}/text`),
    '/here301': redirect(301, () => '/echo'),
    '/here303': redirect(303, () => '/echo'),
    '/here308': redirect(308, () => '/echo'),
    '/toPrivate': redirect(302, () => '/private'),
    '/toDigest': redirect(307, () => '/digest'),
    '/thereCookie': redirect(302, (there) => `${there}/cookie`),
    '/echo': (q, r, here, there, body) => r.end(withoutNumbers(`${q.method} ${q.headers['content-type']} ${body}`)),
    '/cookie': (q, r, here) => r.setHeader('Set-Cookie', `sid=secret@${here}`).end('a cookie'),
    // For whom it is, and until when.
    '/yours': (q, r) => r.writeHead(200, { 'Cache-Control': 'max-age=100', 'Content-Type': 'text/plain', Vary: ['Accept-Encoding', 'X-A'] })
      .end(`for ${[loginOf(q), q.headers.cookie, q.headers['x-a'], q.socket.getPeerCertificate?.().subject?.CN]}`),
    '/old': (q, r) => (q.headers['if-none-match'] === '"1"' ? r.writeHead(304)
      : r.writeHead(200, { ETag: '"1"', Expires: 'Thu, 01 Jan 2015 00:00:00 GMT', 'Content-Type': 'text/html' })).end('old text'),
    '/file'(q, r) {
      const from = Number(q.headers.range?.match(/\d+/)[0] ?? 0);
      r.setHeader('ETag', '"1"');
      if (from < file.length && (q.headers['if-range'] ?? '"1"') === '"1"' && from)
        return r.writeHead(206, { 'Content-Range': `bytes ${from}-${file.length - 1}/${file.length}` }).end(file.subarray(from));
      if (from >= file.length) return r.writeHead(416, { 'Content-Range': `bytes */${file.length}` }).end();
      r.writeHead(200, { 'Content-Length': file.length });
      if (q.url.endsWith('whole')) return r.end(file);
      r.write(file.subarray(0, 10000));
      setTimeout(() => r.destroy(), 20);
    },
    '/token': (q, r, here) => r.setHeader('Content-Type', 'application/json').end(`{"access_token":"new${here}","token_type":"Bearer"}`),
    '/formToken': (q, r) => r.setHeader('Content-Type', 'application/x-www-form-urlencoded').end('access_token=a%26b&refresh_token=next'),
    '/refused': (q, r) => r.writeHead(400, { 'Content-Type': 'application/json' }).end('{"error":"invalid_grant"}'),
    '/private': (q, r) => (q.headers.authorization?.startsWith('Basic ')
      ? r.end(`hello ${Buffer.from(q.headers.authorization.slice(6), 'base64')}`)
      : r.writeHead(401, { 'WWW-Authenticate': 'Basic realm="x"' }).end('who are you?')),
    '/digest': (q, r) => (loginOf(q) === 'Digest true' ? r.end('hello')
      : r.writeHead(401, { 'WWW-Authenticate': 'Digest realm="x", nonce="1", qop="auth"' }).end('who are you?')),
  };
  const servers = [0, 1].map((number) => (number ? https : http).createServer(number ? { ...tls, requestCert: true, rejectUnauthorized: false } : {}, (request, response) => {
    const isKept = request.socket.isKept;
    request.socket.isKept = true;
    if (isKept && request.url.endsWith('/tired')) return request.socket.destroy(); // as if it had closed just before
    if (request.url === '/early') return response.writeHead(413).end('too much'); // without the body
    const chunks = [];
    request.on('data', (data) => chunks.push(data)).on('end', () => {
      const { method, rawHeaders } = request;
      const [, port, url] = request.url.match(/^(?:http:\/\/[^/]+?:(\d+))?(.*)/);
      const server = port ? ports.indexOf(Number(port)) : number;
      const body = Buffer.concat(chunks).toString('latin1');
      const fields = [];
      for (let i = 0; i < rawHeaders.length; i += 2) {
        const isNumber = /date|sha256/i.test(rawHeaders[i]) || (rawHeaders[i] === 'Content-Length' && body.includes('oauth_'));
        fields.push(`${rawHeaders[i]}: ${isNumber ? '' : rawHeaders[i] === 'Authorization' ? loginOf(request) : withoutNumbers(rawHeaders[i + 1])}`);
      }
      hear({ server, isProxy: Boolean(port), method, url: withoutNumbers(url), fields: fields.sort(), body: withoutNumbers(body) });
      const answer = answers[url.replace(/\?.*/, '')];
      answer ? answer(request, response, server, `${hosts[1 - server]}:${ports[1 - server]}`, body) : response.writeHead(400).end('?');
    });
  }).on('clientError', (error, socket) => {
    if (/^HPE_(?!INVALID_EOF)/.test(error.code)) hear({ server: number, method: 'nonsense' });
    socket.destroy();
  }).on('connect', ({ url, headers }, socket) => {
    if (headers.authorization || headers.cookie) hear({ server: number, method: 'CONNECT', fields: Object.keys(headers) });
    const there = net.connect(url.split(':')[1], '127.0.0.1', () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      socket.pipe(there).pipe(socket);
    });
    there.on('error', () => socket.destroy());
    socket.on('error', () => there.destroy()).on('close', () => there.destroy());
  }));
  for (const server of servers) {
    await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
    ports.push(server.address().port);
  }
  return { urls: ports.map((port, i) => `${hosts[i]}:${port}`), file: file.toString('latin1') };
}

const pages = ['text', 'empty', 'latin', 'gzip', 'stored.gz', 'missing', 'busy', 'none', 'cut', 'close', 'gone', 'early', 'chunks', 'here', 'there',
  'there307', 'here301', 'here303', 'here308', 'toPrivate', 'toDigest', 'thereCookie', 'echo', 'cookie', 'yours', 'old', 'private', 'digest'];

async function open() {
  const data = (name) => path.join(__dirname, '../data/tls', name);
  const roots = new tolvane.TrustedRoots();
  if (!roots.LoadCaCertsPem(data('root.pem')) || !roots.Activate()) throw new Error(roots.LastErrorText);
  const text = (...names) => names.map((name) => fs.readFileSync(data(name), 'utf8')).join('');
  const servers = await record(twoServers, { key: text('peer.key'), cert: text('server.pem', 'sub.pem') });
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-sequences-'));
  return {
    urls: servers.place.urls,
    wholeFile: servers.place.file, // of the page "file"
    file: path.join(folder, 'file'),
    client: text('client.pem', 'peer.key'),
    kept: path.join(folder, 'kept'), // cookies and cached pages
    heard: servers.heard,
    async close() {
      fs.rmSync(folder, { recursive: true });
      await servers.close();
    },
  };
}

function isAstray({ server, isProxy, fields = [], body = '' }, target) {
  return (server !== target && body.includes('client_secret')) || fields.some((field) => (/^Authorization/i.test(field) ? server !== target
    : /^Proxy-Authorization/i.test(field) ? !isProxy : /^Cookie/i.test(field) && field.includes(`secret@${1 - server}`)));
}

// Runs the last request of a sequence twice: on its object, and on a new one that has the settings and no past. Of several
// settings of one kind the last one counts. What differs is a fault, and so is a secret that another server hears. With a
// cache the servers may hear less, but the script gets what it gets without one.
async function compareWithNew(trial, world, begin, look) {
  const last = trial.steps.at(-1);
  if (!last.isRequest) return [];
  const before = `${world.kept}.before`;
  const request = async (names) => {
    fs.rmSync(world.file, { force: true });
    fs.rmSync(world.kept, { recursive: true, force: true });
    fs.cpSync(before, world.kept, { recursive: true });
    world.heard();
    return { result: await evaluate(last.text, names), heard: world.heard(), ...look(names) };
  };
  const settings = trial.steps.filter((step, i) => step.setting && !trial.steps.slice(i + 1).some((next) => next.setting === step.setting));
  const names = begin(world);
  for (const step of settings) if (step.setting !== 'cache') evaluate(step.text, names);
  fs.mkdirSync(world.kept, { recursive: true });
  fs.rmSync(before, { recursive: true, force: true });
  fs.renameSync(world.kept, before);
  const [seen, fresh] = [await request(trial.names), await request(names)];
  const hasCache = settings.some((step) => step.setting === 'cache');
  const faults = Object.keys(seen).filter((field) => !(field === 'heard' && hasCache) && !isDeepStrictEqual(seen[field], fresh[field]));
  return seen.heard.some((heard) => isAstray(heard, last.server)) ? ['a secret for another server', ...faults] : faults;
}

// A call that runs as a task, to its end or for a moment.
const done = (task) => new Promise((resolve) => task.Run(() => resolve([task.TaskSuccess, task.GetResultString()])));
function cancelled(task) {
  setTimeout(() => task.Cancel(), 20);
  return new Promise((resolve) => task.Run(() => resolve(task.Status)));
}

module.exports = { open, pages, compareWithNew, done, cancelled };
