'use strict';
// Key files in both directions between PrivateKey and PublicKey on one side and OpenSSL, Node, ssh-keygen and puttygen
// on the other.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run, must, newKey } = require('../../support');

const dir = scratch();
const PASSWORD = 'pässword, and longer than the 31 characters of one block';
const LEGACY = ['-provider', 'legacy', '-provider', 'default'];

const keys = {
  'RSA of 1032 bits': newKey('rsa', { modulusLength: 1032 }),
  'DSA with a short q': newKey('dsa', { modulusLength: 1024, divisorLength: 160 }),
  'DSA with a long q': newKey('dsa', { modulusLength: 1024, divisorLength: 256 }),
  ...Object.fromEntries(
    ['prime192v1', 'prime256v1', 'secp256k1', 'secp384r1', 'secp521r1'].map((c) => [c, newKey('ec', { namedCurve: c })]),
  ),
};
const rsa = keys['RSA of 1032 bits'];

const pkcs8 = (key) => key.export({ type: 'pkcs8', format: 'pem' });
const spki = (key) => crypto.createPublicKey(key).export({ type: 'spki', format: 'pem' });
const openssl = (args, input) => run('openssl', args, { input });

function binData(bytes) {
  const data = new tolvane.BinData();
  data.AppendBinary(Buffer.from(bytes));
  return data;
}

function load(bytes, password = '') {
  const key = new tolvane.PrivateKey();
  must(key, 'LoadAnyFormat', binData(bytes), password);
  return key;
}

// Two private keys are the same when what one signs fits the other's public key.
function assertSameKey(actual, expected, what) {
  const signature = crypto.sign('sha256', Buffer.from('text'), actual);
  assert.ok(crypto.verify('sha256', Buffer.from('text'), expected, signature), what);
  assert.strictEqual(spki(actual), spki(expected), what);
}
const assertHolds = (ours, expected, what) => assertSameKey(must(ours, 'GetPkcs8Pem'), expected, what);

for (const [name, key] of Object.entries(keys)) {
  test(`${name}: private and public forms`, () => {
    const type = key.asymmetricKeyType;
    const traditional = openssl(['pkey', '-traditional'], pkcs8(key));
    const der = key.export({ type: 'pkcs8', format: 'der' });
    const encrypted = key.export({ type: 'pkcs8', format: 'der', cipher: 'aes-256-cbc', passphrase: PASSWORD });
    for (const [form, bytes] of Object.entries({ pem: pkcs8(key), traditional, der, base64: der.toString('base64'), encrypted }))
      assertHolds(load(bytes, PASSWORD), key, form);

    const ours = load(der);
    assert.strictEqual(ours.KeyType, type === 'ec' ? 'ecc' : type);
    assertSameKey(ours.GetPkcs1Pem(), key, 'traditional');
    assertSameKey(crypto.createPrivateKey({ key: ours.GetPkcs8EncryptedPem(PASSWORD), passphrase: PASSWORD }), key, 'encrypted');
    assertHolds(load(ours.GetPkcs1()), key, 'our traditional DER');
    assertHolds(load(ours.GetXml()), key, 'our XML');

    const open = must(ours, 'GetPublicKey');
    assert.strictEqual(spki(open.GetPem(true)), spki(key));
    const longForms = name === 'prime192v1' ? [] : [open.GetPem(false), open.GetXml()]; // that curve has none
    for (const text of [spki(key), pkcs8(key), open.GetEncoded(true, 'base64'), ...longForms]) {
      const again = new tolvane.PublicKey();
      must(again, 'LoadFromString', text);
      assert.deepStrictEqual(again.GetDer(true), open.GetDer(true));
      must(again, 'LoadFromFile', dir('public', text));
      assert.deepStrictEqual(again.GetDer(true), open.GetDer(true));
    }
  });
}

test('points may be compressed, in keys and certificates', () => {
  for (const curve of ['prime192v1', 'prime256v1', 'secp256k1', 'secp384r1', 'secp521r1'])
    for (let i = 0; i < 4; i++) { // both signs
      const key = newKey('ec', { namedCurve: curve });
      const compressed = (...args) => openssl(['pkey', '-ec_conv_form', 'compressed', ...args], pkcs8(key));
      assertHolds(load(compressed()), key, curve);
      const open = new tolvane.PublicKey();
      must(open, 'LoadFromString', `${compressed('-pubout')}`);
      assert.strictEqual(spki(open.GetPem(true)), spki(key), curve);
      const cert = new tolvane.Cert();
      must(cert, 'LoadPem', `${openssl(['req', '-x509', '-key', dir('compressed', compressed()), '-subj', '/CN=a'])}`);
      assert.deepStrictEqual([cert.VerifySignature(), spki(cert.ExportPublicKey().GetPem(true))], [true, spki(key)], curve);
    }
  const foreign = new tolvane.PublicKey(); // no point of the curve has this x
  const der = openssl(['pkey', '-ec_conv_form', 'compressed', '-pubout', '-outform', 'DER'], pkcs8(keys.prime256v1));
  assert.strictEqual(foreign.LoadFromBinary(Buffer.concat([der.subarray(0, -32), Buffer.alloc(31), Buffer.of(1)])), false);
});

