'use strict';
// PEM files, requests, ASN.1 and stores beside OpenSSL and keytool.
const assert = require('node:assert');
const { spawnSync } = require('node:child_process');
const crypto = require('node:crypto');
const fs = require('node:fs');
const test = require('node:test');
const { tolvane, scratch, run, must } = require('../../support');
const { certFile, pemOf, derOf } = require('../../js/pki/certs');

const dir = scratch();
const openssl = (...args) => run('openssl', args);
const roots = fs.readFileSync('/etc/ssl/certs/ca-certificates.crt', 'utf8');
const rootDers = roots.match(/-----BEGIN[^]*?END CERTIFICATE-----/g).map((pem) => Buffer.from(pem.replace(/-----.*/g, ''), 'base64'));
const dersOf = (pem) => Array.from({ length: pem.NumCerts }, (_, i) => pem.GetCert(i).ExportCertDer());
const newKey = (...kind) => crypto.generateKeyPairSync(...kind).privateKey;
const pkcs8 = (key) => key.export({ type: 'pkcs8', format: 'pem' });
const [rsa, dsa, p256, p384, k256] = [
  ['rsa', { modulusLength: 1536 }], ['dsa', { modulusLength: 1024 }],
  ...['P-256', 'P-384', 'secp256k1'].map((namedCurve) => ['ec', { namedCurve }]),
].map((kind) => newKey(...kind));
function ours(key) {
  const privateKey = new tolvane.PrivateKey();
  must(privateKey, 'LoadPem', pkcs8(key));
  return privateKey;
}

// What OpenSSL shows of a request. It tells a bad signature by its words alone.
function verifiedText(file, ...options) {
  const { stdout, stderr } = spawnSync('openssl', ['req', '-in', file, '-verify', '-noout', '-text', '-nameopt', 'utf8,sep_comma_plus,show_type', ...options], { env: { PATH: process.env.PATH } });
  assert.match(`${stderr}${stdout}`, /verify OK/);
  return String(stdout);
}

test('the roots of the system come byte for byte from PEM, PKCS#7 and PFX, and go back', () => {
  const [pem, file] = [new tolvane.Pem(), dir('roots', roots)];
  must(pem, 'LoadP7bFile', dir('p7b', openssl('crl2pkcs7', '-nocrl', '-certfile', file, '-outform', 'der')));
  assert.deepStrictEqual(dersOf(pem), rootDers);
  const bundle = openssl('crl2pkcs7', '-nocrl', '-certfile', dir('ours', pem.ToPemEx(true, false, false, false, '', '')));
  must(pem, 'LoadPem', pemOf('t61') + bundle, '');
  assert.deepStrictEqual(dersOf(pem), [derOf('t61'), ...rootDers]);
  assert.strictEqual(pem.LoadP7b(derOf('root')), false);

  const [store, vault, asn] = [new tolvane.CertStore(), new tolvane.XmlCertVault(), new tolvane.Asn()];
  const pfx = openssl('pkcs12', '-export', '-nokeys', '-in', file, '-passout', 'pass:pw');
  must(store, 'LoadPfxData', pfx, 'pw');
  must(vault, 'AddPfxBinary', pfx, 'pw');
  must(new tolvane.XmlCertVault(), 'LoadXml', vault.GetXml());
  assert.deepStrictEqual([store.NumCertificates, vault.GetXml().match(/<cert>/g).length], [rootDers.length, rootDers.length]);
  for (const der of rootDers) {
    assert.deepStrictEqual(store.FindCertBySha1Thumbprint(crypto.createHash('sha1').update(der).digest('hex')).ExportCertDer(), der);
    must(store, 'FindCertBySerial', new crypto.X509Certificate(der).serialNumber); // without leading zeros
    must(asn, 'LoadBinary', der);
    assert.deepStrictEqual(asn.GetBinaryDer(), der);
  }
});

test('encrypted keys go both ways, and with their certificates into a PFX', () => {
  for (const key of [rsa, dsa, p384]) {
    const keyFile = dir('key', pkcs8(key));
    const cert = openssl('req', '-x509', '-key', keyFile, '-subj', '/CN=me');
    const pem = new tolvane.Pem();
    const text = openssl('pkey', '-in', keyFile, '-traditional', '-aes256', '-passout', 'pass:pässword') + cert;
    assert.strictEqual(pem.LoadPem(text, 'wrong'), false);
    must(pem, 'LoadPem', text, 'pässword');
    for (pem.PrivateKeyFormat of ['pkcs1', 'pkcs8']) {
      const written = must(pem, 'ToPemEx', true, false, false, false, ' AES192', 'pw');
      assert.match(written, /ENCRYPTED/);
      assert.ok(crypto.createPrivateKey({ key: written, passphrase: 'pw' }).equals(key));
    }
    const back = String(openssl('pkcs12', '-legacy', '-in', dir('pfx', must(pem, 'ToPfx').ToBinary('pw')), '-passin', 'pass:pw', '-nodes'));
    assert.ok(back.includes(cert) && crypto.createPrivateKey(back).equals(key));
  }
});

