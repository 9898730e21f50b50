'use strict';
const assert = require('node:assert');
const fs = require('node:fs');
const { test } = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');
const { certOf, derOf, serverWithKey, subjectsOf } = require('./certs');

const SECRET = '00112233445566778899AABBCCDDEEFF';
const KEY = serverWithKey().ExportPrivateKey().GetJwk();
const CHAIN = subjectsOf(serverWithKey().GetCertChain());
const countsOf = (store) => [store.NumPrivateKeys, store.NumTrustedCerts, store.NumSecretKeys];

function fullStore() {
  const store = new tolvane.JavaKeyStore();
  must(store, 'AddPrivateKey', serverWithKey(), ` My='Key" `, 'keypass');
  must(store, 'AddTrustedCert', certOf('root'), 'RÖOT 😀');
  must(store, 'AddTrustedCert', certOf('client'), 'client');
  must(store, 'AddSecretKey', SECRET, 'hex', ' AES ', 'Se"cret', 'keypass');
  return store;
}

function jwkSetOf(store, password) {
  const text = new tolvane.StringBuilder();
  must(store, 'ToJwkSet', password, text);
  return JSON.parse(text.GetAsString());
}

function jsonOf(value) {
  const json = new tolvane.JsonObject();
  must(json, 'Load', JSON.stringify(value));
  return json;
}

test('every kind of entry comes back from the file, under its alias in lower case', () => {
  const original = fullStore();
  assert.strictEqual(original.GetPrivateKeyAlias(0), 'MyKey');
  const store = new tolvane.JavaKeyStore();
  must(store, 'LoadEncoded', 'storepass', must(original, 'ToEncodedString', 'storepass', 'base64'), 'base64');
  assert.deepStrictEqual(
    [store.GetPrivateKeyAlias(0), store.GetTrustedCertAlias(0), store.GetSecretKeyAlias(0)],
    ['mykey', 'röot 😀', 'se"cret'],
  );
  assert.strictEqual(must(store, 'FindPrivateKey', 'keypass', 'MYKEY', false).GetJwk(), KEY);
  assert.strictEqual(store.FindPrivateKey('keypass', 'MYKEY', true), null);
  assert.deepStrictEqual(subjectsOf(store.FindCertChain('mykey', true)), CHAIN);
  assert.strictEqual(must(store, 'FindTrustedCert', 'RÖOT 😀', false).SubjectCN, 'Test Root');
  assert.strictEqual(store.GetSecretKey('keypass', 0, 'hex'), SECRET);
  assert.deepStrictEqual(store.ToBinary('storepass'), original.ToBinary('storepass'));
});

test('an alias gets the small letters that Java makes of it', () => {
  for (const [alias, small] of [['ΟΔΟΣ', 'οδος'], ['ΣΟΦΙΑ ΟΔΟΣ2', 'σοφια οδος2'], ['İzmir', 'i\u0307zmir']]) {
    const [store, again] = [new tolvane.JavaKeyStore(), new tolvane.JavaKeyStore()];
    must(store, 'AddTrustedCert', certOf('root'), alias);
    must(again, 'LoadBinary', 'storepass', must(store, 'ToBinary', 'storepass'));
    assert.strictEqual(again.GetTrustedCertAlias(0), small);
    must(again, 'FindTrustedCert', alias, false);
  }
});

test('a large store is read back', () => {
  const [store, again] = [new tolvane.JavaKeyStore(), new tolvane.JavaKeyStore()];
  const cert = certOf('root');
  const count = 10001;
  for (let i = 0; i < count; i++) store.AddTrustedCert(cert, `a${i}`);
  must(again, 'LoadBinary', 'storepass', store.ToBinary('storepass'));
  assert.strictEqual(again.NumTrustedCerts, count);
});

