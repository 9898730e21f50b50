'use strict';
// Crypt2 without certificates: settings, encryption in memory and of files. Node's crypto is the second opinion.
const assert = require('node:assert');
const crypto = require('node:crypto');
const { once } = require('node:events');
const fs = require('node:fs');
const { test } = require('node:test');
const { Worker } = require('node:worker_threads');
const { tolvane, scratch, run, must } = require('../../support');

const dir = scratch();
const key = crypto.randomBytes(32);
const iv = crypto.randomBytes(16);
const nonce = iv.subarray(0, 12);
const crypt2 = (settings) => Object.assign(new tolvane.Crypt2(), settings);
const keyed = (settings) => crypt2({ SecretKey: key, IV: iv, ...settings });
const through = (cipher, data) => Buffer.concat([cipher.update(data), cipher.final()]);
const aesCbc = (data) => through(crypto.createCipheriv('aes-256-cbc', key, iv), data);

function refuses(crypt, reason, method, ...args) {
  crypt[method](...args);
  assert.strictEqual(crypt.LastMethodSuccess, false, method);
  assert.match(crypt.LastErrorText, reason);
}

function inPieces(crypt, method, data, size) {
  const results = [];
  for (let at = 0; at < data.length; at += size) {
    Object.assign(crypt, { FirstChunk: at === 0, LastChunk: at + size >= data.length });
    results.push(must(crypt, method, data.subarray(at, at + size)));
  }
  crypt.FirstChunk = true;
  return Buffer.concat(results);
}

test('settings: defaults, and what they make of a value', () => {
  const cases = [
    ['CryptAlgorithm', 'aes', '3-DES ', '3des'],
    ['CipherMode', 'cbc', 'G C-M', 'gcm'],
    ['CipherMode', 'cbc', 'xts', 'ecb'],
    ['HashAlgorithm', 'sha1', 'SHA-384', 'sha384'],
    ['MacAlgorithm', 'hmac', 'Poly-1305', 'poly1305'],
    ['Charset', 'utf-8', ' Windows-1252', 'windows-1252'],
    ['Charset', 'utf-8', 'no such', 'utf-8'],
    ['EncodingMode', 'base64', 'no such', 'base64'],
    ['BCryptWorkFactor', 10, 40, 31],
    ['HavalRounds', 3, 9, 5],
    ['IterationCount', 1024, 0, 1],
    ['KeyLength', 256, 100, 100],
    ['Pkcs7CryptAlg', 'aes', 'blowfish2', 'blowfish'],
    ['OaepHash', 'sha256', 'no such', 'sha1'],
    ['SigningAlg', 'PKCS1-V1_5', 'rsassa-pss', 'RSASSA-PSS'],
    ['IV', Buffer.alloc(0), Buffer.alloc(0), Buffer.alloc(16)],
    ['IV', Buffer.alloc(0), key, key.subarray(0, 16)],
  ];
  for (const [name, initial, given, kept] of cases) {
    assert.deepStrictEqual(crypt2()[name], initial, name);
    assert.deepStrictEqual(crypt2({ [name]: given })[name], kept, name);
  }
  const crypt = crypt2({ CryptAlgorithm: 'des' });
  crypt.SetEncodedKey('00112233445566778899aabbccddeeff', 'hex');
  crypt.SetEncodedIV('0102', 'hex');
  assert.deepStrictEqual(
    [crypt.KeyLength, crypt.GetEncodedKey('hex'), crypt.GetEncodedIV('hex')],
    [128, '00112233445566778899AABBCCDDEEFF', '0102000000000000'],
  );
  crypt.RandomizeKey();
  crypt.RandomizeIV();
  assert.deepStrictEqual([crypt.SecretKey.length, crypt.IV.length], [16, 8]);
});

