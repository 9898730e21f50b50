'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const http = require('node:http');
const net = require('node:net');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');

const dir = scratch();
const requestWith = (settings) => Object.assign(new tolvane.HttpRequest(), settings);

// What Node's server makes of the request: verb, URL, fields and body.
async function received(request) {
  must(request, 'GenerateRequestFile', dir('request'));
  return new Promise((resolve, reject) => {
    const requests = [];
    const server = http.createServer({ requireHostHeader: true }, async (req, res) => {
      const chunks = await req.toArray();
      requests.push({ verb: req.method, url: req.url, headers: req.headers, body: Buffer.concat(chunks) });
      res.end();
    });
    server.on('clientError', (error, socket) => socket.destroy() && reject(error));
    server.listen(0, '127.0.0.1', () => {
      const client = net.connect(server.address().port, '127.0.0.1');
      client.end(fs.readFileSync(dir('request')));
      client.resume().on('close', () => {
        server.close();
        requests.length === 1 ? resolve(requests[0]) : reject(new Error(`the server saw ${requests.length} requests`));
      });
    });
  });
}

const formOf = async ({ headers, body }) => {
  const response = new Response(body, { headers: { 'Content-Type': headers['content-type'] } });
  return [...(await response.formData())];
};

test('HttpRequest normalizes what it is given', () => {
  const request = new tolvane.HttpRequest();
  assert.deepStrictEqual([request.HttpVerb, request.Path, request.HttpVersion, request.Charset], ['GET', '/', '1.1', 'utf-8']);
  for (const [property, value, expected] of [
    ['HttpVerb', '  ', 'GET'],
    ['HttpVerb', ' post ', 'post'],
    ['Path', 'a/b', '/a/b'],
    ['Path', '\\a\\b', '/a/b'],
    ['Path', '', '/'],
    ['ContentType', ' text/xml; charset=utf-8', 'text/xml'],
  ]) {
    request[property] = value;
    assert.strictEqual(request[property], expected, value);
  }
  request.AddHeader('Host', 'h.test');
  request.AddHeader('X-Empty', '');
  request.AddHeader('content-length', '5');
  assert.deepStrictEqual([request.NumHeaderFields, request.GetHeaderField('HOST'), request.GetHeaderName(0)], [1, 'h.test', 'X-Empty']);
  must(request, 'RemoveHeader', 'x-empty');
  assert.strictEqual(request.NumHeaderFields, 0);
  request.AddParam(' a\tb ', 'x');
  assert.strictEqual(request.GetParamName(0), 'ab');
  assert.strictEqual(request.GetParam('AB'), 'x');
  request.RemoveParam('AB');
  assert.strictEqual(request.NumParams, 1);
});

test('HttpRequest takes the parameters of a URL', () => {
  const request = new tolvane.HttpRequest();
  request.AddParam('old', '1');
  request.SetFromUrl('http://joe:pw@h/p?a%20b=x%26y&c&d%26=%20x#f');
  const { Path, NumParams } = request;
  assert.deepStrictEqual([Path, NumParams, request.GetParam('d&'), request.GetParam('c')], ['/p', 3, ' x', '']);
  request.AddParam('c', '');
  assert.strictEqual(must(request, 'GetUrlEncodedParams'), 'a+b=x%26y&c&d%26=%20x&c=');
  assert.doesNotMatch(request.LastErrorText, /pw/);
});

