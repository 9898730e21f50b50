'use strict';
// An e-mail that is made or loaded, edited, kept in all ways, and sent. An independent reader tells what a loaded e-mail
// holds at first; each step says what it changes; and what the server receives must be that.
const { execFileSync } = require('node:child_process');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { isDeepStrictEqual } = require('node:util');
const { simpleParser } = require('mailparser');
const tolvane = require('../..');
const { literal } = require('./machine');
const record = require('./recorder');

async function smtpServer(hear) {
  const server = require('node:net').createServer((socket) => {
    let [text, mail, inData] = ['', null, false];
    socket.write('220 mx.test\r\n');
    socket.on('error', () => {}).on('data', (data) => {
      text += data.toString('latin1');
      for (let end; (end = text.indexOf(inData ? '\r\n.\r\n' : '\r\n')) >= 0;) {
        const line = text.slice(0, end);
        text = text.slice(end + (inData ? 5 : 2));
        if (inData) {
          hear({ ...mail, data: `${line}\r\n`.replace(/^\./gm, '') });
          inData = false;
          socket.write('250 taken\r\n');
          continue;
        }
        const [, address] = /<(.*)>/.exec(line) || [];
        if (/^EHLO/i.test(line)) socket.write('250-mx.test\r\n250-8BITMIME\r\n250 SIZE 50000000\r\n');
        else if (/^DATA/i.test(line)) (inData = true, socket.write('354 go on\r\n'));
        else if (/^QUIT/i.test(line)) socket.end('221 bye\r\n');
        else {
          if (/^MAIL/i.test(line)) mail = { from: address, to: [] };
          if (/^RCPT/i.test(line)) mail.to.push(address);
          socket.write('250 ok\r\n');
        }
      }
    });
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  return server.address().port;
}

// What people see of an e-mail.
async function read(bytes) {
  const mail = await simpleParser(bytes, { skipHtmlToText: true, skipTextToHtml: true, skipImageLinks: true });
  const people = (field) => (mail[field] ? [mail[field]].flat().flatMap((list) => list.value) : [])
    .map(({ name, address }) => `${name} <${address}>`);
  return {
    subject: mail.subject || '',
    from: people('from'),
    to: people('to'),
    cc: people('cc'),
    bcc: people('bcc'),
    replyTo: people('replyTo'),
    text: plain(mail.text?.replace(quoted.text, '')),
    html: withoutTags(mail.html),
    files: mail.attachments.filter((file) => !isPicture(file) && !isMessage(file) && !isSignature(file)).map(fileIn).sort(),
    pictures: mail.attachments.filter(isPicture).map(fileIn).sort(),
    messages: (await Promise.all(mail.attachments.filter(isMessage).map(({ content }) => read(content)))).map(({ text, html, files }) => [text, html, files]),
    marks: mail.headers.get('x-mark') || '',
  };
}
// What stands in front of the text in answers and forwards.
const quoted = {
  text: /-----Original Message-----\n(?:.+\n)*Subject:.*(\n\n|\n?$)/g,
  html: /<p>-----Original Message-----<br>.*?Subject:.*?<p>/gs,
};
const isPicture = (file) => file.headers.has('content-location');
const isSignature = (file) => file.contentType === 'application/pgp-signature';
const isMessage = (file) => file.contentType === 'message/rfc822';
const fileIn = (file) => `${file.filename} ${fingerprint(file.content)}`;
const withoutTags = (html) => plain((html || '').replace(/<head>.*?<\/head>/s, '').replace(quoted.html, '').replace(/<[^>]*>/g, ''));
const plain = (text) => (text || '').replace(/\s+/g, ' ').trim();
const fingerprint = (data) => crypto.createHash('md5').update(data).digest('hex').slice(0, 8);

// The same as our own reader sees it.
function readOurselves(bytes) {
  const email = new tolvane.Email();
  email.SetFromMimeBytes(bytes);
  const each = (count, make) => Array.from({ length: email[count] }, (_, i) => make(i));
  return {
    subject: email.Subject,
    to: each('NumTo', (i) => `${email.GetToName(i)} <${email.GetToAddr(i)}>`),
    cc: each('NumCC', (i) => `${email.GetCcName(i)} <${email.GetCcAddr(i)}>`),
    text: plain(email.GetPlainTextBody()?.replaceAll('\r\n', '\n').replace(quoted.text, '')),
    html: withoutTags(email.GetHtmlBody()),
    files: each('NumAttachments', (i) => i)
      .filter((i) => !isSignature({ contentType: email.GetAttachmentContentType(i) }))
      .map((i) => fileIn({ filename: email.GetAttachmentFilename(i), content: email.GetAttachmentData(i) })).sort(),
  };
}

const samples = {
  plain: 'From: Zoe <zoe@host.test>\r\nTo: ann@host.test\r\nSubject: =?iso-8859-1?Q?Gr=FC=DFe?=\r\n' +
    'Content-Type: text/plain; charset=iso-8859-1\r\n\r\nViele Gr\xfc\xdfe\r\n',
  page: 'From: zoe@host.test\r\nTo: Ann <ann@host.test>\r\nSubject: a page\r\nMIME-Version: 1.0\r\n' +
    'Content-Type: multipart/alternative; boundary=b\r\n\r\n--b\r\nContent-Type: text/plain\r\n\r\nhello\r\n' +
    '--b\r\nContent-Type: text/html; charset=windows-1252\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n<p>price: =80 5</p>\r\n--b--\r\n',
  files: 'From: zoe@host.test\r\nTo: ann@host.test\r\nCc: "Lee, Kim" <kim@host.test>\r\nSubject: files\r\nX-Mark: 7\r\nMIME-Version: 1.0\r\n' +
    'Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n\xe6\x97\xa5\xe6\x9c\xac\r\n' +
    '--b\r\nContent-Type: text/csv; name=list.csv\r\nContent-Disposition: attachment; filename=list.csv\r\n\r\na;gr\xfcn\r\n' +
    '--b\r\nContent-Type: application/pdf\r\nContent-Transfer-Encoding: base64\r\nContent-Disposition: attachment; filename="=?utf-8?B?w7wucGRm?="\r\n\r\nAAEC/w==\r\n--b--\r\n',
  shown: 'From: =?utf-8?Q?Zo=C3=AB?= <zoe@host.test>\r\nTo: "Ann\\"s" <ann@host.test>\r\nSubject: raw gr\xc3\xbcn\r\nReply-To: <desk@host.test>\r\nMIME-Version: 1.0\r\n' +
    'Content-Type: multipart/mixed; boundary="=_o"\r\n\r\nfor old readers\r\n--=_o\r\nContent-Type: multipart/related; type="multipart/alternative"; boundary="=_r"\r\n\r\n' +
    '--=_r\r\nContent-Type: multipart/alternative; boundary="=_a"\r\n\r\n--=_a\r\nContent-Type: text/plain; charset=utf-8; format=flowed\r\nContent-Transfer-Encoding: 8bit\r\n\r\nhello \xc3\xa9\r\n' +
    '--=_a\r\nContent-Type: text/html; charset=utf-8\r\nContent-Transfer-Encoding: base64\r\n\r\nPHA+aGVsbG8gw6k8aW1nIHNyYz0iY2lkOjFAeCI+PC9wPg==\r\n--=_a--\r\n' +
    '--=_r\r\nContent-Type: image/png; name=logo.png\r\nContent-Location: logo.png\r\nContent-ID: <1@x>\r\nContent-Transfer-Encoding: base64\r\n\r\niVBORw==\r\n--=_r--\r\n' +
    "--=_o\r\nContent-Type: application/octet-stream\r\nContent-Disposition: attachment; filename*0*=utf-8''%E6%97%A5; filename*1=\"x.bin\"\r\nContent-Transfer-Encoding: base64\r\n\r\nAA0K\r\n--=_o--\r\n",
  list: 'From: zoe@host.test\r\nTo: list@host.test\r\nSubject: [list] a text\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=xx\r\n\r\n' +
    '--xx\r\nContent-Type: multipart/signed; protocol="application/pgp-signature"; micalg=pgp-sha1; boundary=yy\r\n\r\n--yy\r\nContent-Type:  text/plain;  charset=koi8-r\r\nContent-Transfer-Encoding: 8bit\r\n\r\n\xf0\xd2\r\n' +
    '--yy\r\nContent-Type: application/pgp-signature\r\n\r\nSIG\r\n--yy--\r\n\r\n--xx--\r\n',
  beside: 'From: zoe@host.test\r\nTo: ann@host.test\r\nSubject: a bill\r\nMIME-Version: 1.0\r\nContent-Type: multipart/related; boundary=b\r\n\r\n' +
    '--b\r\nContent-Type: text/html; charset=utf-8\r\n\r\n<p>hello<img src="logo.png"></p>\r\n' +
    '--b\r\nContent-Type: image/png; name=logo.png\r\nContent-Location: logo.png\r\nContent-Transfer-Encoding: base64\r\n\r\niVBORw==\r\n' +
    '--b\r\nContent-Type: application/pdf; name=bill.pdf\r\nContent-Disposition: attachment; filename=bill.pdf\r\nContent-Transfer-Encoding: base64\r\n\r\nAAEC/w==\r\n--b--\r\n',
};

const texts = ['hello', 'Grüße aus Köln', '日本語のテキスト', 'price: 5 €', 'two\r\nlines\r\n\r\n.dot', 'x'.repeat(1200), 'From here'];
const people = [['Ann', 'ann@host.test'], ['', 'bob@host.test'], ['Müller, Jürgen', 'jm@host.test'], ['王', 'wang@host.test']];
const files = [['a.txt', Buffer.from('plain text\n')], ['grün.txt', Buffer.from('gr\xfcn\n', 'latin1')], ['a b.pdf', Buffer.from([0, 1, 13, 10, 255])],
  ['data.csv', Buffer.from('a,b\n1,\0\n')]];
const pictures = [['logo.png', Buffer.from('89504e470d0a1a0a00', 'hex')], ['a b.svg', Buffer.from('<svg/>')]];
const charsets = ['utf-8', 'iso-8859-1', 'windows-1252', 'us-ascii', 'shift_jis'];

const change = (make) => ({ make });
const person = (field, call) => change((random) => {
  const [name, address] = random.pick(people);
  return { text: `e.${call}(${literal(name)}, ${literal(address)})`, then: (view) => view[field].push(`${name} <${address}>`) };
});
// What makes no difference to people.
const withFile = (view, kind, name, data) => { view[kind] = [...view[kind], `${name} ${fingerprint(data)}`].sort(); };
const sameMail = (text) => ({ weight: 2, make: (random) => ({ text: typeof text === 'function' ? text(random) : text }) });

const steps = {
  load: {
    make: (random) => {
      const name = random.pick(Object.keys(samples));
      return { text: `e.SetFromMimeBytes(samples.${name})`, then: (view) => Object.assign(view, structuredClone(read.samples[name]), { hidden: [] }) };
    },
  },
  subject: change((random) => {
    const text = random.pick(texts.slice(0, 4));
    return { text: `e.Subject = ${literal(text)}`, then: (view) => { view.subject = text; } };
  }),
  'add a recipient': person('to', 'AddTo'),
  'add a copy': person('cc', 'AddCC'),
  'add a hidden one': { ...person('hidden', 'AddBcc') },
  'no recipients': change(() => ({ text: 'e.ClearTo()', then: (view) => { view.to = []; } })),
  'a text': {
    weight: 2,
    when: (view) => !view.html,
    make: (random) => {
      const text = random.pick(texts);
      return { text: `e.Body = ${literal(text)}`, then: (view) => { view.text = plain(text); } };
    },
  },
  'a page': change((random) => {
    const text = random.pick(texts.slice(0, 4));
    return { text: `e.SetHtmlBody(${literal(`<html><body><p>${text}</p></body></html>`)})`, then: (view) => { view.html = text; } };
  }),
  'a text beside the page': {
    when: (view) => view.html && !view.text,
    make: (random) => {
      const text = random.pick(texts);
      return { text: `e.AddPlainTextAlternativeBody(${literal(text)})`, then: (view) => { view.text = plain(text); } };
    },
  },
  'more text': {
    when: (view) => view.text && !view.html,
    make: (random) => {
      const text = random.pick(texts);
      return { text: `e.AppendToBody(${literal(` ${text}`)})`, then: (view) => { view.text = plain(`${view.text} ${text}`); } };
    },
  },
  attach: {
    weight: 2,
    make: (random) => {
      const [name, data] = random.pick(files);
      return { text: `e.AddDataAttachment(${literal(name)}, ${literal(data)})`, then: (view) => withFile(view, 'files', name, data) };
    },
  },
  'attach a message': change((random) => {
    const name = random.pick(Object.keys(samples));
    return { text: `e.AttachMessage(samples.${name})`, then: (view) => { view.messages = [...view.messages, name]; } };
  }),
  'a picture': {
    when: (view) => view.html,
    make: (random) => {
      const [name, data] = random.pick(pictures);
      return { text: `e.AddRelatedData2(${literal(data)}, ${literal(name)})`, then: (view) => withFile(view, 'pictures', name, data) };
    },
  },
  'a text as a file': change((random) => {
    const [text, charset] = random.pick([['grün', 'iso-8859-1'], ['日本', 'shift_jis'], ['€\r\n', 'utf-8'], ['a\nb', 'utf-16le']]);
    const data = Buffer.from({ 'iso-8859-1': 'gr\xfcn', 'shift_jis': '\x93\xfa\x96\x7b', 'utf-8': '\xe2\x82\xac\r\n', 'utf-16le': 'a\0\n\0b\0' }[charset], 'latin1');
    return { text: `e.AddStringAttachment2('text.txt', ${literal(text)}, ${literal(charset)})`, then: (view) => withFile(view, 'files', 'text.txt', data) };
  }),
  'only the text': {
    when: (view) => view.html && view.text && !view.pictures.length,
    make: () => ({ text: 'e.RemoveHtmlAlternative()', then: (view) => { view.html = ''; } }),
  },
  'only the page': {
    when: (view) => view.html && view.text,
    make: () => ({ text: 'e.RemovePlainTextAlternative()', then: (view) => { view.text = ''; } }),
  },
  'another name for the file': {
    when: (view) => view.files.length === 1,
    make: (random) => {
      const [name] = random.pick(files);
      return { text: `e.SetAttachmentFilename(0, ${literal(name)})`, then: (view) => { view.files = view.files.map((file) => file.replace(/.* /, `${name} `)); } };
    },
  },
  'no file': {
    when: (view) => view.files.length === 1,
    make: () => ({ text: 'e.DropSingleAttachment(0)', then: (view) => { view.files = []; } }),
  },
  'the attached message itself': {
    when: (view) => view.messages.length,
    make: (random, view) => {
      const index = random.below(view.messages.length);
      return { text: `use(e.GetAttachedMessage(${index}))`, then: (view) => Object.assign(view, fresh(), structuredClone(read.samples[view.messages[index]])) };
    },
  },
  'pack the files': { ...sameMail('e.ZipAttachments("all.zip") && e.UnzipAttachments()'), when: (view) => new Set(view.files.map((file) => file.replace(/ [^ ]*$/, ''))).size === view.files.length },
  'an address for answers': change((random) => {
    const [name, address] = random.pick(people);
    return { text: `e.ReplyTo = ${literal(name ? `"${name}" <${address}>` : address)}`, then: (view) => { view.replyTo = [`${name} <${address}>`]; } };
  }),
  'another sender': change((random) => {
    const [name, address] = random.pick(people);
    return { text: `(e.FromAddress = ${literal(address)}, e.FromName = ${literal(name)})`, then: (view) => { view.from = [`${name} <${address}>`]; } };
  }),
  'no pictures': change(() => ({ text: 'e.DropRelatedItems()', then: (view) => { view.pictures = []; } })),
  'no files': change(() => ({ text: 'e.DropAttachments()', then: (view) => { view.files = []; } })),
  mark: change((random) => {
    const mark = random.pick(['1', 'two words']);
    return { text: `e.AddHeaderField('X-Mark', ${literal(mark)})`, then: (view) => { view.marks = mark; } };
  }),
  charset: sameMail((random) => `e.Charset = ${literal(random.pick(charsets))}`),
  'preferred charset': sameMail((random) => `e.PreferredCharset = ${literal(random.pick(charsets))}`),
  answer: {
    when: (view) => !view.isMerged,
    make: () => ({
      text: 'use(e.CreateReply())',
      then: (view) => Object.assign(view, quote(view, 'RE: '), { to: view.from, files: [], messages: [] }),
    }),
  },
  forward: {
    when: (view) => !view.isMerged,
    make: () => ({ text: 'use(e.CreateForward())', then: (view) => Object.assign(view, quote(view, 'FW: ')) }),
  },
  'receive it': {
    when: (view) => !view.isMerged,
    make: () => ({
      text: 'use(received(m.RenderToMimeBytes(e)))',
      then: (view, result) => Object.assign(view, fresh(), {
        mayBeSigned: view.isSigned,
        complaint: result instanceof Error ? result.message : view.complaint,
      }),
    }),
  },
  clone: sameMail('use(e.Clone())'),
  'keep as a file': sameMail('e.SaveEml(file) && e.LoadEml(file)'),
  // These are for receivers, who must not see hidden recipients.
  'keep as text': { ...sameMail('e.SetFromMimeText(e.GetMime())'), when: (view) => !view.hidden.length },
  'keep as bytes': { ...sameMail('e.SetFromMimeBytes(e.GetMimeBinary())'), when: (view) => !view.hidden.length },
  'keep the text as a file': { ...sameMail('e.SetFromMimeBytes(Buffer.from(e.GetMime()))'), when: (view) => !view.hidden.length },
  'keep under a password': sameMail('e.AesEncrypt("key") && e.SaveEml(file) && e.LoadEml(file) && e.AesDecrypt("key")'),
  'keep as XML': sameMail('e.SetFromXmlText(e.GetXml())'),
  // The XML of a bundle makes new objects, which have no settings of the old one.
  'keep in a mailbox file': {
    ...sameMail('use(inMailbox(e))'),
    when: (view) => !view.isSigned && !view.isEncrypted && !view.isMerged && !view.hidden.length,
  },
  'edit it as MIME': {
    ...sameMail((random) => `e.SetFromMimeBytes(edited(e, ${literal(random.pick(['Convert8Bit', 'GetXml', 'GetMime', 'GetMimeBytes']))}))`),
    when: (view) => !view.hidden.length,
  },
  'keep in a bundle': { ...sameMail('use(inBundle(e))'), when: (view) => !view.isSigned && !view.isEncrypted && !view.isMerged },
  sign: change(() => ({ text: 'e.SetSigningCert(cert) && (e.SendSigned = true)', then: (view) => { view.isSigned = true; } })),
  encrypt: change(() => ({ text: 'e.AddEncryptCert(cert) && (e.SendEncrypted = true)', then: (view) => { view.isEncrypted = true; } })),
  'a merged text': {
    when: (view) => !view.html,
    make: (random) => {
      const name = random.pick(['Ann', 'Jürgen', '王', 'Lee, Kim']);
      return {
        text: `(e.SetReplacePattern('_NAME_', ${literal(name)}), e.Subject = 'for _NAME_', e.Body = 'Dear _NAME_,', e.ReplyTo = '_NAME_ <desk@host.test>')`,
        then: (view) => Object.assign(view, { subject: `for ${name}`, text: `Dear ${name},`, replyTo: [`${name} <desk@host.test>`], isMerged: true }),
      };
    },
  },
  'send it otherwise': change((random) => {
    const way = random.pick(['SendEmail', 'SendBundle', 'SendMimeBytes', 'DkimSign']);
    return { text: `way(${literal(way)})`, then: (view) => { view.way = way; } };
  }),
  'a type that does not fit': { ...sameMail("e.AddHeaderField('Content-Type', 'text/html; charset=utf-8')"), when: (view) => view.text && view.html },
  'look at it': sameMail('[e.Size, e.Header, e.NumAttachments, e.GetHtmlBody(), e.GetPlainTextBody(), e.Body]'),
  'render it': sameMail('m.RenderToMimeBytes(e)'),
  'send it': sameMail('m.SendEmail(e)'),
};

const fresh = () => ({ hidden: [], isSigned: false, isEncrypted: false, isMerged: false });
const quote = (view, prefix) => ({
  subject: (prefix + view.subject).trim(),
  to: [], cc: [], hidden: [], replyTo: [], marks: '',
  from: [' <zoe@host.test>'],
});

module.exports = {
  steps,
  async open() {
    const server = await record(smtpServer);
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-sequences-'));
    read.samples = {};
    for (const [name, text] of Object.entries(samples)) read.samples[name] = await read(Buffer.from(text, 'latin1'));
    const openssl = (args, input) => execFileSync('openssl', args, { cwd: folder, input, stdio: 'pipe' });
    openssl(['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=Zoe/emailAddress=zoe@host.test', '-out', 'cert.pem', '-keyout', 'key.pem']);
    const cert = new tolvane.Cert();
    cert.LoadFromFile(`${folder}/cert.pem`);
    const key = new tolvane.PrivateKey();
    key.LoadPemFile(`${folder}/key.pem`);
    cert.SetPrivateKey(key);
    const dkim = Object.assign(new tolvane.Dkim(), { DkimDomain: 'host.test', DkimSelector: 'k' });
    dkim.SetDkimPrivateKey(key);
    dkim.LoadPublicKey('k', 'host.test', openssl(['x509', '-in', 'cert.pem', '-noout', '-pubkey']).toString());
    return {
      openssl,
      cert,
      dkim,
      key,
      server,
      file: path.join(folder, 'mail.eml'),
      async close() {
        fs.rmSync(folder, { recursive: true });
        await server.close();
      },
    };
  },
  async begin({ server, file, cert, key }) {
    const names = {
      N: tolvane, e: new tolvane.Email(), m: new tolvane.MailMan(), file, cert,
      samples: Object.fromEntries(Object.entries(samples).map(([name, text]) => [name, Buffer.from(text, 'latin1')])),
      use(email) {
        names.e = email;
        if (!email.From) email.From = 'zoe@host.test';
      },
      way: (name) => name,
      received(mime) {
        const mail = new tolvane.Email();
        mail.SetDecryptCert2(cert, key);
        mail.SetFromMimeBytes(mime);
        if (mail.ReceivedSigned !== mail.SignaturesValid || mail.ReceivedEncrypted !== mail.Decrypted) throw Error('received damaged');
        return mail;
      },
      inMailbox(email) {
        const mime = email.GetMimeBinary().toString('latin1').replaceAll('\r\n', '\n').replace(/^From /gm, '>From ');
        fs.writeFileSync(`${file}.mbox`, `From zoe@host.test Mon Aug  3 10:00:00 2020\n${mime}\n`, 'latin1');
        return names.m.LoadMbx(`${file}.mbox`).GetEmail(0);
      },
      edited(email, how) {
        const mime = new tolvane.Mime();
        mime.LoadMimeBytes(email.GetMimeBinary());
        const given = mime[how]();
        if (how === 'GetXml') mime.LoadXml(given);
        if (how === 'GetMime') mime.LoadMime(given);
        mime.SetHeaderField('X-Way', how);
        return mime.GetMimeBytes();
      },
      inBundle(email) {
        const [bundle, copy] = [new tolvane.EmailBundle(), new tolvane.EmailBundle()];
        bundle.AddEmail(email);
        copy.LoadXmlString(bundle.GetXml());
        return copy.GetEmail(0);
      },
    };
    names.e.From = 'zoe@host.test';
    names.m.SmtpHost = '127.0.0.1';
    names.m.SmtpPort = server.place;
    return {
      names,
      view: { subject: '', from: [' <zoe@host.test>'], to: [], cc: [], hidden: [], replyTo: [], text: '', html: '', files: [], pictures: [], messages: [], marks: '' },
      end: () => names.m.CloseSmtpConnection(),
    };
  },
  async judge({ names: { e, m }, view }, { server, openssl, dkim }) {
    const { hidden, way = 'SendEmail', isSigned, isEncrypted, isMerged, mayBeSigned, complaint, ...expected } = view;
    if (complaint) return [complaint];
    const everybody = [...view.to, ...view.cc, ...hidden];
    if (everybody.length === 0) return [];
    const addresses = new Set(everybody.map((one) => /<(.*)>/.exec(one)[1]));
    server.heard();
    const sent = {
      SendEmail: () => m.SendEmail(e),
      SendBundle() {
        const bundle = new tolvane.EmailBundle();
        bundle.AddEmail(e);
        return m.SendBundle(bundle);
      },
      DkimSign() {
        const mime = new tolvane.BinData();
        mime.AppendBinary(m.RenderToMimeBytes(e));
        return dkim.DkimSign(mime) && m.SendMimeBd('zoe@host.test', [...addresses].join(', '), mime);
      },
      SendMimeBytes: () => m.SendMimeBytes('zoe@host.test', [...addresses].join(', '), m.RenderToMimeBytes(e)),
    }[way]();
    const [mail, ...more] = server.heard();
    if (!sent || !mail || more.length) return [`sent by ${way}`];

    if (way === 'DkimSign') {
      const mime = new tolvane.BinData();
      mime.AppendBinary(Buffer.from(mail.data, 'latin1'));
      if (!dkim.DkimVerify(0, mime)) return ['the signature of its domain'];
    }

    // What protects it is taken off by an independent program.
    let data = Buffer.from(mail.data, 'latin1');
    const kinds = [];
    for (let kind; (kind = /^Content-Type: (?:application\/(?:x-)?pkcs7-mime;[^]*?(enveloped|signed)-data|multipart\/(signed))/mi.exec(`${data}`.split('\r\n\r\n')[0]));) {
      const header = `${`${data}`.split('\r\n\r\n')[0]}\r\n`.replace(/^(Content-|MIME-)[^]*?\r\n(?![ \t])/gmi, '');
      kinds.push(kind[1] === 'enveloped' ? 'encrypted' : 'signed');
      const args = kind[1] === 'enveloped' ? ['-decrypt', '-inkey', 'key.pem'] : ['-verify', '-CAfile', 'cert.pem', '-purpose', 'any'];
      try {
        data = Buffer.concat([Buffer.from(header), openssl(['cms', ...args], data)]);
      } catch (error) {
        return [`${kinds.at(-1)}, and openssl can't read it`];
      }
    }
    if (kinds.includes('encrypted') !== Boolean(isEncrypted)) return [isEncrypted ? 'sent in clear text' : 'encrypted'];
    if (kinds.includes('signed') !== Boolean(isSigned) && !mayBeSigned) return [isSigned ? 'not signed' : 'signed'];

    const seen = await read(data);
    expected.messages = expected.messages.map((name) => [read.samples[name].text, read.samples[name].html, read.samples[name].files]);
    const own = readOurselves(data);
    const unlike = Object.keys(own).find((field) => !isDeepStrictEqual(own[field], seen[field]));
    if (unlike) return [`our own ${unlike}`];
    const faults = Object.keys(expected).filter((field) => !isDeepStrictEqual(seen[field], expected[field]));
    if (seen.bcc.length) faults.unshift('hidden recipients are shown');
    if (!isDeepStrictEqual(new Set(mail.to), addresses)) faults.unshift('recipients');
    return faults;
  },
};
