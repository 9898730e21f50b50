'use strict';
// PFX files and Java key stores, to and from OpenSSL, keytool and NSS.
const assert = require('node:assert');
const crypto = require('node:crypto');
const fs = require('node:fs');
const test = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');
const { certFile, pemOf, certOf, serverWithKey, subjectsOf } = require('../../js/pki/certs');

const dir = scratch();
const PASSWORD = 'changeit';
const LONG_PASSWORD = 'a pässword of more than thirty-one characters';
const CHAIN = subjectsOf(serverWithKey().GetCertChain());
const jwkOf = (pem) => crypto.createPrivateKey(pem).export({ format: 'jwk' });
const KEY = jwkOf(serverWithKey().GetPrivateKeyPem());
const issuers = dir('issuers.pem', pemOf('sub') + pemOf('root'));

const pkcs12 = (password, ...args) => run('openssl', ['pkcs12', '-password', `pass:${password}`, ...args]);
const keytool = (...args) => run('keytool', ['-J-XX:TieredStopAtLevel=1', '-J-Xshare:auto', '-noprompt', ...args]);
const ourPfx = (password) => dir('ours.pfx', must(serverWithKey(), 'ExportToPfxData', password, true));

function assertHoldsServer(bytes, password, what) {
  const cert = new tolvane.Cert();
  assert.ok(cert.LoadPfxData(bytes, password), `${what}\n${cert.LastErrorText}`);
  assert.deepStrictEqual([jwkOf(cert.GetPrivateKeyPem()), subjectsOf(cert.GetCertChain())], [KEY, CHAIN], what);
}

function convert(from, fromType, to, toType) {
  const side = (name, file, type) => [`-${name}keystore`, file, `-${name}storetype`, type, `-${name}storepass`, PASSWORD];
  keytool('-importkeystore', ...side('src', from, fromType), ...side('dest', to, toType));
  return to;
}

function loadStore(file) {
  const store = new tolvane.JavaKeyStore();
  must(store, 'LoadFile', PASSWORD, file);
  assert.deepStrictEqual(jwkOf(must(store, 'GetPrivateKey', PASSWORD, 0).GetPkcs8Pem()), KEY);
  assert.deepStrictEqual(subjectsOf(store.GetCertChain(0)), CHAIN);
  return store;
}

function ourStore() {
  const store = new tolvane.JavaKeyStore();
  must(store, 'AddPrivateKey', serverWithKey(), 'MyKey', PASSWORD);
  must(store, 'AddTrustedCert', certOf('client'), 'CLIËNT 😀');
  return store;
}

test('the PFX files of OpenSSL load, and only with their password', () => {
  const server = ['-export', '-in', certFile('server'), '-inkey', certFile('server', 'key'), '-certfile', issuers];
  for (const [password, options] of [
    [PASSWORD, '-name server -CSP provider -LMK -keysig'],
    [PASSWORD, '-legacy'],
    [PASSWORD, '-keypbe NONE -certpbe NONE'],
    [PASSWORD, '-nomac -certpbe aes-128-cbc'],
    [PASSWORD, '-legacy -keypbe PBE-SHA1-RC4-128 -certpbe PBE-SHA1-2DES -macalg sha512 -nomaciter'],
    [PASSWORD, '-legacy -keypbe PBE-MD5-DES -certpbe des-ede3-cbc -macalg sha384'],
    ['', '-legacy'],
    ['', '-iter 1'],
    [LONG_PASSWORD, '-legacy'],
    [LONG_PASSWORD, '-iter 1'],
  ]) {
    const bytes = pkcs12(password, ...server, ...options.split(' '));
    assertHoldsServer(bytes, password, `"${password}" ${options}`);
    assert.strictEqual(new tolvane.Pfx().LoadPfxBytes(bytes, `${password}x`), false, options);
  }
});

