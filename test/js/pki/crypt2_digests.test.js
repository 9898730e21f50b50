'use strict';
// Crypt2: digests, MACs, keys from passwords, one-time passwords, encodings and compression.
const assert = require('node:assert');
const crypto = require('node:crypto');
const { test } = require('node:test');
const { tolvane, scratch, must } = require('../../support');

const dir = scratch();
const crypt2 = (settings) => Object.assign(new tolvane.Crypt2(), { EncodingMode: 'hexlower' }, settings);
const hex = (text) => Buffer.from(text, 'hex');
const digest = (name, data) => crypto.createHash(name).update(data).digest();
const through = (cipher, data) => Buffer.concat([cipher.update(data), cipher.final()]);

// The results of all the methods that have the prefix "Hash" or "Mac", in hex.
function allForms(crypt, prefix, text) {
  const bytes = Buffer.from(text);
  const bd = new tolvane.BinData();
  bd.LoadBinary(bytes);
  const calls = { Bytes: bytes, BytesENC: bytes, String: text, StringENC: text, BdENC: bd };
  if (prefix === 'Hash') calls.File = calls.FileENC = dir('hashed', bytes);
  return Object.entries(calls).map(([form, argument]) => must(crypt, prefix + form, argument).toString('hex'));
}

test('digests in every form', () => {
  const text = 'ü'.repeat(50000);
  const cases = [
    ...['sha1', 'sha256', 'sha384', 'sha512', 'md5', 'ripemd160'].map((name) => [
      { HashAlgorithm: name },
      text,
      digest(name, text).toString('hex'),
    ]),
    [{ HashAlgorithm: 'md2' }, 'abc', 'da853b0d3f88d99b30283a69e6ded6bb'],
    [{ HashAlgorithm: 'haval', KeyLength: 100 }, '', 'c68f39913f901f3ddf44c707357a7d70'],
    [{ HashAlgorithm: 'haval', HavalRounds: 5 }, '', 'be417bb4dd5cfb76c7126f4f8eeb1553a449039307b1a3cd451dbfdc0fbbe330'],
  ];
  for (const [settings, input, expected] of cases) {
    const crypt = crypt2(settings);
    const results = allForms(crypt, 'Hash', input);
    crypt.HashBeginString('forgotten');
    crypt.HashBeginBytes(Buffer.from(input.slice(0, 2)));
    crypt.HashMoreString(input.slice(2));
    results.push(crypt.HashFinalENC());
    assert.deepStrictEqual(new Set(results), new Set([expected]), settings.HashAlgorithm);
    assert.strictEqual(must(crypt, 'HashFinal').length, 0);
  }
});

test('each family of hashes has a running digest of its own', () => {
  const crypt = crypt2();
  for (const piece of ['a', 'bc'])
    for (const HashAlgorithm of ['md5', 'sha512']) Object.assign(crypt, { HashAlgorithm }).HashMoreString(piece);
  for (const HashAlgorithm of ['md5', 'sha512'])
    assert.deepStrictEqual(Object.assign(crypt, { HashAlgorithm }).HashFinal(), digest(HashAlgorithm, 'abc'));
});

test('MACs', () => {
  const hmac = crypt2({ HashAlgorithm: 'sha384' });
  hmac.SetMacKeyString('schlüssel');
  const expected = crypto.createHmac('sha384', 'schlüssel').update('text').digest('hex');
  assert.deepStrictEqual(new Set(allForms(hmac, 'Mac', 'text')), new Set([expected]));

  const poly = crypt2({ MacAlgorithm: 'poly1305' });
  poly.SetMacKeyBytes(Buffer.alloc(16));
  assert.strictEqual(poly.MacStringENC('text'), null);
  poly.SetMacKeyEncoded('85d6be7857556d337f4452fe42d506a80103808afb0db2fd4abff6af4149f51b', 'hex');
  assert.strictEqual(poly.MacStringENC('Cryptographic Forum Research Group'), 'a8061dc1305136c6c22b8baf0c0127a9');
  assert.strictEqual(crypt2({ MacAlgorithm: 'umac' }).MacStringENC('text'), null);
});

