'use strict';
// One Jws and one Jwe whose payloads, headers and keys change, and that read tokens in between. What they make is checked
// by Node.js, or opened by a new object.
const crypto = require('node:crypto');
const tolvane = require('../..');
const { literal } = require('./machine');

const pem = (key) => key.export({ type: key.type === 'private' ? 'pkcs8' : 'spki', format: 'pem' });
const pairs = { RS256: crypto.generateKeyPairSync('rsa', { modulusLength: 2048 }), ES256: crypto.generateKeyPairSync('ec', { namedCurve: 'P-256' }) };
const macKeys = [Buffer.alloc(32, 1), Buffer.alloc(40, 2)];
const texts = ['hello', '', '{"größe": 5}', 'x'.repeat(3000)];

// How a token is encrypted, and how another object opens it.
const wrapped = (key) => ({ set: `e.SetWrappingKey(0, '${key}', 'hex')`, open: `o.SetWrappingKey(0, '${key}', 'hex')` });
const recipients = {
  A128KW: wrapped('01'.repeat(16)),
  A256GCMKW: wrapped('02'.repeat(32)),
  dir: wrapped('03'.repeat(16)),
  'RSA-OAEP': { set: "e.SetPublicKey(0, key('RS256').GetPublicKey())", open: "o.SetPrivateKey(0, key('RS256'))" },
  'PBES2-HS256+A128KW': { set: "e.SetPassword(0, 'pw')", open: "o.SetPassword(0, 'pw')", more: { p2c: 1000, p2s: 'c2FsdHNhbHQ' } },
};

function isSigned(alg, key, input, signature) {
  if (alg === 'HS256') return crypto.createHmac('sha256', macKeys[key]).update(input).digest('base64url') === signature;
  return crypto.verify('sha256', input, { key: pairs[alg].publicKey, dsaEncoding: 'ieee-p1363' }, Buffer.from(signature, 'base64url'));
}
const decoded = (text) => Buffer.from(text ?? '', 'base64url').toString();

// The signatures of a token in any of its forms, and its payload.
function partsOf(token) {
  if (!token.startsWith('{')) {
    const [header, payload, signature] = token.split('.');
    return { payload, signatures: [{ protected: header, signature }] };
  }
  const json = JSON.parse(token);
  return { payload: json.payload, signatures: json.signatures ?? [json] };
}

const steps = {
  'a signer': {
    weight: 4,
    make(random, view) {
      const index = random.below(Math.min(view.signers.length + 1, 2));
      const alg = random.pick(['HS256', 'RS256', 'ES256']);
      const signer = { alg, key: random.below(2), kid: random.pick([undefined, 'a', 'b']) };
      return {
        text: `[s.SetProtectedHeader(${index}, json(${literal({ alg, kid: signer.kid })})), ${alg === 'HS256' ? `s.SetMacKey(${index}, ${literal(macKeys[signer.key].toString('hex'))}, 'hex')`
          : `s.SetPrivateKey(${index}, key(${literal(alg)}))`}]`,
        then: (now) => { now.signers[index] = { ...now.signers[index], ...signer }; },
      };
    },
  },
  'an open header': {
    when: (view) => view.signers.length,
    make: (random, view) => {
      const [index, x] = [random.below(view.signers.length), random.pick(['1', '2'])];
      return { text: `s.SetUnprotectedHeader(${index}, json({ x: ${literal(x)} }))`, then: (now) => { now.signers[index] = { ...now.signers[index], x }; } };
    },
  },
  'a text': {
    weight: 3,
    make: (random) => {
      const [text, charset] = [random.pick(texts), random.pick(['utf-8', 'iso-8859-1'])];
      return { text: `s.SetPayload(${literal(text)}, '${charset}', false)`, then: (view) => { view.payload = Buffer.from(text, charset === 'utf-8' ? 'utf8' : 'latin1').toString('latin1'); } };
    },
  },
  bytes: { make: () => ({ text: 's.SetPayloadBd(bd(Buffer.from([0, 255, 10])))', then: (view) => { view.payload = '\0\xFF\n'; } }) },
  'a form': { make: (random) => ({ text: `(s.PreferCompact = ${random.chance(0.5)}, s.PreferFlattened = ${random.chance(0.5)})` }) },
  'a refused payload': { make: () => ({ text: "s.SetPayload('日本', 'no-such-charset', false)", then: (view) => { view.payload = null; } }) },
  sign: {
    weight: 4, when: (view) => view.signers.length && view.payload !== undefined,
    make: () => ({ text: 's.CreateJws()' }),
  },
  'a header for encrypting': {
    weight: 3,
    make: (random) => {
      const alg = random.pick(Object.keys(recipients));
      const header = { alg, enc: random.pick(['A128GCM', 'A128CBC-HS256']), zip: random.pick([undefined, 'DEF']), ...recipients[alg].more };
      if (alg === 'dir') header.enc = 'A128GCM';
      return { text: `[e.SetProtectedHeader(json(${literal(header)})), ${recipients[alg].set}]`, then: (view) => { view.alg = alg; } };
    },
  },
  'text that goes along': { make: (random) => ({ text: `e.SetAad(${literal(random.pick(['', 'aad']))}, 'utf-8')` }) },
  'another form': { make: (random) => ({ text: `(e.PreferCompact = ${random.chance(0.5)}, e.PreferFlattened = ${random.chance(0.5)})` }) },
  'read an encrypted token': {
    make: (random) => ({ text: `[e.LoadJwe(tokens[${random.below(2)}]), e.SetWrappingKey(0, ${literal('01'.repeat(16))}, 'hex'), e.Decrypt(0, 'utf-8')]`, then: (view) => { view.alg = undefined; } }),
  },
  encrypt: {
    weight: 4, when: (view) => view.alg,
    make: (random, view) => {
      const text = random.pick(texts);
      return { text: `((o, token) => [o.LoadJwe(token), ${recipients[view.alg].open}, o.Decrypt(0, 'utf-8')].at(-1))(new N.Jwe(), e.Encrypt(${literal(text)}, 'utf-8'))`, encrypted: text };
    },
  },
  // One reader for tokens of all kinds: only a signer's own key may pass.
  'whose token': {
    weight: 2,
    make: (random) => ({ text: `whose(${literal(random.pick(['HS256', 'RS256', 'ES256']))})`, whose: true }),
  },
  // Another object's token: reading it must not change what a third one makes.
  'check a token': { when: (view) => view.signers.length && view.payload !== undefined, make: () => ({ text: '((c) => [c.LoadJws(s.CreateJws()), c.GetPayload("utf-8")])(new N.Jws())' }) },
};