test('an IV comes back as it was set, and a random one is as long as the cipher needs', () => {
  for (const [settings, given, random] of [
    [{ CipherMode: 'gcm' }, nonce, 16],
    [{ CipherMode: 'gcm' }, key, 16],
    [{ CryptAlgorithm: 'chacha20' }, nonce, 12],
    [{ CryptAlgorithm: 'chacha20', CipherMode: 'aead' }, nonce, 12],
    [{}, iv, 16],
  ]) {
    const crypt = crypt2(settings);
    crypt.SetEncodedIV(given.toString('hex'), 'hex');
    assert.strictEqual(crypt.GetEncodedIV('hexlower'), given.toString('hex'), JSON.stringify(settings));
    crypt.RandomizeIV();
    assert.strictEqual(crypt.GetEncodedIV('hex').length, random * 2, JSON.stringify(settings));
  }
});

test('hexadecimal and base32 as other programs and people write them', () => {
  const bytes = Buffer.from('00112233445566778899AABBCCDDEEFF', 'hex');
  const pairs = bytes.toString('hex').match(/../g);
  for (const separator of [' ', ':', '\r\n', ' : ']) {
    const text = `\n${pairs.join(separator)}\n`;
    for (const encoding of ['hex', 'hexlower', 'fingerprint']) {
      const [crypt, data] = [crypt2(), new tolvane.BinData()];
      crypt.SetEncodedKey(text, encoding);
      must(data, 'AppendEncoded', text, encoding);
      assert.deepStrictEqual([crypt.Decode(text, encoding), crypt.SecretKey, data.GetBinary()], [bytes, bytes, bytes]);
    }
  }
  for (const text of ['AAISEM2EKVTHPCEZVK54ZXPO74======', 'AAISEM2EKVTHPCEZVK54ZXPO74', 'aais em2e kvth pcez vk54 zxpo 74'])
    assert.deepStrictEqual(crypt2().Decode(text, 'base32'), bytes, text);
});

test('a key must come from as many rounds as were asked for, and have a length', () => {
  for (const method of ['Pbkdf1', 'Pbkdf2']) {
    const derive = (rounds, bits) => crypt2()[method]('pw', 'utf-8', 'sha1', '00112233', rounds, bits, 'hex');
    assert.strictEqual(derive(2, 128).length, 32);
    for (const [rounds, bits] of [[2 ** 32 + 1, 128], [2, 0], [2, 7], [2, -128], [2, 2 ** 32 + 128]])
      assert.strictEqual(derive(rounds, bits), null, `${method} ${rounds} ${bits}`);
  }
});

test('ciphers and modes: whole, in pieces and as files', () => {
  const cases = [
    ['aes-128-ecb', { KeyLength: 128, CipherMode: 'ecb' }, 16, null],
    ['aes-192-cfb', { KeyLength: 192, CipherMode: 'cfb' }, 24, iv],
    ...['cbc', 'ofb', 'ctr'].map((mode) => [`aes-256-${mode}`, { CipherMode: mode }, 32, iv]),
    ['des-ede3-cbc', { CryptAlgorithm: '3des' }, 24, iv.subarray(0, 8)],
    ['chacha20', { CryptAlgorithm: 'chacha20', InitialCount: 7 }, 32, Buffer.from([7, 0, 0, 0, ...nonce])],
  ];
  for (const [name, settings, keyBytes, start] of cases) {
    for (const size of [0, 1, 16, 333, 128000]) {
      const plain = crypto.randomBytes(size);
      const expected = through(crypto.createCipheriv(name, key.subarray(0, keyBytes), start), plain);
      const crypt = keyed(settings);
      const same = (got, wanted, how) => assert.ok(got.equals(wanted), `${name}, ${size} bytes, ${how}`);
      same(must(crypt, 'EncryptBytes', plain), expected, 'whole');
      same(must(crypt, 'DecryptBytes', expected), plain, 'whole, back');
      must(crypt, 'QxEncryptFile', dir('plain', plain), dir('encrypted'));
      same(fs.readFileSync(dir('encrypted')), expected, 'file');
      must(crypt, 'QxDecryptFile', dir('encrypted'), dir('back'));
      same(fs.readFileSync(dir('back')), plain, 'file, back');
      if (size !== 333) continue;
      same(inPieces(crypt, 'EncryptBytes', plain, 10), expected, 'pieces');
      same(inPieces(crypt, 'DecryptBytes', expected, 37), plain, 'pieces, back');
    }
  }
});

