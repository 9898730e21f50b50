'use strict';
const assert = require('node:assert');
const { before, test } = require('node:test');
const { tolvane, scratch, must, freePort, serve, playServer } = require('../../support');

const dir = scratch();
const port = freePort();
before(() => serve(null, [process.execPath, require.resolve('./node_server'), port], { port }));

function form(settings) {
  const upload = Object.assign(new tolvane.Upload(), { Hostname: 'HTTPS://127.0.0.1/x', Port: port, Path: '/p?q=1', ...settings });
  upload.AddParam('name', 'Zoë & co');
  upload.AddFileReference('fi"le', dir('a.txt', 'some text'));
  upload.AddFileReference('big', dir('b.bin', Buffer.alloc(300000, 'x')));
  return upload;
}
const received = (upload) => JSON.parse(upload.ResponseBody.toString());

function checkForm({ verb, url, headers, body }) {
  assert.deepStrictEqual([verb, url, headers.host], ['POST', '/p?q=1', `127.0.0.1:${port}`]);
  const boundary = headers['content-type'].match(/^multipart\/form-data; boundary=(-{27}[0-9A-F]{16})$/)[1];
  const parts = body.split(`--${boundary}`);
  assert.deepStrictEqual([parts.length, parts[0], parts[4]], [5, '', '--\r\n']);
  assert.strictEqual(parts[1], `\r\nContent-Disposition: form-data; name="name"\r\n\r\n${Buffer.from('Zoë & co').toString('latin1')}\r\n`);
  assert.strictEqual(parts[2], '\r\nContent-Disposition: form-data; name="fi%22le"; filename="a.txt"\r\nContent-Type: text/plain\r\n\r\nsome text\r\n');
  assert.ok(parts[3].endsWith(`\r\n\r\n${'x'.repeat(300000)}\r\n`));
}

test('parameters and files arrive, while the caller waits and in the background', async () => {
  const upload = form({ Login: 'joe', Password: 'Secret1' });
  upload.AddCustomHeader('X-Own', 'yes\r\nX-Other: no');
  upload.AddCustomHeader('Content-Length', '5');
  must(upload, 'BlockingUpload');
  const { headers } = received(upload);
  checkForm(received(upload));
  assert.strictEqual(headers.authorization, `Basic ${Buffer.from('joe:Secret1').toString('base64')}`);
  assert.deepStrictEqual([headers['x-own'], headers['x-other']], ['yes  X-Other: no', undefined]);
  assert.deepStrictEqual([upload.ResponseStatus, upload.PercentUploaded, upload.NumBytesSent === upload.TotalUploadSize], [200, 100, true]);

  const later = form({ Expect100Continue: false });
  must(later, 'BeginUpload');
  while (later.UploadInProgress) await new Promise((resolve) => setTimeout(resolve, 5));
  assert.ok(later.UploadSuccess, later.LastErrorText);
  checkForm(received(later));
});

test('any answer of success is one, and logins of every kind are sent', async (t) => {
  for (const [login, own, sent] of [['key', 'Bearer x', `Basic ${Buffer.from('key:').toString('base64')}`], ['', 'Bearer x', 'Bearer x']]) {
    const peer = await playServer(t, [/--\r\n$/, 'HTTP/1.1 201 Created\r\nContent-Length: 0\r\n\r\n']);
    const upload = Object.assign(new tolvane.Upload(), { Hostname: '127.0.0.1', Port: peer.port, Login: login });
    upload.AddCustomHeader('Authorization', own);
    must(upload, 'BlockingUpload');
    assert.deepStrictEqual((await peer.heard()).match(/(?<=^Authorization: ).*(?=\r$)/gm), [sent]);
  }
});

test('in memory; without anything; with a file that is missing', () => {
  const upload = form({ ProxyDomain: 'proxy.test', Path: 'p' });
  const text = must(upload, 'UploadToMemory').toString('latin1');
  assert.ok(text.startsWith(`POST http://127.0.0.1:${port}/p HTTP/1.1\r\nHost: 127.0.0.1:${port}\r\n`), text);
  assert.strictEqual(text.length, upload.TotalUploadSize);
  upload.ClearParams();
  upload.ClearFileReferences();
  assert.match(upload.UploadToMemory().toString(), /\r\nContent-Length: 49\r\n\r\n-{29}[0-9A-F]{16}--\r\n$/);
  upload.AddFileReference('a', dir('missing'));
  assert.strictEqual(upload.BlockingUpload(), false);
  assert.match(upload.LastErrorText, /Failed to get file size information[^]*missing[^]*currentDir/);
  assert.deepStrictEqual([0, 5, 5000000].map((size) => Object.assign(upload, { ChunkSize: size }).ChunkSize), [65535, 300, 3000000]);
});

test('refusals, and an end from outside', async (t) => {
  const peer = await playServer(t, [/^POST [^]*?\r\n\r\n/, 'HTTP/1.1 413 Too Large\r\nContent-Length: 3\r\n\r\nbig'], [/^POST [^]*?\r\n\r\n/]);
  const upload = form({ Port: peer.port });
  assert.strictEqual(upload.BlockingUpload(), false);
  assert.deepStrictEqual([upload.ResponseStatus, upload.ResponseBody.toString()], [413, 'big']);
  const began = Date.now();
  must(upload, 'BeginUpload');
  setTimeout(() => upload.AbortUpload(), 100);
  while (upload.UploadInProgress) await new Promise((resolve) => setTimeout(resolve, 5));
  assert.ok(!upload.UploadSuccess && Date.now() - began < 10e3);
});
