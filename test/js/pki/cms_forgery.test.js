'use strict';
// Messages that are built by hand, to pass for what they are not or to learn what they must not.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { must } = require('../../support');
const { certFile, keyFile, certOf, keyOf, crypt, signer, sender, recipient, signerNames } = require('./signers');

const hex = (text) => Buffer.from(text, 'hex');
function item(tag, ...parts) {
  const content = Buffer.concat(parts);
  const n = content.length;
  return Buffer.concat([Buffer.from(n < 128 ? [tag, n] : n < 256 ? [tag, 0x81, n] : [tag, 0x83, n >> 16, n >> 8, n]), content]);
}
const sequence = (...parts) => item(0x30, ...parts);
const set = (...parts) => item(0x31, ...parts);
const octets = (bytes) => item(0x04, bytes);
const pkcs = (arcs) => item(0x06, hex(`2a864886f70d01${arcs}`));
const [ONE, NULL, NONE] = [hex('020101'), hex('0500'), hex('')];
const [DATA, SIGNED_DATA] = [pkcs('0701'), pkcs('0702')];
const sha2 = (n) => item(0x06, hex(`60864801650304020${n}`));
const [SHA256, SHA512] = [sha2(1), sha2(3)];

// The members of a DER item.
function membersOf(whole) {
  const sizeOfHeader = (bytes) => 2 + (bytes[1] < 128 ? 0 : bytes[1] & 127);
  const members = [];
  for (let rest = whole.subarray(sizeOfHeader(whole)); rest.length; ) {
    const size = sizeOfHeader(rest) + (rest[1] < 128 ? rest[1] : rest.readUIntBE(2, rest[1] & 127));
    members.push(rest.subarray(0, size));
    rest = rest.subarray(size);
  }
  return members;
}

const derOf = (name) => new crypto.X509Certificate(fs.readFileSync(certFile(name))).raw;
const privateKey = (name) => fs.readFileSync(keyFile(name));
const sha256 = (bytes) => crypto.createHash('sha256').update(bytes).digest();
const [content, other] = [Buffer.from('pay 1'), Buffer.from('pay 1000')];

const typeIs = (oid) => sequence(pkcs('0903'), set(oid));
const digestOf = (...contents) => sequence(pkcs('0904'), set(...contents.map((each) => octets(sha256(each)))));
const time = sequence(pkcs('0905'), set(item(0x17, Buffer.from('500101120000Z'))));
const genuine = [typeIs(DATA), time, digestOf(content)];

// By default it is honest: the key of `name` signs the attributes, or the content when there are none.
function signerInfo(name, attributes, { key = name, fields, signature, after = NONE } = {}) {
  const [, serial, , issuer] = membersOf(membersOf(derOf(name))[0]);
  signature ??= crypto.sign('sha256', attributes ? set(...attributes) : content, privateKey(key));
  fields ??= attributes ? item(0xa0, ...attributes) : NONE;
  return sequence(ONE, sequence(issuer, serial), sequence(SHA256), fields, sequence(pkcs('0101')), octets(signature), after);
}

function message(signers, { certs = ['ec', 'rsa'], announced = [sequence(SHA256)] } = {}) {
  const signedData = sequence(ONE, set(...announced), sequence(DATA), item(0xa0, ...certs.map(derOf)), set(...signers));
  return sequence(SIGNED_DATA, item(0xa0, signedData));
}

function refused(data, signature, reason) {
  const verifier = crypt();
  assert.strictEqual(verifier.VerifyBytes(data, signature), false, String(reason));
  assert.match(verifier.LastErrorText, reason);
}

test('honest messages pass, also when they announce no digest', () => {
  for (const name of ['ec', 'rsa']) {
    for (const attributes of [genuine, null]) {
      const verifier = crypt();
      assert.ok(verifier.VerifyBytes(content, message([signerInfo(name, attributes)], { announced: [] })), verifier.LastErrorText);
      assert.strictEqual(verifier.GetSignatureSigningTimeStr(0), attributes && 'Sun, 01 Jan 1950 12:00:00 GMT');
    }
  }
});

test('the attributes that count are those that were signed', () => {
  const lie = item(0xa0, typeIs(DATA), digestOf(other));
  refused(other, message([signerInfo('ec', genuine, { fields: Buffer.concat([item(0xa5, ...genuine), lie]) })]), /in SignerInfo/);
  refused(other, message([signerInfo('ec', genuine, { fields: item(0xa5, ...genuine), after: lie })]), /in SignerInfo/);
  refused(other, message([signerInfo('ec', genuine, { after: lie })]), /additional fields/);
  refused(other, message([signerInfo('ec', genuine, { fields: lie })]), /ECC signature is invalid/);
  refused(other, message([signerInfo('ec', genuine, { after: item(0xa1, digestOf(other)) })]), /SHA256 message digest does not match/);
});

test('signed attributes must bind the content, once', () => {
  for (const attributes of [
    [],
    [time],
    [typeIs(DATA), time],
    [digestOf(content)],
    [typeIs(DATA), digestOf(content), digestOf(other)],
    [typeIs(DATA), digestOf(content, other)],
    [typeIs(DATA), typeIs(SIGNED_DATA), digestOf(content)],
  ])
    refused(content, message([signerInfo('ec', attributes)]), /exactly one content type and one message digest/);
  refused(content, message([signerInfo('ec', [typeIs(SIGNED_DATA), digestOf(content)])]), /not the type of the content/);
});

