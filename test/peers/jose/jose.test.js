'use strict';
// Tokens of every algorithm and form, exchanged with the package jose.
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const jose = require('jose');
const { tolvane, must } = require('../../support.js');
const { BinData, Jwe, Jws, Jwt, JsonObject, PrivateKey, PublicKey, StringBuilder } = tolvane;

const text = 'Zwölf Boxkämpfer jagen Viktor quer über den Sylter Deich. '.repeat(20);
const b64 = (bytes) => Buffer.from(bytes).toString('base64url');
const json = (value) => {
  const object = new JsonObject();
  must(object, 'Load', JSON.stringify(value));
  return object;
};
const keyPair = (type, options) => {
  const pair = crypto.generateKeyPairSync(type, options);
  const ours = { privateKey: new PrivateKey(), publicKey: new PublicKey() };
  must(ours.privateKey, 'LoadPem', pair.privateKey.export({ type: 'pkcs8', format: 'pem' }));
  must(ours.publicKey, 'LoadFromString', pair.publicKey.export({ type: 'spki', format: 'pem' }));
  return { ...pair, ours };
};
const rsa = keyPair('rsa', { modulusLength: 2048 });
const signers = { HS256: crypto.randomBytes(32), HS384: crypto.randomBytes(48), HS512: crypto.randomBytes(64) };
for (const [alg, namedCurve] of [['ES256', 'P-256'], ['ES384', 'P-384'], ['ES512', 'P-521']]) signers[alg] = keyPair('ec', { namedCurve });
for (const alg of ['RS256', 'RS384', 'RS512', 'PS256', 'PS384', 'PS512']) signers[alg] = rsa;
const algs = Object.keys(signers);

function giveKey(jws, index, key) {
  if (!key.ours) return must(jws, 'SetMacKey', index, key.toString('hex'), 'hex');
  must(jws, 'SetPrivateKey', index, key.ours.privateKey);
  return must(jws, 'SetPublicKey', index, key.ours.publicKey);
}

test('one signature in the compact form', async () => {
  for (const alg of algs) {
    const key = signers[alg], jws = new Jws();
    giveKey(jws, 0, key);
    must(jws, 'SetProtectedHeader', 0, json({ alg, kid: 'ü' }));
    must(jws, 'SetPayload', text, 'utf-8', false);
    const read = await jose.compactVerify(must(jws, 'CreateJws'), key.publicKey || key);
    assert.deepStrictEqual([Buffer.from(read.payload).toString(), read.protectedHeader], [text, { alg, kid: 'ü' }]);
    must(jws, 'LoadJws', await new jose.CompactSign(Buffer.from(text)).setProtectedHeader({ alg }).sign(key.privateKey || key));
    assert.strictEqual(jws.Validate(0), 1, alg);
  }
});

test('many signatures in the general form', async () => {
  const writer = new Jws(), reader = new Jws();
  const general = new jose.GeneralSign(Buffer.from(text));
  must(writer, 'SetPayload', text, 'utf-8', false);
  algs.forEach((alg, i) => {
    giveKey(writer, i, signers[alg]);
    giveKey(reader, i, signers[alg]);
    must(writer, 'SetProtectedHeader', i, json({ alg }));
    general.addSignature(signers[alg].privateKey || signers[alg]).setProtectedHeader({ alg }).setUnprotectedHeader({ kid: alg });
  });
  must(reader, 'LoadJws', JSON.stringify(await general.sign()));
  const written = JSON.parse(must(writer, 'CreateJws'));
  for (const [i, alg] of algs.entries()) {
    assert.strictEqual(reader.Validate(i), 1, alg);
    const one = { payload: written.payload, signatures: [written.signatures[i]] };
    const read = await jose.generalVerify(one, signers[alg].publicKey || signers[alg]);
    assert.strictEqual(Buffer.from(read.payload).toString(), text);
  }
});

test('tokens', async () => {
  const jwt = new Jwt();
  const claims = JSON.stringify({ sub: 'joe', exp: jwt.GenNumericDate(60) });
  for (const alg of algs.filter((alg) => !alg.startsWith('PS'))) {
    const key = signers[alg], password = key.ours ? null : key.toString('hex');
    const token = key.ours ? must(jwt, 'CreateJwtPk', alg, claims, key.ours.privateKey) : must(jwt, 'CreateJwt', alg, claims, password);
    assert.strictEqual((await jose.jwtVerify(token, key.publicKey || Buffer.from(password))).payload.sub, 'joe');
    const theirs = await new jose.SignJWT({ a: 1 }).setProtectedHeader({ alg }).sign(key.privateKey || Buffer.from(password));
    if (key.ours) must(jwt, 'VerifyJwtPk', theirs, key.ours.publicKey);
    else must(jwt, 'VerifyJwt', theirs, password);
  }
});

