'use strict';
// One Http object and proxies that want different logins. What it gets must be what a new object gets with the same settings.
const { isDeepStrictEqual } = require('node:util');
const tolvane = require('../..');
const { evaluate, literal } = require('./machine');
const record = require('./recorder');

// They answer for all servers, also through a tunnel.
async function proxies() {
  const http = require('node:http');
  return Promise.all(['', 'Basic realm="x"', 'Digest realm="x", nonce="1", qop="auth"'].map((login) => {
    const [scheme] = login.split(' ');
    const isKnown = ({ headers }) => (headers['proxy-authorization'] ?? '').startsWith(scheme);
    const answer = (request, response) => response.end(`${request.method} by ${scheme}`);
    const behind = http.createServer(answer);
    const server = http.createServer((request, response) => (isKnown(request) ? answer(request, response)
      : response.writeHead(407, { 'Proxy-Authenticate': login }).end('who are you?')));
    server.on('connect', (request, socket) => {
      socket.on('error', () => {});
      if (!isKnown(request)) return socket.end(`HTTP/1.1 407 No\r\nProxy-Authenticate: ${login}\r\nContent-Length: 0\r\n\r\n`);
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      behind.emit('connection', socket);
    });
    return new Promise((resolve) => server.listen(0, '127.0.0.1', () => resolve(server.address().port)));
  }));
}

const setting = (kind, make) => ({ make: (random) => ({ text: make(random), setting: kind }) });
const namesFor = (ports) => ({ ports, h: Object.assign(new tolvane.Http(), { ProxyDomain: '127.0.0.1', ProxyPort: ports[0] }) });

module.exports = {
  async open() {
    const { place, close } = await record(proxies);
    return { ports: place, close };
  },
  steps: {
    get: { weight: 3, make: () => ({ text: "h.QuickGetStr('http://x.test/')" }) },
    post: { make: () => ({ text: "h.PostBinary('http://y.test/', Buffer.from('x'), '', false, false)" }) },
    'another proxy': setting('proxy', (random) => `h.ProxyPort = ports[${random.below(3)}]`),
    'a login': setting('login', (random) => `h.ProxyLogin = h.ProxyPassword = ${literal(random.pick(['joe', '']))}`),
    'a method': setting('method', (random) => `h.ProxyAuthMethod = ${literal(random.pick(['', 'basic', 'digest']))}`),
  },
  begin: ({ ports }) => ({ names: namesFor(ports), view: {} }),
  async judge({ steps, names }, { ports }) {
    const fresh = namesFor(ports);
    for (const step of steps.filter((each, i) => each.setting && !steps.slice(i + 1).some((next) => next.setting === each.setting)))
      await evaluate(step.text, fresh);
    const [seen, expected] = [names, fresh].map(({ h }) => [h.QuickGetStr('http://x.test/'), h.LastStatus]);
    return isDeepStrictEqual(seen, expected) ? [] : ['result'];
  },
};
