'use strict';
// Socket as scripts use it, against peers that play their parts.
const test = require('node:test');
const assert = require('node:assert');
const { X509Certificate } = require('node:crypto');
const fs = require('node:fs');
const tls = require('node:tls');
const v8 = require('node:v8');
const vm = require('node:vm');
const { tolvane, must, run, scratch, dataFile, freePort, serve, playServer, playClient, untilWaiting } = require('../../support');
const { Socket, BinData, StringBuilder, Cert, TrustedRoots } = tolvane;

const [certPem, keyPem, caPem, rootPem] = ['rsa.pem', 'rsa.key', 'ca.pem', 'root.pem'].map((name) =>
  fs.readFileSync(dataFile(`pki/signers/${name}`), 'latin1'));
function serverCert() {
  const cert = new Cert();
  must(cert, 'LoadPem', certPem);
  must(cert, 'SetPrivateKeyPem', keyPem);
  return cert;
}
const dir = scratch();
const finished = (task) => new Promise((resolve) => assert.ok(task.Run(resolve)));

async function connected(t, ...steps) {
  const peer = await playServer(t, steps);
  const socket = Object.assign(new Socket(), { MaxReadIdleMs: 5000, StringCharset: 'utf-8' });
  must(socket, 'Connect', '127.0.0.1', peer.port, false, 5000);
  return { socket, peer };
}

test('what is received beyond a result is there for the next call', async (t) => {
  const { socket } = await connected(t, 'hello, abc\ndef\r\n12345678', Buffer.from([0xff, 0xfe, 0xff, 0xfe, 1, 0, 0, 0, 0x80]), 'end');
  const bin = new BinData();
  const sb = new StringBuilder();
  assert.strictEqual(`${must(socket, 'ReceiveBytesN', 5)}`, 'hello');
  assert.strictEqual(must(socket, 'ReceiveUntilMatch', ', '), ', ');
  assert.strictEqual(must(socket, 'ReceiveStringUntilByte', 10), 'abc');
  assert.strictEqual(must(socket, 'ReceiveToCRLF'), 'def\r\n');
  assert.strictEqual(must(socket, 'ReceiveNBytesENC', 2, 'hex'), '3132');
  must(socket, 'ReceiveBdN', 2, bin);
  must(socket, 'ReceiveUntilByteBd', '6'.charCodeAt(), bin);
  assert.strictEqual(bin.GetString('utf-8'), '3456');
  assert.strictEqual(must(socket, 'ReceiveStringMaxN', 2), '78');
  for (const [method, args, value] of [['ReceiveInt16', [true, false], -2], ['ReceiveInt16', [true, true], 0xfffe],
    ['ReceiveInt32', [false], 1], ['ReceiveByte', [false], -128]]) {
    must(socket, method, ...args);
    assert.strictEqual(socket.ReceivedInt, value, method);
  }
  assert.strictEqual(must(socket, 'ReceiveBytesN', 0).length, 0);
  must(socket, 'ReceiveSb', sb);
  assert.strictEqual(sb.GetAsString(), 'end');
  assert.deepStrictEqual([socket.ReceiveString(), socket.ReceiveFailReason, socket.IsConnected], [null, 10, false]);
  assert.deepStrictEqual([socket.ReceiveBytes().length, socket.ReceiveFailReason, socket.LastMethodFailed], [0, 10, true]);
});

test('a time-out, or a peer that goes, takes nothing away', async (t) => {
  const { socket } = await connected(t, 'half a li', /go on/, 'ne\r\nlast line', /bye/);
  socket.MaxReadIdleMs = 60;
  const bin = new BinData();
  assert.strictEqual(socket.ReceiveToCRLF(), null);
  assert.strictEqual(socket.ReceiveFailReason, 5);
  assert.strictEqual(socket.ReceiveBdN(100, bin), false);
  assert.strictEqual(bin.NumBytes, 0);
  assert.strictEqual(socket.ReceiveUntilByte(10).length, 0);
  must(socket, 'SendString', 'go on');
  socket.MaxReadIdleMs = 5000;
  assert.strictEqual(must(socket, 'ReceiveToCRLF'), 'half a line\r\n');
  must(socket, 'SendString', 'bye');
  for (let i = 0; i < 2; i++) assert.deepStrictEqual([socket.ReceiveToCRLF(), socket.ReceiveFailReason], [null, 10]);
  assert.strictEqual(must(socket, 'ReceiveString'), 'last line');
  assert.strictEqual(socket.ReceiveBytesN(-1).length, 0);
  assert.deepStrictEqual([socket.SendBytesENC('00', 'hex'), socket.LastMethodSuccess], [false, false]);
});

test('what a peer said before it went can be read after a send that failed', async (t) => {
  for (const start of [[], [{ tls: { cert: certPem, key: keyPem } }]]) {
    const peer = await playServer(t, [...start, 'too busy\r\n', (peer) => peer.socket.destroySoon()]);
    const socket = Object.assign(new Socket(), { MaxReadIdleMs: 5000 });
    must(socket, 'Connect', '127.0.0.1', peer.port, start.length > 0, 5000);
    while (socket.SendString('x')) await new Promise(setImmediate);
    assert.strictEqual(must(socket, 'ReceiveToCRLF'), 'too busy\r\n');
    assert.deepStrictEqual([socket.ReceiveToCRLF(), socket.IsConnected], [null, false]);
  }
});

test('what is there comes at once', async (t) => {
  const { socket } = await connected(t, 'a\nbc', Infinity);
  must(socket, 'ReceiveUntilMatch', '\n');
  assert.strictEqual(must(socket, 'ReceiveStringMaxN', 100), 'bc');
});