test('a key with three primes keeps them, or is not saved', () => {
  const pem = openssl(['genrsa', '-primes', '3', '2048']).toString();
  const ours = new tolvane.PrivateKey();
  must(ours, 'LoadPem', pem);
  for (const saved of [ours.GetPkcs8Pem(), ours.GetPkcs1Pem()])
    assert.strictEqual(pkcs8(crypto.createPrivateKey(saved)), pkcs8(crypto.createPrivateKey(pem)));
  const forSsh = new tolvane.SshKey();
  must(forSsh, 'FromOpenSshPrivateKey', pem);
  for (const [key, method, ...args] of [[ours, 'GetXml'], [ours, 'GetJwk'], [forSsh, 'ToPuttyPrivateKey', false]]) {
    assert.ok(!key[method](...args), method);
    assert.match(key.LastErrorText, /more than two primes/);
  }
  const rsa = new tolvane.Rsa();
  must(rsa, 'ImportPrivateKey', pem);
  assert.deepStrictEqual(rsa.SignBytes(Buffer.from('text'), 'sha256'), crypto.sign('sha256', Buffer.from('text'), pem));
});

test('JSON Web Keys and their thumbprints', () => {
  for (const key of [rsa, keys.prime256v1, keys.secp256k1, keys.secp384r1, keys.secp521r1]) {
    const jwk = key.export({ format: 'jwk' });
    const ours = new tolvane.PrivateKey();
    must(ours, 'LoadJwk', JSON.stringify(jwk));
    assert.deepStrictEqual(JSON.parse(ours.GetJwk()), jwk);
    const open = ours.GetPublicKey();
    const publicJwk = crypto.createPublicKey(key).export({ format: 'jwk' });
    assert.deepStrictEqual(JSON.parse(open.GetJwk()), publicJwk);
    const sorted = JSON.stringify(publicJwk, Object.keys(publicJwk).sort());
    for (const object of [ours, open])
      assert.strictEqual(object.GetJwkThumbprint('SHA-256'), crypto.createHash('sha256').update(sorted).digest('base64url'));
  }
});

test('every scheme under which OpenSSL protects a key, with the right and a wrong password', () => {
  const v1 = (scheme) => ['pkcs8', '-topk8', '-v1', scheme];
  const v2 = (cipher, hmac = 'SHA1') => ['pkcs8', '-topk8', '-v2', cipher, '-v2prf', `hmacWith${hmac}`];
  const commands = [
    ...['MD5-DES', 'MD5-RC2-64', 'SHA1-DES', 'SHA1-RC2-64'].map((scheme) => v1(`PBE-${scheme}`)),
    ...['RC4-128', 'RC4-40', '3DES', '2DES', 'RC2-128', 'RC2-40'].map((scheme) => v1(`PBE-SHA1-${scheme}`)),
    ...['des3', 'des', 'rc2', 'rc2-40-cbc', 'rc2-64-cbc'].map((cipher) => v2(cipher)),
    v2('aes128', 'SHA256'),
    v2('aes192', 'SHA384'),
    v2('aes256', 'SHA512'),
    ...['des3', 'des-ede3-cfb', 'des', 'aes128', 'aes192', 'aes256'].map((cipher) => ['rsa', '-traditional', `-${cipher}`]),
    ...['none', 'weak', 'strong'].map((level) => ['rsa', '-outform', 'PVK', `-pvk-${level}`]),
  ];
  for (const command of commands) {
    const file = openssl([...command, ...LEGACY, '-passout', `pass:${PASSWORD}`], pkcs8(rsa));
    const ours = load(file, PASSWORD);
    assertHolds(ours, rsa, command.join(' '));
    if (command.includes('-pvk-none')) continue;
    assert.strictEqual(ours.LoadAnyFormat(binData(file), 'wrong'), false, command.join(' '));
    assert.strictEqual(ours.KeyType, 'empty');
  }
});

test('the files of ssh-keygen', () => {
  for (const type of ['rsa', 'ecdsa', 'ed25519']) {
    for (const password of ['', PASSWORD]) {
      const file = dir(`${type}${password.length}`);
      run('ssh-keygen', ['-q', '-t', type, '-N', password, '-a', 2, '-f', file]);
      const ours = new tolvane.PrivateKey();
      must(ours, 'LoadEncryptedPemFile', file, password);
      assert.strictEqual(ours.KeyType, type === 'ecdsa' ? 'ecc' : type);
      const key = crypto.createPrivateKey(must(ours, 'GetPkcs8Pem'));
      const open = crypto.createPublicKey(must(ours, 'GetPublicKey').GetPem(true));
      assert.ok(open.equals(crypto.createPublicKey(key)), type);
      const again = load(must(ours, 'GetPkcs8Encrypted', PASSWORD), PASSWORD);
      assert.ok(key.equals(crypto.createPrivateKey(must(again, 'GetPkcs8Pem'))), type);
      const theirs = Buffer.from(fs.readFileSync(`${file}.pub`, 'utf8').split(' ')[1], 'base64');
      const numbers = Object.values(open.export({ format: 'jwk' })).filter((value) => value.length > 20);
      assert.ok(numbers.every((number) => theirs.includes(Buffer.from(number, 'base64url'))), type);
    }
  }
});

