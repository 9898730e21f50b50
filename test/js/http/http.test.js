'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { before, test } = require('node:test');
const { tolvane, scratch, must, dataFile, freePort, serve, playServer, untilWaiting, builder, bytes } = require('../../support');
const { file, big, whole } = require('./node_server');

const dir = scratch();
const port = freePort();
const site = `http://127.0.0.1:${port}`;
before(() => serve(null, [process.execPath, require.resolve('./node_server'), port], { port }));

const pem = { cert: fs.readFileSync(dataFile('pki/signers/rsa.pem'), 'latin1'), key: fs.readFileSync(dataFile('pki/signers/rsa.key'), 'latin1') };
const make = (name, settings) => Object.assign(new tolvane[name](), settings);
const client = (settings) => make('Http', settings);
const contentOf = (bd) => bd.GetBinary().toString();

test('each method sends what its name says', () => {
  const form = make('HttpRequest', {});
  form.AddParam('q', 'a b&c');
  const put = make('HttpRequest', { HttpVerb: 'PUT', Path: '/p', ContentType: 'text/plain' });
  put.LoadBodyFromString('ü', 'utf-8');
  const json = new tolvane.JsonObject();
  json.UpdateString('a', 'b');
  const md5 = crypto.createHash('md5').update('body').digest('base64');
  const plain = 'text/plain', url = `${site}/p?x=1+2;3`, xml = '<?xml version="1.0" encoding="iso-8859-1"?><a>ü</a>';
  for (const [method, args, verb, body, fields] of [
    ['QuickGetStr', [url], 'GET', '', { 'accept-encoding': 'gzip', 'accept-language': 'en-us,en;q=0.5' }],
    ['QuickDeleteStr', [url], 'DELETE', ''],
    ['QuickPutStr', [url], 'PUT', '', { 'content-length': '0' }],
    ['QuickGet', [url], 'GET', ''],
    ['QuickGetObj', [` ${url}\r\n`], 'GET', ''],
    ['QuickRequest', ['OPTIONS', url], 'OPTIONS', ''],
    ['PBinary', ['PATCH', url, Buffer.from('body'), plain, true, false], 'PATCH', 'body', { 'content-type': plain, 'content-md5': md5 }],
    ['PBinaryBd', ['POST', url, bytes('body'), plain, false, false], 'POST', 'body'],
    ['PText', ['POST', url, 'ü', 'iso-8859-1', plain, false, false], 'POST', '\xFC'],
    ['PTextSb', ['POST', url, builder('ü'), 'utf-8', plain, false, false], 'POST', '\xC3\xBC'],
    ['PostBinary', [url, Buffer.from('body'), plain, false, false], 'POST', 'body'],
    ['PutBinary', [url, Buffer.alloc(100000, 'b'), plain, false, false], 'PUT', 'b'.repeat(100000)],
    ['PutText', [url, 'ü', 'iso-8859-1', plain, false, false], 'PUT', '\xFC'],
    ['PostJson', [url, '{"a":"b"}'], 'POST', '{"a":"b"}', { 'content-type': 'application/json' }],
    ['PostJson2', [url, 'application/vnd.api+json', '{}'], 'POST', '{}', { 'content-type': 'application/vnd.api+json' }],
    ['PostJson3', [url, 'application/json', json], 'POST', '{"a":"b"}'],
    ['PostXml', [url, '<a>ü</a>', 'iso-8859-1'], 'POST', '<a>\xFC</a>', { 'content-type': 'text/xml' }],
    ['PostXml', [url, '<?xml version="1.0" encoding="iso-8859-1"?><a/>', ''], 'POST', '<?xml version="1.0" encoding="iso-8859-1"?><a/>', { 'content-type': 'text/xml; charset=utf-8' }],
    ['XmlRpc', [url, xml], 'POST', Buffer.from(xml, 'latin1').toString('latin1'), { 'content-type': 'text/xml' }],
    ['XmlRpcPut', [url, '<a>ü</a>'], 'PUT', '<a>\xC3\xBC</a>'],
    ['PostUrlEncoded', [url, form], 'POST', 'q=a%20b%26c&x=1%202%3B3', { 'content-type': 'application/x-www-form-urlencoded' }],
    ['SynchronousRequest', ['127.0.0.1/', port, false, put], 'PUT', '\xC3\xBC', { 'content-type': plain }],
  ]) {
    const http = client();
    const result = must(http, method, ...args);
    const got = JSON.parse(result.BodyStr ?? result);
    const path = ['PostUrlEncoded', 'SynchronousRequest'].includes(method) ? '/p' : '/p?x=1+2;3';
    assert.deepStrictEqual([method, got.verb, got.url, got.body], [method, verb, path, body]);
    assert.deepStrictEqual({ ...got.headers, ...fields, host: `127.0.0.1:${port}` }, got.headers, method);
    assert.strictEqual(http.LastStatus, 200, method);
  }
  assert.deepStrictEqual([form.HttpVerb, form.Path, form.NumParams], ['POST', '/p', 1]);
});

test('a body can go out compressed', () => {
  const answer = JSON.parse(must(client(), 'PBinary', 'POST', site, Buffer.from('body'), 'text/plain', false, true).BodyStr);
  assert.strictEqual(answer.headers['content-encoding'], 'gzip');
  assert.strictEqual(require('node:zlib').gunzipSync(Buffer.from(answer.body, 'latin1')).toString(), 'body');
});

