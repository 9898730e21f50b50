'use strict';
// Crypt2 and `openssl enc`.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');

const dir = scratch();
const plain = crypto.randomBytes(1001);
const crypt2 = (settings) => Object.assign(new tolvane.Crypt2(), settings);
const enc = (args, input) => run('openssl', ['enc', '-provider', 'legacy', '-provider', 'default', ...args], { input });

test('the ciphers that Node has dropped', () => {
  const [key, IV] = [crypto.randomBytes(16), crypto.randomBytes(8)];
  for (const [name, settings, keyBytes] of [
    ['bf-cbc', { CryptAlgorithm: 'blowfish2' }, 16],
    ['bf-cfb', { CryptAlgorithm: 'blowfish2', CipherMode: 'cfb' }, 16],
    ['des-cbc', { CryptAlgorithm: 'des' }, 8],
    ['des-ede-ofb', { CryptAlgorithm: '3des', CipherMode: 'ofb' }, 16],
    ['rc2-cbc', { CryptAlgorithm: 'rc2' }, 16],
    ['rc2-40-cbc', { CryptAlgorithm: 'rc2', Rc2EffectiveKeyLength: 40 }, 5],
    ['rc4', { CryptAlgorithm: 'arc4' }, 16],
  ]) {
    const crypt = crypt2({ ...settings, IV });
    const keyHex = key.toString('hex', 0, keyBytes);
    crypt.SetEncodedKey(keyHex, 'hex');
    const theirs = enc([`-${name}`, '-K', keyHex, '-iv', IV.toString('hex')], plain);
    assert.deepStrictEqual(must(crypt, 'EncryptBytes', plain), theirs, name);
    assert.deepStrictEqual(must(crypt, 'DecryptBytes', theirs), plain, name);
  }
});

test('salted data under a password, whole and in pieces', () => {
  for (const [name, settings] of [
    ['aes-256-cbc', { HashAlgorithm: 'md5' }],
    ['aes-128-ctr', { HashAlgorithm: 'sha256', KeyLength: 128, CipherMode: 'ctr' }],
    ['des-ede3-cbc', { HashAlgorithm: 'sha1', KeyLength: 192, CryptAlgorithm: '3des' }],
  ]) {
    const salted = enc([`-${name}`, '-md', settings.HashAlgorithm, '-k', 'pässword'], plain);
    const crypt = crypt2(settings);
    crypt.SetSecretKeyViaPassword('pässword');
    assert.deepStrictEqual(must(crypt, 'DecryptBytes', salted), plain, name);
    must(crypt, 'QxDecryptFile', dir('salted', salted), dir('opened'));
    assert.deepStrictEqual(fs.readFileSync(dir('opened')), plain, name);
    const head = must(Object.assign(crypt, { LastChunk: false }), 'DecryptBytes', salted.subarray(0, 16));
    const rest = must(Object.assign(crypt, { FirstChunk: false, LastChunk: true }), 'DecryptBytes', salted.subarray(16));
    assert.deepStrictEqual(Buffer.concat([head, rest]), plain, name);
  }
});
