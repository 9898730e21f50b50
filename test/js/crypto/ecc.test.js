'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const { test } = require('node:test');
const { tolvane, must, newKey } = require('../../support');

const ecc = new tolvane.Ecc();
const prng = new tolvane.Prng();
const text = Buffer.from('a message');
const hashOf = (name) => crypto.createHash(name).update(text).digest('hex');

function publicKeyOf(nodeKey) {
  const key = new tolvane.PublicKey();
  must(key, 'LoadFromString', nodeKey.export({ type: 'spki', format: 'pem' }));
  return key;
}

for (const namedCurve of ['prime192v1', 'prime256v1', 'secp384r1', 'secp521r1', 'secp256k1']) {
  test(`${namedCurve}: signatures and secrets go both ways with Node.js`, () => {
    const ours = must(ecc, 'GenEccKey', ` ${namedCurve.toUpperCase()} `, prng);
    const oursInNode = crypto.createPublicKey(must(ours, 'GetPkcs8Pem'));
    const theirs = crypto.generateKeyPairSync('ec', { namedCurve });
    const theirPublic = publicKeyOf(theirs.publicKey);

    for (const name of ['sha1', 'sha256', 'sha512']) {
      if (namedCurve !== 'secp256k1' || name === 'sha256') {
        const signature = must(ecc, 'SignHashENC', hashOf(name), 'hex', ours, prng);
        assert.ok(crypto.verify(name, text, oursInNode, Buffer.from(signature, 'hex')), name);
        assert.strictEqual(ecc.VerifyHashENC(hashOf(name), signature, 'hex', theirPublic), 0);
      }
      for (const dsaEncoding of ['der', 'ieee-p1363']) {
        const theirSignature = crypto.sign(name, text, { key: theirs.privateKey, dsaEncoding }).toString('hex');
        assert.strictEqual(ecc.VerifyHashENC(hashOf(name), theirSignature, 'hex', theirPublic), 1, name);
      }
    }
    assert.strictEqual(must(ecc, 'SharedSecretENC', ours, theirPublic, 'base64'),
      crypto.diffieHellman({ privateKey: theirs.privateKey, publicKey: oursInNode }).toString('base64'));
  });
}

// The sums of a multiplication meet equal or opposite points next to the order, and carries are rare elsewhere.
for (const [namedCurve, order] of [
  ['prime256v1', 'ffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551'],
  ['secp384r1', `${'f'.repeat(48)}c7634d81f4372ddf581a0db248b0a77aecec196accc52973`],
  ['secp521r1', `01${'f'.repeat(63)}a51868783bf2f966b7fcc0148f709a5d03bb5c9b8899c47aebb6fb71e91386409`],
  ['secp256k1', 'fffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364141'],
]) {
  test(`${namedCurve}: points and secrets of special and random numbers are those of Node.js`, () => {
    const n = BigInt(`0x${order}`);
    const numbers = [1n, 2n, 3n, n / 2n, n / 2n + 1n, n - 3n, n - 2n, n - 1n];
    for (let i = 0; i < 25; i++) numbers.push((BigInt(`0x${crypto.randomBytes(70).toString('hex')}`) % (n - 1n)) + 1n);
    const peer = crypto.createPublicKey(newKey('ec', { namedCurve }));
    const pointOf = ({ x, y }) => Buffer.concat([Buffer.from([4]), ...[x, y].map((c) => Buffer.from(c, 'base64url'))]);
    const peerPoint = pointOf(peer.export({ format: 'jwk' }));
    for (const number of numbers) {
      const k = number.toString(16).padStart(order.length, '0');
      const ours = must(ecc, 'GenEccKey2', namedCurve, k, 'hex');
      const theirs = crypto.createECDH(namedCurve);
      theirs.setPrivateKey(k, 'hex');
      assert.deepStrictEqual(pointOf(JSON.parse(ours.GetJwk())), theirs.getPublicKey(), k);
      assert.strictEqual(must(ecc, 'SharedSecretENC', ours, publicKeyOf(peer), 'base64'),
        theirs.computeSecret(peerPoint, null, 'base64'), k);
    }
  });
}

