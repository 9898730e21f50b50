'use strict';
// Mime: objects that share a tree, headers, parts, bodies, and messages in every form.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');

const dir = scratch();
const make = (settings, body) => {
  const mime = Object.assign(new tolvane.Mime(), settings);
  if (body !== undefined) must(mime, 'SetBodyFromPlainText', body);
  return mime;
};
const loaded = (text, method = 'LoadMime') => {
  const mime = new tolvane.Mime();
  must(mime, method, text);
  return mime;
};
const fieldNames = (mime) => Array.from({ length: mime.NumHeaderFields }, (_, i) => mime.GetHeaderFieldName(i)).join();
const structure = (mime) => mime.GetStructure('text').trim().replace(/\s+/g, ' ');
const twoParts = 'Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\none\r\n--b\r\nX: 2\r\n\r\ntwo\r\n--b--\r\n';

test('settings', () => {
  const mime = new tolvane.Mime();
  const first = { UnwrapExtras: true, UseXPkcs7: true, SigningHashAlg: 'sha1', SigningAlg: 'PKCS1-V1_5', Pkcs7CryptAlg: 'aes',
    Pkcs7KeyLength: 128, OaepPadding: false, OaepHash: 'sha256', OaepMgfHash: 'sha1', NumParts: 0, ContentType: '' };
  for (const [name, value] of Object.entries(first)) assert.strictEqual(mime[name], value, name);
  for (const [name, value, expected] of [
    ['Micalg', 'SHA-256', 'sha256'], ['SigningHashAlg', 'sha384', 'sha384'], ['Micalg', 'nonsense', 'sha1'], ['SigningAlg', 'rsassa-pss', 'RSASSA-PSS'],
    ['Pkcs7CryptAlg', 'RC2', 'rc2'], ['Charset', 'UTF-8', 'utf-8'], ['ContentType', 'Text/HTML', 'text/html'], ['Encoding', 'BASE64', 'base64'],
    ['Filename', 'ü "x".txt', 'ü "x".txt'], ['Disposition', 'Inline', 'inline'], ['Name', 'a;b', 'a;b'], ['UseMmDescription', true, true],
    ['Boundary', 'a\r\nBcc: b', 'aBcc: b'],
  ]) {
    mime[name] = value;
    assert.strictEqual(mime[name], expected, name);
  }
  assert.strictEqual(mime.SigningHashAlg, 'sha1');
  assert.strictEqual(mime.Filename, 'ü "x".txt');
  assert.ok(Math.abs(new Date(mime.CurrentDateTime) - Date.now()) < 5000);
});

test('objects share a tree until one of them loads another, and keep a part that was removed', () => {
  const mime = loaded(twoParts);
  const [one, two, same] = [mime.GetPart(0), mime.GetPart(1), mime.GetPart(1)];
  one.ContentType = 'text/html';
  two.SetBody('zwei');
  assert.match(mime.GetMime(), /text\/html[^]*zwei/);
  must(two, 'LoadXml', loaded('A: b\r\n\r\nthree').GetXml()); // in place
  assert.strictEqual(same.GetBodyDecoded(), 'three');
  must(two, 'LoadMime', 'A: b\r\n\r\nfour');
  assert.strictEqual(same.GetBodyDecoded(), 'three');

  must(mime, 'RemovePart', 0);
  assert.deepStrictEqual([one.GetBodyDecoded(), one.NumHeaderFields, mime.NumParts], ['one', 1, 1]);
  must(mime, 'RemovePart', 0);
  assert.strictEqual(mime.GetPart(0), null);
  assert.match(mime.LastErrorText, /Failed to get MIME message part[^]*num_parts: 0[^]*requested_part_index: 0/);
  const orphan = (() => loaded(twoParts).GetPart(1))();
  assert.strictEqual(orphan.GetBodyDecoded(), 'two');
});

