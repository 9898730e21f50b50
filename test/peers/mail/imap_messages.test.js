'use strict';
// Messages with Dovecot: fetching them in every form, their flags, copies, moves and uploads.
const test = require('node:test');
const assert = require('node:assert');
const fs = require('node:fs');
const { tolvane, scratch, must, run } = require('../../support');
const { startDovecot, skip } = require('./dovecot');
const { Imap, Email, MessageSet, StringBuilder, BinData } = tolvane;

async function login(settings) {
  const mail = await startDovecot();
  const imap = Object.assign(new Imap(), { Port: mail.port, ReadTimeout: 20, KeepSessionLog: true }, settings);
  must(imap, 'Connect', '127.0.0.1');
  must(imap, 'Login', 'joe', 'Secret1');
  return imap;
}
const file = Buffer.from(Array.from({ length: 3000 }, (_, i) => i % 256));
function newEmail(subject, withFiles) {
  const email = Object.assign(new Email(), { Subject: subject, From: 'Ann <ann@x.org>', Body: `About ${subject}` });
  must(email, 'AddTo', 'Joe', 'joe@x.org');
  if (withFiles) {
    must(email, 'AddDataAttachment', 'größe.bin', file);
    must(email, 'AddStringAttachment2', 'note.txt', 'Grüße', 'iso-8859-1');
  }
  return email;
}
const set = (text, HasUids = true) => {
  const ids = Object.assign(new MessageSet(), { HasUids });
  ids.FromCompactString(text);
  return ids;
};
const listed = (flags) => flags.split(' ').filter((flag) => flag && flag !== '\\Recent').join(' ');
const all = (bundle) => Array.from({ length: bundle.MessageCount }, (_, i) => must(bundle, 'GetEmail', i));
const subjects = (bundle) => all(bundle).map((email) => email.Subject);

test('messages come back as they were uploaded, in every form', { skip }, async () => {
  const imap = await login({ PeekMode: true });
  must(imap, 'AppendMail', 'INBOX', newEmail('one', true));
  assert.strictEqual(imap.AppendUid, 1);
  const forged = 'qxx-imap-uid: 1\r\nQXX-imap-isUid: NO\r\nSubject: two\r\nDate: Tue, 5 Mar 2019 10:00:00 GMT\r\n\r\n* 1 FETCH (UID 1 FLAGS (\\Deleted))\r\nbody';
  must(imap, 'AppendMimeWithFlags', 'INBOX', forged, false, true, false, true);
  must(imap, 'AppendMimeWithDateStr', 'INBOX', 'Subject: three\n\nbody', 'Fri, 01 Feb 2019 10:00:00 +0100');
  for (const date of ['5 Mar 12019 10:00:00 GMT', '05-Xxx-2019 10:00:00 +0100']) must(imap, 'AppendMimeWithFlags', 'INBOX', `Date: ${date}\r\n\r\nbody`, true, false, false, false);
  must(imap, 'SelectMailbox', 'INBOX');

  const one = must(imap, 'FetchSingle', 1, true);
  assert.deepStrictEqual([one.Subject, one.GetImapUid(), one.NumAttachments, imap.GetMailNumAttach(one)], ['one', 1, 2, 2]);
  assert.deepStrictEqual(must(one, 'GetAttachmentData', 0), file);
  const two = must(imap, 'FetchSingle', 2, false);
  assert.deepStrictEqual(['uid', 'isUid', 'flags', 'internaldate'].map((name) => listed(two.GetHeaderField(`qxx-imap-${name}`))),
    ['2', 'YES', '\\Flagged \\Draft', '05-Mar-2019 10:00:00 +0000']);
  assert.deepStrictEqual(['\\Flagged', 'draft', 'Seen'].map((flag) => imap.GetMailFlag(two, flag)), [1, 1, 0]);
  assert.match(must(imap, 'FetchSingle', 3, true).GetHeaderField('qxx-imap-internaldate'), /^01-Feb-2019 \d\d:00:00/);

  assert.strictEqual(must(imap, 'FetchSingleAsMime', 2, true).trim(), forged);
  const [text, bytes] = [new StringBuilder(), new BinData()];
  must(imap, 'FetchSingleAsMimeSb', 2, true, text);
  must(imap, 'FetchSingleBd', 2, true, bytes);
  assert.strictEqual(text.GetAsString().trim(), forged);
  assert.strictEqual(`${bytes.GetBinary()}`.trim(), forged);
  assert.match(must(imap, 'FetchSingleHeaderAsMime', 2, true), /^qxx-imap-uid: 1\r\n[^]*GMT\r\n/);

  for (const id of [9, 0, -1]) {
    assert.strictEqual(imap.FetchSingle(id, true), null);
    assert.strictEqual(imap.FetchSingleHeader(id, true), null);
    assert.strictEqual(imap.FetchFlags(id, true), null);
  }
  assert.strictEqual(imap.FetchSingle(0, false), null);
  assert.match(imap.LastErrorText, /Invalid sequence number\. {2}IMAP sequence numbers begin at 1 \(not 0\)\./);
});

