'use strict';
const assert = require('node:assert');
const { before, test } = require('node:test');
const fs = require('node:fs');
const zlib = require('node:zlib');
const { tolvane, scratch, must, dataFile, freePort, serve, playServer, builder, bytes, untilWaiting } = require('../../support');
const { file } = require('./node_server');

const dir = scratch();
const port = freePort();
before(() => serve(null, [process.execPath, require.resolve('./node_server'), port], { port }));

const make = (name, settings) => Object.assign(new tolvane[name](), settings);
function connect(to = port, autoReconnect = false, tls = false) {
  const rest = make('Rest', { IdleTimeoutMs: 5000 });
  must(rest, 'Connect', '127.0.0.1', to, tls, autoReconnect);
  return rest;
}
const stream = (text) => {
  const s = new tolvane.Stream();
  s.SetSourceString(text, 'utf-8');
  return s;
};
const finished = (task) => new Promise((resolve) => assert.ok(task.Run(resolve)));

test('each method sends what its name says', () => {
  const rest = connect();
  const outSb = new tolvane.StringBuilder(), outBd = new tolvane.BinData();
  const big = 'b'.repeat(300000);
  for (const [method, args, verb, body, fields, result] of [
    ['NoBody', ['get'], 'GET', '', { 'content-length': undefined }],
    ['NoBody', ['POST'], 'POST', '', { 'content-length': '0' }],
    ['NoBodySb', ['DELETE', outSb], 'DELETE', '', {}, () => outSb.GetAsString()],
    ['NoBodyBd', ['GET', outBd], 'GET', '', {}, () => outBd.GetString('utf-8')],
    ['String', ['PUT', 'ü'], 'PUT', '\xC3\xBC', { 'content-length': '2' }],
    ['Sb', ['patch', builder('ü'), outSb], 'PATCH', '\xC3\xBC', {}, () => outSb.GetAsString()],
    ['Binary', ['PUT', Buffer.from(big)], 'PUT', big, { 'content-length': '300000' }],
    ['Bd', ['PUT', bytes('\xFF\0'), outSb], 'PUT', '\xC3\xBF\0', {}, () => outSb.GetAsString()],
    ['Stream', ['PUT', stream('text')], 'PUT', 'text', { 'content-length': '4', 'transfer-encoding': undefined }],
    ['FormUrlEncoded', ['POST'], 'POST', 'q=a%26b%25+%C3%BC&$top=1', { 'content-type': 'application/x-www-form-urlencoded' }],
  ]) {
    rest.ClearAllQueryParams();
    must(rest, 'AddQueryParams', 'q=a%26b%25 ü&$top=1');
    const got = must(rest, `FullRequest${method}`, args[0], '/x y?z=0', ...args.slice(1));
    const echo = JSON.parse(result ? result() : got);
    const url = method === 'FormUrlEncoded' ? '/x%20y?z=0' : '/x%20y?z=0&q=a%26b%25%20%C3%BC&$top=1';
    assert.deepStrictEqual([echo.verb, echo.url, echo.body], [verb, url, body], method);
    for (const [name, value] of Object.entries(fields)) assert.strictEqual(echo.headers[name], value, `${method} ${name}`);
    assert.strictEqual(echo.headers.host, `127.0.0.1:${port}`);
  }
  assert.match(must(rest, 'FullRequestNoBody', 'GET', '/x'), /"url":"\/x\?q=/); // no form any more
  must(rest, 'Disconnect', 10);
  assert.deepStrictEqual([rest.ResponseStatusCode, rest.FullRequestNoBody('GET', '/x'), rest.ResponseStatusCode], [200, null, -1]);
  assert.match(rest.LastErrorText, /call Connect first/);
});

test('bodies are packed and encoded as their header says', () => {
  const rest = connect();
  const send = (body) => JSON.parse(must(rest, 'FullRequestString', 'POST', '/', body));
  rest.AddHeader('Content-Type', 'text/plain; charset=iso-8859-1');
  assert.strictEqual(send('é').body, '\xE9');
  rest.AddHeader('Content-Encoding', 'GZIP');
  assert.strictEqual(zlib.gunzipSync(Buffer.from(send('é').body, 'latin1')).toString('latin1'), '\xE9');
  rest.AddHeader('Content-Transfer-Encoding', 'base64');
  assert.strictEqual(zlib.gunzipSync(Buffer.from(send('é').body, 'base64')).toString('latin1'), '\xE9');
  rest.RemoveHeader('Content-Transfer-Encoding');
  rest.StreamNonChunked = false;
  for (const [encoding, unpack] of [['gzip', zlib.gunzipSync], ['deflate', zlib.inflateSync]]) {
    rest.AddHeader('Content-Encoding', encoding);
    const echo = JSON.parse(must(rest, 'FullRequestStream', 'PUT', '/', stream('text'.repeat(50000))));
    assert.strictEqual(echo.headers['transfer-encoding'], 'chunked');
    assert.strictEqual(unpack(Buffer.from(echo.body, 'latin1')).toString(), 'text'.repeat(50000));
  }
});

test('a file that was sent in part goes out whole the next time', async (t) => {
  const peer = await playServer(t, [/aaaa/, { reset: true }]);
  const source = make('Stream', { SourceFile: dir('twice', 'a'.repeat(2e7)) });
  assert.strictEqual(connect(peer.port).FullRequestStream('PUT', '/', source), null);
  assert.strictEqual(JSON.parse(must(connect(), 'FullRequestStream', 'PUT', '/', source)).body.length, 2e7);
});

test('parts, also in parts and from streams, with a length or in chunks', async () => {
  const rest = connect();
  const part = (selector, fields, body, method = 'String') => {
    rest.PartSelector = selector;
    for (const [name, value] of Object.entries(fields)) rest.AddHeader(name, value);
    if (body !== undefined) must(rest, `SetMultipartBody${method}`, body);
  };
  part('1', { 'Content-Disposition': 'form-data; name="é"; filename="é.txt"' }, 'text');
  part('3', { 'Content-Type': 'multipart/mixed; boundary=in' });
  part('3.2', { 'X-N': '2' }, Buffer.from('two'), 'Binary');
  const inner = '--in\r\nX-N: 2\r\n\r\ntwo\r\n--in--\r\n';
  const check = (last = '', answer = must(rest, 'FullRequestMultipart', 'POST', '/')) => {
    const { headers, body } = JSON.parse(answer);
    const b = `--${headers['content-type'].match(/^multipart\/form-data; boundary="?([^"]+)/)[1]}`;
    const disposition = 'Content-Disposition: form-data; name="\xC3\xA9"; filename="\xC3\xA9.txt"';
    assert.strictEqual(body, `${b}\r\n${disposition}\r\n\r\ntext\r\n${b}\r\nContent-Type: multipart/mixed; boundary=in\r\n\r\n${inner}\r\n${last && `${b}\r\n\r\n${last}\r\n`}${b}--\r\n`);
    return headers;
  };
  assert.ok(check()['content-length']);
  const source = make('Stream', { SourceFile: dir('part', 'from a file') });
  part('4', {}, source, 'Stream');
  assert.ok(check('from a file')['content-length']);
  const live = new tolvane.Stream(); // what a script writes while it is sent
  part('4', {}, live, 'Stream');
  const task = finished(rest.FullRequestMultipartAsync('POST', '/'));
  must(live, 'WriteString', 'li');
  must(live, 'WriteString', 've');
  live.WriteClose();
  assert.strictEqual(check('live', (await task).GetResultString())['transfer-encoding'], 'chunked');
  rest.ClearAllParts();
  assert.strictEqual(rest.SetMultipartBodyString('x'), false);
  assert.match(rest.LastErrorText, /Must first set the PartSelector property/);
});

test('reads every kind of answer, and stays in step', async (t) => {
  const gzip = (text) => zlib.gzipSync(text);
  const answer = (head, body = '') => Buffer.concat([Buffer.from(`HTTP/1.1 ${head}\r\n\r\n`), Buffer.from(body)]);
  const chunked = (...chunks) => Buffer.concat([...chunks, ''].flatMap((c) => [Buffer.from(`${c.length.toString(16)};x=1\r\n`), Buffer.from(c), Buffer.from(c.length ? '\r\n' : 'X-End: 1\r\n\r\n')]));
  const packed = gzip('packed');
  const bomb = Buffer.concat(Array(300).fill(gzip(Buffer.alloc(1e6))));
  const next = [/\r\n\r\n/, answer('200 OK\r\nContent-Length: 4', 'next')];
  for (const [what, data, text, status, verb = 'GET'] of [
    ['a length', answer('200 OK\r\nContent-Length: 2', 'ab'), 'ab', 200],
    ['no reason', answer('201\r\nContent-Length: 0'), '', 201],
    ['no content', answer('204 No Content'), '', 204],
    ['HEAD', answer('200 OK\r\nContent-Length: 9'), '', 200, 'HEAD'],
    ['early hints', Buffer.concat([answer('103 Early Hints\r\nLink: x'), answer('200 OK\r\nContent-Length: 2', 'ab')]), 'ab', 200],
    ['chunks with trailers, whatever the length says', answer('200 OK\r\nContent-Length: 1\r\nTransfer-Encoding: chunked', chunked('ab', 'c'.repeat(26))), `ab${'c'.repeat(26)}`, 200],
    ['packed chunks', answer('200 OK\r\nContent-Encoding: gzip\r\nTransfer-Encoding: chunked', chunked(packed.subarray(0, 1), packed.subarray(1))), 'packed', 200],
    ['not packed at all', answer('200 OK\r\nContent-Encoding: gzip\r\nContent-Length: 5', 'plain'), 'plain', 200],
    ['packed by an old server', answer(`200 OK\r\nContent-Encoding: x-gzip\r\nContent-Length: ${packed.length}`, packed), 'packed', 200],
    ['deflated without a header', answer('200 OK\r\nContent-Encoding: deflate\r\nTransfer-Encoding: chunked', chunked(...zlib.deflateRawSync('packed').toString('latin1').split('').map((c) => Buffer.from(c, 'latin1')))), 'packed', 200],
    ['nothing, deflated', answer('200 OK\r\nContent-Encoding: deflate\r\nContent-Length: 2', '\x03\0'), '', 200],
    ['not deflated at all', answer('200 OK\r\nContent-Encoding: deflate\r\nContent-Length: 5', 'plain'), 'plain', 200],
    ['XML in another charset', answer('200 OK\r\nContent-Type: application/xml; charset=iso-8859-1\r\nContent-Length: 8', Buffer.from('<a>\xFC</a>', 'latin1')), '<a>ü</a>', 200],
    ['XML that only says it is UTF-8', answer('200 OK\r\nContent-Type: text/xml; charset=iso-8859-1\r\nContent-Length: 29', Buffer.from('<?xml encoding="UTF-8"?><a>\xFC<', 'latin1')), '<?xml encoding="UTF-8"?><a>ü<', 200],
    ['a charset that has no such letters', answer('200 OK\r\nContent-Type: text/plain; charset=us-ascii\r\nContent-Length: 1', Buffer.from('\xFC', 'latin1')), 'ü', 200],
    ['a page that names its charset itself', answer('200 OK\r\nContent-Type: text/html\r\nContent-Length: 38', '<meta charset=iso-2022-jp>\x1B$B$"\x1B(B... '), '<meta charset=iso-2022-jp>あ... ', 200],
    ['JSON in another alphabet', answer('200 OK\r\nContent-Type: application/json; charset=iso-2022-jp\r\nContent-Length: 12', '["\x1B$B$"\x1B(B"]'), '["あ"]', 200],
    ['JSON in another charset', answer('200 OK\r\nContent-Type: application/json; charset=iso-8859-1\r\nContent-Length: 5', Buffer.from('["\xFC"]', 'latin1')), '["ü"]', 200],
  ]) {
    const peer = await playServer(t, [/\r\n\r\n/, data, ...next]);
    const rest = connect(peer.port);
    assert.strictEqual(must(rest, 'FullRequestNoBody', verb, '/'), text, what);
    assert.strictEqual(rest.ResponseStatusCode, status, what);
    assert.strictEqual(must(rest, 'FullRequestNoBody', 'GET', '/'), 'next', what);
  }
  // The end of the connection is the end of these, and the next request makes a new one.
  for (const head of ['HTTP/1.0 200 OK', 'HTTP/1.1 200 OK', 'HTTP/1.1 200 OK\r\nConnection: Close', 'HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 4']) {
    const peer = await playServer(t, [/\r\n\r\n/, `${head}\r\n\r\nbody`], next);
    const rest = connect(peer.port, true);
    assert.strictEqual(must(rest, 'FullRequestNoBody', 'GET', '/'), 'body', head);
    assert.strictEqual(must(rest, 'FullRequestNoBody', 'POST', '/'), 'next', head);
  }
  // Without a length, a body may take its time. Who then says no more has ended it, too.
  const slow = await playServer(t, [/\r\n\r\n/, 'HTTP/1.1 200 OK\r\n\r\n', 600, 'body'], [/\r\n\r\n/, 'HTTP/1.1 200 OK\r\n\r\nbody', Infinity], next);
  const patient = connect(slow.port, true);
  assert.strictEqual(must(patient, 'FullRequestNoBody', 'GET', '/'), 'body');
  patient.IdleTimeoutMs = 1000;
  assert.strictEqual(must(patient, 'FullRequestNoBody', 'GET', '/'), 'body');
  assert.strictEqual(must(patient, 'FullRequestNoBody', 'GET', '/'), 'next');
  // None of these leaves a connection that another request could use.
  for (const [data, why] of [
    ['ICY 200 OK\r\n\r\n', /Unrecognized 1st response line/],
    ['HTTP/1.1 OK\r\n\r\n', /Did not find response status code/],
    [answer('200 OK\r\nTransfer-Encoding: chunked', 'x\r\n'), /size of a chunk is not a number/],
    [answer('200 OK\r\nContent-Length: 5000000000', 'x'), /too large to hold entirely in memory/],
    [answer('200 OK\r\nContent-Length: 4', 'x'), /Failed to read response body/],
    [answer(`200 OK\r\nX: ${'x'.repeat(1100000)}`), /header is too large/],
    [answer('200 OK\r\nContent-Encoding: gzip\r\nContent-Length: 20', packed.subarray(0, 20)), /damaged/],
    [answer(`200 OK\r\nContent-Encoding: gzip\r\nContent-Length: ${bomb.length}`, bomb), /unpacked data are too large/],
  ]) {
    const rest = connect((await playServer(t, [/\r\n\r\n/, data])).port);
    assert.strictEqual(rest.FullRequestNoBody('GET', '/'), null);
    assert.match(rest.LastErrorText, why);
  }
  // A request without an answer shows none of an earlier one.
  const lost = connect((await playServer(t, [/\r\n\r\n/, answer('302 Found\r\nLocation: /a\r\nContent-Length: 0'), /\r\n\r\n/])).port);
  must(lost, 'FullRequestNoBody', 'GET', '/');
  assert.strictEqual(lost.ResponseHdrByName('Location'), '/a');
  assert.strictEqual(lost.FullRequestNoBody('GET', '/'), null);
  assert.deepStrictEqual([lost.ResponseHdrByName('Location'), lost.ResponseHeader, lost.RedirectUrl()], [null, '', null]);
});

test('what a script leaves unread does not reach the next request', async (t) => {
  const rest = connect();
  must(rest, 'SendReqNoBody', 'GET', '/gzip'); // neither header nor body
  must(rest, 'SendReqStringBody', 'POST', '/status/404', 'x');
  assert.strictEqual(rest.ReadResponseHeader(), 404); // no body
  assert.strictEqual(JSON.parse(must(rest, 'FullRequestNoBody', 'GET', '/here')).url, '/here');
  must(rest, 'SendReqSb', 'PUT', '/', builder('sb'));
  assert.strictEqual(rest.ReadResponseHeader(), 200);
  const out = builder('before ');
  must(rest, 'ReadRespSb', out);
  assert.match(out.GetAsString(), /^before {.*"body":"sb"/);
  // A server that says more than it was asked for.
  const peer = await playServer(t, [/\r\n\r\n/, 'HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\naHTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nevil', Infinity],
    [/\r\n\r\n/, 'HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\ngood']);
  const asks = connect(peer.port, true);
  assert.strictEqual(must(asks, 'FullRequestNoBody', 'GET', '/'), 'a');
  assert.strictEqual(must(asks, 'FullRequestNoBody', 'GET', '/'), 'good');
});

test('a request that may have been carried out is not sent twice', async (t) => {
  const ok = [/\r\n\r\n/, 'HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok'];
  for (const [verb, autoReconnect, result] of [['GET', true, 'ok'], ['GET', false, null], ['POST', true, null]]) {
    const peer = await playServer(t, [/\r\n\r\n/], ok);
    const rest = connect(peer.port, autoReconnect);
    assert.strictEqual(rest.FullRequestString(verb, '/', 'body'), result, verb);
    if (verb === 'POST') assert.strictEqual(must(rest, 'FullRequestString', verb, '/', 'body'), 'ok'); // as the script wants
  }
  const peer = await playServer(t, [/\r\n\r\n/], ok), answer = new tolvane.BinData();
  must(connect(peer.port, true), 'FullRequestNoBodyBd', 'GET', '/', answer);
  assert.strictEqual(answer.GetString('utf-8'), 'ok');
});

test('a request is not sent again with the login of the next one', async (t) => {
  const ok = 'HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok';
  const peer = await playServer(t, [/\r\n\r\n/, ok, /\r\n\r\n/, 500], [/\r\n\r\n/, ok]);
  const rest = connect(peer.port, true);
  must(rest, 'SetAuthBasic', 'ann', 'x');
  must(rest, 'FullRequestNoBody', 'GET', '/');
  const task = rest.FullRequestNoBodyAsync('GET', '/ann');
  const ended = finished(task);
  await untilWaiting(task);
  must(rest, 'SetAuthBasic', 'bob', 'x');
  await ended;
  assert.strictEqual(task.TaskSuccess, false);
  assert.strictEqual(must(rest, 'FullRequestNoBody', 'GET', '/bob'), 'ok');
  assert.match(await peer.heard(1), /^GET \/bob /);
});

test('sees an answer that comes before the whole request was sent', async (t) => {
  const refuse = async (peer) => {
    await peer.send('HTTP/1.1 100 Continue\r\n\r\n');
    peer.socket.pause(); // and never reads the rest
    setTimeout(() => peer.send('HTTP/1.1 413 Too much\r\nContent-Length: 3\r\n\r\nbig'), 20);
    return new Promise(() => {});
  };
  const [cert, key] = ['rsa.pem', 'rsa.key'].map((name) => fs.readFileSync(dataFile(`pki/signers/${name}`), 'latin1'));
  const body = 'x'.repeat(3e7);
  for (const tls of [false, true]) {
    for (const asks of [false, true]) {
      const peer = await playServer(t, [...(tls ? [{ tls: { cert, key } }] : []), /\r\n\r\n/, refuse]);
      const rest = connect(peer.port, false, tls);
      if (asks) rest.AddHeader('Expect', '100-continue');
      assert.strictEqual(must(rest, 'FullRequestString', 'PUT', '/', body), 'big');
      assert.strictEqual(rest.ResponseStatusCode, 413);
    }
    // This one takes no more of the request than the client does of the answer.
    const echoPort = freePort();
    const echo = `require('${tls ? 'https' : 'http'}').createServer(${JSON.stringify({ cert, key })}, (req, res) => req.pipe(res)).listen(${echoPort}, '127.0.0.1')`;
    await serve(t, [process.execPath, '-e', echo], { port: echoPort });
    assert.ok(must(connect(echoPort, false, tls), 'FullRequestString', 'PUT', '/', body) === body);
    assert.ok(must(make('Http', { ReadTimeout: 5 }), 'PutText', `${tls ? 'https' : 'http'}://127.0.0.1:${echoPort}`, body, '', '', false, false) === body);
  }
});

test('waits for "100 Continue"', async (t) => {
  const peer = await playServer(t, [/\r\n\r\n$/, 100, 'HTTP/1.1 100 Continue\r\n\r\n', /^body$/, 'HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok', /\r\n\r\n$/, 'HTTP/1.1 417 No\r\nContent-Length: 0\r\n\r\n', Infinity]);
  const rest = connect(peer.port);
  rest.AddHeader('Expect', '100-continue');
  assert.strictEqual(must(rest, 'FullRequestString', 'PUT', '/', 'body'), 'ok');
  assert.strictEqual(rest.FullRequestString('PUT', '/', 'never'), null);
  assert.strictEqual(rest.ResponseStatusCode, 417);
  assert.strictEqual(rest.FullRequestNoBody('GET', '/'), null); // the server may still wait for that body
  assert.doesNotMatch(await peer.heard(), /never/);
});

test('a server that knows no "100 Continue" gets the body all the same', async (t) => {
  const steps = [/\r\n\r\n$/, /body/, 'HTTP/1.1 200 OK\r\nContent-Length: 2\r\nConnection: close\r\n\r\nok'];
  const peer = await playServer(t, steps, steps, steps);
  const rest = connect(peer.port);
  rest.AddHeader('Expect', '100-continue');
  assert.strictEqual(must(rest, 'FullRequestString', 'PUT', '/', 'body'), 'ok');
  const http = new tolvane.Http();
  http.SetRequestHeader('Expect', '100-continue');
  assert.strictEqual(must(http, 'PText', 'POST', `http://127.0.0.1:${peer.port}/`, 'body', 'utf-8', '', false, false).BodyStr, 'ok');
  const upload = make('Upload', { Hostname: '127.0.0.1', Port: peer.port, Path: '/' });
  upload.AddParam('body', 'x');
  must(upload, 'BlockingUpload');
});

test('nothing in a path, a parameter or a field adds to the request', () => {
  const rest = connect();
  const url = (path) => JSON.parse(must(rest, 'FullRequestNoBody', 'GET', path)).url;
  assert.strictEqual(url('/a HTTP/1.1\r\nX: y\r\n\r\nü%20'), '/a%20HTTP/1.1%0D%0AX:%20y%0D%0A%0D%0A%C3%BC%20');
  rest.AddPathParam('{id}', 'x?admin=1#{no}');
  rest.AddPathParam('{no}', '7');
  assert.strictEqual(url('/{id}/{no}?a=1'), '/x%3Fadmin=1%23%7Bno%7D/7?a=1');
  rest.AddPathParam('{id}', '5% a+b&c%2F');
  assert.strictEqual(url('/{id}?{id}'), '/5%25%20a+b&c%2F?5%25%20a%2Bb%26c%2F');
  rest.AddPathParam('{id}', 'x/%2E%2e/y');
  assert.strictEqual(rest.FullRequestNoBody('GET', '/{id}'), null);
  rest.ClearAllPathParams();
  rest.AddQueryParam('a&b=c #', '1');
  assert.strictEqual(url('/'), '/?a%26b%3Dc%20%23=1');
  rest.ClearAllQueryParams();
  must(rest, 'AddQueryParams', 'a+b=c+d');
  assert.strictEqual(url('/?id=1&id=2'), '/?id=1&id=2&a%20b=c%20d');
  rest.AddHeader('X-A', 'a\r\nX-B: b');
  const { headers } = JSON.parse(must(rest, 'FullRequestNoBody', 'GET', '/'));
  assert.ok(headers['x-a'] && !headers['x-b']);
  assert.strictEqual(rest.FullRequestNoBody('GET / HTTP/1.1\r\nX: y\r\n\r\nGET', '/'), null);
  assert.strictEqual(rest.AddHeader('X C: y', 'z'), false);
});

test('the login that is set last counts, and none stays behind', () => {
  const az = { AccessKey: 'YWJj', Account: 'a', Service: 'Blob', Scheme: 'SharedKey' }, oauth = { ConsumerKey: 'k', ConsumerSecret: 's', SignatureMethod: 'HMAC-SHA1' };
  const logins = {
    Basic: (r) => r.SetAuthBasic('joe', 'pw'),
    'Bearer a': (r) => r.SetAuthOAuth2(make('OAuth2', { AccessToken: 'a' })),
    'Bearer b': (r) => r.SetAuthAzureAD(make('AuthAzureAD', { AccessToken: 'b' })),
    'Bearer c': (r) => r.SetAuthGoogle(make('AuthGoogle', { AccessToken: 'c' })),
    'AWS4-HMAC-SHA256': (r) => r.SetAuthAws(make('AuthAws', { AccessKey: 'a', SecretKey: 'b' })),
    'SharedKey a:': (r) => r.SetAuthAzureStorage(make('AuthAzureStorage', az)),
    SharedAccessSignature: (r) => r.SetAuthAzureSas(make('AuthAzureSAS', { AccessKey: 'YWJj', StringToSign: 'a' })),
    'OAuth ': (r) => r.SetAuthOAuth1(make('OAuth1', oauth), false),
    'in the query': (r) => r.SetAuthOAuth1(make('OAuth1', oauth), true),
    'Own field': (r) => { r.Authorization = 'Own field'; },
    none: (r) => r.SetAuthBasic('', ''),
  };
  const rest = connect();
  const seen = () => {
    const { url, headers } = JSON.parse(must(rest, 'FullRequestNoBody', 'GET', '/'));
    return `${url.includes('oauth_signature') ? 'in the query' : ''}${headers.authorization ?? ''}` || 'none';
  };
  for (const first of Object.values(logins)) {
    for (const [name, set] of Object.entries(logins)) {
      first(rest);
      seen();
      set(rest);
      assert.ok(seen().startsWith(name), `${seen()} is not ${name}`);
    }
  }
  logins['in the query'](rest);
  must(rest, 'ClearAuth');
  assert.strictEqual(JSON.parse(must(rest, 'FullRequestNoBody', 'GET', '/')).url, '/');
});

test('a request is what it says itself, whatever the last one was', () => {
  const rest = connect();
  rest.AddQueryParam('a', '1');
  must(rest, 'FullRequestFormUrlEncoded', 'POST', '/');
  rest.PartSelector = '1';
  must(rest, 'SetMultipartBodyString', 'x');
  rest.PartSelector = '';
  must(rest, 'FullRequestMultipart', 'POST', '/');
  const { url, headers } = JSON.parse(must(rest, 'FullRequestString', 'POST', '/', '{}'));
  assert.deepStrictEqual([url, headers['content-type']], ['/?a=1', undefined]);

  // A host is taken out of a URL, and has no port.
  for (const host of ['http://127.0.0.1/', `127.0.0.1:${port}`, `http://127.0.0.1:${port}/x`]) {
    const other = new tolvane.Rest();
    must(other, 'Connect', host, port, false, false);
    assert.strictEqual(JSON.parse(must(other, 'FullRequestNoBody', 'GET', '/')).headers.host, `127.0.0.1:${port}`);
  }

  // A file goes up whole, whatever was read of it before.
  const source = make('Stream', { SourceFile: dir('parts', '0123456789'), SourceFilePartSize: 4 });
  const sent = () => JSON.parse(must(rest, 'FullRequestStream', 'PUT', '/', source)).body;
  const parts = [0, 1, 2, 2].map((part) => { source.SourceFilePart = part; return sent(); });
  assert.deepStrictEqual(parts, ['0123', '4567', '89', '89']);
  source.SourceFilePartSize = 0;
  for (const text of ['abc', 'long'.repeat(50000)]) {
    source.SourceFile = dir('other', text);
    source.ReadNBytes(2);
    assert.ok(sent() === text);
  }
  const text = stream('once');
  must(rest, 'FullRequestStream', 'PUT', '/', text);
  assert.strictEqual(rest.FullRequestStream('PUT', '/', text), null); // and not an empty one
});

test('an upload keeps its file when the script sets the next one', async () => {
  const rest = connect(), source = make('Stream', { SourceFile: dir('up/1', 'a'.repeat(2e7)) });
  const task = rest.FullRequestStreamAsync('PUT', '/', source), end = finished(task);
  while (source.NumReceived === 0) task.SleepMs(1);
  source.SourceFile = dir('up/2', 'b');
  await end;
  assert.ok(JSON.parse(task.GetResultString()).body === 'a'.repeat(2e7));
  assert.strictEqual(JSON.parse(must(rest, 'FullRequestStream', 'PUT', '/', source)).body, 'b');
});

test('secrets in paths, parts and documents stay out of the log', () => {
  const rest = connect();
  rest.VerboseLogging = true;
  let logs = '';
  const run = (method, ...args) => { must(rest, method, ...args); logs += rest.LastErrorText; };
  run('AddPathParam', '{token}', 'hush/1');
  run('FullRequestNoBody', 'GET', '/a/{token}');
  rest.PartSelector = '1';
  run('AddHeader', 'Content-Disposition', 'form-data; name="user[password]"');
  run('SetMultipartBodyString', 'hush/2');
  rest.PartSelector = '';
  run('FullRequestMultipart', 'POST', '/');
  rest.AddHeader('Content-Type', 'text/xml');
  run('FullRequestString', 'POST', '/', '<a><Password>hush/3</Password></a>');
  assert.doesNotMatch(logs, /hush/);
});

test('tells how far it is, and can be stopped', () => {
  const rest = connect();
  const percent = [];
  rest.PercentDone = (n) => percent.push(n) && false;
  const check = (what) => {
    assert.ok(percent.length > 2 && percent.at(-1) === 100 && percent.every((n, i) => !i || n > percent[i - 1]), `${what}: ${percent}`);
    percent.length = 0;
  };
  must(rest, 'FullRequestNoBody', 'GET', '/file/');
  check('down');
  rest.PercentDoneOnSend = true;
  must(rest, 'FullRequestBinary', 'PUT', '/status/200', Buffer.alloc(3e6));
  check('up');
  Object.assign(rest, { HeartbeatMs: 20, AbortCheck: () => true });
  assert.strictEqual(rest.FullRequestNoBody('GET', '/slow/5000'), null);
  assert.match(rest.LastErrorText, /[Aa]borted/);
});

test('answers into streams', async () => {
  const rest = connect();
  const sink = () => make('Stream', { SinkFile: dir('sink') });
  must(rest, 'SetResponseBodyStream', -200, true, sink());
  assert.strictEqual(must(rest, 'FullRequestNoBody', 'GET', '/file/'), 'OK');
  assert.ok(fs.readFileSync(dir('sink')).equals(file));
  assert.strictEqual(must(rest, 'FullRequestNoBody', 'GET', '/status/404'), 'page 404');
  // One after the other, and an empty one is no reason to keep the last.
  const same = sink();
  must(rest, 'SetResponseBodyStream', 200, false, same);
  for (const [path, text] of [['/file/', `${file}`], ['/gzip', `${file}`], ['/image', '\x89PNG'], ['/drop', '']]) {
    assert.strictEqual(must(rest, 'FullRequestNoBody', 'GET', path), 'OK');
    assert.strictEqual(fs.readFileSync(dir('sink'), 'latin1'), Buffer.from(text).toString('latin1'), path);
  }
  rest.ClearResponseBodyStream();
  // A script reads what a task receives.
  must(rest, 'SendReqNoBody', 'GET', '/file/');
  assert.strictEqual(rest.ReadResponseHeader(), 200);
  const pipe = new tolvane.Stream();
  const task = finished(rest.ReadRespBodyStreamAsync(pipe, true));
  let text = '';
  while (!pipe.EndOfStream) text += pipe.ReadString() ?? '';
  assert.ok((await task).GetResultBool());
  assert.strictEqual(text, file.toString());
});

test('events come until the server closes or the script has enough', async (t) => {
  const head = 'HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n\r\n';
  const peer = await playServer(t, [/\r\n\r\n/, `${head}data: 1\n`, 50, '\ndata: 2\n\n'], [/\r\n\r\n/, `${head}data: 3\n\n`, Infinity],
    [/\r\n\r\n/, `${head}data: 4\n\ndata: 5\n\n`, Infinity], [/\r\n\r\n/, head, Infinity]);
  const rest = connect(peer.port, true);
  const read = (events) => {
    must(rest, 'SendReqNoBody', 'GET', '/');
    assert.strictEqual(rest.ReadResponseHeader(), 200);
    return rest.ReadRespBodyStreamAsync(events, false);
  };
  const events = new tolvane.Stream();
  await finished(read(events));
  assert.strictEqual(events.ReadString(), 'data: 1\r\n\r\ndata: 2\r\n\r\n');
  const more = new tolvane.Stream();
  const task = read(more);
  const done = finished(task);
  assert.strictEqual(more.ReadUntilMatch('\r\n\r\n'), 'data: 3\r\n\r\n');
  task.Cancel();
  await done;
  rest.IdleTimeoutMs = 500; // a text ends with the silence of the server
  assert.strictEqual(must(rest, 'FullRequestNoBody', 'GET', '/'), 'data: 4\r\n\r\ndata: 5\r\n\r\n');
  must(rest, 'SendReqNoBody', 'GET', '/');
  assert.strictEqual(rest.ReadResponseHeader(), 200);
  must(rest, 'Disconnect', 10);
  assert.strictEqual(rest.ReadRespBodyString(), null);
});

test('Disconnect ends a request that waits, and others wait for their turn', async (t) => {
  const peer = await playServer(t, [/\r\n\r\n/, 300, 'HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\none', /\r\n\r\n/, 'HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\ntwo', /\r\n\r\n/, Infinity]);
  const rest = connect(peer.port);
  const first = finished(rest.FullRequestNoBodyAsync('GET', '/1'));
  const second = finished(rest.FullRequestNoBodyAsync('GET', '/2'));
  assert.strictEqual(rest.DebugMode, false); // needs no turn
  assert.deepStrictEqual([(await first).GetResultString(), (await second).GetResultString()].sort(), ['one', 'two']);
  const third = rest.FullRequestNoBodyAsync('GET', '/3'), waiting = finished(third);
  await untilWaiting(third);
  const start = Date.now();
  must(rest, 'Disconnect', 100);
  assert.ok(Date.now() - start < 3000);
  assert.strictEqual((await waiting).TaskSuccess, false);
});

test('logins go where they are safe, and into no log', () => {
  const rest = make('Rest', { DebugMode: true, VerboseLogging: true });
  must(rest, 'SetAuthBasic', 'joe', 'Secret1');
  rest.AddQueryParam('client_secret', 'Secret2');
  rest.AddHeader('X-A', 'a');
  rest.AddHeader('Accept', '*/*');
  assert.strictEqual(must(rest, 'FullRequestFormUrlEncoded', 'POST', '/token'), '');
  assert.strictEqual(rest.ResponseStatusCode, 201);
  const request = new tolvane.BinData();
  must(rest, 'GetLastDebugRequest', request);
  const login = Buffer.from('joe:Secret1').toString('base64');
  assert.strictEqual(request.GetString('utf-8'), `POST /token HTTP/1.1\r\nAccept: */*\r\nX-A: a\r\nContent-Type: application/x-www-form-urlencoded\r\nContent-Length: 21\r\nHost: api.example.com\r\nAuthorization: Basic ${login}\r\n\r\nclient_secret=Secret2`);
  assert.strictEqual(rest.Authorization, `Basic ${login}`);
  assert.doesNotMatch(rest.LastErrorText, new RegExp(`Secret|${login}`));
  for (const [method, name] of [['SetAuthOAuth2', 'OAuth2'], ['SetAuthGoogle', 'AuthGoogle'], ['SetAuthAzureAD', 'AuthAzureAD']]) {
    must(rest, 'ClearAuth');
    assert.strictEqual(rest.Authorization, '');
    const tokens = new tolvane[name]();
    must(rest, method, tokens);
    assert.strictEqual(rest.FullRequestNoBody('GET', '/'), null); // no token yet
    tokens.AccessToken = 'Secret3';
    must(rest, 'FullRequestNoBody', 'GET', '/');
    assert.strictEqual(rest.Authorization, 'Bearer Secret3');
    assert.doesNotMatch(rest.LastErrorText, /Secret/);
  }
});

test('settings for Amazon follow the host, but not the name of a bucket', async (t) => {
  for (const [host, scope] of [
    ['backup-us-east-1.s3.eu-west-1.amazonaws.com', 'eu-west-1/s3'], ['logs.us-east-1.a.test.s3-eu-west-1.amazonaws.com', 'eu-west-1/s3'],
    ['logs.us-west-2.amazonaws.com', 'us-west-2/logs'], ['search-a.us-west-2.es.amazonaws.com', 'us-west-2/s3'],
    ['email.us-west-2.amazonaws.com', 'us-west-2/ses'], ['us-west-2.s3.amazonaws.com', 'eu-west-1/s3'],
  ]) {
    const proxy = await playServer(t, [/^CONNECT [^]*\r\n\r\n/, 'HTTP/1.1 200 OK\r\n\r\n', /^GET [^]*\r\n\r\n/, 'HTTP/1.1 204 None\r\n\r\n']);
    const socket = make('Socket', { HttpProxyHostname: '127.0.0.1', HttpProxyPort: proxy.port });
    must(socket, 'Connect', host, 80, false, 5000);
    const rest = make('Rest', { IdleTimeoutMs: 5000 });
    must(rest, 'SetAuthAws', make('AuthAws', { AccessKey: 'a', SecretKey: 'b', Region: 'eu-west-1', ServiceName: 's3' }));
    must(rest, 'UseConnection', socket, false);
    must(rest, 'FullRequestNoBody', 'GET', '/');
    assert.ok(rest.Authorization.includes(`/${scope}/aws4_request`), `${host}: ${rest.Authorization}`);
  }

  // Several objects share them.
  const settings = make('AuthAws', { AccessKey: 'a', SecretKey: 'b', Region: 'us-east-2', ServiceName: 's3' });
  const signers = [];
  for (const host of ['s3.eu-west-1.amazonaws.com', 's3.amazonaws.com', 'logs.us-west-2.amazonaws.com']) {
    const proxy = await playServer(t, [/^CONNECT [^]*\r\n\r\n/, 'HTTP/1.1 200 OK\r\n\r\n', Infinity]);
    const socket = make('Socket', { HttpProxyHostname: '127.0.0.1', HttpProxyPort: proxy.port });
    must(socket, 'Connect', host, 80, false, 5000);
    const rest = make('Rest', { DebugMode: true });
    must(rest, 'SetAuthAws', settings);
    must(rest, 'UseConnection', socket, false);
    signers.push(rest);
  }
  const scopes = () => signers.map((rest) => must(rest, 'SendReqNoBody', 'GET', '/') && rest.Authorization.match(/\d\/(.*)\/aws4/)[1]);
  assert.deepStrictEqual(scopes(), ['eu-west-1/s3', 'us-east-2/s3', 'us-west-2/logs']);
  settings.Region = 'own';
  assert.deepStrictEqual(scopes(), ['own/logs', 'own/logs', 'own/logs']);
});

test('a proxy on this machine gets no password to pass on in the clear', async (t) => {
  for (const [Host, isSent] of [['shop.test', false], ['localhost:8080', true]]) {
    const proxy = await playServer(t, [/^GET http:[^]*\r\n\r\n/, 'HTTP/1.1 204 None\r\n\r\n']);
    const socket = make('Socket', { HttpProxyHostname: '127.0.0.1', HttpProxyPort: proxy.port, HttpProxyForHttp: true });
    must(socket, 'Connect', '127.0.0.1', proxy.port, false, 5000);
    const rest = make('Rest', { IdleTimeoutMs: 5000 });
    must(rest, 'UseConnection', socket, false);
    rest.Host = Host;
    must(rest, 'SetAuthBasic', 'joe', 'Secret1');
    must(rest, 'FullRequestNoBody', 'GET', '/');
    assert.strictEqual((await proxy.heard()).includes('Authorization: Basic'), isSent, Host);
  }
});

test('a Socket lends its connection', async (t) => {
  const tlsPort = freePort();
  await serve(t, ['openssl', 's_server', '-accept', tlsPort, '-cert', dataFile('tls/server.pem'), '-key', dataFile('tls/peer.key'), '-www', '-quiet'], { port: tlsPort });
  const socket = make('Socket', { MaxReadIdleMs: 5000 }), rest = make('Rest', { IdleTimeoutMs: 5000 });
  assert.strictEqual(rest.UseConnection(socket, true), false);
  must(socket, 'Connect', '127.0.0.1', tlsPort, true, 5000);
  must(rest, 'UseConnection', socket, true);
  must(rest, 'SetAuthBasic', 'joe', 'pw');
  for (let i = 0; i < 2; ++i) { // the server closes each time
    assert.match(must(rest, 'FullRequestNoBody', 'GET', '/'), /Ciphers supported/);
  }
  assert.match(rest.LastRequestHeader, /^Authorization: Basic /m);
  must(socket, 'Connect', '127.0.0.1', port, false, 5000);
  const taker = make('Socket');
  must(taker, 'TakeConnection', socket);
  must(rest, 'UseConnection', taker, false);
  const { url, headers } = JSON.parse(must(rest, 'FullRequestNoBody', 'GET', '/x'));
  assert.deepStrictEqual([url, headers.host], ['/x', `127.0.0.1:${port}`]);
});

test('where a redirect leads', async (t) => {
  for (const [to, url] of [['/next?a=1#token=x&b', 'http://127.0.0.1:PORT/next?a=1#token=x&b'], ['next', 'http://127.0.0.1:PORT/next'], ['//cdn/x', 'http://cdn/x'], ['https://h:8443/y', 'https://h:8443/y']]) {
    const peer = await playServer(t, [/\r\n\r\n/, `HTTP/1.1 302 Found\r\nContent-Length: 0\r\nLocation: ${to}\r\n\r\n`]);
    const rest = connect(peer.port);
    must(rest, 'FullRequestNoBody', 'GET', '/');
    const target = must(rest, 'RedirectUrl');
    const { protocol, hostname, pathname, search, hash } = new URL(url.replace('PORT', peer.port));
    assert.deepStrictEqual([target.Ssl, target.Host, target.PathWithQueryParams, target.Frag], [protocol === 'https:', hostname, pathname + search, hash.slice(1)]);
    assert.strictEqual(must(rest, 'ResponseHdrByName', 'location'), to);
    assert.deepStrictEqual([rest.NumResponseHeaders, rest.ResponseHdrName(1), rest.ResponseHdrValue(1)], [2, 'Location', to]);
  }
});
