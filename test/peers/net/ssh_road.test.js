'use strict';
// Sockets whose connections run through a real SSH server.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { tolvane, must, scratch, run, dataFile, freePort, serve, lacks, playServer } = require('../../support');
const { Socket, Ssh, SshKey } = tolvane;

const dir = scratch();
fs.chmodSync(dir(), 0o755);
run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', dir('host')]);
run('ssh-keygen', ['-q', '-t', 'rsa', '-m', 'PEM', '-N', '', '-f', dir('joe')]);
const tls = { cert: fs.readFileSync(dataFile('pki/signers/rsa.pem')), key: fs.readFileSync(dataFile('pki/signers/rsa.key')) };

async function sshd(t) {
  const port = freePort();
  const config = dir('sshd_config', `Port ${port}
ListenAddress 127.0.0.1
HostKey ${dir('host')}
AuthorizedKeysFile ${dir('joe.pub')}
StrictModes no
UsePAM no
PidFile none
`);
  await serve(t, ['/usr/sbin/sshd', '-D', '-e', '-f', config], { port, from: 'sshd', users: { joe: 'Secret1' } });
  return port;
}

test('several connections share one SSH connection', { skip: lacks('sshd') }, async (t) => {
  const port = await sshd(t);
  const hello = (name) => [/^hi\n/, `${name}\n`, /^bye\n/];
  const plain = await playServer(t, hello('one'), hello('two'), hello('three'), hello('direct'));
  const secure = await playServer(t, [{ tls }, ...hello('secret')]);
  const talk = (socket, name) => {
    must(socket, 'SendString', 'hi\n');
    assert.strictEqual(must(socket, 'ReceiveUntilMatch', '\n'), `${name}\n`);
  };

  const socket = Object.assign(new Socket(), { MaxReadIdleMs: 10e3 });
  assert.strictEqual(socket.SshOpenChannel('127.0.0.1', plain.port, false, 5000), null);
  assert.match(socket.LastErrorText, /No SSH tunnel/);
  socket.Connect('127.0.0.1', port, false, 1); // whose time is not that of the tunnel
  must(socket, 'SshOpenTunnel', '127.0.0.1', port);
  assert.strictEqual(socket.SshAuthenticatePw('joe', 'wrong'), false);
  must(socket, 'SshAuthenticatePw', 'joe', 'Secret1');
  must(socket, 'Connect', '127.0.0.1', plain.port, false, 5000);
  talk(socket, 'one');
  const second = must(socket, 'SshOpenChannel', 'localhost', secure.port, true, 5000);
  const third = must(socket, 'SshOpenChannel', '127.0.0.1', plain.port, false, 5000);
  assert.strictEqual(socket.SshOpenChannel('127.0.0.1', freePort(), false, 5000), null);

  // A set tells them apart, though all come over one connection.
  must(second, 'SendString', 'hi\n');
  const set = new Socket();
  for (const member of [third, second]) must(set, 'TakeSocket', member);
  assert.strictEqual(set.SelectForReading(5000), 1);
  set.SelectorReadIndex = 0;
  assert.strictEqual(must(set, 'ReceiveUntilMatch', '\n'), 'secret\n');
  set.SelectorReadIndex = -1;
  assert.strictEqual(set.SelectForReading(50), 0);
  assert.strictEqual(set.SelectForWriting(5000), 2);
  set.SelectorIndex = 0;
  talk(set, 'two');

  must(socket, 'Close', 1000);
  assert.match(socket.LastErrorText, /SSH tunnel remains open/);
  must(socket, 'Connect', '127.0.0.1', plain.port, false, 5000);
  talk(socket, 'three');
  must(socket, 'SshCloseTunnel');
  must(socket, 'Connect', '127.0.0.1', plain.port, false, 5000);
  talk(socket, 'direct');
});

test('nothing counts as sent once the peer has gone, or the SSH connection is lost', { skip: lacks('sshd') }, async (t) => {
  const ssh = new Ssh();
  must(ssh, 'Connect', '127.0.0.1', await sshd(t));
  must(ssh, 'AuthenticatePw', 'joe', 'Secret1');
  const peer = await playServer(t, ['busy', (peer) => peer.socket.destroySoon()], [Infinity]);
  const socket = new Socket();
  must(socket, 'UseSsh', ssh);
  must(socket, 'Connect', '127.0.0.1', peer.port, false, 5000);
  while (socket.SendString('x')) await new Promise(setImmediate);
  assert.deepStrictEqual([socket.SendFailReason, socket.ReceiveString()], [10, 'busy']);
  must(socket, 'Connect', '127.0.0.1', peer.port, false, 5000);
  must(socket, 'SendString', 'x');
  ssh.Disconnect();
  assert.deepStrictEqual([socket.SendString('x'), socket.SendFailReason], [false, 10]);
});

