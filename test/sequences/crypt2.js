'use strict';
// One Crypt2 that serves many partners: settings, keys and certificates change between messages, some messages come in
// pieces, and some fail. Each must be what another program makes of the same settings, or reads.
const crypto = require('node:crypto');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const tolvane = require('../..');
const { literal } = require('./machine');

const blockSizes = { aes: 16, '3des': 8, chacha20: 1 };
const modes = ['cbc', 'ecb', 'ctr', 'cfb', 'ofb', 'gcm', 'aead'];
const charsets = { 'utf-8': 'utf8', 'iso-8859-1': 'latin1', 'utf-16': 'utf16le' };
const hashes = ['sha1', 'sha256', 'sha384', 'sha512', 'md5'];
const texts = ['', 'a', 'größe 12,50', 'sixteen letters.', 'ß'.repeat(500), '\x01'.repeat(70000)]; // the last looks like padding
const people = ['ann', 'bob', 'cho'];
const aad = 'header';

// ---- another program ----

const isAuthentic = (view) => view.mode === 'gcm' || view.mode === 'aead';
const hasPadding = (view) => view.algorithm !== 'chacha20' && ['cbc', 'ecb'].includes(view.mode);
const isCipher = ({ algorithm, mode, key }) => Boolean(key) && (algorithm === 'chacha20' ? mode !== 'gcm'
  : mode !== 'aead' && (algorithm === 'aes' || !['gcm', 'ctr'].includes(mode)));

function peer({ algorithm, mode, key, iv }) {
  const filled = Buffer.concat([iv, Buffer.alloc(16)]);
  if (algorithm === 'chacha20') {
    const nonce = filled.subarray(0, 12);
    return mode === 'aead' ? crypto.createCipheriv('chacha20-poly1305', key, nonce, { authTagLength: 16 })
      : crypto.createCipheriv('chacha20', key, Buffer.concat([Buffer.alloc(4), nonce]));
  }
  const name = algorithm === 'aes' ? `aes-${key.length * 8}` : 'des-ede3';
  if (mode === 'ecb') return crypto.createCipheriv(algorithm === 'aes' ? `${name}-ecb` : name, key, null);
  return crypto.createCipheriv(`${name}-${mode}`, key, mode === 'gcm' ? iv : filled.subarray(0, blockSizes[algorithm]));
}

function encrypted(view, data) {
  const cipher = peer(view);
  if (isAuthentic(view)) cipher.setAAD(Buffer.from(aad));
  const bytes = Buffer.concat([cipher.update(data), cipher.final()]);
  return { bytes, tag: isAuthentic(view) ? cipher.getAuthTag() : Buffer.alloc(0) };
}

// As `openssl enc` makes them of a password.
function saltedWith(view, data) {
  const [salt, length] = [Buffer.from('saltsalt'), view.key.length + 16];
  let derived = Buffer.alloc(0);
  for (let last = derived; derived.length < length; derived = Buffer.concat([derived, last]))
    last = crypto.createHash(view.hash).update(last).update('pw').update(salt).digest();
  const settings = { ...view, key: derived.subarray(0, view.key.length), iv: derived.subarray(view.key.length, length) };
  return Buffer.concat([Buffer.from('Salted__'), salt, encrypted(settings, data).bytes]);
}

const toBytes = (text, view) => Buffer.from(text, charsets[view.charset]);
const equal = (result, wanted) => Buffer.isBuffer(result) && result.equals(wanted);

// ---- steps ----

// Sets one of the values, which the view then has under the name.
const setting = (name, values, text) => ({
  make(random, view) {
    const value = random.pick(typeof values === 'function' ? values(view) : values);
    return { text: text(value), then: (now) => { now[name] = value; } };
  },
});
const keySizes = (view) => ({ aes: [16, 24, 32], '3des': [24], chacha20: [32] })[view.algorithm];
const newKeys = (view) => keySizes(view).map((size) =>
  crypto.createHash('sha256').update(view.key ?? 'none').digest().subarray(0, size));

