'use strict';
// A MIME message that is built, edited by its parts, kept in all forms, signed and sealed. Python tells what it holds.
const { execFileSync, spawn } = require('node:child_process');
const crypto = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const readline = require('node:readline');
const { isDeepStrictEqual } = require('node:util');
const tolvane = require('../..');
const { literal } = require('./machine');

// Prints for each file that is named to it what its parts say.
const reader = `
import sys, json, hashlib, email, email.policy
def view(part):
    kind = part.get_content_type()
    if part.is_multipart():
        return {'type': kind, 'parts': [view(each) for each in part.get_payload()]}
    name, data = part.get_filename(), part.get_payload(decode=True) or b''
    if kind.startswith('text/'):
        data = data.replace(b'\\r\\n', b'\\n')
    if name or not kind.startswith('text/'):
        return {'type': kind, 'name': name or '', 'data': hashlib.md5(data).hexdigest()[:8]}
    return {'type': kind, 'text': ' '.join(data.decode(part.get_content_charset('us-ascii'), 'replace').split())}
for line in sys.stdin:
    with open(line.strip(), 'rb') as file:
        message = email.message_from_bytes(file.read(), policy=email.policy.default)
    print(json.dumps({'subject': message['subject'] or '', 'tree': view(message)}), flush=True)
`;

const samples = {
  plain: 'Subject: =?iso-8859-1?Q?Gr=FC=DFe?=\r\nMIME-Version: 1.0\r\nContent-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: 8bit\r\n\r\nViele Gr\xfc\xdfe\r\n',
  mixed: 'Subject: files\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: 8bit\r\n\r\n\xe6\x97\xa5\xe6\x9c\xac\r\n' +
    '--b\r\nContent-Type: text/csv; charset=iso-8859-1; name=list.csv\r\nContent-Transfer-Encoding: 8bit\r\nContent-Disposition: attachment; filename=list.csv\r\n\r\na;gr\xfcn\r\n' +
    '--b\r\nContent-Type: application/pdf\r\nContent-Transfer-Encoding: base64\r\nContent-Disposition: attachment; filename="a b.pdf"\r\n\r\nAAEC/w==\r\n--b--\r\n',
  nested: 'Subject: nested\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: multipart/alternative; boundary=bb\r\n\r\n--bb\r\nContent-Type: text/plain\r\n\r\nhello\r\n' +
    '--bb\r\nContent-Type: text/html; charset=windows-1252\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n<p>price: =80 5</p>\r\n--bb--\r\n\r\n--b\r\nContent-Type: text/plain\r\n\r\nfooter\r\n--b--\r\n',
};
const texts = ['hello', 'Grüße aus Köln', '日本語のテキスト', 'price: 5 €', 'two\r\nlines\r\n\r\n.dot', 'x'.repeat(1200), '--b'];
const files = [['a.txt', Buffer.from('plain text\n')], ['grün.txt', Buffer.from('gr\xfcn\n', 'latin1')], ['a b.pdf', Buffer.from([0, 1, 13, 10, 255])],
  ['page.html', Buffer.from('<p>\xc3\xbc</p>', 'latin1')], ['data.bin', Buffer.from('a,b\n1,\0\n')]];
const charsets = ['utf-8', 'iso-8859-1', 'windows-1252', 'us-ascii', 'shift_jis'];

const plain = (text) => text.split(/\s+/).filter(Boolean).join(' ');
const digest = (data) => crypto.createHash('md5').update(data).digest('hex').slice(0, 8);
const isTree = (node) => node.parts !== undefined;
// The way to a part, as a script writes it, and the part of the view.
function someLeaf(random, view) {
  let [text, node] = ['m', view.tree];
  while (isTree(node) && node.type !== 'message/rfc822' && node.parts.length) {
    const index = random.below(node.parts.length);
    text += `.GetPart(${index})`;
    node = node.parts[index];
  }
  return [text, node];
}
const same = (text) => ({ weight: 2, make: (random) => ({ text: typeof text === 'function' ? text(random) : text }) });
// Whether the part is there: the steps before this one may have been left out.
const has = (view, index) => (view.isNonsense ||= !(view.tree.parts?.length > index), !view.isNonsense);
const leafChange = (call) => ({
  when: (view) => !isTree(view.tree) || view.tree.parts.length,
  make: (random, view) => {
    const [part, node] = someLeaf(random, view);
    return node.type === 'message/rfc822' ? { text: 'm.NumParts' } : { text: call(part, random, node) };
  },
});

