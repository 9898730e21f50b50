'use strict';
// MailMan fetches and deletes the mail of a Dovecot server.
const fs = require('node:fs');
const test = require('node:test');
const assert = require('node:assert');
const { tolvane, must } = require('../../support');
const { startDovecot, skip } = require('./dovecot');

const { MailMan, Email, EmailBundle, StringArray, BinData } = tolvane;
let started;
let opened = 0;

// A mailbox with these messages alone, and a client for it.
async function open(messages, settings = {}) {
  const mail = await (started ??= startDovecot());
  mail.doveadm('expunge', '-u', 'joe', 'mailbox', 'INBOX', 'all');
  const folder = `new${++opened}`;
  for (const name of ['', 'cur', 'new', 'tmp']) {
    fs.mkdirSync(mail.dir(`${folder}/${name}`));
    fs.chownSync(mail.dir(`${folder}/${name}`), 65534, 65534);
  }
  messages.forEach((text, i) => mail.dir(`${folder}/cur/${i}:2,`, text));
  if (messages.length > 0) mail.doveadm('import', '-u', 'joe', `maildir:${mail.dir(folder)}`, '', 'all');
  const port = settings.PopSsl ? mail.popTlsPort : mail.popPort;
  return Object.assign(new MailMan(), { MailHost: 'localhost', MailPort: port, PopUsername: 'joe', PopPassword: 'Secret1', ReadTimeout: 20 }, settings);
}
const mailOf = (i, body = 'Hello\r\n') => `From: Al <al@a.test>\r\nSubject: no ${i}\r\nX-UIDL: forged\r\nQXZ-Size: 7\r\n\r\n${body}`;
const subjects = (bundle) => Array.from({ length: bundle.MessageCount }, (_, i) => bundle.GetEmail(i).Subject.slice(3)).join(' ');
const listOf = (...texts) => texts.reduce((list, text) => (list.Append(text), list), new StringArray());

test('every login, in the clear and with both ways of TLS', { skip }, async () => {
  for (const settings of [{}, { UseApop: true }, { Pop3Stls: true }, { PopSsl: true }, { PopSsl: true, UseApop: true }]) {
    const mailman = await open([], settings);
    must(mailman, 'Pop3BeginSession');
    const isTls = Boolean(settings.PopSsl || settings.Pop3Stls);
    assert.strictEqual(mailman.GetPop3SslServerCert() !== null, isTls);
    assert.match(mailman.Pop3SessionLog, settings.UseApop ? /^> APOP joe \*{4}\r$/m : /^> PASS \*{4}\r$/m);
    assert.deepStrictEqual([mailman.IsPop3Connected, mailman.Pop3SessionId], [true, 1]);
    must(mailman, 'Pop3EndSession');
    assert.deepStrictEqual([mailman.IsPop3Connected, mailman.Pop3SessionId], [false, 0]);

    mailman.PopPassword = 'secret2';
    assert.strictEqual(mailman.Pop3BeginSession(), false);
    assert.doesNotMatch(mailman.Pop3SessionLog + mailman.LastErrorText, /secret2/i);
    if (isTls) {
      const careful = await open([], { ...settings, RequireSslCertVerify: true });
      assert.strictEqual(careful.Pop3BeginSession(), false, 'nobody knows this certificate');
      assert.doesNotMatch(careful.Pop3SessionLog, /> (USER|APOP)/);
    }
  }
});

test('messages come as they were sent', { skip }, async () => {
  const bodies = ['.\r\n..\r\n...x\r\n.', `${'long '.repeat(40000)}\r\n.end`, '\r\n\r\n.', 'Gr\u00fc\u00dfe', 'a>', '', '</html>\r\n.\r\nx'];
  const mailman = await open(bodies.map((body, i) => mailOf(i, `${body}\r\n`)));
  const uidls = must(mailman, 'GetUidls');
  assert.strictEqual(uidls.Count, bodies.length);
  const texts = must(mailman, 'FetchMultipleMime', uidls);
  for (const [i, body] of bodies.entries()) {
    const expected = `${mailOf(i, body)}\r\n`.replace(/(\r\n)+$/, '\r\n');
    const mime = `${must(mailman, 'FetchMimeByMsgnum', i + 1)}`;
    assert.strictEqual(mime.replace(/(\r\n)+$/, '\r\n'), expected);
    assert.strictEqual(`${must(mailman, 'FetchMime', uidls.GetString(i))}`, mime);
    assert.strictEqual(texts.GetString(i), mime);
    const email = must(mailman, 'FetchEmail', uidls.GetString(i));
    assert.deepStrictEqual([email.Subject, email.Uidl, email.GetHeaderField('QXZ-Size')], [`no ${i}`, uidls.GetString(i), null]);
    assert.strictEqual(email.Body.trim(), body.trim());
  }
  const data = new BinData();
  must(data, 'AppendString', 'old', 'utf-8');
  must(mailman, 'FetchMimeBd', uidls.GetString(0), data);
  assert.match(data.GetString('utf-8'), /^From/);
  must(mailman, 'Pop3EndSession');
  assert.strictEqual(mailman.FetchByMsgnum(1), null, 'a number counts in its session only');
  must(mailman, 'Pop3BeginSession');
  assert.strictEqual(must(mailman, 'FetchByMsgnum', 2).Uidl, uidls.GetString(1), 'not what the sender wrote there');
  must(mailman, 'Pop3EndSession');
});

