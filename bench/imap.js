'use strict';
// Imap beside imapflow, over one session each with Dovecot.
const { ImapFlow } = require('imapflow');
const { tolvane, must } = require('../test/support');
const { startDovecot } = require('../test/peers/mail/dovecot');
const { compareAsync } = require('./bench');

(async () => {
  const mail = await startDovecot();
  const imap = Object.assign(new tolvane.Imap(), { Port: mail.port, PeekMode: true });
  must(imap, 'Connect', '127.0.0.1');
  must(imap, 'Login', 'joe', 'Secret1');
  const message = (lines) => `Subject: x\r\nFrom: a@b.test\r\n\r\n${`${'x'.repeat(70)}\r\n`.repeat(lines)}`;
  for (const mailbox of ['many', 'large']) must(imap, 'CreateMailbox', mailbox);
  must(imap, 'AppendMime', 'large', message(1400000));
  for (let i = 0; i < 2500; i++) must(imap, 'AppendMime', 'many', message(70));
  must(imap, 'SelectMailbox', 'many');
  for (const times of [1, 2, 4]) must(imap, 'CopySequence', 1, 2500 * times, 'many') && must(imap, 'SelectMailbox', 'many');

  const flow = new ImapFlow({ host: '127.0.0.1', port: mail.port, secure: false, doSTARTTLS: false, logger: false, auth: { user: 'joe', pass: 'Secret1' } });
  await flow.connect();
  await flow.mailboxOpen('many');
  await compareAsync('UIDs of 20,000 messages / imapflow', { calls: 1 }, () => must(imap, 'GetAllUids'), async () => {
    for await (const each of flow.fetch('1:*', { uid: true, flags: true })) each.uid;
  });
  const all = must(imap, 'GetAllUids');
  await compareAsync('20,000 headers / imapflow', {}, () => {
    const headers = must(imap, 'FetchHeaders', all);
    for (let i = 0; i < all.Count; i++) headers.GetEmail(i);
  }, async () => {
    for await (const each of flow.fetch('1:*', { uid: true, flags: true, size: true, bodyStructure: true, headers: true })) each.uid;
  });
  await compareAsync('a message of 5 KB / imapflow', { calls: 2000 }, () => {
    for (let i = 1; i <= 2000; i++) must(imap, 'FetchSingleBd', i, true, new tolvane.BinData());
  }, async () => {
    for (let i = 1; i <= 2000; i++) await flow.fetchOne(i, { source: true }, { uid: true });
  });
  must(imap, 'SelectMailbox', 'large');
  await flow.mailboxOpen('large');
  await compareAsync('a message of 100 MB / imapflow', { bytes: 1e8, turns: 3 }, () => must(imap, 'FetchSingleBd', 1, true, new tolvane.BinData()),
    () => flow.fetchOne(1, { source: true }, { uid: true }));
  must(imap, 'Disconnect');
  await flow.logout();
  process.exit();
})();
