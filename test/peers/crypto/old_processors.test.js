'use strict';
// The module on emulated processors that lack the newer instructions. Where one is used without asking, the process
// dies; masking features on a processor that has them can't show that.
const assert = require('node:assert');
const { execFile } = require('node:child_process');
const { describe, test } = require('node:test');
const { promisify } = require('node:util');
const { tolvane, must } = require('../../support');

const text = 'Plain text, und Größeres: Жук, 日本語. '.repeat(200);
const bytes = Buffer.from(text);
const make = (name, properties) => Object.assign(new tolvane[name](), properties);

// One result from each engine that has a path for newer instructions.
function* work() {
  const crypt = make('Crypt2', { EncodingMode: 'base64', Charset: 'utf-16', IV: bytes.subarray(0, 12), SecretKey: bytes.subarray(0, 32) });
  for (const hash of ['md5', 'sha1', 'sha256', 'sha512']) {
    crypt.HashAlgorithm = hash;
    yield must(crypt, 'HashStringENC', text);
    for (const bits of [128, 2560]) yield must(crypt, 'Pbkdf2', 'password', 'utf-8', hash, 'c2FsdA==', 3, bits, 'base64');
  }
  for (const [algorithm, mode] of [['aes', 'cbc'], ['aes', 'ctr'], ['aes', 'gcm'], ['chacha20', 'aead']]) {
    Object.assign(crypt, { CryptAlgorithm: algorithm, CipherMode: mode, KeyLength: 256 });
    const encrypted = must(crypt, 'EncryptStringENC', text);
    yield encrypted + crypt.GetEncodedAuthTag('hex') + must(crypt, 'DecryptStringENC', encrypted);
  }
  for (const algorithm of ['zlib', 'bzip2']) {
    const compression = make('Compression', { Algorithm: algorithm });
    yield must(compression, 'DecompressBytes', must(compression, 'CompressBytes', bytes)).equals(bytes);
  }
  yield crypt.CrcBytes('crc-32', bytes);
  yield must(make('Charset', { FromCharset: 'utf-8', ToCharset: 'windows-1251' }), 'ConvertData', Buffer.from('Жук и beetle. '.repeat(99)));

  const ecc = make('Ecc');
  for (const curve of ['secp256r1', 'secp384r1', 'secp521r1']) {
    const key = must(ecc, 'GenEccKey2', curve, '7'.repeat(60), 'hex');
    yield must(ecc, 'SharedSecretENC', key, key.GetPublicKey(), 'hex');
  }
  const rsa = make('Rsa');
  must(rsa, 'GenerateKey', 1024);
  yield rsa.VerifyBytes(bytes, 'sha256', must(rsa, 'SignBytes', bytes, 'sha256'));
}

const results = () => JSON.stringify([...work()]);

if (process.argv[2] === 'work') {
  process.stdout.write(results());
} else {
  const skip = (process.env.TOLVANE_PRESET ?? 'default') !== 'default' && 'the sanitizers do not run in the emulator';
  describe('the same results', { skip, concurrency: true }, () => {
    for (const [model, kind] of [['qemu64', 'SSE2 and SSE3 alone'], ['Westmere', 'AES but no AVX'], ['Haswell', 'AVX2 but no ADX']]) {
      test(`on a processor with ${kind}`, async () => {
        const command = ['-cpu', model, process.execPath, __filename, 'work'];
        const { stdout } = await promisify(execFile)('qemu-x86_64', command, { timeout: 300e3 });
        assert.strictEqual(stdout, results());
      });
    }
  });
}