test('each request has the body that it was given', () => {
  const http = client(), url = `${site}/p`;
  const echo = (response) => JSON.parse(response.BodyStr);
  const form = make('HttpRequest', { HttpVerb: 'POST', Path: '/p' });
  form.AddParam('a', 'x\0y');
  assert.strictEqual(echo(must(http, 'SynchronousRequest', '127.0.0.1', port, false, form)).headers['content-type'], 'application/x-www-form-urlencoded');
  form.LoadBodyFromString('{"a":1}', 'utf-8');
  const posted = echo(must(http, 'PostUrlEncoded', url, form));
  assert.deepStrictEqual([posted.url, posted.body], ['/p', 'a=x%00y']);
  assert.strictEqual(echo(must(http, 'PText', 'GET', url, 'text', 'utf-8', 'text/plain', false, false)).body, 'text');
  const related = make('HttpRequest', { HttpVerb: 'POST', Path: '/p', ContentType: 'multipart/related; boundary=b' });
  related.StreamBodyFromFile(dir('related', '--b\r\n\r\nx\r\n--b--'));
  assert.strictEqual(echo(must(http, 'SynchronousRequest', '127.0.0.1', port, false, related)).body.length, 15);
  const packed = echo(must(http, 'PBinary', 'POST', url, Buffer.from('body'), '', true, true));
  assert.strictEqual(packed.headers['content-md5'], crypto.createHash('md5').update(packed.body, 'latin1').digest('base64'));
  const upload = new tolvane.HttpRequest();
  upload.AddFileForUpload('f', dir('related'));
  assert.strictEqual(http.PostUrlEncoded(url, upload), null); // a form has no place for it
  assert.strictEqual(http.SynchronousRequest('127.0.0.1', port, false, make('HttpRequest', { HttpVerb: 'GET' })).StatusCode, 200);
});

test('a page that is missing, and a server that is', () => {
  const http = client({ ConnectTimeout: 5 });
  const missing = `${site}/status/404`, dead = `http://127.0.0.1:${freePort()}/`;
  const failed = { string: null, bytes: Buffer.alloc(0), bool: false };
  for (const [method, args, kind] of [
    ['QuickGetStr', [], 'string'],
    ['QuickGet', [], 'bytes'],
    ['QuickGetBd', [new tolvane.BinData()], 'bool'],
    ['QuickGetSb', [new tolvane.StringBuilder()], 'bool'],
    ['PostBinary', [Buffer.from('x'), '', false, false], 'string'],
    ['PutText', ['x', 'utf-8', '', false, false], 'string'],
    ['Download', [dir('missing')], 'bool'],
    ['DownloadHash', ['sha256', 'hex'], 'string'],
    ['DownloadSb', ['utf-8', new tolvane.StringBuilder()], 'bool'],
  ]) {
    const result = http[method](missing, ...args);
    if (kind === 'bytes') assert.strictEqual(result.toString(), 'page 404'); // what there is
    else assert.strictEqual(result, failed[kind], method);
    assert.deepStrictEqual([http.LastMethodSuccess, http.LastStatus], [false, 404], method);
    assert.deepStrictEqual(http[method](dead, ...args), failed[kind], method);
    assert.deepStrictEqual([http.LastMethodSuccess, http.LastStatus, http.ConnectFailReason], [false, 0, 7], method);
  }
  assert.ok(!fs.existsSync(dir('missing')));

  const response = must(http, 'QuickGetObj', missing);
  assert.deepStrictEqual([response.StatusCode, response.StatusText, response.BodyStr], [404, 'Not Found', 'page 404']);
  assert.strictEqual(http.QuickGetObj(dead), null);
  for (const charset of ['utf-8', 'no-such-charset']) assert.deepStrictEqual([http.PText('POST', dead, 'x', charset, '', false, false).StatusCode, http.LastMethodSuccess], [0, false]);
  for (const [method, ...args] of [ // that send nothing
    ['PostJson', 'http:///', '{}'], ['GetHead', 'http:///'], ['PText', 'POST', missing, 'x', 'no-such', '', false, false],
    ['DownloadHash', missing, 'no-such', 'hex'], ['S3_DownloadBytes', 'a/b', 'c'], ['S3_UploadFile', dir('missing'), '', 'a', 'b'],
  ]) {
    http.QuickGetStr(missing);
    http[method](...args);
    assert.deepStrictEqual([http.LastMethodSuccess, http.LastStatus, http.LastResponseBody], [false, 0, ''], method);
  }
  assert.strictEqual(http.SynchronousRequest(site, 80, false, new tolvane.HttpRequest()), null);
  assert.match(http.LastErrorText, /should contain just the domain, NOT the entire URL/);
});

test('texts come in the charset of the answer', () => {
  const http = client();
  assert.strictEqual(must(http, 'QuickGetStr', `${site}/text/iso-8859-1`), 'Grüße');
  for (const path of ['text/', 'utf8', 'utf16', 'utf16/be']) assert.strictEqual(must(http, 'QuickGetObj', `${site}/${path}`).BodyStr, 'Grüße', path);
  assert.strictEqual(must(http, 'QuickGetStr', `${site}/utf8/fc`), 'Grüße\ufffd');
  const sb = builder('> ');
  must(http, 'DownloadSb', `${site}/text/`, 'windows-1252', sb);
  assert.strictEqual(client().DownloadSb(`${site}/text/`, 'no-such-charset', sb), false);
  assert.strictEqual(sb.GetAsString(), '> Grüße');
  for (const coding of ['gzip', 'deflate']) assert.strictEqual(must(http, 'QuickGetStr', `${site}/${coding}`), `${file}`);
  for (const type of ['text/xml', 'application/xml', 'application/rss+xml', 'application/xml; charset=iso-8859-1', 'application/json;charset=ISO-8859-1']) {
    assert.match(must(http, 'QuickGetStr', `${site}/typed/${encodeURIComponent(type)}`), /<a>ü<\/a>/, type);
  }
  assert.match(must(http, 'QuickGetStr', `${site}/kana`), /<a>あ<\/a>/);
  // Each method reads them in the same way.
  for (const path of ['text/', 'text/us-ascii', 'text/no-such-charset', 'utf8', 'utf16']) {
    const url = `${site}/${path}`;
    const into = builder('');
    must(http, 'DownloadSb', url, '', into);
    const texts = [into.GetAsString(), must(http, 'PostBinary', url, Buffer.from('x'), 'a/b', false, false), http.LastResponseBody,
      must(http, 'PutText', url, 'x', 'utf-8', 'text/plain', false, false), must(http, 'QuickGet', url) && http.LastResponseBody];
    assert.deepStrictEqual(texts, Array(5).fill('Grüße'), path);
  }
});

