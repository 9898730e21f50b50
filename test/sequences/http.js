'use strict';
// Requests of one Http object, one after the other. Two judges: what the servers see of the last request must be what a
// new object with the same settings sends, and its answer the same; and no server hears the secrets of another.
const fs = require('node:fs');
const tolvane = require('../..');
const { literal } = require('./machine');
const { open, pages, compareWithNew } = require('./web_servers');

const texts = ['', 'a=b', '{"größe": 5}', 'x'.repeat(3000)];

// A request: the last one is compared, whatever it is.
const request = (weight, call) => ({
  weight,
  make: (random) => {
    const server = random.below(2);
    return { text: call(`\`\${${server ? 'b' : 'a'}}/${random.pick(pages)}${random.pick(['', '', '?q=1&r=%20'])}\``, random), isRequest: true, server };
  },
});
// A later setting of a kind takes the place of the one before.
const setting = (kind, make) => ({ make: (random, view) => ({ text: make(random, view), setting: kind }) });

const steps = {
  'get a text': request(4, (url) => `h.QuickGetStr(${url})`),
  'get bytes': request(2, (url) => `h.QuickGet(${url})`),
  'get an answer': request(2, (url) => `shown(h.QuickGetObj(${url}))`),
  'get with a login in the URL': request(1, (url) => `h.QuickGetStr(${url}.replace('//', '//joe:secret%40url@'))`),
  'post a text': request(2, (url, r) => `shown(h.PText(${literal(r.pick(['POST', 'PUT']))}, ${url}, ${literal(r.pick(texts))}, 'utf-8', 'text/plain', ${r.chance(0.2)}, ${r.chance(0.2)}))`),
  'post JSON': request(2, (url, r) => `shown(h.PostJson(${url}, ${literal(r.pick(texts))}))`),
  'post a form': request(2, (url) => `shown(h.PostUrlEncoded(${url}, form('größe', '5 €')))`),
  'post bytes': request(1, (url) => `h.PostBinary(${url}, Buffer.from([0, 1, 255]), 'application/octet-stream', false, false)`),
  'post a request': request(2, (url, r) => `shown(h.SynchronousRequest('127.0.0.1', Number(new URL(${url}).port), false, whole(${url}, ${r.below(5)})))`),
  'resume a download': request(1, (url) => `[h.ResumeDownload(${url}, file), read(file)]`),
  'hash a file': request(1, (url) => `h.DownloadHash(${url}, 'md5', 'hex')`),
  download: request(2, (url) => `[h.Download(${url}, file), read(file)]`),
  'download into memory': request(1, (url) => `((d) => [h.DownloadBd(${url}, d), d.GetBinary()])(new N.BinData())`),
  'only the head': request(1, (url) => `shown(h.QuickRequest('HEAD', ${url}))`),
  'to nobody': { make: () => ({ text: "h.QuickGetStr('http://127.0.0.1:1/')", isRequest: true }) },
  'a user agent': setting('agent', (r) => `h.UserAgent = ${literal(r.pick(['me/1', 'you/2']))}`),
  'a field': setting('field', (r) => `h.SetRequestHeader('X-A', ${literal(r.pick(['1', '2']))})`),
  'no fields': setting('field', () => 'h.ClearHeaders()'),
  'a login': setting('login', (r) => `(h.Login = 'ann', h.Password = 'secret@object', h.BasicAuth = ${r.chance(0.7)})`),
  'no login': setting('login', () => "(h.Login = '', h.Password = '')"),
  'a token': setting('token', (r) => `h.AuthToken = ${literal(r.pick(['secret@token', '']))}`),
  'redirects or not': setting('redirects', (r) => `h.FollowRedirects = ${r.chance(0.5)}`),
  'gzip or not': setting('gzip', (r) => `h.AllowGzip = ${r.chance(0.5)}`),
  'answers into a file': setting('stream', () => 'h.StreamResponseBodyPath = file'),
  'answers into memory': setting('stream', () => "h.StreamResponseBodyPath = ''"),
  'a limit of the size': setting('size', (r) => `h.MaxResponseSize = ${r.pick([0, 5, 1000])}`),
};

const namesFor = ({ urls: [a, b], file }) => ({
  N: tolvane, h: new tolvane.Http(), a, b, file,
  read: (name) => (fs.existsSync(name) ? fs.readFileSync(name, 'latin1') : null),
  shown: (answer) => answer && { status: answer.StatusCode, body: answer.BodyStr, header: answer.Header.replace(/Date:.*/, '') },
  whole(url, kind) {
    const request = Object.assign(new tolvane.HttpRequest(), { HttpVerb: kind ? 'POST' : 'GET', Path: new URL(url).pathname, Boundary: 'b' });
    if (kind < 3) request.AddParam('größe', '5 €');
    if (kind > 1) kind === 2 ? request.AddFileForUpload('f', __filename) : request.StreamBodyFromFile(__filename);
    if (kind === 4) request.ContentType = 'multipart/related; boundary=c';
    return request;
  },
  form(name, value) {
    const request = new tolvane.HttpRequest();
    request.AddParam(name, value);
    return request;
  },
});

module.exports = {
  open,
  steps,
  begin: async (world) => ({ names: namesFor(world), view: {} }),
  judge: async (trial, world) =>
    compareWithNew(trial, world, namesFor, ({ h }) => ({ status: h.LastStatus, success: h.LastMethodSuccess })),
};
