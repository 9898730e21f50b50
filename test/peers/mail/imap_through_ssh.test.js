'use strict';
// Imap through the connection of an Ssh object, to Dovecot behind OpenSSH.
const test = require('node:test');
const assert = require('node:assert');
const { tolvane, must, lacks } = require('../../support');
const { startSshd, logIn } = require('../ssh/ssh_peer');
const { startDovecot, skip } = require('./dovecot');

test('UseSsh needs a connection, and then carries the session', { skip: skip || lacks('sshd') }, async (t) => {
  const [server, mail] = [await startSshd(t), await startDovecot()];
  const imap = Object.assign(new tolvane.Imap(), { Port: mail.port, ReadTimeout: 20 });
  assert.strictEqual(imap.UseSsh(new tolvane.Ssh()), false);
  assert.match(imap.LastErrorText, /No SSH transport exists/);
  const ssh = logIn(server.port);
  must(imap, 'UseSsh', ssh);
  must(imap, 'Connect', '127.0.0.1');
  must(imap, 'Login', 'joe', 'Secret1');
  must(imap, 'SelectMailbox', 'INBOX');
  must(imap, 'Disconnect');
  assert.ok(ssh.IsConnected);
});