test('large answers come whole, with their length and in chunks', () => {
  for (const how of ['counted', 'chunked']) assert.ok(must(client(), 'QuickGet', `${site}/big/${how}`).equals(big), how);
});

test('an answer that breaks off, wherever that is, counts as none', async (t) => {
  const http = client();
  for (const [kind, answer] of Object.entries(whole)) {
    for (let n = 0; n < answer.length; n++) {
      assert.deepStrictEqual([http.QuickGet(`${site}/cut/${kind}-${n}`).length, http.LastMethodSuccess], [0, false], `${kind} ${n}`);
      assert.match(http.LastErrorText, /Socket connection closed/);
    }
    assert.strictEqual(must(http, 'QuickGetStr', `${site}/cut/${kind}-${answer.length}`), 'the whole text');
    const response = http.PText('POST', `${site}/cut/${kind}-${answer.length - 1}`, 'x', '', '', false, false);
    assert.deepStrictEqual([response.StatusCode, response.BodyStr], [0, '']);
  }
  // Without a length, the end of the connection is that of the body. Over TLS the server has to say so.
  const steps = [{ tls: pem }, /\r\n\r\n/, 'HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nbody'];
  const peer = await playServer(t, steps, [...steps, (peer) => peer.socket.destroy()]);
  assert.strictEqual(must(http, 'QuickGetStr', `https://127.0.0.1:${peer.port}`), 'body');
  assert.strictEqual(http.QuickGetStr(`https://127.0.0.1:${peer.port}`), null);
  assert.match(http.LastErrorText, /before the peer had ended the TLS session/);
});

test('the last body is kept when it is a text, and not too long', () => {
  const http = client();
  for (const [url, kept] of [['/text/iso-8859-1', 'Grüße'], ['/image', ''], ['/gzip', ''], ['/status/500', 'page 500']]) {
    http.QuickGet(site + url);
    assert.strictEqual(http.LastResponseBody, kept, url);
  }
  // So that a script can read why a server has refused.
  const url = `${site}/status/400`;
  for (const [method, ...args] of [['PutText', 'x', 'utf-8', 'a/b', false, false], ['XmlRpc', '<a/>'], ['Download', dir('refused')], ['ResumeDownload', dir('refused')]]) {
    assert.ok(!http[method](url, ...args));
    assert.strictEqual(http.LastResponseBody, 'page 400', method);
  }
  http.KeepResponseBody = true;
  http.QuickGetStr(`${site}/gzip`);
  assert.strictEqual(http.LastResponseBody, `${file}`);
});

test('downloads into files, whole, appended and resumed', async (t) => {
  const http = client();
  const path = dir('file.txt', 'old\n');
  const holds = (expected) => assert.strictEqual(fs.readFileSync(path, 'latin1'), expected);
  assert.strictEqual(http.Download(`${site}/status/404`, path), false);
  http.MaxResponseSize = 100;
  assert.strictEqual(http.Download(`${site}/file/`, path), false);
  http.MaxResponseSize = 0;
  assert.strictEqual(client({ FollowRedirects: false }).Download(`${site}/to/${encodeURIComponent(site)}`, path), false);
  holds('old\n');
  must(http, 'DownloadAppend', `${site}/status/200`, path);
  holds('old\npage 200');
  must(http, 'Download', `${site}/deflate`, path);
  holds(`${file}`);
  must(http, 'Download', `${site}/gzip`, path);
  holds(`${file}`);

  for (const how of ['', 'whole']) {
    assert.strictEqual(http.Download(`${site}/file/broken`, path), false);
    assert.ok(fs.statSync(path).size > 0 && fs.statSync(path).size < file.length);
    must(http, 'ResumeDownload', `${site}/file/${how}`, path);
    holds(`${file}`);
  }
  http.Download(`${site}/file/broken`, path);
  must(http, 'ResumeDownload', `${site}/file/newer`, path); // and not the end of the new one behind the old beginning
  holds('newer');
  fs.rmSync(path);
  must(http, 'ResumeDownload', `${site}/file/`, path);
  holds(`${file}`);
  assert.doesNotMatch(http.LastHeader, /Range/);

  // What a store has signed for once cannot be resumed, so the old file stays until the new one is there.
  const store = await playServer(t, [/\r\n\r\n/, 'HTTP/1.1 200 OK\r\nContent-Length: 8\r\n\r\npart']);
  const keys = { AwsAccessKey: 'a', AwsSecretKey: 'b', S3Ssl: false };
  assert.strictEqual(client({ ...keys, ProxyDomain: '127.0.0.1', ProxyPort: store.port }).S3_DownloadFile('box', 'object', path), false);
  holds(`${file}`);

  // Nor does a portal that wants to be paid replace it, or an error say that there is no such object.
  const end = ' X\r\nContent-Length: 0\r\nConnection: close\r\n', away = `302${end}Location: http://portal.test/\r\n`;
  const odd = await playServer(t, ...[away, away, `503${end}`, `404${end}`, `200${end}`].map((answer) => [/\r\n\r\n/, `HTTP/1.1 ${answer}\r\n`]));
  const s3 = client({ ...keys, ProxyDomain: '127.0.0.1', ProxyPort: odd.port });
  assert.strictEqual(s3.S3_DownloadFile('box', 'object', path), false);
  holds(`${file}`);
  assert.deepStrictEqual([1, 2, 3, 4].map(() => s3.S3_FileExists('box', 'object')), [-1, -1, 0, 1]);
  assert.doesNotMatch(s3.RenderGet('http://a.test/'), /AWS4|x-amz/); // a signature is for its request

  for (const how of ['', 'whole']) {
    const part = bytes(file.subarray(0, 1000));
    must(http, 'ResumeDownloadBd', `${site}/file/${how}`, part);
    assert.strictEqual(contentOf(part), `${file}`);
  }
  must(http, 'DownloadBd', `${site}/file/`, new tolvane.BinData());
  assert.doesNotMatch(http.LastHeader, /Range/); // it was for that one call
  http.StreamResponseBodyPath = path;
  assert.strictEqual(must(http, 'PostJson', `${site}/status/404`, '{}').BodyStr, 'page 404');
  holds(`${file}`);
  assert.strictEqual(must(http, 'PostJson', `${site}/status/201`, '{}').BodyStr, '');
  holds('page 201');
  assert.strictEqual(must(http, 'DownloadHash', `${site}/file/`, 'SHA-256', 'hex').toLowerCase(), crypto.createHash('sha256').update(file).digest('hex'));
  http.FollowRedirects = false;
  for (const [method, ...args] of [['DownloadHash', 'SHA-256', 'hex'], ['DownloadBd', new tolvane.BinData()], ['DownloadSb', '', builder('')], ['Download', path]]) {
    assert.ok(!http[method](`${site}/to/elsewhere`, ...args), method); // which is no file
  }
});

