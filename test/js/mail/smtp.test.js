'use strict';
// Sending over SMTP, to peers that play a part. Real servers: test/peers/mail/smtp.test.js.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, must, playServer, scratch } = require('../../support');

const { MailMan, Email, StringArray } = tolvane;

const hello = (...extensions) => ['220 hello\r\n', /^EHLO .*\r\n/, ['mx.test', ...extensions].map((x, i, all) => `250${i + 1 < all.length ? '-' : ' '}${x}\r\n`).join('')];
const bye = [/QUIT\r\n/, '221 bye\r\n'];

function sender(peer, settings = {}) {
  return Object.assign(new MailMan(), { SmtpHost: '127.0.0.1', SmtpPort: peer.port, ReadTimeout: 5, ...settings });
}
const texts = (list) => Array.from({ length: list.Count }, (_, i) => list.GetString(i));
function newEmail(to = ['al@b.test'], body = 'Hello') {
  const email = Object.assign(new Email(), { Subject: 'Hi', From: 'Joe <joe@a.test>', Body: body });
  for (const address of to) email.AddTo('', address);
  return email;
}

test('an e-mail goes out in one group of commands, and a refused recipient stops nobody else', async (t) => {
  const peer = await playServer(t, [...hello('PIPELINING', 'DSN'),
    /^MAIL FROM:<joe@a\.test> RET=HDRS ENVID=a\+20b\r\nRCPT TO:<al@b\.test> NOTIFY=SUCCESS,FAILURE\r\nRCPT TO:<no@b\.test> NOTIFY=SUCCESS,FAILURE\r\nDATA\r\n/,
    '250 ok\r\n250 ok\r\n550 no\r\n354 go\r\n', /\r\n\.\r\n/, '250 done\r\n', ...bye]);
  const mailman = sender(peer, { DsnRet: 'HDRS', DsnEnvid: 'a b', DsnNotify: 'SUCCESS, FAILURE' });
  const email = newEmail(['al@b.test', 'no@b.test'], '.\r\nfirst\n.second\r\n');
  email.AddBcc('', 'AL@b.test'); // who gets it already
  must(mailman, 'SendEmail', email);
  assert.deepStrictEqual(texts(mailman.GetBadEmailAddrs()), ['no@b.test']);
  assert.deepStrictEqual(texts(mailman.GetSentToEmailAddrs()), ['al@b.test']);
  assert.strictEqual(mailman.SmtpFailReason, 'Success');
  must(mailman, 'CloseSmtpConnection');
  const heard = await peer.heard();
  assert.match(heard, /\r\n\r\n\.\.\r\nfirst\r\n\.\.second\r\n\.\r\nQUIT/);
  assert.doesNotMatch(heard, /^(Bcc|QXX-)/im);
});
