'use strict';
// E-mails exchanged with nodemailer, mailparser, Python and OpenSSL, as a script builds and reads them.
const assert = require('node:assert');
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { simpleParser } = require('mailparser');
const nodemailer = require('nodemailer');
const { tolvane, scratch, run, must } = require('../../support');
const { certFile, keyFile, certOf, keyOf } = require('../../js/pki/signers');

const bytes = Buffer.from([...Array(256).keys()]);
const names = ['plain.txt', 'Grüße an "Jürgen"; 6" pipe.pdf', '日本語の名前.png', 'a, b (1).txt', `${'x'.repeat(90)}.txt`, "o'neil&co=1;2.bin"];
const people = ['Doe, "JD"', 'Jürgen Müller', '日本 太郎', 'x\\', 'a@b.test', 'O\'Neil (Sales)', '😀 ok'];

function load(message) {
  const email = new tolvane.Email();
  must(email, 'SetFromMimeBytes', message);
  return email;
}
const each = (email, count, method) => Array.from({ length: email[count] }, (_, i) => email[method](i));

test('others read what we build', async () => {
  const cases = [
    ['', 'ascii only', 'plain\n.\nFrom me\n', '<html><body>plain</body></html>'], ['', 'Grüße', 'Grüße – „alles“', '<p>Grüße</p>'],
    ['', `${'Über 日本 '.repeat(30)}`.trim(), 'Привет 日本 😀', '<p>日本</p>'], ['iso-8859-1', 'ü', `${'ü'.repeat(2000)}`, '<p>ü</p>'],
    ['koi8-r', 'Привет', 'Привет', '<p>Привет</p>'], ['shift_jis', '日本語', '日本語', '<p>日本語</p>'],
    ['utf-16', 'ü', 'ü', '<p>ü</p>'], ['iso-2022-jp', '①', '㈱ 髙', '<p>¥5</p>'], ['', '镕', '你镕', '<p>똠</p>'],
  ];
  const dir = scratch();
  for (const [charset, subject, text, html] of cases) {
    const email = new tolvane.Email();
    Object.assign(email, { Charset: charset, Subject: subject, From: 'Müller, Jörg <j@a.test>', ReplyTo: 'R <r@a.test>' });
    for (const name of people) must(email, 'AddTo', name, 'to@b.test');
    must(email, 'AddMultipleCC', '"Doe, J" <c@b.test>; d@b.test');
    email.SetTextBody(text, 'text/plain');
    const id = email.AddRelatedData('logo.png', bytes);
    email.SetHtmlBody(html.replace('</', `<img src="cid:${id}"></`));
    for (const name of names) {
      must(email, 'AddDataAttachment', 'x', bytes);
      must(email, 'SetAttachmentFilename', email.NumAttachments - 1, name);
    }
    must(email, 'SaveEml', dir('mail/a.eml', ''));
    for (const written of [fs.readFileSync(dir('mail/a.eml')), email.GetMimeBinary(), Buffer.from(email.GetMime())]) {
      const mail = await simpleParser(written, { skipImageLinks: true });
      assert.deepStrictEqual([mail.subject, mail.text.trim(), mail.from.value[0]],
        [subject, text.trim(), { address: 'j@a.test', name: 'Müller, Jörg' }], `${charset} ${subject}`);
      assert.deepStrictEqual([mail.to.value.map((to) => to.name), mail.cc.value.map((cc) => cc.address)], [people, ['c@b.test', 'd@b.test']]);
      assert.match(mail.html, new RegExp(`cid:${id}`));
      assert.deepStrictEqual(mail.attachments.map((file) => file.filename), ['logo.png', ...names]);
      assert.ok(mail.attachments.every((file) => file.content.equals(bytes)));
    }
    run('python3', [path.join(__dirname, 'mail_peer.py'), 'describe', dir('mail')]);
    const python = fs.readFileSync(dir('mail/a.txt'), 'utf8').split('\n');
    assert.deepStrictEqual(python.slice(0, 2 + people.length), [subject, 'Müller, Jörg|j@a.test', ...people.map((name) => `${name}|to@b.test`)]);
    const files = python.filter((line) => line.endsWith(bytes.toString('hex'))).map((line) => line.split('|')[1]);
    assert.deepStrictEqual(files.filter((name) => !/txt$|logo/.test(name)), names.filter((name) => !/txt$/.test(name)));
  }
});