test('Blowfish goes round its key, so a key of 64 bytes that repeats is its half', () => {
  const encrypt = (SecretKey) => keyed({ CryptAlgorithm: 'blowfish2', SecretKey, KeyLength: SecretKey.length * 8 }).EncryptBytes(iv);
  assert.deepStrictEqual(encrypt(Buffer.concat([key, key])), encrypt(key));
});

test('text, encoded text and objects', () => {
  const text = 'Grüße € \u{1F511}';
  for (const [Charset, bytes] of [
    ['utf-8', Buffer.from(text)],
    ['utf-16', Buffer.from(text, 'utf16le')],
    ['bom-utf-8', Buffer.from(`\uFEFF${text}`)],
  ]) {
    const crypt = keyed({ Charset });
    const encrypted = aesCbc(bytes);
    const encoded = encrypted.toString('base64');
    assert.deepStrictEqual([crypt.EncryptString(text), crypt.DecryptString(encrypted)], [encrypted, text]);
    assert.deepStrictEqual([crypt.EncryptStringENC(text), crypt.DecryptStringENC(encoded)], [encoded, text]);
    assert.deepStrictEqual([crypt.EncryptBytesENC(bytes), crypt.DecryptBytesENC(encoded)], [encoded, bytes]);
    assert.strictEqual(crypt.EncryptEncoded(bytes.toString('base64')), encoded);
    assert.strictEqual(crypt.DecryptEncoded(encoded), bytes.toString('base64'));

    const [bd, sb, secure] = [new tolvane.BinData(), new tolvane.StringBuilder(), new tolvane.SecureString()];
    sb.Append(text);
    must(crypt, 'EncryptSb', sb, bd);
    must(crypt, 'DecryptSb', bd, sb);
    assert.deepStrictEqual([sb.GetAsString(), bd.GetBinary()], [text + text, bytes]);
    must(crypt, 'EncryptBd', bd);
    assert.deepStrictEqual(bd.GetBinary(), encrypted);
    must(crypt, 'DecryptBd', bd);
    assert.deepStrictEqual(bd.GetBinary(), bytes);
    must(crypt, 'DecryptSecureENC', encoded, secure);
    assert.deepStrictEqual([secure.Access(), crypt.EncryptSecureENC(secure)], [text, encoded]);
  }
});

test('what cannot work is refused, with the reason', () => {
  refuses(crypt2(), /No secret key has been set/, 'EncryptBytes', key);
  refuses(crypt2(), /No secret key has been set/, 'QxEncryptFile', dir('plain', key), dir('unkeyed'));
  refuses(keyed({ CryptAlgorithm: 'blowfish' }), /use "blowfish2"/, 'DecryptBytes', key);
  refuses(keyed({ Charset: 'us-ascii' }), /conversion failed/, 'EncryptString', '€');
  refuses(keyed(), /does not conform to EncodingMode/, 'DecryptStringENC', '***');
  refuses(keyed(), /not a multiple of the cipher block size/, 'DecryptBytes', nonce);
  refuses(keyed(), /Not enough bytes for the salt/, 'DecryptBytes', Buffer.from('Salted__'));
  assert.strictEqual(keyed().DecryptStringENC(''), '');

  const salted = Buffer.concat([Buffer.from('Salted__'), key.subarray(0, 24)]);
  const crypt = keyed();
  refuses(crypt, /needs a password/, 'DecryptBytes', salted);
  assert.deepStrictEqual(crypt.SecretKey, key, 'foreign data has no say about the key');
  assert.deepStrictEqual(crypt2({ CryptAlgorithm: 'none' }).DecryptBytes(salted), salted);
});

