'use strict';
// Connections through real proxies, with their logins, and through some that only play one.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { tolvane, must, scratch, run, freePort, serve, lacks, playServer, untilWaiting } = require('../../support');
const { Socket, Ntlm } = tolvane;

const dir = scratch();
fs.chmodSync(dir(), 0o755); // squid gives up root's rights

const cert = [dir('cert.pem'), dir('key.pem')];
run('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=localhost', '-out', cert[0], '-keyout', cert[1]]);

// A server that gives each line back. The one with TLS turns it round.
async function targets(t) {
  const [plain, tls] = [freePort(), freePort()];
  await serve(t, ['socat', `TCP-LISTEN:${plain},bind=127.0.0.1,fork,reuseaddr`, 'PIPE'], { port: plain, from: 'socat' });
  await serve(t, ['openssl', 's_server', '-accept', `127.0.0.1:${tls}`, '-cert', cert[0], '-key', cert[1], '-tls1_2', '-rev'], { port: tls });
  return [['127.0.0.1', plain, false], ['localhost', tls, true]];
}

function talk(settings, target) {
  const socket = Object.assign(new Socket(), { MaxReadIdleMs: 10e3 }, settings);
  must(socket, 'Connect', ...target, 10e3);
  must(socket, 'SendString', 'level\n');
  assert.strictEqual(must(socket, 'ReceiveUntilMatch', '\n'), 'level\n');
  must(socket, 'Close', 100);
}

function refused(settings, target, reason) {
  const socket = Object.assign(new Socket(), settings);
  assert.strictEqual(socket.Connect(...target, 10e3), false);
  assert.strictEqual(socket.ConnectFailReason, reason, socket.LastErrorText);
  for (const secret of ['Secret1', 'Wrong2', Buffer.from('joe:Secret1').toString('base64')]) assert.ok(!socket.LastErrorText.includes(secret));
}

test('SOCKS 5 with a login', { skip: lacks('microsocks') || lacks('socat') }, async (t) => {
  const port = freePort();
  await serve(t, ['microsocks', '-i', '127.0.0.1', '-p', port, '-u', 'joe', '-P', 'Secret1'], { port, from: 'microsocks' });
  const proxy = { SocksVersion: 5, SocksHostname: '127.0.0.1', SocksPort: port, SocksUsername: 'joe', SocksPassword: 'Secret1' };
  const servers = await targets(t);
  for (const target of servers) talk(proxy, target);
  refused({ ...proxy, SocksPassword: 'Wrong2' }, servers[0], 50);
  refused({ ...proxy, SocksPassword: '' }, servers[0], 7);
  refused(proxy, ['127.0.0.1', freePort(), false], 7);
});

test('an HTTP proxy with Basic', { skip: lacks('tinyproxy') || lacks('socat') }, async (t) => {
  const port = freePort();
  const config = dir('tinyproxy.conf', `Port ${port}\nListen 127.0.0.1\nTimeout 60\nBasicAuth joe Secret1\n`);
  await serve(t, ['tinyproxy', '-d', '-c', config], { port, from: 'tinyproxy' });
  const proxy = { HttpProxyHostname: '127.0.0.1', HttpProxyPort: port, HttpProxyUsername: 'joe', HttpProxyPassword: 'Secret1' };
  const servers = await targets(t);
  for (const target of servers) {
    talk(proxy, target); // it asks for the login
    talk({ ...proxy, HttpProxyAuthMethod: 'Basic' }, target);
    refused({ ...proxy, HttpProxyPassword: 'Wrong2' }, target, 50);
    refused({ ...proxy, HttpProxyUsername: '' }, target, 50);
  }
});