test('keys go through their text forms', () => {
  // x begins with a zero byte on P-256.
  for (const [curve, k] of [['P-256', '017B'], ['P-384', '02'], ['P-521', '03'], ['secp256k1', '04']]) {
    const key = must(ecc, 'GenEccKey2', curve, k, 'hex');
    const jwk = crypto.createPrivateKey(must(key, 'GetPkcs1Pem')).export({ format: 'jwk' });
    assert.strictEqual(key.GetJwk(), JSON.stringify({ kty: 'EC', crv: curve, x: jwk.x, y: jwk.y, d: jwk.d }));
    for (const [load, form] of [['LoadJwk', key.GetJwk()], ['LoadXml', key.GetXml()]]) {
      const loaded = new tolvane.PrivateKey();
      must(loaded, load, form);
      assert.strictEqual(loaded.GetPkcs8Pem(), key.GetPkcs8Pem());
    }
    const publicKey = key.GetPublicKey();
    const spelledOut = crypto.createPublicKey(must(publicKey, 'GetPem', false));
    assert.strictEqual(ecc.VerifyHashENC(hashOf('sha256'), ecc.SignHashENC(hashOf('sha256'), 'hex', key, prng), 'hex',
      publicKeyOf(spelledOut)), 1);
    const point = Buffer.concat([Buffer.from([4]), ...[jwk.x, jwk.y].map((c) => Buffer.from(c, 'base64url'))]);
    const oid = { 'P-256': '1.2.840.10045.3.1.7', 'P-384': '1.3.132.0.34', 'P-521': '1.3.132.0.35' }[curve] ?? '1.3.132.0.10';
    const signatureForm = `<d:ECKeyValue xmlns:d="urn:x"><d:NamedCurve URI="urn:oid:${oid}"/>` +
      `<d:PublicKey>${point.toString('base64')}</d:PublicKey></d:ECKeyValue>`;
    for (const form of [publicKey.GetXml(), publicKey.GetJwk(), signatureForm]) {
      const loaded = new tolvane.PublicKey();
      must(loaded, 'LoadFromString', form);
      assert.strictEqual(loaded.GetPem(true), publicKey.GetPem(true));
    }
  }
});

test('failures say what was wrong', () => {
  const [p256, p384, k1] = ['p-256', 'nistp384', '1.3.132.0.10'].map((curve) => must(ecc, 'GenEccKey', curve, prng));
  const rsa = publicKeyOf(crypto.generateKeyPairSync('rsa', { modulusLength: 512 }).publicKey);
  const hash = hashOf('sha256');
  for (const [method, args, error] of [
    ['GenEccKey', ['P-224', prng], 'Unsupported ECC curve..'],
    ['GenEccKey2', ['P-256', '00', 'hex'], 'is 0 modulo'],
    ['SharedSecretENC', [p256, p384.GetPublicKey(), 'hex'], 'ECC curves are different'],
    ['SharedSecretENC', [p256, rsa, 'hex'], 'One or both keys are not ECC keys.'],
    ['SignHashENC', [hashOf('sha1'), 'hex', k1, prng], 'secp256k1 must use SHA256'],
    ['SignHashENC', ['', 'hex', p256, prng], 'Invalid encoded hash.'],
    ['SignHashENC', [hash, 'hex', new tolvane.PrivateKey(), prng], 'Private key is invalid.'],
    ['VerifyHashENC', [hash, '3000', 'hex', p256.GetPublicKey()], 'Error in verifying hash.'],
    ['VerifyHashENC', [hash, '', 'hex', p256.GetPublicKey()], 'Invalid encoded signature.'],
    ['VerifyHashENC', [hash, '3000', 'hex', rsa], 'The public key is not an ECC key.'],
  ]) {
    const isCheck = method === 'VerifyHashENC';
    assert.deepStrictEqual([ecc[method](...args), ecc.LastMethodSuccess], isCheck ? [-1, true] : [null, false], error);
    assert.ok(ecc.LastErrorText.includes(error), ecc.LastErrorText);
  }
});