test('characters that were cut come whole', async (t) => {
  const text = 'grün €';
  const bytes = Buffer.from(text);
  const { socket } = await connected(t, bytes.subarray(0, 3), 40, bytes.subarray(3, 7), 40, bytes.subarray(7), Buffer.from([0xc3]));
  let received = must(socket, 'ReceiveStringMaxN', 3);
  while (received.length < text.length) {
    const more = must(socket, 'ReceiveString');
    assert.ok(!more.includes('\ufffd'), more);
    received += more;
  }
  assert.strictEqual(received, text);
  assert.ok(must(socket, 'ReceiveString').length > 0, 'the rest of a broken character');

  // In some of these charsets "|" is also the second byte of a character.
  for (const [charset, hex, whole] of [['shift_jis', '837c8358|93fa|', 'ポス|日|'], ['gb2312', 'd6d0|cec4|', '中|文|'], ['utf-16', '7c01|002d4e|00', '\u017c|中|']]) {
    const all = Buffer.concat(hex.split(/(\|)/).map((part) => (part === '|' ? Buffer.from(part) : Buffer.from(part, 'hex'))));
    const { socket: other } = await connected(t, all, /go/, ...[...all].flatMap((byte) => [Buffer.from([byte]), 5]));
    other.StringCharset = charset;
    assert.strictEqual(must(other, 'ReceiveUntilMatch', '|') + must(other, 'ReceiveUntilMatch', '|'), whole);
    must(other, 'SendBytes', Buffer.from('go'));
    for (received = ''; received.length < whole.length;) received += must(other, 'ReceiveString');
    assert.strictEqual(received, whole);
  }

  // Here the bytes mean nothing without the shift before them.
  const shifted = 'abc 日本語のテキスト def';
  for (const charset of ['iso-2022-jp', 'utf-7']) {
    for (const most of [1, 13, 20]) {
      const { socket: other } = await connected(t, run('iconv', ['-f', 'UTF-8', '-t', charset], { input: shifted }));
      other.StringCharset = charset;
      received = '';
      for (let part; (part = other.ReceiveStringMaxN(most)) !== null;) received += part;
      assert.strictEqual(received, shifted, `${charset} in parts of ${most}`);
    }
  }
});

test('everything that can be sent', async (t) => {
  const { socket, peer } = await connected(t, /end$/, 'thanks');
  const bin = new BinData();
  must(bin, 'AppendString', '0123456789', 'utf-8');
  must(socket, 'SendBytes', Buffer.from('bytes'));
  must(socket, 'SendBd', bin, 3, 2);
  must(socket, 'SendBd', bin, 8, 100);
  assert.deepStrictEqual([socket.SendBd(bin, 10, 1), socket.SendFailReason], [false, 4]);
  must(socket, 'SendBytesENC', 'AAFF', 'hex');
  must(socket, 'SendByte', 0x141);
  must(socket, 'SendInt16', 0x4243, true);
  must(socket, 'SendInt32', 0x44454647, false);
  must(socket, 'SendCount', 1);
  socket.BigEndian = false;
  must(socket, 'SendCount', 1);
  socket.StringCharset = 'iso-8859-1';
  must(socket, 'SendString', 'ü');
  assert.deepStrictEqual([socket.SendString(''), socket.SendFailReason], [false, 4]);
  const sb = new StringBuilder();
  must(sb, 'Append', 'end');
  must(socket, 'SendSb', sb);
  assert.strictEqual(must(socket, 'ReceiveString'), 'thanks');
  assert.strictEqual(await peer.heard(), 'bytes3489\xaa\xffABCGFED\x01\0\0\0\0\0\0\x01\xfcend');
});

test('why a connection cannot be made', async (t) => {
  const silent = await playServer(t, [Infinity], [Infinity]);
  const clear = await playServer(t, ['220 mail.test\r\n', Infinity]);
  const socket = new Socket();
  for (const [host, port, tls, reason, log] of [
    ['', 80, false, 1, /hostname is zero length/],
    ['127.0.0.1', freePort(), false, 7, /Connection rejected/],
    ['http://', 80, false, 8, /should NOT be a URL/i],
    ['127.0.0.1', silent.port, true, 103, /idleTimeoutMs: 300[^]*Socket operation timeout/], // also when reads may take hours
    ['127.0.0.1', clear.port, true, 103, /does not speak TLS/],
  ]) {
    const start = Date.now();
    assert.strictEqual(socket.Connect(host, port, tls, 300), false);
    assert.match(socket.LastErrorText, log);
    assert.strictEqual(socket.ConnectFailReason, reason, `${host}: ${socket.LastErrorText}`);
    assert.ok(Date.now() - start < 5000 && !socket.IsConnected && socket.LastMethodFailed);
  }
  must(socket, 'Connect', `https://joe:Secret1@127.0.0.1:99/x`, silent.port, false, 1000);
  assert.doesNotMatch(socket.LastErrorText, /Secret1/);
  assert.match(socket.LastErrorText, /extractedHostname: 127.0.0.1/);
});

test('Close ends a call that waits in a task', async (t) => {
  const { socket } = await connected(t, /both ways/, 'yes\n', Infinity);
  socket.MaxReadIdleMs = 0;
  const reading = socket.ReceiveUntilMatchAsync('\n'), line = finished(reading);
  await untilWaiting(reading);
  assert.deepStrictEqual([socket.ReceiveBytes().length, socket.ReceiveFailReason], [0, 12]);
  must(socket, 'SendString', 'both ways'); // while the task waits
  assert.strictEqual((await line).GetResultString(), 'yes\n');

  const more = socket.ReceiveBytesAsync(), task = finished(more);
  await untilWaiting(more);
  const start = Date.now();
  must(socket, 'Close', 50);
  assert.strictEqual((await task).TaskSuccess, false);
  assert.ok(Date.now() - start < 5000);
  assert.strictEqual(socket.ReceiveFailReason, 6);
  assert.ok(!socket.IsConnected);
  must(socket, 'Close', 50);
  assert.match(socket.LastErrorText, /No connection to close/);
});

