'use strict';
// Logins and commands with Dovecot.
const test = require('node:test');
const assert = require('node:assert');
const { tolvane, must } = require('../../support');
const { startDovecot, skip } = require('./dovecot');
const { Imap } = tolvane;

let started;
const connect = async (settings = {}) => {
  const mail = await (started ??= startDovecot());
  const imap = Object.assign(new Imap(), { Port: mail.port, ReadTimeout: 20, KeepSessionLog: true }, settings);
  if (imap.Ssl) imap.Port = mail.tlsPort;
  must(imap, 'Connect', '127.0.0.1');
  return imap;
};

test('every login, in the clear and with both ways of TLS', { skip }, async () => {
  for (const road of [{}, { StartTls: true }, { Ssl: true }]) {
    for (const AuthMethod of ['LOGIN', 'PLAIN', 'CRAM-MD5', 'DIGEST-MD5', 'XOAUTH2']) {
      const password = AuthMethod === 'XOAUTH2' ? 'tok' : 'Secret1';
      const imap = await connect({ ...road, AuthMethod });
      assert.strictEqual(imap.Login('joe', 'wrong'), false);
      must(imap, 'Login', 'joe', password);
      must(imap, 'Noop');
      assert.match(must(imap, 'Capability'), /IMAP4rev1/);
      assert.doesNotMatch(imap.SessionLog, /Secret1|dG9r/);
      must(imap, 'Logout');
      assert.ok(imap.Disconnect());
    }
  }
});
