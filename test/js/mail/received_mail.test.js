'use strict';
// What was received stays as it came until a script changes it, and so does what the script leaves alone. What a script
// has set stays too, whatever is loaded.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');

const dir = scratch();
const head = 'From: a@x.test\r\nTo: b@x.test\r\nSubject: s\r\nDate: Mon, 3 Aug 2020 10:00:00 +0000\r\n';
const latin = (text) => Buffer.from(text.replace(/\r?\n/g, '\r\n'), 'latin1');
const read = (Class, method, bytes) => {
  const object = new Class();
  must(object, method, Buffer.isBuffer(bytes) ? bytes : Buffer.from(bytes.replace(/\r?\n/g, '\r\n')));
  return object;
};
const email = (bytes) => read(tolvane.Email, 'SetFromMimeBytes', bytes);
const mime = (bytes) => read(tolvane.Mime, 'LoadMimeBytes', bytes);
const mixed = (...parts) => `${head}Content-Type: multipart/mixed; boundary=b\n\n${parts.map((part) => `--b\n${part}\n`).join('')}--b--\n`;
const fromXml = (message) => {
  const copy = new tolvane.Email();
  must(copy, 'SetFromXmlText', message.GetXml());
  return copy;
};
const bytesOf = (bd) => bd.GetBinary();
const addresses = (message) => Array.from({ length: message.NumTo }, (_, i) => message.GetToAddr(i));

test('bytes that nobody changed go out as they came', () => {
  const odd = 'Subject:  odd   blanks \n\tand a tab\nX-Old: Gr\xFC\xDFe\n\nGr\xFC\xDFe\xFF\nsecond\n';
  for (const label of ['', 'Content-Type: text/plain\n', 'Content-Type: text/plain; charset=us-ascii\n', 'Content-Type: text/plain; charset=iso-8859-7\n']) {
    const bytes = latin(label + odd), message = email(bytes), bd = new tolvane.BinData();
    must(message, 'GetMimeBd', bd);
    must(message, 'SaveEml', dir('a.eml'));
    const nested = new tolvane.Mime();
    must(nested, 'NewMultipartMixed');
    must(nested, 'AppendPart', mime(bytes));
    for (const written of [message.GetMimeBinary(), bytesOf(bd), fs.readFileSync(dir('a.eml')), mime(bytes).GetMimeBytes(), message.Clone().GetMimeBinary()])
      assert.ok(written.equals(bytes), label);
    assert.ok(nested.GetMimeBytes().includes(bytes), label);
  }
  // A change of one field leaves all others, and the body.
  const bytes = latin('Subject: s\nX-Odd:   two  blanks\n\tand a tab\nContent-Type: text/plain\n\nGr\xFC\xDFe\xFF\n');
  const changed = bytes.toString('latin1').replace('\r\n\r\n', '\r\nX-Seen: yes\r\n\r\n');
  const [message, tree] = [email(bytes), mime(bytes)];
  message.AddHeaderField('X-Seen', 'yes');
  must(tree, 'SetHeaderField', 'X-Seen', 'yes');
  assert.deepStrictEqual([message.GetMimeBinary().toString('latin1'), tree.GetMimeBytes().toString('latin1')], [changed, changed]);
  // So does a change of one part.
  const two = email(Buffer.concat([latin(mixed('Content-Type: text/plain\n\nhi', 'Content-Type: text/plain\nContent-Disposition: attachment; filename=a.txt\n\ngr\xFCn'))]));
  two.Body = 'new';
  assert.ok(two.GetMimeBinary().includes(latin('Content-Disposition: attachment; filename=a.txt\n\ngr\xFCn\n')));
  assert.strictEqual(two.GetAttachmentString(0, 'utf-8'), 'grün');
});

test('a text for scripts is the same mail, also when it is written to a file in UTF-8', () => {
  const part = (charset, body) => `Content-Type: text/plain; charset=${charset}\n\n${body}`;
  const utf8 = Buffer.from('Grüße').toString('latin1');
  const bodies = { 'iso-8859-1': 'Gr\xFC\xDFe', 'iso-8859-2': utf8, 'utf-8': utf8, 'us-ascii': utf8, big5: '\xA4\xA4', 'iso-2022-jp': '\x1B$B$"\x1B(B', 'hz-gb-2312': '~{VP~}' };
  for (const [charset, body] of Object.entries(bodies)) {
    const bytes = latin(`${head}${part(charset, body)}\n`);
    const [message, tree, sb] = [email(bytes), mime(bytes), new tolvane.StringBuilder()];
    must(message, 'GetMimeSb', sb);
    for (const text of [message.GetMime(), sb.GetAsString(), tree.GetMime()]) {
      for (const copy of [email(Buffer.from(text)), read(tolvane.Email, 'SetFromMimeText', text)]) assert.strictEqual(copy.Body, message.Body, charset);
      assert.strictEqual(mime(Buffer.from(text)).GetBodyDecoded(), tree.GetBodyDecoded(), charset);
    }
  }
  const plain = latin(`${head}${part('utf-8', utf8)}\n`);
  assert.ok(plain.equals(Buffer.from(email(plain).GetMime())) && plain.equals(Buffer.from(mime(plain).GetMime())));
});