test('no other hash stands in for GOST', () => {
  const crypt = crypt2({ HashAlgorithm: 'gost', CryptAlgorithm: 'pbes2', PbesPassword: 'pw' });
  for (const call of [
    () => crypt.HashStringENC('a'),
    () => crypt.HashFileENC(__filename),
    () => crypt.HashBeginString('a'),
    () => crypt.MacStringENC('a'),
    () => crypt.EncryptStringENC('a'),
    () => crypt.Pbkdf2('pw', 'utf-8', 'gost', '00', 1, 128, 'hex'),
    () => crypt.Hotp('secret', 'ascii', '00', 6, 0, 'gost'),
  ]) {
    assert.ok(!call(), `${call}`);
    assert.match(crypt.LastErrorText, /GOST R 34.11-94 is not available/);
  }
});

test('checksums', () => {
  const crypt = crypt2();
  const file = dir('nine', '123456789');
  assert.strictEqual(crypt.CrcBytes('any', Buffer.from('123456789')), 0xcbf43926 | 0);
  assert.deepStrictEqual([crypt.CrcFile('', file), crypt.CrcFile('', dir('missing'))], [0xcbf43926 | 0, 0]);
});

test('hashing a file reports its progress evenly, and can be stopped', () => {
  const file = dir('large', Buffer.alloc(10 * 65536));
  for (const method of ['HashFile', 'CrcFile']) {
    const seen = [];
    crypt2({ PercentDone: (percent) => void seen.push(percent) })[method](...(method === 'CrcFile' ? ['', file] : [file]));
    assert.ok(seen[0] <= 40 && seen.at(-1) === 100, `${method}: ${seen}`);
    if (method === 'HashFile') assert.strictEqual(seen[0], 10);
  }
  assert.strictEqual(crypt2({ PercentDone: () => true }).HashFileENC(file), null);
});

test('keys from passwords', () => {
  const crypt = crypt2({ KeyLength: 192 });
  const password = Buffer.from('pässword');
  const own = Buffer.concat([digest('md5', password), digest('md5', password.toString('base64'))]).subarray(0, 24);
  crypt.SetSecretKeyViaPassword('pässword');
  assert.deepStrictEqual([crypt.SecretKey, crypt.GenerateSecretKey('pässword')], [own, own]);
  assert.strictEqual(crypt.GenEncodedSecretKey('pässword', ' hexlower '), own.toString('hex'));
  assert.strictEqual(crypt.GenEncodedSecretKey('pässword', 'ASCII'), null);

  for (const [text, form, bytes] of [
    ['pässword', 'utf-8', password],
    ['pässword', 'utf-16', Buffer.from('pässword', 'utf16le')],
    ['610062', ' HEX', hex('610062')],
    ['', 'utf-8', hex('')],
  ]) {
    const expected = crypto.pbkdf2Sync(bytes, 'salt', 100, 70, 'sha256').toString('base64');
    assert.strictEqual(crypt.Pbkdf2(text, form, 'SHA-256', 'c2FsdA==', 100, 560, 'base64'), expected, form);
  }
  const twice = digest('sha1', digest('sha1', 'pwsalt')).toString('base64');
  assert.strictEqual(crypt.Pbkdf1('pw', 'utf-8', 'sha1', 'c2FsdA==', 2, 256, 'base64'), twice);
});

