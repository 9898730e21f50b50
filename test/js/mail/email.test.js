'use strict';
// The class Email as a script sees it. What it writes is read by independent programs in test/peers/mail/.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');

const newEmail = (settings = {}) => Object.assign(new tolvane.Email(), settings);
const lines = (...text) => text.join('\r\n');
function load(...text) {
  const email = newEmail();
  must(email, 'SetFromMimeText', lines(...text));
  return email;
}
const fieldsOf = (email) => Array.from({ length: email.NumHeaderFields }, (_, i) => email.GetHeaderFieldName(i));
const numbered = (email, method, count) => Array.from({ length: count }, (_, i) => email[method](i));

test('a new e-mail, and what a load or Clear puts back', () => {
  const email = newEmail();
  const defaults = {
    Body: '', BounceAddress: '', Decrypted: false, From: '', Language: 'latin1', NumAttachments: 0, NumTo: 0,
    OaepHash: 'sha256', OaepMgfHash: 'sha1', OaepPadding: false, OverwriteExisting: true, Pkcs7CryptAlg: 'aes',
    Pkcs7KeyLength: 128, PreferredCharset: '', PrependHeaders: false, ReturnReceipt: false, SendSigned: false,
    SigningAlg: 'PKCS1-V1_5', SigningHashAlg: 'sha1', UnpackUseRelPaths: true, NumDaysOld: 0,
  };
  const changed = {
    OaepHash: 'sha512', OaepPadding: true, OverwriteExisting: false, Pkcs7CryptAlg: '3des', Pkcs7KeyLength: 192,
    PreferredCharset: 'koi8-r', PrependHeaders: true, SendSigned: true, SigningAlg: 'rsassa-Pss', SigningHashAlg: 'sha256',
  };
  const ofTheEmail = ['OverwriteExisting', 'PreferredCharset', 'SendSigned'];
  const loaded = 'Subject: a\r\n\r\nb';
  for (const [name, value] of Object.entries(defaults)) assert.strictEqual(email[name], value, name);
  for (const [kept, renew] of [[defaults, () => email.Clear()], [changed, () => must(email, 'SetFromMimeText', loaded)]]) {
    Object.assign(email, changed);
    email.SetReplacePattern('a', 'b');
    assert.strictEqual(email.SigningAlg, 'RSASSA-PSS');
    renew();
    for (const name of ofTheEmail) assert.strictEqual(email[name], kept[name], name);
    assert.deepStrictEqual([email.OaepHash, email.Pkcs7KeyLength, email.NumReplacePatterns], ['sha512', 192, 1]);
  }
  Object.assign(email, { SendSigned: true });
  assert.strictEqual(email.LoadEml('/missing.eml'), false);
  assert.deepStrictEqual([email.Subject, email.SendSigned], ['a', true], 'a load that fails changes nothing');
});

