'use strict';
const assert = require('node:assert');
const { test } = require('node:test');
const { tolvane, must } = require('../../support');

const generated = new tolvane.Rsa();
must(generated, 'GenerateKey', 1024);

function withKey(settings = {}) {
  const rsa = Object.assign(new tolvane.Rsa(), settings);
  must(rsa, 'ImportPrivateKeyObj', generated.ExportPrivateKeyObj());
  return rsa;
}

function binData(bytes) {
  const data = new tolvane.BinData();
  data.AppendBinary(bytes);
  return data;
}

test('every form of input and output stands for the same bytes', () => {
  const rsa = withKey({ Charset: 'ISO-8859-1', EncodingMode: 'hex' });
  const text = 'Grüße';
  const bytes = Buffer.from(text, 'latin1');
  const hex = (buffer) => buffer.toString('hex').toUpperCase();

  const inPlace = (method, input, ...args) => {
    const data = binData(input);
    must(rsa, method, data, ...args);
    return data.GetBinary();
  };
  assert.strictEqual(rsa.DecryptString(rsa.EncryptBytes(bytes, false), true), text);
  assert.strictEqual(rsa.DecryptStringENC(rsa.EncryptBytesENC(bytes, true), false), text);
  assert.deepStrictEqual(rsa.DecryptBytesENC(rsa.EncryptStringENC(text, false), true), bytes);
  assert.deepStrictEqual(inPlace('DecryptBd', rsa.EncryptString(text, false), true), bytes);
  assert.deepStrictEqual(rsa.DecryptBytes(inPlace('EncryptBd', bytes, false), true), bytes);

  const signature = must(rsa, 'SignBytes', bytes, 'sha256');
  const hash = require('node:crypto').createHash('sha256').update(bytes).digest();
  const signed = binData(Buffer.from('replaced'));
  rsa.SignBd(binData(bytes), 'sha256', signed);
  assert.deepStrictEqual([rsa.SignString(text, 'sha256'), signed.GetBinary()], [signature, signature]);
  for (const [method, input] of [['SignBytesENC', bytes], ['SignStringENC', text], ['SignHashENC', hex(hash)]])
    assert.strictEqual(rsa[method](input, 'sha256'), hex(signature), method);
  assert.ok(rsa.VerifyBd(binData(bytes), 'sha256', signed) && rsa.VerifyString(text, 'sha256', signature));
  for (const [method, input] of [['VerifyBytesENC', bytes], ['VerifyStringENC', text], ['VerifyHashENC', hex(hash)]])
    assert.ok(rsa[method](input, 'sha256', hex(signature)), method);

  const raw = must(rsa, 'OpenSslSignBytes', bytes);
  assert.deepStrictEqual([rsa.OpenSslSignString(text), inPlace('OpenSslSignBd', bytes)], [raw, raw]);
  assert.deepStrictEqual([rsa.OpenSslSignBytesENC(bytes), rsa.OpenSslSignStringENC(text)], [hex(raw), hex(raw)]);
  assert.deepStrictEqual([rsa.OpenSslVerifyBytesENC(hex(raw)), inPlace('OpenSslVerifyBd', raw)], [bytes, bytes]);
  assert.deepStrictEqual([rsa.OpenSslVerifyString(raw), rsa.OpenSslVerifyStringENC(hex(raw))], [text, text]);
});

test('what is no hash of the named algorithm, and text that cannot be decoded, is not signed or opened', () => {
  for (const OaepPadding of [false, true]) {
    const rsa = withKey({ OaepPadding });
    for (const length of [0, 20, 31, 33, 64]) assert.strictEqual(rsa.SignHash(Buffer.alloc(length, 1), 'sha256').length, 0, `${length}`);
    must(rsa, 'SignHash', Buffer.alloc(32, 1), 'sha256');
    for (const [method, ...args] of [['DecryptStringENC', true], ['SignHashENC', 'sha256'], ['OpenSslVerifyStringENC']])
      assert.strictEqual(rsa[method]('%%%%', ...args), null, method);
  }
});

test('long data takes several blocks, of which the first may have lost a zero', () => {
  const rsa = withKey();
  const data = Buffer.alloc(118, 7);
  let encrypted;
  do encrypted = must(rsa, 'EncryptBytes', data, false);
  while (encrypted[0] !== 0);
  assert.strictEqual(encrypted.length, 256);
  assert.deepStrictEqual(rsa.DecryptBytes(encrypted.subarray(1), true), data);
  assert.strictEqual(rsa.DecryptString(encrypted.subarray(2), true), null);
  assert.match(rsa.LastErrorText, /Input size must be a multiple of modulus length/);
  assert.strictEqual(must(rsa, 'EncryptBytes', Buffer.alloc(0), false).length, 0);

  const damaged = binData(encrypted.fill(0, 200));
  assert.strictEqual(rsa.DecryptBd(damaged, true), false);
  assert.deepStrictEqual(damaged.GetBinary(), encrypted);
  assert.strictEqual(rsa.DecryptBytes(encrypted, true).length, 0, 'nothing of the sound first block');
});