test('an HTTP proxy with NTLM', { skip: lacks('squid') || lacks('socat') }, async (t) => {
  const server = Object.assign(new Ntlm(), { TargetName: 'PROXY', NetBiosDomainName: 'DOM', NetBiosComputerName: 'PROXY' });
  const challenge = must(server, 'GenType2', must(new Ntlm(), 'GenType1'));
  const helper = dir('helper', `import base64, sys
for line in iter(sys.stdin.readline, ''):
    kind, _, message = line.strip().partition(' ')
    known = 'joe'.encode('utf-16le') in base64.b64decode(message)
    print('TT ${challenge}' if kind == 'YR' else 'AF joe' if known else 'NA unknown', flush=True)
`);
  const port = freePort();
  const config = dir('squid.conf', `http_port 127.0.0.1:${port}
auth_param ntlm program /usr/bin/python3 ${helper}
auth_param ntlm children 1
acl known proxy_auth REQUIRED
http_access allow known
http_access deny all
cache_effective_user www-data
cache_log /dev/null
access_log none
pid_filename none
pinger_enable off
visible_hostname localhost
`);
  t.after(() => {
    for (const file of fs.readdirSync('/dev/shm')) if (file.startsWith(`squid${port}-`)) fs.unlinkSync(`/dev/shm/${file}`);
  });
  await serve(t, ['squid', '-N', '-n', `squid${port}`, '-f', config], { port, from: 'squid' });
  const proxy = { HttpProxyHostname: '127.0.0.1', HttpProxyPort: port, HttpProxyUsername: 'joe', HttpProxyPassword: 'Secret1' };
  for (const target of await targets(t)) {
    talk({ ...proxy, HttpProxyAuthMethod: 'NTLM' }, target);
    talk(proxy, target);
    refused({ ...proxy, HttpProxyUsername: 'ann' }, target, 50);
  }
});

test('an HTTP proxy with Digest, which gets no other login', async (t) => {
  const asks = (method) => [/\r\n\r\n/, `HTTP/1.1 407 no\r\nProxy-Authenticate: ${method}\r\nContent-Length: 0\r\n\r\n`];
  const peer = await playServer(t, asks('Digest realm="x", nonce="n", qop="auth"'),
    [/Proxy-Authorization: Digest username="joe", realm="x", nonce="n", uri="a\.test:443"[^]*\r\n\r\n/, 'HTTP/1.1 200 ok\r\n\r\nhello'], asks('Basic realm="x"'));
  const socket = Object.assign(new Socket(), {
    HttpProxyHostname: '127.0.0.1', HttpProxyPort: peer.port, HttpProxyAuthMethod: 'digest', HttpProxyUsername: 'joe', HttpProxyPassword: 'pw',
  });
  must(socket, 'Connect', 'a.test', 443, false, 5000);
  assert.strictEqual(must(socket, 'ReceiveString'), 'hello');
  assert.strictEqual(socket.Connect('a.test', 443, false, 5000), false);
});

test('whoever takes a connection over goes by its proxy, too', async (t) => {
  const answer = Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]);
  const proxy = await playServer(t, ...Array(10).fill([/^\x05\x01\x00/, answer.subarray(0, 2), /\x01\xbb$/, answer, 'by proxy', Infinity]));
  const settings = { SocksVersion: 5, SocksHostname: '127.0.0.1', SocksPort: proxy.port, MaxReadIdleMs: 5000 };
  const connect = (socket) => {
    must(socket, 'Connect', '127.0.0.1', 443, false, 5000);
    assert.strictEqual(must(socket, 'ReceiveString'), 'by proxy');
    return socket;
  };
  const first = connect(Object.assign(new Socket(), settings));
  connect(must(first, 'CloneSocket'));
  const taker = new Socket();
  must(taker, 'TakeConnection', first);
  connect(taker);
  const set = new Socket();
  must(set, 'TakeSocket', taker);
  connect(Object.assign(set, { SelectorIndex: 0 }));

  const direct = await playServer(t, [Infinity], ...Array(2).fill([{ tls: { cert: fs.readFileSync(cert[0]), key: fs.readFileSync(cert[1]) } }, Infinity]));
  const socket = new Socket();
  must(socket, 'Connect', '127.0.0.1', direct.port, false, 5000);
  const other = Object.assign(new Socket(), settings);
  must(other, 'TakeSocket', socket);
  connect(Object.assign(other, { SelectorIndex: 0 }));
  // A set lends its settings only as long as it has them.
  Object.assign(other, { SocksVersion: 0, RequireSslCertVerify: true });
  const reconnect = () => [other.Connect('127.0.0.1', direct.port, true, 5000), other.ConnectFailReason];
  assert.deepStrictEqual(reconnect(), [false, 106]);
  other.RequireSslCertVerify = false;
  assert.deepStrictEqual(reconnect(), [true, 0]);
});