const steps = {
  load: {
    make: (random) => {
      const name = random.pick(Object.keys(samples));
      return { text: `m.LoadMimeBytes(samples.${name})`, then: (view) => Object.assign(view, structuredClone(samples.read[name])) };
    },
  },
  subject: {
    make: (random) => {
      const text = random.pick(texts.slice(0, 4));
      return { text: `m.SetHeaderField('Subject', ${literal(text)})`, then: (view) => { view.subject = text; } };
    },
  },
  text: {
    make: (random, view) => {
      const [part, { name }] = someLeaf(random, view);
      const [text, [type, call]] = [random.pick(texts), random.pick([['text/plain', 'SetBodyFromPlainText'], ['text/html', 'SetBodyFromHtml']])];
      if (name !== undefined) return { text: 'm.NumParts' };
      return {
        text: `${part}.${call}(${literal(text)})`,
        then(now) {
          let node = now.tree;
          for (const [, index] of part.matchAll(/GetPart\((\d+)\)/g)) node = has({ tree: node }, index) ? node.parts[index] : {};
          now.isNonsense ||= !node.type;
          for (const key of Object.keys(node)) delete node[key];
          Object.assign(node, { type, text: plain(text) });
        },
      };
    },
  },
  'add a text': {
    weight: 2,
    make: (random) => {
      const [text, charset] = [random.pick(texts), random.pick(charsets)];
      return { text: `m.AppendPart(text(${literal(text)}, ${literal(charset)}))`, then: (view) => append(view, { type: 'text/plain', text: plain(text) }) };
    },
  },
  'add a text in its bytes': {
    make: () => ({ text: "m.AppendPart(latin('Grüße'))", then: (view) => append(view, { type: 'text/plain', text: 'Grüße' }) }),
  },
  'add a file': {
    weight: 2,
    make: (random) => {
      const [name, data] = random.pick(files);
      const type = { txt: 'text/plain', pdf: 'application/pdf', html: 'text/html', bin: 'application/octet-stream' }[name.split('.')[1]];
      return { text: `m.AppendPartFromFile(folder + ${literal(name)})`, then: (view) => append(view, { type, name, data: digest(data) }) };
    },
  },
  'add a message': {
    make: (random) => {
      const name = random.pick(Object.keys(samples));
      return { text: `m.AppendPart(loaded(samples.${name}))`, then: (view) => append(view, structuredClone(samples.read[name].tree)) };
    },
  },
  'put it into another one': {
    make: () => ({ text: 'use(around(m))', then: (view) => { view.tree = { type: 'multipart/mixed', parts: [view.tree] }; view.subject = ''; } }),
  },
  'attach it to another one': {
    make: () => ({ text: 'use(attached(m))', then: (view) => { view.tree = { type: 'multipart/mixed', parts: [{ type: 'message/rfc822', parts: [view.tree] }] }; view.subject = ''; } }),
  },
  remove: {
    when: (view) => isTree(view.tree) && view.tree.parts.length > 1,
    make: (random, view) => {
      const index = random.below(view.tree.parts.length);
      return { text: `m.RemovePart(${index})`, then: (now) => { if (has(now, index)) now.tree.parts.splice(index, 1); } };
    },
  },
  'move to the end': {
    when: (view) => isTree(view.tree) && view.tree.parts.length > 1,
    make: (random, view) => {
      const index = random.below(view.tree.parts.length);
      return { text: `(p => m.RemovePart(${index}) && m.AppendPart(p))(m.GetPart(${index}))`, then: (now) => { if (has(now, index)) now.tree.parts.push(...now.tree.parts.splice(index, 1)); } };
    },
  },
  charset: leafChange((part, random, node) => (node.name === undefined ? `${part}.Charset = ${literal(random.pick(charsets))}` : 'm.NumParts')),
  encoding: leafChange((part, random) => `${part}.Encoding = ${literal(random.pick(['base64', 'quoted-printable', '8bit', '7bit']))}`),
  'a field of a part': leafChange((part) => `${part}.SetHeaderField('X-Part', 'yes')`),
  boundary: { ...same('m.Boundary = "b"'), when: (view) => isTree(view.tree) },
  'keep as text': same('m.LoadMime(m.GetMime())'),
  'keep the text as a file': same('m.LoadMimeBytes(Buffer.from(m.GetMime()))'),
  'keep as bytes': same('m.LoadMimeBytes(m.GetMimeBytes())'),
  'keep as a file': same('m.SaveMime(folder + "m.eml") && m.LoadMimeFile(folder + "m.eml")'),
  'keep as XML': same('m.LoadXml(m.GetXml())'),
  'seven bits': same('m.Convert8Bit()'),
  'sign and check': same('m.AddDetachedSignature(cert) && m.Verify()'),
  'sign, keep and check': same('m.AddDetachedSignature(cert) && m.LoadMimeBytes(m.GetMimeBytes()) && (m.Verify() || complain("signature"))'),
  'sign, keep as text and check': same('m.AddDetachedSignature(cert) && m.LoadMime(m.GetMime()) && (m.Verify() || complain("signature in a text"))'),
  'sign, keep as XML and check': same('m.AddDetachedSignature2(cert, true) && m.LoadXml(m.GetXml()) && (m.Verify() || complain("signature in XML"))'),
  'seal and open': same('m.Encrypt(cert) && m.LoadMime(m.GetMime()) && m.Decrypt2(cert, key)'),
  'look at it': same('[m.GetEntireBody(), m.GetEntireHead(), m.GetStructure("text"), m.GetMime(), m.GetXml()]'),
  'to be sent': { make: (random) => { const way = random.pick(['signed', 'sealed', 'hidden in its signature']); return { text: `way(${literal(way)})`, then: (view) => { view.way = way; } }; } },
};