test('we read what others build', async () => {
  const transport = nodemailer.createTransport({ streamTransport: true, buffer: true });
  const { message } = await transport.sendMail({
    from: '"Müller, Jürgen" <j@a.test>', replyTo: 'Ü <r@a.test>', to: people.map((name) => ({ name, address: 'to@b.test' })), cc: 'c@b.test',
    subject: 'Grüße '.repeat(20).trim(), text: 'Grüße\n.\n', html: '<p>日本</p><img src="cid:1@a">', date: new Date('2019-03-21T09:15:00Z'),
    attachments: [...names.map((filename) => ({ filename, content: bytes })), { filename: 'i.png', content: bytes, cid: '1@a' },
      { filename: 'inner.eml', content: 'Subject: inner\r\n\r\nx', contentType: 'message/rfc822' }],
  });
  const copy = load(message);
  for (const email of [copy, copy.Clone(), load(copy.GetMimeBinary())]) {
    assert.deepStrictEqual([email.Subject, email.FromName, email.FromAddress, email.ReplyTo, email.EmailDateStr],
      ['Grüße '.repeat(20).trim(), 'Müller, Jürgen', 'j@a.test', 'Ü <r@a.test>', 'Thu, 21 Mar 2019 09:15:00 GMT']);
    assert.deepStrictEqual([each(email, 'NumTo', 'GetToName'), each(email, 'NumCC', 'GetCcAddr')], [people, ['c@b.test']]);
    assert.deepStrictEqual([email.GetPlainTextBody(), email.GetHtmlBody()], ['Grüße\r\n.\r\n', '<p>日本</p><img src="cid:1@a">']);
    assert.deepStrictEqual(each(email, 'NumAttachments', 'GetAttachmentFilename'), names);
    assert.ok(each(email, 'NumAttachments', 'GetAttachmentData').every((data) => data.equals(bytes)));
    assert.deepStrictEqual([each(email, 'NumRelatedItems', 'GetRelatedContentID'), email.GetRelatedData(0)], [['1@a'], bytes]);
    assert.strictEqual(email.GetAttachedMessage(0).Subject, 'inner');
  }
  assert.deepStrictEqual((await simpleParser(copy.CreateReply().GetMimeBinary())).to.value, [{ name: 'Müller, Jürgen', address: 'j@a.test' }]);
});

test('messages that OpenSSL signed and encrypted', () => {
  const dir = scratch();
  const email = new tolvane.Email();
  Object.assign(email, { Subject: 'inside', Body: 'Grüße' });
  must(email, 'AddStringAttachment', 'a.txt', 'ä');
  const head = 'Subject: secret\nFrom: j@a.test\n';
  const signed = run('openssl', ['cms', '-sign', '-signer', certFile('rsa'), '-inkey', keyFile('rsa')], { input: email.GetMimeBinary() });
  const encrypted = run('openssl', ['cms', '-encrypt', '-aes256', certFile('rsa')], { input: signed });
  const both = Buffer.from(head + encrypted);

  const closed = load(both);
  assert.deepStrictEqual([closed.ReceivedEncrypted, closed.Decrypted, closed.GetSignedByCert()], [true, false, null]);
  const open = load(Buffer.from(head + signed));
  assert.deepStrictEqual([open.SignaturesValid, open.ReceivedEncrypted, open.Decrypted], [true, false, false]);
  const openings = {
    SetDecryptCert2: (e) => e.SetDecryptCert2(certOf('rsa'), keyOf('rsa')),
    SetDecryptCert(e) {
      const cert = certOf('rsa');
      must(cert, 'SetPrivateKey', keyOf('rsa'));
      return e.SetDecryptCert(cert);
    },
    AddPfxSourceFile(e) {
      run('openssl', ['pkcs12', '-export', '-in', certFile('rsa'), '-inkey', keyFile('rsa'), '-passout', 'pass:x', '-out', dir('p.pfx')]);
      assert.strictEqual(e.AddPfxSourceFile(dir('p.pfx'), 'wrong'), false);
      return e.AddPfxSourceData(fs.readFileSync(dir('p.pfx')), 'x') && e.AddPfxSourceFile(dir('p.pfx'), 'x');
    },
  };
  for (const [name, open] of Object.entries(openings)) {
    const opened = new tolvane.Email();
    assert.strictEqual(open(opened), true, name);
    must(opened, 'SetFromMimeBytes', both);
    assert.deepStrictEqual([opened.Decrypted, opened.ReceivedSigned, opened.SignaturesValid, opened.Subject], [true, true, true, 'inside'], opened.LastErrorText);
    assert.deepStrictEqual([opened.Body, opened.GetAttachmentString(0, 'utf-8')], ['Grüße', 'ä']);
    assert.strictEqual(opened.GetSignedByCert().SerialNumber, certOf('rsa').SerialNumber);
    assert.strictEqual(opened.GetEncryptedByCert().SerialNumber, certOf('rsa').SerialNumber);
    assert.deepStrictEqual([opened.SignedBy, opened.EncryptedBy], [certOf('rsa').SubjectDN, certOf('rsa').SubjectDN]);
  }
  assert.strictEqual(new tolvane.Email().SetDecryptCert2(certOf('rsa'), keyOf('ec')), false);
  const vault = new tolvane.XmlCertVault();
  for (const name of ['root', 'ca']) must(vault, 'AddCert', certOf(name));
  const known = new tolvane.Email();
  for (const [email, length] of [[load(signed), 0], [known, 3]]) {
    if (email === known) must(email, 'UseCertVault', vault) && must(email, 'SetFromMimeBytes', signed);
    assert.strictEqual(email.GetSignedByCertChain()?.NumCerts ?? 0, length, email.LastErrorText);
  }
  assert.strictEqual(known.FindIssuer(certOf('rsa')).SubjectCN, certOf('ca').SubjectCN);
  const forged = load(Buffer.from(signed.toString('latin1').replace('Subject: inside', 'Subject: forged'), 'latin1'));
  assert.deepStrictEqual([forged.ReceivedSigned, forged.SignaturesValid], [true, false]);
});