test('what is said during a connect goes nowhere, and the connect can be ended', async (t) => {
  for (const settings of [{ SocksVersion: 5 }, {}, { HttpProxyHostname: '' }]) {
    const proxy = await playServer(t, [/^(\x05\x01\x00|CONNECT[^]*\r\n\r\n|\x16)/, Infinity]);
    const socket = Object.assign(new Socket(), {
      SocksHostname: '127.0.0.1', SocksPort: proxy.port, HttpProxyHostname: '127.0.0.1', HttpProxyPort: proxy.port, ...settings,
    });
    const connecting = socket.ConnectAsync('127.0.0.1', proxy.port, true, 5000);
    const ended = new Promise((resolve) => connecting.Run(resolve));
    await untilWaiting(connecting);
    assert.deepStrictEqual([socket.IsConnected, socket.SendString('secret'), socket.ReceiveString()], [false, false, null]);
    assert.strictEqual(socket.Connect('127.0.0.1', proxy.port, true, 5000), false);
    must(socket, 'Close', 10);
    await ended;
    assert.deepStrictEqual([connecting.TaskSuccess, socket.ConnectFailReason], [false, 4]);
    assert.doesNotMatch(String(await proxy.heard()), /secret/);
  }
});

test('odd proxies', async (t) => {
  const socks = (version, ...dialogue) => [{ SocksVersion: version, SocksUsername: 'joe', SocksPassword: 'pw' }, dialogue];
  const http = (...dialogue) => [{ HttpProxyAuthMethod: 'basic' }, dialogue];
  const bytes = (...list) => Buffer.from(list);
  for (const [[settings, dialogue], reason, heard = /./, host = 'localhost'] of [
    [socks(4, /joe\0$/, bytes(0, 90, 0, 0, 0, 0, 0, 0), 'hello'), 0, /^\x04\x01\x01\xbb\x7f\x00\x00\x01joe\0$/],
    [socks(4, /joe\0$/, bytes(0, 91, 0, 0, 0, 0, 0, 0)), 7],
    [socks(4, /joe\0$/, bytes(0, 90, 0, 0, 0, 0, 0, 0)), 7, /./, '2001:db8::1'],
    [socks(5, /^\x05\x02\x00\x02$/, bytes(5, 0), /\xbb$/, bytes(5, 0, 0, 3, 3, 97, 98, 99, 0, 80), 'hello'), 0, /\x05\x01\x00\x01\x7f\x00\x00\x01\x01\xbb$/],
    [socks(5, /\x02$/, bytes(5, 255)), 7],
    [socks(5, /\x02$/, bytes(5, 0), /\xbb$/, bytes(5, 5, 0, 1)), 7],
    [http(/\r\n\r\n/, 'HTTP/1.1 200\r\nContent-Length: 5\r\n\r\nhello'), 0, /^CONNECT localhost:443 HTTP\/1.1\r\n/],
    [http(/\r\n\r\n/, 'HTTP/1.1 200\r\n\r\nhello'), 0, /^CONNECT xn--bcher-kva\.test:443 /, 'Bücher.test'],
    [http(/\r\n\r\n/, 'HTTP/1.0 2000 no\r\n\r\n'), 7],
    [http(/\r\n\r\n/, 'x'.repeat(70000)), 7],
    [http(/\r\n\r\n/, Infinity), 6],
    [http(/\r\n\r\n/, ...Array(20).fill(['H', 100]).flat()), 6],
    [socks(5, /\x02$/, bytes(5, 0), /\xbb$/, bytes(5, 0, 0, 3, 99), ...Array(20).fill(['a', 100]).flat()), 6],
    [socks(5, /\x02$/, 300, bytes(5, 0), /\xbb$/, 300, bytes(5, 0, 0, 1, 0, 0, 0, 0, 0, 80)), 6],
  ]) {
    const peer = await playServer(t, dialogue);
    const socket = Object.assign(new Socket(), {
      SocksHostname: '127.0.0.1', SocksPort: peer.port, HttpProxyHostname: `http://127.0.0.1:${peer.port}/`, ...settings,
    });
    assert.strictEqual(socket.Connect(host, 443, false, 500), reason === 0, socket.LastErrorText);
    assert.strictEqual(socket.ConnectFailReason, reason, socket.LastErrorText);
    if (reason === 0) assert.strictEqual(must(socket, 'ReceiveString'), 'hello');
    if (reason === 0) assert.match(await peer.heard(), heard);
  }
  const socket = Object.assign(new Socket(), { HttpProxyHostname: '127.0.0.1', HttpProxyPort: 1 });
  assert.strictEqual(socket.Connect('a.test\r\nEvil: yes', 443, false, 500), false);
  assert.match(socket.LastErrorText, /no host name/);
});