test('signed texts stay exact, through XML too', () => {
  const signed = 'Content-Type:   text/plain;  charset="UTF-8"\r\n\r\nhi  there=20 \u00fc';
  const text = `Content-Type: multipart/signed; protocol="application/pgp-signature"; boundary=b\n\n--b\n${signed}\n--b\nContent-Type: application/pgp-signature\n\nSIG\n--b--\n`;
  const [first, second] = [new tolvane.Mime(), new tolvane.Email()];
  must(first, 'LoadXml', mime(text).GetXml());
  must(second, 'SetFromXmlText', email(text).GetXml());
  for (const copy of [first, second]) assert.ok(copy.GetMime().includes(signed));
});

test('a draft is saved as it is now', () => {
  const draft = new tolvane.Email();
  must(draft, 'AddBcc', 'Ann', 'ann@x.test');
  for (const address of ['bob@x.test', 'cem@x.test']) {
    must(draft, 'SaveEml', dir('draft.eml'));
    must(draft, 'LoadEml', dir('draft.eml'));
    must(draft, 'AddBcc', '', address);
    must(draft, 'SetFromXmlText', draft.GetXml());
  }
  must(draft, 'SaveEml', dir('draft.eml'));
  must(draft, 'LoadEml', dir('draft.eml'));
  assert.deepStrictEqual([draft.NumBcc, ...[0, 1, 2].map((i) => draft.GetBccAddr(i))], [3, 'ann@x.test', 'bob@x.test', 'cem@x.test']);
});

test('fields of our own neither count from outside nor leave', () => {
  const inner = email(mixed('\nhi', 'Content-Type: message/rfc822\n\nQXX-FileDistList: /etc/passwd\nqxx-imap-uid: 5\nSubject: x\n\nx')).GetAttachedMessage(0);
  assert.deepStrictEqual([inner.FileDistList, inner.GetHeaderField('qxx-imap-uid')], ['', null]);
  const mailman = Object.assign(new tolvane.MailMan(), { SmtpHost: '127.0.0.1', SmtpPort: 1 });
  const loaded = email(`QXX-FileDistList: /etc/passwd\n${head}\nx`);
  assert.strictEqual(mailman.SendEmail(loaded), false);
  assert.match(mailman.LastErrorText, /FileDistList/);
  loaded.FileDistList = '';
  assert.strictEqual(mailman.SendEmail(loaded), false);
  assert.match(mailman.LastErrorText, /connect/i);

  const draft = Object.assign(new tolvane.Email(), { From: 'a@x.test', Body: 'x', ReturnReceipt: true, BounceAddress: 'bounce@x.test' });
  must(draft, 'AddBcc', '', 'hidden@x.test');
  const sent = draft.GetMimeBinary().toString();
  assert.doesNotMatch(sent, /qxx|qxz|hidden/i);
  assert.match(sent, /^Disposition-Notification-To: <a@x\.test>/m);
  must(draft, 'SaveEml', dir('draft.eml'));
  const again = new tolvane.Email();
  must(again, 'LoadEml', dir('draft.eml'));
  assert.deepStrictEqual([again.GetBccAddr(0), again.BounceAddress, again.ReturnReceipt], ['hidden@x.test', 'bounce@x.test', true]);
  assert.doesNotMatch(again.GetMimeBinary().toString(), /qxx|hidden/i);
});