test('HttpRequest sends parameters where the verb wants them', async () => {
  for (const [settings, url, body, type, length] of [
    [{ HttpVerb: 'GET', Path: '/p' }, '/p?a=1&b=x%20y%C3%A9', '', undefined, undefined],
    [{ HttpVerb: 'POST', Path: '/a b?q=c d' }, '/a%20b?q=c+d', 'a=1&b=x%20y%C3%A9', 'application/x-www-form-urlencoded', '17'],
    [{ HttpVerb: 'DELETE' }, '/?a=1&b=x%20y%C3%A9', '', undefined, '0'],
    [{ HttpVerb: 'POST', Charset: 'iso-8859-1', ContentType: 'application/x-www-form-urlencoded', SendCharset: true },
      '/', 'a=1&b=x%20y%E9', 'application/x-www-form-urlencoded; charset=iso-8859-1', '14'],
    [{ HttpVerb: 'POST', ContentType: 'text/plain' }, '/', '1', 'text/plain', '1'],
    [{ HttpVerb: 'PUT', ContentType: 'application/x' }, '/', 'a=1&b=x yé', 'application/x', '11'],
    [{ HttpVerb: 'GET', ContentType: 'application/x' }, '/?a=1&b=x%20y%C3%A9', '', undefined, undefined],
  ]) {
    const request = requestWith(settings);
    request.AddParam('a', '1');
    request.AddParam('b', 'x yé');
    const got = await received(request);
    assert.deepStrictEqual(
      [got.verb, got.url, got.body.toString(), got.headers['content-type'], got.headers['content-length'], got.headers.host],
      [settings.HttpVerb, url, body, type, length, 'domain'], JSON.stringify(settings));
    assert.strictEqual(request.NumParams, 2);
  }
});

test('HttpRequest uploads forms that a server reads', async () => {
  const request = requestWith({ HttpVerb: 'post' });
  const file = dir('sub/ä.txt', 'from disk');
  request.AddParam('text', 'é"');
  must(request, 'AddFileForUpload', 'file', file);
  must(request, 'AddBytesForUpload2', 'a"b', 'C:\\x\\q".bin', Buffer.from([0, 13, 10, 255]), 'application/x; q=1');
  must(request, 'AddStringForUpload', 'latin', 'l.html', 'é', 'iso-8859-1');
  must(request, 'AddBdForUpload', 'empty', 'none', new tolvane.BinData(), '');
  must(request, 'AddSubHeader', 0, 'X-Note', 'y');
  must(request, 'AddSubHeader', 0, 'content-type', 'application/json');
  must(request, 'AddSubHeader', 1, 'Content-Type', 'text/csv');
  assert.strictEqual(request.AddSubHeader(9, 'X', 'y'), false);
  const got = await received(request);
  const form = await formOf(got);
  assert.deepStrictEqual(form.map(([name, part]) => [name, part.name, part.type]), [
    ['text', undefined, undefined], ['file', 'ä.txt', 'text/csv'], ['a"b', 'q".bin', 'application/x; q=1'],
    ['latin', 'l.html', 'text/html'], ['empty', 'none', 'application/octet-stream'],
  ]);
  assert.strictEqual(form[0][1], 'é"');
  const contents = await Promise.all(form.slice(1).map(async ([, part]) => Buffer.from(await part.arrayBuffer()).toString('latin1')));
  assert.deepStrictEqual(contents, ['from disk', '\0\r\n\xff', '\xe9', '']);
  assert.match(got.body.toString(), /name="text"\r\nContent-Type: application\/json\r\nX-Note: y\r\n\r\n/);

  fs.rmSync(file);
  assert.strictEqual(request.GenerateRequestText(), null);
  // A boundary of one's own may stand in either place.
  for (const settings of [{ Boundary: 'xyz' }, { ContentType: 'multipart/form-data; boundary="xyz"' }]) {
    const own = requestWith({ HttpVerb: 'POST', ContentType: 'multipart/form-data', ...settings });
    own.AddHeader('Content-Type', settings.ContentType || 'multipart/form-data');
    own.AddParam('a', 'b');
    assert.deepStrictEqual(await formOf(await received(own)), [['a', 'b']]);
  }
});

