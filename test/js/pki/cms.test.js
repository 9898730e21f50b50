'use strict';
// Crypt2 with certificates: every form of signing and verifying, what it tells about signers, and envelopes.
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');
const { certOf, keyOf, crypt, signer, sender, recipient } = require('./signers');

const dir = scratch();
const text = 'Grüße aus Akron';
const data = Buffer.from(text, 'latin1');
const settings = { Charset: 'iso-8859-1', EncodingMode: 'hex' };
const report = (object) => JSON.parse(object.LastJsonData().Emit());

function binData(bytes) {
  const object = new tolvane.BinData();
  object.AppendBinary(bytes);
  return object;
}

function builder(content) {
  const object = new tolvane.StringBuilder();
  object.Append(content);
  return object;
}

function fails(object, reason, method, ...args) {
  object[method](...args);
  assert.strictEqual(object.LastMethodSuccess, false, method);
  assert.match(object.LastErrorText, reason);
}

test('each form of detached signature is verified by each other', () => {
  const [s, v] = [signer('ec', settings), crypt(settings)];
  const toFile = (method) => must(s, method, dir('data', data), dir('sig')) && fs.readFileSync(dir('sig'));
  const signatures = [
    s.SignBytes(data), s.SignString(text), toFile('CreateP7S'), toFile('CreateDetachedSignature'),
    ...[s.SignBytesENC(data), s.SignStringENC(text), s.SignBdENC(binData(data)), s.SignSbENC(builder(text))].map((hex) => Buffer.from(hex, 'hex')),
  ];
  for (const signature of signatures) {
    const hex = signature.toString('hex');
    for (const [candidate, expected] of [[text, true], [`${text}!`, false]]) {
      const bytes = Buffer.from(candidate, 'latin1');
      const files = [dir('candidate', bytes), dir('sig', signature)];
      assert.deepStrictEqual([
        v.VerifyBytes(bytes, signature), v.VerifyBytesENC(bytes, hex), v.VerifyString(candidate, signature),
        v.VerifyStringENC(candidate, hex), v.VerifyBdENC(binData(bytes), hex), v.VerifySbENC(builder(candidate), hex),
        v.VerifyDetachedSignature(...files), v.VerifyP7S(...files),
      ], Array(8).fill(expected));
    }
  }
});

test('opaque signatures give their data only when it is verified', () => {
  const [s, v] = [signer('ec', settings), crypt(settings)];
  assert.deepStrictEqual(v.OpaqueVerifyBytes(s.OpaqueSignString(text)), data);
  assert.deepStrictEqual(v.OpaqueVerifyBytesENC(s.OpaqueSignStringENC(text)), data);
  assert.strictEqual(v.OpaqueVerifyString(Buffer.from(s.OpaqueSignBytes(data).toString('base64'))), text);
  assert.strictEqual(v.OpaqueVerifyStringENC(s.OpaqueSignBytesENC(data)), text);
  const bd = binData(data);
  assert.ok(s.OpaqueSignBd(bd) && bd.NumBytes > data.length && v.OpaqueVerifyBd(bd));
  assert.deepStrictEqual(bd.GetBinary(), data);
  const file = dir('in-place', data);
  assert.ok(s.CreateP7M(file, file) && v.VerifyP7M(file, file));
  assert.deepStrictEqual(fs.readFileSync(file), data);

  const damaged = s.OpaqueSignBytes(data);
  damaged[damaged.indexOf(data)] ^= 1;
  const kept = binData(damaged);
  assert.deepStrictEqual(
    [v.OpaqueVerifyBytes(damaged).length, v.OpaqueVerifyString(damaged), v.OpaqueVerifyBd(kept), kept.GetBinary()],
    [0, null, false, damaged]);
  assert.ok(!v.VerifyP7M(dir('damaged', damaged), dir('never')) && !fs.existsSync(dir('never')));
  assert.ok(!v.VerifyBytes(Buffer.from('other'), s.OpaqueSignBytes(data)), 'the given data counts, not the carried');
});

test('a failed verification leaves no signer of the one before', () => {
  const signature = signer('ec').SignBytes(data);
  const v = crypt();
  for (const fail of [
    () => v.VerifyBytes(data, Buffer.alloc(0)),
    () => v.VerifyBytesENC(data, '!'),
    () => v.VerifyP7S(dir('missing'), dir('missing')),
    () => v.VerifyBytes(data, signature.subarray(1)),
  ]) {
    assert.ok(v.VerifyBytes(data, signature) && v.NumSignerCerts === 1);
    assert.deepStrictEqual([fail(), v.NumSignerCerts, v.GetLastCert()], [false, 0, null]);
  }
  assert.ok(!v.VerifyP7S(dir(), dir('sig', signer('ec').SignBytes(Buffer.alloc(0)))), 'unreadable is not empty');
});