test('attachments stay on the server until they are wanted', { skip }, async () => {
  const dir = scratch();
  const imap = await login({ AutoDownloadAttachments: false });
  must(imap, 'AppendMail', 'INBOX', newEmail('one', true));
  must(imap, 'AppendMail', 'INBOX', newEmail('two', false));
  must(imap, 'SelectMailbox', 'INBOX');
  const header = must(imap, 'FetchSingleHeader', 1, true);
  const inBundle = all(must(imap, 'FetchBundle', set('2,1', false)));
  assert.deepStrictEqual(inBundle.map((email) => [email.Subject, email.GetImapUid()]), [['two', 2], ['one', 1]]);
  for (const email of [must(imap, 'FetchSingle', 1, true), inBundle[1], header, must(must(imap, 'FetchSequence', 1, 2), 'GetEmail', 0)]) {
    assert.deepStrictEqual([email.NumAttachments, imap.GetMailNumAttach(email)], [0, 2]);
    assert.deepStrictEqual([0, 1].map((i) => imap.GetMailAttachFilename(email, i)), ['größe.bin', 'note.txt']);
    assert.ok(imap.GetMailAttachSize(email, 0) > 4000);
    assert.deepStrictEqual(must(imap, 'FetchAttachmentBytes', email, 0), file);
    assert.strictEqual(must(imap, 'FetchAttachmentString', email, 1, 'iso-8859-1'), 'Grüße');
    assert.strictEqual(imap.FetchAttachmentString(email, 1, 'no-such-charset'), null);
    assert.strictEqual(imap.FetchAttachmentBytes(email, 2).length, 0);
  }
  const email = must(imap, 'FetchSingle', 1, true);
  assert.strictEqual(email.SaveAllAttachments(dir()), false, 'there are others than those here');
  must(must(imap, 'FetchSingle', 2, true), 'SaveAllAttachments', dir());
  must(imap, 'FetchAttachment', email, 0, dir());
  must(imap, 'FetchAttachment', email, 1, dir('other.txt'));
  assert.deepStrictEqual(fs.readFileSync(dir('größe.bin')), file);
  assert.strictEqual(fs.readFileSync(dir('other.txt'), 'latin1'), 'Grüße');
  email.OverwriteExisting = false;
  dir('note.txt', 'older');
  must(imap, 'FetchAttachment', email, 1, dir());
  assert.deepStrictEqual(fs.readdirSync(dir()).filter((name) => /^note/.test(name)).map((name) => fs.readFileSync(dir(name), 'latin1')).sort(), ['Grüße', 'older']);
  email.AddHeaderField('qxx-imap-attach-nm-1', '../../outside.bin');
  must(imap, 'FetchAttachment', email, 0, dir());
  assert.deepStrictEqual(fs.readFileSync(dir('outside.bin')), file);
  email.AddHeaderField('qxx-imap-attach-pt-1', '2] x');
  assert.strictEqual(imap.FetchAttachment(email, 0, dir()), false);
  for (const part of [must(imap, 'FetchSingle', 1, true), header]) {
    must(imap, 'SetMailFlag', part, 'Flagged', 1);
    must(imap, 'AppendMail', 'INBOX', part);
    part.Subject = 'changed';
    assert.strictEqual(imap.AppendMail('INBOX', part), false, 'the whole one from the server would lack the change');
  }

  imap.AutoDownloadAttachments = true;
  must(imap, 'FetchAttachment', must(imap, 'FetchSingle', 1, true), 0, dir('whole.bin'));
  assert.deepStrictEqual(fs.readFileSync(dir('whole.bin')), file);
});