test('an Ed25519 certificate comes out of its PFX with the key', () => {
  const key = dir('key', pkcs8(newKey('ed25519')));
  const pem = openssl('req', '-x509', '-key', key, '-subj', '/CN=me');
  for (const cipher of ['AES-256-CBC', 'NONE']) {
    const file = openssl('pkcs12', '-export', '-in', dir('cert', pem), '-inkey', key, '-keypbe', cipher, '-passout', 'pass:pw');
    const [cert, pfx] = [new tolvane.Cert(), new tolvane.Pfx()];
    must(cert, 'LoadPfxData', file, 'pw');
    assert.deepStrictEqual([cert.ExportCertDer(), cert.HasPrivateKey()], [new crypto.X509Certificate(pem).raw, true]);
    must(pfx, 'LoadPfxBytes', file, 'pw');
    const written = openssl('pkcs12', '-legacy', '-in', dir('pfx', must(pfx, 'ToBinary', 'new')), '-passin', 'pass:new', '-nodes');
    assert.ok(crypto.createPrivateKey(written).equals(crypto.createPrivateKey(fs.readFileSync(key))));
  }
});

test('a certificate whose key is of an unknown kind comes out of its PFX, and nothing is written that would lack the key', () => {
  const key = dir('key', pkcs8(newKey('ed448')));
  const pem = openssl('req', '-x509', '-key', key, '-subj', '/CN=me');
  for (const cipher of ['AES-256-CBC', 'NONE']) {
    const file = openssl('pkcs12', '-export', '-in', dir('cert', pem), '-inkey', key, '-keypbe', cipher, '-passout', 'pass:pw');
    const [cert, pfx] = [new tolvane.Cert(), new tolvane.Pfx()];
    must(cert, 'LoadPfxData', file, 'pw');
    assert.match(cert.LastErrorText, /The key is left out/);
    assert.deepStrictEqual([cert.ExportCertDer(), cert.HasPrivateKey()], [new crypto.X509Certificate(pem).raw, false]);

    must(pfx, 'LoadPfxBytes', file, 'pw');
    must(pfx, 'ToPemEx', false, true, false, false, '', '');
    for (const write of [() => pfx.ToFile('new', dir('lossy')), () => pfx.ToPem(), () => pfx.ToJavaKeyStore('a', 'pw')]) {
      assert.ok(!write(), `${write}`);
      assert.match(pfx.LastErrorText, /would lack it/);
    }
  }
});

test('keytool lists what ToJks makes', () => {
  const pem = new tolvane.Pem();
  assert.deepStrictEqual([pem.ToJks('a', 'pw'), pem.ToPfx()], [null, null]);
  must(pem, 'LoadPem', pemOf('sub') + pemOf('server') + fs.readFileSync(certFile('server', 'key')), '');
  const file = dir('jks', must(pem, 'ToJks', 'mine', 'secret').ToBinary('secret'));
  assert.match(String(run('keytool', ['-list', '-v', '-keystore', file, '-storepass', 'secret'])), /name: mine\n[^]*PrivateKeyEntry\n.*length: 2/);

  must(pem, 'LoadPem', pemOf('sub') + pemOf('root'), '');
  const trusted = must(pem, 'ToJks', '', 'secret');
  const subjects = [0, 1].map((i) => pem.GetCert(i).SubjectDN.toLowerCase());
  assert.deepStrictEqual([0, 1].map((i) => trusted.GetTrustedCertAlias(i)), subjects, 'without an alias each has its own');
});

test('a name cannot smuggle a block into the text', () => {
  const smuggled = '-----BEGIN X509 CRL-----AQ==-----END X509 CRL-----';
  const pem = new tolvane.Pem();
  must(pem, 'LoadPem', String(openssl('req', '-x509', '-key', dir('key', pkcs8(p256)), '-subj', `/OU=a/OU=b/OU=c/CN=${smuggled}`)), '');
  const text = pem.ToPemEx(true, false, false, false, '', '');
  assert.match(text, /^subject=\/OU=a\/OU=b, OU=c\/CN=/);
  must(pem, 'LoadPem', text, '');
  assert.deepStrictEqual([pem.NumCerts, pem.NumCrls], [1, 0]);
});

