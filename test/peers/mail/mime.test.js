'use strict';
// Messages exchanged with nodemailer, mailparser and Python, as a script reads and writes them.
const assert = require('node:assert');
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { simpleParser } = require('mailparser');
const nodemailer = require('nodemailer');
const { tolvane, scratch, run, must } = require('../../support');

const dir = scratch();
const bytes = Buffer.from([...Array(256).keys()]);
const names = ['plain.txt', 'Grüße an "Jürgen"; 6" pipe.pdf', '日本語の名前.png', 'a, b (1).txt', `${'x'.repeat(90)}.txt`,
  `${'long name with ümlauts '.repeat(5)}.doc`, 'back\\slash %41.txt', "o'neil&co=1;2.txt"];

const leavesOf = (mime) =>
  mime.NumParts ? Array.from({ length: mime.NumParts }, (_, i) => leavesOf(mime.GetPart(i))).flat() : [mime];

async function seenByMailparser(message) {
  const mail = await simpleParser(message);
  const files = mail.attachments.map((file) => [file.filename, file.contentType, file.cid, file.checksum]);
  return [mail.subject, mail.from?.text, mail.to?.text, mail.text, mail.html, files];
}

test('what nodemailer sends is read, and written so that others read the same', async () => {
  const transport = nodemailer.createTransport({ streamTransport: true, buffer: true });
  for (const textEncoding of ['quoted-printable', 'base64']) {
    const { message } = await transport.sendMail({
      from: '"Müller, Jürgen" <j@a.test>',
      to: ['a@b.test', '日本 <x@y.test>'],
      subject: 'Grüße '.repeat(20).trim(),
      text: 'Grüße\n.\nFrom x\n',
      html: '<p>ü</p><img src="cid:1@a">',
      textEncoding,
      icalEvent: { content: 'BEGIN:VCALENDAR\r\nEND:VCALENDAR\r\n' },
      attachments: [...names.map((filename) => ({ filename, content: bytes })), { filename: 'i.png', content: bytes, cid: '1@a' }],
    });
    const expected = await seenByMailparser(message);
    for (const [method, given] of [['LoadMimeBytes', message], ['LoadMime', message.toString()]]) {
      const mime = new tolvane.Mime();
      must(mime, method, given);
      assert.deepStrictEqual(['Subject', 'From', 'To'].map((name) => mime.GetHeaderField(name)),
        ['Grüße '.repeat(20).trim(), 'Müller, Jürgen <j@a.test>', 'a@b.test, 日本 <x@y.test>']);
      const leaves = leavesOf(mime);
      const texts = leaves.filter((part) => part.IsText() && !part.IsAttachment()).map((part) => part.GetBodyDecoded());
      assert.deepStrictEqual(texts.slice(0, 2), ['Grüße\r\n.\r\nFrom x\r\n', '<p>ü</p><img src="cid:1@a">']);
      const files = leaves.filter((part) => names.includes(part.Filename));
      assert.deepStrictEqual(files.map((part) => part.Filename), names);
      assert.ok(files.every((part) => part.GetBodyBinary().equals(bytes)));

      const again = new tolvane.Mime();
      must(again, 'LoadXml', mime.GetXml());
      for (const written of [mime.GetMimeBytes(), mime.GetMime(), again.GetMimeBytes()]) {
        assert.deepStrictEqual(await seenByMailparser(written), expected);
      }
    }
  }
});

test('what a script builds, mailparser and Python read', async () => {
  const files = { 'note.txt': 'Gr\xfc\xdfe\n\nzwei \n', 'utf8.txt': Buffer.from('Grüße 日本\n').toString('latin1'), 'ascii.html': '<p>\n',
    'wide.csv': '\xff\xfea\0\n\0', 'all.txt': bytes.subarray(1).toString('latin1'), 'no extension': '\0\xff', 'ümlaut "x".xml': '<a/>' };
  const inner = new tolvane.Mime();
  inner.SetHeaderField('Subject', 'Innen: ü');
  Object.assign(inner, { Charset: 'iso-8859-1' }).SetBodyFromPlainText('Grüße innen');
  const forwarded = new tolvane.Mime();
  must(forwarded, 'NewMessageRfc822', inner);

  const mime = new tolvane.Mime();
  must(mime, 'SetBodyFromPlainText', 'Grüße\r\n');
  must(mime, 'ConvertToMultipartAlt');
  const html = new tolvane.Mime();
  must(html, 'SetBodyFromHtml', '<p>日本</p>');
  must(mime, 'AppendPart', html);
  must(mime, 'ConvertToMultipartMixed');
  for (const [name, content] of Object.entries(files)) {
    must(mime, 'AppendPartFromFile', dir(name, Buffer.from(content, 'latin1')));
  }
  must(mime, 'AppendPart', forwarded);
  for (const [name, value] of [['Subject', 'Über alles'], ['From', 'Jürgen <j@a.test>'], ['MIME-Version', '1.0']]) must(mime, 'SetHeaderField', name, value);

  for (const written of [mime.GetMimeBytes(), Buffer.from(mime.GetMime())]) {
    const mail = await simpleParser(written);
    assert.deepStrictEqual([mail.subject, mail.from.text, mail.html.includes('<p>日本</p>')], ['Über alles', '"Jürgen" <j@a.test>', true]);
    const found = Object.fromEntries(mail.attachments.map((file) => [file.filename, file.content.toString('latin1')]));
    for (const [name, content] of Object.entries(files)) assert.strictEqual(found[name], content, name);

    run('rm', ['-rf', dir('mail')]);
    dir('mail/ours.eml', written);
    run('python3', [path.join(__dirname, 'mail_peer.py'), 'describe', dir('mail')]);
    const python = fs.readFileSync(dir('mail/ours.txt'), 'utf8');
    assert.match(python, /^Über alles\nJürgen\|j@a.test\nmultipart\/mixed\|\n {2}multipart\/alternative\|\n {4}text\/plain\|\|Grüße\n/, python);
    for (const name of Object.keys(files)) assert.ok(python.includes(`|${name}|`), python);
    assert.match(python, /message\/rfc822/);
  }
});