test('a resumed download goes on with the same thing, or begins anew', async (t) => {
  const http = client();
  const part = bytes('');
  const text = `${file}`.slice(0, 30000), page = require('node:zlib').gzipSync(text);
  const head = (status, fields, length) => `HTTP/1.1 ${status}\r\nLast-Modified: Mon, 01 Jan 2024 00:00:00 GMT\r\n${fields}Content-Length: ${length}\r\n\r\n`;
  const cut = Buffer.concat([Buffer.from(head('200 OK', 'Content-Encoding: gzip\r\n', page.length)), page.subarray(0, page.length / 2)]);
  const rest = async (peer) => {
    const [, from] = await peer.expect(/Range: bytes=(\d+)-\r\n[^]*\r\n\r\n/);
    const size = 30000, first = Buffer.alloc(0);
    await peer.send(`HTTP/1.1 206 Partial\r\nLast-Modified: Mon, 01 Jan 2024 00:00:00 GMT\r\nContent-Range: bytes ${from}-${size - 1}/${size}\r\nContent-Length: ${size - from}\r\n\r\n${first}${'x'.repeat(size - from)}`);
  };
  // Compressed at first, and plain from then on.
  const peer = await playServer(t, [/\r\n\r\n/, cut], [rest]);
  const url = `http://127.0.0.1:${peer.port}/`;
  assert.strictEqual(http.DownloadBd(url, part), false);
  const size = part.NumBytes;
  assert.ok(size > 1000 && text.startsWith(contentOf(part)));
  must(http, 'ResumeDownloadBd', url, part);
  assert.strictEqual(contentOf(part), text.slice(0, size) + 'x'.repeat(30000 - size));

  // An error page is no beginning, however the path is spelled.
  const busy = await playServer(t, ...Array(2).fill([/\r\n\r\n/, 'HTTP/1.1 503 Busy\r\nContent-Length: 4\r\n\r\nBusy', /^(?![^]*Range)[^]*\r\n\r\n/, head('200 OK', '', 3) + 'new']));
  const place = `http://127.0.0.1:${busy.port}/`;
  assert.strictEqual(http.DownloadBd(place, part), false);
  must(http, 'ResumeDownloadBd', place, part);
  assert.strictEqual(contentOf(part), 'new');
  http.CloseAllConnections();
  const path = dir('spelled', 'old');
  for (let i = 0; i < 1000; i++) http.DownloadBd(`${site}/?${i}`, part);
  assert.strictEqual(http.Download(place, path), false);
  must(http, 'DownloadBd', `${site}/?last`, part); // only the oldest is forgotten
  must(http, 'ResumeDownload', place, path.replace(/[^/]+$/, './$&'));
  assert.strictEqual(fs.readFileSync(path, 'latin1'), 'new');
});

test('progress follows the answer or the body, and a function can stop it', () => {
  const percent = [];
  const http = client({ PercentDone: (n) => percent.push(n) && false });
  must(http, 'Download', `${site}/file/`, dir('progress'));
  assert.deepStrictEqual([percent.at(-1), percent.length > 3, percent.every((n, i) => !i || n > percent[i - 1])], [100, true, true]);
  percent.length = 0;
  must(http, 'PutBinary', site, Buffer.alloc(5e6), '', false, false);
  assert.deepStrictEqual([percent.at(-1), percent.length > 3], [100, true]);

  http.PercentDone = (n) => n > 20;
  assert.strictEqual(http.Download(`${site}/file/`, dir('progress')), false);
  let asked;
  const waiting = client({ HeartbeatMs: 20, AbortCheck: () => ++asked > 3 });
  for (const answer of ['slow/5000', 'drip']) {
    asked = 0;
    assert.strictEqual(waiting.QuickGetStr(`${site}/${answer}`), null);
    assert.match(waiting.LastErrorText, /[Aa]borted/);
  }
  fs.writeFileSync(dir('sparse'), '');
  fs.truncateSync(dir('sparse'), 1e9);
  const hashing = client({ HeartbeatMs: 1, AbortCheck: () => true, ProxyDomain: '127.0.0.1', ProxyPort: port, S3Ssl: false });
  assert.strictEqual(hashing.S3_UploadFile(dir('sparse'), '', 'b', 'a'), false);
  assert.strictEqual(hashing.LastHeader, ''); // it ended before the request
  const late = client({ ReadTimeout: 1 });
  assert.strictEqual(late.QuickGetStr(`${site}/slow/5000`), null);
  assert.strictEqual(must(late, 'QuickGetStr', `${site}/status/200`), 'page 200'); // and not the late answer
});