test('encryption under a password or another key', () => {
  const [Salt, IV, data] = [8, 16, 40].map((n) => crypto.randomBytes(n));
  const pbes = { PbesPassword: 'pw', Salt, IV, IterationCount: 1, HashAlgorithm: 'sha256' };
  const key = crypto.pbkdf2Sync('pw', Salt, 1, 32, 'sha256');
  const derived = digest('sha256', Buffer.concat([Buffer.from('pw'), Salt]));
  const singleDes = Buffer.alloc(24, derived.subarray(0, 8));
  for (const [settings, peer] of [
    [{ CryptAlgorithm: 'pbes1' }, crypto.createCipheriv('des-ede3-cbc', singleDes, derived.subarray(8, 16))],
    [{ CryptAlgorithm: 'pbes2', PbesAlgorithm: 'aes' }, crypto.createCipheriv('aes-256-cbc', key, IV)],
  ]) {
    const crypt = crypt2({ ...pbes, ...settings });
    const encrypted = through(peer, data);
    assert.deepStrictEqual([crypt.EncryptBytes(data), crypt.DecryptBytes(encrypted)], [encrypted, data]);
  }

  const crypt = crypt2();
  const base64 = (bytes) => bytes.toString('base64');
  const wrapped = base64(through(crypto.createCipheriv('id-aes256-wrap', key, Buffer.alloc(8, 0xa6)), data));
  assert.strictEqual(crypt.AesKeyWrap(base64(key), base64(data), 'base64'), wrapped);
  assert.strictEqual(crypt.AesKeyUnwrap(base64(key), wrapped, 'base64'), base64(data));
  assert.strictEqual(crypt.AesKeyUnwrap(base64(derived), wrapped, 'base64'), null);

  const folded = Buffer.from('\x03bcdefghijklmnop');
  const column = through(crypto.createCipheriv('aes-128-ecb', folded, null), 'tëxt').toString('hex').toUpperCase();
  assert.strictEqual(crypt.MySqlAesEncrypt('tëxt', 'abcdefghijklmnopb'), column);
  assert.strictEqual(crypt.MySqlAesDecrypt(column, 'abcdefghijklmnopb'), 'tëxt');
  assert.strictEqual(crypt.MySqlAesDecrypt('not hex', 'key'), null);
});

test('bcrypt', () => {
  const crypt = crypt2({ BCryptWorkFactor: 4 });
  assert.ok(crypt.BCryptVerify('', '$2a$06$DCq7YPn5Rq63x1Lad4cll.TV4S6ytwfsfvkgY8jIucDrjc8deX1s.'));
  assert.match(crypt.BCryptHash('pw'), /^\$2a\$04\$.{53}$/);
  const hash = crypt.BCryptHash('$2b$pw');
  assert.match(hash, /^\$2b\$04\$/);
  assert.ok(crypt.BCryptVerify('pw', hash.replace('$2b$', '$2y$')), 'as PHP writes it');
  assert.deepStrictEqual(
    [crypt.BCryptVerify('pw', hash), crypt.BCryptVerify('pW', hash), crypt.BCryptVerify('pw', hash.slice(0, 29))],
    [true, false, false],
  );
});

test('one-time passwords', () => {
  const crypt = crypt2();
  const secret = (length) => '1234567890'.repeat(7).slice(0, length);
  assert.strictEqual(crypt.Hotp(secret(20), 'ascii', '09', 6, -1, 'sha1'), '520489');
  assert.strictEqual(crypt.Hotp('GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ', 'base32', '1', 10, -1, 'sha1'), '94287082');
  for (const typed of ['GEZDGNBVGY3TQOJQGEZDGNBVGY', 'gezd gnbv gy3t qojq gezd gnbv gy'])
    assert.strictEqual(crypt.Hotp(typed, 'base32', '1', 8, -1, 'sha1'), crypt.Hotp(secret(16), 'ascii', '1', 8, -1, 'sha1'));
  const atFour = crypto.createHmac('sha1', secret(20)).update(Buffer.alloc(8)).digest().readUInt32BE(4) & 0x7fffffff;
  assert.strictEqual(crypt.Hotp(secret(20), 'utf-8', '00', 8, 4, 'sha1'), `${atFour}`.slice(-8));
  assert.strictEqual(crypt.Hotp(secret(20), 'ascii', '00'.repeat(9), 6, -1, 'sha1'), null);
  for (const [length, hash, start, now, code] of [
    [20, 'sha1', '0', '1111111109', '07081804'],
    [32, 'sha256', '', '20000000000', '77737706'],
    [64, 'sha512', '1000', ' 1059', '90693936'],
    [20, 'sha1', '1000', '5', '84755224'],
  ])
    assert.strictEqual(crypt.Totp(secret(length), 'ascii', start, now, 30, 8, -1, hash), code);
  for (let counter = 16; counter < 64; counter++) {
    const message = hex(counter.toString(16).padStart(16, '0'));
    const fits = (crypto.createHmac('md5', 'key').update(message).digest()[15] & 15) <= 12;
    assert.strictEqual(crypt.Hotp('key', 'ascii', counter.toString(16), 6, -1, 'md5') !== null, fits);
  }
});