test('the certificates for sending, and bodies under a password', () => {
  const email = new tolvane.Email();
  email.Body = 'Grüße';
  must(email, 'AddStringAttachment', 'a.txt', 'ä');
  assert.strictEqual(email.GetEncryptCert(), null);
  assert.match(email.LastErrorText, /No encrypt certificate/);
  for (const name of ['rsa', 'ec']) must(email, 'AddEncryptCert', certOf(name));
  assert.strictEqual(email.GetEncryptCert().SerialNumber, certOf('rsa').SerialNumber);
  must(email, 'SetEncryptCert', certOf('ec'));
  assert.strictEqual(email.GetEncryptCert().SerialNumber, certOf('ec').SerialNumber);
  email.ClearEncryptCerts();
  assert.strictEqual(email.SetSigningCert2(certOf('rsa'), new tolvane.PrivateKey()), false);
  assert.deepStrictEqual([email.GetSigningCert(), email.GetEncryptCert()], [null, null]);
  must(email, 'SetSigningCert2', certOf('rsa'), keyOf('rsa'));
  assert.strictEqual(email.GetSigningCert().HasPrivateKey(), true);

  must(email, 'AesEncrypt', 'pässword');
  assert.notStrictEqual(email.Body, 'Grüße');
  const key = require('node:crypto').createHash('md5').update('pässword').digest();
  const decipher = require('node:crypto').createDecipheriv('aes-128-cbc', key, Buffer.alloc(16));
  assert.strictEqual(decipher.update(email.Body, 'base64', 'utf8') + decipher.final('utf8'), 'Grüße');
  must(email, 'AesDecrypt', 'pässword');
  assert.deepStrictEqual([email.Body, email.GetAttachmentString(0, 'utf-8')], ['Grüße', 'ä']);
  assert.doesNotMatch(email.GetMime(), /x-original-encoding/i);
});

test('xmllint reads the XML of any e-mail', () => {
  const odd = '\x01\x07\x1f\x7f<&">]]>\ufffe', dir = scratch();
  const email = load(Buffer.from(`a!b: 1\r\nSubject: ${odd}\r\nFrom: ${odd} <a@b.test>\r\nTo: "${odd}" <a@b.test>\r\n` +
    `Content-Type: text/plain; name="${odd}"\r\n\r\n${odd}`));
  const mime = new tolvane.Mime(), bundle = new tolvane.EmailBundle();
  must(mime, 'LoadMime', email.GetMime());
  must(bundle, 'AddEmail', email);
  for (const [object, name] of [[email, 'email.xml'], [mime, 'mime.xml'], [bundle, 'bundle.xml']]) {
    must(object, 'SaveXml', dir(name));
    run('xmllint', ['--noout', dir(name)]);
  }
  const again = new tolvane.Email();
  must(again, 'LoadXml', dir('email.xml'));
  assert.strictEqual(again.Body, email.Body);
});