test('OpenSSL reads our PFX files', (t) => {
  const global = new tolvane.Global();
  t.after(() => (global.UsePkcsConstructedEncoding = false));
  for (const [password, inPieces] of [[PASSWORD, false], ['', false], [LONG_PASSWORD, true]]) {
    global.UsePkcsConstructedEncoding = inPieces;
    const file = ourPfx(password);
    const text = pkcs12(password, '-in', file, '-nodes').toString();
    assert.deepStrictEqual([jwkOf(text), text.match(/BEGIN CERTIFICATE/g).length], [KEY, 3]);
    assertHoldsServer(fs.readFileSync(file), password, 'our own');
  }
});

test('keys of each kind keep their certificates and attributes through both programs', () => {
  const [key, cert] = [dir('k.pem'), dir('c.pem')];
  for (const [type, options] of [
    ['rsa', { modulusLength: 1024 }],
    ['ec', { namedCurve: 'P-384' }],
    ['dsa', { modulusLength: 1024 }],
  ]) {
    const pem = crypto.generateKeyPairSync(type, options).privateKey.export({ type: 'pkcs8', format: 'pem' });
    fs.writeFileSync(key, pem);
    run('openssl', ['req', '-x509', '-key', key, '-subj', `/CN=${type}`, '-out', cert]);
    const pfx = new tolvane.Pfx();
    must(pfx, 'LoadPfxBytes', pkcs12('a', '-export', '-in', cert, '-inkey', key, '-name', 'Nämé', '-CSP', 'mine'), 'a');
    assert.ok(pfx.GetCert(0).HasPrivateKey(), type);
    must(pfx, 'ToFile', 'b', dir('again.pfx'));
    const text = pkcs12('b', '-in', dir('again.pfx'), '-nodes').toString('latin1');
    assert.ok(crypto.createPrivateKey(text).equals(crypto.createPrivateKey(pem)), type);
    assert.match(text, /friendlyName: N.+m[^]*CSP Name: mine/);
    const single = new tolvane.Cert();
    must(single, 'LoadPfxFile', dir('again.pfx'), 'b');
    must(single, 'ExportToPfxFile', dir('single.pfx'), 'c', false);
    assert.match(pkcs12('c', '-in', dir('single.pfx'), '-nodes', '-nocerts').toString('latin1'), /friendlyName: N.+m/);
    must(pfx, 'LoadPem', text, '');
    must(must(pfx, 'ToJavaKeyStore', '', 'c'), 'GetPrivateKey', 'c', 0);
  }
});

test('NSS takes our PFX, and its own loads', () => {
  const database = ['-d', `sql:${dir()}`];
  run('certutil', ['-N', ...database, '--empty-password']);
  run('pk12util', ['-i', ourPfx(PASSWORD), ...database, '-W', PASSWORD]);
  const nickname = run('certutil', ['-L', ...database]).toString().match(/^(.*?) +u,u,u/m)[1];
  run('pk12util', ['-o', dir('nss.p12'), '-n', nickname, ...database, '-W', PASSWORD]);
  assertHoldsServer(fs.readFileSync(dir('nss.p12')), PASSWORD, 'NSS');
});

test('keytool makes a JKS of our PFX', () => {
  loadStore(convert(ourPfx(PASSWORD), 'PKCS12', dir('their.jks'), 'JKS'));
});

test('keytool makes a PFX of our JKS', () => {
  must(ourStore(), 'ToFile', PASSWORD, dir('our.jks'));
  const file = convert(dir('our.jks'), 'JKS', dir('their.p12'), 'PKCS12');
  assertHoldsServer(fs.readFileSync(file), PASSWORD, 'keytool');
  const pfx = new tolvane.Pfx();
  must(pfx, 'LoadPfxFile', file, PASSWORD);
  const names = pfx.ToPemEx(true, true, false, false, '', '').match(/(?<=friendlyName: ).*/g);
  assert.ok(names.includes('mykey') && names.includes('cliënt 😀'), `${names}`);
});