test('what is an attachment does not depend on where it is', { skip }, async () => {
  const imap = await login();
  const [text, csv, unnamed] = ['Content-Type: text/plain\r\n\r\nabout it\r\n', 'Content-Type: text/csv; name="a.csv"\r\n\r\n1;2', 'Content-Type: application/zip\r\n\r\nPK'];
  const latin = 'Content-Type: text/plain; charset=iso-8859-1; name="a.txt"\r\nContent-Disposition: attachment\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\ngr=FCn';
  const [pdf, message] = ['Content-Type: application/pdf; name="=?utf-8?Q?gr=C3=BCn?= =?utf-8?Q?.pdf?="\r\n\r\n%PDF', 'Content-Type: message/rfc822\r\n\r\nSubject: inner\r\n\r\nhello'];
  const uu = 'Content-Type: application/zip; name=a.bin\r\nContent-Disposition: attachment\r\nContent-Transfer-Encoding: x-uuencode\r\n\r\nbegin 644 a.bin\r\n#86)C\r\n`\r\nend';
  const mixed = (...parts) => `MIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n${parts.map((part) => `--b\r\n${part}\r\n`).join('')}--b--\r\n`;
  const mails = { [mixed(text, csv, latin, pdf)]: ['a.csv 1;2', 'a.txt grün', 'grün.pdf %PDF'], [mixed(text, unnamed)]: ['attachedFile.zip PK'], [mixed(text, message, pdf)]: ['grün.pdf %PDF'], [mixed(text, uu)]: ['a.bin abc'] };
  for (const mime of Object.keys(mails)) must(imap, 'AppendMime', 'INBOX', mime);
  must(imap, 'SelectMailbox', 'INBOX');
  for (const AutoDownloadAttachments of [true, false]) {
    imap.AutoDownloadAttachments = AutoDownloadAttachments;
    Object.values(mails).forEach((files, k) => {
      const email = must(imap, 'FetchSingle', k + 1, false);
      const seen = Array.from({ length: imap.GetMailNumAttach(email) }, (_, i) => `${imap.GetMailAttachFilename(email, i)} ${imap.FetchAttachmentString(email, i, 'utf-8')}`);
      assert.deepStrictEqual([email.Body, seen, email.NumAttachedMessages], ['about it\r\n', files, k === 2 ? 1 : 0]);
      assert.strictEqual(imap.GetMailSize(email), Object.keys(mails)[k].length);
    });
  }
});