test('the digest is checked unless the script does without it', () => {
  const file = fullStore().ToBinary('storepass');
  const bare = file.subarray(0, -20);
  const store = new tolvane.JavaKeyStore();
  for (const [verify, password, bytes, loads] of [
    [true, 'storepass', Buffer.concat([file, Buffer.from('more')]), true],
    [true, 'wrong', file, false],
    [true, '', file, false],
    [true, 'storepass', bare, false],
    [false, '', file, true],
    [false, 'wrong', file, false],
    [false, 'wrong', bare, true],
  ]) {
    store.VerifyKeyedDigest = verify;
    assert.strictEqual(store.LoadBinary(password, bytes), loads, `${verify} ${password} ${bytes.length}`);
    assert.strictEqual(store.NumTrustedCerts, loads ? 2 : 0);
  }
  store.VerifyKeyedDigest = true;
  for (let at = 0; at < file.length; at += 13) {
    const altered = Buffer.from(file);
    altered[at] ^= 0x80;
    assert.ok(!store.LoadBinary('storepass', altered) && !store.LoadBinary('storepass', file.subarray(0, at)), `${at}`);
  }
});

test('a file of version 1 stays one until it gets a secret key', () => {
  const der = derOf('root');
  const entry = `00000002 0001 61 0000000000000001 ${der.length.toString(16).padStart(8, '0')}${der.toString('hex')}`;
  const file = Buffer.from(`feedfeed 00000001 00000001 ${entry}`.replaceAll(' ', ''), 'hex');
  const store = new tolvane.JavaKeyStore();
  store.VerifyKeyedDigest = false;
  must(store, 'LoadBinary', '', file);
  assert.deepStrictEqual(store.ToBinary('x').subarray(0, -20), file);
  must(store, 'AddSecretKey', SECRET, 'hex', 'AES', 's', '');
  assert.match(store.ToEncodedString('x', 'hex'), /^CECECECE00000002/);
  must(store, 'LoadBinary', 'x', store.ToBinary('x'));
  assert.deepStrictEqual(countsOf(store), [0, 1, 1]);
});

test('entries are renamed, removed and given other passwords', () => {
  const store = fullStore();
  must(store, 'ChangePassword', 0, 'keypass', ' a b ');
  assert.strictEqual(must(store, 'GetPrivateKey', ' a b ', 0).GetJwk(), KEY);
  must(store, 'SetAlias', 1, 1, ' Other ');
  must(store, 'RemoveEntry', 1, 0);
  must(store, 'RemoveEntry', 2, 0);
  assert.deepStrictEqual([store.GetTrustedCertAlias(0), ...countsOf(store)], ['Other', 0, 1, 1]);

  store.RequireCompleteChain = false;
  must(store, 'AddPrivateKey', serverWithKey([]), ' ', 'keypass');
  assert.deepStrictEqual([store.GetPrivateKeyAlias(0), store.GetCertChain(0).NumCerts], ['cn.example', 1]);
  must(store, 'SetAlias', 2, 0, 'x'.repeat(65536));
  assert.strictEqual(store.ToBinary('x').length, 0);
  assert.match(store.LastErrorText, /65535 bytes/);
});

test('what cannot be done fails with its reason, changes nothing and logs no secret', () => {
  const store = fullStore();
  store.VerboseLogging = true;
  const before = store.ToBinary('x');
  for (const [reason, method, ...args] of [
    [/has no private key/, 'AddPrivateKey', certOf('server'), 'a', 'hidden'],
    [/Failed to get cert chain/, 'AddPrivateKey', serverWithKey(['sub']), 'a', 'hidden'],
    [/no certificate/, 'AddTrustedCert', new tolvane.Cert(), 'a'],
    [/Invalid secret key/, 'AddSecretKey', '001122', 'hex', 'AES', 'a', 'hidden'],
    [/Failed to load private key/, 'ChangePassword', 0, 'hidden', 'new'],
    [/cannot be the empty string/, 'ChangePassword', 0, 'keypass', ' '],
    [/cannot be the empty string/, 'SetAlias', 1, 0, ' '],
    [/invalidEntryType: 3/, 'RemoveEntry', 3, 0],
    [/indexOutOfRange: 1/, 'RemoveEntry', 2, 1],
    [/indexOutOfRange: -1/, 'GetTrustedCert', -1],
    [/Password is incorrect/, 'GetPrivateKey', 'hidden', 0],
    [/opens none/, 'ToPem', 'hidden'],
    [/opens none/, 'ToPfx', 'hidden'],
    [/opens none/, 'ToJwkSet', 'hidden', new tolvane.StringBuilder()],
    [/Failed to unseal key/, 'GetSecretKey', 'hidden', 0, 'hex'],
  ]) {
    assert.ok(!store[method](...args), method);
    assert.match(store.LastErrorText, reason);
    assert.doesNotMatch(store.LastErrorText, /hidden|keypass|001122/);
  }
  must(store, 'GetSecretKey', 'keypass', 0, 'hex');
  assert.doesNotMatch(store.LastErrorText, /001122/);
  assert.deepStrictEqual(store.ToBinary('x'), before);

  assert.strictEqual(store.LoadBinary('x', serverWithKey().ExportToPfxData('x', true)), false);
  assert.match(store.LastErrorText, /actually a PFX/);
});