test('header fields', () => {
  const mime = loaded('Subject: =?utf-8?Q?=C3=BCber?=\r\nX-A: 1; b="c d"\r\nx-a: 2\r\n\r\n');
  assert.deepStrictEqual(['subject', 'X-A', 'none'].map((name) => mime.GetHeaderField(name)), ['über', '1; b="c d"', null]);
  assert.strictEqual(mime.GetHeaderFieldAttribute('X-A', 'b'), 'c d');
  assert.strictEqual(mime.GetHeaderFieldAttribute('X-A', 'c'), null);
  assert.deepStrictEqual([mime.GetHeaderFieldValue(0), mime.GetHeaderFieldName(9), mime.GetHeaderFieldValue(9)], ['über', '', '']);
  mime.RemoveHeaderField('X-A', false);
  assert.strictEqual(mime.GetHeaderField('X-A'), '2');
  mime.AddHeaderField('X-A', ' 3\r\nBcc: v@x.test ');
  mime.AddHeaderField('Content-Type', 'text/html; charset=koi8-r');
  assert.deepStrictEqual([mime.ContentType, mime.Charset, fieldNames(mime)], ['text/html', 'koi8-r', 'Subject,x-a,X-A,Content-Type']);
  assert.doesNotMatch(mime.GetEntireHead(), /^Bcc/m);
  mime.RemoveHeaderField('X-A', true);
  mime.SetHeaderField('Subject', '');
  assert.strictEqual(fieldNames(mime), 'Content-Type');
  mime.SetHeaderField('Content-Disposition', 'form-data; name="a; b"; filename=old.txt');
  mime.Filename = 'ü.txt';
  assert.strictEqual(mime.GetHeaderFieldAttribute('Content-Disposition', 'name'), 'a; b', 'the field of a form');
  mime.SetBody('12345');
  mime.AddContentLength();
  assert.strictEqual(mime.GetHeaderField('Content-Length'), '5');
});

test('parts: appending, converting, forwarding', () => {
  const letter = () => {
    const mime = make({}, 'text');
    for (const name of ['From', 'To', 'Subject']) mime.SetHeaderField(name, `${name}@a.test`);
    return mime;
  };
  const wrapped = letter();
  must(wrapped, 'AppendPart', make({}, 'copy'));
  must(wrapped, 'AppendPart', wrapped);
  assert.strictEqual(structure(wrapped), 'multipart/mixed text/plain text/plain multipart/mixed text/plain text/plain');
  assert.deepStrictEqual([wrapped.GetHeaderField('Subject'), wrapped.GetPart(0).GetHeaderField('Subject')], ['Subject@a.test', null]);

  const converted = letter();
  const same = (converted.ConvertToMultipartAlt(), converted.ConvertToMultipartMixed(), converted);
  assert.strictEqual(structure(same), 'multipart/mixed multipart/alternative text/plain');
  assert.strictEqual(fieldNames(same), 'From,To,Subject,Content-Type');
  const picture = loaded('Content-Type: image/png\r\nContent-ID: <a>\r\nContent-Transfer-Encoding: "base64"\r\n\r\neA==');
  must(picture, 'ConvertToMultipartMixed');
  assert.deepStrictEqual([picture.GetPart(0).GetHeaderField('Content-ID'), picture.GetPart(0).GetBodyBinary().toString()], ['<a>', 'x']);
  assert.strictEqual(same.GetPart(0).GetPart(0).GetBodyDecoded(), 'text');

  const forward = new tolvane.Mime();
  must(forward, 'NewMessageRfc822', make({ Charset: 'iso-8859-1' }, 'Grüße'));
  const inner = loaded(loaded(forward.GetMime()).GetBodyDecoded());
  assert.deepStrictEqual([forward.ContentType, inner.GetBodyDecoded()], ['message/rfc822', 'Grüße']);
  // A message in another one may have no transfer encoding.
  const enclosing = Buffer.from('Content-Type: message/rfc822\r\nContent-Transfer-Encoding: 8bit\r\n\r\n' +
    'Content-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: 8bit\r\n\r\nGr\xfc\xdfe', 'latin1');
  const fromXml = loaded(loaded(enclosing, 'LoadMimeBytes').GetXml(), 'LoadXml'), safe = loaded(enclosing, 'LoadMimeBytes');
  safe.Convert8Bit();
  for (const [mime, encoding] of [[fromXml, '8bit'], [safe, '7bit']]) {
    const copy = loaded(mime.GetMimeBytes(), 'LoadMimeBytes');
    assert.deepStrictEqual([copy.Encoding, loaded(copy.GetBodyBinary(), 'LoadMimeBytes').GetBodyDecoded()], [encoding, 'Grüße']);
  }
  for (const [method, type] of [['NewMultipartAlternative', 'alternative'], ['NewMultipartMixed', 'mixed'], ['NewMultipartRelated', 'related']]) {
    must(forward, method);
    assert.deepStrictEqual([forward.ContentType, forward.NumParts, forward.Boundary.length > 20], [`multipart/${type}`, 0, true]);
    assert.deepStrictEqual([forward.IsMultipart(), forward.IsMultipartMixed()], [true, type === 'mixed']);
  }
});

