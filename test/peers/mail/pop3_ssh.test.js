'use strict';
// MailMan fetches mail through a real SSH server: the tunnel outlives the sessions in it.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { tolvane, must, scratch, run, dataFile, freePort, serve, lacks, playServer } = require('../../support');

const tls = { cert: fs.readFileSync(dataFile('pki/signers/rsa.pem')), key: fs.readFileSync(dataFile('pki/signers/rsa.key')) };

test('sessions come and go in a tunnel', { skip: lacks('sshd') }, async (t) => {
  const dir = scratch();
  fs.chmodSync(dir(), 0o755);
  run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', dir('host')]);
  const port = freePort();
  dir('sshd_config', `Port ${port}\nListenAddress 127.0.0.1\nHostKey ${dir('host')}\nUsePAM no\nPidFile none\n`);
  await serve(t, ['/usr/sbin/sshd', '-D', '-e', '-f', dir('sshd_config')], { port, from: 'sshd', users: { joe: 'Secret1' } });
  const login = [/^USER joe\r\n/, '+OK\r\n', /^PASS x\r\n/, '+OK\r\n', /^STAT\r\n/, '+OK 2 20\r\n'];
  const peer = await playServer(t, ['+OK one\r\n', ...login, /^QUIT\r\n/, '+OK\r\n'],
    ['+OK two\r\n', /^CAPA\r\n/, '-ERR\r\n', /^STLS\r\n/, '+OK\r\n', { tls }, ...login, /^DELE 1\r\n/, '+OK\r\n', /^NOOP\r\n/, 'nonsense\r\n', Infinity],
    ['+OK three\r\n', /^CAPA\r\n/, '-ERR\r\n', /^STLS\r\n/, '+OK\r\n', { tls }, ...login, Infinity]);

  const mailman = Object.assign(new tolvane.MailMan(), { MailHost: '127.0.0.1', MailPort: peer.port, PopUsername: 'joe', PopPassword: 'x', ReadTimeout: 5 });
  must(mailman, 'SshOpenTunnel', '127.0.0.1', port);
  must(mailman, 'SshAuthenticatePw', 'joe', 'Secret1');
  assert.strictEqual(must(mailman, 'CheckMail'), 2);
  must(mailman, 'Pop3EndSession');
  assert.strictEqual(mailman.IsPop3Connected, false);
  mailman.Pop3Stls = true;
  assert.strictEqual(must(mailman, 'CheckMail'), 2);
  must(mailman, 'DeleteByMsgnum', 1);
  assert.strictEqual(mailman.Pop3Noop(), false); // out of step: this session is over, and the tunnel is not
  assert.strictEqual(must(mailman, 'CheckMail'), 2);
  must(mailman, 'Pop3EndSessionNoQuit');
  must(mailman, 'SshCloseTunnel');
  assert.doesNotMatch(await peer.heard(1), /QUIT/);
});