test('keytool opens every entry of our JCEKS and protects it anew', () => {
  const secret = crypto.randomBytes(32).toString('base64');
  const ours = ourStore();
  must(ours, 'AddSecretKey', secret, 'base64', 'AES', 'Secret', PASSWORD);
  must(ours, 'ToFile', PASSWORD, dir('our.jceks'));
  const file = convert(dir('our.jceks'), 'JCEKS', dir('their.jceks'), 'JCEKS');
  const store = ['-keystore', file, '-storetype', 'JCEKS', '-storepass', PASSWORD, '-keypass', PASSWORD];
  keytool('-genseckey', '-keyalg', 'DESede', '-alias', 'des', ...store);
  const theirs = loadStore(file);
  const secrets = Object.fromEntries(
    [0, 1].map((i) => [theirs.GetSecretKeyAlias(i), must(theirs, 'GetSecretKey', PASSWORD, i, 'base64')]),
  );
  assert.deepStrictEqual([secrets.secret, Buffer.from(secrets.des, 'base64').length], [secret, 24]);
  assert.strictEqual(theirs.GetTrustedCertAlias(0), 'cliënt 😀');
});

const entriesOf = (...store) => `${keytool('-list', ...store)}`.match(/^.+(?=Entry)/gm).map((line) => line.replace(/,.*,/, '')).sort();

test('in the PFX that we make of a JKS keytool finds each entry under its name', () => {
  const ours = ourStore();
  must(ours, 'AddTrustedCert', certOf('root'), 'Root');
  must(ours, 'AddSecretKey', '00'.repeat(32), 'hex', 'HmacSHA256', 'ROOT', PASSWORD);
  must(ours, 'SetAlias', 1, 0, 'client');
  must(must(ours, 'ToPfx', PASSWORD), 'ToFile', PASSWORD, dir('entries.p12'));
  assert.deepStrictEqual(entriesOf('-keystore', dir('entries.p12'), '-storetype', 'PKCS12', '-storepass', PASSWORD),
    ['client trustedCert', 'mykey PrivateKey', 'root trustedCert', 'root-2 SecretKey']);
});

test('Java finds the same entries in a PFX that went through PEM', () => {
  const ours = ourStore();
  must(ours, 'AddTrustedCert', certOf('root'), 'Root');
  const pfx = must(ours, 'ToPfx', PASSWORD);
  must(pfx, 'ToFile', PASSWORD, dir('trusted.p12'));
  for (const text of [pfx.ToPemEx(true, false, false, false, '', ''), `${pkcs12(PASSWORD, '-legacy', '-in', dir('trusted.p12'), '-nodes')}`]) {
    must(pfx, 'LoadPem', text, '');
    must(pfx, 'ToFile', PASSWORD, dir('trusted.p12'));
    assert.deepStrictEqual(entriesOf('-keystore', dir('trusted.p12'), '-storetype', 'PKCS12', '-storepass', PASSWORD),
      ['mykey PrivateKey', 'root trustedCert']);
  }
});

test('the secret key in a PFX of keytool is there when we have written it', () => {
  const store = ['-keystore', dir('secret.p12'), '-storetype', 'PKCS12', '-storepass', PASSWORD];
  convert(ourPfx(PASSWORD), 'PKCS12', dir('secret.p12'), 'PKCS12');
  keytool('-genseckey', '-keyalg', 'AES', '-keysize', 256, '-alias', 'secret', ...store);
  run('keytool', ['-importpass', '-alias', 'login', ...store], { input: 'for the server\nfor the server\n' });
  const pfx = new tolvane.Pfx();
  must(pfx, 'LoadPfxFile', dir('secret.p12'), PASSWORD);
  const jks = must(pfx, 'ToJavaKeyStore', 'me', PASSWORD);
  const secrets = [0, 1].map((i) => [jks.GetSecretKeyAlias(i), jks.GetSecretKey(PASSWORD, i, 'ansi')]);
  assert.strictEqual(new Map(secrets).get('login'), 'for the server');
  must(pfx, 'AddCert', serverWithKey(), false);
  must(pfx, 'ToFile', 'another password', dir('secret.p12'));
  store[store.length - 1] = 'another password';
  assert.ok(entriesOf(...store).includes('secret SecretKey'));
});