test('HttpRequest sends bodies from memory and from files', async () => {
  const text = dir('body.txt', '0123456789');
  const put = (...call) => {
    const request = requestWith({ HttpVerb: 'PUT' });
    must(request, ...call);
    return request;
  };
  const builder = new tolvane.StringBuilder();
  builder.Append('é');
  for (const [request, body] of [
    [put('LoadBodyFromString', 'é', 'utf-8'), 'c3a9'],
    [put('LoadBodyFromString', 'é', 'iso-8859-1'), 'e9'],
    [put('LoadBodyFromSb', builder, 'bom-utf-8'), 'efbbbfc3a9'],
    [put('LoadBodyFromBytes', Buffer.from('a\0')), '6100'],
    [put('LoadBodyFromFile', text), '30313233343536373839'],
    [put('StreamBodyFromFile', text), '30313233343536373839'],
    [put('StreamChunkFromFile', text, '2', '3'), '323334'],
    [put('StreamChunkFromFile', text, '8', '4294967295'), '3839'],
  ]) {
    const got = await received(request);
    assert.strictEqual(got.body.toString('hex'), body);
    assert.strictEqual(got.headers['content-length'], `${body.length / 2}`);
  }
  const request = put('LoadBodyFromBytes', Buffer.from('kept'));
  assert.strictEqual(request.LoadBodyFromFile(dir('missing')), false);
  assert.strictEqual(request.StreamChunkFromFile(text, '0', '4294967296'), false);
  assert.match(request.GenerateRequestText(), /\r\n\r\nkept$/);
  assert.strictEqual(put('StreamBodyFromFile', dir('missing')).GenerateRequestText(), null); // and not an empty body
});

// Whatever a script passes on from its users: one request arrives, with no field that it didn't set.
test('HttpRequest adds no line and no second request', async () => {
  const evil = 'x\r\nEvil: 1\r\n\r\nGET /second HTTP/1.1\r\nHost: h\r\n\r\n';
  const request = requestWith({ HttpVerb: 'POST', ContentType: evil, Charset: evil, SendCharset: true, Path: evil });
  request.AddHeader('Host', evil);
  request.AddHeader('X-Value', evil);
  request.AddHeader('X Name\r\nEvil', 'v');
  request.AddParam(evil, evil);
  let got = await received(request);
  assert.strictEqual(got.headers.evil, undefined);
  const form = requestWith({ HttpVerb: 'POST', ContentType: 'multipart/form-data', Boundary: evil });
  must(form, 'AddBytesForUpload2', evil, evil, Buffer.from('v'), evil);
  must(form, 'AddSubHeader', 0, 'X-Sub', evil);
  got = await received(form);
  assert.strictEqual(got.headers.evil, undefined);
  assert.doesNotMatch(got.body.toString(), /^Evil: 1/m);
  assert.strictEqual(requestWith({ HttpVerb: 'GET / HTTP/1.1\r\nEvil: 1\r\nX:' }).GenerateRequestText(), null);
  const version = requestWith({ HttpVersion: '1.1\r\nEvil: 1' }).GenerateRequestText();
  assert.doesNotMatch(version, /^Evil/m);
});

test('HttpRequest shows and takes its whole header', async () => {
  const request = requestWith({ EntireHeader: 'X-A: 1\r\n 2\r\nhost: own.test\r\nAccept: a/b\r\nUser-Agent: me\r\nTransfer-Encoding: chunked\r\n' });
  assert.match(request.EntireHeader, /^Host: own.test\r\nUser-Agent: me\r\nAccept: a\/b\r\nX-A: 1 2\r\n$/);
  const got = await received(request);
  assert.deepStrictEqual(got.headers, { host: 'own.test', 'user-agent': 'me', accept: 'a/b', 'x-a': '1 2' });
  request.EntireHeader += 'X-B: 1\r\n';
  assert.strictEqual((await received(request)).headers.host, 'own.test');
  request.EntireHeader = 'X-A: 1';
  assert.strictEqual((await received(request)).headers.host, 'domain');
});

test('HttpRequest signs for a marketplace', () => {
  const request = requestWith({ HttpVerb: 'POST', Path: '/Orders' });
  request.AddParam('B', 'x y');
  request.AddParam('A', 'é~');
  for (let i = 0; i < 2; i++) must(request, 'AddMwsSignature', 'mws.test', 'key');
  assert.deepStrictEqual([request.NumParams, request.GetParamName(2), request.GetParamName(3)], [4, 'Timestamp', 'Signature']);
  const toSign = `POST\nmws.test\n/Orders\nA=%C3%A9~&B=x%20y&Timestamp=${encodeURIComponent(request.GetParam('Timestamp'))}`;
  assert.strictEqual(request.GetParam('Signature'), crypto.createHmac('sha256', 'key').update(toSign).digest('base64'));
});