test('a server takes clients, also in a task', async (t) => {
  const server = new Socket();
  assert.strictEqual(server.AcceptNextConnection(10), null);
  assert.strictEqual(server.AcceptFailReason, 20);
  for (const port of [65536, -1]) assert.ok(!server.BindAndListen(port, 5) && server.BindAndListenPortRange(port, port, 5) === -1);
  must(server, 'BindAndListen', 0, 5);
  assert.strictEqual(server.AcceptNextConnection(10), null);
  assert.strictEqual(server.AcceptFailReason, 5);
  assert.strictEqual(new Socket().BindAndListenPortRange(server.ListenPort, server.ListenPort, 5), -1);

  const task = finished(server.AcceptNextConnectionAsync(5000));
  const client = await playClient(t, server.ListenPort, ['hello\n', /^who is there/]);
  const accepted = Object.assign(new Socket(), { RequireSslCertVerify: true });
  accepted.LoadTaskResult(await task);
  assert.strictEqual(accepted.RequireSslCertVerify, true); // whoever wants safe connections still gets them
  assert.strictEqual(must(accepted, 'ReceiveUntilMatch', '\n'), 'hello\n');
  assert.deepStrictEqual([accepted.RemoteIpAddress, accepted.LocalPort], ['127.0.0.1', server.ListenPort]);
  const clone = must(accepted, 'CloneSocket');
  must(clone, 'SendString', 'who is there');
  assert.match(await client.heard(), /who/);

  for (const end of [(waiting) => assert.ok(waiting.Cancel()), () => must(server, 'Close', 10)]) {
    const waiting = server.AcceptNextConnectionAsync(0);
    const ended = finished(waiting);
    await untilWaiting(waiting);
    assert.deepStrictEqual([server.AcceptNextConnection(10), server.AcceptFailReason], [null, 12]);
    end(waiting);
    await ended;
    assert.strictEqual(server.AcceptFailReason, 6);
  }
  assert.strictEqual(server.ListenPort, 0);
});

test('TLS begins and ends in the middle, on both sides', async (t) => {
  const { socket } = await connected(t, 'go', { tls: { cert: certPem, key: keyPem } }, /^secret/, 'yes');
  assert.strictEqual(must(socket, 'ReceiveString'), 'go');
  must(socket, 'ConvertToSsl');
  must(socket, 'SendString', 'secret');
  assert.strictEqual(must(socket, 'ReceiveString'), 'yes');
  assert.match(must(socket, 'GetSslServerCert').SubjectCN, /./);
  const [taker, set] = [new Socket(), new Socket()];
  must(taker, 'TakeConnection', must(socket, 'CloneSocket'));
  must(set, 'TakeSocket', taker);
  for (const one of [socket, taker, Object.assign(set, { SelectorIndex: 0 })]) assert.match(one.TlsVersion, /TLS 1.2/);

  const server = new Socket();
  must(server, 'BindAndListen', 0, 5);
  const client = await playClient(t, server.ListenPort, ['first\n', /go/, { tls: {} }, 'second\n', /ok/]);
  const accepted = must(server, 'AcceptNextConnection', 5000);
  accepted.MaxReadIdleMs = 5000;
  assert.strictEqual(must(accepted, 'ReceiveUntilMatch', '\n'), 'first\n');
  must(accepted, 'InitSslServer', serverCert());
  must(accepted, 'SendString', 'go');
  must(accepted, 'ConvertToSsl');
  assert.strictEqual(must(accepted, 'ReceiveUntilMatch', '\n'), 'second\n');
  must(accepted, 'SendString', 'ok');
  await client.heard();
});

test('TLS begins with a hello that was received together with what came before it', async (t) => {
  const server = new Socket();
  must(server, 'BindAndListen', 0, 5);
  const client = await playClient(t, server.ListenPort, ['PROXY TCP4 10.0.0.1 10.0.0.2 1 2\r\n', { tls: {} }, 'in secret\n', /ok/]);
  const accepted = Object.assign(must(server, 'AcceptNextConnection', 5000), { MaxReadIdleMs: 5000, MaxSendIdleMs: 5000 });
  assert.match(must(accepted, 'ReceiveToCRLF'), /^PROXY/);
  while (!accepted.PollDataAvailable()) await new Promise(setImmediate);
  must(accepted, 'InitSslServer', serverCert());
  must(accepted, 'ConvertToSsl');
  assert.strictEqual(must(accepted, 'ReceiveStringMaxN', 3), 'in ');
  assert.strictEqual(accepted.ConvertToSsl(), false); // which takes nothing away
  assert.strictEqual(must(accepted, 'ReceiveUntilMatch', '\n'), 'secret\n');
  must(accepted, 'SendString', 'ok');
  await client.heard();
});

test('a TLS peer that ends first is told that this side ends, too', async (t) => {
  const port = freePort();
  const peer = await serve(t, ['python3', '-uc', `
import socket, ssl
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain('${dataFile('pki/signers/rsa.pem')}', '${dataFile('pki/signers/rsa.key')}')
connection = context.wrap_socket(socket.create_server(('127.0.0.1', ${port})).accept()[0], server_side=True)
connection.sendall(b'bye')
connection.unwrap()
print('a clean end')`], { port });
  const socket = Object.assign(new Socket(), { MaxReadIdleMs: 5000 });
  must(socket, 'Connect', '127.0.0.1', port, true, 5000);
  assert.strictEqual(must(socket, 'ReceiveString'), 'bye');
  assert.deepStrictEqual([socket.ReceiveString(), socket.ReceiveFailReason], [null, 10]);
  while (!peer.log()) await new Promise(setImmediate);
  assert.strictEqual(peer.log(), 'a clean end\n');
});