test('a body brings its type, charset and encoding', () => {
  const seen = (mime) => [mime.ContentType, mime.Charset, mime.Encoding].join();
  for (const [method, args, settings, expected] of [
    ['SetBodyFromHtml', ['<p>'], {}, 'text/html,,7bit'],
    ['SetBodyFromHtml', ['<p>ü'], {}, 'text/html,utf-8,8bit'],
    ['SetBodyFromXml', ['<ü/>'], { Charset: 'iso-8859-1' }, 'text/xml,iso-8859-1,8bit'],
    ['SetBodyFromPlainText', ['日'], { Charset: 'iso-8859-1' }, 'text/plain,utf-8,8bit'],
    ['SetBody', ['ü'], { ContentType: 'text/x' }, 'text/x,,'],
    ['SetBody', ['ü'], { Charset: 'iso-8859-1' }, ',iso-8859-1,'],
    ['SetBody', ['ü'], { ContentType: 'text/x', Encoding: '7bit' }, 'text/x,,8bit'],
    ['SetBodyFromBinary', [Buffer.from([0, 255])], {}, ',,base64'],
    ['SetBodyFromBinary', [Buffer.from([1, 255])], {}, ',,base64'],
    ['SetBodyFromEncoded', ['BASE64', 'AP8='], {}, 'application/octet-stream,,base64'],
    ['SetBodyFromEncoded', ['hex', '00FF'], {}, 'application/octet-stream,,base64'],
    ['SetBodyFromEncoded', ['quoted-printable', '=FC'], { Charset: 'iso-8859-1' }, 'text/plain,iso-8859-1,quoted-printable'],
  ]) {
    const mime = make(settings);
    must(mime, method, ...args);
    assert.strictEqual(seen(mime), expected, `${method} ${args}`);
    const again = loaded(mime.GetMimeBytes(), 'LoadMimeBytes');
    assert.ok(again.GetBodyBinary().equals(mime.GetBodyBinary()), `${method} ${args}`);
  }

  const pem = `-----BEGIN PKCS7-----\n${Buffer.from([48, 1]).toString('base64')}\n-----END PKCS7-----\n`;
  for (const [name, content, expected] of [
    ['report.pdf', '%PDF', 'application/pdf,,base64,attachment,report.pdf,report.pdf'],
    ['notes.TXT', 'a\n', 'text/plain,us-ascii,7bit,,,'],
    ['notes.txt', 'Gr\xfc\xdfe', 'text/plain,iso-8859-1,quoted-printable,,,'],
    ['old.xml', "<?xml version='1.0' encoding=\"KOI8-R\"?><a>\xc1</a>", 'text/xml,koi8-r,quoted-printable,,,'],
    ['key.p7m', pem, 'application/x-pkcs7-mime,,base64,attachment,key.p7m,key.p7m'],
    ['none', '\0', 'application/octet-stream,,base64,attachment,none,none'],
  ]) {
    const mime = new tolvane.Mime();
    must(mime, 'SetBodyFromFile', dir(name, Buffer.from(content, 'latin1')));
    assert.strictEqual([seen(mime), mime.Disposition, mime.Filename, mime.Name].join(), expected);
    must(mime, 'SaveBody', dir('saved'));
    assert.strictEqual(fs.readFileSync(dir('saved'), 'latin1'), name === 'key.p7m' ? '0\x01' : content, name);
  }
  for (const [text, flows] of [['a\r\nb', true], ['a \r\n b', false]]) {
    const mime = new tolvane.Mime();
    for (const method of ['SetBodyFromPlainText', 'SetBody']) {
      must(mime, 'LoadMime', 'Content-Type: text/plain; format=flowed\r\n\r\nx');
      mime[method](text);
      assert.strictEqual(mime.GetMime().includes('format=flowed'), flows, `${method}: readers would join its lines`);
    }
  }
  for (const [method, type, ...args] of [
    ['SetBodyFromHtml', 'text/html', '<p>'], ['SetBody', 'text/plain', '<p>'], ['SetBodyFromBinary', 'application/octet-stream', Buffer.from('<p>')],
    ['SetBodyFromEncoded', 'application/octet-stream', 'base64', 'PHA+'], ['SetBodyFromEncoded', 'text/plain', '8bit', '<p>'],
  ]) {
    const parts = loaded(twoParts);
    must(parts, method, ...args);
    const again = loaded(parts.GetMime());
    assert.deepStrictEqual([again.ContentType, again.GetBodyDecoded(), again.Boundary], [type, '<p>', ''], method);
  }
  const used = loaded('Content-Type: text/plain; charset=iso-8859-1\r\n\r\nx');
  for (const [name, content, expected] of [['notes.txt', 'Grüße', 'utf-8,,Grüße'], ['bill.pdf', '%PDF', ',bill.pdf,%PDF'], ['notes.txt', 'Grüße', 'utf-8,notes.txt,Grüße']]) {
    must(used, 'SetBodyFromFile', dir(name, content));
    assert.strictEqual([used.Charset, used.Filename, used.GetBodyDecoded()].join(), expected);
  }
  const mime = new tolvane.Mime();
  assert.ok(!mime.SetBodyFromFile(dir('empty', '')) && /File is empty\./.test(mime.LastErrorText));
  assert.ok(!mime.AppendPartFromFile(dir('missing')) && mime.NumParts === 0);
});

