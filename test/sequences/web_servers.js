'use strict';
// Two web servers that keep what they hear, for the sequences of clients.
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { isDeepStrictEqual } = require('node:util');
const { evaluate } = require('./machine');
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

// Runs the last request of a sequence twice: on its object, and on a new one that has the settings and no past. Of several
// settings of one kind the last one counts. What differs is a fault, and so is a secret that another server hears.
function compareWithNew(trial, world, begin, look) {
  const last = trial.steps.at(-1);
  if (!last.isRequest) return [];
  const request = (names) => {
    fs.rmSync(world.file, { force: true });
    world.heard();
    return { result: evaluate(last.text, names), heard: world.heard(), ...look(names) };
  };
  const settings = trial.steps.filter((step, i) => step.setting && !trial.steps.slice(i + 1).some((next) => next.setting === step.setting));
  const names = begin(world);
  for (const step of settings) evaluate(step.text, names);
  const [seen, fresh] = [request(trial.names), request(names)];
  const faults = Object.keys(seen).filter((field) => !isDeepStrictEqual(seen[field], fresh[field]));
  const astray = seen.heard.some(({ server, fields = [] }) => server !== last.server &&
    fields.some((field) => /^(Authorization|Cookie)/i.test(field)));
  return astray ? ['a secret for another server', ...faults] : faults;
}

module.exports = { open, pages, compareWithNew };