test('bundles, headers and lists of texts', { skip }, async () => {
  const imap = await login();
  const names = Array.from({ length: 6 }, (_, i) => `mail ${i + 1}`);
  for (const name of names) must(imap, 'AppendMail', 'INBOX', newEmail(name, name === 'mail 2'));
  must(imap, 'SelectMailbox', 'INBOX');
  for (const AutoDownloadAttachments of [true, false]) {
    imap.AutoDownloadAttachments = AutoDownloadAttachments;
    assert.deepStrictEqual(subjects(must(imap, 'FetchBundle', set('5,2,9'))), ['mail 5', 'mail 2']);
    assert.strictEqual(must(imap, 'FetchBundleAsMime', set('5,2')).Count, 2);
    const [failed, fetched] = [new MessageSet(), new MessageSet()];
    assert.deepStrictEqual(subjects(must(imap, 'FetchChunk', 5, 40, failed, fetched)), ['mail 5', 'mail 6']);
    assert.deepStrictEqual([failed.ToCompactString(), fetched.ToCompactString(), fetched.HasUids], ['7:44', '5:6', false]);
    assert.match(must(must(imap, 'FetchSequenceAsMime', 2, 3), 'GetString', 2), /Subject: mail 4/);
  }
  assert.strictEqual(must(imap, 'FetchSequenceAsMime', 5, 1).Count, 1);
  const headers = must(imap, 'FetchHeaders', set('1:6'));
  headers.SortBySubject(false);
  assert.deepStrictEqual(subjects(headers), names.toReversed());
  const second = must(headers, 'GetEmail', 4);
  assert.deepStrictEqual([second.GetImapUid(), imap.GetMailNumAttach(second), imap.GetMailSize(second) > 4000], [2, 2, true]);
  assert.deepStrictEqual(subjects(must(imap, 'FetchSequenceHeaders', 5, 10)), ['mail 5', 'mail 6']);
  for (const [method, ...args] of [['FetchSequence', 0, 5], ['FetchSequence', 1, 0], ['FetchSequenceHeaders', 1, 0], ['FetchSequence', 7, 1]]) {
    assert.strictEqual(imap[method](...args), null);
  }
  must(imap, 'Disconnect');
  assert.strictEqual(imap.FetchHeaders(set('1:6')), null);
  assert.strictEqual(imap.FetchBundle(set('1:6')), null);
});

test('flags, copies and moves', { skip }, async () => {
  const imap = await login({ PeekMode: true, AppendSeen: false });
  for (let i = 1; i < 6; i++) must(imap, 'AppendMime', 'INBOX', `Subject: ${i}\r\n\r\nbody`);
  must(imap, 'CreateMailbox', 'Archive/2019 & later');
  must(imap, 'SelectMailbox', 'INBOX');
  const flags = (uid) => listed(must(imap, 'FetchFlags', uid, true));
  must(imap, 'SetFlag', 1, true, 'seen', 1);
  must(imap, 'SetFlag', 1, false, '\\Flagged', 1);
  must(imap, 'StoreFlags', 1, true, '$Label1 \\Answered', 1);
  assert.strictEqual(flags(1), '\\Answered \\Flagged \\Seen $Label1');
  must(imap, 'StoreFlags', 1, true, '\\Seen \\Flagged', 0);
  must(imap, 'SetFlags', set('2:4'), 'Flagged', 1);
  must(imap, 'SetFlags', set(''), 'Flagged', 1);
  must(imap, 'SetFlags', set('3'), 'seen \\Draft', 1);
  assert.strictEqual(flags(3), '\\Flagged \\Seen \\Draft');
  assert.deepStrictEqual([1, 2, 4, 5].map(flags), ['\\Answered $Label1', '\\Flagged', '\\Flagged', '']);
  assert.strictEqual(imap.SetFlag(1, true, 'a\r\naaaz NOOP', 1), false);

  for (const email of [must(imap, 'FetchSingle', 2, true), must(imap, 'FetchSingle', 2, false)]) {
    must(imap, 'SetMailFlag', email, 'seen', 1);
    assert.deepStrictEqual([listed(email.GetHeaderField('qxx-imap-flags')), imap.GetMailFlag(email, 'Seen')], ['\\Flagged \\Seen', 1]);
    must(imap, 'SetFlag', 2, true, 'Deleted', 1);
    must(imap, 'RefetchMailFlags', email);
    assert.strictEqual(imap.GetMailFlag(email, 'deleted'), 1);
    for (const flag of ['Deleted', 'Seen', 'Flagged']) must(imap, 'SetMailFlag', email, flag, 0);
    assert.strictEqual(listed(email.GetHeaderField('qxx-imap-flags') || ''), '');
    must(imap, 'SetFlag', 2, true, 'Flagged', 1);
  }
  assert.strictEqual(imap.SetMailFlag(newEmail('other'), 'Seen', 1), false);
  assert.match(imap.LastErrorText, /Failed to get UID for email/);

  must(imap, 'Copy', 1, true, 'Archive/2019 & later');
  must(imap, 'CopyMultiple', set('2:3'), 'Archive/2019 & later');
  must(imap, 'CopySequence', 4, 2, 'Archive/2019 & later');
  must(imap, 'CopySequence', 4, 0, 'nowhere');
  must(imap, 'MoveMessages', set('5'), 'Archive/2019 & later');
  assert.strictEqual(imap.Copy(1, true, 'nowhere'), false);
  assert.strictEqual(imap.MoveMessages(set('1'), 'nowhere'), false);
  assert.strictEqual(must(imap, 'GetAllUids').ToCompactString(), '1:4');
  must(imap, 'ExamineMailbox', 'Archive/2019 & later');
  assert.strictEqual(imap.NumMessages, 6);
});

