'use strict';
// MailMan without a server: what it makes of an e-mail before it is sent, and how it loads e-mails.
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, scratch, must, playServer } = require('../../support');
const { certOf, keyOf } = require('../pki/signers');

const { MailMan, Email } = tolvane;
const dir = scratch();

test('settings', () => {
  const mailman = new MailMan();
  for (const [name, value, read] of [
    ['SmtpHost', ' HTTPS://Mail.Example.com/ ', 'mail.example.com'], ['MailHost', 'http://Pop.example.com/x', 'pop.example.com/x'],
    ['SmtpAuthMethod', 'login plain', 'LOGIN'], ['SmtpAuthMethod', 'CRAM-MD5 NTLM', 'NTLM'], ['SmtpAuthMethod', 'CRAM-MD5 DIGEST-MD5', ''],
    ['SmtpAuthMethod', ' cram-md5', 'CRAM-MD5'], ['SendBufferSize', 0, 65535], ['SendBufferSize', 1, 300], ['SendBufferSize', 5000000, 3000000],
    ['ReadTimeout', 45, 45], ['PopPassword', ' x ', 'x'], ['SmtpPassword', ' x ', ' x '], ['PopPasswordBase64', 'U2VjcmV0', 'U2VjcmV0'],
  ]) {
    mailman[name] = value;
    assert.strictEqual(mailman[name], read, name);
  }
  assert.strictEqual(mailman.PopPassword, 'Secret');
  const password = new tolvane.SecureString();
  must(password, 'Append', 'Other');
  must(mailman, 'SetPassword', 'Pop3', password);
  assert.deepStrictEqual([mailman.PopPassword, mailman.SmtpPassword], ['Other', ' x ']);
});

const draft = 'From: Joe <joe@a.test>\r\nTo: al@b.test\r\nBcc: secret@b.test\r\nResent-Bcc: secret@b.test\r\nReturn-Path: <x@a.test>\r\nSubject: x\r\n\r\nHello\r\n';

test('what steers the sending does not travel', () => {
  const mailman = new MailMan();
  const email = new Email();
  must(email, 'SetFromMimeText', draft);
  Object.assign(email, { ReturnReceipt: true, BounceAddress: 'bounce@a.test' });
  email.AddHeaderField('qxx-own', '1');
  email.AddHeaderField('X-Unsent', '1');
  const mime = must(mailman, 'RenderToMime', email);
  assert.doesNotMatch(mime, /^(qxx-|X-Unsent|(resent-)?Bcc|Return-Path)/im);
  assert.match(mime, /^Disposition-Notification-To: <joe@a\.test>\r$/m);
  assert.match(mime, /\r\n\r\nHello\r\n/);
  assert.notStrictEqual(must(mailman, 'RenderToMime', email).match(/^Message-ID.*/m)[0], mime.match(/^Message-ID.*/m)[0]);
  mailman.AutoGenMessageId = false;
  email.AddHeaderField('QXX-Bcc', 'shown@b.test');
  const again = `${must(mailman, 'RenderToMimeBytes', email)}`;
  assert.match(again, /^Bcc: shown@b\.test\r$/m);
  assert.strictEqual(must(mailman, 'RenderToMime', email), again);
  must(email, 'SetReplacePattern', 'Hello', 'Dear Al');
  assert.match(must(mailman, 'RenderToMime', email), /\r\n\r\nDear Al\r\n/); // also where no field says that it is a text
});

test('signs and encrypts', () => {
  const email = Object.assign(new Email(), { From: 'joe@a.test', Subject: 'x', Body: 'Grüße', SendSigned: true });
  email.AddTo('', 'al@b.test');
  must(email, 'SetSigningCert2', certOf('root', 'ca', 'rsa'), keyOf('rsa'));
  must(email, 'SetEncryptCert', certOf('root', 'ca', 'rsa2'));
  for (const OpaqueSigning of [false, true]) {
    for (const SendEncrypted of [false, true]) {
      const sender = Object.assign(new MailMan(), { OpaqueSigning, P7sSigAttachFilename: 'proof.p7s' });
      email.SendEncrypted = SendEncrypted;
      const mime = must(sender, 'RenderToMime', email);
      assert.ok(!SendEncrypted || !/Gr=C3/.test(mime));
      assert.doesNotMatch(mime, /text\/plain.*micalg/, 'the text in it is no signature');
      assert.strictEqual(/proof\.p7s/.test(mime), !OpaqueSigning && !SendEncrypted);
      const receiver = new MailMan();
      must(receiver, 'SetDecryptCert2', certOf('root', 'ca', 'rsa2'), keyOf('rsa2'));
      const received = must(receiver, 'LoadMime', mime);
      assert.deepStrictEqual([received.Body.trim(), received.SignaturesValid, received.ReceivedEncrypted], ['Grüße', true, SendEncrypted]);
    }
  }
  const stranger = Object.assign(new Email(), { From: 'joe@a.test', Body: 'x', SendEncrypted: true });
  stranger.AddTo('', 'nobody@b.test');
  assert.strictEqual(new MailMan().RenderToMime(stranger), null);

  // A draft that is to be encrypted stays so in files, XML and bundles.
  const [fromFile, fromXml] = [new Email(), new Email()];
  const [queue, again] = [new tolvane.EmailBundle(), new tolvane.EmailBundle()];
  must(stranger, 'SaveEml', dir('draft.eml'));
  must(fromFile, 'LoadEml', dir('draft.eml'));
  must(fromXml, 'SetFromXmlText', stranger.GetXml());
  must(queue, 'AddEmail', stranger);
  must(again, 'LoadXmlString', queue.GetXml());
  for (const email of [fromFile, fromXml, again.GetEmail(0)]) assert.strictEqual(new MailMan().RenderToMime(email), null);
});