test('texts of every charset come out as what they say', () => {
  const latin = 'Content-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: 8bit\r\n';
  const bytes = Buffer.from(`${latin}\r\nGr\xfc\xdfe`, 'latin1');
  const mime = loaded(bytes, 'LoadMimeBytes');
  assert.match(mime.GetMime(), /Gr=FC=DFe/);  // it may be written to a file in UTF-8
  assert.ok(mime.GetMimeBytes().equals(bytes));
  assert.strictEqual(mime.GetBodyEncoded(), 'Grüße');
  mime.Convert8Bit();
  assert.deepStrictEqual([mime.Encoding, mime.GetBodyEncoded()], ['quoted-printable', 'Gr=FC=DFe']);
  must(mime, 'UrlEncodeBody', 'utf-8');
  assert.strictEqual(mime.GetBodyDecoded(), 'Gr%C3%BC%C3%9Fe');
  // An attached text keeps its bytes.
  for (const [charset, body, text] of [['iso-8859-1', 'Gr\0\xfc', 'Gr ü'], ['iso-2022-jp', '\x1B$B$"\x1B(B', 'あ'], ['utf-16le', 'a\0', 'a']]) {
    const file = loaded(Buffer.from(`Content-Disposition: attachment\r\nContent-Type: text/plain; charset=${charset}\r\n\r\n${body}`, 'latin1'), 'LoadMimeBytes');
    for (const copy of [file, loaded(file.GetMime()), loaded(file.GetXml(), 'LoadXml'), loaded(loaded(file.GetXml(), 'LoadXml').GetMimeBytes(), 'LoadMimeBytes')]) {
      assert.deepStrictEqual([copy.GetBodyDecoded(), copy.GetBodyBinary().toString('latin1')], [text, body]);
      copy.Name = 'a.txt';
      assert.strictEqual(loaded(copy.GetMimeBytes(), 'LoadMimeBytes').GetBodyDecoded(), text);
      must(copy, 'SetBodyFromPlainText', 'ü');
      for (const now of [copy, loaded(copy.GetMimeBytes(), 'LoadMimeBytes')]) assert.strictEqual(now.GetBodyDecoded(), 'ü', charset);
    }
  }
  const made = loaded(bytes, 'LoadMimeBytes');
  made.Disposition = 'attachment';
  assert.strictEqual(loaded(made.GetMime()).GetBodyDecoded(), 'Grüße');
  // A charset that lacks a letter gives way, also when it was named later.
  for (const [first, then, named] of [['iso-8859-1', null, 'windows-1252'], ['utf-8', 'us-ascii', 'utf-8'], ['utf-8', 'iso-8859-2', 'utf-8'], ['utf-8', 'iso-8859-15', 'iso-8859-15']]) {
    const price = make({ Charset: first });
    must(price, 'SetBodyFromPlainText', '5 €');
    if (then) price.Charset = then;
    const copy = loaded(price.GetMimeBytes(), 'LoadMimeBytes');
    assert.deepStrictEqual([copy.Charset, copy.GetBodyDecoded()], [named, '5 €']);
  }
  const given = make({ ContentType: 'text/plain', Charset: 'iso-8859-1' });
  must(given, 'SetBodyFromBinary', Buffer.from('Grüße', 'latin1'));
  assert.strictEqual(loaded(given.GetMimeBytes(), 'LoadMimeBytes').GetBodyDecoded(), 'Grüße');
  // A string can't hold bytes: there they are in base64, for that once.
  const image = make({ ContentType: 'image/png' });
  image.SetBodyFromBinary(Buffer.from([137, 0]));
  for (const [bytes, encoding] of [[[137, 10], 'quoted-printable'], [[137, 13, 10], 'base64']]) {  // line ends may change on the way
    image.SetBodyFromBinary(Buffer.from(bytes));
    image.Encoding = 'quoted-printable';
    assert.strictEqual(loaded(image.GetMimeBytes(), 'LoadMimeBytes').Encoding, encoding);
  }
  image.SetBodyFromBinary(Buffer.from([137, 0]));
  image.Encoding = 'binary';
  assert.match(image.GetMime(), /base64[^]*iQA=/);
  assert.deepStrictEqual([image.Encoding, [...image.GetMimeBytes().subarray(-2)]], ['binary', [137, 0]]);
});

