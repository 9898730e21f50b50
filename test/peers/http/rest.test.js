'use strict';
// Rest against servers, and signatures as others make them.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const aws4 = require('aws4');
const OAuth = require('oauth-1.0a');
const { tolvane, scratch, run, must, freePort, serve, lacks } = require('../../support');

const dir = scratch();
const make = (name, settings) => Object.assign(new tolvane[name](), settings);
const program = (name) => `${__dirname}/../../../node_modules/.bin/${name}`;
function connect(port) {
  const rest = make('Rest', { IdleTimeoutMs: 10000 });
  must(rest, 'Connect', '127.0.0.1', port, false, true);
  return rest;
}
const request = (rest, kind, ...args) => [must(rest, `FullRequest${kind}`, ...args), rest.ResponseStatusCode];
const text = (content) => {
  const stream = new tolvane.Stream();
  stream.SetSourceString(content, 'utf-8');
  return stream;
};

test('files in a store like that of Amazon', async (t) => {
  const port = freePort();
  await serve(t, [process.execPath, program('s3rver'), '-d', dir('s3'), '-a', '127.0.0.1', '-p', port, '--configure-bucket', 'box'], { port });
  for (const SignatureVersion of [4, 2]) { // the server checks only the signatures of version 2
    const rest = connect(port);
    must(rest, 'SetAuthAws', make('AuthAws', { AccessKey: 'S3RVER', SecretKey: 'S3RVER', ServiceName: 's3', SignatureVersion }));
    if (SignatureVersion === 2) rest.AddHeader('x-amz-date', new Date().toUTCString());
    assert.deepStrictEqual(request(rest, 'String', 'PUT', '/box/a b/ü.txt', 'grüße'), ['', 200]);
    assert.deepStrictEqual(request(rest, 'NoBody', 'GET', '/box/a b/ü.txt'), ['grüße', 200]);
    assert.deepStrictEqual(request(rest, 'Stream', 'PUT', '/box/streamed', text('from a stream')), ['', 200]);
    assert.deepStrictEqual(request(rest, 'NoBody', 'GET', '/box/streamed'), ['from a stream', 200]);
    rest.AddQueryParam('prefix', 'a b/');
    assert.match(must(rest, 'FullRequestNoBody', 'GET', '/box'), /<Key>a b\/ü.txt<\/Key>/);
    rest.ClearAllQueryParams();
    assert.deepStrictEqual(request(rest, 'NoBody', 'DELETE', '/box/streamed'), ['', 204]);
    assert.match(must(rest, 'FullRequestNoBody', 'POST', '/box/large?uploads'), /<UploadId>/);
  }
});

test('requests to Amazon, as aws4 signs them', () => {
  for (const [service, verb, path, query, body] of [
    ['s3', 'PUT', '/box/a%20b', { x: '1 +&', A: '' }, 'body'],
    ['dynamodb', 'POST', '/', {}, '{"TableName":"t"}'],
    ['execute-api', 'GET', '/v1/a%20b/ü', { q: 'ü' }, ''],
  ]) {
    const rest = make('Rest', { DebugMode: true, Host: `${service}.eu-west-1.amazonaws.com` });
    const keys = { AccessKey: 'AKID', SecretKey: 'secret' };
    must(rest, 'SetAuthAws', make('AuthAws', { ...keys, ServiceName: service, Region: 'eu-west-1' }));
    for (const [name, value] of Object.entries(query)) rest.AddQueryParam(name, value);
    if (body) rest.AddHeader('Content-Type', 'application/json');
    must(rest, 'FullRequestString', verb, path, body);
    const fields = Object.fromEntries(rest.LastRequestHeader.trim().split('\r\n').map((line) => line.split(/: (.*)/)));
    const signed = fields.Authorization.match(/SignedHeaders=([^,]*)/)[1].split(';');
    const headers = Object.fromEntries(Object.entries(fields).filter(([name]) => signed.includes(name.toLowerCase())));
    const theirs = aws4.sign({ service, region: 'eu-west-1', method: verb, path: rest.LastRequestStartLine.split(' ')[1], headers, body, extraHeadersToIgnore: { 'content-length': true } },
      { accessKeyId: keys.AccessKey, secretAccessKey: keys.SecretKey });
    assert.strictEqual(fields.Authorization.replaceAll(',', ', '), theirs.headers.Authorization, service);
    assert.strictEqual(fields['x-amz-content-sha256'], crypto.createHash('sha256').update(body).digest('hex'));
  }
  const rest = make('Rest', { DebugMode: true, Host: 's3.amazonaws.com' });
  must(rest, 'SetAuthAws', make('AuthAws', { AccessKey: 'a', SecretKey: 'b', PrecomputedSha256: 'UNSIGNED-PAYLOAD' }));
  must(rest, 'FullRequestString', 'PUT', '/a', 'body');
  assert.match(rest.LastRequestHeader, /x-amz-content-sha256: UNSIGNED-PAYLOAD/);
});