test('a store becomes a PFX with each certificate once, and a store again with the same entries', () => {
  const pfx = must(fullStore(), 'ToPfx', 'keypass');
  assert.deepStrictEqual(subjectsOf(pfx), [...CHAIN, certOf('client').SubjectDN]);
  const store = must(pfx, 'ToJavaKeyStore', 'first', 'other');
  assert.deepStrictEqual(countsOf(store), [1, 3, 1]); // the certificate of the key is trusted too
  assert.strictEqual(store.GetSecretKey('other', 0, 'hex'), SECRET);
  assert.deepStrictEqual([store.GetSecretKeyAlias(0), store.GetTrustedCertAlias(2)], ['Se"cret', 'client']);
  assert.strictEqual(must(store, 'FindPrivateKey', 'other', 'first', true).GetJwk(), KEY);
  assert.strictEqual(store.GetTrustedCertAlias(0), CHAIN[0].toLowerCase());

  const [served, own] = [new tolvane.JavaKeyStore(), new tolvane.Pfx()];
  must(own, 'AddCert', serverWithKey(), true);
  for (let start = 0; start < 3; start++) must(served, 'AddPfx', own, 'me', 'pw');
  assert.deepStrictEqual(countsOf(served), [1, 1, 0], 'a service that adds it at each start');
});

test('a store becomes PEM, without the keys that the password does not open', () => {
  const trusted = [CHAIN[2], certOf('client').SubjectDN];
  const pem = must(fullStore(), 'ToPem', 'keypass');
  assert.deepStrictEqual([pem.GetPrivateKey(0).GetJwk(), ...subjectsOf(pem)], [KEY, ...CHAIN, ...trusted]);
  const store = fullStore();
  must(store, 'AddPrivateKey', serverWithKey(), 'second', 'other');
  assert.strictEqual(must(store, 'ToPem', 'other').NumPrivateKeys, 1);
  assert.strictEqual(store.ToPfx('other'), null, 'a PFX has all keys');
});

test('entries that Java would take for one are all written, and a renewed one takes the place of the old', () => {
  const store = new tolvane.JavaKeyStore();
  must(store, 'AddPrivateKey', serverWithKey(), 'Key', 'keypass');
  must(store, 'AddPrivateKey', serverWithKey(), 'key', 'keypass');
  must(store, 'AddPrivateKey', serverWithKey(), 'Key', 'newpass');
  must(store, 'AddTrustedCert', certOf('root'), 'key');
  must(store, 'AddTrustedCert', certOf('client'), 'key-2');
  assert.deepStrictEqual(countsOf(store), [2, 2, 0]);
  must(store, 'GetPrivateKey', 'newpass', 0);
  const again = new tolvane.JavaKeyStore();
  must(again, 'LoadBinary', 'x', must(store, 'ToBinary', 'x'));
  const aliases = [0, 1].flatMap((i) => [again.GetPrivateKeyAlias(i), again.GetTrustedCertAlias(i)]);
  assert.deepStrictEqual(aliases.sort(), ['key', 'key-2', 'key-3', 'key-4']);
});