test('a server whose certificate is refused hears nothing more', async (t) => {
  const itself = (socket, settings) => Object.assign(socket, settings);
  const taker = (socket, settings) => {
    const other = Object.assign(new Socket(), settings);
    must(other, 'TakeConnection', socket);
    return other;
  };
  const set = (socket, settings) => {
    const all = new Socket();
    must(all, 'TakeSocket', socket);
    return Object.assign(all, { SelectorIndex: 0 }, settings);
  };
  for (const settings of [{ RequireSslCertVerify: true }, { TlsPinSet: 'sha256, base64, AAAA' }]) {
    for (const holder of [itself, taker, set]) {
      const { socket } = await connected(t, 'go', { tls: { cert: certPem, key: keyPem } }, Infinity);
      assert.strictEqual(must(socket, 'ReceiveString'), 'go');
      const who = holder(socket, settings);
      const converted = holder === set ? (await finished(who.ConvertToSslAsync())).TaskSuccess : who.ConvertToSsl();
      assert.deepStrictEqual([converted, who.IsConnected, who.SendString('secret')], [false, false, false], holder.name);
    }
  }
});

// The page of this server tells whether it knows the session, and who the client is.
test('a TLS session goes on only for the same client', async (t) => {
  const port = freePort();
  await serve(t, ['openssl', 's_server', '-accept', `127.0.0.1:${port}`, '-cert', dataFile('pki/signers/rsa.pem'),
    '-key', dataFile('pki/signers/rsa.key'), '-tls1_2', '-verify', '1', '-www', '-quiet'], { port });
  const socket = Object.assign(new Socket(), { MaxReadIdleMs: 5000 });
  const seen = () => {
    must(socket, 'Connect', '127.0.0.1', port, true, 5000);
    must(socket, 'SendString', 'GET / HTTP/1.0\r\n\r\n');
    const page = must(socket, 'ReceiveUntilMatch', '</pre>');
    return [/^Reused/m.test(page), page.match(/Subject: .*CN ?= ?(.*)/)?.[1]];
  };
  assert.deepStrictEqual([seen(), seen()], [[false, undefined], [true, undefined]]);
  for (const name of ['rsa', 'rsa2']) {
    const [cert, key] = ['pem', 'key'].map((kind) => fs.readFileSync(dataFile(`pki/signers/${name}.${kind}`), 'latin1'));
    must(socket, 'SetSslClientCertPem', cert + key, '');
    const subject = new X509Certificate(cert).subject.match(/CN=(.*)/)[1];
    assert.deepStrictEqual([seen(), seen()], [[false, subject], [true, subject]]);
  }
  socket.SslAllowedCiphers = 'TLS_RSA_WITH_AES_256_CBC_SHA';
  assert.strictEqual(seen()[0], false);
  assert.match(socket.TlsCipherSuite, /RSA_WITH_AES_256_CBC_SHA$/);
  const neighbour = await playServer(t, [/^[^]{44}/]); // up to the length of the session's name
  assert.strictEqual(socket.Connect('127.0.0.1', neighbour.port, true, 5000), false);
  assert.strictEqual((await neighbour.heard()).charCodeAt(43), 0);
});

test('a TLS session goes on when other roots are trusted', async (t) => {
  const newRoot = (name) => run('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', `/CN=${name}`, '-keyout', dir(`${name}.key`), '-out', dir(name)]);
  const request = (name) => run('openssl', ['req', '-new', '-newkey', 'rsa:2048', '-nodes', '-subj', `/CN=${name}`, '-keyout', dir(`${name}.key`), '-out', dir(`${name}.csr`)]);
  const issue = (name, by, extension) => run('openssl', ['x509', '-req', '-in', dir(`${name}.csr`), '-CA', dir(by), '-CAkey', dir(`${by}.key`), '-CAcreateserial',
    '-extfile', dir('extension', extension)]);
  for (const name of ['one', 'two']) newRoot(name);
  for (const name of ['sub', 'leaf']) request(name);
  const subs = ['one', 'two'].map((root) => issue('sub', root, 'basicConstraints=critical,CA:TRUE'));
  dir('sub', subs[0]);
  dir('leaf', issue('leaf', 'sub', 'subjectAltName=IP:127.0.0.1'));
  dir('chain', Buffer.concat(subs));
  const port = freePort();
  await serve(t, ['openssl', 's_server', '-accept', `127.0.0.1:${port}`, '-cert', dir('leaf'), '-key', dir('leaf.key'), '-cert_chain', dir('chain'), '-tls1_2', '-www', '-quiet'], { port });
  const socket = Object.assign(new Socket(), { MaxReadIdleMs: 5000, RequireSslCertVerify: true });
  const roots = new TrustedRoots();
  t.after(() => roots.Deactivate());
  for (const [i, root] of ['one', 'two', 'one'].entries()) {
    must(roots, 'Deactivate');
    must(roots, 'LoadCaCertsPem', dir(root));
    must(roots, 'Activate');
    must(socket, 'Connect', '127.0.0.1', port, true, 5000);
    must(socket, 'SendString', 'GET / HTTP/1.0\r\n\r\n');
    assert.match(must(socket, 'ReceiveUntilMatch', '</pre>'), i === 0 ? /^New/m : /^Reused/m);
  }
});

test('a TLS session that the server has wrong is offered once', async (t) => {
  const sessions = new Map();
  const server = tls.createServer({ cert: certPem, key: keyPem, maxVersion: 'TLSv1.2' }, (client) => client.on('error', () => {}));
  server.on('newSession', (id, session, done) => {
    session[session.indexOf(Buffer.from([4, 48])) + 2] ^= 1; // the secret
    sessions.set(`${id.toString('hex')}`, session);
    done();
  }).on('resumeSession', (id, done) => done(null, sessions.get(id.toString('hex'))));
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  const socket = new Socket();
  const connects = async () => (await finished(socket.ConnectAsync('127.0.0.1', server.address().port, true, 5000))).GetResultBool();
  assert.deepStrictEqual([await connects(), await connects(), await connects()], [true, false, true]);
  must(socket, 'Close', 0);
});

test('when a send over TLS has stopped in the middle, the connection is of no more use', async (t) => {
  const { socket } = await connected(t, 'go', { tls: { cert: certPem, key: keyPem } }, (peer) => {
    peer.socket.pause();
    return new Promise((resolve) => setTimeout(resolve, 10e3));
  });
  assert.strictEqual(must(socket, 'ReceiveString'), 'go');
  must(socket, 'ConvertToSsl');
  socket.MaxSendIdleMs = 50;
  assert.deepStrictEqual([socket.SendBytes(Buffer.alloc(3e7)), socket.SendFailReason], [false, 5]);
  assert.deepStrictEqual([socket.SendString('more'), socket.SendFailReason, socket.IsConnected], [false, 10, false]);
});