test('a wrong password is noticed where the format always pads', () => {
  const text = Buffer.from('twenty-two bytes long.');
  for (const CryptAlgorithm of ['pbes1', 'pbes2']) {
    const encrypted = crypt2({ CryptAlgorithm, PbesPassword: 'right' }).EncryptBytes(text);
    const wrong = crypt2({ CryptAlgorithm, PbesPassword: 'wrong' });
    refuses(wrong, /no valid padding/, 'DecryptBytes', encrypted);
    refuses(wrong, /no valid padding/, 'QxDecryptFile', dir('only copy', encrypted), dir('only copy'));
    assert.deepStrictEqual(fs.readFileSync(dir('only copy')), encrypted);
  }
  const unpadded = crypt2({ CryptAlgorithm: 'pbes2', PbesAlgorithm: 'arc4', PbesPassword: 'pw' });
  assert.deepStrictEqual(must(unpadded, 'DecryptBytes', unpadded.EncryptBytes(text)), text);
  refuses(crypt2(), /no valid padding/, 'MySqlAesDecrypt', crypt2().MySqlAesEncrypt('text', 'right'), 'wrong');

  const salted = Buffer.from('Salted__saltsalt'.padEnd(48));
  const crypt = crypt2();
  crypt.SetSecretKeyViaPassword('wrong');
  const own = must(crypt, 'EncryptBytes', text);
  refuses(crypt, /no valid padding/, 'DecryptBytes', salted);
  assert.deepStrictEqual(must(crypt, 'DecryptBytes', own), text, 'the key from a foreign salt is for that message alone');
  refuses(crypt, /ends after its header/, 'DecryptBytes', salted.subarray(0, 16));
  assert.throws(() => inPieces(crypt, 'DecryptBytes', salted, 20), /no valid padding/);
  crypt.FirstChunk = true;
  assert.strictEqual(must(crypt, 'DecryptBytes', salted.subarray(16)).length, 32, 'bare data may have no padding');
});

test('nothing new is made under an unknown name, and old data are still read', () => {
  const old = keyed({ CipherMode: 'ecb' }).EncryptBytes(iv);
  for (const CipherMode of ['aes-256-cbc', 'aes-gcm', 'ccm']) {
    refuses(keyed({ CipherMode }), /meaning: ecb/, 'EncryptBytes', iv);
    refuses(keyed({ CipherMode }), /meaning: ecb/, 'QxEncryptFile', dir('plain', iv), dir('not written'));
    assert.deepStrictEqual(keyed({ CipherMode }).DecryptBytes(old), iv);
  }
  for (const [settings, meaning, ...call] of [
    [{ CryptAlgorithm: 'des3' }, 'aes', 'EncryptBytes', iv],
    [{ CryptAlgorithm: 'aes-256-gcm' }, 'aes', 'EncryptBytes', iv],
    [{ CryptAlgorithm: 'pbes2', PbesAlgorithm: 'camellia', PbesPassword: 'pw' }, 'aes', 'EncryptBytes', iv],
    [{ HashAlgorithm: 'sha3-256' }, 'sha1', 'HashStringENC', 'x'],
    [{ HashAlgorithm: 'SHA_256' }, 'sha1', 'MacStringENC', 'x'],
    [{ MacAlgorithm: 'hmac-sha256' }, 'hmac', 'MacStringENC', 'x'],
    [{ MacAlgorithm: 'cmac' }, 'hmac', 'MacStringENC', 'x'],
    [{}, 'sha512', 'Pbkdf2', 'pw', 'utf-8', 'sha512-256', '00', 1, 64, 'hex'],
    [{}, 'sha1', 'Totp', 'MFRGG', 'base32', '0', '59', 30, 6, -1, 'sha3-256'],
  ])
    refuses(keyed(settings), new RegExp(`meaning: ${meaning}`), ...call);
  for (const CryptAlgorithm of ['', 'AES-256', 'aes-256-cbc', 'rijndael'])
    assert.deepStrictEqual(must(keyed({ CryptAlgorithm }), 'EncryptBytes', iv), aesCbc(iv), CryptAlgorithm);
  must(keyed({ CryptAlgorithm: 'aes-256-gcm', CipherMode: 'gcm' }), 'EncryptBytes', iv);
});