// What each way to manage keys needs: the peer's key, how ours is set, and more header parameters.
const keyBytes = { 'A128CBC-HS256': 32, 'A192CBC-HS384': 48, 'A256CBC-HS512': 64, A128GCM: 16, A192GCM: 24, A256GCM: 32 };
const encs = Object.keys(keyBytes);
const wrapping = (bytes, more) => {
  const key = crypto.randomBytes(bytes);
  return { theirs: key, set: (jwe, i = 0) => must(jwe, 'SetWrappingKey', i, b64(key), 'base64url'), more };
};
const managers = { dir: (enc) => wrapping(keyBytes[enc]) };
for (const bits of [128, 192, 256]) {
  managers[`A${bits}KW`] = () => wrapping(bits / 8);
  managers[`A${bits}GCMKW`] = () => wrapping(bits / 8, { iv: b64(crypto.randomBytes(12)) });
}
for (const alg of ['RSA-OAEP', 'RSA-OAEP-256', 'RSA-OAEP-384', 'RSA-OAEP-512']) {
  managers[alg] = () => ({ theirs: rsa, set: (jwe, i = 0) => {
    must(jwe, 'SetPublicKey', i, rsa.ours.publicKey);
    must(jwe, 'SetPrivateKey', i, rsa.ours.privateKey);
  } });
}
for (const alg of ['PBES2-HS256+A128KW', 'PBES2-HS384+A192KW', 'PBES2-HS512+A256KW']) {
  managers[alg] = () => ({ theirs: Buffer.from('Paßwort'), set: (jwe, i = 0) => must(jwe, 'SetPassword', i, 'Paßwort'),
    more: { p2s: b64(crypto.randomBytes(16)), p2c: 1000 } });
}

test('encryption with every algorithm', async () => {
  const others = Object.keys(managers).slice(1);
  const rows = [...encs.map((enc) => ['dir', enc, enc.endsWith('6') ? '' : text]), ...others.map((alg, i) => [alg, encs[i % 6], text])];
  for (const [alg, enc, content] of rows) {
    const { theirs, set, more } = managers[alg](enc);
    const jwe = new Jwe();
    set(jwe);
    must(jwe, 'SetProtectedHeader', json({ alg, enc, ...more }));
    const written = must(jwe, 'Encrypt', content, 'utf-8');
    if (alg.startsWith('PBES2')) { // what others write is read, but others do not read this
      must(jwe, 'LoadJwe', written);
      assert.strictEqual(must(jwe, 'Decrypt', 0, 'utf-8'), content);
    } else {
      assert.strictEqual(Buffer.from((await jose.compactDecrypt(written, theirs.privateKey || theirs)).plaintext).toString(), content);
    }
    const encrypt = new jose.CompactEncrypt(Buffer.from(content)).setProtectedHeader({ alg, enc });
    must(jwe, 'LoadJwe', await encrypt.encrypt(theirs.publicKey || theirs));
    assert.strictEqual(must(jwe, 'Decrypt', 0, 'utf-8'), content, `${alg} ${enc}`);
  }
});

test('several recipients, additional data, and the JSON forms', async () => {
  const chosen = ['RSA-OAEP-256', 'A128KW', 'A256GCMKW'];
  const jwe = new Jwe();
  must(jwe, 'SetProtectedHeader', json({ enc: 'A256GCM' }));
  must(jwe, 'SetUnprotectedHeader', json({ app: 'x' }));
  must(jwe, 'SetAad', 'seen by all', 'utf-8');
  const parts = chosen.map((alg, i) => {
    const manager = managers[alg]('A256GCM');
    manager.set(jwe, i);
    must(jwe, 'SetRecipientHeader', i, json({ alg, kid: `k${i}`, ...manager.more }));
    return manager;
  });
  const content = new BinData(), out = new StringBuilder();
  must(content, 'AppendEncoded', Buffer.from(text).toString('hex'), 'hex');
  must(jwe, 'EncryptBd', content, out);
  const written = JSON.parse(out.GetAsString());
  for (const [i, { theirs }] of parts.entries()) {
    const one = { ...written, recipients: [written.recipients[i]] };
    assert.strictEqual(Buffer.from((await jose.generalDecrypt(one, theirs.privateKey || theirs)).plaintext).toString(), text);
  }

  const general = new jose.GeneralEncrypt(Buffer.from(text)).setProtectedHeader({ enc: 'A256CBC-HS512' })
    .setAdditionalAuthenticatedData(Buffer.from('seen by all'));
  parts.forEach(({ theirs }, i) => general.addRecipient(theirs.publicKey || theirs).setUnprotectedHeader({ alg: chosen[i], kid: `k${i}` }));
  const theirs = await general.encrypt();
  const reader = new Jwe();
  must(reader, 'LoadJwe', JSON.stringify(theirs));
  assert.strictEqual(reader.NumRecipients, 3);
  parts.forEach(({ set }, i) => {
    assert.strictEqual(reader.FindRecipient('kid', `K${i}`, false), i);
    assert.strictEqual(reader.Decrypt(i, 'utf-8'), null);
    set(reader, i);
    assert.strictEqual(must(reader, 'Decrypt', i, 'utf-8'), text);
  });
  must(reader, 'LoadJwe', JSON.stringify({ ...theirs, aad: b64('changed') }));
  assert.strictEqual(reader.Decrypt(0, 'utf-8'), null);

  // The flattened form, with a direct key: it has no encrypted key.
  const flat = new Jwe(), direct = managers.dir('A128GCM');
  direct.set(flat);
  flat.PreferCompact = false;
  must(flat, 'SetProtectedHeader', json({ alg: 'dir', enc: 'A128GCM' }));
  const read = await jose.flattenedDecrypt(JSON.parse(must(flat, 'Encrypt', text, 'utf-8')), direct.theirs);
  assert.strictEqual(Buffer.from(read.plaintext).toString(), text);
  const named = await new jose.FlattenedEncrypt(Buffer.from(text)).setProtectedHeader({ alg: 'dir' })
    .setUnprotectedHeader({ enc: 'A128GCM' }).encrypt(direct.theirs);
  must(flat, 'LoadJwe', JSON.stringify(named));
  assert.strictEqual(must(flat, 'Decrypt', 0, 'utf-8'), text);
});