test('a TLS server that asks for certificates', async (t) => {
  const root = new Cert();
  must(root, 'LoadPem', rootPem);
  const roots = new TrustedRoots();
  must(roots, 'AddCert', root);
  must(roots, 'Activate');
  const server = new Socket();
  must(server, 'AddSslAcceptableClientCaDn', 'CN=Another');
  must(server, 'InitSslServer', serverCert());
  const name = root.SubjectDN.replaceAll('=', ' = '); // as other programs show it
  must(server, 'AddSslAcceptableClientCaDn', name);
  assert.deepStrictEqual([0, 1].map((i) => must(server, 'GetSslAcceptableClientCaDn', i)), ['CN=Another', name]);
  must(server, 'BindAndListen', 0, 5);
  await playClient(t, server.ListenPort, [{ tls: {} }]);
  assert.strictEqual(server.AcceptNextConnection(5000), null);
  assert.strictEqual(server.AcceptFailReason, 121);
  await playClient(t, server.ListenPort, [{ tls: { cert: certPem + caPem, key: keyPem } }, 'hello', Infinity]);
  const accepted = must(server, 'AcceptNextConnection', 5000);
  assert.strictEqual(must(accepted, 'ReceiveString'), 'hello');
  assert.ok(accepted.NumReceivedClientCerts >= 2);
  assert.strictEqual(must(accepted, 'GetMyCert').SubjectDN, serverCert().SubjectDN);
  assert.strictEqual(must(accepted, 'GetReceivedClientCert', 0).SubjectDN, serverCert().SubjectDN);

  server.Ssl = false;
  const port = server.ListenPort;
  const set = new Socket();
  must(set, 'TakeSocket', server);
  set.SelectorIndex = 0;
  must(set, 'AddSslAcceptableClientCaDn', 'CN=Third');
  assert.strictEqual(set.NumSslAcceptableClientCAs, 3);
  for (const [tls, welcome] of [[{}, false], [{ cert: certPem + caPem, key: keyPem }, true]]) {
    await playClient(t, port, [{ tls }, Infinity]);
    const later = must(set, 'AcceptNextConnection', 5000);
    must(later, 'InitSslServer', serverCert());
    assert.deepStrictEqual([later.ConvertToSsl(), later.NumReceivedClientCerts > 0], [welcome, welcome]);
  }
});

test('the certificate of a server outlives ports, and can be renewed while it serves', async (t) => {
  const busy = await playServer(t);
  const server = new Socket();
  must(server, 'InitSslServer', serverCert());
  assert.strictEqual(server.BindAndListen(busy.port, 5), false);
  for (let i = 0; i < 2; ++i) {
    must(server, 'BindAndListen', 0, 5);
    for (let k = 0; k < 2; ++k) {
      await playClient(t, server.ListenPort, [{ tls: {} }, 'hello', Infinity]);
      const accepted = must(server, 'AcceptNextConnection', 5000);
      assert.deepStrictEqual([must(accepted, 'ReceiveString'), accepted.Ssl], ['hello', true]);
      must(server, 'InitSslServer', serverCert());
    }
    must(server, 'Close', 10);
  }
  const curve = new Cert(), pem = newCert('P-256');
  must(curve, 'LoadPem', pem);
  must(curve, 'SetPrivateKeyPem', pem);
  assert.strictEqual(server.InitSslServer(curve), false);
  assert.match(server.LastErrorText, /must have an RSA key/);
});

// A new certificate for itself, with its key. Its name is that of the curve, "RSA" or "PSS".
function newCert(name) {
  const key = { RSA: ['rsa:2048'], PSS: ['rsa-pss', '-pkeyopt', 'rsa_keygen_bits:2048'] }[name]
    ?? ['ec', '-pkeyopt', `ec_paramgen_curve:${name}`];
  return `${run('openssl', ['req', '-x509', '-newkey', ...key, '-nodes', '-subj', `/CN=${name}`, '-keyout', '-'])}`;
}

test('clients prove themselves with keys of all kinds that the server takes', async (t) => {
  const certs = ['RSA', 'P-256', 'P-384'].map((name) => [name, newCert(name)]);
  for (const [seen, ...options] of [
    [['RSA SHA256', 'P-256 SHA256', 'P-384 SHA256'], '-tls1_2'],
    [['RSA MD5-SHA1', 'P-256 SHA1', 'P-384 SHA1'], '-tls1_1', '-cipher', 'ALL:@SECLEVEL=0'],
    [['RSA SHA512', 'P-256 SHA384', 'P-384 SHA384'], '-tls1_2', '-client_sigalgs', 'ECDSA+SHA384:RSA+SHA512'],
    [['RSA SHA256', undefined, undefined], '-tls1_2', '-client_sigalgs', 'RSA+SHA256'],
  ]) {
    const port = freePort();
    await serve(t, ['openssl', 's_server', '-accept', `127.0.0.1:${port}`, '-cert', dataFile('pki/signers/rsa.pem'),
      '-key', dataFile('pki/signers/rsa.key'), ...options, '-Verify', '1', '-www', '-quiet'], { port });
    for (const [i, [, cert]] of certs.entries()) {
      const socket = Object.assign(new Socket(), { MaxReadIdleMs: 5000 });
      must(socket, 'SetSslClientCertPem', cert, '');
      if (seen[i] === undefined) {
        assert.strictEqual(socket.Connect('127.0.0.1', port, true, 5000), false);
        assert.match(socket.LastErrorText, /takes no client certificate with a key of this kind/);
        continue;
      }
      must(socket, 'Connect', '127.0.0.1', port, true, 5000);
      must(socket, 'SendString', 'GET / HTTP/1.0\r\n\r\n');
      const page = must(socket, 'ReceiveUntilMatch', '</pre>');
      assert.strictEqual(`${page.match(/Subject: .*CN ?= ?(.*)/)[1]} ${page.match(/Peer signing digest: (.*)/)[1]}`, seen[i]);
      must(socket, 'Close', 100);
    }
  }
  for (const name of ['P-521', 'PSS']) assert.strictEqual(new Socket().SetSslClientCertPem(newCert(name), ''), false);
});