test('encodings and small helpers', () => {
  const crypt = crypt2();
  const cases = [
    ['Encode', [hex('fbff'), 'base64url'], '-_8'],
    ['Decode', ['+/8=', 'no such'], hex('fbff')],
    ['EncodeString', ['ä', 'iso-8859-1', 'hex'], 'E4'],
    ['DecodeString', ['E4', 'iso-8859-1', 'hex'], 'ä'],
    ['EncodeString', ['ä', 'no such', 'hex'], null],
    ['ReEncode', ['FBFF', 'hex', 'base64'], '+/8='],
    ['EncodeInt', [258, 6, false, 'hex'], '000000000102'],
    ['EncodeInt', [-2, 5, true, 'hex'], 'FEFFFFFF00'],
    ['EncodeInt', [258, 1, false, 'hex'], '02'],
    ['EncodeInt', [258, 0, false, 'hex'], null],
    ['BytesToString', [hex('00e4'), 'utf-16be'], 'ä'],
    ['BytesToString', [hex('00e4'), 'no such'], null],
    ['StringToBytes', ['ä', 'utf-16'], hex('e400')],
    ['TrimEndingWith', ['a.txt.txt', '.txt'], 'a'],
    ['TrimEndingWith', ['a', ''], 'a'],
    ['ByteSwap4321', [hex('01020304050607')], hex('04030201070605')],
    ['CompressBytes', [hex('')], hex('e1a794b300000000')],
    ['GenRandomBytesENC', [-1], null],
  ];
  for (const [method, args, expected] of cases) assert.deepStrictEqual(crypt[method](...args), expected, method);
  assert.match(crypt.GenRandomBytesENC(5), /^[0-9a-f]{10}$/);
  assert.match(crypt.GenerateUuid(), /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);

  const uu = crypt2({ UuFilename: 'a.bin', UuMode: '600' }).Encode(hex('010203'), 'uu');
  assert.deepStrictEqual([crypt.Decode(uu, 'uu'), crypt.UuFilename, crypt.UuMode], [hex('010203'), 'a.bin', '600']);
});

test('compression', () => {
  const crypt = crypt2({ Charset: 'utf-16' });
  const text = 'größer '.repeat(500);
  const bytes = Buffer.from(text, 'utf16le');
  const packed = crypt.CompressBytes(bytes);
  const encoded = packed.toString('hex');
  assert.deepStrictEqual(
    [crypt.CompressString(text), crypt.CompressBytesENC(bytes), crypt.CompressStringENC(text)],
    [packed, encoded, encoded],
  );
  assert.deepStrictEqual(
    [crypt.InflateBytes(packed), crypt.InflateBytesENC(encoded), crypt.InflateString(packed), crypt.InflateStringENC(encoded)],
    [bytes, bytes, text, text],
  );
  for (const end of [-8, 8, 3]) assert.strictEqual(crypt.InflateString(packed.subarray(0, end)), null);
  assert.strictEqual(crypt.InflateString(crypt.CompressString('')), '');
  assert.strictEqual(crypt.InflateString(bytes), null);
});