test('headers, and the whole of one of them', { skip }, async () => {
  const mailman = await open(Array.from({ length: 5 }, (_, i) => mailOf(i, `${'line\r\n'.repeat(100)}`)), { MaxCount: 3 });
  assert.strictEqual(subjects(must(mailman, 'GetAllHeaders', 0)), '0 1 2');
  assert.strictEqual(subjects(must(mailman, 'CopyMail')), '2 3 4');
  assert.strictEqual(subjects(must(mailman, 'GetHeaders', 1, 3, 99)), '3 4');
  assert.strictEqual(subjects(must(mailman, 'GetHeaders', 1, 2, 0)), '2');
  const header = must(mailman, 'FetchSingleHeader', 2, 4);
  assert.strictEqual(header.GetHeaderField('QXZ-HeaderOnly'), 'true');
  assert.strictEqual(header.Body.match(/line/g).length, 2);
  assert.strictEqual(header.Size, must(mailman, 'GetSizeByUidl', header.Uidl));
  const whole = must(mailman, 'GetFullEmail', header);
  assert.deepStrictEqual([whole.Uidl, whole.GetHeaderField('QXZ-HeaderOnly'), whole.Body.match(/line/g).length], [header.Uidl, null, 100]);
  assert.strictEqual(must(mailman, 'FetchSingleHeaderByUidl', 1, header.Uidl).Subject, 'no 3');
  assert.strictEqual(subjects(must(mailman, 'FetchMultipleHeaders', listOf(header.Uidl, 'none'), 1)), '3');
  assert.strictEqual(subjects(must(mailman, 'FetchMultiple', listOf('none', header.Uidl))), '3');
  const xml = must(mailman, 'GetMailboxInfoXml');
  assert.match(xml, /^<mailbox count="5" size="\d+">\r\n(<email uidl="[^"]+" size="\d+" \/>\r\n){5}<\/mailbox>$/);
  assert.strictEqual(mailman.FetchEmail('none'), null);
  must(mailman, 'Pop3EndSession');
});

test('mail that came after the session began is found by its id, and deleted', { skip }, async () => {
  const uses = {
    FetchMultiple: (old, email) => subjects(must(old, 'FetchMultiple', listOf(email.Uidl))) === 'new',
    FetchMultipleMime: (old, email) => must(old, 'FetchMultipleMime', listOf(email.Uidl)).Count === 1,
    GetSizeByUidl: (old, email) => must(old, 'GetSizeByUidl', email.Uidl) > 0,
    DeleteEmail: (old, email) => old.DeleteEmail(email),
    DeleteByUidl: (old, email) => old.DeleteByUidl(email.Uidl),
    DeleteMultiple: (old, email) => old.DeleteMultiple(listOf(email.Uidl)),
  };
  const old = await open([mailOf(0)]);
  const mail = await started;
  const other = Object.assign(new MailMan(), { MailHost: 'localhost', MailPort: mail.popPort, PopUsername: 'joe', PopPassword: 'Secret1' });
  const mailAfterNewOne = () => {
    mail.doveadm('save', '-u', 'joe', '-m', 'INBOX', mail.dir('new.eml', mailOf('new')) || mail.dir('new.eml'));
    return must(other, 'CopyMail');
  };
  for (const [name, use] of Object.entries(uses)) {
    must(old, 'GetUidls');
    const all = mailAfterNewOne();
    assert.ok(use(old, all.GetEmail(all.MessageCount - 1)), `${name}\n${old.LastErrorText}`);
    must(other, 'Pop3EndSession');
    assert.strictEqual(must(other, 'CheckMail'), all.MessageCount - /Delete/.test(name), name);
    must(other, 'Pop3EndSession');
    must(old, 'Pop3EndSession');
  }
  must(old, 'GetUidls');
  const session = old.Pop3SessionId;
  for (const uidl of ['gone', 'lost', 'none']) assert.strictEqual(old.FetchEmail(uidl), null);
  assert.strictEqual(old.Pop3SessionId, session + 1, 'not one for each of them');

  // What is marked keeps the session.
  old.ImmediateDelete = false;
  must(old, 'DeleteByMsgnum', 1);
  const all = mailAfterNewOne(), newest = all.GetEmail(all.MessageCount - 1);
  assert.deepStrictEqual([old.DeleteEmail(newest), old.DeleteMultiple(listOf(newest.Uidl))], [false, false]);
  assert.match(old.LastErrorText, /Call Pop3EndSession first/);
  must(old, 'Pop3EndSession');
  must(old, 'DeleteEmail', newest);
  must(old, 'Pop3EndSession');
});

test('the field X-UIDL of a sender makes no message stand for another', { skip }, async () => {
  const mailman = await open([mailOf(0), mailOf(1)]);
  const target = must(mailman, 'GetUidls').GetString(0);
  const forged = new Email(), saved = new Email(), bundle = new EmailBundle();
  must(forged, 'SetFromMimeText', mailOf(1).replace('forged', target));
  must(saved, 'SetFromMimeText', mailOf(0).replace('forged', target));
  must(bundle, 'AddEmail', forged);
  assert.deepStrictEqual([mailman.GetFullEmail(forged), mailman.DeleteEmail(forged), mailman.DeleteBundle(bundle)], [null, false, false]);
  assert.strictEqual(must(mailman, 'CheckMail'), 2);
  bundle.AddEmail(new Email()); // of no mailbox
  assert.strictEqual(mailman.DeleteBundle(bundle), false);
  assert.strictEqual(must(mailman, 'GetFullEmail', saved).Subject, 'no 0');
  must(mailman, 'DeleteEmail', saved);
  assert.strictEqual(subjects(must(mailman, 'CopyMail')), '1');
  must(mailman, 'Pop3EndSession');
});

test('deletes what was asked for, when it was asked for', { skip }, async () => {
  const mailman = await open(Array.from({ length: 9 }, (_, i) => mailOf(i)), { ImmediateDelete: false });
  const left = () => (must(mailman, 'Pop3EndSession'), subjects(must(mailman, 'GetAllHeaders', 1)));
  const uidls = must(mailman, 'GetUidls');
  const first = must(mailman, 'FetchEmail', uidls.GetString(0));
  must(mailman, 'DeleteEmail', first);
  assert.strictEqual(mailman.DeleteEmail(first), false, 'marked already');
  assert.strictEqual(mailman.CheckMail(), 8);
  assert.match(must(mailman, 'GetMailboxInfoXml'), /^<mailbox count="8" size="\d+">\r\n(<email [^>]+>\r\n){8}<\/mailbox>$/);
  assert.strictEqual(subjects(must(mailman, 'CopyMail')), '1 2 3 4 5 6 7 8');
  assert.strictEqual(mailman.FetchEmail('none'), null);
  assert.strictEqual(mailman.Pop3SessionId, 1, 'what is marked is not forgotten');
  must(mailman, 'Pop3EndSessionNoQuit');
  assert.strictEqual(left(), '0 1 2 3 4 5 6 7 8');
  must(mailman, 'DeleteByMsgnum', 2);
  must(mailman, 'Pop3Reset');
  must(mailman, 'DeleteByMsgnum', 3);
  mailman.PopUsername = 'ann';
  must(mailman, 'Pop3Reset'); // nobody deletes any more, also where another mailbox comes next
  mailman.PopUsername = 'joe';
  must(mailman, 'Pop3BeginSession');
  must(mailman, 'DeleteByMsgnum', 1);
  assert.strictEqual(left(), '1 2 3 4 5 6 7 8');
  must(mailman, 'DeleteEmail', first);
  must(mailman, 'DeleteByUidl', uidls.GetString(1));
  mailman.PopUsername = 'jo'; // the old mailbox gets its QUIT
  assert.strictEqual(mailman.CheckMail(), -1);
  mailman.PopUsername = 'joe';
  assert.strictEqual(left(), '2 3 4 5 6 7 8');

  mailman.ImmediateDelete = true;
  must(mailman, 'DeleteMultiple', listOf(uidls.GetString(2), 'none', uidls.GetString(2)));
  assert.strictEqual(mailman.IsPop3Connected, false);
  const bundle = must(mailman, 'GetHeaders', 1, 0, 0);
  must(mailman, 'DeleteBundle', bundle);
  assert.strictEqual(left(), '4 5 6 7 8');
  assert.strictEqual(must(mailman, 'TransferMultipleMime', listOf(uidls.GetString(4), uidls.GetString(4))).Count, 1);
  assert.strictEqual(left(), '5 6 7 8');

  // The filter chooses what the script gets; larger messages stay.
  mailman.Filter = 'subject like "*6" or (subject contains "7")';
  assert.strictEqual(subjects(must(mailman, 'CopyMail')), '6 7');
  mailman.SizeLimit = 10;
  assert.strictEqual(subjects(must(mailman, 'TransferMail')), '');
  mailman.SizeLimit = 0;
  assert.strictEqual(subjects(must(mailman, 'TransferMail')), '6 7');
  assert.strictEqual(mailman.CheckMail(), 2); // those that the script did not get
  must(mailman, 'Pop3EndSession');
});
