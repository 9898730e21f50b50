'use strict';
// Requests of one Http object, one after the other. Two judges: what the servers see of the last request must be what a
// new object with the same settings sends, and its answer the same; and no server hears the secrets of another. What is
// resumed is whole and right, or the call fails.
const fs = require('node:fs');
const tolvane = require('../..');
const { literal } = require('./machine');
const { open, pages, compareWithNew, done, cancelled } = require('./web_servers');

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
  'post a request': request(2, (url, r) => `shown(h.SynchronousRequest(new URL(${url}).hostname, port(${url}), ${url}.startsWith('https'), whole(${url}, ${r.below(5)})))`),
  'resume a download': request(1, (url) => `[h.ResumeDownload(${url}, file), read(file)]`),
  'begin and resume a file': request(2, (url, r) => {
    const [first, then] = [r.pick(['', '?whole', '?a']), r.pick(['', '?whole'])].map((query) => `${url.replace(/\/[^/]*`$/, '/file')}${query}\``);
    return r.chance(0.5) ? `(h.Download(${first}, file), isWhole(h.ResumeDownload(${then}, file), read(file)))`
      : `((d) => (h.DownloadBd(${first}, d), isWhole(h.ResumeDownloadBd(${then}, d), d.GetString('latin1'))))(new N.BinData())`;
  }),
  'a task': request(2, (url) => `done(h.QuickGetStrAsync(${url}))`),
  'a task that is interrupted': {
    make: (random) => ({ text: `cancelled(h.${random.pick(['QuickGetStrAsync(`${a}/slow`)', 'DownloadAsync(`${b}/slow`, file)', 'PostJsonAsync(`${a}/slow`, "{}")'])})` }),
  },
  'put a text': request(1, (url, r) => `h.PutText(${url}, ${literal(r.pick(texts))}, 'utf-8', 'text/plain', false, false)`),
  'post XML': request(1, (url) => `shown(h.PostXml(${url}, '<a>ü</a>', 'utf-8'))`),
  'append a download': request(1, (url) => `[h.DownloadAppend(${url}, file), read(file)]`),
  delete: request(1, (url) => `h.QuickDeleteStr(${url})`),
  'hash a file': request(1, (url) => `h.DownloadHash(${url}, 'md5', 'hex')`),
  download: request(2, (url) => `[h.Download(${url}, file), read(file)]`),
  'download into memory': request(1, (url) => `((d) => [h.DownloadBd(${url}, d), d.GetBinary()])(new N.BinData())`),
  'only the head': request(1, (url) => `shown(h.QuickRequest('HEAD', ${url}))`),
  'to nobody': { make: () => ({ text: "h.QuickGetStr('http://127.0.0.1:1/')", isRequest: true, server: -1 }) },
  'post much': request(1, (url) => `shown(h.PBinary('PUT', ${url.replace(/\/[^/]*`$/, '/early')}\`, Buffer.alloc(3e6), 'a/b', false, false))`),
  'a call that sends nothing': {
    make: (random) => ({
      text: random.pick(["h.PostJson('http:///', '{}')", "h.PText('PUT', `${a}/text`, 'x', 'no-such', 'a/b', false, false)", "h.DownloadHash(`${a}/text`, 'none', 'hex')"]),
      isRequest: true, server: -1,
    }),
  },
  'from a server that has closed': request(1, (url) => `h.QuickGetStr(${url.replace(/\/[^/]*`$/, '/tired')}\`)`),
  'few connections': setting('connections', (r) => `h.MaxConnections = ${r.pick([0, 1, 2])}`),
  'a host of its own': setting('host', (r) => r.pick(["h.SetRequestHeader('Host', 'own.example')", "h.RemoveRequestHeader('Host')"])),
  'a cookie of its own': setting('cookie', (r) => `h.SetRequestHeader('Cookie', ${literal(r.pick(['own=1', '']))})`),
  'a user agent': setting('agent', (r) => `h.UserAgent = ${literal(r.pick(['me/1', 'you/2']))}`),
  'a field': setting('field', (r) => `h.SetRequestHeader('X-A', ${literal(r.pick(['1', '2']))})`),
  'no field': setting('field', () => "h.RemoveRequestHeader('X-A')"),
  'asking before the body goes': setting('expect', (r) => `h.SetRequestHeader('Expect', ${literal(r.pick(['100-continue', '']))})`),
  'a login': setting('login', (r) => `(h.OAuth1 = false, h.Login = 'ann', h.Password = 'secret@object', h.BasicAuth = ${r.chance(0.5)})`),
  'no login': setting('login', () => "(h.OAuth1 = h.BasicAuth = false, h.Login = h.Password = '')"),
  'signed requests': setting('login', () => "(h.OAuth1 = true, h.Login = h.Password = '', h.OAuthConsumerKey = h.OAuthToken = 'a')"),
  'a token': setting('token', (r) => `h.AuthToken = ${literal(r.pick(['secret@token', '']))}`),
  'redirects or not': setting('redirects', (r) => `h.FollowRedirects = ${r.chance(0.5)}`),
  'gzip or not': setting('gzip', (r) => `h.AllowGzip = ${r.chance(0.5)}`),
  'answers into a file': setting('stream', () => 'h.StreamResponseBodyPath = file'),
  'answers into memory': setting('stream', () => "h.StreamResponseBodyPath = ''"),
  'cookies or not': setting('cookies', (r) => `h.CookieDir = ${r.pick(['`${kept}/cookies`', "''"])}`),
  'a cache or not': setting('cache', (r) => `(h.NumCacheRoots || h.AddCacheRoot(kept + '/cache'), h.FetchFromCache = h.UpdateCache = ${r.chance(0.8)})`),
  'certificates count, or not': setting('check', (r) => `h.RequireSslCertVerify = ${r.chance(0.7)}`),
  'a pin': setting('pin', (r) => `h.TlsPinSet = ${r.pick(["''", "'sha256, base64, AAAA'"])}`),
  'a certificate': setting('certificate', () => "h.SetSslClientCertPem(client, '')"),
  'a proxy': setting('proxy', (r) => `(h.ProxyDomain = '127.0.0.1', h.ProxyPort = port(a), h.ProxyAuthMethod = 'basic', h.ProxyLogin = h.ProxyPassword = ${literal(r.pick(['', 'p']))})`),
  'no proxy': setting('proxy', () => "h.ProxyDomain = ''"),
  'a verb for redirects': setting('verb', (r) => `h.RedirectVerb = ${literal(r.pick(['GET', 'POST', '']))}`),
  'a type that is wanted': setting('type', (r) => `h.RequiredContentType = ${literal(r.pick(['text/plain', '']))}`),
  'a limit of the size': setting('size', (r) => `h.MaxResponseSize = ${r.pick([0, 5, 1000])}`),
};

const namesFor = ({ urls: [a, b], file, kept, wholeFile, client }) => ({
  N: tolvane, h: new tolvane.Http(), a, b, file, kept, client,
  port: (url) => Number(new URL(url).port),
  isWhole: (ok, text) => !ok || text === wholeFile || 'damaged',
  done, cancelled,
  read: (name) => (fs.existsSync(name) ? fs.readFileSync(name, 'latin1') : null),
  shown: (answer) => answer && { status: answer.StatusCode, body: answer.BodyStr, header: answer.Header.replace(/(Date|Set-Cookie):.*\s+/g, '') },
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
  async begin(world) {
    fs.rmSync(world.kept, { recursive: true, force: true });
    return { names: namesFor(world), view: {} };
  },
  judge: async (trial, world) => (trial.results.at(-1) === 'damaged' ? ['a damaged file']
    : compareWithNew(trial, world, namesFor, ({ h, read, file }) => ({
      status: h.LastStatus, success: h.LastMethodSuccess, file: read(file), text: h.LastResponseBody, type: h.LastContentType,
      redirected: h.WasRedirected, to: h.FinalRedirectUrl, why: h.ConnectFailReason,
    }))),
};
