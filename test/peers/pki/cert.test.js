'use strict';
// Certificates beside OpenSSL: the program, and the library inside Node.
const assert = require('node:assert');
const { spawnSync } = require('node:child_process');
const crypto = require('node:crypto');
const fs = require('node:fs');
const net = require('node:net');
const test = require('node:test');
const { tolvane, scratch, run, must, dataFile } = require('../../support');
const { certFile, pemOf, derOf } = require('../../js/pki/certs');

const dir = scratch();
const openssl = (...args) => run('openssl', args);
const unsigned = (hex) => BigInt(`0x${hex}`);

function assertReadsAsNodeDoes(cert, theirs) {
  const first = (value) => [value ?? ''].flat()[0];
  const { subject, issuer } = theirs.toLegacyObject();
  const spki = theirs.publicKey.export({ type: 'spki', format: 'der' });
  assert.deepStrictEqual(cert.ExportCertDer(), theirs.raw);
  assert.deepStrictEqual(
    [cert.SubjectCN, cert.SubjectO, cert.SubjectOU, cert.SubjectL, cert.SubjectS, cert.SubjectC, cert.SubjectE, cert.IssuerCN],
    [subject.CN, subject.O, subject.OU, subject.L, subject.ST, subject.C, subject.emailAddress, issuer.CN].map(first));
  assert.deepStrictEqual([cert.ValidFromStr, cert.ValidToStr].map(Date.parse), [theirs.validFrom, theirs.validTo].map(Date.parse));
  assert.deepStrictEqual([unsigned(cert.SerialNumber), BigInt(cert.SerialDecimal)], Array(2).fill(unsigned(theirs.serialNumber)));
  assert.strictEqual(cert.Sha1Thumbprint, theirs.fingerprint.replaceAll(':', ''));
  assert.strictEqual(cert.GetSpkiFingerprint('sha256', 'base64'), crypto.createHash('sha256').update(spki).digest('base64'));
  assert.match(must(cert, 'ExportCertXml'), /<\/bits><\/sequence>$/);
  if (['rsa', 'ec', 'dsa'].includes(theirs.publicKey.asymmetricKeyType))
    assert.ok(crypto.createPublicKey(must(cert, 'ExportPublicKey').GetPem(true)).equals(theirs.publicKey));
}

test('all roots of the system are read alike, and their signatures verify', () => {
  const pems = fs.readFileSync('/etc/ssl/certs/ca-certificates.crt', 'utf8').match(/-----BEGIN[^]*?END CERTIFICATE-----/g);
  assert.ok(pems.length > 50);
  const cert = new tolvane.Cert();
  for (const pem of pems) {
    must(cert, 'LoadPem', pem);
    assertReadsAsNodeDoes(cert, new crypto.X509Certificate(cert.ExportCertPem()));
    assert.ok(cert.TrustedRoot, cert.LastErrorText);
  }
});

test('keys and signatures of every kind', () => {
  const rsa = ['rsa', { modulusLength: 1536, publicExponent: 3 }];
  const ec = (namedCurve) => ['ec', { namedCurve }];
  for (const [kind, ...options] of [
    [rsa, '-sha1'],
    [rsa, '-sha224'],
    [rsa, '-sha512'],
    [rsa, '-sha224', '-sigopt', 'rsa_padding_mode:pss'],
    [rsa, '-sha1', '-sigopt', 'rsa_padding_mode:pss', '-sigopt', 'rsa_pss_saltlen:20'],
    [rsa, '-sha256', '-sigopt', 'rsa_padding_mode:pss', '-sigopt', 'rsa_mgf1_md:sha1'],
    [['rsa-pss', { modulusLength: 1536 }], '-sha384'],
    [['dsa', { modulusLength: 1024 }], '-sha1'],
    [['dsa', { modulusLength: 1024 }], '-sha256'],
    [['dsa', { modulusLength: 1024 }], '-sha224'],
    [ec('P-256'), '-sha1'],
    [ec('P-256'), '-sha224'],
    [ec('P-384'), '-sha384'],
    [ec('P-521'), '-sha512'],
    [ec('secp256k1'), '-sha256'],
    [['ed25519']],
  ]) {
    const key = dir('key', crypto.generateKeyPairSync(...kind).privateKey.export({ type: 'pkcs8', format: 'pem' }));
    const der = openssl('req', '-x509', '-key', key, '-subj', '/CN=Ünï', '-utf8', '-outform', 'der', ...options);
    const cert = new tolvane.Cert();
    must(cert, 'LoadFromBinary', der);
    assertReadsAsNodeDoes(cert, new crypto.X509Certificate(der));
    assert.strictEqual(cert.VerifySignature(), true, `${kind[0]} ${options}\n${cert.LastErrorText}`);
    der[der.length - 1] ^= 1;
    must(cert, 'LoadFromBinary', der);
    assert.strictEqual(cert.VerifySignature(), false);
  }
});

test('a PKCS#7 bundle gives its certificates byte for byte', () => {
  const names = ['t61', 'sub', 'root'];
  for (const form of ['der', 'pem']) {
    const cert = new tolvane.Cert();
    must(cert, 'LoadFromBinary', openssl('crl2pkcs7', '-nocrl', '-outform', form, ...names.flatMap((name) => ['-certfile', certFile(name)])));
    const chain = cert.GetCertChain();
    assert.deepStrictEqual(names.map((_, i) => chain.GetCert(i).ExportCertDer()), names.map(derOf));
    assert.ok(cert.VerifySignature());
  }
});

test('OpenSSL gives the verdicts to which our checks are held', () => {
  const roots = dir('roots', pemOf('root') + pemOf('v1-root'));
  for (const line of fs.readFileSync(dataFile('pki/chains.txt'), 'utf8').match(/^(good|bad) .*/gm)) {
    const [verdict, purpose, host, ...chain] = line.split(' ');
    const { status } = spawnSync('openssl', [
      'verify', '-no-CApath', '-no-CAstore', '-CAfile', roots, '-untrusted', dir('sent', chain.map(pemOf).join('')),
      '-purpose', `ssl${purpose}`, net.isIP(host) ? '-verify_ip' : '-verify_hostname', host, certFile(chain[0]),
    ], { env: { PATH: process.env.PATH } });
    assert.strictEqual(status, verdict === 'good' ? 0 : 2, line);
  }
});