test('the protected keys in the two key stores of Java', () => {
  for (const type of ['JKS', 'JCEKS']) {
    const options = ['-keystore', dir(type), '-storetype', type, '-storepass', 'secret', '-keypass', 'secret', '-alias', 'k'];
    run('keytool', ['-genkeypair', '-keyalg', 'EC', '-dname', 'CN=k', ...options]);
    const store = fs.readFileSync(dir(type));
    const keyAt = 31; // behind the head of the file, the alias, the date and the key's length
    const ours = load(store.subarray(keyAt, keyAt + store.readUInt32BE(keyAt - 4)), 'secret');
    assert.ok(store.includes(ours.GetPublicKey().GetDer(true)), 'the certificate has the same public key');
  }
});

test('Pkcs8EncryptAlg chooses the cipher', () => {
  const ours = load(pkcs8(rsa));
  for (const [name, cipher] of [['aes128', 'aes-128'], ['aes192', 'aes-192'], [' AES256 ', 'aes-256'], ['', 'des-ede3']]) {
    ours.Pkcs8EncryptAlg = name;
    const pem = must(ours, 'GetPkcs8EncryptedPem', PASSWORD);
    assert.match(openssl(['asn1parse'], pem).toString(), new RegExp(`:${cipher}-cbc`));
    assertSameKey(crypto.createPrivateKey({ key: pem, passphrase: PASSWORD }), rsa, name);
  }
});

test('a cipher that is not known leaves no key weaker', () => {
  const ours = load(pkcs8(rsa));
  ours.Pkcs8EncryptAlg = 'aes-256-gcm';
  assert.strictEqual(ours.GetPkcs8EncryptedPem(PASSWORD), null);
});

test('the key of a PEM text from a key store keeps its attributes', () => {
  const keyFile = dir('store.key', pkcs8(rsa));
  const cert = openssl(['req', '-x509', '-key', keyFile, '-subj', '/CN=keys']);
  const pfx = openssl(['pkcs12', '-export', '-inkey', keyFile, '-keysig', '-passout', 'pass:'], cert);
  const ours = load(openssl(['pkcs12', '-nodes', '-passin', 'pass:'], pfx));
  assertHolds(ours, rsa);
  assert.match(openssl(['asn1parse'], load(ours.GetPkcs8()).GetPkcs8Pem()).toString(), /X509v3 Key Usage/);
});

test('the files of ssh-keygen and puttygen', () => {
  const passwordFile = dir('password', PASSWORD);
  for (const key of [rsa, keys['DSA with a short q'], keys.prime256v1, keys.secp384r1, keys.secp521r1]) {
    const file = dir('id');
    must(load(pkcs8(key)), 'SavePkcs8PemFile', file);
    fs.chmodSync(file, 0o600);
    const line = run('ssh-keygen', ['-y', '-f', file]).toString();
    const rfc4716 = run('ssh-keygen', ['-e', '-f', dir('id.line', line)]).toString();
    for (const text of [line, rfc4716]) {
      const open = new tolvane.PublicKey();
      must(open, 'LoadFromString', text);
      assert.strictEqual(spki(open.GetPem(true)), spki(key));
    }

    // puttygen wants the public point in the file of a curve's key, which ours leave out.
    if (key.asymmetricKeyType === 'ec') dir('id', key.export({ type: 'sec1', format: 'pem' }));
    const ppk = (...options) => {
      run('puttygen', [file, '-O', 'private', '-o', dir('id.ppk'), ...options]);
      return fs.readFileSync(dir('id.ppk'), 'utf8');
    };
    assertHolds(load(ppk('--ppk-param', 'version=3')), key, 'version 3');
    const plain = ppk('--ppk-param', 'version=2');
    const encrypted = ppk('--ppk-param', 'version=2', '-P', '--new-passphrase', passwordFile);
    assertHolds(load(plain), key, 'plain');
    assertHolds(load(encrypted, PASSWORD), key, 'encrypted');
    const ours = new tolvane.PrivateKey();
    assert.strictEqual(ours.LoadEncryptedPem(encrypted, 'wrong'), false);
    assert.strictEqual(ours.LoadPem(plain.replace('Comment: ', 'Comment: changed ')), false);
  }
});