function append(view, part) {
  if (!isTree(view.tree)) view.tree = { type: 'multipart/mixed', parts: [view.tree] };
  view.tree.parts.push(part);
}

module.exports = {
  steps,
  async open() {
    const folder = `${fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-sequences-'))}/`;
    for (const [name, data] of files) fs.writeFileSync(folder + name, data);
    const openssl = (args, input) => execFileSync('openssl', args, { cwd: folder, input, stdio: 'pipe' });
    openssl(['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=Zoe/emailAddress=zoe@host.test', '-out', 'cert.pem', '-keyout', 'key.pem']);
    const [cert, key] = [new tolvane.Cert(), new tolvane.PrivateKey()];
    cert.LoadFromFile(`${folder}cert.pem`);
    key.LoadPemFile(`${folder}key.pem`);
    cert.SetPrivateKey(key);
    const python = spawn('/usr/bin/python3', ['-c', reader], { stdio: ['pipe', 'pipe', 'inherit'] });
    const lines = readline.createInterface({ input: python.stdout })[Symbol.asyncIterator]();
    const read = async (mime) => {
      fs.writeFileSync(`${folder}seen.eml`, mime);
      python.stdin.write(`${folder}seen.eml\n`);
      return JSON.parse((await lines.next()).value);
    };
    const known = {};
    for (const [name, text] of Object.entries(samples)) known[name] = await read(Buffer.from(text, 'latin1'));
    Object.defineProperty(samples, 'read', { value: known });
    return { openssl, cert, key, folder, read, close() { python.kill(); fs.rmSync(folder, { recursive: true }); } };
  },
  async begin({ folder, cert, key }) {
    const loaded = (bytes) => {
      const mime = new tolvane.Mime();
      mime.LoadMimeBytes(bytes);
      return mime;
    };
    const names = {
      m: new tolvane.Mime(), folder, cert, key, loaded,
      samples: Object.fromEntries(Object.entries(samples).map(([name, text]) => [name, Buffer.from(text, 'latin1')])),
      use: (mime) => { names.m = mime; },
      way: (name) => name,
      complain: (text) => { names.complaint = text; },
      text(text, charset) {
        const mime = new tolvane.Mime();
        mime.Charset = charset;
        mime.SetBodyFromPlainText(text);
        return mime;
      },
      latin(text) {
        const mime = Object.assign(new tolvane.Mime(), { ContentType: 'text/plain', Charset: 'iso-8859-1' });
        mime.SetBodyFromBinary(Buffer.from(text, 'latin1'));
        return mime;
      },
      around(mime) {
        const outer = new tolvane.Mime();
        outer.NewMultipartMixed();
        outer.AppendPart(mime);
        return outer;
      },
      attached(mime) {
        const [outer, message] = [new tolvane.Mime(), new tolvane.Mime()];
        outer.NewMultipartMixed();
        message.NewMessageRfc822(mime);
        outer.AppendPart(message);
        return outer;
      },
    };
    names.m.SetBodyFromPlainText('');
    return { names, view: { subject: '', tree: { type: 'text/plain', text: '' } } };
  },
  async judge({ names, view: { subject, tree, way, isNonsense } }, { openssl, read, cert }) {
    if (isNonsense) return [];
    if (names.complaint) return [names.complaint];
    if (isTree(tree) && !tree.parts.length) return [];
    const { m } = names;
    let mime;
    if (!way) {
      mime = m.GetMimeBytes();
    } else {
      const done = way === 'signed' ? m.AddDetachedSignature(cert) : way === 'sealed' ? m.Encrypt(cert) : m.ConvertToSigned(cert);
      const args = way === 'sealed' ? ['-decrypt', '-inkey', 'key.pem'] : ['-verify', '-CAfile', 'cert.pem', '-purpose', 'any'];
      try {
        mime = Buffer.concat([Buffer.from(`Subject: ${m.GetHeaderField('Subject') || ''}\r\n`), openssl(['cms', ...args], m.GetMimeBytes())]);
      } catch (error) {
        return [`${way}, and openssl can't read it`];
      }
      if (!done) return [way];
    }
    const seen = await read(mime);
    const faults = [];
    if (!way && seen.subject !== subject) faults.push('subject');
    if (!isDeepStrictEqual(seen.tree, tree)) faults.push('parts');
    return faults;
  },
};