test('LittleEndian reverses signatures, and cipher texts in groups of four', () => {
  const [big, little] = [withKey(), withKey({ LittleEndian: true })];
  const data = Buffer.from('data');
  const reversed = little.SignBytes(data, 'sha256');
  assert.ok(big.VerifyBytes(data, 'sha256', reversed));
  assert.deepStrictEqual(reversed.reverse(), big.SignBytes(data, 'sha256'));
  assert.deepStrictEqual(little.OpenSslVerifyBytes(big.OpenSslSignBytes(data).reverse()), data);
  assert.deepStrictEqual(big.DecryptBytes(little.EncryptBytes(data, false).swap32(), true), data);
});

test('a reversed PSS signature is found although it is a well-formed block as it stands', () => {
  const n = 'uQ4HZFHBOXNUqw7JCBPwV_mDzOstsNJ6IPv-SsVqZgYHftONi0c9hXXXY8vt3O3p5MrWfVe1JAJoL-Yo9qkD0Q';
  const signature = 'cbWQDlqByPyRFRXCA4+xjwefEn9HFFW+wX5DmWemzmaV3qgOyL8G2UY6M29EfQIlAhsk7wxvbHgLiAknIJbjEQ==';
  const rsa = Object.assign(new tolvane.Rsa(), { OaepPadding: true });
  must(rsa, 'ImportPublicKey', JSON.stringify({ kty: 'RSA', n, e: 'AQAB' }));
  assert.ok(rsa.VerifyStringENC('text', 'sha1', signature));
  assert.ok(!rsa.VerifyStringENC('other', 'sha1', signature));
});

test('a wrong signature is an answer, except for VerifyBd', () => {
  const rsa = withKey();
  const [data, signature] = [Buffer.from('data'), rsa.SignString('other', 'sha256')];
  assert.deepStrictEqual([rsa.VerifyBytes(data, 'sha256', signature), rsa.LastMethodSuccess], [false, true]);
  assert.deepStrictEqual([rsa.VerifyBd(binData(data), 'sha256', binData(signature)), rsa.LastMethodSuccess], [false, false]);
});

test('a signature under an unknown hash is none, but one that was made so can be checked', () => {
  const rsa = withKey();
  assert.strictEqual(rsa.SignString('text', 'ripemd160').length, 0);
  assert.match(rsa.LastErrorText, /meaning: sha1/);
  assert.ok(rsa.VerifyString('text', 'ripemd160', must(rsa, 'SignString', 'text', 'SHA-1')));
  assert.match(rsa.LastErrorText, /so SHA-1 is used/);
});

test('what cannot be done without a key, or with its public half', () => {
  const rsa = new tolvane.Rsa();
  assert.deepStrictEqual([rsa.ExportPublicKey(), rsa.ExportPublicKeyObj(), rsa.ExportPrivateKeyObj()], [null, null, null]);
  assert.strictEqual(rsa.SignStringENC('text', 'sha256'), null);
  assert.match(rsa.LastErrorText, /No signature key\./);
  assert.strictEqual(rsa.VerifyString('text', 'sha256', Buffer.alloc(1)), false);
  assert.match(rsa.LastErrorText, /No RSA key is loaded\./);
  assert.strictEqual(rsa.EncryptStringENC('text', false), null);
  assert.match(rsa.LastErrorText, /No RSA key is loaded\./);
  assert.strictEqual(rsa.GenerateKey(511), false);

  const fromPrivateFile = new tolvane.PublicKey();
  must(fromPrivateFile, 'LoadFromString', generated.ExportPrivateKey());
  must(rsa, 'ImportPublicKeyObj', fromPrivateFile);
  assert.strictEqual(rsa.ExportPublicKey(), generated.ExportPublicKey());
  assert.deepStrictEqual([rsa.ExportPrivateKey(), rsa.SignStringENC('text', 'sha256')], [null, null]);
  assert.deepStrictEqual([rsa.SetX509Cert(new tolvane.Cert(), false), rsa.NumBits], [false, 0], 'no key of another person stays');
  assert.strictEqual(rsa.VerifyPrivateKey(generated.ExportPrivateKey().replace(/<DP>.*<\/DP>/, '')), false);
  assert.strictEqual(rsa.VerifyPrivateKey(generated.ExportPrivateKey().replace(/<DP>.*<\/DP>/, '<DP>AQAB</DP>')), false);
});