test('OAuth 1.0a in the header, in the query and in a form', () => {
  const consumer = { key: 'ck', secret: 'cs' }, token = { key: 'tk', secret: 'ts' };
  for (const [inQuery, kind, ...ownForm] of [
    [false, 'NoBody'], [true, 'NoBody'], [false, 'FormUrlEncoded'], [true, 'FormUrlEncoded'], [false, 'String', 'status=a+b%26c=%C3%BC'],
  ]) {
    const rest = make('Rest', { DebugMode: true });
    if (ownForm.length) rest.AddHeader('Content-Type', 'application/x-www-form-urlencoded');
    rest.Connect('api.test', 1, true, false); // nobody is there, but the host counts
    must(rest, 'SetAuthOAuth1', make('OAuth1', { ConsumerKey: 'ck', ConsumerSecret: 'cs', Token: 'tk', TokenSecret: 'ts', SignatureMethod: 'HMAC-SHA1', OauthVersion: '1.0' }), inQuery);
    for (let i = 0; i < 2; ++i) { // the second one signs anew
      rest.AddQueryParam('status', 'a b&c=ü');
      must(rest, `FullRequest${kind}`, 'POST', '/1/update?x=y z', ...ownForm);
      const sent = new tolvane.BinData();
      rest.GetLastDebugRequest(sent);
      const [head, body] = sent.GetString('utf-8').split('\r\n\r\n');
      const params = Object.fromEntries([...new URL(head.split(' ')[1], 'https://api.test').searchParams, ...new URLSearchParams(body)]);
      if (!inQuery) for (const [, name, value] of head.match(/^Authorization: OAuth (.*)$/m)[1].matchAll(/(\w+)="([^"]*)"/g)) params[name] = decodeURIComponent(value);
      const data = Object.fromEntries(Object.entries(params).filter(([name]) => !name.startsWith('oauth_')));
      assert.deepStrictEqual(data, { status: 'a b&c=ü', x: 'y z' });
      const oauth = new OAuth({ consumer, signature_method: 'HMAC-SHA1', hash_function: (base, key) => crypto.createHmac('sha1', key).update(base).digest('base64') });
      oauth.getNonce = () => params.oauth_nonce;
      oauth.getTimeStamp = () => params.oauth_timestamp;
      assert.strictEqual(params.oauth_signature, oauth.authorize({ url: 'https://api.test:1/1/update', method: 'POST', data }, token).oauth_signature);
    }
  }
});

test('requests to the marketplace of Amazon', () => {
  const rest = make('Rest', { DebugMode: true, Host: 'mws.amazonservices.com' });
  rest.AddQueryParam('b', 'x y*');
  rest.AddQueryParam('Action', 'List');
  for (let i = 0; i < 2; ++i) must(rest, 'AddMwsSignature', 'POST', '/Orders', 'mws.amazonservices.com', 'key');
  must(rest, 'FullRequestFormUrlEncoded', 'POST', '/Orders');
  const sent = new tolvane.BinData();
  rest.GetLastDebugRequest(sent);
  const [, query, signature] = sent.GetString('utf-8').match(/\r\n\r\n(Action=List&Timestamp=[^&]*&b=x%20y%2A)&Signature=([^&]*)$/);
  const mac = crypto.createHmac('sha256', 'key').update(`POST\nmws.amazonservices.com\n/Orders\n${query}`);
  assert.strictEqual(decodeURIComponent(signature), mac.digest('base64'));
});

test('through a proxy', { skip: lacks('tinyproxy') }, async (t) => {
  const [port, proxyPort] = [freePort(), freePort()];
  await serve(t, [process.execPath, '-e', `require('http').createServer((req, res) => res.end(req.url + ' ' + req.headers.via)).listen(${port}, '127.0.0.1')`], { port });
  await serve(t, ['tinyproxy', '-d', '-c', dir('tinyproxy.conf', `Port ${proxyPort}\nListen 127.0.0.1\nMaxClients 10\nTimeout 60\nBasicAuth joe Secret1\n`)], { port: proxyPort, from: 'tinyproxy' });
  const login = { HttpProxyUsername: 'joe', HttpProxyPassword: 'Secret1' };
  for (const [HttpProxyForHttp, to, via] of [[false, port, 'undefined'], [true, proxyPort, '1.1 ']]) { // a tunnel, and a proxy that forwards
    const socket = make('Socket', { HttpProxyHostname: '127.0.0.1', HttpProxyPort: proxyPort, HttpProxyForHttp, MaxReadIdleMs: 5000, ...login });
    must(socket, 'Connect', '127.0.0.1', to, false, 5000);
    const rest = make('Rest', { Host: `127.0.0.1:${port}` });
    must(rest, 'UseConnection', socket, true);
    assert.ok(must(rest, 'FullRequestNoBody', 'GET', '/x').startsWith(`/x ${via}`));
  }
});