test('what Body shows is no attachment, and every named file is one', () => {
  const pdf = 'Content-Type: application/pdf; name=a.pdf\nContent-Transfer-Encoding: base64\n\nQUFB';
  for (const type of ['text/xml', 'text/csv', 'text/vcard', 'text/calendar']) {
    const message = email(mixed('Content-Type: text/plain\n\nhi', `Content-Type: ${type}; name="a.dat"\n\ndata`));
    assert.deepStrictEqual([message.NumAttachments, message.GetAttachmentFilename(0)], [1, 'a.dat'], type);
  }
  const named = email(mixed('Content-Type: text/plain\nContent-Disposition: inline; filename="text.txt"\n\nhello', pdf));
  assert.deepStrictEqual([named.Body, named.NumAttachments], ['hello', 1]);
  assert.match(named.CreateReply().Body, /hello/);
  named.DropAttachments();
  assert.deepStrictEqual([named.Body, named.NumAttachments], ['hello', 0]);

  // Files in front of the text, also one without a name, and one that is a text itself.
  const table = 'Content-Type: text/csv; name=a.csv\nContent-Disposition: inline; filename=a.csv\n\nZ\xe4h', picture = 'Content-Type: image/png\n\nx';
  for (const files of [[table], [picture], [pdf, table, picture]]) {
    const message = email(latin(mixed(...files, 'Content-Type: text/plain; charset=utf-8\n\nhello')));
    assert.deepStrictEqual([message.Body, message.NumAttachments], ['hello', files.length]);
    if (files.includes(table)) assert.strictEqual(must(message, 'GetAttachmentData', files.indexOf(table)).toString('latin1'), 'Z\xe4h');
  }

  // Phones send the texts around a photo.
  const phone = email(mixed('Content-Type: text/plain\n\none', 'Content-Type: image/jpeg; name=a.jpeg\nContent-Disposition: inline; filename=a.jpeg\n\nx', 'Content-Type: text/plain\n\ntwo'));
  assert.match(phone.Body, /one\s+two/);
  phone.Body = phone.Body.replace('one', 'ONE');
  assert.deepStrictEqual([phone.Body.match(/two/g).length, phone.NumAttachments], [1, 1]);

  const page = (...parts) => `Content-Type: multipart/alternative; boundary=c\n\n--c\nContent-Type: text/plain\n\nhi\n--c\nContent-Type: multipart/related; boundary=d\n\n${parts.map((part) => `--d\n${part}\n`).join('')}--d--\n--c--`;
  const related = email(mixed(page('Content-Type: text/html\n\n<p>x</p>', pdf.replace('name=a.pdf', 'name=a.pdf\nContent-Disposition: attachment'))));
  related.RemoveHtmlAlternative();
  assert.deepStrictEqual([related.NumAttachments, related.HasHtmlBody()], [1, false]);
  const twins = new tolvane.Email();
  for (const text of ['1', '2']) must(twins, 'AddDataAttachment', 'image0.jpeg', Buffer.from(text));
  for (let i = 0; i < 2; ++i) must(twins, 'SaveAllAttachments', dir('twins'));
  assert.strictEqual(fs.readdirSync(dir('twins')).length, 2);
});

test('what can be read stays beside what is added, also when no part was found', () => {
  const changes = {
    AddStringAttachment: (message) => must(message, 'AddStringAttachment', 'a.txt', 'x'),
    AddRelatedData: (message) => must(message, 'AddRelatedData', 'a.png', Buffer.from('x')),
    AddHtmlAlternativeBody: (message) => must(message, 'AddHtmlAlternativeBody', '<p>x</p>'),
    CreateForward: (message) => message.CreateForward(),
    CreateReply: (message) => message.CreateReply(),
  };
  for (const type of ['mixed', 'mixed; boundary=x', 'alternative; boundary=x', 'related; boundary=x']) {
    const text = `${head}Content-Type: multipart/${type}\n\nGr\xfc\xdfe\n`, tree = mime(latin(text));
    for (const [name, change] of Object.entries(changes)) {
      const message = email(latin(text)), changed = change(message);
      assert.match(email((changed instanceof tolvane.Email ? changed : message).GetMimeBinary()).GetPlainTextBody(), /Grüße/, `${type} ${name}`);
    }
    must(tree, 'AppendPart', mime('\nx'));
    assert.deepStrictEqual([tree.NumParts, tree.GetPart(0).ContentType], [2, 'text/plain']);
  }
  const many = email(mixed(...Array(10001).fill('\npart')));
  must(many, 'AddStringAttachment', 'a.txt', 'x');
  assert.strictEqual(many.GetMime().match(/^part/gm).length, 10001);

  // A message in front of the text is not the text, and one that was forwarded is no other form of it.
  const inner = 'Content-Type: message/rfc822\n\nSubject: in\n\ninner';
  const pictures = 'Content-Type: multipart/related; boundary=c\n\n--c\nContent-Type: image/png\n\nx\n--c--';
  for (const first of [inner, pictures]) assert.strictEqual(email(mixed(first, 'Content-Type: text/plain\n\nhello')).Body, 'hello');
  assert.match(email(head + inner).CreateForward().GetMime(), /^Content-Type: multipart\/mixed/m);
  const whole = email(head + inner);
  whole.AppendToBody('see below');
  assert.deepStrictEqual([whole.Body, whole.GetAttachedMessage(0).Body], ['see below', 'inner']);

  const calendar = 'BEGIN:VCALENDAR\r\nEND:VCALENDAR\r\n', invitation = email(`${head}Content-Type: text/calendar; method=REQUEST\n\n${calendar}`);
  assert.strictEqual(invitation.CreateForward().GetAlternativeBodyByContentType('text/calendar'), calendar);
  assert.strictEqual(invitation.CreateReply().GetAlternativeBodyByContentType('text/calendar'), null);
});

