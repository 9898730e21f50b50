'use strict';
// The network closes the connection to a real server anywhere. No message is half a message, and the same object works
// again after it has connected anew.
const test = require('node:test');
const assert = require('node:assert');
const { tolvane, breakOff } = require('../../support');
const { startDovecot, skip } = require('./dovecot');

const mime = `From: Al <al@a.test>\r\nSubject: x\r\n\r\n${'A line of the message.\r\n'.repeat(5000)}`;
const places = [0, 150, 900, 60000, mime.length + 200];

test('a message comes whole or not at all', { skip }, async (t) => {
  const mail = await startDovecot();
  mail.doveadm('save', '-u', 'joe', '-m', 'INBOX', mail.dir('x.eml', mime));
  const clients = {
    imap: [mail.port, (port) => {
      const imap = Object.assign(new tolvane.Imap(), { Port: port, ReadTimeout: 10 });
      return () => imap.Connect('127.0.0.1') && imap.Login('joe', 'Secret1') && imap.SelectMailbox('INBOX') && imap.FetchSingleAsMime(1, false);
    }],
    pop3: [mail.popPort, (port) => {
      const mailman = Object.assign(new tolvane.MailMan(), { MailHost: '127.0.0.1', MailPort: port, PopUsername: 'joe', PopPassword: 'Secret1', ReadTimeout: 10 });
      return () => mailman.Pop3BeginSession() && `${mailman.FetchMimeByMsgnum(1)}`;
    }],
  };
  for (const [name, [port, open]] of Object.entries(clients)) {
    for (const place of places) {
      const fetch = open((await breakOff(t, port, place)).port);
      const first = fetch();
      assert.ok(!first || first.trimEnd() === mime.trimEnd(), `${name}: ${first?.length} bytes, cut after ${place}`);
      if (place <= 60000) assert.ok(!first, `${name}: ${place}`);
      assert.strictEqual((first || fetch() || '').trimEnd(), mime.trimEnd(), `${name}: ${place}`);
    }
  }
});