test('OpenSSL accepts our requests', () => {
  const [csr, publicKey, der] = [new tolvane.Csr(), new tolvane.PublicKey(), new tolvane.BinData()];
  assert.deepStrictEqual([csr.CommonName, csr.Company, csr.GetPublicKey(publicKey)], ['common_name', '', false]);
  Object.assign(csr, { Country: 'DE', State: 'gone', Company: 'Müller & <Söhne>', EmailAddress: 'a@b.example', CommonName: '😀' });
  csr.State = ' ';
  must(csr, 'SetSubjectField', '2.5.4.5', '42', 'PrintableString');
  assert.deepStrictEqual([csr.SetSubjectField('2.5|x', 'a', ''), csr.GenCsrPem(ours(dsa)), csr.GenCsrPem(new tolvane.PrivateKey())], [false, null, null]);
  for (const key of [rsa, p256, p384, k256]) {
    const text = verifiedText(dir('csr', must(csr, 'GenCsrPem', ours(key))));
    assert.strictEqual(text.match(/Subject: (.*)/)[1],
      'CN=UTF8STRING:😀,C=PRINTABLESTRING:DE,O=UTF8STRING:Müller & <Söhne>,emailAddress=IA5STRING:a@b.example,serialNumber=PRINTABLESTRING:42');
    must(csr, 'GetPublicKey', publicKey);
    assert.ok(crypto.createPublicKey(publicKey.GetPem(true)).equals(crypto.createPublicKey(key)));
  }
  der.AppendByte(1);
  must(csr, 'GenCsrBd', ours(p256), der);
  verifiedText(dir('csr', der.GetBinary()), '-inform', 'der');
});

test('a request is signed again with its extensions', () => {
  dir('attributes', '[req]\nprompt=no\ndistinguished_name=none\nattributes=other\n[none]\n[other]\nunstructuredName=x\n');
  const theirs = openssl('req', '-new', '-key', dir('key', pkcs8(p256)), '-subj', '/O=Öl/CN=old', '-utf8', '-config', dir('attributes'),
    '-addext', 'keyUsage=critical,digitalSignature', '-addext', 'subjectAltName=critical,DNS:a.example,IP:192.0.2.1,email:a@b.example');
  const csr = new tolvane.Csr();
  assert.deepStrictEqual([csr.LoadCsrPem(pemOf('root')), csr.LoadCsrPem(pemOf('root').replaceAll('CATE', 'CATE REQUEST'))], [false, false]);
  must(csr, 'LoadCsrPem', String(theirs).replaceAll('CERTIFICATE', 'NEW CERTIFICATE')); // as keytool has it
  assert.deepStrictEqual(['2.5.4.10', '2.5.29.17', '2.5.4.6'].map((oid) => csr.GetSubjectField(oid)), ['Öl', 'a.example,192.0.2.1,a@b.example', null]);
  csr.CommonName = 'new';
  const extensions = (text) => text.match(/Requested Extensions:[^]*(?=Signature Algorithm)/)[0];
  const text = verifiedText(dir('ours', must(csr, 'GenCsrPem', ours(rsa))));
  assert.match(text, /CN=UTF8STRING:new/);
  assert.strictEqual(extensions(text), extensions(verifiedText(dir('theirs', theirs))));

  for (const key of [newKey('ed25519'), dsa]) {
    const publicKey = new tolvane.PublicKey();
    must(csr, 'LoadCsrPem', String(openssl('req', '-new', '-key', dir('key', pkcs8(key)), '-subj', '/CN=a')));
    must(csr, 'GetPublicKey', publicKey);
    assert.ok(crypto.createPublicKey(publicKey.GetPem(true)).equals(crypto.createPublicKey(key)));
  }
});

test('certificates under the labels of older programs', () => {
  const old = pemOf('root').replaceAll(' CERT', ' X509 CERT');
  const trusted = openssl('x509', '-in', certFile('root'), '-trustout', '-addtrust', 'serverAuth');
  for (const text of [old, `${trusted}`]) {
    const file = dir('other.pem', text);
    for (const [object, method, ...args] of [
      [new tolvane.TrustedRoots(), 'LoadCaCertsPem'], [new tolvane.CertStore(), 'LoadPemFile'],
      [new tolvane.Pem(), 'LoadPemFile', ''], [new tolvane.Cert(), 'LoadFromFile'],
    ]) {
      must(object, method, file, ...args);
      const cert = object.GetCert?.(0) ?? object.GetCertificate?.(0) ?? object;
      assert.deepStrictEqual(cert.ExportCertDer(), derOf('root'), `${object.constructor.name}: ${text.slice(0, 30)}`);
    }
  }
});