test('a signature of the digest zero, which anybody can make, is refused', () => {
  const { x } = crypto.createPublicKey(privateKey('ec')).export({ format: 'jwk' });
  const bytes = Buffer.from(x, 'base64url');
  const r = item(0x02, bytes[0] & 0x80 ? hex('00') : NONE, bytes); // r = s = x of the public point
  refused(other, message([signerInfo('ec', null, { signature: sequence(r, r) })], { announced: [] }), /ECC signature is invalid/);
});

test('an RSA signature holds the digest and nothing else', () => {
  const signed = (...parts) => message([signerInfo('rsa', null, { signature: crypto.privateEncrypt(privateKey('rsa'), Buffer.concat(parts)) })]);
  const digestInfo = (parameters) => sequence(sequence(SHA256, parameters), octets(sha256(content)));
  assert.ok(crypt().VerifyBytes(content, signed(digestInfo(NULL))));
  refused(content, signed(digestInfo(octets(hex('1234')))), /Invalid digest ASN.1/);
  refused(content, signed(digestInfo(NULL), hex('00')), /Invalid digest ASN.1/);
  refused(content, signed(sequence(sequence(SHA512, NULL), octets(Buffer.alloc(64)))), /does not announce/);
});

test('only proven signers are reported', () => {
  const verifier = crypt();
  const impostor = signerInfo('rsa', genuine, { key: 'rsa2' });
  assert.ok(verifier.VerifyBytes(content, message([impostor, sequence(ONE), signerInfo('ec', genuine)])));
  assert.deepStrictEqual(signerNames(verifier), ['ec']);
  assert.ok(!verifier.VerifyBytes(content, message([impostor])));
  assert.deepStrictEqual(signerNames(verifier), ['rsa']);
  refused(content, message([]), /Failed to verify signature/);
});

test('a certificate of the same issuer name and number does not pass for the real one', () => {
  const byTwin = message([signerInfo('twin', genuine)], { certs: ['ec', 'twin'] });
  const byReal = message([signerInfo('ec', genuine)], { certs: ['twin', 'ec'] });
  const open = crypt();
  for (const [signature, name] of [[byReal, 'ec'], [byTwin, 'twin'], [byReal, 'ec']]) {
    assert.ok(open.VerifyBytes(content, signature));
    assert.deepStrictEqual(signerNames(open), [name]);
  }

  // The second Cert shares its sources with an object that has met the twin.
  for (const expected of [certOf('ec'), open.GetSignerCert(0)]) {
    const strict = crypt();
    must(strict, 'SetVerifyCert', expected);
    assert.ok(!strict.VerifyBytes(content, byTwin));
    assert.ok(!strict.VerifyBytes(content, message([signerInfo('rsa', genuine)])));
    assert.ok(strict.VerifyBytes(content, byReal));
  }
});

test('no message can ask for hours of work', () => {
  const signers = Array(257).fill(signerInfo('ec', genuine));
  refused(content, message(signers), /too many signers/);
  assert.ok(crypt().VerifyBytes(content, message(signers.slice(1))));
});

test('no changed byte of a message changes what comes out as verified', () => {
  const signed = must(signer('ec', { IncludeCertChain: false }), 'OpaqueSignBytes', content);
  const verifier = crypt();
  must(verifier, 'SetVerifyCert', certOf('ec'));
  const facts = () => [verifier.GetSignatureSigningTimeStr(0), signerNames(verifier)];
  must(verifier, 'OpaqueVerifyBytes', signed);
  const expected = [content, ...facts()];
  for (let i = 0; i < signed.length; i++) {
    const changed = Buffer.from(signed);
    changed[i] ^= 1;
    const result = verifier.OpaqueVerifyBytes(changed);
    if (verifier.LastMethodSuccess) assert.deepStrictEqual([result, ...facts()], expected, `byte ${i}`);
    else assert.strictEqual(result.length, 0);
  }
});

test('an envelope does not tell whether its RSA block was well padded', () => {
  const message = sender(['rsa']).EncryptBytes(content);
  const encryptedKey = membersOf(membersOf(membersOf(membersOf(membersOf(message)[1])[0])[1])[0])[3].subarray(4);
  const reader = recipient('rsa');
  reader.VerboseLogging = true;
  const answerTo = (start, keyBytes) => {
    const block = Buffer.alloc(encryptedKey.length, 1);
    block.set(start);
    if (keyBytes) block[block.length - keyBytes - 1] = 0;
    const padding = crypto.constants.RSA_NO_PADDING;
    encryptedKey.set(crypto.publicEncrypt({ key: privateKey('rsa'), padding }, block));
    reader.DecryptBytes(message);
    assert.strictEqual(reader.LastMethodSuccess, false);
    return reader.LastErrorText.replace(/\(\d+ms\)/g, '');
  };
  const wellPadded = answerTo([0, 2], 33);
  assert.match(wellPadded, /Failed to decrypt symmetric key/);
  for (const [start, keyBytes] of [[[0, 1], 32], [[1, 2], 32], [[0, 2, 0], 32], [[0, 2], 0]])
    assert.strictEqual(answerTo(start, keyBytes), wellPadded, `${start}`);

  const stream = sender(['rsa'], { Pkcs7CryptAlg: 'arc4' }).EncryptBytes(content);
  reader.SetDecryptCert2(certOf('rsa2'), keyOf('rsa2'));
  reader.DecryptBytes(stream);
  assert.match(reader.LastErrorText, /would not notice a wrong key/);
});
