'use strict';
// Requests of one Http object, one after the other. Two judges: what the servers see of the last request must be what a
// new object with the same settings sends, and its answer the same; and no server hears the secrets of another.
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { isDeepStrictEqual } = require('node:util');
const tolvane = require('../..');
const { evaluate, literal } = require('./machine');
const record = require('./recorder');

async function twoServers(hear) {
  const http = require('node:http');
  const zlib = require('node:zlib');
  const ports = [];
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
    '/chunks': (q, r) => { r.write('one '); r.end('two'); },
    '/here': (q, r) => r.writeHead(302, { Location: '/text' }).end('moved'),
    '/there': (q, r, other) => r.writeHead(302, { Location: `http://127.0.0.1:${other}/text` }).end('moved'),
    '/there307': (q, r, other) => r.writeHead(307, { Location: `http://127.0.0.1:${other}/text` }).end('moved'),
    '/private': (q, r) => (q.headers.authorization?.startsWith('Basic ')
      ? r.end(`hello ${Buffer.from(q.headers.authorization.slice(6), 'base64')}`)
      : r.writeHead(401, { 'WWW-Authenticate': 'Basic realm="x"' }).end('who are you?')),
  };
  const servers = [0, 1].map((number) => http.createServer((request, response) => {
    const body = [];
    request.on('data', (data) => body.push(data)).on('end', () => {
      const { method, url, rawHeaders } = request;
      const fields = [];
      for (let i = 0; i < rawHeaders.length; i += 2) fields.push(`${rawHeaders[i]}: ${rawHeaders[i + 1]}`);
      hear({ server: number, method, url, fields: fields.sort(), body: Buffer.concat(body).toString('latin1') });
      const answer = answers[url.replace(/\?.*/, '')];
      answer ? answer(request, response, ports[1 - number]) : response.writeHead(400).end('?');
    });
  }).on('clientError', () => hear({ server: number, method: 'nonsense' })));
  for (const server of servers) {
    await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
    ports.push(server.address().port);
  }
  return ports;
}

const pages = ['text', 'empty', 'latin', 'gzip', 'stored.gz', 'missing', 'busy', 'none', 'cut', 'close', 'chunks', 'here', 'there',
  'there307', 'private'];
const texts = ['', 'a=b', '{"größe": 5}', 'x'.repeat(3000)];

// A request: the last one is compared, whatever it is.
const request = (weight, call) => ({
  weight,
  make: (random) => {
    const server = random.below(2);
    return { text: call(`\`\${${server ? 'b' : 'a'}}/${random.pick(pages)}${random.pick(['', '', '?q=1&r=%20'])}\``, random), isRequest: true, server };
  },
});
const setting = (make) => ({ make: (random, view) => ({ text: make(random, view), isSetting: true }) });

const steps = {
  'get a text': request(4, (url) => `h.QuickGetStr(${url})`),
  'get bytes': request(2, (url) => `h.QuickGet(${url})`),
  'get an answer': request(2, (url) => `shown(h.QuickGetObj(${url}))`),
  'get with a login in the URL': request(1, (url) => `h.QuickGetStr(${url}.replace('//', '//joe:secret%40url@'))`),
  'post a text': request(2, (url, r) => `shown(h.PText(${literal(r.pick(['POST', 'PUT']))}, ${url}, ${literal(r.pick(texts))}, 'utf-8', 'text/plain', ${r.chance(0.2)}, ${r.chance(0.2)}))`),
  'post JSON': request(2, (url, r) => `shown(h.PostJson(${url}, ${literal(r.pick(texts))}))`),
  'post a form': request(2, (url) => `shown(h.PostUrlEncoded(${url}, form('größe', '5 €')))`),
  'post bytes': request(1, (url) => `h.PostBinary(${url}, Buffer.from([0, 1, 255]), 'application/octet-stream', false, false)`),
  download: request(2, (url) => `[h.Download(${url}, file), read(file)]`),
  'download into memory': request(1, (url) => `((d) => [h.DownloadBd(${url}, d), d.GetBinary()])(new N.BinData())`),
  'only the head': request(1, (url) => `shown(h.QuickRequest('HEAD', ${url}))`),
  'to nobody': { make: () => ({ text: "h.QuickGetStr('http://127.0.0.1:1/')", isRequest: true }) },
  'a user agent': setting((r) => `h.UserAgent = ${literal(r.pick(['me/1', 'you/2']))}`),
  'a field': setting((r) => `h.SetRequestHeader('X-A', ${literal(r.pick(['1', '2']))})`),
  'no fields': setting(() => 'h.ClearHeaders()'),
  'a login': setting((r) => `(h.Login = 'ann', h.Password = 'secret@object', h.BasicAuth = ${r.chance(0.7)})`),
  'no login': setting(() => "(h.Login = '', h.Password = '')"),
  'a token': setting((r) => `h.AuthToken = ${literal(r.pick(['secret@token', '']))}`),
  'redirects or not': setting((r) => `h.FollowRedirects = ${r.chance(0.5)}`),
  'gzip or not': setting((r) => `h.AllowGzip = ${r.chance(0.5)}`),
  'a limit of the size': setting((r) => `h.MaxResponseSize = ${r.pick([0, 5, 1000])}`),
};

async function open() {
  const servers = await record(twoServers);
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-sequences-'));
  return {
    urls: servers.place.map((port) => `http://127.0.0.1:${port}`),
    file: path.join(folder, 'file'),
    heard: servers.heard,
    async close() {
      fs.rmSync(folder, { recursive: true });
      await servers.close();
    },
  };
}

const namesFor = ({ urls: [a, b], file }) => ({
  N: tolvane, h: new tolvane.Http(), a, b, file,
  read: (name) => (fs.existsSync(name) ? fs.readFileSync(name, 'latin1') : null),
  shown: (answer) => answer && { status: answer.StatusCode, body: answer.BodyStr, header: answer.Header.replace(/Date:.*/, '') },
  form(name, value) {
    const request = new tolvane.HttpRequest();
    request.AddParam(name, value);
    return request;
  },
});

// The last request, by an object that has the settings and no past.
function withoutPast(trial, world) {
  const names = namesFor(world);
  fs.rmSync(world.file, { force: true });
  for (const step of trial.steps.slice(0, -1)) if (step.isSetting) evaluate(step.text, names);
  const result = evaluate(trial.steps.at(-1).text, names);
  return { result, heard: world.heard(), status: names.h.LastStatus, success: names.h.LastMethodSuccess };
}

module.exports = {
  open,
  steps,
  async begin(world) {
    const names = namesFor(world);
    return { names, view: {} };
  },
  async judge(trial, world) {
    const last = trial.steps.at(-1);
    if (!last.isRequest) return [];
    const { h } = trial.names;
    fs.rmSync(world.file, { force: true });
    world.heard();
    // The sequence has run once already; this is its last request again, as programs repeat them.
    const seen = { result: evaluate(last.text, trial.names), heard: world.heard(), status: h.LastStatus, success: h.LastMethodSuccess };
    const fresh = withoutPast(trial, world);
    const faults = Object.keys(seen).filter((field) => !isDeepStrictEqual(seen[field], fresh[field]));
    const astray = seen.heard.some(({ server, fields = [] }) => server !== last.server &&
      fields.some((field) => /^(Authorization|Cookie)/i.test(field)));
    return astray ? ['a secret for another server', ...faults] : faults;
  },
};