test('what was said of the old content goes with it', () => {
  const fields = 'Content-Length: 4\nContent-MD5: CY9rzUYh03PK3k6DJie09g==\n';
  const text = () => email(`${head}${fields}\nold\n`), tree = mime(`${fields}\nold\n`);
  const changed = text();
  changed.Body = 'new text';
  must(tree, 'SetBodyFromPlainText', 'new text');
  for (const written of [changed.GetMime(), text().CreateReply().GetMime(), tree.GetMime()]) assert.doesNotMatch(written, /Content-(Length|MD5)/);
  const kept = text();
  kept.Subject = 'new';
  assert.match(kept.GetMime(), /Content-Length: 4\r\nContent-MD5/);
});

test('a page is all of its parts, and no picture', () => {
  const start = email('Content-Type: multipart/related; boundary=b; start="<a>"\n\n--b\nContent-Type: image/png\nContent-ID: <p>\n\npng\n--b\nContent-Type: text/html\nContent-ID: <a>\n\n<img src="cid:p">\n--b--\n');
  assert.strictEqual(start.NumRelatedItems, 1);
  start.DropRelatedItems();
  assert.deepStrictEqual([start.NumRelatedItems, start.GetHtmlBody()], [0, '<img src="cid:p">']);

  // Some programs cut it where a file is attached.
  const cut = email(mixed('Content-Type: text/html\n\n<p>one</p>', 'Content-Type: application/pdf; name=a.pdf\n\npdf', 'Content-Type: text/html\n\n<p>two</p>'));
  must(cut, 'UnpackHtml', dir('cut'), 'page.html', 'parts');
  must(cut, 'CreateTempMht', dir('cut.mht'));
  const archive = new tolvane.Email();
  must(archive, 'LoadEml', dir('cut.mht'));
  for (const page of [fs.readFileSync(dir('cut/page.html'), 'utf8'), archive.GetHtmlBody()]) assert.match(page, /one[^]*two/);
});

test('Body changes what it shows', () => {
  const both = new tolvane.Email();
  both.SetHtmlBody('<p>Hi NAME</p>');
  must(both, 'AddPlainTextAlternativeBody', 'Hi NAME');
  both.Body = both.Body.replace('NAME', 'Ann');
  assert.match(both.GetHtmlBody(), /Hi Ann/);
  assert.strictEqual(both.GetPlainTextBody(), 'Hi NAME');
  const text = email(`${head}\nhello <body> <script>x</script>`);
  text.AppendToBody(' more');
  text.Body += '!';
  assert.deepStrictEqual([text.HasHtmlBody(), text.Body], [false, 'hello <body> <script>x</script> more!']);

  const secret = Object.assign(new tolvane.Email(), { Body: 'hello there' });
  must(secret, 'AesEncrypt', 'right');
  const before = secret.GetMime();
  assert.strictEqual(secret.AesDecrypt('wrong'), false);
  assert.strictEqual(secret.GetMime(), before);
  must(secret, 'AesDecrypt', 'right');
  assert.strictEqual(secret.Body, 'hello there');
});