test('a login with a key, much data, and TLS in the middle', { skip: lacks('sshd') }, async (t) => {
  const port = await sshd(t);
  const size = 5e6;
  const peer = await playServer(t, [Buffer.alloc(size, 'x'), /go/, { tls }, 'secret', /bye/]);
  const key = new SshKey();
  must(key, 'FromOpenSshPrivateKey', fs.readFileSync(dir('joe'), 'latin1'));
  const socket = Object.assign(new Socket(), { MaxReadIdleMs: 10e3 });
  must(socket, 'SshOpenTunnel', '127.0.0.1', port);
  must(socket, 'SshAuthenticatePk', 'joe', key);
  must(socket, 'Connect', '127.0.0.1', peer.port, false, 5000);
  assert.ok(must(socket, 'ReceiveBytesN', size).equals(Buffer.alloc(size, 'x')));
  must(socket, 'SendString', 'go');
  must(socket, 'ConvertToSsl');
  assert.strictEqual(must(socket, 'ReceiveString'), 'secret');
  must(socket, 'SendString', 'bye');
  await peer.heard();
  assert.deepStrictEqual([socket.ReceiveString(), socket.ReceiveFailReason, socket.IsConnected], [null, 10, false]);
});

test('Close waits until the other side has all', { skip: lacks('sshd') }, async (t) => {
  const port = await sshd(t);
  const socket = Object.assign(new Socket(), { MaxReadIdleMs: 10e3 });
  must(socket, 'SshOpenTunnel', '127.0.0.1', port);
  must(socket, 'SshAuthenticatePw', 'joe', 'Secret1');
  // A server that takes its time, and has something to say meanwhile.
  const slow = await playServer(t, [async (peer) => {
    for (; !peer.closed; await new Promise((resolve) => setTimeout(resolve, 5))) {
      peer.socket.isPaused() ? peer.socket.resume() : peer.socket.pause();
      peer.socket.write('more');
    }
  }]);
  must(socket, 'Connect', '127.0.0.1', slow.port, false, 10e3);
  must(socket, 'SendBytes', Buffer.alloc(1e6, 'x'));
  must(socket, 'Close', 10e3);
  assert.strictEqual((await slow.heard()).length, 1e6);
});

test('SOCKS 4 and 5 by ssh -D', { skip: lacks('sshd') }, async (t) => {
  const port = await sshd(t);
  const proxy = freePort();
  fs.chmodSync(dir('joe'), 0o600);
  const options = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'LogLevel=ERROR'].flatMap((option) => ['-o', option]);
  await serve(t, ['ssh', '-N', '-F', '/dev/null', ...options, '-i', dir('joe'), '-p', port, '-D', `127.0.0.1:${proxy}`, 'joe@127.0.0.1'], { port: proxy });
  const peer = await playServer(t, ['four'], ['five']);
  for (const [version, text] of [[4, 'four'], [5, 'five']]) {
    const socket = Object.assign(new Socket(), { SocksVersion: version, SocksHostname: '127.0.0.1', SocksPort: proxy, MaxReadIdleMs: 5000 });
    must(socket, 'Connect', 'localhost', peer.port, false, 5000);
    assert.strictEqual(must(socket, 'ReceiveString'), text);
  }
});

test('a limit holds for one connection, not for those beside it', { skip: lacks('sshd') }, async (t) => {
  const socket = Object.assign(new Socket(), { MaxReadIdleMs: 10e3 });
  must(socket, 'SshOpenTunnel', '127.0.0.1', await sshd(t));
  must(socket, 'SshAuthenticatePw', 'joe', 'Secret1');
  const peer = await playServer(t, ...Array(2).fill([{ tls }, /end/, Infinity]));
  const [slow, fast] = [1, 2].map(() => must(socket, 'SshOpenChannel', '127.0.0.1', peer.port, true, 5000));
  slow.BandwidthThrottleUp = 100000;
  const ended = [];
  await Promise.all([slow, fast, fast, fast].map((one) => new Promise((resolve) => {
    one.SendStringAsync(`${'x'.repeat(200000)}end`).Run((task) => resolve(ended.push(task.TaskSuccess && (one === slow ? 'slow' : 'fast'))));
  })));
  assert.deepStrictEqual(ended, ['fast', 'fast', 'fast', 'slow']);
});