test('requests of one object go one after the other, also from tasks', async () => {
  const http = client();
  const answers = await Promise.all([300, 200, 100].map((ms) => new Promise((resolve) => {
    const task = http.QuickGetStrAsync(`${site}/slow/${ms}`);
    task.Run((_, done) => resolve((done ?? task).GetResultString()));
  })));
  assert.deepStrictEqual(answers, ['slow', 'slow', 'slow']);
  assert.strictEqual(http.LastStatus, 200);
});

test('cookies are kept for their site and no other', () => {
  const http = client({ CookieDir: 'memory' });
  must(http, 'QuickGetStr', `${site}/cookies`);
  const cookieSentTo = (url) => JSON.parse(must(http, 'QuickGetStr', url)).headers.cookie;
  assert.strictEqual(cookieSentTo(site), 'sid=a1');
  assert.strictEqual(cookieSentTo(`http://localhost:${port}/`), undefined);
  http.SetRequestHeader('Cookie', 'sid=mine');
  assert.strictEqual(cookieSentTo(site), 'sid=mine; sid=a1'); // of which servers take the first
  http.SetRequestHeader('Cookie', '');
  const xml = must(http, 'GetCookieXml', '127.0.0.1');
  http.ClearInMemoryCookies();
  assert.deepStrictEqual([cookieSentTo(site), http.GetCookieXml('127.0.0.1')], [undefined, null]);
  must(http, 'SetCookieXml', '127.0.0.1', xml);
  assert.strictEqual(http.SetCookieXml('127.0.0.1', xml.slice(0, -20)), false);
  assert.strictEqual(cookieSentTo(site), 'sid=a1');

  http.CookieDir = dir('cookies/');
  must(http, 'QuickGetStr', `${site}/cookies`);
  const other = client({ CookieDir: dir('cookies') });
  assert.match(must(other, 'GetCookieXml', '127.0.0.1'), /a1/);

  const response = must(http, 'QuickGetObj', `${site}/cookies`);
  const cookie = (i) => ['Name', 'Value', 'Path', 'Domain', 'ExpiresStr'].map((part) => response[`GetCookie${part}`](i));
  assert.strictEqual(response.NumCookies, 2);
  assert.deepStrictEqual(cookie(0), ['sid', 'a1', '/', '.127.0.0.1', '']);
  assert.deepStrictEqual(cookie(1), ['gone', null, '/x', '.127.0.0.1', 'Thu, 01 Jan 2015 00:00:00 GMT']);
  assert.deepStrictEqual(cookie(2), [null, null, null, null, null]);
});

test('a fresh page comes from the cache, if the script wants that', async (t) => {
  const http = client({ UpdateCache: true });
  fs.mkdirSync(dir('cache'));
  http.AddCacheRoot(dir('cache'));
  const get = () => must(http, 'QuickGetStr', `${site}/random`);
  const [first, second] = [get(), get()];
  http.FetchFromCache = true;
  assert.deepStrictEqual([get(), first === second], [second, false]);
  for (const [name, value, usual] of [['RequiredContentType', 'text/html', ''], ['MaxResponseSize', 1, 0]]) {
    http[name] = value;
    assert.strictEqual(http.QuickGetStr(`${site}/random`), null, name);
    http[name] = usual;
  }
  const dated = (body) => [/\r\n\r\n/, `HTTP/1.1 200 OK\r\nExpires: never\r\nContent-Length: 1\r\n\r\n${body}`];
  const peer = await playServer(t, [...dated(1), ...dated(2), Infinity]);
  for (const body of ['1', '2']) assert.strictEqual(must(http, 'QuickGetStr', `http://127.0.0.1:${peer.port}/`), body);
});

test('nobody gets from the cache what a server has shown to another one', () => {
  fs.mkdirSync(dir('shared'));
  const visitor = ({ cookie, ...settings }) => {
    const http = client({ UpdateCache: true, FetchFromCache: true, ...settings });
    http.AddCacheRoot(dir('shared'));
    if (cookie) http.SetRequestHeader('Cookie', cookie);
    return http;
  };
  const nobody = visitor({});
  for (const [path, settings] of [['random', { Login: 'a', Password: 'b', BasicAuth: true }], ['random//1', { AuthToken: 'a' }], ['random/private', { cookie: 'a=b' }]]) {
    const [own, others] = [visitor(settings), nobody].map((http) => must(http, 'QuickGetStr', `${site}/${path}`));
    assert.notStrictEqual(others, own);
    assert.strictEqual(must(nobody, 'QuickGetStr', `${site}/${path}`), others);
  }
  const store = visitor({ AwsAccessKey: 'a', AwsSecretKey: 'b', S3Ssl: false, ProxyDomain: '127.0.0.1', ProxyPort: port });
  const kept = fs.readdirSync(dir('shared')).length;
  must(store, 'S3_DownloadBytes', 'box', 'object');
  assert.strictEqual(fs.readdirSync(dir('shared')).length, kept);
});

