'use strict';
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, must, run, scratch } = require('../../support');

const dir = scratch();
const text = Buffer.from('a message');
const numbersOf = (dsa) => [dsa.HexP, dsa.HexQ, dsa.HexG, dsa.HexY, dsa.HexX];

function loaded(method, ...args) {
  const dsa = new tolvane.Dsa();
  must(dsa, method, ...args);
  return dsa;
}

function exchangeSignatures(dsa) {
  const key = crypto.createPrivateKey(must(dsa, 'ToPem'));
  for (const name of ['sha1', 'sha256', 'sha512']) {
    dsa.Hash = crypto.createHash(name).update(text).digest();
    must(dsa, 'SignHash');
    assert.ok(crypto.verify(name, text, must(dsa, 'ToPublicPem'), dsa.Signature), name);

    const checker = loaded('FromPublicDer', dsa.ToPublicDer());
    must(checker, 'SetEncodedHash', 'hex', must(dsa, 'GetEncodedHash', 'hex'));
    must(checker, 'SetEncodedSignature', 'base64', crypto.sign(name, text, key).toString('base64'));
    must(checker, 'Verify');
    const raw = crypto.sign(name, text, { key, dsaEncoding: 'ieee-p1363' }).toString('hex');
    must(checker, 'SetEncodedSignatureRS', 'hex', raw.slice(0, raw.length / 2), raw.slice(raw.length / 2));
    must(checker, 'Verify');
    checker.Hash = Buffer.from('another hash');
    assert.ok(!checker.Verify() && checker.LastErrorText.includes('DSA signature is invalid.'));
  }
}

for (const qBits of [160, 224, 256]) {
  test(`our keys with a q of ${qBits} bits serve OpenSSL`, () => {
    const dsa = new tolvane.Dsa();
    dsa.GroupSize = qBits;
    must(dsa, 'GenKey', 1024);
    assert.deepStrictEqual([dsa.HexP.length, dsa.HexQ.length], [256, qBits / 4]);
    exchangeSignatures(dsa);
    const protectedPem = must(dsa, 'ToEncryptedPem', 'secret');
    const pkcs8 = run('openssl', ['pkey', '-passin', 'pass:secret'], { input: protectedPem }).toString();
    must(dsa, 'ToDerFile', dir('key.der'));
    assert.strictEqual(fs.statSync(dir('key.der')).mode & 0o777, 0o600);
    for (const [method, ...args] of [['FromPem', pkcs8], ['FromEncryptedPem', 'secret', protectedPem],
      ['FromDer', dsa.ToDer()], ['FromDerFile', dir('key.der')], ['FromXml', dsa.ToXml(false)],
      ['SetKeyExplicit', qBits / 8, dsa.HexP, dsa.HexQ, dsa.HexG, dsa.HexX]]) {
      assert.deepStrictEqual(numbersOf(loaded(method, ...args)), numbersOf(dsa), method);
    }
    must(dsa, 'ToPublicDerFile', dir('public.der'));
    for (const [method, ...args] of [['FromPublicPem', dsa.ToPublicPem()], ['FromPublicDerFile', dir('public.der')],
      ['FromXml', dsa.ToXml(true)], ['SetPubKeyExplicit', qBits / 8, ...numbersOf(dsa).slice(0, 4)]]) {
      const publicKey = loaded(method, ...args);
      assert.strictEqual(publicKey.ToPem(), dsa.ToPublicPem(), method);
      assert.strictEqual(publicKey.ToXml(false), null);
    }
  });
}

test('new keys in the parameters of OpenSSL', () => {
  run('openssl', ['genpkey', '-genparam', '-algorithm', 'DSA', '-pkeyopt', 'dsa_paramgen_bits:1024',
    '-pkeyopt', 'dsa_paramgen_q_bits:160', '-out', dir('p.pem')]);
  const pem = must(new tolvane.Dsa(), 'LoadText', dir('p.pem'));
  const der = Buffer.from(pem.replace(/-----.*/g, ''), 'base64');
  const theirs = loaded('FromPem', run('openssl', ['genpkey', '-paramfile', dir('p.pem')]).toString());
  assert.ok(theirs.VerifyKey());
  exchangeSignatures(theirs);
  for (const [method, source] of [['Pem', pem], ['PemFile', dir('p.pem')], ['Der', der], ['DerFile', dir('p.der', der)]]) {
    const dsa = loaded('GenKeyFromParams' + method, source);
    assert.strictEqual(dsa.HexP, theirs.HexP);
    assert.notStrictEqual(dsa.HexX, theirs.HexX);
    must(dsa, 'SaveText', dsa.ToPem(), dir('key.pem'));
    assert.match(run('openssl', ['pkey', '-check', '-noout', '-in', dir('key.pem')]).toString(), /is valid/);
  }
});

test('text files are read by their byte-order mark', () => {
  const dsa = new tolvane.Dsa();
  must(dsa, 'SaveText', 'é', dir('a.txt'));
  assert.strictEqual(fs.readFileSync(dir('a.txt'), 'utf8'), 'é');
  for (const bytes of [Buffer.from('é'), Buffer.from('\ufeffé'), Buffer.from('\ufeffé', 'utf16le')]) {
    assert.strictEqual(dsa.LoadText(dir('b.txt', bytes)), 'é');
  }
});

test('failures say what was wrong', () => {
  const good = loaded('GenKey', 512);
  const [p, q, g, , x] = numbersOf(good);
  const dsa = new tolvane.Dsa();
  for (const [object, method, args, error] of [
    [good, 'SignHash', [], 'No hash has been set.'],
    [dsa, 'GenKey', [160], 'Invalid group size / modulus size'],
    [dsa, 'GenKey', [-8], 'Invalid group size / modulus size'],
    [dsa, 'GenKeyFromParamsPem', ['none'], 'Invalid encapsulation boundary'],
    [dsa, 'GenKeyFromParamsDer', [good.ToDer()], 'Invalid ASN.1 for DSA key params..'],
    [dsa, 'SetPubKeyExplicit', [20, p, q, g, '02'], 'TestFailed: 6'],
    [dsa, 'SetKeyExplicit', [20, p, '0F', g, x], 'q is not prime'],
    [dsa, 'SetKeyExplicit', [20, p, q, '01', x], 'TestFailed: 1'],
    ...['SignHash', 'Verify', 'VerifyKey'].map((name) => [dsa, name, [], 'No DSA key has been loaded yet.']),
  ]) {
    assert.strictEqual(object[method](...args), false);
    assert.ok(object.LastErrorText.includes(error), object.LastErrorText);
  }
  assert.deepStrictEqual([dsa.HexP, dsa.ToDer().length, dsa.GroupSize], ['', 0, 160]);
});