test('storage like that of Azure', async (t) => {
  const [blob, queue, table] = [freePort(), freePort(), freePort()];
  const account = 'devstoreaccount1';
  const AccessKey = 'Eby8vdM02xNOcqFlqUwJPLlmEtlCDXJ1OUzFT50uSRZ6IFsuFq2UVErCz4I6tq/K1SZFPTOtr/KBHBeksoGMGw=='; // published
  await serve(t, [process.execPath, program('azurite'), '--silent', '--inMemoryPersistence', '--skipApiVersionCheck', '--disableTelemetry',
    '--blobPort', blob, '--queuePort', queue, '--tablePort', table], { port: table });
  const login = (port, Service, Scheme, key = AccessKey) => {
    const rest = connect(port);
    must(rest, 'SetAuthAzureStorage', make('AuthAzureStorage', { Account: account, AccessKey: key, Service, Scheme, XMsVersion: '2020-10-02' }));
    return rest;
  };
  const rest = login(blob, 'Blob', 'SharedKey');
  rest.AddQueryParam('restype', 'container');
  assert.deepStrictEqual(request(rest, 'NoBody', 'PUT', `/${account}/box`), ['', 201]);
  must(rest, 'AddQueryParams', 'comp=list&prefix=&MaxResults=5&include=snapshots&include=metadata');
  assert.match(must(rest, 'FullRequestNoBody', 'GET', `/${account}/box`), /<EnumerationResults /);
  rest.ClearAllQueryParams();
  rest.AddHeader('x-ms-blob-type', 'BlockBlob');
  rest.AddHeader('Content-Type', 'text/plain');
  assert.deepStrictEqual(request(rest, 'Stream', 'PUT', `/${account}/box/a b.txt`, text('hello')), ['', 201]);
  rest.RemoveHeader('x-ms-blob-type');
  rest.AddHeader('Content-Encoding', 'gzip'); // a request without a body does not send it
  assert.deepStrictEqual(request(rest, 'NoBody', 'GET', `/${account}/box/a b.txt`), ['hello', 200]);
  for (const scheme of ['SharedKey', 'SharedKeyLite']) {
    assert.deepStrictEqual(request(login(queue, 'Queue', scheme), 'NoBody', 'PUT', `/${account}/${scheme.toLowerCase()}`), ['', 201]);
    const tables = login(table, 'Table', scheme);
    tables.AddHeader('Content-Type', 'application/json');
    tables.AddHeader('Accept', 'application/json');
    assert.strictEqual(JSON.parse(must(tables, 'FullRequestString', 'POST', `/${account}/Tables`, `{"TableName":"${scheme}"}`)).TableName, scheme);
  }
  const stranger = login(queue, 'Queue', 'SharedKey', 'AAAA');
  assert.strictEqual(request(stranger, 'NoBody', 'PUT', `/${account}/other`)[1], 403);
});

test('nginx', { skip: lacks('nginx') }, async (t) => {
  const port = freePort();
  dir('www/page.txt', 'page '.repeat(20000));
  fs.mkdirSync(dir('www/dav'));
  run('chmod', ['-R', 'a+rwX', dir()]);
  dir('nginx.conf', `daemon off; master_process off; pid ${dir('pid')}; error_log ${dir('errors')}; events {}
    http {
      access_log off; root ${dir('www')}; gzip on; gzip_types text/plain; types { text/plain txt; }
      ${['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map((name) => `${name}_temp_path ${dir(`temp_${name}`)};`).join(' ')}
      server { listen 127.0.0.1:${port}; location /dav/ { dav_methods PUT DELETE; client_max_body_size 100m; } }
    }`);
  await serve(t, ['nginx', '-c', dir('nginx.conf'), '-e', dir('errors')], { port, from: 'nginx' });
  const rest = connect(port);
  rest.AddHeader('Accept-Encoding', 'gzip');
  assert.deepStrictEqual(request(rest, 'NoBody', 'GET', '/page.txt'), ['page '.repeat(20000), 200]);
  assert.strictEqual(must(rest, 'ResponseHdrByName', 'Content-Encoding'), 'gzip');
  const large = crypto.randomBytes(5e6);
  dir('large', large);
  for (const StreamNonChunked of [true, false]) {
    rest.StreamNonChunked = StreamNonChunked;
    for (const expect of ['', '100-continue']) {
      rest.AddHeader('Expect', expect);
      const [, status] = request(rest, 'Stream', 'PUT', `/dav/${StreamNonChunked}${expect}`, make('Stream', { SourceFile: dir('large') }));
      assert.strictEqual(status, 201);
      assert.ok(fs.readFileSync(dir(`www/dav/${StreamNonChunked}${expect}`)).equals(large));
    }
  }
});
