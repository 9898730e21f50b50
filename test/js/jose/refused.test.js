'use strict';
// What a check of a token must never let through. The forged tokens are made with node:crypto.
const test = require('node:test');
const assert = require('node:assert');
const crypto = require('node:crypto');
const { tolvane, must, newKey } = require('../../support.js');
const { Jws, Jwt, PublicKey } = tolvane;

const b64 = (data) => Buffer.from(data).toString('base64url');
const part = (header) => b64(JSON.stringify(header)) + '.' + b64('{"sub":"joe"}');
const mac = (text, key) => crypto.createHmac('sha256', key).update(text).digest();
const token = (header, sign) => {
  const text = part(header);
  return `${text}.${b64(sign(text))}`;
};
const publicKey = (pem) => {
  const key = new PublicKey();
  must(key, 'LoadFromString', pem);
  return key;
};

const pem = { type: 'spki', format: 'pem' };
const rsa = crypto.generateKeyPairSync('rsa', { modulusLength: 2048 });
const ec = crypto.generateKeyPairSync('ec', { namedCurve: 'P-256' });
const rsaPem = rsa.publicKey.export(pem), ecPem = ec.publicKey.export(pem);
const rs256 = (text) => crypto.sign('sha256', text, rsa.privateKey);
const es256 = (text) => crypto.sign('sha256', text, { key: ec.privateKey, dsaEncoding: 'ieee-p1363' });
const hs256 = (text) => mac(text, 'secret');

// Each row: what, the token, the password or public key, and what Jws.Validate may say.
const refused = [
  ['alg none', token({ alg: 'none' }, () => ''), 'secret', [-1]],
  ['alg None with a signature', token({ alg: ' NonE' }, hs256), 'secret', [-1]],
  ['alg none for a public key', token({ alg: 'none' }, () => ''), rsaPem, [-1]],
  ['an alg that nobody knows', token({ alg: 'HS999' }, hs256), 'secret', [-1]],
  ['no alg', token({ typ: 'JWT' }, hs256), 'secret', [-1]],
  ['a MAC for a public key', token({ alg: 'HS256' }, (t) => mac(t, rsaPem)), rsaPem, [-1]],
  ...[JSON.stringify(rsa.publicKey.export({ format: 'jwk' })), rsa.publicKey.export({ type: 'spki', format: 'der' }).toString('base64')]
    .map((listed) => ['a MAC for a public key as providers list it', token({ alg: 'HS256' }, (t) => mac(t, listed)), listed, [-1]]),
  ['an empty password', token({ alg: 'HS256' }, (t) => mac(t, '')), '', [-1]],
  ['a critical extension', token({ alg: 'HS256', crit: ['exp'], exp: 1 }, hs256), 'secret', [-1]],
  ['an empty list of critical extensions', token({ alg: 'RS256', crit: [] }, rs256), rsaPem, [-1]],
  ['no MAC', token({ alg: 'HS256' }, () => ''), 'secret', [0]],
  ['a cut MAC', token({ alg: 'HS256' }, (t) => hs256(t).subarray(0, 16)), 'secret', [0]],
  ['a longer MAC', token({ alg: 'HS256' }, (t) => Buffer.concat([hs256(t), Buffer.alloc(1)])), 'secret', [0]],
  ['a shorter RSA signature', token({ alg: 'RS256' }, (t) => rs256(t).subarray(1)), rsaPem, [0, -1]],
  ['a longer RSA signature', token({ alg: 'RS256' }, (t) => Buffer.concat([Buffer.alloc(1), rs256(t)])), rsaPem, [0, -1]],
  ['a reversed RSA signature', token({ alg: 'RS256' }, (t) => rs256(t).reverse()), rsaPem, [0, -1]],
  ['another hash', token({ alg: 'RS256' }, (t) => crypto.sign('sha512', t, rsa.privateKey)), rsaPem, [0, -1]],
  ['an ECDSA signature of zeros', token({ alg: 'ES256' }, () => Buffer.alloc(64)), ecPem, [-1]],
  ['a key inside the token', token({ alg: 'ES256', jwk: crypto.createPublicKey(newKey('ec', { namedCurve: 'P-256' }))
    .export({ format: 'jwk' }) }, (t) => es256(t).reverse()), ecPem, [0, -1]],
];