test('entries of a file are renewed under the aliases that they were given', () => {
  const store = new tolvane.JavaKeyStore();
  must(store, 'LoadBinary', 'x', fullStore().ToBinary('x'));
  must(store, 'AddPrivateKey', serverWithKey(), 'MyKey', 'newpass');
  must(store, 'AddTrustedCert', certOf('root'), 'RÖOT 😀');
  must(store, 'AddSecretKey', SECRET.slice(8), 'hex', 'AES', 'Se"cret', 'newpass');
  assert.deepStrictEqual(countsOf(store), [1, 2, 1]);
  must(store, 'GetPrivateKey', 'newpass', 0);
  assert.strictEqual(store.GetSecretKey('newpass', 0, 'hex'), SECRET.slice(8));
});

test('a store becomes a set of JSON Web Keys, and a store again', () => {
  const set = jwkSetOf(fullStore(), 'keypass');
  assert.deepStrictEqual(set.keys, [
    { ...JSON.parse(KEY), kid: 'MyKey', x5c: ['server', 'sub', 'root'].map((name) => derOf(name).toString('base64')) },
    { kty: 'oct', alg: 'AES', k: Buffer.from(SECRET, 'hex').toString('base64url'), kid: 'Se"cret' },
  ]);
  assert.deepStrictEqual(jwkSetOf(new tolvane.JavaKeyStore(), 'any'), { keys: [] });

  const store = fullStore();
  must(store, 'LoadJwkSet', 'other', jsonOf(set));
  assert.deepStrictEqual(countsOf(store), [1, 1, 1]);
  assert.deepStrictEqual(
    jwkSetOf(store, 'other').keys,
    set.keys.map((key) => ({ ...key, kid: key.kid.toLowerCase() })),
  );
  must(store, 'LoadJwkSet', 'x', jsonOf({ keys: set.keys.flatMap((key) => ['id', 'ID'].map((kid) => ({ ...key, kid }))) }));
  assert.deepStrictEqual(countsOf(store).filter((_, i) => i !== 1), [2, 2], 'none replaces another with the same name');
  for (const [key, reason] of [
    [JSON.parse(KEY), /The certificate chain is empty/],
    [{ kty: 'OKP' }, /unsupportedKeyType: OKP/],
    [5, /Failed to get key at index/],
  ]) {
    assert.strictEqual(store.LoadJwkSet('x', jsonOf({ keys: [key] })), false);
    assert.match(store.LastErrorText, reason);
  }
});

test('the trusted certificates of a store become trusted roots', () => {
  const roots = new tolvane.TrustedRoots();
  assert.strictEqual(roots.AddJavaKeyStore(new tolvane.JavaKeyStore()), false);
  must(roots, 'AddJavaKeyStore', fullStore());
  assert.deepStrictEqual(subjectsOf(roots), [CHAIN[2], certOf('client').SubjectDN]);
});

test('a new store is for its owner alone, and one that is there keeps its permissions', () => {
  const dir = scratch();
  const store = fullStore();
  for (const [name, from] of [['a.jks', store], ['a.pfx', must(store, 'ToPfx', 'keypass')]]) {
    for (const mode of [0o600, 0o640]) {
      must(from, 'ToFile', 'new', dir(name));
      assert.strictEqual(fs.statSync(dir(name)).mode & 0o777, mode, name);
      fs.chmodSync(dir(name), 0o640);
    }
  }
});

test('a store that cannot be written in full leaves the old file whole', () => {
  const path = scratch()('store');
  must(fullStore(), 'ToFile', 'old', path);
  const script = `const store = new (require(process.argv[1]).tolvane.JavaKeyStore)();
    console.log(store.LoadFile('old', process.argv[2]), store.ToFile('new', process.argv[2]));`;
  const limited = ['-c', `trap '' XFSZ; ulimit -f 1; LD_PRELOAD="$0" exec "$@"`, process.env.LD_PRELOAD ?? ''];
  const said = run('sh', [...limited, process.execPath, '-e', script, require.resolve('../../support'), path]);
  assert.strictEqual(String(said), 'true false\n');
  must(new tolvane.JavaKeyStore(), 'LoadFile', 'old', path);
});