test('messages come in as text, bytes, files and XML, also without their header', () => {
  const sb = new tolvane.StringBuilder();
  const bd = new tolvane.BinData();
  must(loaded(twoParts), 'GetMimeSb', sb);
  must(loaded(twoParts), 'GetMimeBd', bd);
  must(loaded(twoParts), 'SaveMime', dir('a.eml'));
  must(loaded(twoParts), 'SaveXml', dir('a.xml'));
  const body = twoParts.slice(twoParts.indexOf('--b'));
  for (const [method, argument] of [
    ['LoadMimeSb', sb], ['LoadMimeBd', bd], ['LoadMimeFile', dir('a.eml')], ['LoadXmlFile', dir('a.xml')], ['LoadXml', loaded(twoParts).GetXml()],
    ['LoadMime', body], ['LoadMime', ` \r\n\r\n${body}`], ['LoadMimeBytes', Buffer.from(body)],
    ['LoadMimeBytes', Buffer.from(`\ufeff${twoParts}`, 'utf16le')], ['LoadMimeBytes', Buffer.from(`\ufeff${twoParts}`)], ['LoadMime', loaded(twoParts).GetEntireBody()],
  ]) {
    const mime = loaded(argument, method);
    assert.deepStrictEqual([mime.ContentType, mime.Boundary, mime.NumParts], ['multipart/mixed', 'b', 2], method);
    assert.deepStrictEqual([0, 1].map((i) => mime.GetPart(i).GetBodyDecoded()), ['one', 'two'], method);
  }
  assert.strictEqual(loaded('Content-Transfer-Encoding: base64 (all of it)\r\n\r\nYQ==').GetBodyDecoded(), 'a');
  for (const [first, from] of [['From a@x.test Mon Aug  3 10:00:00 2020', null], ['From : a@x.test', 'a@x.test']])  // a mailbox file, and a field
    assert.strictEqual(loaded(`${first}\r\nSubject: s\r\n\r\n`).GetHeaderField('From'), from);
  const mime = loaded(twoParts);
  for (const xml of ['<a/>', 'no xml']) {
    assert.ok(!mime.LoadXml(xml) && /Failed to create MIME from XML/.test(mime.LastErrorText));
  }
  assert.strictEqual(mime.NumParts, 2);
  assert.match(mime.GetStructure('XML'), /^<multipart-mixed>/);
  assert.ok(!mime.LoadMimeFile(dir('missing')));
});

test('parts become files, and never outside the directory', () => {
  const part = (name) => `--b\r\nContent-Disposition: attachment; filename="${name}"\r\n\r\n${name}\r\n`;
  const mime = loaded(`Content-Type: multipart/mixed; boundary=b\r\n\r\n${['a.gif', 'a.gif', '../../x', '..'].map(part).join('')}--b--`);
  fs.mkdirSync(dir('parts'));
  const paths = must(mime, 'ExtractPartsToFiles', dir('parts'));
  assert.strictEqual(paths.Count, 4);
  assert.deepStrictEqual(fs.readdirSync(dir('parts')).sort().slice(0, 2), ['a.gif', 'a_1.gif']);
  assert.strictEqual(fs.readdirSync(dir('parts')).length, 4);
});

// Each of these would take minutes if any step were quadratic.
test('messages with more fields and attributes than sense', () => {
  const many = (line) => Array.from({ length: 99000 }, (_, i) => line(i)).join('');
  const mime = loaded(`${many((i) => `X-${i}: a\r\n`)}\r\nx`);
  must(mime, 'ConvertToMultipartMixed');
  assert.strictEqual(mime.NumHeaderFields, 99001);
  must(mime, 'LoadXml', `<mime_message><header><x${many((i) => ` a${i}="1"`)}/></header><body>a</body></mime_message>`);
  assert.strictEqual(loaded('Content-Type: a/b><c\r\n\r\nx').GetStructure('xml'), '<a-b--c />\r\n');
});