test('the cache tells requests apart, and forgets what one has changed', () => {
  fs.mkdirSync(dir('apart'));
  const http = client({ UpdateCache: true, FetchFromCache: true });
  http.AddCacheRoot(dir('apart'));
  const get = (path = '') => must(http, 'QuickGetStr', `${site}/random/${path}`);
  const vary = 'public/Accept-Encoding;Accept-Language', one = get(), german = get(vary);
  assert.match(http.LastResponseHeader, /session=1/);
  assert.deepStrictEqual([get(), get(vary)], [one, german]);
  assert.doesNotMatch(http.LastResponseHeader, /session=1/);
  http.AcceptLanguage = 'fr';
  assert.deepStrictEqual([get() === one, get(vary) === german], [true, false]);
  http.SetRequestHeader('X-Api-Key', 'other');
  assert.notStrictEqual(get(), one);
  http.ClearHeaders();
  assert.strictEqual(get(), one);
  http.PutText(`${site}/random/`, 'x', 'utf-8', '', false, false);
  assert.notStrictEqual(get(), one);
  for (const [age, isFresh] of [[50, true], [200, false]]) assert.strictEqual(get(`max-age=100//${age}`) === get(`max-age=100//${age}`), isFresh, `${age}`);
});

test('a response shows all of its parts', () => {
  const response = must(client(), 'QuickGetObj', `${site}/text/iso-8859-1`);
  assert.deepStrictEqual(
    [response.StatusLine, response.Charset, response.Domain, response.ContentLength, `${response.Body}`, response.BodyQP],
    ['HTTP/1.1 200 OK', 'iso-8859-1', '127.0.0.1', 0, `${Buffer.from('Gr\xFC\xDFe', 'latin1')}`, 'Gr=FC=DFe']);
  assert.deepStrictEqual([response.GetHeaderName(0), response.GetHeaderValue(0)], ['Content-Type', 'text/plain; charset=iso-8859-1']);
  assert.deepStrictEqual([response.GetHeaderField('content-type'), response.GetHeaderField('x')], ['text/plain; charset=iso-8859-1', null]);
  assert.strictEqual(response.GetHeaderFieldAttr('Content-Type', 'charset'), 'iso-8859-1');
  assert.match(response.FullMime, /^Content-Type: [^]*\r\n\r\nGrüße$/);
  assert.ok(response.Header.endsWith('\r\n') && response.FullMime.startsWith(response.Header));
  assert.ok(Math.abs(Date.parse(response.DateStr) - Date.now()) < 60e3);
  const sb = new tolvane.StringBuilder(), bd = new tolvane.BinData();
  must(response, 'GetBodySb', sb);
  must(response, 'GetBodyBd', bd);
  assert.deepStrictEqual([sb.GetAsString(), bd.NumBytes], ['Grüße', 5]);

  const lines = must(client(), 'QuickGetObj', `${site}/file/`);
  must(lines, 'SaveBodyText', true, dir('crlf'));
  must(lines, 'SaveBodyBinary', dir('lf'));
  assert.strictEqual(fs.readFileSync(dir('crlf'), 'latin1'), `${file}`.replaceAll('\n', '\r\n'));
  assert.strictEqual(fs.readFileSync(dir('lf'), 'latin1'), `${file}`);

  for (const [params, name, value] of [['a=1&b=x%20y', 'b', 'x y'], ['a=1&b=x', 'B', null], ['a&b=2', 'a', ''], ['', 'a', null]]) {
    assert.strictEqual(response.UrlEncParamValue(params, name), value, params);
  }
  const empty = new tolvane.HttpResponse();
  assert.deepStrictEqual([empty.StatusCode, empty.BodyStr, empty.NumCookies, empty.Charset], [0, '', 0, 'us-ascii']);
});

test('redirects take no login along to another host', () => {
  const away = encodeURIComponent(`http://localhost:${port}/`), home = encodeURIComponent(`${site}/home`);
  for (const [name, settings] of [['Basic', { BasicAuth: true, Login: 'joe', Password: 'x' }], ['Bearer', { AuthToken: 'x' }]]) {
    const http = client(settings);
    const loginAt = (url) => JSON.parse(must(http, 'QuickGetStr', url)).headers.authorization?.split(' ')[0];
    assert.strictEqual(loginAt(`${site}/to/${home}`), name);
    assert.deepStrictEqual([http.WasRedirected, http.FinalRedirectUrl], [true, `${site}/home`]);
    assert.strictEqual(loginAt(`${site}/to/${away}`), undefined);
  }
  const careless = client();
  for (const name of ['Proxy-Authorization', 'X-Api-Key', 'X-Other']) careless.SetRequestHeader(name, 'x');
  const { headers } = JSON.parse(must(careless, 'QuickGetStr', `${site}/to/${away}`));
  assert.deepStrictEqual([headers['proxy-authorization'], headers['x-api-key'], headers['x-other']], [undefined, undefined, 'x']);

  const http = client({ FollowRedirects: false });
  const response = must(http, 'QuickGetObj', `${site}/to/${away}`);
  assert.deepStrictEqual([response.StatusCode, response.FinalRedirectUrl, response.Domain], [302, `http://localhost:${port}/`, '127.0.0.1']);
  assert.strictEqual(must(client(), 'QuickGetObj', `${site}/to/${away}`).Domain, 'localhost');

  // An address for another program leads nowhere.
  const toProgram = client();
  assert.strictEqual(toProgram.QuickGetStr(`${site}/to/${encodeURIComponent('app://localhost/?code=1')}`), null);
  assert.deepStrictEqual([toProgram.LastStatus, toProgram.FinalRedirectUrl], [302, 'app://localhost/?code=1']);
});

