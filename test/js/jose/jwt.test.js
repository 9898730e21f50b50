'use strict';
const test = require('node:test');
const assert = require('node:assert');
const { tolvane, must, newKey } = require('../../support.js');
const { Jwt, PrivateKey } = tolvane;

const b64 = (text) => Buffer.from(text).toString('base64url');
const unsigned = (claims) => `${b64('{"alg":"HS256"}')}.${b64(JSON.stringify(claims))}.`;

test('headers, and the texts that go into a token', () => {
  const jwt = new Jwt();
  const claims = '{ "sub" : "Jürgen",\n  "n" : 1.50 }';
  for (const [compact, header, headerOut, claimsOut] of [
    [true, 'HS384', '{"alg":"HS384","typ":"JWT"}', '{"sub":"Jürgen","n":1.50}'],
    [true, '{ "kid": "1", "alg": " hs512 " }', '{"kid":"1","alg":" hs512 "}', '{"sub":"Jürgen","n":1.50}'],
    [false, '{ "alg": "HS256" }', '{ "alg": "HS256" }', claims],
    [true, '{"typ":"JWT"}', '{"typ":"JWT"}', '{"sub":"Jürgen","n":1.50}'],
  ]) {
    jwt.AutoCompact = compact;
    const token = must(jwt, 'CreateJwt', header, claims, 'geheim');
    assert.deepStrictEqual([must(jwt, 'GetHeader', token), must(jwt, 'GetPayload', token)], [headerOut, claimsOut]);
    assert.strictEqual(jwt.VerifyJwt(token, 'geheim'), headerOut.includes('alg'), header);
    assert.strictEqual(jwt.VerifyJwt(token, 'Geheim'), false);
  }
});

test('what fails says why', () => {
  const key = new PrivateKey();
  must(key, 'LoadPem', require('node:crypto').generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey
    .export({ type: 'pkcs8', format: 'pem' }));
  const p384 = new PrivateKey();
  must(p384, 'LoadPem', newKey('ec', { namedCurve: 'P-384' }).export({ type: 'pkcs8', format: 'pem' }));
  for (const [method, args, reason] of [
    ['CreateJwt', ['hs256', '{}', 'x'], 'No top JSON object.'],
    ['CreateJwt', ['RS256', '{}', 'x'], 'invalidAlg: rs256'],
    ['CreateJwt', ['HS256', 'text', 'x'], 'No top JSON object.'],
    ['CreateJwt', ['HS256', '{"sub":"x",exp:1}', 'x'], 'a part of it would be lost'],
    ['CreateJwt', ['{"alg":"HS256",kid:1}', '{}', 'x'], 'a part of it would be lost'],
    ['CreateJwtPk', ['{"typ":"JWT"}', '{}', key], 'The alg in the JOSE header must be for ECC or RSA'],
    ['CreateJwtPk', ['{"alg":"PS256"}', '{}', key], 'The alg in the JOSE header must be for ECC or RSA'],
    ['CreateJwtPk', ['ES256', '{}', key], 'RSA key provided, but alg indicates ECC.'],
    ['CreateJwtPk', ['ES256', '{}', p384], "ECC private key's curve does not match the requested curve."],
    ['CreateJwtPk', ['RS256', '{}', new PrivateKey()], 'Private key is not RSA or ECC.'],
    ['GetPayload', ['a.b'], 'Failed to split JWT.  The number of parts was incorrect.  (Expected 3 parts)'],
    ['GetPayload', ['a.!.c'], 'Failed to base64url decode.'],
    ['VerifyJwt', ['a.b', 'x'], 'Failed to parse JWT'],
    ['VerifyJwt', ['e30.e30.', 'x'], 'Failed to get alg from JOSE header'],
    ['VerifyJwt', [must(new Jwt(), 'CreateJwt', 'HS256', '{}', 'x').replace('.e30.', '.e31.'), 'x'], 'JWT signature verification failed.'],
  ]) {
    const jwt = new Jwt();
    assert.ok(!jwt[method](...args), `${method} ${reason}`);
    assert.ok(jwt.LastErrorText.includes(reason), jwt.LastErrorText);
    assert.ok(!jwt.LastErrorText.includes('not found'), 'members that need not be there are no reason');
  }
  const jwt = new Jwt();
  jwt.VerifyJwt('sk_live_51Habcdefghijklmnop', 'x');
  assert.ok(!jwt.LastErrorText.includes('abcdefghijklmnop'), 'a secret of another kind stays out of the log');
});

test('times', () => {
  const jwt = new Jwt();
  const now = Math.floor(Date.now() / 1000);
  for (const offset of [-3600, 3e9]) assert.ok(Math.abs(jwt.GenNumericDate(offset) - offset - now) < 5);
  for (const [claims, leeway, valid] of [
    [{}, 0, true],
    [{ exp: now + 60, nbf: now - 60, iat: now + 999 }, 0, true],
    [{ exp: now - 60 }, 0, false],
    [{ exp: now - 60 }, 100, true],
    [{ nbf: now + 60 }, 0, false],
    [{ nbf: now + 60 }, 100, true],
    [{ exp: 4102444800 }, 0, true], // the year 2100
    [{ nbf: 4102444800 }, 0, false],
    [{ exp: now + 60.5 }, 0, true],
    [{ exp: String(now + 60) }, 0, true],
    [{ exp: 'never' }, 0, false],
    [{ exp: null }, 0, false],
    [{ exp: now + 60, nbf: 'inf' }, 0, false],
  ]) {
    assert.strictEqual(jwt.IsTimeValid(unsigned(claims), leeway), valid, JSON.stringify([claims, leeway]));
  }
});
