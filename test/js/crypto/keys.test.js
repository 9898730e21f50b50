'use strict';
// PrivateKey and PublicKey: files, bare numbers, and what must not load. The forms themselves are tested against peers.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, must, newKey } = require('../../support');

const dir = scratch();
const rsa = new tolvane.Rsa();
must(rsa, 'GenerateKey', 1024);
const key = rsa.ExportPrivateKeyObj();
const pem = key.GetPkcs8Pem();

test('each saved file is what its getter gives, and loads again', () => {
  const file = dir('key');
  for (const [save, get, load] of [
    ['SavePemFile', 'GetPkcs8Pem', 'LoadPemFile'],
    ['SavePkcs8PemFile', 'GetPkcs1Pem', 'LoadPem'], // takes a path too
    ['SavePkcs1File', 'GetPkcs1', 'LoadPkcs1File'],
    ['SavePkcs8File', 'GetPkcs8', 'LoadPkcs8File'],
    ['SaveXmlFile', 'GetXml', 'LoadXmlFile'],
    ['SavePkcs8EncryptedFile', null, 'LoadPkcs8EncryptedFile'],
    ['SavePkcs8EncryptedPemFile', null, 'LoadEncryptedPemFile'],
  ]) {
    const password = get ? [] : ['secret'];
    fs.rmSync(file, { force: true });
    must(key, save, ...password, file);
    assert.strictEqual(fs.statSync(file).mode & 0o777, 0o600, save);
    if (get) assert.deepStrictEqual(fs.readFileSync(file), Buffer.from(key[get]()), save);
    const again = new tolvane.PrivateKey();
    must(again, load, file, ...password);
    assert.strictEqual(again.GetPkcs8Pem(), pem, load);
  }
  assert.strictEqual(key.GetPkcs1ENC('base64'), key.GetPkcs1().toString('base64'));
  assert.strictEqual(key.GetPkcs8ENC('no such encoding'), null);

  const open = key.GetPublicKey();
  for (const [save, ...flag] of [['SaveDerFile', true], ['SavePemFile', false], ['SaveXmlFile']]) {
    must(open, save, ...flag, file);
    const again = new tolvane.PublicKey();
    must(again, 'LoadFromFile', file);
    assert.deepStrictEqual([again.KeyType, again.KeySize, again.GetJwk()], ['rsa', 1024, open.GetJwk()]);
  }
});

test('PEM as it arrives: other blocks, other line ends, the dashes of SSH', () => {
  for (const text of [
    `\ufefftext\n-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n${pem}`,
    pem.replaceAll('\r\n', '\n'),
    pem.replaceAll('\r\n', ''),
    pem.replace(/-----(.*?)-----/g, '---- $1 ----'),
    pem.replace('\r\n', '\r\nComment: not encrypted\r\n\r\n'),
  ]) {
    const again = new tolvane.PrivateKey();
    must(again, 'LoadPem', text);
    assert.strictEqual(again.GetPkcs8Pem(), pem);
  }
  const file = dir('utf16.pem', Buffer.from(`\ufeff${pem}`, 'utf16le')); // as PowerShell writes it
  const [again, open] = [new tolvane.PrivateKey(), new tolvane.PublicKey()];
  must(again, 'LoadPemFile', file);
  must(open, 'LoadFromFile', file);
  assert.deepStrictEqual([again.GetPkcs8Pem(), open.GetPem(false)], [pem, key.GetPublicKey().GetPem(false)]);
});

test('bare numbers and points of curves', () => {
  for (const [curve, length, password] of [['prime256v1', 32, ''], ['secp256k1', 32, 'Bitcoin'], ['secp384r1', 48, ''], ['secp521r1', 66, '']]) {
    const number = Buffer.alloc(length, 1); // begins like an ASN.1 value
    const theirs = crypto.createECDH(curve);
    theirs.setPrivateKey(number);
    const point = theirs.getPublicKey();
    const ours = new tolvane.PrivateKey();
    must(ours, 'LoadPkcs8Encrypted', number, password);
    assert.deepStrictEqual(ours.GetPublicKey().GetDer(true).subarray(-point.length), point);
    if (password) continue;
    const open = new tolvane.PublicKey();
    must(open, 'LoadBase64', point.toString('base64'));
    assert.strictEqual(open.GetJwk(), ours.GetPublicKey().GetJwk());
  }
});