test('a part of a record is nothing to read, and a silent peer holds nobody up', async (t) => {
  const server = new Socket();
  must(server, 'InitSslServer', serverCert());
  must(server, 'BindAndListen', 0, 5);
  await playClient(t, server.ListenPort, [async (peer) => {
    let most = Infinity;
    const road = new (require('node:stream').Duplex)({ read() {}, write(bytes, encoding, done) { peer.socket.write(bytes.subarray(0, most), done); } });
    peer.socket.on('data', (bytes) => road.push(bytes));
    const tls = require('node:tls').connect({ socket: road, rejectUnauthorized: false, maxVersion: 'TLSv1.2' });
    tls.write('whole');
    await new Promise((resolve) => tls.once('data', resolve));
    most = 7;
    tls.write('half');
  }, Infinity]);
  const accepted = must(server, 'AcceptNextConnection', 5000);
  const set = new Socket();
  must(set, 'TakeSocket', accepted);
  assert.strictEqual(set.SelectForReading(5000), 1);
  set.SelectorReadIndex = 0;
  assert.strictEqual(must(set, 'ReceiveString'), 'whole');
  must(set, 'SendString', 'go');
  assert.strictEqual(set.SelectForReading(500), 0);
  set.SelectorIndex = 0;
  const start = Date.now();
  must(set, 'Close', 0);
  assert.ok(Date.now() - start < 5000);
});

test('looking at a connection neither holds up its handshake nor ends it', async (t) => {
  const peer = await playServer(t, ...Array(5).fill([{ tls: { cert: certPem, key: keyPem } }, Infinity]));
  for (let i = 0; i < 5; ++i) {
    const socket = new Socket();
    const task = finished(socket.ConnectAsync('127.0.0.1', peer.port, true, 5000));
    let ended = false;
    task.then(() => { ended = true; });
    for (; !ended; await new Promise(setImmediate)) socket.PollDataAvailable();
    assert.ok((await task).TaskSuccess);
  }

});

test('a peer that has not read yet gets all that was sent, however short the close', async (t) => {
  const { socket, peer } = await connected(t, async (peer) => {
    peer.socket.pause();
    peer.send('z'.repeat(100000));
    await new Promise((resolve) => setTimeout(resolve, 30));
    peer.socket.resume();
  }, /end$/);
  must(socket, 'SendString', `${'x'.repeat(3e6)}end`);
  must(socket, 'Close', 0);
  assert.strictEqual((await peer.heard()).length, 3e6 + 3);
});

test('a client that has ended its side is answered', async (t) => {
  const server = new Socket();
  must(server, 'BindAndListen', 0, 5);
  for (const look of ['IsConnected', 'PollDataAvailable', 'ReceiveString']) {
    const client = await playClient(t, server.ListenPort, [async (peer) => {
      peer.socket.allowHalfOpen = true;
      peer.socket.end('question\n');
      await peer.expect(/answer/);
    }]);
    const accepted = must(server, 'AcceptNextConnection', 5000);
    must(accepted, 'ReceiveUntilMatch', '\n');
    while (accepted.IsConnected) await new Promise(setImmediate);
    if (look !== 'IsConnected') assert.deepStrictEqual([accepted[look]() || null, accepted.ReceiveFailReason], [null, 10]);
    must(accepted, 'SendString', 'answer');
    await client.heard();

    const set = new Socket(); // which leaves out who has nothing more to say
    must(set, 'TakeSocket', accepted);
    assert.strictEqual(set.SelectForReading(0), look === 'IsConnected' ? 1 : -1);
  }
});

test('an accept ends in time, also without a free descriptor', () => {
  const script = `
    const { Socket } = require(${JSON.stringify(require.resolve('../../..'))});
    const server = new Socket(), client = new Socket(), held = [];
    server.BindAndListen(0, 5);
    client.Connect('127.0.0.1', server.ListenPort, false, 5000);
    try { for (;;) held.push(fs.openSync('/dev/null')); } catch {}
    const accepted = server.AcceptNextConnection(100);
    held.forEach((one) => fs.closeSync(one));
    console.log(accepted, server.AcceptFailReason, !!server.AcceptNextConnection(5000));`;
  const output = run('sh', ['-c', 'ulimit -n 100; exec "$0" -e "$1"', process.execPath, script], { timeout: 20e3 });
  assert.strictEqual(`${output}`, 'null 5 true\n');
});

test('one local port serves one server after the other, and small messages wait for nothing', async (t) => {
  const answer = [/^....hello/s, 'yes'];
  const socket = Object.assign(new Socket(), { MaxReadIdleMs: 5000, ClientPort: freePort() });
  for (let i = 0; i < 3; ++i) {
    const peer = await playServer(t, Array(20).fill(answer).flat());
    const start = Date.now();
    must(socket, 'Connect', 'localhost', peer.port, false, 5000);
    for (let k = 0; k < 20; ++k) {
      must(socket, 'SendCount', 5);
      must(socket, 'SendString', 'hello');
      must(socket, 'ReceiveBytesN', 3);
    }
    assert.ok(Date.now() - start < 700, `${Date.now() - start} ms`); // it would be 40 for each message
  }
});