// What the call in `text` gives must be what `fits` says of the settings at that time.
const checked = (field, text, fits, when = () => true) => ({
  weight: 2,
  when,
  make(random, view) {
    const index = random.below(texts.length);
    return {
      text: text(`texts[${index}]`, random, view),
      then: (now, result) => { if (!fits(result, texts[index], now)) now.fault ??= field; },
    };
  },
});
const encrypts = (text, when = () => true) => checked('encrypted', text, ([got, gotTag], value, view) => {
  const { bytes, tag } = encrypted(view, toBytes(value, view));
  if (equal(got, bytes)) return !isAuthentic(view) || equal(gotTag, tag);
  return view.mode === 'aead' && equal(got, Buffer.concat([bytes, tag])); // after data in pieces
}, (view) => isCipher(view) && when(view));
const decrypts = (text, when = () => true) => checked('decrypted', text, (result, value, view) =>
  result === value || equal(result, toBytes(value, view)), (view) => isCipher(view) && when(view));
const pieces = (random) => random.pick([1, 16, 33, 4096]);
const canSign = (view) => view.signer && view.hash !== 'md5';

const steps = {
  'another cipher': {
    make(random) {
      const algorithm = random.pick(Object.keys(blockSizes));
      return { text: `c.CryptAlgorithm = '${algorithm}'`, then: (view) => Object.assign(view, { algorithm, key: null }) };
    },
  },
  'another mode': { ...setting('mode', modes, (mode) => `c.CipherMode = '${mode}'`), weight: 2 },
  'another charset': setting('charset', Object.keys(charsets), (charset) => `c.Charset = '${charset}'`),
  'another encoding': setting('encoding', ['base64', 'hex', 'base64url'], (encoding) => `c.EncodingMode = '${encoding}'`),
  'another hash': setting('hash', hashes, (hash) => `c.HashAlgorithm = '${hash}'`),
  'a key in hex': { ...setting('key', newKeys, (key) => `c.SetEncodedKey('${key.toString('hex')}', 'hex')`), weight: 4 },
  'a key in bytes': setting('key', newKeys, (key) => `(c.KeyLength = ${key.length * 8}, c.SecretKey = ${literal(key)})`),
  'a key of a password': {
    make: (random, view) => ({
      text: `(c.KeyLength = ${random.pick(keySizes(view)) * 8}, c.SetSecretKeyViaPassword('pw'), c.SecretKey)`,
      then: (now, key) => Object.assign(now, { key, keyOfPassword: key }),
    }),
  },
  'a key that is none': setting('key', [null], () => "c.SetEncodedKey('no key', 'hex')"),
  'another IV': setting('iv', [Buffer.alloc(16, 1), Buffer.alloc(12, 2)], (iv) => `c.SetEncodedIV('${iv.toString('hex')}', 'hex')`),
  'a random IV': { make: () => ({ text: '(c.RandomizeIV(), c.IV)', then: (view, iv) => { view.iv = iv; } }) },

  'encrypt bytes': encrypts((value) => `[c.EncryptBytes(bytes(${value})), tag(c)]`),
  'encrypt a text': encrypts((value) => `[c.EncryptString(${value}), tag(c)]`),
  'encrypt into text': encrypts((value) => `[decoded(c.EncryptStringENC(${value})), tag(c)]`),
  'encrypt in pieces': encrypts((value, random) => `[inPieces(c, 'EncryptBytes', bytes(${value}), ${pieces(random)}), tag(c)]`),
  'encrypt a stream': encrypts((value) => `[stream(c, 'EncryptStream', bytes(${value})), tag(c)]`),
  'encrypt a file': encrypts((value) => `[file(c, 'QxEncryptFile', bytes(${value})), tag(c)]`),
  'encrypt with a file between': encrypts((value) => `[around(c, bytes(${value}), () => file(c, 'QxEncryptFile', bytes('x'))), tag(c)]`),
  'encrypt a file with a busy progress function': encrypts((value) => `[busy(c, () => file(c, 'QxEncryptFile', bytes(${value}))), tag(c)]`),
  'decrypt a file with a busy progress function': decrypts((value) => `busy(c, () => file(c, 'QxDecryptFile', sealed(c, ${value})))`,
    (view) => view.mode !== 'aead'),
  'decrypt bytes': decrypts((value) => `c.DecryptBytes(sealed(c, ${value}))`),
  'decrypt a text': decrypts((value) => `c.DecryptString(sealed(c, ${value}))`),
  'decrypt encoded text': decrypts((value) => `c.DecryptStringENC(encoded(sealed(c, ${value})))`),
  'decrypt in pieces': decrypts((value, random) => `inPieces(c, 'DecryptBytes', sealed(c, ${value}), ${pieces(random)})`,
    (view) => view.mode !== 'aead'),
  'decrypt a stream': decrypts((value) => `stream(c, 'DecryptStream', sealed(c, ${value}))`, (view) => view.mode !== 'aead'),
  'decrypt what openssl enc has made': decrypts((value) => `c.DecryptBytes(salted(${value}))`,
    (view) => view.key === view.keyOfPassword && view.algorithm === 'aes' && !isAuthentic(view)),
  'begin a message, and leave it': { when: isCipher, make: (random) => ({
    text: `begin(c, '${random.pick(['EncryptBytes', 'DecryptBytes'])}', ${random.pick([5, 16, 100])})` }) },
  'a message that was altered': {
    when: (view) => isCipher(view) && (hasPadding(view) || isAuthentic(view)),
    make: () => ({
      text: "c.DecryptBytes(Buffer.from('altered')).length",
      then: (view, length) => { if (length) view.fault ??= 'altered'; },
    }),
  },
  'a file that is missing': { make: () => ({ text: "c.QxEncryptFile('/missing', '/missing too')" }) },

  'hash a text': checked('hash', (value) => `c.HashString(${value})`, (result, value, view) =>
    equal(result, crypto.createHash(view.hash).update(toBytes(value, view)).digest())),
  'hash in pieces': checked('hash', (value) => `(c.HashBeginString(${value}), c.HashMoreString('ö'), c.HashFinal())`,
    (result, value, view) => equal(result, crypto.createHash(view.hash).update(toBytes(`${value}ö`, view)).digest())),
  authenticate: checked('code', (value) => `(c.SetMacKeyString('schlüssel'), decoded(c.MacStringENC(${value})))`,
    (result, value, view) =>
      equal(result, crypto.createHmac(view.hash, toBytes('schlüssel', view)).update(toBytes(value, view)).digest())),

  'PSS or not': setting('pss', ['RSASSA-PSS', 'PKCS1-V1_5'], (name) => `c.SigningAlg = '${name}'`),
  'OAEP or not': setting('oaep', [true, false], (on) => `c.OaepPadding = ${on}`),
  'another signer': setting('signer', people, (name) => `c.SetSigningCert(certs.${name})`),
  'another partner': setting('partner', people, (name) => `c.SetVerifyCert(certs.${name})`),
  'another recipient': setting('recipient', people, (name) => `c.SetEncryptCert(certs.${name})`),
  'another reader': setting('reader', people, (name) => `c.SetDecryptCert(certs.${name})`),
  'keys from a PFX file': setting('keyOwner', people, (name) => `c.AddPfxSourceData(pfx.${name}, 'pw')`),
  'a signer whose key is in a PFX file': {
    when: (view) => view.keyOwner,
    make: (random, view) => ({
      text: `c.SetSigningCert(withoutKey('${view.keyOwner}'))`,
      then: (now) => { now.signer = now.keyOwner; },
    }),
  },
  sign: checked('signed', (value) => `signerOf(c.OpaqueSignString(${value}), bytes(${value}))`,
    (result, value, view) => result === view.signer, canSign),
  'sign beside': checked('signed beside', (value) => `signerOf(c.SignString(${value}), bytes(${value}), true)`,
    (result, value, view) => result === view.signer, canSign),
  verify: {
    weight: 3,
    make(random) {
      const name = random.pick(people);
      return {
        text: `[c.OpaqueVerifyBytes(messages.${name}).toString(), c.NumSignerCerts > 0 && c.GetSignerCert(0)?.SubjectCN]`,
        then(view, [content, signer]) {
          const isExpected = !view.partner || view.partner === name;
          if (content !== (isExpected ? `from ${name}` : '') || (isExpected && signer !== name)) view.fault ??= 'verified';
        },
      };
    },
  },
  'encrypt for a partner': checked('for a partner', (value) => `opened(forPartners(c, () => c.EncryptString(${value})))`,
    (result, value, view) => equal(result, toBytes(value, view)), (view) => view.recipient),
  'read from a partner': {
    weight: 2,
    when: (view) => view.reader || view.keyOwner,
    make: () => ({
      text: 'forPartners(c, () => c.DecryptString(letter()))',
      then: (view, text) => { if (text !== 'for you') view.fault ??= 'from a partner'; },
    }),
  },
};