test('zeros are no key', () => {
  const zeros = (count) => Buffer.from(`30${(3 * count).toString(16).padStart(2, '0')}${'020100'.repeat(count)}`, 'hex').toString('base64');
  for (const text of [zeros(2), zeros(6), zeros(9), '{"kty":"RSA","n":"AA","e":"AQAB"}', `ssh-rsa ${'A'.repeat(40)}`,
    '<RSAKeyValue><Modulus>AA==</Modulus><Exponent>AQAB</Exponent></RSAKeyValue>']) {
    const open = new tolvane.PublicKey();
    assert.deepStrictEqual([open.LoadFromString(text), open.KeyType], [false, 'empty'], text);
  }
});

test('a failed load leaves no key, and no part of one in the log', () => {
  const open = key.GetPublicKey();
  const isPublic = /This is a public key/;
  const body = pem.split('\r\n')[3];
  // The public numbers of one key with the private ones of another.
  const mixed = (type, options) => {
    const [jwk, other] = [0, 1].map(() => newKey(type, options).export({ format: 'jwk' }));
    return JSON.stringify({ ...jwk, d: other.d });
  };
  for (const [method, input, message] of [
    ['LoadPem', '/no/such/folder/with/a-key32.pem', /No private key could be read/], // as long as a bare number
    ['LoadPem', key.GetPublicKey().GetPem(false), /Failed to find a valid private key/],
    ['LoadPem', pem.slice(0, -40), /No -----END found/],
    ['LoadPem', pem.replace(body, ''), /Failed to load PEM/],
    ['LoadPem', key.GetPkcs8EncryptedPem('secret'), /Password may be incorrect/],
    ['LoadPem', pem.replaceAll('\r\n', '\\n'), /written out where its lines should end/],
    ['LoadPem', 'ssh-rsa AAAAB3NzaC1yc2EAAAADAQABAAAAgQ== me@home', isPublic],
    ['LoadPemFile', dir('missing'), /missing/],
    ['LoadJwk', '{"kty":"oct","k":"AAAA"}', /oct/],
    ['LoadJwk', mixed('rsa', { modulusLength: 1024 }), /don't belong together/],
    ['LoadJwk', mixed('ec', { namedCurve: 'P-256' }), /belongs to another public key/],
    ['LoadXml', '<RSAKeyValue><Exponent>AQAB</Exponent></RSAKeyValue>', /Modulus/],
    ['LoadPkcs1', key.GetPkcs1().subarray(0, 300), /No private key could be read/],
    ['LoadPkcs1', open.GetDer(true), isPublic],
    ['LoadPkcs8', open.GetDer(false), isPublic],
    ['LoadPkcs8File', dir('public', open.GetDer(false)), isPublic],
    ['LoadJwk', open.GetJwk(), isPublic],
    ['LoadXml', open.GetXml(), /No private key/],
    ['LoadPem', open.GetEncoded(false, 'base64'), isPublic],
  ]) {
    const loaded = rsa.ExportPrivateKeyObj();
    loaded.VerboseLogging = true;
    assert.strictEqual(loaded[method](input), false, `${message}`);
    assert.match(loaded.LastErrorText, message);
    assert.ok(!loaded.LastErrorText.includes(pem.split('\r\n')[8]));
    assert.deepStrictEqual([loaded.KeyType, loaded.BitLength, loaded.GetPublicKey(), loaded.GetPkcs8Pem()], ['empty', 0, null, null]);
    assert.match(loaded.LastErrorText, /No private key/);
  }
});