test('a set of 50 sockets', async (t) => {
  const n = 50;
  const peer = await playServer(t, ...Array.from({ length: n }, (_, i) => [/go/, `I am ${i}\n`, `still ${i}\n`, /bye/]));
  const set = new Socket();
  assert.strictEqual(set.SelectForReading(10), -1);
  const ids = [];
  for (let i = 0; i < n; i++) {
    const socket = Object.assign(new Socket(), { MaxReadIdleMs: 5000, UserData: `${i}` });
    must(socket, 'Connect', '127.0.0.1', peer.port, false, 5000);
    must(set, 'TakeSocket', socket);
    assert.strictEqual(socket.IsConnected, false);
    ids.push(i);
  }
  assert.strictEqual(set.NumSocketsInSet, n);
  assert.strictEqual(set.SelectForReading(20), 0);
  assert.strictEqual(set.SelectForWriting(1000), n);
  for (let i = 0; i < n; i++) {
    set.SelectorWriteIndex = i;
    must(set, 'SendString', 'go');
  }
  const seen = new Set();
  for (let lines = 0; lines < 2 * n;) {
    const ready = set.SelectForReading(5000);
    assert.ok(ready > 0);
    for (let i = 0; i < ready; i++, lines++) {
      set.SelectorReadIndex = i;
      const line = must(set, 'ReceiveUntilMatch', '\n');
      if (seen.has(set.UserData)) assert.strictEqual(line, `still ${set.UserData}\n`);
      else assert.strictEqual(line, `I am ${set.UserData}\n`);
      seen.add(set.UserData);
    }
    set.SelectorReadIndex = -1;
  }
  assert.strictEqual(set.SelectForWriting(1000), n);
  set.SelectorReadIndex = 0;
  set.SelectorWriteIndex = 7; // the last choice counts
  assert.strictEqual(set.UserData, '7');
  set.SelectorIndex = 1;
  assert.strictEqual(set.UserData, '1');
  Object.assign(set, { HeartbeatMs: 10, AbortCheck: () => true });
  assert.deepStrictEqual([set.ReceiveString(), set.ReceiveFailReason], [null, 6]);
  const reading = set.ReceiveStringAsync(), read = finished(reading);
  await untilWaiting(reading);
  set.AbortCurrent = true;
  await read;
  assert.strictEqual(set.ReceiveFailReason, 6);
  set.AbortCheck = null;
  const looking = set.SelectForReadingAsync(300), looked = finished(looking);
  await untilWaiting(looking);
  must(set, 'Close', 10);
  await looked;
  assert.strictEqual(looking.GetResultInt(), 0, looking.ResultErrorText);
  assert.strictEqual(set.NumSocketsInSet, n - 1);
  assert.strictEqual(set.UserData, '2');
});

test('tasks send in the order of Run, to the member that was selected when they were made', async (t) => {
  const expected = Array.from({ length: 100 }, (_, i) => `${i},`).join('');
  const peer = await playServer(t, [/99,/], [/99,/]);
  const set = new Socket();
  for (let i = 0; i < 2; i++) {
    const socket = new Socket();
    must(socket, 'Connect', '127.0.0.1', peer.port, false, 5000);
    must(set, 'TakeSocket', socket);
  }
  const ends = [];
  for (let i = 0; i < 200; i++) {
    set.SelectorIndex = i % 2;
    ends.push(finished(set.SendStringAsync(`${i >> 1},`)));
  }
  await Promise.all(ends);
  for (const connection of [0, 1]) assert.strictEqual(String(await peer.heard(connection)), expected);

  // What waits behind Close was meant for the connection before.
  const silent = new Socket();
  must(silent, 'BindAndListen', 0, 5);
  const socket = Object.assign(new Socket(), { StringCharset: 'utf-8' });
  must(socket, 'Connect', '127.0.0.1', silent.ListenPort, false, 5000);
  const sends = Array.from({ length: 5 }, () => finished(socket.SendBytesAsync(Buffer.alloc(8e6))));
  await new Promise((resolve) => setTimeout(resolve, 100));
  must(socket, 'Close', 10);
  const other = await playServer(t, [/only this/]);
  must(socket, 'Connect', '127.0.0.1', other.port, false, 5000);
  must(socket, 'SendString', 'only this');
  assert.ok((await Promise.all(sends)).every((task) => !task.TaskSuccess));
  assert.strictEqual(String(await other.heard()), 'only this');
});

test('tasks that need each other run one after the other', async (t) => {
  const inRow = async (...tasks) => {
    await Promise.all(tasks.map(finished));
    return tasks.map((task) => (task.ResultType === 'string' ? task.GetResultString() : task.TaskSuccess));
  };
  const secure = { tls: { cert: certPem, key: keyPem } };
  const peer = await playServer(t, ...Array(20).fill([secure, /^go/, 'gone', Infinity]));
  const mail = await playServer(t, ...Array(20).fill([/^STARTTLS/, 'ok', secure, /^go/, 'gone', Infinity]));
  const socket = Object.assign(new Socket(), { MaxReadIdleMs: 5000 });
  for (let i = 0; i < 20; i++) { // the same socket, which still has the last connection
    assert.deepStrictEqual(await inRow(socket.ConnectAsync('127.0.0.1', peer.port, true, 5000), socket.SendStringAsync('go'), socket.ReceiveStringAsync()),
      [true, true, 'gone']);
    assert.deepStrictEqual(await inRow(socket.ConnectAsync('127.0.0.1', mail.port, false, 5000), socket.SendStringAsync('STARTTLS'),
      socket.ReceiveStringAsync(), socket.ConvertToSslAsync(), socket.SendStringAsync('go'), socket.ReceiveStringAsync()),
    [true, true, 'ok', true, true, 'gone']);
    const server = new Socket();
    await inRow(server.BindAndListenAsync(0, 5), server.AcceptNextConnectionAsync(1));
    assert.strictEqual(server.AcceptFailReason, 5);
  }
  // Close waits for nobody, and ends those that wait.
  const tasks = [socket.ReceiveStringAsync(), socket.ConnectAsync('127.0.0.1', peer.port, true, 5000), socket.SendStringAsync('go')];
  const ended = inRow(...tasks);
  await untilWaiting(tasks[0]);
  must(socket, 'Close', 10);
  assert.deepStrictEqual(await ended, [null, false, false]);
});