test('a key, IV or salt that cannot be read does not leave the one of the message before', () => {
  const pbes2 = { CryptAlgorithm: 'pbes2', PbesAlgorithm: 'aes', PbesPassword: 'pw' };
  for (const [settings, method, text, reason] of [
    [{}, 'SetEncodedKey', '!!', /No secret key/],
    [{}, 'SetEncodedKey', '', /No secret key/],
    [{ CipherMode: 'gcm' }, 'SetEncodedIV', '!!', /no IV/],
    [pbes2, 'SetEncodedIV', '!!', /no IV/],
    [pbes2, 'SetEncodedSalt', '!!', /no salt/],
  ]) {
    const crypt = keyed(settings);
    refuses(crypt, /do not belong to its encoding|is empty/, method, text, 'base64');
    refuses(crypt, reason, 'EncryptBytes', iv);
    must(crypt, method, iv.toString('base64'), 'base64');
    must(crypt, 'EncryptBytes', iv);
  }
  refuses(crypt2(), /No certificate/, 'AddEncryptCert', new tolvane.Cert());
});

test('the last piece may be empty, and pieces may be cut anywhere', () => {
  const text = 'größer als 16 Bytes, пароль, 你好 😀';
  for (const plain of [Buffer.alloc(0), iv, key, Buffer.alloc(32, 1), Buffer.from(text)]) { // ones look like padding
    const pieces = (method, data, size) => {
      const crypt = keyed();
      const results = [];
      for (let at = 0; at === 0 || at < data.length + size; at += size) {
        Object.assign(crypt, { FirstChunk: at === 0, LastChunk: at >= data.length });
        results.push(must(crypt, method, data.subarray(at, at + size)));
      }
      return results;
    };
    for (const size of [1, 16, 32, 50]) {
      assert.deepStrictEqual(Buffer.concat(pieces('EncryptBytes', plain, size)), aesCbc(plain), `${plain.length} ${size}`);
      assert.deepStrictEqual(Buffer.concat(pieces('DecryptBytes', aesCbc(plain), size)), plain, `${plain.length} ${size}`);
    }
    if (plain.length > 32) assert.strictEqual(pieces('DecryptString', aesCbc(plain), 16).join(''), text);
    if (plain.length) assert.deepStrictEqual(must(keyed(), 'DecryptBytesENC', pieces('EncryptBytesENC', plain, 16).join('')), plain);
  }
  for (const CryptAlgorithm of ['pki', 'pbes1', 'pbes2'])
    refuses(crypt2({ CryptAlgorithm, PbesPassword: 'pw', LastChunk: false }), /whole messages/, 'EncryptBytes', iv);

  // A short file gives a single piece, and its tag goes with it.
  const aead = { CryptAlgorithm: 'chacha20', CipherMode: 'aead', IV: nonce };
  const sealed = inPieces(keyed(aead), 'EncryptBytes', iv, 100);
  assert.deepStrictEqual([sealed.length, must(keyed(aead), 'DecryptBytes', sealed)], [32, iv]);
});

test('authenticated modes hand out nothing that was altered', () => {
  const plain = crypto.randomBytes(100);
  for (const [name, settings] of [
    ['aes-256-gcm', { CipherMode: 'gcm', IV: nonce }],
    ['aes-256-gcm', { CipherMode: 'gcm', IV: key }],
    ['chacha20-poly1305', { CryptAlgorithm: 'chacha20', CipherMode: 'aead', IV: nonce }],
  ]) {
    const peer = crypto.createCipheriv(name, key, settings.IV, { authTagLength: 16 }).setAAD(Buffer.from('header'));
    const encrypted = through(peer, plain);
    const tag = peer.getAuthTag();
    const crypt = keyed(settings);
    crypt.SetEncodedAad('header', 'ascii');
    assert.deepStrictEqual([crypt.EncryptBytes(plain), crypt.GetEncodedAuthTag('base64')], [encrypted, tag.toString('base64')]);
    const pieces = inPieces(crypt, 'EncryptBytes', plain, 7);
    assert.deepStrictEqual(pieces, settings.CipherMode === 'aead' ? Buffer.concat([encrypted, tag]) : encrypted);
    assert.deepStrictEqual(inPieces(crypt, 'DecryptBytes', pieces, 9), plain);
    assert.deepStrictEqual(crypt.DecryptBytes(encrypted), plain);

    encrypted[50] ^= 1;
    const bd = new tolvane.BinData();
    bd.LoadBinary(encrypted);
    refuses(crypt, /tag/i, 'DecryptBd', bd);
    assert.deepStrictEqual(bd.GetBinary(), encrypted);
    refuses(crypt, /tag/i, 'DecryptBytes', Buffer.alloc(0));
    refuses(crypt, /tag/i, 'QxDecryptFile', dir('altered', encrypted), dir('unverified'));
    assert.ok(!fs.existsSync(dir('unverified')));
  }
});