test('the chain in a signature follows the settings', () => {
  for (const [IncludeCertChain, sign, length] of [[true, 'SignBytes', 3], [true, 'OpaqueSignBytes', 2], [false, 'SignBytes', 1]]) {
    const v = crypt();
    assert.ok(v.VerifyBytes(data, signer('ec', { IncludeCertChain })[sign](data)));
    assert.strictEqual(v.GetSignerCertChain(0).NumCerts, length);
    assert.strictEqual(v.GetSignerCertChain(1), null);
  }
});

test('the report, the time and the attributes of a signer', () => {
  const hash = Buffer.alloc(32, 7).toString('base64');
  const signature = signer('rsa', {
    SigningAlg: 'pss', CadesEnabled: true, CadesSigPolicyId: '1.2.3', CadesSigPolicyUri: 'http://é.example', CadesSigPolicyHash: hash,
  }).SignBytes(data);
  const v = crypt();
  assert.ok(v.VerifyBytes(data, signature) && v.VerifyBytes(data, signature));
  const { digestAlgorithms, signerInfo: [info] } = report(v).pkcs7.verify;
  assert.deepStrictEqual(
    [digestAlgorithms, info.cert.serialNumber, info.cert.issuerCN, info.cert.digestAlgName, info.signingAlgName, info.pss.saltLen],
    [['sha256'], '008103', 'Signing CA', 'SHA256', 'RSASSA-PSS', 32]);
  assert.deepStrictEqual(info.authAttr.map((each) => each.oidName), ['contentType', 'signingTime', 'messageDigest', 'policyId', 'signingCertificate']);
  const policy = info.authAttr[3];
  assert.deepStrictEqual([policy.id, policy.hashAlg, policy.hash, policy.uri], ['1.2.3', 'SHA256', hash, 'http://%C3%A9.example']);

  assert.deepStrictEqual([v.HasSignatureSigningTime(0), v.HasSignatureSigningTime(1), report(v)], [true, false, {}]);
  assert.ok(Math.abs(Date.parse(v.GetSignatureSigningTimeStr(0)) - Date.now()) < 3600e3);
  assert.strictEqual(v.Pkcs7ExtractDigest(0, signature.toString('base64')), info.signerDigest);
  assert.strictEqual(v.Pkcs7ExtractDigest(1, signature.toString('base64')), null);

  const attributesOf = (bytes, out = builder('')) => must(v, 'GetSignedAttributes', 0, binData(bytes), out) && out.GetAsString();
  assert.deepStrictEqual(JSON.parse(attributesOf(signature)).signedAttributes.slice(2, 4),
    [{ oid: '1.2.840.113549.1.9.4', name: 'Message Digest' }, { oid: '1.2.840.113549.1.9.16.2.15' }]);
  assert.strictEqual(attributesOf(signer('ec', { SigningAttributes: '{}' }).SignBytes(data)), '{}');
  fails(v, /signerIndex out of range/, 'GetSignedAttributes', 1, binData(signature), builder(''));
});

test('the certificate that was named last is the only signer who counts', () => {
  const signature = must(signer('rsa'), 'SignBytes', Buffer.from('text'));
  const verifier = new tolvane.Crypt2();
  for (const [name, valid] of [['rsa', true], ['ec', false], ['rsa', true]]) {
    must(verifier, 'SetVerifyCert', certOf(name));
    assert.strictEqual(verifier.VerifyBytes(Buffer.from('text'), signature), valid, name);
  }
  assert.strictEqual(verifier.SetVerifyCert(new tolvane.Cert()), false);
  assert.strictEqual(verifier.VerifyBytes(Buffer.from('text'), signature), false);
  assert.match(verifier.LastErrorText, /nobody is accepted/);
});

test('a signer is found though his message spells the name of his issuer with another type of string', () => {
  const signature = must(signer('rsa'), 'SignBytes', Buffer.from('text'));
  const type = signature.lastIndexOf(certOf('rsa').IssuerCN) - 2;
  signature[type] = signature[type] === 0x0c ? 0x13 : 0x0c; // UTF8String, PrintableString
  assert.ok(new tolvane.Crypt2().VerifyBytes(Buffer.from('text'), signature));
});

test('a detached signature does not replace its document', () => {
  const file = dir('document', 'text');
  fs.rmSync(dir('link'), { force: true });
  fs.symlinkSync(file, dir('link'));
  for (const method of ['CreateP7S', 'CreateDetachedSignature'])
    for (const target of [file, dir('link')]) {
      assert.strictEqual(signer('rsa')[method](file, target), false);
      assert.strictEqual(fs.readFileSync(file, 'utf8'), 'text');
    }
});