test('progress functions may look and stop, also by Close, but not receive', async (t) => {
  const { socket } = await connected(t, 'half', Infinity);
  socket.HeartbeatMs = 10;
  let asked = 0;
  socket.AbortCheck = () => {
    assert.strictEqual(socket.IsConnected, true);
    assert.strictEqual(socket.ReceiveString(), null);
    assert.strictEqual(socket.ReceiveFailReason, 12);
    return ++asked === 3;
  };
  assert.strictEqual(socket.ReceiveBytesN(100).length, 0);
  assert.deepStrictEqual([asked, socket.ReceiveFailReason], [3, 6]);
  assert.strictEqual(`${must(socket, 'ReceiveBytesN', 4)}`, 'half');
  socket.AbortCheck = () => must(socket, 'Close', 10) && false;
  assert.strictEqual(socket.ReceiveString(), null);
  assert.strictEqual(socket.IsConnected, false);
});

test('a connection in use stays where it is', async (t) => {
  const { socket, peer } = await connected(t, Infinity);
  const reading = socket.ReceiveStringAsync(), task = finished(reading);
  await untilWaiting(reading);
  assert.strictEqual(socket.Connect('127.0.0.1', peer.port, false, 1000), false);
  assert.match(socket.LastErrorText, /it is in use/);
  const other = new Socket();
  assert.strictEqual(other.TakeConnection(socket), false);
  socket.AbortCurrent = true;
  await task;
  must(other, 'TakeConnection', socket);
  assert.deepStrictEqual([other.IsConnected, socket.IsConnected], [true, false]);
});

test('connections that are collected end, and the script does not wait for their peers', async (t) => {
  const stay = async (peer) => {
    peer.socket.allowHalfOpen = true;
    await peer.expect(/x/);
  };
  const peer = await playServer(t, ...Array(10).fill([{ tls: { cert: certPem, key: keyPem } }, stay]));
  (() => { for (let i = 0; i < 10; ++i) must(new Socket(), 'Connect', '127.0.0.1', peer.port, true, 5000); })();
  v8.setFlagsFromString('--expose-gc');
  const gc = vm.runInNewContext('gc');
  const took = await new Promise((resolve) => setImmediate(() => {
    const start = Date.now();
    gc();
    setImmediate(() => resolve(Date.now() - start));
  }));
  assert.ok(took < 1000, `${took} ms`);
  await assert.rejects(peer.heard()); // the peer has heard of the end
});

test('a packet that wakes machines', async (t) => {
  const { socket } = await connected(t, async (peer) => {
    const udp = require('node:dgram').createSocket('udp4');
    await new Promise((resolve) => udp.bind(0, '0.0.0.0', resolve));
    await peer.send(`${udp.address().port}\n`);
    for (let i = 0; i < 2; i++) await peer.send(await new Promise((resolve) => udp.once('message', (packet) => resolve(`${packet.toString('hex')}\n`))));
    udp.close();
  });
  const port = parseInt(must(socket, 'ReceiveUntilMatch', '\n'), 10);
  const packet = 'ff'.repeat(6) + '001122aabbcc'.repeat(16);
  must(socket, 'SendWakeOnLan', '001122AABBCC', port, '127.255.255.255');
  assert.strictEqual(must(socket, 'ReceiveUntilMatch', '\n'), `${packet}\n`);
  must(socket, 'SendWakeOnLan2', '00-11-22-aa-bb-cc', port, '127.255.255.255', '01020304');
  assert.strictEqual(must(socket, 'ReceiveUntilMatch', '\n'), `${packet}01020304\n`);
  for (const odd of ['001122aabb', 'x01122aabbccx', '00 11 22 aa bb c c']) assert.strictEqual(socket.SendWakeOnLan(odd, port, '127.255.255.255'), false);
  assert.strictEqual(socket.SendWakeOnLan2('001122aabbcc', port, '127.255.255.255', '0102030405'), false);
  assert.match(socket.LastErrorText, /0, 4, or 6 bytes[^]*|passwordLen: 5/);
});

test('the session log, and small things', async (t) => {
  const { socket } = await connected(t, /a\r\n/, 'b\n');
  Object.assign(socket, { KeepSessionLog: true, HeartbeatMs: 10 });
  must(socket, 'SendString', 'a\r\n');
  must(socket, 'ReceiveString');
  assert.match(socket.SessionLog, /SendString[^]*a\\r\\n[^]*ReceiveString1[^]*b\\n/);
  socket.ClearSessionLog();
  assert.strictEqual(socket.SessionLog.trim(), '');

  const other = new Socket();
  must(other, 'TakeConnection', socket);
  assert.deepStrictEqual([other.TakeConnection(socket), other.LastMethodFailed], [false, true]);
  assert.match(other.LastErrorText, /No socket exists for taking/);
  assert.strictEqual(other.CheckWriteable(10), 1);
  assert.strictEqual(socket.CheckWriteable(10), -1);
  assert.strictEqual(other.ObjectId, socket.ObjectId + 1);

  for (const [host, address] of [['LOCALHOST', '127.0.0.1'], ['2001:DB8::5', '2001:db8::5'], ['[::1]', '::1']]) assert.strictEqual(must(other, 'DnsLookup', host, 1000), address);
  assert.match(other.MyIpAddress, /^\d+\.\d+\.\d+\.\d+$/);
  assert.match(must(other, 'BuildHttpGetRequest', 'https://a.test/b?c=d#e'), /^GET \/b\?c=d HTTP\/1.1\r\n[^]*\r\nHost: a.test\r\n\r\n$/);
  assert.match(must(other, 'BuildHttpGetRequest', 'http://a.test:81/b\r\nX: c'), /^GET \/b%0D%0AX:%20c HTTP\/1.1\r\n[^]*\r\nHost: a.test:81\r\n\r\n$/);
  assert.strictEqual(other.BuildHttpGetRequest('http://a.test\r\nX/b'), null);
  other.PreferIpv6 = true;
  assert.strictEqual(other.ListenIpv6, true);
});