test('a file may be encrypted onto itself, also through a link', () => {
  const plain = crypto.randomBytes(200000);
  const file = dir('self/file', plain);
  fs.chmodSync(file, 0o640);
  fs.symlinkSync(file, dir('self/link'));
  const pbes2 = { CryptAlgorithm: 'pbes2', PbesAlgorithm: 'aes', PbesPassword: 'pw' };
  for (const crypt of [keyed(), keyed(pbes2)]) {
    must(crypt, 'QxEncryptFile', file, file);
    assert.ok(fs.readFileSync(file).equals(crypt.EncryptBytes(plain)));
    must(crypt, 'QxDecryptFile', file, dir('self/link'));
    assert.ok(fs.readFileSync(file).equals(plain));
  }
  assert.strictEqual(fs.statSync(file).mode & 0o777, 0o640);
  assert.deepStrictEqual(fs.readdirSync(dir('self')), ['file', 'link']);
});

test('an abort, a full disk or a missing input loses nothing', () => {
  const plain = crypto.randomBytes(1000000);
  const file = dir('kept/file', plain);
  const aborting = keyed({ PercentDone: (percent) => percent > 30 });
  assert.strictEqual(aborting.QxEncryptFile(file, file), false);
  assert.strictEqual(aborting.QxEncryptFile(file, dir('kept/new')), false);
  assert.strictEqual(keyed().QxEncryptFile(dir('missing'), file), false);
  assert.strictEqual(keyed().QxEncryptFile(file, '/dev/full'), false);
  const script = `const crypt = new (require(process.argv[1]).Crypt2)();
    crypt.RandomizeKey();
    console.log(crypt.QxEncryptFile(process.argv[2], process.argv[2]));`;
  const limited = ['-c', 'trap "" XFSZ; ulimit -f 100; LD_PRELOAD=$0 exec "$@"', process.env.LD_PRELOAD || ''];
  assert.strictEqual(`${run('sh', [...limited, process.execPath, '-e', script, require.resolve('../../..'), file])}`, 'false\n');
  assert.ok(fs.readFileSync(file).equals(plain));
  assert.deepStrictEqual(fs.readdirSync(dir('kept')), ['file']);
});

test('a progress function may encrypt with the same object, and harms neither the file nor its tag', () => {
  const plain = crypto.randomBytes(1000000);
  for (const CipherMode of ['cbc', 'gcm']) {
    const crypt = keyed({ CipherMode });
    const used = [];
    crypt.PercentDone = () => { used.push(must(crypt, 'EncryptStringENC', 'told')); };
    for (const [method, ...files] of [['QxEncryptFile', dir('busy', plain), dir('busy.enc')], ['QxDecryptFile', dir('busy.enc'), dir('busy.out')]]) {
      must(crypt, method, ...files);
      assert.deepStrictEqual([used.length > 9, new Set(used.splice(0)).size], [true, 1], method);
    }
    assert.ok(fs.readFileSync(dir('busy.out')).equals(plain));
    assert.ok(must(keyed({ CipherMode, PercentDone: null }), 'EncryptBytes', plain).equals(fs.readFileSync(dir('busy.enc'))));
  }
  for (const [name, value] of Object.entries({ CipherMode: 'ecb', CryptAlgorithm: 'pbes2', PaddingScheme: 3, IV: Buffer.alloc(16), SecretKey: iv })) {
    const crypt = keyed({ PercentDone() { crypt[name] = value; } });
    must(crypt, 'QxEncryptFile', dir('busy', plain), dir('busy.enc'));
    assert.deepStrictEqual([crypt[name], aesCbc(plain).equals(fs.readFileSync(dir('busy.enc')))], [value, true], name);
  }
});