function faultsOf(token, view) {
  if (view.payload === null) return token === null ? [] : ['a token without its payload'];
  if (typeof token !== 'string') return ['no token'];
  const { payload, signatures } = partsOf(token);
  if (Buffer.from(payload, 'base64url').toString('latin1') !== view.payload) return ['the payload'];
  if (signatures.length !== view.signers.length) return ['the number of signatures'];
  return signatures.flatMap((found, i) => {
    const { alg, key, kid, x } = view.signers[i];
    const header = JSON.parse(decoded(found.protected));
    if (header.alg !== alg || header.kid !== kid) return ['a header'];
    if (token.startsWith('{') && found.header?.x !== x) return ['an open header'];
    return isSigned(alg, key, `${found.protected}.${payload}`, found.signature) ? [] : ['a signature'];
  });
}

module.exports = {
  open: async () => ({}),
  steps,
  async begin() {
    const names = {
      N: tolvane, s: new tolvane.Jws(), e: new tolvane.Jwe(),
      json: (value) => { const json = new tolvane.JsonObject(); json.Load(JSON.stringify(value)); return json; },
      bd: (bytes) => { const data = new tolvane.BinData(); data.AppendBinary(bytes); return data; },
      key: (alg) => { const key = new tolvane.PrivateKey(); key.LoadPem(pem(pairs[alg].privateKey)); return key; },
    };
    const { json, key } = names, reader = new tolvane.Jws();
    const isOf = (alg) => (alg === 'HS256' ? reader.SetMacKey(0, '00', 'hex') : reader.SetPublicKey(0, key(alg).GetPublicKey())) && reader.Validate(0) === 1;
    names.whose = (alg) => {
      const jws = new tolvane.Jws();
      jws.SetProtectedHeader(0, json({ alg }));
      if (alg === 'HS256') jws.SetMacKey(0, '00', 'hex'); else jws.SetPrivateKey(0, key(alg));
      reader.LoadJws(jws.CreateJws());
      return ['HS256', 'RS256', 'ES256'].filter(isOf).join() === alg;
    };
    names.tokens = ['', 'aad'].map((aad) => {
      const jwe = Object.assign(new tolvane.Jwe(), { PreferCompact: !aad });
      jwe.SetProtectedHeader(names.json({ alg: 'A128KW', enc: 'A128GCM' }));
      jwe.SetWrappingKey(0, '01'.repeat(16), 'hex');
      jwe.SetAad(aad, 'utf-8');
      return jwe.Encrypt('of somebody', 'utf-8');
    });
    return { names, view: { signers: [] } };
  },
  async judge({ steps, results, view }) {
    const last = steps.at(-1);
    if (last.whose) return results.at(-1) ? [] : ['the key of somebody else'];
    if (last.encrypted !== undefined) return results.at(-1) === last.encrypted ? [] : ['what was encrypted'];
    return last.name === 'sign' ? faultsOf(results.at(-1), view) : [];
  },
};