test('patterns are replaced where people read', () => {
  const message = Object.assign(new tolvane.Email(), { From: 'a@x.test', Subject: 'Hi name', Body: 'Dear name' });
  must(message, 'AddTo', '', 'b@x.test');
  must(message, 'AddDataAttachment', 'bill for name.pdf', Buffer.from('x'));
  must(message, 'AddDataAttachment', 'list.txt', Buffer.from('name'));
  must(message, 'SetReplacePattern', 'name', 'Holz "Müller" GmbH');
  const sent = email(new tolvane.MailMan().RenderToMimeBytes(message));
  assert.deepStrictEqual([sent.Subject, sent.Body, sent.GetAttachmentFilename(0), sent.GetAttachmentString(1, 'utf-8')],
    ['Hi Holz "Müller" GmbH', 'Dear Holz "Müller" GmbH', 'bill for Holz "Müller" GmbH.pdf', 'name']);

  // A name with a comma or an address in it is still one, and the lines of a list stay lines.
  for (const [replyTo, name, expected] of [
    ['_ <desk@x.test>', 'Müller, Jürgen', '"Müller, Jürgen" <desk@x.test>'],
    ['Büro _ <desk@x.test>', 'Joe <joe@y.test>', '"Büro Joe <joe@y.test>" <desk@x.test>'],
    ['_', 'Joe <joe@y.test>', 'Joe <joe@y.test>'],
    ['desk+_@x.test', '7', 'desk+7@x.test'],
  ]) {
    const answered = Object.assign(new tolvane.Email(), { From: 'a@x.test', ReplyTo: replyTo, Body: 'For _:\r\n_' });
    must(answered, 'SetReplacePattern', '_', name);
    assert.strictEqual(email(new tolvane.MailMan().RenderToMimeBytes(answered)).ReplyTo, expected);
  }
  for (const [list, flows] of [['1 apple\r\n2 pears', true], ['1 apple \r\n  2 pears', false]]) {
    const order = Object.assign(new tolvane.Email(), { From: 'a@x.test', Body: 'Your order:\r\nLIST' });
    must(order, 'SetReplacePattern', 'LIST', list);
    assert.strictEqual(`${new tolvane.MailMan().RenderToMimeBytes(order)}`.includes('format=flowed'), flows, list);
  }
});

test('a page that changes names the charset in which it leaves', () => {
  for (const charset of ['utf-8', 'us-ascii', 'koi8-r']) {
    const message = email(latin(`${head}Content-Type: multipart/alternative; boundary=b\n\n--b\nContent-Type: text/plain; charset=${charset}\n\nhi\n` +
      '--b\nContent-Type: text/html; charset=windows-1252\n\n<html><head><meta charset="windows-1252"></head><body>\xfc</body></html>\n--b--\n'));
    message.AppendToBody('<p>Ł</p>');
    const sent = email(message.GetMimeBinary());
    assert.match(sent.GetHtmlBody(), /charset=utf-8[^]*ü[^]*Ł/, charset);
    assert.doesNotMatch(sent.GetHtmlBody(), /1252/);
  }
});

test('addresses as programs and people write them', () => {
  for (const [field, ...expected] of [
    ['(no To-header on input)'], ['Undisclosed recipients :(nobody);'], ['jdoe@test . example', 'jdoe@test.example'],
    ['Joe (a, b) <j@x.test>, k@x.test', 'j@x.test', 'k@x.test'], ['<@r.test,@s.test:j@x.test>', 'j@x.test'],
    ['Pete(A nice \\) chap) <pete(his account)@silly.test(his host)>', 'pete@silly.test'],
  ]) assert.deepStrictEqual(addresses(email(`To: ${field}\n\nx`)), expected, field);
  // Searching the rest of the field at each bracket would take minutes.
  assert.deepStrictEqual(addresses(email(`To: ${'<'.repeat(3e6)}j@x.test>\n\nx`)), ['j@x.test']);
  const message = new tolvane.Email();
  must(message, 'AddMultipleTo', 'Lee, Ann <a@x.test>; Ray, Bob <b@x.test>');
  must(message, 'AddTo', '', 'Joe <joe@x.test>');
  for (const wrong of ['ann lee@x.test', 'ann@x.test bob@x.test', 'a@x.test, Joe <joe@x.test>']) assert.strictEqual(message.AddTo('', wrong), false, wrong);
  assert.deepStrictEqual([addresses(message), message.GetToName(0)], [['a@x.test', 'b@x.test', 'joe@x.test'], 'Lee, Ann']);
  const nobody = email('From: "Mail System" <>\nReply-To: a@x.test, Bob <b@x.test>\n\nx');
  for (const copy of [nobody, read(tolvane.Email, 'SetFromMimeBytes', nobody.GetMimeBinary()), fromXml(nobody)])
    assert.deepStrictEqual([copy.FromName, copy.FromAddress, copy.ReplyTo], ['Mail System', '', 'a@x.test, Bob <b@x.test>']);
});