test('a call ends as it began, whatever the script sets meanwhile', async (t) => {
  const moved = 'HTTP/1.1 302 Found\r\nLocation: /next\r\nSet-Cookie: a=1\r\nContent-Length: 0\r\n\r\n';
  const peer = await playServer(t, [/\r\n\r\n/, 500, moved], [/\r\n\r\n/, whole.counted]);
  const http = client({ AuthToken: 'of-ann', CookieDir: dir('ann') });
  const task = http.QuickGetStrAsync(`http://127.0.0.1:${peer.port}/`);
  const ended = new Promise((resolve) => task.Run(resolve));
  await untilWaiting(task);
  Object.assign(http, { AuthToken: 'of-bob', CookieDir: dir('bob') });
  http.SetRequestHeader('X-Customer', 'bob');
  await ended;
  const next = await peer.heard(1);
  assert.match(next, /^GET \/next [^]*Bearer of-ann\r\n/);
  assert.match(next, /^Cookie: a=1\r$/m);
  assert.doesNotMatch(next, /bob/);
  assert.ok(!fs.existsSync(dir('bob')));
});

test('settings keep within their limits', () => {
  for (const [property, value, expected] of [
    ['SendBufferSize', 0, 65535], ['SendBufferSize', 100, 300], ['SendBufferSize', 5e6, 3e6],
    ['AwsSignatureVersion', 3, 2], ['AwsSignatureVersion', 7, 4], ['AwsSubResources', '??acl', 'acl'],
    ['RequiredContentType', ' text/html ; charset=utf-8', 'text/html'],
    ['MinFreshPeriod', 0, 1], ['MaxFreshPeriod', -5, 1], ['Accept', '', ''], ['AcceptCharset', 'utf-8', 'utf-8'],
  ]) assert.strictEqual(client({ [property]: value })[property], expected, `${property} ${value}`);
  const http = client({ NtlmAuth: true, BasicAuth: false });
  assert.strictEqual(http.NtlmAuth, true);
  http.BasicAuth = true;
  assert.strictEqual(http.NtlmAuth, false);
});

test('fields and variables of a script go along until it takes them back', () => {
  const http = client({ Accept: 'text/html' });
  const sent = (url = `${site}/`) => must(http, 'RenderGet', url);
  http.SetRequestHeader('X-One', 'a\r\nX-Two: b');
  http.SetRequestHeader('host', 'example.com');
  assert.match(sent(), /^GET \/ HTTP\/1\.1\r\n(?=[^]*^Host: example\.com\r$)(?=[^]*^X-One: a[^\r\n]*X-Two: b\r$)[^]*\r\n\r\n$/im);
  assert.deepStrictEqual([http.GetRequestHeader('x-one') === null, http.HasRequestHeader('X-Two'), http.AutoAddHostHeader], [false, false, false]);
  http.ClearHeaders();
  assert.match(sent(), /^Accept: text\/html\r$/m);
  assert.match(sent(), /^Host: 127\.0\.0\.1:\d+\r$/m);
  assert.doesNotMatch(sent(), /X-One/);
  http.SetUrlVar('who', 'a b&c');
  assert.match(sent(`${site}/?q={$who}&r={$none}`), /^GET \/\?q=a%20b%26c&r=/);
});

test('a service account gets a token for its signed statement', async (t) => {
  const key = new tolvane.PrivateKey(), cert = new tolvane.Cert();
  must(key, 'LoadPemFile', dataFile('pki/signers/rsa.key'));
  must(cert, 'LoadFromFile', dataFile('pki/signers/rsa.pem'));
  must(cert, 'SetPrivateKey', key);
  const answer = (body) => `HTTP/1.1 200 OK\r\nContent-Length: ${body.length}\r\nConnection: close\r\n\r\n${body}`;
  const peer = await playServer(t, [/assertion=[^&\s]+$/, answer('{"access_token" : "to\\u006ben", "expires_in": 3600}')], [/assertion=/, answer('{"error":"x"}')]);
  const claims = new tolvane.Hashtable();
  for (const [name, value] of Object.entries({ iss: 'me"x', scope: 's', sub: '', aud: `http://127.0.0.1:${peer.port}/token` })) claims.AddStr(name, value);
  const http = client({ AuthToken: 'of-another-service' });
  assert.strictEqual(must(http, 'G_SvcOauthAccessToken2', claims, 60, cert), 'token');
  const request = await peer.heard();
  assert.doesNotMatch(request, /of-another-service/);
  assert.match(request, /^POST \/token HTTP/);
  const [head, payload, signature] = new URLSearchParams(request.split('\r\n\r\n')[1]).get('assertion').split('.');
  assert.ok(crypto.verify('sha256', Buffer.from(`${head}.${payload}`), fs.readFileSync(dataFile('pki/signers/rsa.pem')), Buffer.from(signature, 'base64url')));
  const { iat, exp, ...rest } = JSON.parse(Buffer.from(payload, 'base64url'));
  assert.deepStrictEqual([rest, exp - iat], [{ iss: 'me"x', scope: 's', aud: `http://127.0.0.1:${peer.port}/token` }, 60]);
  assert.strictEqual(http.G_SvcOauthAccessToken2(claims, 60, cert), null);
  assert.match(http.LastErrorText, /access_token not found/);
});