test('an e-mail acts on its own message, whatever became of the others', { skip }, async () => {
  const imap = await login();
  const names = ['1', '2', '3', '4', '5'];
  for (const name of names) must(imap, 'AppendMail', 'INBOX', newEmail(name, name === '2'));
  must(imap, 'CreateMailbox', 'Orders');
  must(imap, 'AppendMail', 'Orders', newEmail('order', true));
  must(imap, 'SelectMailbox', 'INBOX');
  const fetched = all(must(imap, 'FetchSequence', 1, 5));
  for (const i of [0, 2, 3]) {
    must(imap, 'SetMailFlag', fetched[i], 'Deleted', 1);
    must(imap, 'Expunge');
  }
  imap.AutoDownloadAttachments = false;
  const left = all(must(imap, 'FetchSequence', 1, 2));
  assert.deepStrictEqual(left.map((email) => email.Subject), ['2', '5']);
  assert.strictEqual(left[0].GetMimeBinary().length, 0); // which would lack its file

  must(imap, 'SelectMailbox', 'Orders');
  for (const call of ['SetMailFlag', 'RefetchMailFlags', 'FetchAttachmentBytes']) {
    const more = { SetMailFlag: ['Deleted', 1], FetchAttachmentBytes: [0] }[call] || [];
    imap[call](left[0], ...more);
    assert.strictEqual(imap.LastMethodSuccess, false, call);
    assert.match(imap.LastErrorText, /from another mailbox/);
  }
  assert.strictEqual(imap.AppendMail('Orders', left[0]), false); // its attachments are in the other one
  must(imap, 'SelectMailbox', 'INBOX');
  must(imap, 'AppendMail', 'Orders', left[0]);
  must(imap, 'SelectMailbox', 'Orders');
  imap.AutoDownloadAttachments = true;
  assert.deepStrictEqual(must(must(imap, 'FetchSingle', imap.AppendUid, true), 'GetAttachmentData', 0), file);
});

test('what the server has not done is no success', { skip }, async () => {
  const imap = await login();
  const other = Object.assign(new Imap(), { Port: imap.Port, ReadTimeout: 20 });
  must(other, 'Connect', '127.0.0.1');
  must(other, 'Login', 'joe', 'Secret1');
  must(imap, 'CreateMailbox', 'Archive');
  must(imap, 'SelectMailbox', 'INBOX');
  const arrives = (subject) => (must(other, 'AppendMail', 'INBOX', newEmail(subject)), other.AppendUid);
  must(imap, 'Copy', arrives('a'), true, 'Archive'); // which this session hasn't been told of yet
  must(imap, 'CopyMultiple', set(`${arrives('b')}`), 'Archive');
  must(imap, 'MoveMessages', set(`${arrives('c')}`), 'Archive');
  assert.deepStrictEqual(subjects(must(imap, 'FetchBundle', set(`${arrives('d')}`))), ['d']);
  for (const [method, ...args] of [['Copy', 99, true], ['CopyMultiple', set('1,99')], ['MoveMessages', set('99')]])
    assert.strictEqual(imap[method](...args, 'Archive'), false, method);
  must(imap, 'ExamineMailbox', 'Archive');
  assert.deepStrictEqual(subjects(must(imap, 'FetchSequence', 1, 9)), ['a', 'b', 'c', 'a']);
  assert.strictEqual(imap.SetFlag(1, true, 'Flagged', 1), false);
  assert.strictEqual(imap.SetFlags(set('1'), 'Flagged', 1), false);
});