test('signing fails with the reason', () => {
  fails(crypt(), /No signing certificate has been set/, 'SignBytes', data);
  fails(signer('ec', { HashAlgorithm: 'ripemd160' }), /cannot be used in a PKCS7 signature/, 'SignBytes', data);
  fails(signer('ec', { HashAlgorithm: 'md5' }), /ECC and DSA keys need/, 'SignBytes', data);
  fails(signer('ec', { CadesEnabled: true, CadesSigPolicyId: 'x', CadesSigPolicyUri: 'u' }), /not an object identifier/, 'SignBytes', data);
  const s = signer('ec');
  fails(s, /not the private key for this certificate/, 'SetSigningCert2', certOf('ec'), keyOf('twin'));
  fails(s, /No signing certificate has been set/, 'SignBytes', data);
  must(s, 'SetSigningCert', certOf('rsa'));
  fails(s, /does not have the associated private key/, 'OpaqueSignBytes', data);
});

test('we open our own envelopes at every key length', () => {
  for (const [Pkcs7CryptAlg, KeyLength, name, keySize] of [
    ['aes', 129, 'aes', 192], ['3des', 56, '3des', 168], ['des', 40, 'des', 56],
    ['rc2', 256, 'rc2', 256], ['rc2', 80, 'rc2', 128], ['arc4', 256, 'arc4', 256],
  ]) {
    const r = recipient('rsa');
    assert.strictEqual(must(r, 'DecryptStringENC', sender(['rsa'], { Pkcs7CryptAlg, KeyLength }).EncryptStringENC(text)), text);
    assert.deepStrictEqual(report(r).pkcs7.decrypt, [{ alg: { name, keySize } }]);
  }
});

test('a key is found in a vault, and a file is enveloped in place', () => {
  const cert = certOf('rsa2');
  must(cert, 'SetPrivateKey', keyOf('rsa2'));
  const vault = new tolvane.XmlCertVault();
  must(vault, 'AddCert', cert);
  const r = crypt({ CryptAlgorithm: 'pki' });
  const file = dir('letter', data);
  must(sender(['rsa', 'rsa2']), 'QxEncryptFile', file, file);
  fails(r, /No certificate with private key found/, 'QxDecryptFile', file, file);
  must(r, 'UseCertVault', vault);
  must(r, 'QxDecryptFile', file, file);
  assert.deepStrictEqual([fs.readFileSync(file), r.GetDecryptCert().SubjectCN], [data, 'rsa2']);

  must(r, 'SetDecryptCert', certOf('rsa2')); // the vault has their keys
  must(r, 'SetSigningCert', certOf('rsa2'));
  assert.deepStrictEqual(must(r, 'DecryptBytes', sender(['rsa2']).EncryptBytes(data)), data);
  must(r, 'SignBytes', data);
});

test('envelopes fail with the reason', () => {
  fails(sender([]), /No encryption certificates were specified/, 'EncryptBytes', data);
  fails(sender(['rsa', 'ec']), /Not an RSA key/, 'EncryptBytes', data);
  fails(sender(['rsa'], { Pkcs7CryptAlg: 'twofish' }), /Unsupported PKCS7 encryption algorithm/, 'EncryptBytes', data);
  fails(sender(['rsa'], { Pkcs7CryptAlg: 'arc4', KeyLength: 0 }), /key length must be/, 'EncryptBytes', data);
  fails(sender(['rsa'], { OaepPadding: true, OaepHash: 'md4' }), /OAEP hash/, 'EncryptBytes', data);

  const message = sender(['rsa'], { KeyLength: 128, OaepPadding: true }).EncryptBytes(Buffer.alloc(20));
  const changed = (index, mask) => message.map((byte, i) => (i === index ? byte ^ mask : byte));
  const lastArcOfCipher = message.indexOf(Buffer.from('608648016503040102', 'hex')) + 8;
  const r = recipient('rsa');
  must(r, 'DecryptBytes', message);
  fails(r, /no valid padding/, 'DecryptBytes', changed(message.length - 17, 0x80));
  assert.strictEqual(r.GetDecryptCert(), null);
  fails(r, /does not have the length/, 'DecryptBytes', changed(lastArcOfCipher, 2 ^ 42)); // AES-256
  fails(r, /Not PKCS7 DER/, 'DecryptBytes', message.subarray(0, -1));
  fails(recipient('rsa2'), /Failed to decrypt symmetric key/, 'DecryptBytes', message);
  must(r, 'SetDecryptCert', certOf('rsa'));
  fails(r, /does not have a private key installed/, 'DecryptBytes', message);
});