module.exports = {
  steps,
  // People with a certificate each, and a message that each has signed.
  async open() {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tolvane-sequences-'));
    const openssl = (args, input) => execFileSync('openssl', args.split(' '), { cwd: folder, input, stdio: 'pipe' });
    const world = { folder, certs: {}, messages: {}, pfx: {}, openssl, close: () => fs.rmSync(folder, { recursive: true }) };
    for (const name of people) {
      openssl(`req -x509 -newkey rsa:2048 -nodes -keyout ${name}.key -subj /CN=${name} -days 900 -out ${name}.crt`);
      world.messages[name] = openssl(`cms -sign -nodetach -binary -outform DER -signer ${name}.crt -inkey ${name}.key`, `from ${name}`);
      world.pfx[name] = openssl(`pkcs12 -export -inkey ${name}.key -in ${name}.crt -passout pass:pw`);
      world.certs[name] = new tolvane.Cert();
      world.certs[name].LoadPfxData(world.pfx[name], 'pw');
    }
    return world;
  },
  async begin({ folder, certs, messages, pfx, openssl }) {
    const view = {
      algorithm: 'aes', mode: 'cbc', key: Buffer.alloc(32, 7), iv: Buffer.alloc(16), charset: 'utf-8', encoding: 'base64', hash: 'sha256',
    };
    const [input, output] = ['in', 'out'].map((name) => path.join(folder, name));
    const names = {
      c: new tolvane.Crypt2(), texts, certs, messages, pfx,
      bytes: (text) => toBytes(text, view),
      encoded: (data) => data.toString(view.encoding),
      decoded: (text) => Buffer.from(text ?? '', view.encoding),
      tag: (c) => Buffer.from(c.GetEncodedAuthTag('hex') ?? '', 'hex'),
      salted: (text) => saltedWith(view, toBytes(text, view)),
      sealed(c, text) {
        const { bytes, tag } = encrypted(view, toBytes(text, view));
        if (tag.length) c.SetEncodedAuthTag(tag.toString('hex'), 'hex');
        return bytes;
      },
      inPieces(c, method, data, smallest) {
        const size = Math.max(smallest, data.length >> 8);
        const parts = [];
        for (let from = 0; from === 0 || from < data.length; from += size) {
          c.FirstChunk = from === 0;
          c.LastChunk = from + size >= data.length;
          parts.push(c[method](data.subarray(from, from + size)));
        }
        c.FirstChunk = c.LastChunk = true;
        return Buffer.concat(parts);
      },
      around(c, data, other) {
        c.LastChunk = false;
        const begun = c.EncryptBytes(data.subarray(0, 20));
        c.FirstChunk = c.LastChunk = true;
        other();
        c.FirstChunk = false;
        const rest = c.EncryptBytes(data.subarray(20));
        c.FirstChunk = true;
        return Buffer.concat([begun, rest]);
      },
      busy(c, call) {
        c.PercentDone = () => { c.EncryptString('told'); };
        const result = call();
        c.PercentDone = null;
        return result;
      },
      begin(c, method, size) {
        c.LastChunk = false;
        c[method](Buffer.alloc(size));
        c.LastChunk = true;
      },
      stream(c, method, data) {
        const stream = new tolvane.Stream();
        stream.SetSourceBytes(data);
        stream.SinkFile = output;
        return c[method](stream) && fs.readFileSync(output);
      },
      file(c, method, data) {
        fs.writeFileSync(input, data);
        return c[method](input, output) && fs.readFileSync(output);
      },
      signerOf(message, data, isBeside) {
        fs.writeFileSync(input, data);
        const document = isBeside ? `-content ${input} ` : '';
        const content = openssl(`cms -verify -noverify -binary -inform DER ${document}-signer ${output}`, message);
        return content.equals(data) && new crypto.X509Certificate(fs.readFileSync(output)).subject.slice(3);
      },
      forPartners(c, call) {
        c.CryptAlgorithm = 'pki';
        const result = call();
        c.CryptAlgorithm = view.algorithm;
        return result;
      },
      opened: (message) => openssl(`cms -decrypt -binary -inform DER -inkey ${view.recipient}.key -recip ${view.recipient}.crt`, message),
      withoutKey(name) {
        const cert = new tolvane.Cert();
        cert.LoadFromFile(path.join(folder, `${name}.crt`));
        return cert;
      },
      letter: () => openssl(`cms -encrypt -aes256 -binary -outform DER ${view.reader ?? view.keyOwner}.crt`, toBytes('for you', view)),
    };
    Object.assign(names.c, { Charset: 'utf-8', HashAlgorithm: 'sha256' });
    names.c.SetEncodedAad(aad, 'ansi');
    names.c.SetEncodedIV(view.iv.toString('hex'), 'hex');
    names.c.SetEncodedKey(view.key.toString('hex'), 'hex');
    return { names, view };
  },
  judge: async ({ view }) => (view.fault ? [view.fault] : []),
};