test('mail goes from account to account byte for byte, as e-mail and as text', { skip }, async () => {
  const dir = scratch();
  const [from, to] = [await login(), await login()];
  run('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=joe', '-out', dir('c.pem'), '-keyout', dir('k.pem')]);
  const [cert, key] = [new tolvane.Cert(), new tolvane.PrivateKey()];
  must(cert, 'LoadFromFile', dir('c.pem'));
  must(key, 'LoadPemFile', dir('k.pem'));
  must(from, 'SetDecryptCert2', cert, key);
  dir('text', 'Content-Type: text/plain\r\n\r\nsecret\r\n');
  const head = 'From: a@x.org\r\nSubject: x\r\nMIME-Version: 1.0\r\n';
  const mails = [
    Buffer.from(`${head}X-A: \xfc\r\nContent-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: 8bit\r\n\r\nGr\xfc\xdfe\r\n\r\n`, 'latin1'),
    Buffer.from(`${head}\r\nno charset: \xfc\xdf\r\n`, 'latin1'),
    Buffer.from(`${head}Content-Type: text/plain; charset=iso-8859-1\r\n\r\nit is utf-8: Grüße € \uef80\r\n`),
    Buffer.concat([Buffer.from(`${head}Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/plain; charset=shift_jis\r\n\r\n`),
      Buffer.from([0x83, 0x65, 0x83, 0x58, 0x83, 0x67]), Buffer.from('\r\n--b\r\nContent-Type: text/plain; charset=utf-8\r\n\r\nGrüße\r\n--b--\r\n')]),
    run('openssl', ['cms', '-sign', '-crlfeol', '-signer', dir('c.pem'), '-inkey', dir('k.pem'), '-in', dir('text'), '-subject', 's']),
    run('openssl', ['cms', '-encrypt', '-in', dir('text'), '-subject', 'e', dir('c.pem')]),
  ];
  must(to, 'SelectMailbox', 'INBOX');
  must(from, 'SelectMailbox', 'INBOX');
  const bytes = (imap, uid) => {
    const data = new BinData();
    must(imap, 'FetchSingleBd', uid, true, data);
    return data.GetBinary().toString('latin1');
  };
  for (const [i, mail] of mails.entries()) {
    run('curl', ['-sS', '-T', dir('mail', mail), '-u', 'joe:Secret1', `imap://127.0.0.1:${from.Port}/INBOX`]);
    const uid = i + 1, original = bytes(from, uid);
    const list = must(from, 'FetchBundleAsMime', set(`${uid}`));
    const ways = [() => must(to, 'AppendMail', 'INBOX', must(from, 'FetchSingle', uid, true)), () => must(to, 'AppendMime', 'INBOX', must(from, 'FetchSingleAsMime', uid, true)),
      () => must(to, 'AppendMime', 'INBOX', list.GetString(0))];
    for (const way of ways) {
      way();
      assert.strictEqual(bytes(to, to.AppendUid), original, `mail ${i}: ${way}`);
    }
  }
  assert.match(must(from, 'FetchSingleAsMime', 1, true), /Grüße/);
  assert.match(must(from, 'FetchSingleHeaderAsMime', 1, true), /X-A: ü/);
});