test('no secret reaches the log, however verbose', () => {
  const secret = 'a secret of thirty-two bytes ...';
  const hex = Buffer.from(secret).toString('hex');
  const crypt = crypt2({ VerboseLogging: true, BCryptWorkFactor: 4, PbesPassword: secret });
  const hash = crypt.BCryptHash(secret);
  const mac = crypto.createHmac('sha1', secret).update(Buffer.alloc(8)).digest('hex');
  const forms = [secret, hex, Buffer.from(secret).toString('base64'), hash.slice(29), mac];
  for (const call of [
    () => crypt.SetSecretKeyViaPassword(secret),
    () => crypt.SetEncodedKey(hex, 'hex'),
    () => crypt.GetEncodedKey('hex'),
    () => crypt.EncryptStringENC(secret),
    () => crypt.DecryptStringENC(crypt.EncryptStringENC(secret)),
    () => crypt.SetMacKeyEncoded(hex, 'hex'),
    () => crypt.Pbkdf2(secret, 'utf-8', 'sha1', '00', 1, 64, 'hex'),
    () => crypt.MySqlAesEncrypt(secret, secret),
    () => crypt.AesKeyWrap(hex, hex, 'hex'),
    () => crypt.BCryptVerify(secret, hash),
    () => crypt.Hotp(secret, 'ascii', '00', 6, -1, 'sha1'),
    () => Object.assign(crypt, { CryptAlgorithm: 'pbes2' }).EncryptStringENC(secret),
  ]) {
    call();
    assert.ok(crypt.LastMethodSuccess, `${call}`);
    for (const form of forms) assert.ok(!crypt.LastErrorText.toLowerCase().includes(form.toLowerCase()), `${call}`);
  }
});

test('a worker ends although its password hash would take days', async () => {
  const worker = new Worker(`const { Crypt2 } = require(${JSON.stringify(require.resolve('../../..'))});
    require('node:worker_threads').parentPort.postMessage(0);
    Object.assign(new Crypt2(), { BCryptWorkFactor: 31 }).BCryptHash('secret');`, { eval: true });
  await once(worker, 'message');
  assert.strictEqual(await worker.terminate(), 1);
});

test('settings that would weaken the encryption in silence are refused', () => {
  const latin = keyed({ Charset: 'iso-8859-1' });
  refuses(latin, /Charset lacks/, 'GenerateSecretKey', 'пароль');
  refuses(latin, /Charset lacks/, 'SetMacKeyString', 'пароль');
  refuses(crypt2(), /do not belong to its encoding/, 'SetMacKeyEncoded', '!!', 'base64');
  refuses(crypt2(), /do not belong to its encoding/, 'Pbkdf2', 'pw', 'utf-8', 'sha1', '!!', 1, 64, 'base64');
  refuses(crypt2(), /No MAC key/, 'MacStringENC', 'text');
  latin.SetSecretKeyViaPassword('пароль');
  refuses(latin, /No secret key/, 'EncryptBytes', iv);
  for (const [reason, settings] of [
    [/Charset lacks/, { CryptAlgorithm: 'pbes2', Charset: 'us-ascii', PbesPassword: 'пароль1' }],
    [/zero byte/, { CryptAlgorithm: 'pbes2', Charset: 'utf-16', PbesPassword: 'long' }],
    [/nothing of the password/, { CryptAlgorithm: 'pbes2', PbesAlgorithm: 'aes', KeyLength: 0, PbesPassword: 'pw' }],
    [/Without a PbesPassword/, { CryptAlgorithm: 'pbes2' }],
    [/no mode "gcm"/, { CryptAlgorithm: 'chacha20', CipherMode: 'gcm' }],
  ])
    refuses(keyed(settings), reason, 'EncryptBytes', iv);
});