function check(text, key) {
  const jwt = new Jwt(), jws = new Jws();
  must(jws, 'LoadJws', text);
  if (key.startsWith('-----')) {
    const k = publicKey(key);
    must(jws, 'SetPublicKey', 0, k);
    return [jwt.VerifyJwtPk(text, k), jws.Validate(0)];
  }
  assert.strictEqual(jws.SetMacKey(0, key, 'utf-8'), key !== '');
  return [jwt.VerifyJwt(text, key), jws.Validate(0)];
}

test('tokens that a check refuses', () => {
  for (const [what, text, key, verdicts] of refused) {
    const [jwt, jws] = check(text, key);
    assert.strictEqual(jwt, false, what);
    assert.ok(verdicts.includes(jws), `${what}: ${jws}`);
  }
  // The same tokens without the fault pass.
  for (const [alg, sign, key] of [['HS256', hs256, 'secret'], ['RS256', rs256, rsaPem], ['ES256', es256, ecPem]]) {
    assert.deepStrictEqual(check(token({ alg }, sign), key), [true, 1], alg);
  }
});

test('the key of the last partner does not open a token of the next one', () => {
  const setters = { HS256: (jws) => jws.SetMacKey(0, 'secret', 'utf-8'), RS256: (jws) => jws.SetPublicKey(0, publicKey(rsaPem)) };
  const tokens = { HS256: token({ alg: 'HS256' }, hs256), RS256: token({ alg: 'RS256' }, rs256) };
  const jws = new Jws();
  const check = (alg) => must(jws, 'LoadJws', tokens[alg]) && jws.Validate(0);
  for (const set of Object.values(setters)) assert.ok(set(jws));
  assert.deepStrictEqual([check('HS256'), check('RS256')], [1, 1], 'two keys that were set for the same check');
  for (const [alg, other] of [['HS256', 'RS256'], ['RS256', 'HS256']]) {
    assert.ok(setters[alg](jws));
    assert.deepStrictEqual([check(alg), check(other)], [1, -1], alg);
  }
  assert.strictEqual(jws.SetPublicKey(0, new PublicKey()), false);
  assert.strictEqual(check('RS256'), -1);
});

test('the text of a public key is no password', () => {
  const certificate = '-----BEGIN CERTIFICATE-----\nMIIB\n-----END CERTIFICATE-----\n';
  for (const key of [rsaPem, ecPem, '\n' + rsaPem, certificate]) {
    const text = token({ alg: 'HS256' }, (t) => mac(t, key));
    assert.strictEqual(new Jwt().VerifyJwt(text, key), false);
    const jws = new Jws();
    must(jws, 'SetMacKey', 0, b64(key), 'base64url');
    must(jws, 'LoadJws', text);
    assert.strictEqual(jws.Validate(0), -1);
  }
  const text = must(new Jwt(), 'CreateJwt', 'HS256', '{}', rsaPem); // creating stays possible
  assert.ok(text);
});

test('a critical extension in the open header', () => {
  const header = b64('{"alg":"HS256"}'), payload = b64('x');
  const jws = new Jws();
  must(jws, 'SetMacKey', 0, 'secret', 'utf-8');
  for (const [open, verdict] of [[{ crit: ['b64'] }, -1], [{ kid: '1' }, 1]]) {
    must(jws, 'LoadJws', JSON.stringify({ payload, protected: header, header: open, signature: b64(hs256(`${header}.${payload}`)) }));
    assert.strictEqual(jws.Validate(0), verdict);
  }
});