test('a server behind the tunnel of a proxy cannot ask for the password of the proxy', async (t) => {
  const refusal = 'HTTP/1.1 407 No\r\nProxy-Authenticate: Basic realm="x"\r\nContent-Length: 0\r\n\r\n';
  const peer = await playServer(t, [/^CONNECT [^]*\r\n\r\n/, 'HTTP/1.1 200 OK\r\n\r\n', /GET [^]*\r\n\r\n/, refusal]);
  const proxy = { ProxyDomain: '127.0.0.1', ProxyPort: peer.port, ProxyLogin: 'joe', ProxyPassword: 'Secret1', ProxyAuthMethod: 'Digest' };
  const http = client(proxy);
  http.QuickGetStr('http://x.test/');
  assert.deepStrictEqual([http.LastStatus, http.ProxyAuthMethod], [407, 'Digest']);

  // Nor does the proxy itself get more than it needs for NTLM or Digest.
  for (const [ProxyAuthMethod, connections] of [['NTLM', 1], ['Digest', 1], ['Negotiate', 2]]) {
    const asker = await playServer(t, ...Array(connections).fill([/^CONNECT [^]*\r\n\r\n/, refusal]));
    const careful = client({ ...proxy, ProxyPort: asker.port, ProxyAuthMethod });
    assert.strictEqual(careful.QuickGetStr('http://x.test/'), null);
    assert.strictEqual(careful.ProxyAuthMethod, ProxyAuthMethod);
    for (let i = 0; i < connections; i++) assert.doesNotMatch(await asker.heard(i), /Basic/);
  }

  // What one proxy has asked for, the next one may not know.
  const first = await playServer(t, [/\r\n\r\n/, refusal.replace('Basic', 'Digest nonce="n",')]);
  const next = await playServer(t, [/\r\n\r\n/, refusal], [/Authorization: Basic [^]*\r\n\r\n/, 'HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok']);
  const moving = client({ ...proxy, ProxyAuthMethod: '', ProxyPort: first.port });
  moving.QuickGetStr('http://x.test/');
  assert.strictEqual(moving.ProxyAuthMethod, 'digest');
  moving.ProxyPort = next.port;
  assert.strictEqual(must(moving, 'QuickGetStr', 'http://x.test/'), 'ok');
});

test('a password is not shown to a server when the script has chosen Digest or NTLM', async (t) => {
  const refusal = 'HTTP/1.1 401 No\r\nWWW-Authenticate: Basic realm="x"\r\nContent-Length: 0\r\n\r\n';
  for (const method of ['DigestAuth', 'NtlmAuth', 'NegotiateAuth']) {
    const peer = await playServer(t, [{ tls: pem }, /^GET [^]*\r\n\r\n/, refusal, Infinity]);
    const http = client({ Login: 'joe', Password: 'Secret1', [method]: true });
    assert.strictEqual(http.QuickGetStr(`https://127.0.0.1:${peer.port}/`), null);
    assert.strictEqual(http.LastStatus, 401);
    must(http, 'CloseAllConnections');
    assert.doesNotMatch(await peer.heard(), /Authorization/);
  }
});

test('a request takes along the login of the URL or the host that it was made with, to that server only', () => {
  const request = new tolvane.HttpRequest();
  request.SetFromUrl(`http://joe:pw@127.0.0.1:${port}/x`);
  const http = client({ BasicAuth: true });
  for (const [host, login] of [['127.0.0.1', 'joe:pw'], ['ann:x%40@127.0.0.1', 'ann:x@'], ['localhost', undefined]]) {
    const { headers } = JSON.parse(must(http, 'SynchronousRequest', host, port, false, request).BodyStr);
    assert.strictEqual(headers.authorization, login && `Basic ${Buffer.from(login).toString('base64')}`, host);
    assert.doesNotMatch(http.LastErrorText, /pw|x%40/);
  }
});

test('the proxy of the environment gets its login', async (t) => {
  const peer = await playServer(t, [/^GET http:\/\/x\.test\/ [^]*\r\n\r\n/, 'HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok'],
    [/^CONNECT [^]*\r\n\r\n/, 'HTTP/1.1 407 No\r\nProxy-Authenticate: Basic realm="x"\r\n\r\n'], [/^CONNECT [^]*\r\n\r\n/]);
  t.after(() => ['http_proxy', 'https_proxy'].forEach((name) => delete process.env[name]));
  process.env.http_proxy = process.env.https_proxy = `http://joe:p%40w@127.0.0.1:${peer.port}/`;
  const http = client({ UseIEProxy: true });
  assert.strictEqual(must(http, 'QuickGetStr', 'http://x.test/'), 'ok');
  assert.strictEqual(http.QuickGetStr('https://x.test/'), null);
  for (const i of [0, 2]) assert.match(await peer.heard(i), /^Proxy-Authorization: Basic am9lOnBAdw==\r$/m);
  assert.deepStrictEqual([http.ProxyDomain, http.ProxyLogin, http.ProxyPassword], ['', '', '']);
});

test('small helpers', () => {
  const http = client();
  for (const [method, argument, expected] of [
    ['GetDomain', ' http://joe:x@www.example.com:80/a?b', 'www.example.com'],
    ['GetDomain', 'https://[::1]:8443/', '::1'],
    ['GetUrlPath', 'http://example.com/a/b?c', '/a/b'],
    ['UrlEncode', 'a b,é/', 'a%20b,%C3%A9%2F'],
    ['UrlDecode', 'a%20b%2C%C3%A9', 'a b,é'],
    ['ExtractMetaRefreshUrl', '<meta name="a"><META http-equiv="Refresh" content="5; URL=http://x.test/a">', 'http://x.test/a'],
    ['ExtractMetaRefreshUrl', '<meta name="a">', null],
  ]) assert.strictEqual(http[method](argument), expected, `${method} ${argument}`);
  assert.ok(Math.abs(Date.parse(http.GenTimeStamp()) - Date.now()) < 60e3);
});