test('nothing that is set adds a line, a recipient or markup', () => {
  const evil = 'x\r\nBcc: evil@e.test\r\n\r\n<script>';
  const email = newEmail();
  for (const name of ['Subject', 'From', 'FromName', 'FromAddress', 'Mailer', 'ReplyTo', 'Sender', 'BounceAddress', 'FileDistList']) {
    email[name] = `${evil} <a@b.test>`;
  }
  email.AddTo('x" <evil@e.test>, "y', 'a@b.test');
  email.AddTo('ends in \\', 'b@b.test');
  email.AddCC(evil, 'c@b.test\r\nBcc: evil@e.test');
  assert.strictEqual(email.AddTo('', 'a@b.test>, <evil@e.test'), false);
  email.AddHeaderField(`X-A${evil}`, evil);
  email.SetTextBody('body', `text/plain${evil}`);
  email.AddDataAttachment('a"; filename=evil.exe\r\nBcc: evil@e.test', Buffer.from('1'));
  email.SetAttachmentFilename(0, 'b"; filename=evil.exe\r\nBcc: evil@e.test');
  email.AddAttachmentHeader(0, `X-B${evil}`, evil);
  email.SetAttachmentDisposition(0, `attachment${evil}`);
  const mime = email.GetMime();
  assert.doesNotMatch(mime, /^Bcc:/im);
  const copy = load(mime);
  assert.deepStrictEqual(numbered(copy, 'GetToAddr', 2), ['a@b.test', 'b@b.test']);
  assert.deepStrictEqual([copy.NumTo, copy.NumCC, copy.NumBcc, copy.NumAttachments], [2, 0, 0, 1]);
  assert.deepStrictEqual([copy.GetToName(0), copy.GetToName(1)], ['x" <evil@e.test>, "y', 'ends in \\']);
  assert.match(copy.GetAttachmentFilename(0), /^b"; filename=evil.exe/);

  // The address of an encoded name isn't the sender's.
  const word = (text) => `=?utf-8?B?${Buffer.from(text).toString('base64')}?=`;
  for (const name of ['Boss <boss@bank.test>', word('Boss <boss@bank.test>')]) {
    const forged = load(`From: ${word(name)} <x@evil.test>`, `Reply-To: ${word(name)} <x@evil.test>`, '', '');
    assert.strictEqual(forged.FromAddress, 'x@evil.test');
    for (const shown of [forged.From, forged.ReplyTo]) {
      const again = newEmail({ From: shown });
      assert.strictEqual(again.FromAddress, 'x@evil.test', shown);
    }
  }
});

test('sender and recipients', () => {
  const email = newEmail({ From: 'Doe, Jürgen <j@a.test>' });
  assert.deepStrictEqual([email.From, email.FromName, email.FromAddress, email.BounceAddress],
    ['"Doe, Jürgen" <j@a.test>', 'Doe, Jürgen', 'j@a.test', 'j@a.test']);
  email.FromAddress = 'no address';
  email.FromAddress = 'k@a.test';
  assert.deepStrictEqual([email.From, email.Sender], ['"Doe, Jürgen" <k@a.test>', 'k@a.test']);
  email.BounceAddress = 'b@a.test';
  email.FromName = 'K';
  email.ReplyTo = 'Ü <r@a.test>';
  assert.deepStrictEqual([email.From, email.Sender, email.ReplyTo], ['K <k@a.test>', 'b@a.test', 'Ü <r@a.test>']);

  email.AddTo('a@b.test', 'a@b.test');
  email.AddBcc('a@b.test', 'a@b.test');
  email.AddTo("'Joe'", 'j@b.test');
  email.AddCC("'Joe'", 'j@b.test');
  assert.deepStrictEqual(['GetToName', 'GetBccName', 'GetTo', 'GetBcc'].map((m) => email[m](0)), ['', 'a@b.test', 'a@b.test', '"a@b.test" <a@b.test>']);
  assert.deepStrictEqual([email.GetToName(1), email.GetCcName(0), email.GetToAddr(9), email.GetTo(9)], ['Joe', "'Joe'", '', null]);
  for (const [list, count] of [['a@x.test;Bob <b@x.test>', 2], ['a@x.test, "Doe; J" <b@x.test>', 2], [' ', 0], [', ,', 0]]) {
    email.ClearTo();
    assert.strictEqual(email.AddMultipleTo(list), count > 0, list);
    assert.strictEqual(email.NumTo, count, list);
  }
  assert.strictEqual(email.AddTo('Joe', ' '), false);
  assert.match(email.LastErrorText, /No Email Address was provided/);
});

test('header fields', () => {
  const email = newEmail({ Subject: 'Grüße' });
  for (const value of ['1', '2']) {
    email.AddHeaderField('X-One', value);
    email.AddHeaderField2('X-Two', value);
  }
  email.PrependHeaders = true;
  email.AddHeaderField('X-First', 'a');
  const names = fieldsOf(email);
  assert.strictEqual(names[0], 'X-First');
  assert.deepStrictEqual(names.filter((n) => /^X-(One|Two)/.test(n)), ['X-One', 'X-Two', 'X-Two']);
  assert.deepStrictEqual(['x-one', 'subject', 'none', ''].map((n) => email.GetHeaderField(n)), ['2', 'Grüße', null, null]);
  assert.deepStrictEqual(email.GetMbHeaderField('Subject', 'iso-8859-1'), Buffer.from('Grüße', 'latin1'));
  const matches = [['*ÜSS*', false, false], ['gr*', false, true], ['gr*', true, false], ['Gr*e', true, true]];
  for (const [pattern, exact, found] of matches) assert.strictEqual(email.HasHeaderMatching('SUBJECT', pattern, exact), found, pattern);
  const received = load('From: =?utf-8?Q?J=C3=B6rg?= <j@b.test>\nSender: =?utf-8?Q?J=C3=B6rg?= <j@b.test>', '', '');
  assert.ok(received.HasHeaderMatching('From', 'Jörg *', true));
  assert.deepStrictEqual([`${received.GetMbHeaderField('From', '')}`, received.Sender], Array(2).fill('Jörg <j@b.test>'));
  assert.strictEqual(email.GetHeaderFieldName(99), '');
  email.AddHeaderField(' Content-Transfer-Encoding ', 'base64');
  email.RemoveHeaderField('X-Two');
  assert.deepStrictEqual([email.GetHeaderField('content-transfer-encoding'), email.GetHeaderField('X-Two')], ['base64', null]);
  email.AddHeaderField('Disposition-Notification-To', 'Jörg <j@b.test>');
  assert.match(email.GetMime(), /^Disposition-Notification-To: =\S+ <j@b\.test>\r$/m);
  email.ReturnReceipt = true;
  assert.strictEqual(email.GetHeaderField('QXX-ReturnReceipt'), 'YES');

  // What has parts stays a multipart message, and a text stays one.
  const withFile = newEmail({ Body: 'a' }), text = newEmail({ Body: 'a' });
  must(withFile, 'AddDataAttachment', 'a.pdf', Buffer.from('pdf'));
  withFile.AddHeaderField('Content-Type', 'text/html; charset=utf-8');
  withFile.RemoveHeaderField('Content-Type');
  text.AddHeaderField('Content-Type', 'multipart/mixed');
  text.AddHeaderField('Content-Type', 'text/x-a');
  assert.deepStrictEqual([withFile, text].map((each) => [load(each.GetMime()).NumAttachments, each.GetHeaderField('Content-Type').split(';')[0]]),
    [[1, 'multipart/mixed'], [0, 'text/x-a']]);
  const asked = load('Disposition-Notification-To: a@b.test', '', '');
  assert.strictEqual(asked.ReturnReceipt, true);
  asked.ReturnReceipt = false;
  assert.doesNotMatch(asked.Header, /Disposition/);

  const word = [
    ['BEncodeString', 'abc', 'utf-8', '=?utf-8?B?YWJj?='], ['BEncodeString', 'ä', 'iso-8859-1', '=?iso-8859-1?B?5A==?='],
    ['QEncodeString', 'ä b', 'utf-8', '=?utf-8?Q?=C3=A4_b?='], ['QEncodeBytes', Buffer.from('abc'), '', '=?utf-8?Q?abc?='],
    ['BEncodeBytes', Buffer.from('\uFEFFabc'), 'UTF-8', '=?UTF-8?B?YWJj?='], ['BEncodeBytes', Buffer.alloc(0), 'utf-8', ''],
  ];
  for (const [method, text, charset, expected] of word) assert.strictEqual(email[method](text, charset), expected, method);
});

test('dates', () => {
  assert.strictEqual(load('Date: 28.12.2026', '', '').NumDaysOld, -9999, 'nobody can read it');
  const email = newEmail({ EmailDateStr: 'Thu, 21 Mar 2019 10:15:00 +0100' });
  assert.strictEqual(email.EmailDateStr, 'Thu, 21 Mar 2019 09:15:00 GMT');
  assert.strictEqual(new Date(email.LocalDateStr).toISOString(), '2019-03-21T09:15:00.000Z');
  email.EmailDateStr = 'no date';
  const dt = email.GetDt();
  assert.strictEqual(dt.GetAsIso8601('YYYY-MM-DD hh:mm', false), '2019-03-21 09:15');
  dt.AddDays(1);
  assert.strictEqual(email.SetDt(dt), true);
  assert.match(email.GetMime(), /^Date: Fri, 22 Mar 2019 /m);
  assert.strictEqual(email.NumDaysOld > 2000, true);
  assert.strictEqual(load('Subject: a', '', '').NumDaysOld, -9999);
  const arrived = load('Received: from a by b; Mon, 5 Jan 2026 10:00:00 +0100', '', '');
  assert.strictEqual(arrived.EmailDateStr, 'Mon, 05 Jan 2026 09:00:00 GMT');
  assert.match(new tolvane.MailMan().RenderToMime(arrived), /^Date: /m); // no e-mail leaves without one
});

test('bodies', () => {
  const html = '<html><body>Grüße</body></html>';
  const email = newEmail();
  email.SetTextBody('Grüße\nzwei', '');
  assert.deepStrictEqual([email.HasPlainTextBody(), email.HasHtmlBody(), email.GetHtmlBody()], [true, false, null]);
  email.SetHtmlBody(html);
  assert.deepStrictEqual([email.NumAlternatives, email.GetPlainTextBody()], [2, 'Grüße\r\nzwei']);
  assert.match(email.GetHtmlBody(), /Grüße/);
  assert.deepStrictEqual(numbered(email, 'GetAlternativeContentType', 3), ['text/plain', 'text/html', null]);
  assert.deepStrictEqual([email.GetAlternativeBody(0), email.GetAlternativeBody(9)], ['Grüße\r\nzwei', null]);
  assert.deepStrictEqual(email.GetMbPlainTextBody('iso-8859-1'), Buffer.from('Grüße\r\nzwei', 'latin1'));
  assert.match(email.GetMbHtmlBody('iso-8859-1').toString('latin1'), /charset=iso-8859-1.*Grüße/s);
  must(email, 'AddiCalendarAlternativeBody', 'BEGIN:VCALENDAR', 'REQUEST');
  assert.match(email.GetMime(), /text\/calendar;[^\n]*method=REQUEST/i);
  assert.strictEqual(email.GetNumPartsOfType('text/plain', false, false), 1);
  assert.strictEqual(email.GetNthTextPartOfType(0, 'text/calendar', false, false), 'BEGIN:VCALENDAR');
  email.RemoveHtmlAlternative();
  assert.strictEqual(email.HasHtmlBody(), false);

  const invitation = newEmail();
  for (const text of ['old', 'new']) must(invitation, 'AddiCalendarAlternativeBody', text, 'REQUEST');
  assert.deepStrictEqual(numbered(load(invitation.GetMime()), 'GetAlternativeBody', 2), ['new', null]);
  const emptied = newEmail();
  must(emptied, 'AddStringAttachment', 'a.txt', 'a');
  emptied.DropAttachments();
  assert.doesNotMatch(emptied.GetMime(), /multipart/);

  const one = newEmail({ Body: 'a' });
  one.AppendToBody('b');
  assert.deepStrictEqual([one.Body, one.HasHtmlBody()], ['ab', false]);
  one.Body = '<BODY>c</BODY>';
  assert.deepStrictEqual([one.HasHtmlBody(), one.HasPlainTextBody()], [true, false]);
  must(one, 'SetMbPlainTextBody', 'koi8-r', Buffer.from('f0d2c9d7c5d4', 'hex'));
  assert.strictEqual(one.GetPlainTextBody(), 'Привет');

  const halfEmpty = ['Content-Type: multipart/alternative; boundary=b', '', '--b', '', 'text', '--b', 'Content-Type: text/html', '', '', '--b--'];
  assert.strictEqual(load(...halfEmpty).Body, 'text');
  one.Body = '“quoted”';
  one.Charset = 'iso-8859-1';
  assert.match(one.GetMime(), /charset=windows-1252/);
  const page = newEmail({ Body: '<html><body>Привет</body></html>' });
  page.Charset = 'iso-8859-1'; // which lacks these letters
  assert.deepStrictEqual(page.GetMime().replace(/=\r\n/g, '').match(/charset=(3D)?[\w-]+/g), ['charset=utf-8', 'charset=3Dutf-8']);

  const binary = newEmail();
  must(binary, 'SetBinaryBody', Buffer.from([0, 255]), 'application/pdf', 'attachment', 'a.pdf');
  assert.deepStrictEqual(load(binary.GetMime()).GetAttachmentData(0), Buffer.from([0, 255]));
  must(binary, 'AddStringAttachment', 'b.txt', 'b');
  assert.deepStrictEqual(numbered(binary, 'GetAttachmentFilename', 2), ['a.pdf', 'b.txt']);
  binary.SetEdifactBody("UNA:+.? '", 'n', 'f.edi', 'utf-8');
  assert.match(binary.GetMime(), /^Content-Type: application\/EDIFACT;.*name="?n.*^Content-Disposition: attachment; filename="?f.edi/ims);
  assert.strictEqual(binary.NumAttachments, 1);
});

test('the same structure, whatever comes first', () => {
  const steps = {
    text: (email) => email.SetTextBody('t', 'text/plain'),
    html: (email) => email.SetHtmlBody('<p>'),
    picture: (email) => email.AddRelatedData('a.png', Buffer.from('1')),
    file: (email) => email.AddDataAttachment('a.pdf', Buffer.from('1')),
  };
  const orders = (names) => (names.length ? names.flatMap((name) => orders(names.filter((n) => n !== name)).map((rest) => [name, ...rest])) : [[]]);
  for (const order of orders(Object.keys(steps))) {
    const email = newEmail();
    for (const step of order) steps[step](email);
    if (order.join().startsWith('html,text')) steps.html(email); // a text takes the place of a lone HTML body
    const types = [...email.GetMime().matchAll(/^Content-Type: ([^;\r]*)/gm)].map(([, type]) => type).join(' ');
    assert.strictEqual(types, 'multipart/mixed multipart/alternative text/plain multipart/related text/html image/png application/pdf', order.join());
  }
});

test('what names no type is a text', () => {
  const parts = (kind, type, body) => [`Content-Type: multipart/${kind}; boundary=b`, '', '--b', '', 'Hello', '--b', `Content-Type: ${type}`, '', body, '--b--'];
  for (const [numAttachments, ...mime] of [
    [0, 'Subject: a', '', 'Hello'],
    [0, ...parts('alternative', 'text/html', '<p>')],
    [1, ...parts('mixed', 'application/pdf', '1')],
  ]) {
    const email = load(...mime);
    assert.match(email.CreateReply().GetPlainTextBody(), /-----Original Message-----[^]*Hello$/);
    email.SetHtmlBody('<i>');
    assert.deepStrictEqual([email.GetPlainTextBody(), email.GetHtmlBody(), email.NumAttachments], ['Hello', '<i>', numAttachments]);
  }
});

let marks = 0;
function parts(kind, ...list) {
  const mark = `m${++marks}`;
  return lines(`Content-Type: multipart/${kind}; boundary=${mark}`, '', ...list.flatMap((part) => [`--${mark}`, part]), `--${mark}--`);
}

test('readers see new bodies, wherever the old ones were, and all that is attached', () => {
  const [text, html, pdf, signature, status] = [['text/plain', 'old'], ['text/html', '<p>old'], ['application/pdf', '1'], ['application/pgp-signature', '1'],
    ['message/delivery-status', 'Action: failed']].map(([type, body]) => `Content-Type: ${type}\r\n\r\n${body}`);
  const received = {
    signed: parts('signed', parts('mixed', text, pdf), signature),
    'from a list': parts('mixed', parts('signed', text, signature), text),
    report: parts('report', text, status),
    'with files in the page': parts('alternative', text, parts('mixed', html, pdf, html)),
    'with an invitation': parts('alternative', text, 'Content-Type: text/calendar\r\n\r\n1'),
    'with a picture': parts('related', text, 'Content-Type: image/png\r\n\r\n1'),
  };
  const calls = {
    text: (email) => must(email, 'AddPlainTextAlternativeBody', 'new'),
    html: (email) => must(email, 'AddHtmlAlternativeBody', '<p>new'),
    picture: (email) => email.AddRelatedData2(Buffer.from('1'), 'a.png'),
    'picture and html': (email) => (calls.picture(email), calls.html(email)),
  };
  const structure = (email) => {
    const mime = new tolvane.Mime();
    must(mime, 'LoadMimeBytes', email.GetMimeBinary());
    return mime.GetStructure('text').trim().replace(/ {4}/g, '>').replace(/\w+\//g, '').replace(/\r\n/g, ' ');
  };
  for (const [name, call, wanted] of [
    ['signed', 'text', 'signed >mixed >>alternative >>>plain >>pdf >pgp-signature'],
    ['signed', 'html', 'signed >mixed >>alternative >>>plain >>>html >>pdf >pgp-signature'],
    ['signed', 'picture', 'signed >mixed >>related >>>plain >>>png >>pdf >pgp-signature'],
    ['from a list', 'text', 'mixed >alternative >>signed >>>plain >>>pgp-signature >plain'],
    ['report', 'text', 'report >alternative >>plain >delivery-status'],
    ['with files in the page', 'picture', 'alternative >plain >related >>mixed >>>html >>>pdf >>>html >>png'],
    ['with a picture', 'text', 'alternative >related >>plain >>png'],
    ['with an invitation', 'picture', 'alternative >related >>plain >>png >calendar'],
    ['from a list', 'picture and html', 'mixed >alternative >>signed >>>plain >>>pgp-signature >>related >>>html >>>png >plain'],
  ]) {
    const email = load(received[name]);
    calls[call](email);
    assert.deepStrictEqual([structure(email), call === 'text' && email.GetPlainTextBody()], [wanted, call === 'text' && 'new'], `${name}, ${call}`);
  }
});

test('a signed e-mail that a mailing list has sent on', () => {
  const content = parts('mixed', 'Content-Type: text/html\r\n\r\n<p>Hello', 'Content-Type: application/pdf\r\n\r\n1');
  const signed = parts('signed', content, 'Content-Type: application/pgp-signature\r\n\r\n1');
  const email = load(parts('mixed', signed, 'Content-Type: text/html\r\n\r\n<p>Bye'));
  assert.deepStrictEqual([email.GetHtmlBody(), email.NumAttachments], ['<p>Hello', 2]);
  const answer = email.CreateReply();
  assert.match(answer.GetHtmlBody(), /-----Original Message-----.*<p>Hello/);
  assert.doesNotMatch(answer.GetMime(), /signed;|signature|pdf/, 'a changed text has no signature');
  email.DropAttachments();
  assert.strictEqual(email.NumAttachments, 1, 'the signature');
});

test('attachments and related items', () => {
  const dir = scratch();
  const email = newEmail({ Body: '<html><body>a</body></html>' });
  const picture = Buffer.from([137, 80, 78, 71, 0]);
  const bytes = new tolvane.BinData();
  bytes.AppendBinary(picture);
  const ids = [
    must(email, 'AddRelatedFile', dir('ü.png', picture)), must(email, 'AddRelatedData', 'b.png', picture),
    must(email, 'AddRelatedBd', 'c.png', bytes), must(email, 'AddRelatedString', 'd.css', 'ä', 'iso-8859-1'),
  ];
  assert.strictEqual(must(email, 'AddRelatedFile2', dir('ü.png'), 'e/f.png'), true);
  assert.strictEqual(email.AddRelatedData2(picture, 'g.png'), undefined);
  assert.deepStrictEqual(numbered(email, 'GetRelatedContentID', 6), [...ids, '', '']);
  assert.deepStrictEqual(numbered(email, 'GetRelatedFilename', 7), ['ü.png', 'b.png', 'c.png', 'd.css', 'e/f.png', 'g.png', null]);
  assert.deepStrictEqual(numbered(email, 'GetRelatedContentLocation', 6), ['', '', '', '', 'e/f.png', 'g.png']);
  assert.deepStrictEqual([email.GetRelatedData(4), email.GetRelatedString(3, '')], [picture, 'ä']);
  email.DropRelatedItem(0);
  assert.strictEqual(email.NumRelatedItems, 5);
  const page = load('Content-Type: multipart/related; boundary=b', '', '--b', 'Content-Type: text/html', '', '<p>',
    '--b', 'Content-Type: text/css; charset=iso-8859-1', 'Content-Transfer-Encoding: quoted-printable', '', '=E4', '--b--');
  for (const charset of ['utf-8', 'iso-8859-1', '']) assert.strictEqual(page.GetRelatedString(0, charset), 'ä', charset);

  assert.strictEqual(must(email, 'AddFileAttachment', dir('a.pdf', 'pdf')), 'application/pdf');
  must(email, 'AddFileAttachment2', dir('a.pdf'), 'TEXT');
  must(email, 'AddDataAttachment', 'c:\\x\\c.bin', picture);
  must(email, 'AddAttachmentBd', 'd.x', bytes, 'image/png');
  must(email, 'AddStringAttachment2', 'e.txt', '„Grüße“\n', 'iso-8859-1');
  assert.strictEqual(email.AddFileAttachment(dir('missing')), null);
  const copy = newEmail();
  must(copy, 'SetFromMimeBytes', email.GetMimeBinary());
  for (const each of [email, copy]) {
    assert.deepStrictEqual(numbered(each, 'GetAttachmentFilename', 6), ['a.pdf', 'a.pdf', 'c.bin', 'd.x', 'e.txt', null]);
    assert.deepStrictEqual(numbered(each, 'GetAttachmentContentType', 5), ['application/pdf', 'text/plain', 'application/octet-stream', 'image/png', 'text/plain']);
    assert.deepStrictEqual([each.GetAttachmentData(2), each.GetAttachmentSize(2), each.GetAttachmentSize(9)], [picture, 5, -1]);
    assert.deepStrictEqual([each.GetAttachmentString(4, 'windows-1252'), each.GetAttachmentStringCrLf(4, 'windows-1252')], ['„Grüße“\n', '„Grüße“\r\n']);
    assert.deepStrictEqual([each.GetAttachmentAttr(0, 'content-type', 'name'), each.GetAttachmentContentID(0)], ['a.pdf', '']);
  }
  must(email, 'SetAttachmentFilename', 1, 'dir/new name.txt');
  email.RemoveAttachmentPaths();
  assert.deepStrictEqual([email.GetAttachmentFilename(1), email.GetAttachmentAttr(1, 'content-type', 'name')], Array(2).fill('new name.txt'));
  must(email, 'DropSingleAttachment', 0);
  assert.strictEqual(email.DropSingleAttachment(9), false);
  email.DropAttachments();
  assert.deepStrictEqual([email.NumAttachments, email.NumRelatedItems], [0, 5]);
  email.DropRelatedItems();
  assert.deepStrictEqual([email.NumRelatedItems, email.HasHtmlBody()], [0, true]);
  const beside = load('Content-Type: multipart/related; boundary=b', '', '--b', 'Content-Type: text/html', '', '<img src="cid:1">',
    '--b', 'Content-Type: image/png', 'Content-Disposition: attachment; filename=a.png', 'Content-ID: <1>', '', 'png',
    '--b', 'Content-Type: application/pdf', 'Content-Disposition: attachment; filename=a.pdf', '', 'pdf', '--b--');
  beside.DropRelatedItems();
  assert.deepStrictEqual([beside.NumAttachments, beside.GetAttachmentFilename(0)], [1, 'a.pdf'], 'a file that the page can not show stays');
  // Images come for a page that may come last.
  const last = newEmail();
  must(last, 'AddiCalendarAlternativeBody', 'BEGIN:VCALENDAR', 'REQUEST');
  must(last, 'AddRelatedData', 'a.png', picture);
  must(last, 'AddPlainTextAlternativeBody', 'a');
  last.RemovePlainTextAlternative();
  must(last, 'AddHtmlAlternativeBody', '<img>');
  assert.deepStrictEqual([last.NumRelatedItems, last.NumAlternatives, last.NumAttachments], [1, 2, 0]);
  const text = newEmail();
  must(text, 'AddRelatedData', 'a.png', picture);
  must(text, 'AddPlainTextAlternativeBody', 'a');
  text.DropRelatedItems();
  assert.strictEqual(text.GetMime().match(/^Content-Type: text\/plain/gm).length, 1, 'no empty text where the pictures were');
});

test('an e-mail that is nothing but a file', () => {
  for (const [method, args, left] of [
    ['DropSingleAttachment', [0], []], ['DropAttachments', [], []], ['ZipAttachments', ['a.zip'], ['a.zip']],
  ]) {
    const email = newEmail();
    must(email, 'SetBinaryBody', Buffer.from([0]), 'application/pdf', 'attachment', 'a.pdf');
    must(email, method, ...args);
    const sent = load(email.GetMime());
    assert.deepStrictEqual(numbered(sent, 'GetAttachmentFilename', sent.NumAttachments), left, method);
  }
  for (const type of ['application/pdf', 'text/csv']) {
    const file = load(`Content-Type: ${type}; name=a.x`, 'Content-Transfer-Encoding: base64', '', 'eA==');
    file.SetHtmlBody('<p>x</p>');
    assert.deepStrictEqual([file.NumAttachments, file.GetAttachmentString(0, 'utf-8')], [1, 'x'], type);
    file.DropAttachments();
    assert.strictEqual(file.NumAttachments, 0);
  }
  const order = newEmail();
  order.SetEdifactBody("UNB'", 'n', 'f.edi', 'utf-8');
  order.Body = 'text';
  const sent = load(order.GetMime());
  assert.deepStrictEqual([sent.Body, sent.NumAttachments], ['text', 0]);
});

test('the parts by their numbers, after whatever has changed between two questions', () => {
  const email = newEmail({ Body: '<html><body>a</body></html>' });
  for (const name of ['a.png', 'b.png', 'c.png']) must(email, 'AddRelatedData', name, Buffer.from(name));
  for (const name of ['a.txt', 'b.txt', 'c.txt', 'd.txt']) must(email, 'AddStringAttachment', name, name);
  for (const name of ['one', 'two']) must(email, 'AttachMessage', Buffer.from(`Subject: ${name}\r\n\r\n${name}`));
  const all = (each) => [
    each.NumAttachments, numbered(each, 'GetAttachmentFilename', 6), each.NumRelatedItems, numbered(each, 'GetRelatedFilename', 4), each.NumAttachedMessages,
    numbered(each, 'GetAttachedMessage', 3).map((message) => message?.Subject), each.NumAlternatives, numbered(each, 'GetAlternativeContentType', 3),
    each.GetNumPartsOfType('text/plain', false, false), [0, 1, 2, 3].map((i) => each.GetNthTextPartOfType(i, 'text/plain', false, false)),
  ];
  for (const [method, ...args] of [
    ['SetAttachmentFilename', 1, 'new.txt'], ['SetAttachmentDisposition', 0, ''], ['SetAttachmentDisposition', 0, 'inline'], ['AddAttachmentHeader', 0, 'Content-Type', 'message/rfc822'],
    ['SetRelatedFilename', 0, 'new.png'], ['DropSingleAttachment', 1], ['DropRelatedItem', 1], ['AddRelatedHeader', 0, 'Content-Type', 'text/plain'], ['RemoveAttachedMessage', 0],
    ['AddStringAttachment', 'e.txt', 'e'], ['AddPlainTextAlternativeBody', 'a'], ['DropSingleAttachment', 0], ['DropAttachments'],
  ]) {
    email[method](...args);
    assert.deepStrictEqual(all(email), all(email.Clone()), `${method} ${args}`); // the copy was asked nothing before
  }
});

test('the charset of an attached text is found where the caller is wrong', () => {
  const cases = [
    ['Grüße', 'utf8', 'iso-8859-1', 'Grüße'], ['Grüße', 'latin1', 'utf-8', 'Grüße'], ['\uFEFFaé', 'utf16le', 'utf-8', 'aé'],
    ['\x1B$B$"\x1B(B', 'latin1', 'iso-2022-jp', 'あ'], ['x'.repeat(40), 'utf8', 'utf-16', 'x'.repeat(40)], ['a', 'utf8', 'nonsense', 'a'],
    [`${'x'.repeat(5000)}é`, 'latin1', 'iso-8859-1', `${'x'.repeat(5000)}é`],
  ];
  for (const [text, encoding, asked, expected] of cases) {
    const email = newEmail();
    must(email, 'AddDataAttachment', 'a.txt', Buffer.from(text, encoding));
    assert.strictEqual(email.GetAttachmentString(0, asked), expected, `${encoding} as ${asked}`);
  }
});

test('saved files stay in their folder and spare what is there', () => {
  const dir = scratch();
  const email = newEmail({ Body: 'a' });
  const names = ['../../x.txt', '/etc/y.txt', '..', 'a|b<c>.txt', 'aa:b:c', 'http://a.test/z', 'same.txt', 'same.txt', 'é'.repeat(200) + '.txt'];
  names.forEach((name, i) => {
    must(email, 'AddDataAttachment', 'n.bin', Buffer.from(`${i}`));
    must(email, 'SetAttachmentFilename', i, name);
  });
  email.OverwriteExisting = false;
  must(email, 'SaveAllAttachments', dir('in'));
  const saved = fs.readdirSync(dir('in')).sort();
  assert.deepStrictEqual(fs.readdirSync(dir()), ['in']);
  assert.deepStrictEqual([saved.length, ...saved.filter((n) => /^(x|y|a_|same\.)/.test(n))], [9, 'a_bc.txt', 'same.txt', 'x.txt', 'y.txt']);
  assert.match(saved.join(' '), /aa_b_c.* attachment.* same_[A-Z0-9]{4}\.txt/);
  assert.deepStrictEqual(numbered(email, 'GetAttachmentFilename', 9).sort(), saved, 'the e-mail knows the new names');
  must(email, 'SaveAllAttachments', dir('in'));
  assert.strictEqual(fs.readdirSync(dir('in')).length, 9, 'the same content is not written again');
  email.OverwriteExisting = true;
  fs.writeFileSync(dir('in/x.txt'), 'old and longer');
  must(email, 'SaveAttachedFile', 0, dir('in'));
  assert.strictEqual(fs.readFileSync(dir('in/x.txt'), 'utf8'), '0');
  assert.strictEqual(email.SaveAttachedFile(0, dir('in/x.txt')), false);

  const twins = newEmail();
  for (const text of ['one', 'two']) {
    must(twins, 'AddStringAttachment', 'a.txt', text);
    must(twins, 'AddRelatedData', 'a.png', Buffer.from(text));
  }
  for (const round of ['first', 'second']) {
    for (const method of ['SaveAttachedFile', 'SaveRelatedItem']) [0, 1].forEach((i) => must(twins, method, i, dir('twins')));
    const texts = fs.readdirSync(dir('twins')).map((name) => fs.readFileSync(dir(`twins/${name}`), 'utf8'));
    assert.deepStrictEqual(texts.sort(), ['one', 'one', 'two', 'two'], round);
  }

  const page = newEmail({ Body: '<html><body>a</body></html>' });
  for (const name of ['img/a.png', '../b.png']) page.AddRelatedData2(Buffer.from(name), name);
  must(page, 'SaveRelatedItem', 0, dir('page'));
  must(page, 'SaveRelatedItem', 1, dir('page'));
  assert.deepStrictEqual(fs.readdirSync(dir('page'), { recursive: true }).sort(), ['img', 'img/a.png', 'relatedItem1']);
});

test('attached messages and digests', () => {
  const inner = lines('Subject: inner', 'From: a@b.test', '', 'Grüße');
  const email = newEmail({ Body: 'outer', SendEncrypted: true });
  must(email, 'AttachMessage', Buffer.from(inner));
  must(email, 'AttachMessage', email.GetMimeBinary());
  assert.deepStrictEqual([email.NumAttachedMessages, email.NumAttachments], [2, 0]);
  const first = email.GetAttachedMessage(0);
  assert.deepStrictEqual([first.Subject, first.Body, email.SendEncrypted], ['inner', 'Grüße', true]);
  assert.strictEqual(email.GetAttachedMessage(1).GetAttachedMessage(0).Subject, 'inner');
  assert.strictEqual(email.GetAttachedMessage(2), null);
  email.RemoveAttachedMessage(0);
  assert.strictEqual(email.NumAttachedMessages, 1);
  email.RemoveAttachedMessages();
  assert.strictEqual(email.NumAttachedMessages, 0);
  const digest = load('Content-Type: multipart/digest; boundary=b', '', '--b', '', inner, '--b', '', inner.replace('inner', 'second'), '--b--');
  assert.deepStrictEqual([digest.NumDigests, digest.GetDigest(1).Subject, digest.GetDigest(2)], [2, 'second', null]);
  assert.strictEqual(email.GetDigest(0), null);

  // A string has one charset, and each message its own.
  const charsets = Buffer.from(lines('Content-Type: multipart/mixed; boundary=b', '', '--b', 'Content-Type: text/plain; charset=iso-2022-jp', '', '\x1B$B$"\x1B(B',
    '--b', 'Content-Type: message/rfc822', '', 'Content-Type: text/plain; charset=iso-8859-1', '', 'Grüße', '--b', 'Content-Type: text/plain', '', 'Ã¼', '--b--'), 'latin1');
  for (const [type, read, write] of [['Email', 'SetFromMimeBytes', 'GetMime'], ['Mime', 'LoadMimeBytes', 'GetMime']]) {
    const message = new tolvane[type]();
    must(message, read, charsets);
    const copy = load(message[write]());
    assert.deepStrictEqual([copy.Body, copy.GetAttachedMessage(0).Body], ['あ\r\nü', 'Grüße'], type);
  }
});

test('loading and saving', () => {
  const dir = scratch();
  const email = newEmail({ Subject: 'Grüße 日本', From: 'Ä <a@b.test>', Body: 'Привет' });
  must(email, 'AddTo', 'Bob', 'b@b.test');
  must(email, 'AddBcc', 'Hidden', 'h@b.test');
  must(email, 'AddStringAttachment', 'a.txt', 'ä');
  email.AddHeaderField('X-Unsent', '1');
  assert.match(email.GetMime(), /^QXX-Bounce-Address/m);
  assert.doesNotMatch(email.GetMimeBinary().toString(), /QXX-|Hidden|h@b\.test/);
  const [bd, sb] = [new tolvane.BinData(), new tolvane.StringBuilder()];
  sb.Append('X-Before: 1\r\n');
  must(email, 'GetMimeBd', bd);
  must(email, 'GetMimeSb', sb);
  must(email, 'SaveEml', dir('a.eml', 'old'));
  assert.match(fs.readFileSync(dir('a.eml'), 'utf8'), /^X-Unsent: 1/m);
  assert.doesNotMatch(email.Header, /X-Unsent/);
  must(email, 'SaveXml', dir('a.xml'));
  fs.writeFileSync(dir('wide.eml'), `\uFEFF${email.GetMime()}`, 'utf16le');
  const loads = [
    ['LoadEml', dir('a.eml')], ['LoadEml', dir('wide.eml')], ['LoadEml', email.GetMime()], ['SetFromMimeText', email.GetMime()],
    ['SetFromMimeSb', sb], ['SetFromMimeBd', bd], ['SetFromMimeBytes', email.GetMimeBinary()],
    ['SetFromMimeBytes2', email.GetMimeBinary(), 'utf-8'], ['LoadXml', dir('a.xml')], ['LoadXmlString', email.GetXml()],
    ['SetFromXmlText', email.GetXml()],
  ];
  for (const [method, ...args] of loads) {
    const copy = newEmail();
    must(copy, method, ...args);
    assert.deepStrictEqual([copy.Subject, copy.From, copy.Body, copy.GetTo(0), copy.GetAttachmentString(0, 'utf-8'), copy.NumBcc],
      [email.Subject, email.From, email.Body, 'Bob <b@b.test>', 'ä', /Xml/.test(method) || args[0] === dir('a.eml') ? 1 : 0], method);
    assert.doesNotMatch(copy.GetMime(), /^bcc/im);
  }
  const latin = Buffer.from(lines('Subject: Grüße', '', 'Grüße'), 'latin1');
  must(email, 'SetFromMimeBytes2', latin, 'iso-8859-1');
  assert.deepStrictEqual([email.Subject, email.Body], ['Grüße', 'Grüße']);
  const file = lines('Content-Type: application/x', 'Content-Transfer-Encoding: 8bit', 'Content-Disposition: attachment; filename=f', '', 'ü\xFF');
  must(email, 'SetFromMimeBytes', Buffer.from(file, 'latin1'));
  assert.deepStrictEqual(load(email.GetMime()).GetAttachmentData(0), Buffer.from('ü\xFF', 'latin1'));
  assert.deepStrictEqual(email.GetFileContent(dir('a.eml')), fs.readFileSync(dir('a.eml')));
  for (const [method, ...args] of [['LoadXml', dir('a.eml')], ['LoadXmlString', 'x'], ['SaveEml', ' '], ['SaveEml', dir('no/a.eml')], ['SaveXml', '']]) {
    assert.strictEqual(email[method](...args), false, method);
  }

  // Images belong to the HTML body, not to all alternatives.
  const nested = load('Content-Type: multipart/related; boundary=r', '', '--r', 'Content-Type: multipart/alternative; boundary=a', '', '--a', 'Content-Type: text/plain', '', 'text',
    '--a', 'Content-Type: text/html', '', '<p>html', '--a--', '--r', 'Content-Type: image/png', 'Content-ID: <1>', '', 'png', '--r--');
  assert.match(nested.GetXml(), /multipart\/alternative.*text\/plain.*multipart\/related.*text\/html.*image\/png/s);
  assert.deepStrictEqual([nested.NumRelatedItems, nested.NumAlternatives], [1, 2]);

  const page = must(nested, 'CreateTempMht', '');
  assert.match(page, /tmpMht_[A-Z0-9]{4}\.mht$/);
  assert.match(fs.readFileSync(page, 'utf8'), /<p>html/);
  fs.unlinkSync(page);
});

test('a text with more files in it than an e-mail can have', () => {
  const email = load(`Subject: a\r\n\r\n${'begin 644 a\r\n#0V%T\r\n`\r\nend\r\n'.repeat(10001)}`);
  assert.strictEqual(email.NumAttachments, 10000);
  assert.match(email.Body, /^begin 644 a\r\n.*\r\n`\r\nend\r\n$/);
});

test('copies, answers and reports', () => {
  const email = newEmail({ Subject: 'Hi', From: 'A <a@b.test>', Body: 'text <b>', Pkcs7KeyLength: 256, OaepPadding: true });
  must(email, 'AddTo', '', 'to@b.test');
  must(email, 'AddStringAttachment', 'a.txt', 'a');
  must(email, 'SetReplacePattern', 'a', 'b');
  const copy = email.Clone();
  copy.Subject = 'other';
  assert.deepStrictEqual([email.Subject, copy.NumAttachments, copy.NumReplacePatterns, copy.Pkcs7KeyLength, copy.OaepPadding], ['Hi', 1, 1, 256, true]);
  const [forward, reply] = [email.CreateForward(), email.CreateReply()];
  assert.deepStrictEqual([forward.Subject, forward.NumAttachments, forward.NumTo], ['FW: Hi', 1, 0]);
  assert.deepStrictEqual([reply.Subject, reply.NumAttachments, reply.GetTo(0)], ['RE: Hi', 0, 'A <a@b.test>']);
  for (const answer of [forward, reply]) assert.deepStrictEqual([answer.Pkcs7KeyLength, answer.OaepPadding], [256, true]);
  for (const [fields, ...conversation] of [
    [['Message-ID: <3@a>', 'In-Reply-To: <2@a>', 'References: <1@a>', ' <2@a>'], '<3@a>', '<1@a> <2@a> <3@a>'],
    [['Message-ID: <2@a>', 'In-Reply-To: <1@a>'], '<2@a>', '<1@a> <2@a>'],
    [['Message-ID: <1@a>'], '<1@a>', '<1@a>'],
    [['In-Reply-To: <1@a>'], null, null],
  ]) {
    const answer = load(...fields, 'From: a@b.test', '', 'text').CreateReply();
    assert.deepStrictEqual(['In-Reply-To', 'References'].map((name) => answer.GetHeaderField(name)), conversation);
  }

  const fields = '<f><Final-Recipient>rfc822; x@y.test\r\nAction: none</Final-Recipient><Action>failed</Action></f>';
  for (const headersOnly of [true, false]) {
    const report = load(must(email, 'CreateDsn', 'Sorry', fields, headersOnly).GetMime());
    assert.deepStrictEqual([report.IsMultipartReport(), report.GetPlainTextBody(), report.GetDeliveryStatusInfo('action')], [true, 'Sorry', 'failed']);
    assert.strictEqual(report.GetDsnFinalRecipients().GetString(0), 'x@y.testAction: none');
    assert.deepStrictEqual([report.NumReports, report.NumAttachedMessages], headersOnly ? [2, 0] : [1, 1]);
    assert.doesNotMatch(report.GetMime(), /QXX-/);
  }
  // The fields of each recipient are a group.
  const groups = ['Reporting-MTA: dns; a', 'Final-Recipient: rfc822; x@y.test\r\nAction: failed', 'Final-Recipient: rfc822; z@y.test\r\nAction: delayed'];
  const asXml = `<f>${groups.join('\r\n').replace(/^(.*?): (.*?)\r?$/gm, '<$1>$2</$1>')}</f>`;
  assert.ok(email.CreateDsn('Sorry', asXml, true).GetMime().includes(`\r\n\r\n${groups.join('\r\n\r\n')}\r\n`));
  assert.ok(email.CreateMdn('Read', asXml, true).GetMime().includes(`\r\n\r\n${groups.join('\r\n')}\r\n`));
  const global = load('Content-Type: multipart/report; boundary=b', '', '--b', '', 'Sorry', '--b', 'Content-Type: message/global-delivery-status', '', groups.join('\r\n\r\n'),
    '--b', 'Content-Type: message/global', 'Content-Transfer-Encoding: base64', '', Buffer.from('Subject: Grüße\r\n\r\nx').toString('base64'), '--b--');
  assert.deepStrictEqual([global.GetDeliveryStatusInfo('Action'), global.GetDsnFinalRecipients().Count], ['failed', 2]);
  assert.deepStrictEqual([global.NumReports, global.NumAttachedMessages, global.GetAttachedMessage(0).Subject], [1, 1, 'Grüße']);
  const enclosure = (boundary, ...reports) => `--o\r\nContent-Type: multipart/mixed; boundary=${boundary}\r\n\r\n${
    reports.map((text) => `--${boundary}\r\nContent-Type: message/x\r\n\r\n${text}\r\n`).join('')}--${boundary}--\r\n`;
  const several = load(`Content-Type: multipart/related; boundary=o\r\n\r\n${enclosure('a', 'a0')}${enclosure('b', 'b0', 'b1')}--o--\r\n`);
  assert.deepStrictEqual([several.NumReports, ...[0, 1, 2].map((i) => several.GetReport(i)?.trim())], [3, 'a0', 'b1', undefined]);
  must(several, 'SetFromMimeText', 'Content-Type: message/x\r\n\r\nnew');
  assert.deepStrictEqual([several.NumReports, several.GetReport(0).trim()], [1, 'new']);
  assert.match(must(email, 'CreateMdn', 'Read', fields, true).GetMime(), /report-type="?disposition-notification/);
  assert.strictEqual(email.GetDeliveryStatusInfo('Action'), null);
});

test('replace patterns and identifiers', () => {
  const email = newEmail();
  for (const [pattern, value] of [['a', '1'], ['b', '2'], ['a', '3']]) must(email, 'SetReplacePattern', pattern, value);
  assert.strictEqual(email.SetReplacePattern('', 'x'), false);
  assert.deepStrictEqual([email.NumReplacePatterns, ...numbered(email, 'GetReplacePattern', 3), email.GetReplaceString(1), email.GetReplaceString2('a'), email.GetReplaceString2('c')],
    [2, 'b', 'a', null, 'a', '3', null]);

  const head = ['Message-ID: <1@a>', 'Date: Thu, 21 Mar 2019 10:15:00 GMT', 'From: A@b.test', 'X-UIDL: u1'];
  const one = load(...head, 'Subject: a  b', 'To: x@y.test, Z@y.test', '', '');
  const two = load(...head, 'Subject: a b ', 'To: z@y.test', 'Cc: X@y.test', '', '');
  const expected = require('node:crypto').createHash('md5')
    .update('<1@a>\r\na b\r\na@b.test\r\nThu, 21 Mar 2019 10:15:00 GMT\r\nx@y.test,z@y.test').digest('hex');
  assert.deepStrictEqual([one.ComputeGlobalKey2('hex', false).toLowerCase(), two.ComputeGlobalKey2('hex', false).toLowerCase()], [expected, expected]);
  assert.strictEqual(one.ComputeGlobalKey2('hex', true).length, 16);
  assert.deepStrictEqual([one.UidlEquals(two), one.UidlEquals(newEmail()), newEmail().UidlEquals(newEmail())], [true, false, false]);
  assert.match(one.GenerateFilename(), /^e_20190321_101500_\w+\.eml$/);
  assert.notStrictEqual(one.GenerateFilename(), one.GenerateFilename());
  const uids = [[[], -1], [['qxx-imap-uid: 5'], -1], [['qxx-imap-uid: 5', 'qxx-imap-isUid: NO'], -1], [['qxx-imap-uid: 5', 'qxx-imap-isUid: YES'], 5]];
  for (const [fields, uid] of uids) assert.strictEqual(load('Subject: a', ...fields, '', '').GetImapUid(), uid);
  assert.strictEqual(load('qxx-imap-totalsize: 12345', '', '').Size, 12345);
});

test('the language of a text', () => {
  const cases = [
    ['koi8-r', 'Привет', 'russian'], ['utf-8', 'αβγ дж', 'greek'], ['windows-1252', 'Привет', 'latin1'], ['utf-8', 'Grüße', 'latin1'],
    ['iso-8859-2', 'ł', 'central'], ['windows-1254', 'a', 'turkish'], ['shift_jis', 'カ', 'japanese'], ['utf-8', 'ไทย', 'thai'],
    ['utf-8', 'தமிழ்', 'tamil'], ['big5', '中文', 'chinese'],
  ];
  for (const [charset, subject, language] of cases) {
    const email = newEmail({ Subject: subject, Charset: charset });
    assert.strictEqual(email.Language, language, `${charset}: ${subject}`);
  }
});

test('zipped attachments, fixups and links', () => {
  const email = newEmail({ Body: 'a' });
  const files = { 'a.txt': 'a', 'empty.txt': '', 'ü.bin': 'b' };
  for (const [name, content] of Object.entries(files)) must(email, 'AddDataAttachment', name, Buffer.from(content));
  must(email, 'ZipAttachments', '');
  assert.deepStrictEqual([email.NumAttachments, email.GetAttachmentFilename(0)], [1, 'attach.zip']);
  must(email, 'AddDataAttachment', 'broken.ZIP', Buffer.from('PK no'));
  assert.strictEqual(email.UnzipAttachments(), false);
  const found = numbered(email, 'GetAttachmentFilename', email.NumAttachments).map((name, i) => [name, `${email.GetAttachmentData(i)}`]);
  assert.deepStrictEqual(Object.fromEntries(found), { ...files, 'broken.ZIP': 'PK no' }, 'what could not be opened stays');

  const twins = newEmail({ Body: 'a' });
  for (const text of ['one', 'two']) must(twins, 'AddStringAttachment', 'a.txt', text);
  must(twins, 'ZipAttachments', 'a.zip');
  must(twins, 'UnzipAttachments');
  assert.deepStrictEqual(numbered(twins, 'GetAttachmentFilename', 2), ['a.txt', 'a_1.txt'], 'no file replaces another when they are unpacked');

  // Whoever opens the archive stays in his folder.
  const strange = newEmail({ Body: 'a' }), zip = new tolvane.Zip();
  ['../../a.txt', '/etc/b.txt', 'c/d.txt', 'c\\d.txt', '..'].forEach((name, i) => {
    must(strange, 'AddStringAttachment', 'x', 'x');
    must(strange, 'SetAttachmentFilename', i, name);
  });
  must(strange, 'ZipAttachments', 'a.zip');
  must(zip, 'OpenFromMemory', strange.GetAttachmentData(0));
  assert.deepStrictEqual(Array.from({ length: zip.NumEntries }, (_, i) => zip.GetEntryByIndex(i).FileName), ['a.txt', 'b.txt', 'c/d.txt', 'c/d_1.txt', 'attachedFile.dat']);

  const bomb = newEmail({ Body: 'a' });
  must(bomb, 'AddDataAttachment', 'zeros', Buffer.alloc(65 << 20));
  must(bomb, 'ZipAttachments', 'a.zip');
  assert.deepStrictEqual([bomb.UnzipAttachments(), bomb.GetAttachmentFilename(0)], [false, 'a.zip']);

  const page = load('Content-Type: multipart/mixed; boundary=m', '', '--m', 'Content-Type: text/html', '', '<img src="cid:1">', '--m',
    'Content-Type: image/png; name=a.png', 'Content-Disposition: attachment; filename=a.png', 'Content-ID: <1>', '', 'png', '--m--');
  assert.deepStrictEqual([page.ApplyFixups('none'), page.NumRelatedItems, page.ApplyFixups('fixrelated'), page.NumRelatedItems], [true, 0, true, 1]);

  const links = newEmail({ Body: '<html><body><a href="http://a<!-- x -->.test/x">1</a> <a href="http://a.test">2</a> <a href="https://u@b%2Etest?q">3</a> <a href=\'http://c.test?d@e.test\'>4</a></body></html>' });
  const domains = links.GetLinkedDomains();
  assert.deepStrictEqual(numbered(domains, 'GetString', domains.Count), ['http://a.test', 'http://c.test', 'https://b.test']);
  links.UnSpamify();
  assert.match(links.GetHtmlBody(), /http:\/\/a\.test\/x/);
});

test('the HTML body as files', () => {
  const dir = scratch();
  const email = newEmail({ Body: '<html><body>a</body></html>' });
  const id = email.AddRelatedData('ü "x" <b>.png', Buffer.from('one'));
  const names = ['img/logo.gif', 'other/logo.gif', '../../../out.css', 'page.html'];
  for (const name of names) email.AddRelatedData2(Buffer.from(name), name);
  must(email, 'AddDataAttachment', 'a.pdf', Buffer.from('pdf'));
  const refs = [`cid:${id}`, ...names, 'http://a.test/x.gif'];
  email.SetHtmlBody(`<html><head><title>ä</title></head><body style="background:url(cid:${id})">${refs.map((r) => `<img src = "${r}">`).join('')}</body></html>`);

  const expected = ['%C3%BC%20%22x%22%20%3Cb%3E.png', 'logo.gif', 'logo_1.gif', 'out.css', 'page.html'];
  const sources = (html) => [...html.matchAll(/src ?= ?"([^"]*)"/g)].map(([, src]) => src);
  must(email, 'UnpackHtml', dir('a'), 'page.html', '');
  const page = fs.readFileSync(dir('a/page.html'), 'utf8');
  assert.deepStrictEqual(sources(page), [...expected.map((name) => `html_parts/${name}`), refs[5]]);
  assert.match(page, /<title>ä<.*url\(html_parts\/%C3%BC/s);
  for (const [i, src] of sources(page).slice(0, 5).entries()) {
    assert.strictEqual(fs.readFileSync(dir(`a/${decodeURIComponent(src)}`), 'utf8'), ['one', ...names][i]);
  }
  must(email, 'UnpackHtml', dir('b'), 'page.html', '.');
  assert.deepStrictEqual([fs.readdirSync(dir('b')).length, fs.readdirSync(dir()).sort()], [6, ['a', 'b']], 'nothing lies over the page, or outside');
  email.UnpackUseRelPaths = false;
  must(email, 'UnpackHtml', dir('b'), 'page.html', '');
  assert.strictEqual(sources(fs.readFileSync(dir('b/page.html'), 'utf8'))[1], `file://${dir('b/html_parts/logo.gif')}`);

  fs.mkdirSync(dir('web'));
  for (const name of ['p_old.gif', 'other.gif']) fs.writeFileSync(dir(`web/${name}`), '');
  const body = must(email, 'AspUnpack2', 'p_', dir('web'), '/img', true).toString();
  assert.match(body, /^<img/);
  assert.strictEqual(sources(body)[1], '/img/p_logo.gif');
  assert.deepStrictEqual(fs.readdirSync(dir('web')).filter((name) => /old|other|Email|logo.gif/.test(name)), ['other.gif', 'p_logo.gif']);
  const text = newEmail({ Body: '1 < 2' });
  assert.strictEqual(must(text, 'AspUnpack2', '', dir('web'), '', true).toString(), '<pre>1 &lt; 2</pre>');
  must(text, 'AspUnpack', 'p_', dir('web'), '', false);
  assert.match(fs.readFileSync(dir('web/p_Email.html'), 'utf8'), /<pre>1 &lt; 2<\/pre><\/body>/);
  assert.deepStrictEqual([text.UnpackHtml(dir('a'), 'x', ''), email.UnpackHtml(dir('a'), '', ''), fs.existsSync(dir('web/other.gif'))], [false, false, true]);
});
