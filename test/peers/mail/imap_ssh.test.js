'use strict';
// Imap through a real SSH server: the tunnel outlives the sessions in it.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { tolvane, must, scratch, run, dataFile, freePort, serve, lacks, playServer } = require('../../support');
const { Imap, Socket, SshKey } = tolvane;

const tls = { cert: fs.readFileSync(dataFile('pki/signers/rsa.pem')), key: fs.readFileSync(dataFile('pki/signers/rsa.key')) };

test('sessions come and go in a tunnel', { skip: lacks('sshd') }, async (t) => {
  const dir = scratch();
  fs.chmodSync(dir(), 0o755);
  run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', dir('host')]);
  run('ssh-keygen', ['-q', '-t', 'rsa', '-m', 'PEM', '-N', '', '-f', dir('joe')]);
  const port = freePort();
  const config = dir('sshd_config', `Port ${port}\nListenAddress 127.0.0.1\nHostKey ${dir('host')}\nAuthorizedKeysFile ${dir('joe.pub')}\nStrictModes no\nUsePAM no\nPidFile none\n`)
    || dir('sshd_config');
  await serve(t, ['/usr/sbin/sshd', '-D', '-e', '-f', config], { port, from: 'sshd', users: { joe: 'Secret1' } });
  const login = (n) => [/LOGIN .*\r\n/, `aaa${n} OK in\r\n`];
  const peer = await playServer(t, ['* OK one\r\n', ...login('b'), Infinity],
    ['* OK two\r\n', /^aaac STARTTLS\r\n/, 'aaac OK\r\n', { tls }, ...login('d'), Infinity], ['* OK three\r\n', ...login('b'), Infinity]);

  const imap = Object.assign(new Imap(), { Port: peer.port });
  must(imap, 'SshOpenTunnel', '127.0.0.1', port);
  assert.strictEqual(imap.SshAuthenticatePw('joe', 'wrong'), false);
  must(imap, 'SshAuthenticatePw', 'joe', 'Secret1');
  for (const StartTls of [false, true]) {
    imap.StartTls = StartTls;
    must(imap, 'Connect', '127.0.0.1');
    must(imap, 'Login', 'joe', 'x');
    assert.ok(imap.IsConnected());
    must(imap, 'Disconnect');
    assert.ok(!imap.IsConnected());
  }
  must(imap, 'SshCloseTunnel');

  const socket = new Socket();
  const key = new SshKey();
  must(key, 'FromOpenSshPrivateKey', fs.readFileSync(dir('joe'), 'utf8'));
  must(socket, 'SshOpenTunnel', '127.0.0.1', port);
  must(socket, 'SshAuthenticatePk', 'joe', key);
  const other = Object.assign(new Imap(), { Port: peer.port });
  assert.strictEqual(other.UseSshTunnel(new Socket()), false);
  must(other, 'UseSshTunnel', socket);
  must(other, 'Connect', 'localhost');
  must(other, 'Login', 'joe', 'x');
});