test('an HTTP proxy carries connections without TLS, too', async (t) => {
  for (const [port, Client, method, args, dialogue] of [
    [25, MailMan, 'VerifySmtpConnection', [], ['220 hi\r\n', /^EHLO.*\r\n/, '250 ok\r\n', /^QUIT\r\n/, '221 bye\r\n']],
    [110, MailMan, 'Pop3Connect', [], ['+OK hi\r\n', Infinity]],
    [143, tolvane.Imap, 'Connect', ['mail.test'], ['* OK hi\r\n', Infinity]],
    [21, tolvane.Ftp2, 'ConnectOnly', [], ['220 hi\r\n', Infinity]],
  ]) {
    const proxy = await playServer(t, [new RegExp(`^CONNECT mail\\.test:${port} [^]*\\r\\n\\r\\n`), 'HTTP/1.1 200 ok\r\n\r\n', ...dialogue]);
    const client = Object.assign(new Client(), { HttpProxyHostname: '127.0.0.1', HttpProxyPort: proxy.port, ReadTimeout: 5 });
    for (const name of ['SmtpHost', 'MailHost', 'Hostname']) if (name in client) client[name] = 'mail.test';
    must(client, method, ...args);
  }
});

test('loads e-mails', () => {
  const mailman = new MailMan();
  dir('one.eml', draft);
  assert.strictEqual(must(mailman, 'LoadEml', dir('one.eml')).Subject, 'x');
  const xml = must(mailman, 'LoadMime', draft).GetXml();
  dir('one.xml', xml);
  assert.strictEqual(must(mailman, 'LoadXmlEmailString', xml).Subject, 'x');
  assert.strictEqual(must(mailman, 'LoadXmlEmail', dir('one.xml')).Subject, 'x');
  for (const [method, argument] of [['LoadEml', dir('none')], ['LoadXmlEmail', dir('none')], ['LoadXmlEmailString', 'x']])
    assert.strictEqual(mailman[method](argument), null, method);
  mailman.ResetDateOnLoad = true;
  const old = `Date: Mon, 01 Jan 2001 00:00:00 +0000\r\n${draft}`;
  for (const email of [must(mailman, 'LoadMime', old), must(mailman, 'LoadEml', dir('old.eml', old))]) assert.ok(email.NumDaysOld < 2);
});

test('loads mailbox files, and bundles', () => {
  const mailman = new MailMan();
  const subjects = (bundle) => Array.from({ length: bundle.MessageCount }, (_, i) => bundle.GetEmail(i).Subject);
  const more = { one: 'x\n'.repeat(1e6), two: '', three: '' };
  const mbox = Object.keys(more).map((name) => `From joe Mon Jan  1\nSubject: ${name}\nFrom: a@b.test\n\n${more[name]}>From here\n>>From there\nto >From\n\n`).join('');
  for (const end of ['\n', '\r\n', '\r']) {
    const bundle = must(mailman, 'LoadMbx', dir('mbox', mbox.replace(/\n/g, end)));
    assert.deepStrictEqual(subjects(bundle), ['one', 'two', 'three']);
    assert.strictEqual(bundle.GetEmail(1).Body, 'From here\r\n>From there\r\nto >From\r\n');
  }
  mailman.Filter = ' '; // is none
  assert.strictEqual(must(mailman, 'LoadMbx', dir('mbox')).MessageCount, 3);
  mailman.Filter = 'subject like "t*"';
  const bundle = must(mailman, 'LoadMbx', dir('mbox'));
  assert.deepStrictEqual(subjects(bundle), ['two', 'three']);
  mailman.Filter = 'subject like "tw*"';
  assert.deepStrictEqual(subjects(must(mailman, 'LoadXmlString', bundle.GetXml())), ['two']);
  must(bundle, 'SaveXml', dir('bundle.xml'));
  assert.deepStrictEqual(subjects(must(mailman, 'LoadXmlFile', dir('bundle.xml'))), ['two']);
  for (const method of ['LoadMbx', 'LoadXmlFile']) assert.strictEqual(mailman[method](dir('missing')), null);
});
